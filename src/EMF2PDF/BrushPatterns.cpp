/*
 * Builds PDF tiling pattern cells for brushes and wraps them in a PatternColor. A hatch becomes a
 * run of filled unit squares, while an image becomes a single drawing of itself. Both go through
 * CreateCell, which writes the content stream and the entries they share.
 */
#include "EMF2PDF/BrushPatterns.h"

#include <string>

#include "Common/Bytes.h"
#include "PDF/Image/Image.h"
#include "SDF/Obj.h"
#include "SDF/SDFDoc.h"

namespace flx::PDF::EMF {

namespace {

constexpr int s_hatch_size = 8;

// Rows from the top, where a cleared bit is part of a line.
constexpr std::uint8_t s_hatches[6][s_hatch_size] = {
    {0xFF, 0xFF, 0xFF, 0x00, 0xFF, 0xFF, 0xFF, 0xFF}, {0xF7, 0xF7, 0xF7, 0xF7, 0xF7, 0xF7, 0xF7, 0xF7},
    {0xFE, 0xFD, 0xFB, 0xF7, 0xEF, 0xDF, 0xBF, 0x7F}, {0x7F, 0xBF, 0xDF, 0xEF, 0xF7, 0xFB, 0xFD, 0xFE},
    {0xF7, 0xF7, 0xF7, 0x00, 0xF7, 0xF7, 0xF7, 0xF7}, {0x7E, 0xBD, 0xDB, 0xE7, 0xE7, 0xDB, 0xBD, 0x7E}};

SDF::Obj* CreateCell(SDF::SDFDoc& doc, const std::string& content, bool is_colored, int width, int height,
                     const Common::Matrix2D& matrix) {
  SDF::Obj* const cell = doc.CreateIndirectStream(Common::AsBytes(content));
  cell->PutName("Type", "Pattern");
  cell->PutNumber("PatternType", 1);
  // An uncoloured cell (2) sets no colour in its content, so one hatch can be painted in any
  // colour.
  cell->PutNumber("PaintType", is_colored ? 1 : 2);
  cell->PutNumber("TilingType", 1);
  cell->PutRect("BBox", 0, 0, width, height);
  cell->PutNumber("XStep", width);
  cell->PutNumber("YStep", height);
  cell->PutMatrix("Matrix", matrix);
  cell->PutDict("Resources");
  return cell;
}

}  // namespace

PatternColor CreateHatch(SDF::SDFDoc& doc, std::uint32_t hatch, const Common::Matrix2D& matrix) {
  std::string content;
  for (int y = 0; y < s_hatch_size; ++y) {
    for (int x = 0; x < s_hatch_size; ++x) {
      // The highest bit is the leftmost pixel: 0xF7 has only 0x08 cleared, which is x = 4.
      if (s_hatches[hatch][y] & 0x80 >> x) continue;
      // Rows count from the top but the cell's y grows upwards, so row 3 is drawn at y = 4.
      content += std::to_string(x) + ' ' + std::to_string(s_hatch_size - 1 - y) + " 1 1 re\n";
    }
  }
  return PatternColor(CreateCell(doc, content + "f\n", false, s_hatch_size, s_hatch_size, matrix));
}

PatternColor CreateImagePattern(SDF::SDFDoc& doc, const Image& image, const Common::Matrix2D& matrix) {
  const int width = image.GetImageWidth(), height = image.GetImageHeight();
  // An image fills the unit square, so this matrix stretches it to one unit per pixel.
  const std::string content = std::to_string(width) + " 0 0 " + std::to_string(height) + " 0 0 cm /Im0 Do\n";
  SDF::Obj* const cell = CreateCell(doc, content, true, width, height, matrix);
  cell->FindObj("Resources")->PutDict("XObject")->Put("Im0", image.GetSDFObj());
  return PatternColor(cell);
}

}  // namespace flx::PDF::EMF
