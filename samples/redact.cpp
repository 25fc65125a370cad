// The command redact: removes every hit of a search from the file.
#include <algorithm>
#include <cstdio>
#include <stdexcept>
#include <unordered_set>

#include "Commands.h"
#include "PDF/Annots/Flatten.h"
#include "PDF/Base/ParentChain.h"
#include "PDF/Edit/Redact/Redactor.h"
#include "PDF/Forms/FieldTreeWalk.h"
#include "PDF/Forms/PDFAcroFormsImpl.h"
#include "PDF/Text/Search/TextSearch.h"
#include "SDF/SDFDoc.h"
#include "SDF/Values.h"

using flx::UString;
using flx::PDF::Page;
using flx::PDF::PDFDoc;
using flx::PDF::Rect;
using flx::PDF::Redactor;
using flx::PDF::TextSearch;
using flx::SDF::Obj;
namespace acroforms = flx::PDF::acroforms;

namespace {

struct Hits {
  std::size_t count = 0;
  // One for each line of a hit.
  std::vector<Redactor::Redaction> regions;
};

void BeginSearch(TextSearch& search, const PDFDoc& doc, const Arguments& arguments) {
  const std::uint32_t mode =
      TextSearch::CollectHighlights | (arguments.Has("--regex") ? TextSearch::RegularExpression : 0U);
  if (!search.Begin(doc, UString(arguments.operands[2], UString::e_utf8), mode))
    throw std::runtime_error(doc.GetPageCount() == 0 ? "There are no pages"
                                                     : "Can't search for \"" + arguments.operands[2] + '"');
  search.SetStrict(true);
}

void AddHits(const PDFDoc& doc, const Arguments& arguments, Hits& hits) {
  TextSearch search;
  BeginSearch(search, doc, arguments);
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

// The value of a field that allows several choices is an array.
std::size_t CountHits(const TextSearch& search, const Obj* value) {
  if (!value || !value->IsArray()) return search.CountHits(acroforms::GetValueText(value));
  std::size_t count = 0;
  for (std::size_t i = 0; i < value->Size(); ++i)
    count += search.CountHits(acroforms::GetValueText(value->GetAt(i)));
  return count;
}

// A text with a hit goes whole, and so do the entries that repeat it. Returns the number of hits.
std::size_t EraseIfHit(const TextSearch& search, Obj& dict, const char* key,
                       std::initializer_list<const char*> copies = {}) {
  const std::size_t count = CountHits(search, dict.FindObj(key));
  if (count == 0) return 0;
  dict.Erase(key);
  for (const char* const copy : copies) dict.Erase(copy);
  return count;
}

std::size_t EraseValues(const TextSearch& search, Obj& field) {
  return EraseIfHit(search, field, "V", {"RV", "I"}) + EraseIfHit(search, field, "DV");
}

// What no appearance shows has no region: the text of a note, or the value of a hidden field.
std::size_t EraseUnseenHits(PDFDoc& doc, const Arguments& arguments) {
  TextSearch search;
  BeginSearch(search, doc, arguments);
  std::size_t in_values = 0, in_comments = 0;
  std::unordered_set<const Obj*> seen;
  for (auto page = doc.GetPageIterator(); page != doc.PageEnd(); ++page) {
    for (std::size_t i = 0; i < page->GetNumAnnots(); ++i) {
      Obj* const annot = page->GetAnnot(i);
      if (!flx::SDF::Exists(annot) || !annot->IsDict()) continue;
      in_comments += EraseIfHit(search, *annot, "Contents", {"RC"});
      // The form doesn't always list its widgets.
      for (flx::PDF::ParentChain chain(annot); chain.GetNode() && seen.insert(chain.GetNode()).second;
           chain.MoveUp())
        in_values += EraseValues(search, *chain.GetNode());
    }
  }
  Obj* const form = acroforms::GetAcroForm(doc.GetSDFDoc());
  for (acroforms::FieldTreeWalk walk(flx::SDF::FindArray(form, "Fields")); Obj* const field = walk.Next();
       walk.Enter())
    in_values += EraseValues(search, *field);
  // It repeats all values.
  if (form && in_values > 0) form->Erase("XFA");
  return in_values + in_comments;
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
  const std::size_t count = hits.count + EraseUnseenHits(doc, arguments);
  // No file is written before what it would hold has been searched again.
  const std::span<const std::uint8_t> file =
      doc.GetSDFDoc().Save(flx::SDF::SaveRemoveUnused, nullptr, ChooseHeader(doc));
  if (hits.count > 0) CheckRemoved(hits, FindHitsAndSpoil(doc, arguments));
  WriteFile(arguments.operands[1], file);

  std::printf("%zu\n", count);
  std::fputs(
      "Only the text of pages, annotations and field values was searched. Redaction doesn't reach metadata, "
      "bookmarks and attachments.\n",
      stderr);
}
