/*
 * Writes one glyph with one point for each number and searches the font program for the bytes
 * expected in the glyph's charstring and in the font's bounding box.
 */
#include "PDF/Font/Creation/CFFWriter.h"

#include <algorithm>

#include <gtest/gtest.h>

#include "Common/HexBytes.h"
#include "PDF/Base/PathData.h"
#include "PDF/Font/GlyphOutline.h"

namespace flx::PDF::Fnt {
namespace {

bool Contains(const std::vector<std::uint8_t>& program, std::string_view hex) {
  const std::vector<std::uint8_t> part = HexBytes(hex);
  return std::search(program.begin(), program.end(), part.begin(), part.end()) != program.end();
}

TEST(CFFWriter, EncodesNumbers) {
  const struct {
    double x;
    // The two encodings differ for fractions and large numbers: a charstring number can't hold
    // 40000, so it is built as 39 * 1024 + 64, while the box takes a four-byte integer.
    std::string in_charstring, in_box;
  } cases[] = {
      {107, "F6", "F6"},
      {1000, "FA7C", "FA7C"},
      {-1000, "FE7C", "FE7C"},
      {1132, "1C046C", "1C046C"},
      {-2.25, "FFFFFDC000", "1EE2A25F"},
      {0.00001, "FF00000000", "1E1C05FF"},
      {40000, "B2 FA94 0C18 CB 0C0A", "1D00009C40"},
  };
  for (const auto& c : cases) {
    CFFWriter writer(0.5);
    // The scale of 0.5 turns 2 * x into x, and the y of -2 into 1, which is the byte 8C.
    writer.AddGlyph(0, 1000, {{e_moveto, e_closepath}, {2 * c.x, -2}});
    const std::vector<std::uint8_t> program = writer.Write("Generic-Regular", "Generic");
    // An advance of 500.5 comes first, and y points up.
    EXPECT_TRUE(Contains(program, "FF01F48000" + c.in_charstring + "8C 15 0E")) << c.x;
    EXPECT_TRUE(Contains(program, (c.x < 0 ? c.in_box + "8B 8B" : "8B 8B" + c.in_box) + "8C 05")) << c.x;
  }
}

}  // namespace
}  // namespace flx::PDF::Fnt
