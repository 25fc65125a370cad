#pragma once
#include <cstdint>
#include <span>
#include <vector>

namespace flx::Common {

// Scales an image of packed samples of 1, 2, 4, 8 or 16 bits, whose rows are `stride` bytes apart. The
// result's rows have no padding; its size and depth replace those given, the depth being 8 except for images
// of 1 bit and for those whose size stays. A result is at least 5 pixels wide and high, unless the source is
// smaller. When it throws, width, height and bpc are as they were.
void ImageResample(std::span<const std::uint8_t> src, std::uint32_t& width, std::uint32_t& height,
                   std::uint32_t stride, std::uint32_t components, std::uint32_t& bpc, double scale,
                   std::vector<std::uint8_t>& out);

}  // namespace flx::Common
