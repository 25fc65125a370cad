#pragma once
#include <cstddef>
#include <map>
#include <optional>
#include <vector>

#include "FDF/AnnotIdentity.h"

// Which comments of an FDF document the other document has already.
namespace flx::FDF {

// An annotation of the document.
struct KnownAnnot {
  SDF::Obj& GetObj() const;
  // Few need to be indirect objects.
  SDF::Obj& GetIndirectObj() const;

  // The /Annots of its page.
  SDF::Obj* list;
  std::size_t index, page;
  AnnotTraits traits;
  bool is_found = false;
};

// One of the FDF document.
struct NewAnnot {
  SDF::Obj* obj;
  AnnotTraits traits;
  // The index that it names, and that of the page that it is for.
  std::optional<std::size_t> old_page, page = {};
  // Null when the document doesn't have it.
  KnownAnnot* known = nullptr;
  SDF::Obj* popup = nullptr;
  // Whether it says more than the known one, and whether it has a later date.
  bool is_news = true, is_later = false;
  bool looks_other = true;
  // What stands for it in the document.
  SDF::Obj* result = nullptr;
};

// All but widgets.
std::vector<KnownAnnot> ListAnnots(const std::vector<SDF::Obj*>& pages);

// Where the pages went since the data were taken from the document, as when it got a cover. Only comments
// that are surely the same tell that, and the pages around theirs have moved along.
class PageMoves {
public:
  // Gives the annotations their pages.
  PageMoves(std::vector<NewAnnot>& annots, const std::vector<KnownAnnot>& known, std::size_t page_count);
  // None for one that the document doesn't have.
  std::optional<std::size_t> Find(std::size_t old_page) const;

private:
  const std::size_t m_page_count;
  std::map<std::size_t, std::size_t> m_pages;
  bool m_keep_order = true;
};

// Finds those that their pages have already. Each is found only once, should two of the copies be alike.
void FindKnown(std::vector<NewAnnot>& annots, std::vector<KnownAnnot>& known);

}  // namespace flx::FDF
