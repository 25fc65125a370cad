#pragma once
#include <array>
#include <compare>
#include <cstdint>

#include "PDF/Color/ColorSpace.h"

namespace flx::PDF {
class ImageBase;

// What decides the decoded pixels of an image or its mask, besides the stream.
struct ImageConversion {
  ImageConversion(const ImageBase& image, std::uint32_t out_comp_num, bool is_child_mask, bool keep_spots);
  auto operator<=>(const ImageConversion&) const = default;

private:
  std::uint32_t m_out_comp_num;
  bool m_is_child_mask, m_keep_spots;
  // The default colour spaces of the content that draws an image may replace its own, or the one under that.
  ColorSpace::Type m_space_type = ColorSpace::e_device_gray;
  std::array<const SDF::Obj*, 3> m_space_objs = {};
};

}  // namespace flx::PDF
