#pragma once
#include <algorithm>
#include <cstdint>

// Arithmetic on bytes that stand for 0 to 1.
namespace flx::PDF {

// Rounded.
constexpr int Div255(int value) { return (value + 128 + ((value + 128) >> 8)) >> 8; }
constexpr std::uint8_t ClampToByte(int value) { return static_cast<std::uint8_t>(std::clamp(value, 0, 255)); }
// In 16 bits, so that the compiler can do many at once.
constexpr std::uint8_t MulBytes(int a, int b) {
  const auto product = static_cast<std::uint16_t>(a * b + 128);
  return static_cast<std::uint8_t>(static_cast<std::uint16_t>(product + (product >> 8)) >> 8);
}
// The alpha of one thing laid over another.
constexpr std::uint8_t UnionAlpha(int a, int b) { return static_cast<std::uint8_t>(a + b - MulBytes(a, b)); }
// Truncated. The alpha isn't 0.
constexpr std::uint8_t DivideByAlpha(int value, int alpha) { return ClampToByte(value * 255 / alpha); }
// One channel of a premultiplied source laid over a backdrop.
constexpr std::uint8_t SourceOver(int source, int source_alpha, int backdrop) {
  return static_cast<std::uint8_t>(std::min(source + MulBytes(backdrop, 255 - source_alpha), 255));
}
// Of a pixel whose first bytes are blue, green and red.
constexpr std::uint8_t GrayOfBGR(const std::uint8_t* bgr) {
  return ClampToByte(MulBytes(bgr[2], 76) + MulBytes(bgr[1], 150) + MulBytes(bgr[0], 29));
}

}  // namespace flx::PDF
