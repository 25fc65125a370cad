#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace flx::PDF::Fnt {

// What a CMap gives for the codes of one length. It is filled, finished, and then only read.
class CodeTable {
public:
  // A CID, or UTF-16 text. Along a range of codes only the last value grows.
  struct Target {
    std::u16string_view leading;
    std::uint32_t last;

    std::uint32_t GetFirst() const { return leading.empty() ? last : leading.front(); }
  };

  // Where definitions overlap, a single code wins over a range, and otherwise the earlier one.
  void Add(std::uint32_t low, std::uint32_t high, const Target& target);
  void Finish();

  bool IsEmpty() const { return m_ranges.empty(); }
  std::size_t GetByteSize() const {
    return m_ranges.size() * sizeof(Range) + m_texts.size() * sizeof(char16_t);
  }
  std::optional<Target> Find(std::uint32_t code) const;

private:
  struct Range {
    std::uint32_t low, high;
    // The last value of the code `low`.
    std::uint32_t last;
    // Where the leading units stand in `m_texts`.
    std::uint32_t text_offset;
  };
  void ResolveOverlaps();

  // In the order of definition; once finished, sorted and disjoint.
  std::vector<Range> m_ranges;
  // Texts, each after its length. The first is empty.
  std::u16string m_texts = std::u16string(1, 0);
};

}  // namespace flx::PDF::Fnt
