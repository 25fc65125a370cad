#pragma once
#include <algorithm>
#include <cstdint>

namespace flx::PDF {

// A function of a few kilobytes can take some microseconds for each pixel, and be painted hundreds of times.
// This bounds what function-based shadings evaluate together, in steps of their functions. Each may take a
// quarter of what is left, which is more than any honest one needs.
class FunctionAllowance {
public:
  void Reset() { m_left = s_most_steps; }
  std::uint64_t GetShare() const { return m_left / 4; }
  void Spend(std::uint64_t steps) { m_left -= std::min(steps, m_left); }

private:
  // Some seconds.
  static constexpr std::uint64_t s_most_steps = 1'000'000'000;

  std::uint64_t m_left = s_most_steps;
};

}  // namespace flx::PDF
