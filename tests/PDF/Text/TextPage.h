#pragma once
#include <optional>
#include <string>
#include <string_view>

#include "PDF/PDFDoc.h"
#include "PDF/Text/Extract/TextExtractor.h"
#include "SDF/PDFFile.h"

namespace flx::PDF {

// A page of 600 by 800 units. Its content starts with the font /C at size 10, which is Courier: every glyph
// is 6 units wide. Objects 5, 6 and 7 are the font /F and the XObjects /X and /Y, if they are added.
class TextPage {
public:
  explicit TextPage(const std::string& content, const std::string& page_entries = "") {
    m_file.Add(1, "<< /Type /Catalog /Pages 2 0 R >>");
    m_file.Add(2, "<< /Type /Pages /Kids [3 0 R] /Count 1 /MediaBox [0 0 600 800] >>");
    m_file.Add(3, "<< /Type /Page /Parent 2 0 R /Contents 4 0 R " + page_entries +
                      " /Resources << /XObject << /X 6 0 R /Y 7 0 R >> /Font << /F 5 0 R "
                      "/C << /Type /Font /Subtype /Type1 /BaseFont /Courier >> >> >> >>");
    m_file.AddStream(4, "", "/C 10 Tf " + content);
  }

  TextPage& Add(int obj_num, std::string_view text) {
    m_file.Add(obj_num, text);
    return *this;
  }
  TextPage& AddStream(int obj_num, std::string_view entries, std::string_view data) {
    m_file.AddStream(obj_num, entries, data);
    return *this;
  }
  // Makes /F a Courier whose codes have the text that these "bfchar" entries give.
  TextPage& MapCodes(const std::string& entries) {
    Add(5, "<< /Type /Font /Subtype /Type1 /BaseFont /Courier /ToUnicode 8 0 R >>");
    return AddStream(8, "", "1 beginbfchar " + entries + " endbfchar");
  }
  PDFDoc& GetDoc() {
    if (!m_doc) m_doc.emplace(m_file.AddXRef("/Root 1 0 R").Bytes());
    return *m_doc;
  }
  Page GetPage() { return GetDoc().GetPage(1); }

  // In UTF-8, line by line.
  std::string Extract(std::uint32_t flags = 0) {
    extractor.Begin(GetPage(), nullptr, flags);
    UString text;
    extractor.GetAsText(text, false);
    return text.ConvertToUtf8();
  }

  TextExtractor extractor;

private:
  SDF::PDFFile m_file;
  std::optional<PDFDoc> m_doc;
};

// A text object that shows the string at this place.
inline std::string At(double x, double y, const std::string& text) {
  return "BT " + std::to_string(x) + ' ' + std::to_string(y) + " Td (" + text + ") Tj ET ";
}

}  // namespace flx::PDF
