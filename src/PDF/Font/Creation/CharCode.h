#pragma once
#include <compare>
#include <cstdint>
#include <set>

namespace flx::PDF::Fnt {

// A code as it stands in a string. Codes are in the order of their bytes.
struct CharCode {
  std::uint32_t value = 0;
  // 1 to 4.
  int length = 1;

  std::uint32_t GetLeftAligned() const { return value << 8 * (4 - length); }
  bool operator==(const CharCode&) const = default;
  std::strong_ordering operator<=>(const CharCode& other) const {
    const std::strong_ordering order = GetLeftAligned() <=> other.GetLeftAligned();
    return order != 0 ? order : length <=> other.length;
  }
};

using CodeSet = std::set<CharCode>;

}  // namespace flx::PDF::Fnt
