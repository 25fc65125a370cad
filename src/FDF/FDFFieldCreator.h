#pragma once
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "FDF/FDFField.h"

namespace flx::FDF {

// Adds fields to an FDF document, many in linear time. Meanwhile others may give them values, but change
// nothing else.
class FDFFieldCreator {
public:
  // Takes the document's /FDF dictionary.
  explicit FDFFieldCreator(SDF::Obj& fdf) : m_fdf(fdf) {}

  // See FDFDoc::FieldCreate.
  FDFField Create(const UString& name);

private:
  // The dictionaries of one array that have the same partial name, in their order.
  struct Namesakes {
    std::vector<SDF::Obj*> nodes;
    std::size_t first_without_value = 0;
  };
  using KidsByName = std::unordered_map<std::u16string, Namesakes>;

  SDF::Obj* FindDeepestExistingField(SDF::Obj& fields, std::u16string_view& name);
  SDF::Obj* FindFieldByPartialName(SDF::Obj& kids, std::u16string_view part);
  SDF::Obj* CreateFieldNodes(SDF::Obj& kids, std::u16string_view name);

  SDF::Obj& m_fdf;
  // For each array that was searched.
  std::unordered_map<const SDF::Obj*, KidsByName> m_searched;
};

}  // namespace flx::FDF
