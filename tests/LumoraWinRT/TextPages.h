/*
 * Writes a small PDF as text around the given page contents and opens it, for tests that need to
 * know where text stands.
 */
#pragma once
#include <cstdint>
#include <span>
#include <string>

#include <folivex/PDF/PDFDoc.h>

namespace folivex {

// A document with a page of 300 by 200 for each content. /F1 is Courier, whose glyphs are 0.6 of the size
// wide.
inline Ref<PDF::PDFDoc> MakeTextPages(std::initializer_list<std::string> contents) {
  std::string pages, kids;
  // Starts clear of the fixed objects 1 to 3. Each content takes two numbers, so the first page is
  // 10 with stream 11, the second 12 with stream 13.
  int number = 10;
  for (const std::string& content : contents) {
    const std::string page = std::to_string(number++), stream = std::to_string(number++);
    kids += page + " 0 R ";
    // The length counts the content alone, without the line break before endstream.
    pages += page + " 0 obj <</Type /Page /Parent 2 0 R /Contents " + stream + " 0 R>> endobj\n" + stream +
             " 0 obj <</Length " + std::to_string(content.size()) + ">> stream\n" + content +
             "\nendstream endobj\n";
  }
  // Page size and font stand in the Pages node, from which the pages inherit them. There is no
  // cross-reference table. For two contents, Size becomes 14, one more than the last number.
  const std::string file =
      "%PDF-1.7\n"
      "1 0 obj <</Type /Catalog /Pages 2 0 R>> endobj\n"
      "2 0 obj <</Type /Pages /Count " +
      std::to_string(contents.size()) + " /Kids [" + kids +
      "] /MediaBox [0 0 300 200] /Resources <</Font <</F1 3 0 R>>>>>> endobj\n"
      "3 0 obj <</Type /Font /Subtype /Type1 /BaseFont /Courier>> endobj\n" +
      pages + "trailer <</Root 1 0 R /Size " + std::to_string(number) + ">>\n";
  return PDF::PDFDoc::New(std::span(reinterpret_cast<const std::uint8_t*>(file.data()), file.size()));
}

}  // namespace folivex
