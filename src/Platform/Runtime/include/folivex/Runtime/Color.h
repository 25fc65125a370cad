#pragma once
#include <cstdint>

namespace folivex {

// A colour of the screen, without premultiplication. An alpha of 0 is transparent.
struct Color {
  std::uint8_t a = 0, r = 0, g = 0, b = 0;

  friend bool operator==(const Color&, const Color&) = default;
};

}  // namespace folivex
