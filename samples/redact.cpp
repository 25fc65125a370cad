// The command redact: removes every hit of a search from the file.
#include <algorithm>
#include <cstdio>
#include <stdexcept>

#include "Commands.h"
#include "Common/Exception.h"
#include "PDF/Edit/Redact/Redactor.h"
#include "PDF/Forms/PDFAcroFormsImpl.h"
#include "SDF/SDFDoc.h"
#include "redact/ContentSearch.h"
#include "redact/ObjectSearch.h"

using flx::PDF::PDFDoc;
using flx::PDF::Redactor;
using flx::SDF::Obj;

namespace {

struct Hits {
  std::size_t GetCount() const {
    const std::size_t count = in_pages + objects.annotations.size();
    return count > 0 ? count : objects.entries.size();
  }

  std::size_t in_pages = 0;
  std::vector<Redactor::Redaction> regions;
  // The first page with a hit, for the user.
  int page = 0;
  redact::ObjectHits objects;
};

redact::ContentHits SearchPageOrNameIt(const flx::PDF::Page& page, int number,
                                       const redact::TextMatcher& matcher) {
  try {
    return redact::SearchPage(page, matcher);
  } catch (const flx::Common::Exception& e) {
    throw std::runtime_error("Page " + std::to_string(number) + " can't be searched: " + e.GetMessage());
  }
}

Hits FindHits(const PDFDoc& doc, const redact::TextMatcher& matcher) {
  Hits hits;
  for (auto page = doc.GetPageIterator(); page != doc.PageEnd(); ++page) {
    if (!page->IsValid()) continue;
    const int number = static_cast<int>(page.GetPageNumber());
    const redact::ContentHits found = SearchPageOrNameIt(*page, number, matcher);
    if (hits.in_pages == 0 && found.count > 0) hits.page = number;
    hits.in_pages += found.count;
    for (const flx::PDF::Rect& region : found.regions) hits.regions.push_back({number, region});
  }
  hits.objects = redact::SearchObjects(doc, matcher);
  return hits;
}

void Remove(PDFDoc& doc, const Hits& hits) {
  const Redactor::Appearance black_boxes{.m_positive_color = flx::PDF::ColorPt(0, 0, 0), .m_border = false};
  for (const auto& [dict, key] : hits.objects.entries) dict->Erase(key);
  // It repeats what the pages say.
  if (Obj* const form = flx::PDF::acroforms::GetAcroForm(doc.GetSDFDoc())) form->Erase("XFA");
  Redactor::Redact(doc, hits.regions, black_boxes, /*negative_all_pages=*/false, /*page_coordinates=*/false,
                   hits.objects.annotations);
}

[[noreturn]] void Refuse(const Hits& left) {
  if (left.in_pages > 0)
    throw std::runtime_error("A hit on page " + std::to_string(left.page) + " can't be removed");
  throw std::runtime_error(left.objects.annotations.empty()
                               ? "A hit in the structure of the document can't be removed"
                               : "A hit in an annotation or a field can't be removed");
}

void TellOthers(const redact::ObjectHits& hits) {
  std::fputs(
      "Only the text of pages, annotations and fields was searched. Redaction doesn't reach metadata, "
      "bookmarks and attachments.\n",
      stderr);
  for (const std::string& name : hits.others)
    std::fprintf(stderr, "The text is still in %s.\n", name.c_str());
}

}  // namespace

void Redact(const Arguments& arguments) {
  // What stands around a gap can make new hits.
  constexpr int max_rounds = 5;
  const redact::TextMatcher matcher(flx::UString(arguments.operands[2], flx::UString::e_utf8),
                                    arguments.Has("--regex"));
  PDFDoc doc = Open(arguments.operands[0], arguments);
  if (doc.GetPageCount() == 0) throw std::runtime_error("There are no pages");
  Hits hits = FindHits(doc, matcher);
  const std::size_t count = hits.GetCount();
  for (int round = 0; hits.GetCount() > 0; ++round) {
    if (round == max_rounds) Refuse(hits);
    Remove(doc, hits);
    hits = FindHits(doc, matcher);
  }
  SaveTo(arguments.operands[1], doc, flx::SDF::SaveRemoveUnused);

  std::printf("%zu\n", count);
  TellOthers(hits.objects);
}
