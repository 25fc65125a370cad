#pragma once

namespace flx::PDF {
class TextExtractorData;
struct OrderedText;

// The text of a sheet column by column, out of that of the layout:
//
//   City Power DE8737040   02.12.   84.20
//   0440532013000 June
//   Rent of A. Albrecht    05.12.   91.00
//
// What follows a cell is the next one below that starts in the same place. This also parts lines with wide
// gaps, and people share their names, so only a number proves a hit there. Cells without digits are left out.
OrderedText ReadColumns(const TextExtractorData& text, const OrderedText& in_layout);

}  // namespace flx::PDF
