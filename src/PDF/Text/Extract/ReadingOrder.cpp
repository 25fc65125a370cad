#include "PDF/Text/Extract/ReadingOrder.h"

#include <cmath>
#include <limits>
#include <optional>

#include "PDF/Text/Extract/Initials.h"
#include "PDF/Text/Extract/TornLines.h"

namespace flx::PDF {

namespace {

// By their tops, and from the left where those are equal.
void SortBlocks(std::vector<Block>& blocks) {
  const auto goes_before = [](const Block& a, const Block& b) {
    return a.box.y2 > b.box.y2 || (a.box.y2 == b.box.y2 && a.box.x1 < b.box.x1);
  };
  if (!std::is_sorted(blocks.begin(), blocks.end(), goes_before))
    std::stable_sort(blocks.begin(), blocks.end(), goes_before);
}

// What becomes of a block when it meets an earlier one.
enum Outcome { e_nothing, e_merged, e_both_gone };

// Lets each of the sorted blocks meet the earlier ones whose reach it is within, until something comes of it.
// Returns whether anything did.
template <class GetReach, class Meet>
bool RunPass(std::vector<Block>& blocks, PairBudget& budget, const GetReach& get_reach, const Meet& meet) {
  std::vector<Block*> window;
  std::vector<bool> is_gone(blocks.size());
  for (Block& block : blocks) {
    if (!budget.Spend(window.size())) break;
    std::erase_if(window, [&](const Block* earlier) { return block.box.y2 < get_reach(*earlier); });
    Outcome outcome = e_nothing;
    const auto partner = std::find_if(window.begin(), window.end(), [&](Block* earlier) {
      outcome = meet(*earlier, block);
      return outcome != e_nothing;
    });
    is_gone[&block - blocks.data()] = outcome != e_nothing;
    if (outcome == e_nothing) window.push_back(&block);
    if (outcome == e_both_gone) {
      is_gone[*partner - blocks.data()] = true;
      window.erase(partner);
    }
  }
  return std::erase_if(blocks, [&](const Block& block) { return is_gone[&block - blocks.data()]; }) > 0;
}

// Takes sorted blocks out in reading order.
class FlowBuilder {
public:
  FlowBuilder(const std::vector<Block>& blocks, PairBudget& budget, std::vector<Block>& ordered)
      : m_blocks(blocks),
        m_budget(budget),
        m_ordered(ordered),
        m_is_taken(blocks.size()),
        m_flow(ordered.empty() ? 0 : ordered.back().flow) {
    double lowest = std::numeric_limits<double>::infinity();
    for (const Block& block : blocks) m_lowest_so_far.push_back(lowest = std::min(lowest, block.box.y1));
  }

  void TakeAll() {
    while (m_first_free < m_blocks.size() && !m_budget.IsSpent()) TakeFlow();
    ++m_flow;
    while (m_first_free < m_blocks.size()) Take(m_first_free);
  }

private:
  // The room that a column has between its neighbours.
  struct Range {
    double left = -1e200, right = 1e200;
  };

  // Goes down from the top left, and back to earlier blocks when nothing follows a later one.
  void TakeFlow() {
    ++m_flow;
    const Block& seed = Take(FindLeftmostBeside(m_first_free));
    // What lies far to the right is no neighbouring column.
    m_path.emplace_back(&seed, ComputeRange(seed, seed.box.x2 + 5 * seed.size));
    while (!m_path.empty() && !m_budget.IsSpent()) {
      if (const std::optional<std::size_t> next = NextInFlow(*m_path.back().first, m_path.back().second)) {
        const Block& block = Take(*next);
        m_path.emplace_back(&block, ComputeRange(block, Range().right));
      } else {
        m_path.pop_back();
      }
    }
  }

  const Block& Take(std::size_t index) {
    m_is_taken[index] = true;
    while (m_first_free < m_blocks.size() && m_is_taken[m_first_free]) ++m_first_free;
    m_ordered.emplace_back(m_blocks[index]).flow = m_flow;
    return m_blocks[index];
  }

  // Visits the blocks that are left, from the given one, while the visitor answers true.
  template <class Visitor>
  void Scan(std::size_t start, const Visitor& visit) {
    std::size_t index = start;
    while (index < m_blocks.size() && (m_is_taken[index] || visit(m_blocks[index], index))) ++index;
    m_budget.Spend(index - start);
  }

  // All blocks that are left before this index lie wholly above y.
  std::size_t SkipBlocksAbove(double y) const {
    return std::partition_point(m_lowest_so_far.begin() + static_cast<std::ptrdiff_t>(m_first_free),
                                m_lowest_so_far.end(), [y](double lowest) { return lowest > y; }) -
           m_lowest_so_far.begin();
  }

  std::size_t FindLeftmostBeside(std::size_t leftmost) {
    Scan(leftmost + 1, [&](const Block& block, std::size_t index) {
      const Block& best = m_blocks[leftmost];
      if (block.box.y2 < best.box.y1 || block.box.y1 > best.box.y2) return false;
      const double tolerance = 0.3 * std::min(block.size, best.size);
      const bool starts_before = block.box.x1 < best.box.x1 - tolerance;
      if (block.box.x2 <= best.box.x1 || (starts_before && std::fabs(block.box.x2 - best.box.x2) > tolerance))
        leftmost = index;
      return true;
    });
    return leftmost;
  }

