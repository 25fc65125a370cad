/*
 * Decides which pieces of text belong side by side in a line or below each other in a block, and
 * joins them. Block::MergeHorizontal leaves the work to TLine::MergeHorizontal, which fills a gap
 * or extends an end, and JoinCost rates both. IsContinuedBy tests a line for a block, and AddLine
 * takes it in. Joining relinks the runs and lines themselves, so a piece that was merged into
 * another must not be used on its own afterwards.
 */
#include "PDF/Text/Extract/Blocks.h"

#include <cmath>

namespace flx::PDF {

namespace {

// Negative when the runs belong to one line, and the lower the better they fit.
double JoinCost(const TRun& a, const TRun& b) {
  // The costs lie in bands. With size 10 and letters 5 wide, a gap of 0.2 costs -999999.8, and a
  // gap of 3 costs -99997, or twice that when the runs follow each other in the content. A gap of
  // 9 costs 15 and an overlap of 4 costs 11000, which both refuse the join.
  if (std::fabs(a.baseline - b.baseline) > 0.5 * a.size) return 1000000;
  if (std::fabs(a.size - b.size) > 0.6 * a.size) return 100000;
  const double gap = GetSignedGap(a.box, b.box);
  if (const double excess_overlap = -gap - 0.3 * a.size; excess_overlap > 0)
    return excess_overlap * 10000 + 1000;
  if (gap < 0.03 * a.size) return gap - 1000000;
  const double max_gap = 1.5 * std::max(a.CharWidth(), b.CharWidth());
  if (gap > max_gap) return (gap - max_gap) * 10;
  const bool are_consecutive = a.previous == &b || b.previous == &a;
  return (gap - 100000) * (are_consecutive ? 2 : 1);
}

// The run after which later ones fit best. They have to fit better than the run that follows now, unless they
// only fill the room between the two. Null when there is none.
TRun* FindGapFor(const Chain<TRun>& runs, const TLine& later) {
  TRun* best = nullptr;
  double best_fit = 0;
  for (TRun& left : runs) {
    if (!left.next) break;
    // How far `later` reaches into the run on its left or right, as a fraction of its size.
    const double overlap =
        std::max(left.box.x2 - later.box.x1, later.box.x2 - left.next->box.x1) / later.size;
    if (overlap > 0.3 && later.runs.size() > 1) continue;
    // Below 0.1 any negative cost will do. Otherwise both new joins have to be cheaper than the
    // one they break up.
    const double limit = overlap < 0.1 ? 0 : std::min(JoinCost(left, *left.next), 0.0);
    const double left_cost = JoinCost(left, later.runs.front());
    const double right_cost = JoinCost(*left.next, later.runs.back());
    // Past the limits both costs are negative, so the greater product is the better fit. Without
    // them, two refusals would multiply to a good fit.
    if (left_cost >= limit || right_cost >= limit || left_cost * right_cost <= best_fit) continue;
    best = &left;
    best_fit = left_cost * right_cost;
  }
  return best;
}

bool CanStackBelow(const Block& upper, const Block& lower) {
  const bool is_below = upper.box.y1 > lower.box.y2;
  if (upper.IsParagraph() && !is_below && lower.box.y1 <= upper.box.y2) return false;
  const TLine& neighbour = is_below ? upper.lines.back() : upper.lines.front();
  if (std::fabs(upper.size - lower.size) > 0.6 * neighbour.size) return false;
  const double overlap = -GetSignedGap(neighbour.box, lower.box);
  if (overlap <= 0 || overlap < 0.85 * (lower.box.x2 - lower.box.x1)) return false;
  const double distance = std::fabs(neighbour.box.y1 - lower.box.y1);
  if (distance > 4 * neighbour.size || distance < 0.5 * neighbour.size) return false;
  const double spacing = std::fabs(upper.line_spacing);
  // A spacing of 0 means that none is known yet. A spacing of 12 admits distances from 10.8 to
  // 13.2.
  return spacing == 0 || (distance >= 0.9 * spacing && distance <= 1.1 * spacing);
}

}  // namespace

void TLine::Absorb(const TLine& other) {
  // The mean needs the run count from before the merge, and the comparison after it needs the old
  // box.
  size = ExtendMean(size, runs.size(), other.size, other.runs.size());
  if (other.box.x1 > box.x1) {
    runs.Append(other.runs);
  } else {
    runs.Prepend(other.runs);
  }
  box.Unite(other.box);
}

bool TLine::IsCrossedBy(const TLine& other) const {
  const Rect& end = GetEndFacing(other.box).box;
  // How far the other reaches back past the inner edge of the run at that end.
  const double step_back = other.box.x1 > box.x1 ? end.x1 - other.box.x1 : other.box.x2 - end.x2;
  const bool is_text = other.runs.size() > 1 || other.runs.front().glyph_count > 1;
  return is_text && step_back > 0.3 * size && GetSignedGap(end, other.box) < 0;
}

bool TLine::MergeHorizontal(const TLine& other) {
  if (runs.size() > 1 && other.box.x1 >= box.x1 && other.box.x2 <= box.x2) {
    TRun* const left = FindGapFor(runs, other);
    if (!left) return false;
    size = ExtendMean(size, runs.size(), other.size, other.runs.size());
    runs.InsertAfter(*left, other.runs);
    return true;
  }
  const TRun& other_end = other.box.x1 > box.x1 ? other.runs.front() : other.runs.back();
  // Written as "not below 0" so that a NaN cost refuses as well.
  if (IsCrossedBy(other) || !(JoinCost(GetEndFacing(other.box), other_end) < 0)) return false;
  Absorb(other);
  return true;
}

void Block::AddLine(TLine& line) {
  // Has to be measured before Append makes `line` the last one.
  const double distance = lines.back().box.y1 - line.box.y1;
  line_spacing = line_spacing == 0 ? distance : ExtendMean(line_spacing, lines.size(), distance);
  size = ExtendMean(size, lines.size(), line.size);
  box.Unite(line.box);
  lines.Append(Chain(line));
}

bool Block::MergeHorizontal(const Block& other) {
  if (IsParagraph() || other.IsParagraph()) return false;
  TLine *line = &lines.front(), *piece = &other.lines.front();
  // Only a line of several runs has gaps for the other.
  if (line->runs.size() == 1 && piece->runs.size() > 1) std::swap(line, piece);
  // After the swap the surviving line may be the other's, so this block is rebuilt from `line`,
  // whichever that is.
  if (!line->MergeHorizontal(*piece)) return false;
  *this = Block(*line);
  return true;
}

bool Block::IsContinuedBy(const Block& other) const {
  return !other.IsParagraph() && CanStackBelow(*this, other);
}

void TextPool::Clear() {
  glyphs.clear();
  // With no room left, the next Allocate starts over at the first chunk.
  m_used_chunk_count = m_room = 0;
}

void TextPool::TakeNextChunk() {
  if (m_used_chunk_count == m_chunks.size())
    m_chunks.push_back(std::make_unique_for_overwrite<std::byte[]>(s_chunk_size));
  mp_next = m_chunks[m_used_chunk_count++].get();
  m_room = s_chunk_size;
}

}  // namespace flx::PDF
