// The command text: what the pages say.
#include <algorithm>
#include <cstdio>

#include "Commands.h"
#include "PDF/Text/TextExtractor.h"

using flx::UString;
using flx::PDF::TextExtractor;

namespace {

void Print(std::string_view text) { std::fwrite(text.data(), 1, text.size(), stdout); }

// A font may map its glyphs to anything: also to a form feed, or to what steers a terminal.
UString WithoutControls(std::u16string text) {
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
    extractor.Begin(doc.GetPage(number));
    if (as_xml) {
      extractor.GetAsXML(text, TextExtractor::XMLWords | TextExtractor::XMLBoxes | TextExtractor::XMLStyles);
      // Each page comes with a declaration of its own, in its first line.
      Print(WithoutControls(text.Units().substr(text.Units().find(u'\n') + 1)).ConvertToUtf8());
    } else {
      extractor.GetAsText(text, false);
      Print(WithoutControls(text.Units()).ConvertToUtf8() + '\f');
    }
  }
  if (as_xml) Print("</Document>\n");
}
