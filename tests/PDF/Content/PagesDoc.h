/*
 * Writes small PDF documents for tests, with the catalog, page tree and page dictionaries filled
 * in. The Add methods each append to one PDFFile and return the object itself, so calls can be
 * chained, while the references to the pages gather in a string. Finish puts that string into the
 * page tree and closes the file, and Open reads the result back as a PDFDoc. The two free
 * functions turn parts of a finished document into text that a test can compare.
 */
#pragma once
#include <algorithm>
#include <string>
#include <string_view>
#include <vector>

#include "Filters/FilterReader.h"
#include "PDF/PDFDoc.h"
#include "SDF/PDFFile.h"
#include "SDF/SDFDoc.h"

namespace flx::PDF {

// A document of pages and streams in PDF text. Objects from 100 on are the test's own.
class PagesDoc {
public:
  // The page is object 10 + 2 n and its content the next, for n from 0.
  PagesDoc& AddPage(std::string_view content, const std::string& entries = "") {
    // The first page is object 10 with its content in 11, the second 12 with 13. The 45th page
    // takes 98 and 99, so more would run into the numbers kept for the tests.
    const int obj_num = 10 + 2 * m_page_count++;
    m_kids += std::to_string(obj_num) + " 0 R ";
    m_file.Add(obj_num, "<< /Type /Page /Parent 2 0 R /MediaBox [0 0 612 792] /Contents " +
                            std::to_string(obj_num + 1) + " 0 R " + entries + " >>");
    return AddStream(obj_num + 1, "", content);
  }
  PagesDoc& Add(int obj_num, std::string_view text) {
    m_file.Add(obj_num, text);
    return *this;
  }
  PagesDoc& AddStream(int obj_num, std::string_view entries, std::string_view data) {
    m_file.AddStream(obj_num, entries, data);
    return *this;
  }
  PagesDoc& AddForm(int obj_num, std::string_view content, const std::string& entries = "") {
    return AddStream(obj_num, "/Subtype /Form /BBox [0 0 1 1] " + entries, content);
  }
  PagesDoc& AddImage(int obj_num) {
    return AddStream(obj_num,
                     "/Subtype /Image /Width 1 /Height 1 /BitsPerComponent 8 /ColorSpace /DeviceGray", "x");
  }
  PagesDoc& AddTilingPattern(int obj_num, std::string_view content,
                             const std::string& entries = "/PaintType 1") {
    return AddStream(obj_num, "/PatternType 1 /TilingType 1 /BBox [0 0 1 1] /XStep 1 /YStep 1 " + entries,
                     content);
  }
  // With one glyph, "a", whose procedure is the next object.
  PagesDoc& AddType3Font(int obj_num, const std::string& content, const std::string& entries = "") {
    Add(obj_num,
        "<< /Type /Font /Subtype /Type3 /FontMatrix [1 0 0 1 0 0] /FontBBox [0 0 1 1] /Encoding << "
        "/Differences [97 /a] >> "
        "/CharProcs << /a " +
            std::to_string(obj_num + 1) + " 0 R >> " + entries + " >>");
    // The d0 has to come first in a glyph's procedure. It gives an advance of 1 and lets the glyph
    // set its own colours.
    return AddStream(obj_num + 1, "", "1 0 d0 " + content);
  }

  PDFDoc Open(const std::string& page_tree_entries = "", const std::string& catalog_entries = "") {
    return PDFDoc(Finish(page_tree_entries, catalog_entries).Bytes());
  }
  // The catalog and the page tree wait until here because the tree lists the pages and their
  // number. Add the last page before the call, and call it once, as it writes objects 1 and 2 each
  // time. The reference is to a member, so use it while the PagesDoc still exists.
  const SDF::PDFFile& Finish(const std::string& page_tree_entries = "",
                             const std::string& catalog_entries = "") {
    m_file.Add(1, "<< /Type /Catalog /Pages 2 0 R " + catalog_entries + " >>");
    m_file.Add(2, "<< /Type /Pages /Kids [" + m_kids + "] /Count " + std::to_string(m_page_count) + " " +
                      page_tree_entries + " >>");
    return m_file.AddXRef();
  }

private:
  SDF::PDFFile m_file;
  std::string m_kids;
  int m_page_count = 0;
};

// With a bar for each carriage return.
inline std::string GetContentText(const SDF::Obj* stream) {
  std::vector<std::uint8_t> bytes;
  Filters::FilterReader(*stream->GetDecodedStream()).ReadAll(bytes);
  std::replace(bytes.begin(), bytes.end(), std::uint8_t{'\r'}, std::uint8_t{'|'});
  return {bytes.begin(), bytes.end()};
}

// The names in one category of the holder's own resources, each followed by a blank.
inline std::string ListResources(const SDF::Obj* holder, const char* category) {
  std::string list;
  // The holder has to have /Resources, since the result of the first lookup is used at once. A
  // category it lacks gives an empty list.
  const SDF::Obj* const names = holder->FindObj("Resources")->FindObj(category);
  if (!names) return list;
  for (auto entry = names->DictBegin(); entry != names->DictEnd(); ++entry)
    list += entry.Key().GetName() + std::string(" ");
  return list;
}

}  // namespace flx::PDF
