#pragma once
#include <string>
#include <vector>

#include "PDF/Content/PagesDoc.h"

namespace flx::PDF {

// Pages of 200 by 300 units with these lines in Courier, of which every glyph is 6 units wide. The lines
// begin at x = 10, and stand at y = 250, 238 and so on.
inline PDFDoc MakeTextPages(const std::vector<std::vector<std::string>>& pages,
                            const std::string& page_entries = "") {
  PagesDoc doc;
  for (const std::vector<std::string>& lines : pages) {
    std::string content = "BT /C 10 Tf 12 TL 10 262 Td ";
    for (const std::string& line : lines) content += "(" + line + ")' ";
    doc.AddPage(content + "ET", "/CropBox [0 0 200 300] " + page_entries);
  }
  return doc.Open("/Resources << /Font << /C << /Type /Font /Subtype /Type1 /BaseFont /Courier >> >> >>");
}

// The middle of a glyph of those; both count from 0.
inline Common::Point GlyphAt(int line, double column) { return {13 + 6 * column, 253 - 12.0 * line}; }

}  // namespace flx::PDF
