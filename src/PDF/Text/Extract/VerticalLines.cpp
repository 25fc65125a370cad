/*
 * Finds square letters that stand one below the other and makes lines of them that run down the
 * page. In each layout the letters are taken in the order of the blocks, cut into columns where
 * the distance doesn't fit, and turned by a quarter so that down becomes right. The old lines are
 * then removed from their blocks. The new ones are gathered until all layouts are done and go into
 * the layout for text that runs downwards, which is added if there is none.
 */
#include "PDF/Text/Extract/VerticalLines.h"

#include <algorithm>
#include <cmath>

#include "PDF/Text/Extract/TextFontState.h"
#include "PDF/Text/Extract/TornLines.h"

namespace flx::PDF {

namespace {

constexpr Common::Point s_down{0, -1};

// Such letters fill a square, so their lines may run either way.
bool IsEastAsian(char16_t unit) {
  return (unit >= 0x2E80 && unit < 0xA000) || (unit >= 0xAC00 && unit < 0xD7B0) ||
         (unit >= 0xD840 && unit < 0xD8C0) || (unit >= 0xF900 && unit < 0xFB00) ||
         (unit >= 0xFE10 && unit < 0xFE50) || (unit >= 0xFF00 && unit < 0xFFF0);
}

bool IsSquareLetter(const TLine& line, TextPool& pool) {
  const TRun& run = line.runs.front();
  const std::span<const GlyphRec> glyphs = pool.GetGlyphs(run);
  // Turn divides by the width of the box, so it can't be empty. One offset for the first and last
  // record means a single glyph, though it may stand for several letters.
  return !run.next && run.setting->is_upright && run.box.x1 < run.box.x2 &&
         IsEastAsian(glyphs.front().unit) && glyphs.front().content_offset == glyphs.back().content_offset;
}

// Lines of horizontal text stand further apart.
bool StandsBelow(const TRun& upper, const TRun& lower) {
  // At size 10, the lower baseline must be more than 9 and less than 12 below, and the starts less
  // than 0.5 apart.
  const double step = upper.baseline - lower.baseline;
  return std::fabs(upper.start_x - lower.start_x) < 0.05 * upper.size && step > 0.9 * upper.size &&
         step < 1.2 * upper.size;
}

// From horizontal text to text that runs down the page. The letter becomes as long as its size.
TRun& Turn(TRun& letter, TextPool& pool) {
  constexpr double usual_descent = 0.12;
  // A copy, because other runs may use the same setting.
  RunSetting& setting = pool.Make<RunSetting>(*letter.setting);
  const Common::Matrix2D& to_page = letter.setting->to_page;
  const auto turn = [](const Rect& box, double pen_y, double size) {
    // A point (x, y) goes to (-y, x). With size 10, baseline 700 and a box from x 100 to 110, the
    // result reaches from -708.8 to -698.8 across and from 100 to 110 upwards. A letter 10 lower
    // begins at -698.8, just where this one ends.
    const double bottom = pen_y - usual_descent * size;
    return Rect(-bottom - size, box.x1, -bottom, box.x2);
  };
  // Has to be taken before extent and box are turned, as it compares their old widths.
  const double scale = (letter.extent.x2 - letter.extent.x1) / (letter.box.x2 - letter.box.x1);
  letter.extent = turn(letter.extent, setting.pen_y, letter.size * scale);
  letter.box = turn(letter.box, letter.baseline, letter.size);
  letter.baseline = letter.box.y1 + usual_descent * letter.size;
  letter.start_x = letter.box.x1;
  letter.end_x = letter.box.x2;
  // Undoes the quarter turn, so that the turned coordinates still lead to the same places on the
  // page.
  setting.to_page = {-to_page.m_c, -to_page.m_d, to_page.m_a, to_page.m_b, to_page.m_h, to_page.m_v};
  setting.pen_y = letter.extent.y1 + usual_descent * (letter.extent.y2 - letter.extent.y1);
  setting.is_upright = false;
  letter.setting = &setting;
  for (GlyphRec& glyph : pool.GetGlyphs(letter)) {
    glyph.x1 = letter.extent.x1;
    glyph.x2 = letter.extent.x2;
  }
  return letter;
}

}  // namespace

void TurnVerticalLines(std::vector<Layout>& layouts, TextPool& pool) {
  std::vector<Block> turned;
  for (Layout& layout : layouts) {
    std::vector<TLine*> letters;
    for (const Block& block : layout.blocks)
      for (TLine& line : block.lines)
        if (IsSquareLetter(line, pool)) letters.push_back(&line);
    LineSet gone_lines;
    for (auto start = letters.begin(); start != letters.end();) {
      const auto end = std::adjacent_find(start, letters.end(), [](const TLine* upper, const TLine* lower) {
        return !StandsBelow(upper->runs.front(), lower->runs.front());
      });
      // The search stops at the upper letter of the first pair that doesn't fit, and that letter
      // still belongs to the column.
      const std::span<TLine* const> column(start, end == letters.end() ? end : end + 1);
      start += std::ssize(column);
      // A letter on its own stays in its horizontal line.
      if (column.size() == 1) continue;
      gone_lines.insert(column.begin(), column.end());
      TLine& line = pool.Make<TLine>(Turn(column.front()->runs.front(), pool));
      for (const TLine* letter : column.subspan(1)) line.Absorb(TLine(Turn(letter->runs.front(), pool)));
      turned.emplace_back(line);
    }
    if (!gone_lines.empty()) RemoveLines(layout.blocks, gone_lines);
  }
  if (turned.empty()) return;
  const int rotation_class = TextFontState::GetRotationClass(s_down);
  auto layout = std::find_if(layouts.begin(), layouts.end(),
                             [&](const Layout& known) { return known.rotation_class == rotation_class; });
  // Adding a layout may move the others, which is why this waits until the loop over them is over.
  if (layout == layouts.end()) layout = layouts.insert(layout, Layout{rotation_class, {}, {}});
  layout->blocks.insert(layout->blocks.end(), turned.begin(), turned.end());
}

}  // namespace flx::PDF
