#pragma once
#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "Common/Exception.h"

namespace flx::PDF {

// The operand of a text-showing operator: strings, with the numbers between them. Clearing keeps its memory.
class TextArray {
public:
  // The sum of the numbers in one place, if there are any.
  using Adjustment = std::optional<double>;

  void Clear() {
    m_bytes.clear();
    m_runs.clear();
    m_trailing.reset();
  }
  void AddNumber(double number) { m_trailing = m_trailing.value_or(0) + number; }
  // In files a string may have 32,767 bytes. One of many millions would take gigabytes, and shows nothing.
  void AddString(std::span<const std::uint8_t> bytes) {
    FLX_CHECK(bytes.size() <= 1 << 20, "The text is too long");
    m_runs.push_back({m_trailing, m_bytes.size(), bytes.size()});
    m_bytes.insert(m_bytes.end(), bytes.begin(), bytes.end());
    m_trailing.reset();
  }

  std::size_t GetStringCount() const { return m_runs.size(); }
  std::span<const std::uint8_t> GetString(std::size_t index) const {
    return std::span(m_bytes).subspan(m_runs[index].offset, m_runs[index].size);
  }
  // What stands before a string; with the count of strings, what stands after the last.
  Adjustment GetAdjustment(std::size_t index) const {
    return index < m_runs.size() ? m_runs[index].adjustment : m_trailing;
  }

private:
  struct Run {
    Adjustment adjustment;
    std::size_t offset, size;
  };

  std::vector<std::uint8_t> m_bytes;
  std::vector<Run> m_runs;
  Adjustment m_trailing;
};

}  // namespace flx::PDF
