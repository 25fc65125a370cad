#pragma once
#include <functional>
#include <unordered_set>
#include <vector>

#include "PDF/Pages/Page.h"
#include "SDF/Document/ImportObjCloner.h"

namespace flx::PDF {

// Copies pages into another document, and leaves out whatever leads from them to the rest of theirs.
// Otherwise one button that resets the form would take all pages along.
//
// Resources that a page shares with others come as a whole, with the pictures that only those others show.
// RemoveUnusedResources takes them out of the copy.
class PageCloner final : public SDF::ImportObjClonerBase {
public:
  PageCloner(SDF::DocImpl& target, const std::vector<Page>& pages);

  // Remove what copies of a page and its annotations may hold only because another entry needed it.
  static void EraseUnwanted(SDF::Obj& copy);
  static void EraseUnwantedOfAnnot(const SDF::Obj& page, const SDF::Obj& annot, SDF::Obj& copy);

  bool IsSkipped(const SDF::Obj* container, const SDF::Obj* obj) const override;
  std::unique_ptr<SDF::Obj> MakeSubstitute(const SDF::Obj* container, const SDF::Obj* obj) const override;

private:
  struct Entry {
    bool operator==(const Entry&) const = default;
    const SDF::Obj *dict, *value;
  };
  struct EntryHash {
    std::size_t operator()(const Entry& entry) const noexcept {
      const std::hash<const SDF::Obj*> hash;
      return 31 * hash(entry.dict) + hash(entry.value);
    }
  };
  using IsUnwanted = std::function<bool(const SDF::Name& key, const SDF::Obj& value)>;
  void AddPage(const SDF::Obj& page);
  void Exclude(const SDF::Obj* dict, const IsUnwanted& is_unwanted);
  bool IsPopupOfCopiedAnnot(const SDF::Obj& annot) const;

  // All by their direct objects.
  std::unordered_set<const SDF::Obj*> m_pages;
  std::unordered_set<const SDF::Obj*> m_annots;
  std::unordered_set<const SDF::Obj*> m_annot_arrays;
  // What is left out.
  std::unordered_set<Entry, EntryHash> m_excluded;
};

}  // namespace flx::PDF
