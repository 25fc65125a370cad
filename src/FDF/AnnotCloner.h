#pragma once
#include <functional>
#include <unordered_set>
#include <vector>

#include "SDF/Document/ImportObjCloner.h"

namespace flx::FDF {

// Copies annotations between a PDF and an FDF document, and leaves out whatever leads from them to the rest
// of theirs. Actions get the names of fields in place of their dictionaries.
class AnnotCloner final : public SDF::ImportObjClonerBase {
public:
  // Gives what stands for the page of a destination in the target. Null leaves the destination as it is.
  using PageMapper = std::function<SDF::OwnedValue(const SDF::Obj& page)>;

  AnnotCloner(SDF::SDFDoc& target, PageMapper map_page);

  // Says that an annotation stays behind, even if one that is copied refers to it.
  void LeaveOut(const SDF::Obj& annot) { m_left_out.insert(annot.GetDirect()); }
  // An indirect object of its own for each annotation. Widgets come without their place in the form, their
  // value and their looks; only signatures keep their appearance.
  std::vector<SDF::Obj*> Copy(const std::vector<SDF::Obj*>& annots);

  bool IsSkipped(const SDF::Obj* container, const SDF::Obj* obj) const override;
  std::unique_ptr<SDF::Obj> MakeSubstitute(const SDF::Obj* container, const SDF::Obj* obj) const override;

private:
  std::unique_ptr<SDF::Obj> MapDestination(const SDF::Obj* destination) const;
  void TurnDestIntoAction(const SDF::Obj& annot, SDF::Obj& copy) const;
  void AdoptLibraryFonts(const SDF::SDFDoc& source) const;

  SDF::SDFDoc& m_doc;
  PageMapper m_map_page;
  // By their direct objects.
  std::unordered_set<const SDF::Obj*> m_chosen, m_left_out;
};

bool IsWidget(const SDF::Obj& annot);
// The dictionaries of the pages that /Page counts: all up to the first that is broken.
std::vector<SDF::Obj*> ListPages(const SDF::SDFDoc& doc);

}  // namespace flx::FDF
