#include "PDF/Text/Extract/Initials.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "Common/Text/Uni.h"

namespace flx::PDF {

namespace {

// To the size of the text.
constexpr double s_least_ratio = 1.7;

struct Neighbour {
  Block* block;
  TLine* line;
  double GetBaseline() const { return line->runs.front().baseline; }
};

bool IsLoneCapital(const Block& block, TextPool& pool) {
  const TRun& run = block.lines.front().runs.front();
  return !block.IsParagraph() && !run.next && run.glyph_count == 1 &&
         Uni::UpperToLowerOffset(pool.GetGlyphs(run).front().unit) != 0;
}

// The smaller lines that begin right of the letter, from the top.
std::vector<Neighbour> FindLinesBeside(const TRun& letter, std::vector<Block>& blocks) {
  std::vector<Neighbour> lines;
  for (Block& block : blocks) {
    if (block.box.y1 > letter.box.y2 || block.box.y2 < letter.box.y1) continue;
    for (TLine& line : block.lines) {
      const Neighbour neighbour{&block, &line};
      const double gap = line.box.x1 - letter.box.x2;
      if (letter.size > s_least_ratio * line.size && gap > -0.3 * line.size && gap < line.size &&
          line.box.y1 < letter.box.y2 && neighbour.GetBaseline() > letter.baseline - 0.3 * line.size)
        lines.push_back(neighbour);
    }
  }
  std::sort(lines.begin(), lines.end(),
            [](const Neighbour& a, const Neighbour& b) { return a.GetBaseline() > b.GetBaseline(); });
  return lines;
}

bool Join(TRun& letter, const std::vector<Neighbour>& lines) {
  if (lines.size() < 2) return false;
  const auto [block, line] = lines.front();
  TRun& text = line->runs.front();
  // It stands on the last line, and is as high as the first one.
  const auto get_top = [](const TRun& run) { return run.baseline + 0.7 * run.size; };
  if (std::fabs(get_top(letter) - get_top(text)) > 0.6 * text.size ||
      lines.back().GetBaseline() - letter.baseline > 0.3 * text.size)
    return false;
  // The distance to the text is no blank. But that may begin with one, which the next line shows.
  letter.end_x = lines[1].line->box.x1;
  if (text.start_x - letter.end_x > 0.15 * text.size) text.has_blank_before = true;
  line->runs.Prepend(Chain(letter));
  line->box.x1 = letter.box.x1;
  block->box.x1 = std::min(block->box.x1, letter.box.x1);
  return true;
}

}  // namespace

void JoinInitials(std::vector<Block>& blocks, TextPool& pool, PairBudget& budget) {
  double smallest = std::numeric_limits<double>::infinity();
  for (const Block& block : blocks) smallest = std::min(smallest, block.size);
  std::vector<bool> is_joined;
  for (const Block& block : blocks) {
    TRun& letter = block.lines.front().runs.front();
    is_joined.push_back(letter.size > s_least_ratio * smallest && IsLoneCapital(block, pool) &&
                        budget.Spend(blocks.size()) && Join(letter, FindLinesBeside(letter, blocks)));
  }
  std::erase_if(blocks, [&](const Block& block) { return is_joined[&block - blocks.data()]; });
}

}  // namespace flx::PDF
