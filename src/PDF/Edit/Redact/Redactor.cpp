/*
 * Carries out a redaction, from a list of regions to the finished document. Redact and RedactHits
 * both lead to RedactRegionsOf, which sorts the regions by page and then works on the looks of
 * annotations, the annotations, the pages with regions and, if asked, all other pages. One
 * RedactTraces goes through all these steps and collects what was lost; its Finish has to follow
 * the last of them, also after a failure. The overlay of the redacted pages is drawn at the very
 * end.
 */
#include "PDF/Edit/Redact/Redactor.h"

#include <algorithm>
#include <map>
#include <string>

#include "BitmapCache/RecentlyUsedCache.h"
#include "Common/Exception.h"
#include "PDF/Content/PathWalker.h"
#include "PDF/Edit/Redact/RedactContent.h"
#include "PDF/Edit/Redact/RedactHits.h"
#include "PDF/Edit/Redact/RedactOverlay.h"
#include "PDF/Edit/Redact/RedactTraces.h"
#include "PDF/Edit/RedactRegions.h"
#include "PDF/PDFDoc.h"
#include "SDF/Damage.h"
#include "SDF/DocCacheSet.h"
#include "SDF/DocImpl.h"
#include "SDF/Values.h"

namespace flx::PDF {

namespace {

using PageMap = std::map<std::uint32_t, PageRedactions>;

PageMap SortByPage(const PDFDoc& doc, std::span<const Redactor::Redaction> redactions,
                   bool page_coordinates) {
  PageMap pages;
  const std::uint32_t page_count = doc.GetPageCount();
  for (Redactor::Redaction redaction : redactions) {
    // Stands before the look at the page number, so such a region throws even for a page that
    // doesn't exist. Nothing has been changed by then.
    FLX_CHECK(IsFinite(redaction.m_bbox), "A region to redact isn't finite");
    // A negative number wraps to a huge one, -1 to 4294967295, and so fails the test against the
    // page count.
    const auto number = static_cast<std::uint32_t>(redaction.m_page_num);
    if (number < 1 || number > page_count) continue;
    const Page page = doc.GetPage(number);
    if (!page.IsValid()) continue;
    const Common::Matrix2D to_shown = page_coordinates ? IMPL_FLX_PageGetDefaultMatrixForBox(
                                                             page.GetSDFObj(), false, Page::e_crop, Page::e_0)
                                                       : Common::Matrix2D();
    // The matrix leads from the page's own space to the page as shown, so its inverse brings the
    // region back. Without page coordinates it changes nothing.
    redaction.m_bbox = TransformRectBBox(to_shown.Inverse(), redaction.m_bbox);
    (redaction.m_negative ? pages[number].m_negatives : pages[number].m_positives).push_back(redaction);
  }
  return pages;
}

// Without them a page passes for an empty one.
void RequireContents(const Page& page) {
  // The entry may be one stream or an array of them, and one lost part is enough to refuse the
  // page. A page without the entry passes.
  const SDF::Obj* const contents = SDF::FindUnloaded(*page.GetSDFObj()->GetDirect(), SDF::e_Contents);
  bool is_lost = contents && SDF::IsLost(*contents);
  for (std::size_t i = 0; contents && contents->IsArray() && i < contents->Size(); ++i)
    is_lost |= SDF::IsLost(*contents->GetAt(i));
  FLX_CHECK(!is_lost, "An object can't be read");
}

void RedactPage(const Page& page, PageRedactions& redactions, RedactTraces& traces) {
  // Comes first, so that a page that is refused here still has its annotations and content.
  RequireContents(page);
  const RedactRegions regions(GetRects(redactions.m_positives), GetRects(redactions.m_negatives),
                              redactions.m_letters);
  traces.GetLeftOut().StartPage();
  // A search has looked into all annotations itself.
  if (!traces.GetShared().GetSought()) traces.RemoveAnnotations(page, &regions);
  redactions.m_removed = RedactContent(page, regions, traces);
}

// Content that can't be read whole can't be written anew either, and the user must know where it is.
void RedactPageOrNameIt(const PDFDoc& doc, std::uint32_t number, PageRedactions& redactions,
                        RedactTraces& traces) {
  try {
    RedactPage(doc.GetPage(number), redactions, traces);
  } catch (const Common::BadAllocException&) {
    // Lack of memory says nothing about this page, so it goes on unchanged instead of being
    // wrapped below.
    throw;
  } catch (const Common::Exception& e) {
    // This throws in every case, for example "Page 3 can't be redacted: An object can't be read".
    FLX_CHECK(false, "Page " + std::to_string(number) + " can't be redacted: " + e.GetMessage());
  }
}

// The old content has to be noted before DrawRemovedPage puts the new in its place. Null for the
// regions takes all annotations.
void RemovePage(const Page& page, const Redactor::Appearance& appearance, RedactTraces& traces) {
  traces.GetLeftOut().AddPage(page);
  traces.RemoveAnnotations(page, nullptr);
  traces.NoteLoss(*page.GetSDFObj());
  traces.PrepareRewrite(*page.GetSDFObj());
  DrawRemovedPage(page, appearance);
}

void RemoveOtherPages(PDFDoc& doc, const PageMap& kept, const Redactor::Appearance& appearance,
                      RedactTraces& traces) {
  // `kept` holds the pages that were redacted by their regions; each valid page that isn't in it
  // goes whole.
  for (auto page = doc.GetPageIterator(); page != doc.PageEnd(); ++page) {
    if (page->IsValid() && !kept.contains(page.GetPageNumber())) RemovePage(*page, appearance, traces);
  }
}

// What a search found beside the regions.
struct SearchHits {
  LetterMatchers sought;
  std::span<const LetterHit> letters;
  std::span<const AppearanceHit> looks;
};

void RedactLook(const AppearanceHit& look, const Redactor::Appearance& appearance, RedactTraces& traces) {
  traces.GetLeftOut().StartPage();
  RedactForm(*look.stream, look.page, RedactRegions(look.regions, {}), traces);
  // The boxes are drawn right here, after the cut that would otherwise take them out too.
  // DrawOverlay at the end deals with pages only.
  if (appearance.m_overlay) DrawBoxes(*look.stream, look.regions, appearance.m_positive_color);
}

// The hits are null when the regions don't come from a search.
void RedactRegionsOf(PDFDoc& doc, std::span<const Redactor::Redaction> redactions,
                     const Redactor::Appearance& appearance, bool negative_all_pages, bool page_coordinates,
                     std::span<SDF::Obj* const> annotations, const SearchHits* hits) {
  PageMap pages = SortByPage(doc, redactions, page_coordinates);
  if (hits) {
    // Regions without a place are dropped, but their page stays in the map and is still redacted,
    // even with no region left.
    for (auto& [number, lists] : pages)
      std::erase_if(lists.m_positives, [](const auto& one) { return one.m_bbox.IsEqual(Rect()); });
    for (const LetterHit& letter : hits->letters)
      pages[static_cast<std::uint32_t>(letter.page)].m_letters.push_back(letter.quad);
  }
  // This asks the regions as given, not the sorted ones. If the only negative region is on page 99
  // of 10, the map is empty and all ten pages are removed.
  const bool removes_pages =
      negative_all_pages && std::any_of(redactions.begin(), redactions.end(),
                                        [](const Redactor::Redaction& one) { return one.m_negative; });
  // Pages with only positive regions leave the map, so that RemoveOtherPages takes them whole:
  // with a negative region on page 2 and a positive one on page 3, page 3 goes.
  if (removes_pages) std::erase_if(pages, [](const auto& page) { return page.second.m_negatives.empty(); });
  // A search has taken more than these from the document.
  if (pages.empty() && !removes_pages && annotations.empty() && !hits) return;

  // Set before the first change, so that it also holds when a later step throws.
  doc.GetSDFDoc().GetImpl().RequirePurge();
  doc.GetSDFDoc().GetImpl().GetCacheSet().NotePurge();
  // A save would pass the picture of the first page on to the redacted file.
  Common::RecentlyUsedCache::RemoveEntry(doc.GetSDFDoc().GetImpl().GetFileName());
  // Null for the matchers also tells RedactPage that no search has looked into the annotations, so
  // that it removes those in the regions itself.
  RedactTraces traces(doc, hits ? &hits->sought : nullptr);
  try {
    if (hits)
      for (const AppearanceHit& look : hits->looks) RedactLook(look, appearance, traces);
    traces.RemoveAnnotations(annotations);
    // The map is in order of page numbers. When page 5 throws, the pages before it are already
    // redacted and those after it are untouched by this loop.
    for (auto& [number, lists] : pages) RedactPageOrNameIt(doc, number, lists, traces);
    if (removes_pages) RemoveOtherPages(doc, pages, appearance, traces);
  } catch (...) {
    // A second try would no longer find what this one has taken off the pages.
    traces.Finish();
    throw;
  }
  traces.Finish();
  if (!appearance.m_overlay) return;
  // Drawn only now, as redacting the page would cut the overlay out again. Pages that were removed
  // whole aren't in the map; DrawRemovedPage has seen to them.
  for (const auto& [number, lists] : pages) DrawOverlay(doc.GetPage(number), lists, appearance);
}

}  // namespace

void Redactor::Redact(PDFDoc& doc, std::span<const Redaction> redactions, const Appearance& appearance,
                      bool negative_all_pages, bool page_coordinates,
                      std::span<SDF::Obj* const> annotations) {
  RedactRegionsOf(doc, redactions, appearance, negative_all_pages, page_coordinates, annotations, nullptr);
}

void RedactHits(PDFDoc& doc, std::span<const Redactor::Redaction> regions, std::span<const LetterHit> letters,
                const Redactor::Appearance& appearance, std::span<SDF::Obj* const> annotations,
                std::span<const AppearanceHit> annotation_looks, LetterMatchers sought) {
  // The hits only need to live as long as the call below. Passing them, even when empty, marks the
  // regions as those of a search and keeps the early return from being taken.
  const SearchHits hits{sought, letters, annotation_looks};
  RedactRegionsOf(doc, regions, appearance, /*negative_all_pages=*/false, /*page_coordinates=*/false,
                  annotations, &hits);
}

}  // namespace flx::PDF
