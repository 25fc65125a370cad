/*
 * Builds a one-page PDF from strings, converts it to XPS in memory and opens the result for tests
 * to look into. Objects, trailer entries and settings are gathered first. The first call of
 * GetPackage(), or of GetPart() and GetMarkup(), which go through it, converts them and keeps the
 * package, so what is added later has no effect. GetAttribute() and Count() search the markup as
 * plain text, not as XML.
 */
#pragma once
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "Filters/Bytes.h"
#include "Filters/IO/ExtBufInputFilter.h"
#include "Filters/IO/MemoryFilter.h"
#include "PDF/PDFDoc.h"
#include "PDF2XPS/PDF2XPS.h"
#include "SDF/PDFFile.h"
#include "XPS/Package.h"
#include "XPS/PackageWriterContext.h"

namespace flx::pdf2xps {

// A page of 300 by 150 points, which are 400 by 200 units of XPS, and what becomes of it. Objects 1 to 5 are
// taken; 5 is the font /F.
class ConvertedDoc {
public:
  explicit ConvertedDoc(std::string_view content, const std::string& resources = "",
                        const std::string& page_entries = "", const std::string& catalog_entries = "") {
    m_file.Add(1, "<< /Type /Catalog /Pages 2 0 R " + catalog_entries + " >>");
    m_file.Add(2, "<< /Type /Pages /Kids [3 0 R] /Count 1 /MediaBox [0 0 300 150] >>");
    // The caller's resources go into the dictionary that already holds /Font, and the page's
    // entries follow it, so both are given without enclosing brackets.
    m_file.Add(3, "<< /Type /Page /Parent 2 0 R /Contents 4 0 R /Resources << /Font << /F 5 0 R >> " +
                      resources + " >> " + page_entries + " >>");
    m_file.AddStream(4, "", content);
    m_file.Add(5, "<< /Type /Font /Subtype /Type1 /BaseFont /Helvetica >>");
  }

  ConvertedDoc& Add(int obj_num, std::string_view text) {
    m_file.Add(obj_num, text);
    return *this;
  }
  ConvertedDoc& AddStream(int obj_num, std::string_view entries, std::string_view data) {
    m_file.AddStream(obj_num, entries, data);
    return *this;
  }

  // The first call converts the document.
  xps::Package& GetPackage() {
    if (m_package) return *m_package;
    m_doc = std::make_unique<PDF::PDFDoc>(m_file.AddXRef(m_trailer_entries + "/Root 1 0 R").Bytes());
    PDF2XPS converter;
    converter.SetReport([this](const std::string& message) { m_reports.push_back(message); });
    converter.GetContext().m_is_open_xps = m_is_open_xps;
    converter.GetContext().m_settings = m_settings;
    auto output = std::make_unique<Filters::MemoryFilter>(65536, false);
    // The converter takes over the output, so this reference is kept to read the bytes, which are
    // copied before the converter goes at the end of the call.
    const Filters::MemoryFilter& file = *output;
    converter.BeginDocument(*m_doc, std::move(output));
    for (auto page = m_doc->GetPageIterator(); page != m_doc->PageEnd(); ++page) converter.ProcessPage(*page);
    converter.FinishDocument();
    m_bytes.assign(file.GetData().begin(), file.GetData().end());
    m_package = std::make_unique<xps::Package>(std::make_unique<Filters::ExtBufInputFilter>(m_bytes));
    return *m_package;
  }
  // Empty when there is no such part.
  std::string GetPart(std::string_view name) {
    const auto part = GetPackage().GetPart(name);
    return part ? Filters::ReadText(*part) : std::string();
  }
  std::string GetMarkup() { return GetPart("/Documents/1/Pages/1.fpage"); }
  // There is no document to give before the first GetPackage().
  PDF::PDFDoc& GetDoc() { return *m_doc; }

  std::string m_trailer_entries;
  bool m_is_open_xps = false;
  xps::PackageSettings m_settings;
  std::vector<std::string> m_reports;

private:
  SDF::PDFFile m_file;
  std::unique_ptr<PDF::PDFDoc> m_doc;
  std::vector<std::uint8_t> m_bytes;
  std::unique_ptr<xps::Package> m_package;
};

// What stands between the first of these attribute starts and the next quote.
inline std::string GetAttribute(const std::string& markup, const std::string& name) {
  // The space keeps "Width" from matching the end of a longer name. If " Fill=" is found at 0, the
  // value begins at 0 + 4 + 3 = 7, past the space, the equals sign and the quote.
  const std::size_t start = markup.find(" " + name + "=\"");
  if (start == std::string::npos) return "none";
  const std::size_t value = start + name.size() + 3;
  return markup.substr(value, markup.find('"', value) - value);
}

inline int Count(const std::string& text, std::string_view part) {
  int count = 0;
  // The search goes on one character after each match, so "<Canvas" also counts
  // "<Canvas.OpacityMask>", but not the closing tag.
  for (std::size_t i = text.find(part); i != std::string::npos; i = text.find(part, i + 1)) ++count;
  return count;
}

}  // namespace flx::pdf2xps
