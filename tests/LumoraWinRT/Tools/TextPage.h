/*
 * Builds one-page documents from lines of text and reads a page's text back. OpenLines writes a
 * small PDF around the given lines, and GetPageText runs a fresh extractor over page 1 of a
 * document.
 */
#pragma once
#include <string>
#include <string_view>
#include <vector>

#include <folivex/PDF/PDFDoc.h>
#include <folivex/PDF/Page.h>
#include <folivex/PDF/Tools/TextExtractor.h>

namespace folivex::PDF {

// The span only points into the text, so the text must outlive every use of the span.
inline std::span<const std::uint8_t> ToBytes(std::string_view text) {
  return {reinterpret_cast<const std::uint8_t*>(text.data()), text.size()};
}

// Each line has its own height: 80, 60 and so on.
inline Ref<PDFDoc> OpenLines(const std::vector<std::string>& lines) {
  // The ' operator moves down by the leading of 20 before it shows a line, so the first one lands
  // at 100 - 20 = 80.
  std::string content = "BT /F 12 Tf 20 TL 10 100 Td ";
  // Lines go into the PDF string unescaped, so parentheses in them must balance and a backslash
  // starts an escape.
  for (const std::string& line : lines) content += "(" + line + ") ' ";
  content += "ET";
  // There is no cross-reference table, so the objects have to be found by scanning. Length counts
  // the content alone, without the line break before endstream.
  return PDFDoc::New(
      ToBytes("%PDF-1.7\n"
              "1 0 obj <</Type /Catalog /Pages 2 0 R>> endobj\n"
              "2 0 obj <</Type /Pages /Count 1 /Kids [3 0 R]>> endobj\n"
              "3 0 obj <</Type /Page /Parent 2 0 R /MediaBox [0 0 300 100] /Contents 4 0 R"
              " /Resources <</Font <</F <</Type /Font /Subtype /Type1 /BaseFont /Helvetica>>>>>>>> endobj\n"
              "4 0 obj <</Length " +
              std::to_string(content.size()) + ">> stream\n" + content +
              "\nendstream endobj\n"
              "trailer <</Root 1 0 R /Size 5>>\n"));
}

inline std::string GetPageText(const Ref<PDFDoc>& doc) {
  const Ref<TextExtractor> extractor = TextExtractor::New();
  extractor->Begin(doc->GetPage(1));
  return extractor->GetAsText().ToUtf8();
}

}  // namespace folivex::PDF
