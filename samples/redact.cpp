// The command redact: removes every hit of a search from the file.
#include <algorithm>
#include <cstdio>
#include <stdexcept>

#include "Commands.h"
#include "PDF/Annots/Flatten.h"
#include "PDF/Edit/Redactor.h"
#include "PDF/Text/TextSearch.h"
#include "SDF/Obj.h"
#include "SDF/SDFDoc.h"

using flx::UString;
using flx::PDF::Page;
using flx::PDF::PDFDoc;
using flx::PDF::Rect;
using flx::PDF::Redactor;
using flx::PDF::TextSearch;

namespace {

struct Hits {
  int count = 0;
  // One for each line of a hit.
  std::vector<Redactor::Redaction> regions;
};

void AddHits(const PDFDoc& doc, const Arguments& arguments, Hits& hits) {
  TextSearch search;
  const std::uint32_t mode =
      TextSearch::CollectHighlights | (arguments.Has("--regex") ? TextSearch::RegularExpression : 0U);
  if (!search.Begin(doc, UString(arguments.operands[2], UString::e_utf8), mode))
    throw std::runtime_error(doc.GetPageCount() == 0 ? "There are no pages"
                                                     : "Can't search for \"" + arguments.operands[2] + '"');
  search.SetStrict(true);

  int page = 0;
  UString text, context;
  for (flx::PDF::Highlights lines; search.Run(page, text, context, lines) == TextSearch::Found;
       ++hits.count) {
    const std::size_t old_count = hits.regions.size();
    for (lines.Begin(doc); lines.HasCurrent(); lines.Next()) {
      for (const flx::PDF::QuadPoint& quad : lines.GetCurrentQuads())
        hits.regions.push_back({lines.GetCurrentPage(), flx::PDF::GetQuadBBox(quad)});
    }
    if (hits.regions.size() == old_count)
      throw std::runtime_error("A hit on page " + std::to_string(page) + " has no place");
  }
}

// A search sees only the content within the crop box, but what is cropped away and what annotations show are
// in the file too. The document is spoiled to get at them.
Hits FindHitsAndSpoil(PDFDoc& doc, const Arguments& arguments) {
  constexpr double margin = 14400;
  Hits hits;
  for (auto page = doc.GetPageIterator(); page != doc.PageEnd(); ++page) {
    Rect box = page->GetBox(Page::e_media);
    box.Inflate(margin);
    page->SetBox(Page::e_media, box);
    page->SetBox(Page::e_crop, box);
  }
  AddHits(doc, arguments, hits);
  for (auto page = doc.GetPageIterator(); page != doc.PageEnd(); ++page) {
    page->GetSDFObj()->Erase("Contents");
    flx::PDF::Annots::FlattenAnnotations(*page, [](const flx::PDF::Annot&) { return true; });
  }
  AddHits(doc, arguments, hits);
  return hits;
}

// Hits in other places are new: the text around a gap makes them.
void CheckRemoved(const Hits& removed, const Hits& left) {
  for (const Redactor::Redaction& hit : left.regions) {
    const Rect& box = hit.m_bbox;
    const auto holds_hit = [&](const Redactor::Redaction& region) {
      return region.m_page_num == hit.m_page_num &&
             region.m_bbox.Contains((box.x1 + box.x2) / 2, (box.y1 + box.y2) / 2);
    };
    if (std::any_of(removed.regions.begin(), removed.regions.end(), holds_hit))
      throw std::runtime_error("A hit on page " + std::to_string(hit.m_page_num) + " can't be removed");
  }
}

}  // namespace

void Redact(const Arguments& arguments) {
  PDFDoc doc = Open(arguments.operands[0], arguments);
  const Hits hits = FindHitsAndSpoil(doc, arguments);

  doc = Open(arguments.operands[0], arguments);
  const Redactor::Appearance black_boxes{.m_positive_color = flx::PDF::ColorPt(0, 0, 0), .m_border = false};
  Redactor::Redact(doc, hits.regions, black_boxes, /*negative_all_pages=*/false, /*page_coordinates=*/false);
  // No file is written before what it would hold has been searched again.
  const std::span<const std::uint8_t> file =
      doc.GetSDFDoc().Save(flx::SDF::SaveRemoveUnused, nullptr, ChooseHeader(doc));
  if (hits.count > 0) CheckRemoved(hits, FindHitsAndSpoil(doc, arguments));
  WriteFile(arguments.operands[1], file);

  std::printf("%d\n", hits.count);
  std::fputs(
      "Only the text that pages and annotations show was searched. Redaction doesn't reach metadata, "
      "bookmarks and attachments.\n",
      stderr);
}
