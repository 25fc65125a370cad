/*
 * Builds and searches a sorted table from ranges of codes to CIDs or text. Add appends the
 * definitions as they come, Finish turns them into disjoint ranges in ascending order, and Find
 * does a binary search that relies on this order. So Finish has to run after the last Add and
 * before the first Find.
 */
#include "PDF/Font/Encoding/CodeTable.h"

#include <algorithm>
#include <numeric>
#include <queue>
#include <tuple>

namespace flx::PDF::Fnt {

namespace {

// The standard allows 256 units for one code.
constexpr std::size_t s_max_text_length = 1024;

}  // namespace

// An inverted range or an overlong text is dropped without notice. The length is stored as one
// UTF-16 unit, which the limit on it fits.
void CodeTable::Add(std::uint32_t low, std::uint32_t high, const Target& target) {
  if (low > high || target.leading.size() > s_max_text_length) return;
  std::uint32_t text_offset = 0;
  if (!target.leading.empty()) {
    text_offset = static_cast<std::uint32_t>(m_texts.size());
    m_texts += static_cast<char16_t>(target.leading.size());
    m_texts += target.leading;
  }
  m_ranges.push_back({low, high, target.last, text_offset});
}

void CodeTable::Finish() {
  // Equal bounds clash too, since both ranges would hold that code. When no neighbours clash, the
  // ranges are already sorted and disjoint, and the sweep isn't needed.
  const auto out_of_order = [](const Range& a, const Range& b) { return a.high >= b.low; };
  if (std::adjacent_find(m_ranges.begin(), m_ranges.end(), out_of_order) != m_ranges.end()) ResolveOverlaps();
  m_ranges.shrink_to_fit();
}

// Sweeps over the codes, and keeps the piece of whichever definition is the strongest there.
void CodeTable::ResolveOverlaps() {
  std::vector<std::uint32_t> by_start(m_ranges.size());
  std::iota(by_start.begin(), by_start.end(), 0);
  std::stable_sort(by_start.begin(), by_start.end(),
                   [this](std::uint32_t a, std::uint32_t b) { return m_ranges[a].low < m_ranges[b].low; });
  // The strongest entry comes to the top of the queue: `false`, for a single code, sorts before
  // `true`, and then the lower index wins.
  const auto is_weaker = [this](std::uint32_t a, std::uint32_t b) {
    return std::tuple(m_ranges[a].low != m_ranges[a].high, a) >
           std::tuple(m_ranges[b].low != m_ranges[b].high, b);
  };
  std::priority_queue<std::uint32_t, std::vector<std::uint32_t>, decltype(is_weaker)> open(is_weaker);

  // If 10 to 20 map to 100 and up, and 15 alone to 7, the pieces are 10 to 14 from 100, 15 as 7,
  // and 16 to 20 from 106.
  std::vector<Range> pieces;
  pieces.reserve(m_ranges.size());
  std::uint64_t code = 0;
  for (auto next = by_start.begin(); next != by_start.end() || !open.empty();) {
    if (open.empty()) code = m_ranges[*next].low;
    while (next != by_start.end() && m_ranges[*next].low == code) open.push(*next++);

    Range piece = m_ranges[open.top()];
    piece.last += static_cast<std::uint32_t>(code) - piece.low;
    piece.low = static_cast<std::uint32_t>(code);
    // Ends before the next definition starts, as that one may be stronger. Its `low` is above
    // `code` here, so subtracting 1 can't wrap.
    if (next != by_start.end()) piece.high = std::min(piece.high, m_ranges[*next].low - 1);
    pieces.push_back(piece);

    // In 64 bits, so that a range ending at 0xFFFFFFFF leads past the last code and not back to 0.
    code = std::uint64_t{piece.high} + 1;
    while (!open.empty() && m_ranges[open.top()].high < code) open.pop();
  }
  m_ranges = std::move(pieces);
}

std::optional<CodeTable::Target> CodeTable::Find(std::uint32_t code) const {
  if (m_ranges.empty() || code > m_ranges.back().high) return std::nullopt;
  // The compiler makes conditional moves of this: the branches of a plain search would be unpredictable.
  const Range* range = m_ranges.data();
  // The last range that starts at or below `code`, if there is one, stays among the `count` ranges
  // from `range` on. For 5 ranges, `count` goes 5, 3, 2, 1.
  for (std::size_t count = m_ranges.size(); count > 1; count -= count / 2)
    range += range[count / 2].low <= code ? count / 2 : 0;
  if (code < range->low || code > range->high) return std::nullopt;
  // The result views `m_texts` directly, so it must not be used after the table is gone.
  const char16_t* const text = &m_texts[range->text_offset];
  return Target{{text + 1, *text}, range->last + (code - range->low)};
}

}  // namespace flx::PDF::Fnt
