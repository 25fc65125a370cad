// The commands text and search: what the pages say.
#include <algorithm>
#include <cstdio>
#include <stdexcept>

#include "Commands.h"
#include "PDF/Text/Extract/TextExtractor.h"
#include "PDF/Text/Search/HighlightAnnots.h"
#include "PDF/Text/Search/TextSearch.h"

using flx::UString;
using flx::PDF::TextExtractor;
using flx::PDF::TextSearch;

namespace {

// Goes by the size and not by a final zero, so a zero in the text doesn't cut it short.
void Print(std::string_view text) { std::fwrite(text.data(), 1, text.size(), stdout); }

// A font may map its glyphs to anything: also to a form feed, or to what steers a terminal.
UString WithoutControls(std::u16string text) {
  // Works on single UTF-16 units: surrogates lie far above 0xA0, so no pair is broken up. Each
  // control becomes one U+FFFD, and the length stays the same. Tab and newline are kept, but a
  // carriage return is replaced.
  const auto is_control = [](char16_t unit) {
    return (unit < 0x20 && unit != '\n' && unit != '\t') || (unit >= 0x7F && unit < 0xA0);
  };
  std::replace_if(text.begin(), text.end(), is_control, u'\uFFFD');
  return UString(std::move(text));
}

}  // namespace

void ShowText(const Arguments& arguments) {
  const flx::PDF::PDFDoc doc = Open(arguments.operands[0], arguments);
  const std::vector<std::uint32_t> pages = ChoosePages(arguments, doc);
  const bool as_xml = arguments.Has("--xml");
  if (as_xml) Print("<?xml version=\"1.0\" encoding=\"utf-8\" ?>\n<Document>\n");
  TextExtractor extractor;
  UString text;
  for (const std::uint32_t number : pages) {
    extractor.Begin(doc.GetPage(number), nullptr, TextExtractor::e_logical_order);
    if (as_xml) {
      // Should the text have no line break, npos + 1 is 0 below, and it is printed whole.
      extractor.GetAsXML(text, TextExtractor::XMLWords | TextExtractor::XMLBoxes | TextExtractor::XMLStyles);
      // Each page comes with a declaration of its own, in its first line.
      Print(WithoutControls(text.Units().substr(text.Units().find(u'\n') + 1)).ConvertToUtf8());
    } else {
      extractor.GetAsText(text, false);
      // The form feed is added after the cleaning, so each one in the output marks the end of a
      // page, even of an empty one.
      Print(WithoutControls(text.Units()).ConvertToUtf8() + '\f');
    }
  }
  if (as_xml) Print("</Document>\n");
}

void Search(const Arguments& arguments) {
  flx::PDF::PDFDoc doc = Open(arguments.operands[0], arguments);
  std::uint32_t mode = TextSearch::Context | TextSearch::CollectHighlights;
  if (arguments.Has("--regex")) mode |= TextSearch::RegularExpression;
  if (!arguments.Has("--ignore-case")) mode |= TextSearch::CaseSensitive;
  TextSearch search;
  if (!search.Begin(doc, UString(arguments.operands[1], UString::e_utf8), mode))
    throw std::runtime_error(doc.GetPageCount() > 0 ? "The text is empty, or no regular expression"
                                                    : "There are no pages");

  int page = 0;
  UString hit, context;
  flx::PDF::Highlights place, all_places;
  // Each call fills in page, context and place for one hit, and the first result other than Found
  // ends the loop.
  while (search.Run(page, hit, context, place) == TextSearch::Found) {
    std::printf("%d\t%s\n", page, ToLine(context).c_str());
    all_places.Add(place);
  }
  if (!arguments.Has("--highlight")) return;
  // The document is changed only after the search has ended, in one go for all hits.
  AddHighlightAnnotations(doc, all_places);
  const ArchiveWatch archive(arguments, doc);
  SaveTo(arguments.Get("--highlight"), doc, 0);
  archive.Check(arguments.Get("--highlight"));
}
