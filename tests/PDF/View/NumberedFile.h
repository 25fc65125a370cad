#pragma once
#include <functional>
#include <string>

#include "SDF/PDFFile.h"

namespace flx::PDF {

// Gives the entries of a page's dictionary, by its number.
using PageEntries = std::function<std::string(int page)>;

// Pages of 200 by 300 units unless the entries say otherwise. No two look alike, and each has the text
// "Page N" at (30, 250), a curve and slanted edges.
inline SDF::PDFFile MakeNumberedFile(int page_count, const PageEntries& get_entries = {}) {
  SDF::PDFFile file;
  std::string kids;
  for (int page = 1; page <= page_count; ++page) {
    const std::string number = std::to_string(page);
    kids += std::to_string(2 * page + 1) + " 0 R ";
    file.Add(2 * page + 1, "<< /Type /Page /Parent 2 0 R /Contents " + std::to_string(2 * page + 2) +
                               " 0 R " + (get_entries ? get_entries(page) : "") + " >>");
    file.AddStream(2 * page + 2, "",
                   "BT /F 18 Tf 30 250 Td (Page " + number +
                       ") Tj ET 20 20 m 250 100 -50 200 180 230 c S 0 0." + std::to_string(page * 37 % 100) +
                       " 1 rg 40 30 m 170 " + std::to_string(40 + page * 13 % 90) + " l 90 190 l f");
  }
  file.Add(1, "<< /Type /Catalog /Pages 2 0 R >>");
  file.Add(
      2, "<< /Type /Pages /MediaBox [0 0 200 300] /Count " + std::to_string(page_count) + " /Kids [" + kids +
             "] /Resources << /Font << /F << /Type /Font /Subtype /Type1 /BaseFont /Helvetica >> >> >> >>");
  return file.AddXRef();
}

// Pages that are turned, cropped away from the origin, and of sizes with fractions.
inline std::string GetOddEntries(int page) {
  const char* const entries[] = {"/Rotate 90", "/CropBox [13.3 21.7 190.1 280.4]",
                                 "/MediaBox [-20 -9 251.5 277]", "/Rotate 270 /CropBox [25 5.5 180 290]",
                                 "/Rotate 180"};
  return entries[page % std::size(entries)];
}

}  // namespace flx::PDF
