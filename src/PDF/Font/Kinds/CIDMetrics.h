#pragma once
#include <algorithm>
#include <array>
#include <cstdint>
#include <numeric>
#include <span>
#include <vector>

namespace flx::PDF::Fnt {

// `N` numbers for each of some CIDs, kept as the ranges that /W and /W2 give.
template <std::size_t N>
class CIDMetrics {
public:
  using Values = std::array<std::int32_t, N>;
  struct Range {
    std::uint16_t first, last;
    Values values;
  };

  // Where ranges overlap, the first holds.
  explicit CIDMetrics(std::vector<Range> ranges) : m_ranges(std::move(ranges)) {
    const auto is_out_of_order = [](const Range& a, const Range& b) { return b.first <= a.last; };
    if (std::adjacent_find(m_ranges.begin(), m_ranges.end(), is_out_of_order) != m_ranges.end())
      Disentangle();
  }

  // Null when the CID has none.
  const Values* Find(std::uint32_t cid) const {
    const auto range = std::partition_point(m_ranges.begin(), m_ranges.end(),
                                            [cid](const Range& r) { return r.last < cid; });
    return range != m_ranges.end() && range->first <= cid ? &range->values : nullptr;
  }
  std::span<const Range> GetRanges() const { return m_ranges; }

private:
  // Leaves each range the CIDs that no earlier one has, and sorts what is left.
  void Disentangle() {
    const auto by_last = [](const Range& a, const Range& b) { return a.last < b.last; };
    // Leads from a CID towards the next that is free, so that none is stepped over again and again.
    std::vector<std::uint32_t> onward(std::max_element(m_ranges.begin(), m_ranges.end(), by_last)->last + 2);
    std::iota(onward.begin(), onward.end(), 0);
    const auto next_free = [&](std::uint32_t cid) {
      while (onward[cid] != cid) cid = onward[cid] = onward[onward[cid]];
      return cid;
    };

    std::vector<Range> pieces;
    for (const Range& range : m_ranges) {
      for (std::uint32_t cid = next_free(range.first); cid <= range.last; cid = next_free(cid)) {
        const auto first = static_cast<std::uint16_t>(cid);
        for (; cid <= range.last && onward[cid] == cid; ++cid) onward[cid] = cid + 1;
        pieces.push_back({first, static_cast<std::uint16_t>(cid - 1), range.values});
      }
    }
    std::sort(pieces.begin(), pieces.end(), by_last);
    m_ranges = std::move(pieces);
  }

  std::vector<Range> m_ranges;
};

}  // namespace flx::PDF::Fnt
