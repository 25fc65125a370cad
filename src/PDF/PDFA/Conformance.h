#pragma once
#include <cstdint>

namespace flx::PDF::PDFA {

// The levels of PDF/A: a part of ISO 19005, and a letter.
enum Conformance : std::uint32_t {
  e_Level1A = 1,
  e_Level1B,
  e_Level2A,
  e_Level2B,
  e_Level2U,
  e_Level3A,
  e_Level3B,
  e_Level3U,
};

// 1, 2 or 3.
constexpr int GetPart(Conformance level) { return level < e_Level2A ? 1 : level < e_Level3A ? 2 : 3; }
// 'A', 'B' or 'U'.
constexpr char GetLetter(Conformance level) { return "ABABUABU"[level - e_Level1A]; }

}  // namespace flx::PDF::PDFA
