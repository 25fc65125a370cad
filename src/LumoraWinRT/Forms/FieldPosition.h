#pragma once
#include <cstddef>
#include <deque>
#include <memory>
#include <utility>

#include "SDF/ObjWatch.h"

namespace folivex::Internal {

// A dictionary of a tree of fields.
struct ListedField {
  ListedField(flx::SDF::Obj* field_dict, const ListedField* above, bool has_no_kids)
      : dict(field_dict), parent(above), is_leaf(has_no_kids), watch(field_dict) {}

  flx::SDF::Obj* const dict;
  const ListedField* const parent;
  const bool is_leaf;
  const flx::SDF::ObjWatch watch;
};
using FieldList = std::deque<ListedField>;

// Where an iterator is among the leaves that there were when it was made. It passes over those that are gone,
// so the tree may change meanwhile.
class FieldPosition {
public:
  explicit FieldPosition(std::shared_ptr<const FieldList> fields) : mp_fields(std::move(fields)) { Find(); }

  // Null at the end. Else it keeps the list.
  std::shared_ptr<const ListedField> Find() {
    while (!IsAtEnd()) {
      const ListedField& field = (*mp_fields)[m_index];
      if (field.is_leaf && !field.watch.IsGone()) return {mp_fields, &field};
      ++m_index;
    }
    return nullptr;
  }
  bool IsAtEnd() const { return m_index == mp_fields->size(); }
  void Advance() {
    if (IsAtEnd()) return;
    ++m_index;
    Find();
  }

private:
  std::shared_ptr<const FieldList> mp_fields;
  std::size_t m_index = 0;
};

}  // namespace folivex::Internal