  Range ComputeRange(const Block& column, double max_neighbour_x) {
    const Rect& own = column.box;
    Range range;
    Scan(SkipBlocksAbove(own.y2), [&](const Block& block, std::size_t) {
      const Rect& other = block.box;
      if (other.y2 < own.y1) return false;
      if (other.y1 > own.y2 || other.x1 > max_neighbour_x) return true;
      if (other.x1 < own.x1) range.left = std::max(range.left, std::min(other.x2, own.x1));
      if (other.x2 > own.x2) range.right = std::min(range.right, std::max(other.x1, own.x2));
      return true;
    });
    return range;
  }

  // A heading counts with the text below it, since it is never the last of its column.
  Rect GetReach(std::size_t index, const Block& previous) {
    const Block* last = &m_blocks[index];
    Rect reach = last->box;
    if (last->size < 1.1 * previous.size) return reach;
    Scan(index + 1, [&](const Block& block, std::size_t) {
      if (last->box.y1 > block.box.y2 + 4 * last->size) return false;
      const bool is_beside = block.box.y2 > last->box.y1 + 0.5 * block.size;
      if (is_beside || GetSignedGap(block.box, last->box) >= 0) return true;
      reach.Unite(block.box);
      if (block.size < 0.95 * last->size) return false;
      last = &block;
      return true;
    });
    return reach;
  }

  // Text below a table comes when all columns of that were read.
  std::size_t FindUnreadAbove(std::size_t index, const Rect& reach) {
    std::size_t first = index;
    Scan(m_first_free, [&](const Block& other, std::size_t other_index) {
      if (other_index >= index) return false;
      if (other.box.y1 >= reach.y2 && GetSignedGap(other.box, reach) < 0) first = other_index;
      return first == index;
    });
    return first;
  }

  // What is read after a block, here after B:
  //
  //   A   C
  //   B
  //       D
  //   W W W
  //
  // From the top, D is the first that is left. But C stands over it and nowhere under B, so both are of
  // another column. Then comes W. It stands under B, but under C too, whose column has to be read before: the
  // answer is C. A heading in the place of D or W counts with the text below it.
  std::optional<std::size_t> NextInFlow(const Block& previous, Range range) {
    std::optional<std::size_t> next;
    Scan(SkipBlocksAbove(previous.box.y2), [&](const Block& block, std::size_t index) {
      if (previous.box.y1 > block.box.y2 + 4 * previous.size) return false;
      if (block.box.y1 >= previous.box.y2 || block.box.x1 < range.left || block.box.x2 > range.right)
        return true;
      const Rect reach = GetReach(index, previous);
      const std::size_t first = FindUnreadAbove(index, reach);
      const Block& above = m_blocks[first];
      // Such as the page numbers of a list of contents. What reaches further belongs to another column.
      const double tolerance = 0.3 * above.size;
      const bool is_within = reach.x1 - tolerance < above.box.x1 && above.box.x2 < reach.x2 + tolerance;
      if (first == index || (is_within && GetSignedGap(block.box, previous.box) < 0)) next = first;
      return !next;
    });
    if (!next) return std::nullopt;
    return FindLeftmostBeside(*next);
  }

  const std::vector<Block>& m_blocks;
  PairBudget& m_budget;
  std::vector<Block>& m_ordered;
  // For each block, the lowest edge among it and those before.
  std::vector<double> m_lowest_so_far;
  std::vector<std::uint8_t> m_is_taken;
  std::size_t m_first_free = 0;
  std::uint32_t m_flow;
  // The blocks that led to the last one taken.
  std::vector<std::pair<const Block*, Range>> m_path;
};

}  // namespace

void MergeBlocks(std::vector<Block>& blocks, TextPool& pool, PairBudget& budget) {
  JoinSpacedLetters(blocks, pool, budget);
  SortBlocks(blocks);
  const auto get_line_reach = [](const Block& block) {
    return block.IsParagraph() ? std::numeric_limits<double>::infinity() : block.GetLineReach();
  };
  const auto join_lines = [&](Block& earlier, const Block& later) {
    // Looking for a gap goes through the runs of a line.
    const bool overlap = GetSignedGap(earlier.box, later.box) <= 0;
    if (overlap && !budget.Spend(earlier.lines.front().runs.size() + later.lines.front().runs.size()))
      return e_nothing;
    return earlier.MergeHorizontal(later) ? e_merged : e_nothing;
  };
  while (RunPass(blocks, budget, get_line_reach, join_lines)) {
  }
  if (MendTornLines(blocks, pool, budget)) SortBlocks(blocks);
  // A paragraph doesn't go on below the text of another.
  const auto is_parted = [&](const Block& upper, const Block& lower) {
    return std::any_of(&upper + 1, &lower, [&](const Block& other) {
      const Rect& line = other.lines.front().box;
      const double middle = (line.y1 + line.y2) / 2;
      return middle < upper.box.y1 && middle > lower.box.y2 &&
             -GetSignedGap(line, lower.box) > 0.5 * (lower.box.x2 - lower.box.x1);
    });
  };
  RunPass(
      blocks, budget, [](const Block& block) { return block.GetParaReach(); },
      [&](Block& earlier, const Block& later) {
        if (!earlier.IsContinuedBy(later) || !budget.Spend(&later - &earlier) || is_parted(earlier, later))
          return e_nothing;
        earlier.AddLine(later.lines.front());
        return e_merged;
      });
  JoinInitials(blocks, pool, budget);
}

void BuildFlows(std::vector<Block>& blocks, PairBudget& budget, std::vector<Block>& ordered) {
  SortBlocks(blocks);
  FlowBuilder(blocks, budget, ordered).TakeAll();
}

}  // namespace flx::PDF
