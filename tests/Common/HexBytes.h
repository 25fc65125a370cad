#pragma once
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace flx {

// The bytes of a test vector; spaces are for the reader.
inline std::vector<std::uint8_t> HexBytes(std::string_view digits) {
  std::string pair;
  std::vector<std::uint8_t> bytes;
  for (char digit : digits) {
    if (digit == ' ') continue;
    pair += digit;
    if (pair.size() < 2) continue;
    bytes.push_back(static_cast<std::uint8_t>(std::stoi(pair, nullptr, 16)));
    pair.clear();
  }
  return bytes;
}

inline std::vector<std::uint8_t> TextBytes(std::string_view text) { return {text.begin(), text.end()}; }

}  // namespace flx
