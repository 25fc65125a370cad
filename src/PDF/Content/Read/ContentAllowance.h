#pragma once
#include <algorithm>
#include <cstddef>
#include <cstdint>

namespace flx::PDF {

// Forms that draw each other twice are soon more than anybody can wait for, and a document can have many
// pages of them. This bounds what is read of each page; one that is too much leaves a quarter of the room to
// those after it.
class ContentAllowance {
public:
  // Before each page.
  void Restart() {
    m_spent = 0;
    m_is_used_up = false;
  }
  // For elements that lie in that many forms, patterns and glyphs. Honest pages draw their millions of
  // symbols near the top, and what lies right on the page is no longer than the file allows.
  void Spend(std::uint64_t element_count, std::size_t depth) {
    m_spent += element_count * (depth > 1 ? 10 : depth);
    if (m_spent < m_limit || m_is_used_up) return;
    m_is_used_up = true;
    m_limit = std::max(m_limit / 4, s_least_limit);
  }
  // For a form, pattern or glyph inside of others. It takes as long to enter one as to read some elements.
  void SpendOnStream(std::size_t outer_depth) { Spend(6, outer_depth > 0 ? 2 : 0); }

  std::uint64_t GetSpent() const { return m_spent; }
  bool IsUsedUp() const { return m_is_used_up; }

private:
  static constexpr std::uint64_t s_least_limit = 1'000'000;

  std::uint64_t m_limit = 50'000'000, m_spent = 0;
  bool m_is_used_up = false;
};

}  // namespace flx::PDF
