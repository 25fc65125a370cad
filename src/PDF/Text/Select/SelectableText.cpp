/*
 * Turns a page into lines and words and finds the text position that a point means. The
 * constructor extracts the text, takes the angle of the longest line as that of the page, and
 * groups neighbouring lines into blocks, in a frame that differs from the store by quarter turns.
 * A drag is resolved in two steps: its points first give a line each, by way of the blocks, and
 * then a word and character in that line. Both steps take points in the store's space and turn
 * them on their own, so callers must not turn them before.
 */
#include "PDF/Text/Select/SelectableText.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "Common/Geometry/PointMath.h"
#include "PDF/Text/Extract/TextExtractorImpl.h"

namespace flx::PDF {

using Common::Point;
using Line = TextExtractor::Line;
using Word = TextExtractor::Word;

namespace {

// From the centre of one glyph to that of another; along the glyph itself when both are in one word or place.
Point GetDirection(const Word& first, const Word& last, bool uses_baseline) {
  const QuadPoint start = first.GetGlyphQuad(0);
  if (uses_baseline) return start[1] - start[0];
  return GetQuadCenter(last.GetGlyphQuad(last.CountGlyphs() - 1)) - GetQuadCenter(start);
}

// A line has to be longer than 0.1 to count, and without one there is no angle. A line of a single
// word counts only with the baseline of its first glyph. Adding 360 before the fmod lifts negative
// angles, so -90 becomes 270.
std::optional<double> DominantAngle(const TextExtractorData& data) {
  std::optional<double> angle;
  double best_length = 0.1;
  for (Line line(data, 0); line.IsValid(); line = line.NextLine()) {
    const int word_count = line.CountWords();
    if (word_count == 0) continue;
    const Point direction = GetDirection(line.FirstWord(), line.WordAt(word_count - 1), word_count == 1);
    if (Length(direction) <= best_length) continue;
    best_length = Length(direction);
    angle = std::fmod(std::atan2(direction.y, direction.x) * 180 / std::numbers::pi + 360, 360);
  }
  return angle;
}

Common::Matrix2D QuadrantMatrix(double angle) {
  static const Common::Matrix2D turns[] = {
      {}, {0, -1, 1, 0, 0, 0}, {-1, 0, 0, -1, 0, 0}, {0, 1, -1, 0, 0, 0}};
  // The 0.1 lets text fall up to 9 degrees short of a quarter turn: 85 / 90 + 0.1 is 1.04 and
  // picks turn 1, while 355 gives 4.04, which wraps to turn 0.
  return turns[static_cast<int>(angle / 90 + 0.1) % 4];
}

double Area(const Rect& box) { return (box.x2 - box.x1) * (box.y2 - box.y1); }

Rect United(Rect box, const Rect& other) {
  box.Unite(other);
  return box;
}

// The last condition limits the gap. A line of 100 by 10 that lies 4 below a block of the same
// size fills 2000 of 2400, or 0.83, and joins it; 10 below, it fills 2000 of 3000 and does not. If
// the previous line has no width or height, a ratio is infinite or NaN, and a new block starts.
bool ContinuesBlock(const Rect& line, const Rect& previous, const Rect& block) {
  const double width_ratio = (line.x2 - line.x1) / (previous.x2 - previous.x1);
  const double height_ratio = (line.y2 - line.y1) / (previous.y2 - previous.y1);
  return line.y1 <= previous.y1 && previous.x1 <= line.x2 && line.x1 <= previous.x2 && width_ratio >= 0.7 &&
         width_ratio <= 1.6 && height_ratio >= 0.7 && height_ratio <= 1.4 &&
         Area(line) + Area(block) >= 0.75 * Area(United(block, line));
}

double Beyond(double value, double low, double high) { return std::max({low - value, value - high, 0.0}); }

double Distance2(const Point& point, const Rect& box) {
  const Point offset = {Beyond(point.x, box.x1, box.x2), Beyond(point.y, box.y1, box.y2)};
  return Dot(offset, offset);
}

// The first that has the least.
template <class Distance>
int FindClosest(int first, int last, Distance distance) {
  int closest = first;
  double least = HUGE_VAL;
  for (int index = first; index <= last; ++index) {
    if (const double candidate = distance(index); candidate < least) least = candidate, closest = index;
  }
  return closest;
}

// Counts the glyphs whose centres the point has reached along the word, so the result runs from 0
// to the glyph count. With centres at 10, 20 and 30, a point at 22 gives 2, the place before the
// third glyph.
int GlyphIndexAt(const Word& word, const Point& point) {
  const int count = word.CountGlyphs();
  const Point direction = GetDirection(word, word, count == 1);
  int glyph = 0;
  while (glyph < count && Dot(point - GetQuadCenter(word.GetGlyphQuad(glyph)), direction) >= 0) ++glyph;
  return glyph;
}

}  // namespace

SelectableText::SelectableText(const Page& page, bool right_to_left) : m_right_to_left(right_to_left) {
  const ExtractionOptions options = {.expand_ligatures = false, .right_to_left = right_to_left};
  m_data.Reset(options);
  if (!page.IsValid()) return;
  if (right_to_left) m_mirror = TextExtractorImpl::GetMirror(page);
  TextPool pool;
  TextExtractorImpl engine(options, pool, nullptr);
  engine.ProcessPage(page, nullptr);
  engine.FillStore(m_data, m_mirror);
  m_angle = DominantAngle(m_data);
  if (!m_angle) return;
  // GetLineBox() applies this matrix, so it must be set before the blocks are built.
  if (!IsHorizontal()) m_to_frame = QuadrantMatrix(*m_angle);
  BuildTextBlocks();
}

bool SelectableText::IsHorizontal() const { return *m_angle < 2 || std::abs(*m_angle - 180) < 2; }

Rect SelectableText::GetLineBox(int line) const {
  Rect box = GetLine(line).GetBBox().Transform(m_to_frame);
  // Area(), ContinuesBlock() and Beyond() need ordered corners. Turn 1 takes the corners (1, 2)
  // and (3, 8) to (2, -1) and (8, -3), where y1 is above y2.
  box.Normalize();
  return box;
}

void SelectableText::BuildTextBlocks() {
  Rect previous;
  for (int line = 0; line < std::ssize(m_data.GetLines()); ++line) {
    const Rect box = GetLineBox(line);
    if (m_blocks.empty() || !ContinuesBlock(box, previous, m_blocks.back().rect))
      m_blocks.push_back({box, line, line});
    m_blocks.back().rect.Unite(box);
    m_blocks.back().last_line = line;
    previous = box;
  }
}

std::optional<std::size_t> SelectableText::FindBlockAt(const Point& point) const {
  // Where blocks overlap, the earlier one wins.
  for (std::size_t i = 0; i < m_blocks.size(); ++i) {
    if (m_blocks[i].rect.Contains(point.x, point.y)) return i;
  }
  return std::nullopt;
}

std::optional<std::pair<int, int>> SelectableText::FindStructurualBounds(Point p1, Point p2) const {
  p1 = m_to_frame * p1;
  p2 = m_to_frame * p2;
  std::optional<std::size_t> start = FindBlockAt(p1), end = FindBlockAt(p2);
  if (!start || !end) {
    Rect swept(p1.x, p1.y, p2.x, p2.y), overlap;
    swept.Normalize();
    // A click, or a drag straight along an axis, sweeps no area; the margin gives it some to
    // intersect with.
    swept.Inflate(0.1);
    if (start || end) swept.Unite(m_blocks[start ? *start : *end].rect);
    const auto is_swept = [&](const SelBlock& block) { return overlap.IntersectRect(block.rect, swept); };
    const std::size_t first = std::find_if(m_blocks.begin(), m_blocks.end(), is_swept) - m_blocks.begin();
    if (first == m_blocks.size()) return std::nullopt;
    // The distance to rend() is one more than the index: with five blocks and the last hit at
    // index 3, it is 4.
    const std::size_t last = m_blocks.rend() - std::find_if(m_blocks.rbegin(), m_blocks.rend(), is_swept) - 1;

    if (start) {
      end = ChooseBlock(p2, *start, first, last);
    } else if (end) {
      start = ChooseBlock(p1, *end, first, last);
    } else {
      // The pair follows the order of p1 and p2, not that of the page, so a backward drag returns
      // the later line first.
      const bool is_backward = Distance2(p1, m_blocks[first].rect) > Distance2(p2, m_blocks[first].rect);
      start = is_backward ? last : first;
      end = is_backward ? first : last;
    }
  }
  return std::pair(ClosestLineInBlock(m_blocks[*start], p1), ClosestLineInBlock(m_blocks[*end], p2));
}

// For a point beside all blocks, when the drag's other end lies in the anchor: the nearest of that and the
// two ends of what the drag sweeps over. Of those, the one farther from the anchor wins a tie.
std::size_t SelectableText::ChooseBlock(const Point& point, std::size_t anchor, std::size_t first,
                                        std::size_t last) const {
  // The differences below are unsigned, so the anchor has to lie within the range. With anchor 1
  // and blocks 1 to 4, the candidates are 4, 1 and 1, and block 4 wins a tie.
  first = std::min(first, anchor);
  last = std::max(last, anchor);
  const bool prefers_last = anchor - first <= last - anchor;
  const std::size_t candidates[] = {prefers_last ? last : first, prefers_last ? first : last, anchor};
  return candidates[FindClosest(0, 2, [&](int i) { return Distance2(point, m_blocks[candidates[i]].rect); })];
}

int SelectableText::ClosestLineInBlock(const SelBlock& block, const Point& point) const {
  return FindClosest(block.first_line, block.last_line, [&](int line) {
    const Rect box = GetLineBox(line);
    return std::abs((box.y1 + box.y2) / 2 - point.y);
  });
}

std::optional<TextPosition> SelectableText::FindPosition(int line_index, const Point& point) const {
  const Line line = GetLine(line_index);
  if (line.CountWords() == 0) return std::nullopt;
  const Point in_frame = m_to_frame * point;
  const int word = FindClosest(0, line.CountWords() - 1, [&](int index) {
    Rect box = line.WordAt(index).GetBBox().Transform(m_to_frame);
    // Flat boxes keep a tall word from winning just because it reaches closer to the point than
    // its neighbours.
    box.y1 = box.y2 = (box.y1 + box.y2) / 2;
    return Distance2(in_frame, box);
  });
  // The glyph quadrilaterals are in the store's space, so this takes the point as it came, not the
  // turned one.
  return TextPosition{line_index, word, GlyphIndexAt(line.WordAt(word), point)};
}

// The line must have a word, or the index becomes -1.
TextPosition SelectableText::GetLineEnd(int line) const {
  const int word = GetLine(line).CountWords() - 1;
  return {line, word, GetLine(line).WordAt(word).GetTextLength()};
}

}  // namespace flx::PDF
