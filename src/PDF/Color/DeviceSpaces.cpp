/*
 * Converts gray, RGB and CMYK colours into one another, both as single colours with components
 * from 0 to 1 and as rows of bytes. Where a conversion looks for a transform of colour management
 * and finds one, that does all the work; otherwise plain arithmetic does. Without a transform,
 * rows of RGB go to CMYK through a table filled by the conversion of single colours, and rows of
 * CMYK go to RGB in blocks, by mixing the colours of the 16 corners of the ink cube in integers.
 */
#include "PDF/Color/DeviceSpaces.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <utility>

#include "CMS/CMSBase.h"
#include "CMS/InkCorners.h"
#include "Common/Numbers.h"
#include "PDF/Base/ColorPt.h"

namespace flx::PDF::Color {

namespace {

double ClampToUnit(double value) { return std::clamp(value, 0.0, 1.0); }

// A row may be copied onto itself or into an overlapping buffer, hence the test and memmove. An
// incomplete last pixel is dropped: 7 bytes of RGB give 7 / 3 * 3 = 6.
void CopyBytes(std::span<const std::uint8_t> bytes, std::size_t pixel_size, std::uint8_t* out) {
  if (out != bytes.data()) std::memmove(out, bytes.data(), bytes.size() / pixel_size * pixel_size);
}

// Scaling to 510 leaves one more bit for rounding: 0.5 becomes 255, and (255 + 1) / 2 = 128. It
// must stay constexpr, as MixCorners needs the result at compile time.
constexpr std::uint16_t GetCornerByte(std::size_t corner, std::size_t channel) {
  // The nearest integer.
  return static_cast<std::uint16_t>((static_cast<int>(s_corner_colors[corner][channel] * 510) + 1) / 2);
}

// a * b / 255, rounded. Everything fits 16 bits, so the compiler handles many pixels at once.
inline std::uint16_t MulBytes(std::uint16_t a, std::uint16_t b) {
  // Adding product / 256 before the shift makes up for dividing by 256 instead of 255. The largest
  // case, 255 * 255, gives 65153, then 65407, which still fits, and in the end 255.
  const auto product = static_cast<std::uint16_t>(a * b + 128);
  return static_cast<std::uint16_t>(static_cast<std::uint16_t>(product + (product >> 8)) >> 8);
}

template <std::size_t channel, std::size_t... corner>
inline std::uint8_t MixCorners(const std::uint16_t (&weights)[16], std::index_sequence<corner...>) {
  const auto add = [&weights](auto index) -> unsigned {
    // The index comes as a type, so its value is a constant here. Corners whose channel is 0 or
    // 255 then cost no multiplication.
    constexpr std::uint16_t color = GetCornerByte(index, channel);
    if constexpr (color == 0) return 0;
    if constexpr (color == 255) return weights[index];
    return MulBytes(weights[index], color);
  };
  const auto sum = static_cast<std::uint16_t>((add(std::integral_constant<std::size_t, corner>()) + ...));
  return static_cast<std::uint8_t>(std::min<std::uint16_t>(sum, 255));
}

constexpr std::size_t s_block_size = 64;

// Colours by channel: the compiler can't do much with interleaved ones.
struct CMYKBlock {
  std::uint16_t channels[4][s_block_size];
};
struct RGBBlock {
  std::uint8_t channels[3][s_block_size];
};

// Goes through the whole block even when fewer pixels are filled, so that the number of rounds is
// a constant. The caller copies out only what it filled in.
void ConvertBlock(const CMYKBlock& cmyk, RGBBlock& rgb) {
  for (std::size_t i = 0; i < s_block_size; ++i) {
    const std::uint16_t c = cmyk.channels[0][i], m = cmyk.channels[1][i];
    const std::uint16_t y = cmyk.channels[2][i], k = cmyk.channels[3][i];
    const std::uint16_t no_c = 255 - c, no_m = 255 - m, no_y = 255 - y, no_k = 255 - k;
    // Index 0 is neither ink, 1 magenta alone, 2 cyan alone and 3 both.
    const std::uint16_t cm[4] = {MulBytes(no_c, no_m), MulBytes(no_c, m), MulBytes(c, no_m), MulBytes(c, m)};
    std::uint16_t weights[16];
#pragma GCC unroll 4
    // Splits each share by yellow and then by black, so the corner number is 8c + 4m + 2y + k,
    // which has to match the order of s_corner_colors. Magenta with black is corner 5. The two
    // parts of a split add up to the whole even after rounding: a share of 100 with y = 55 gives
    // 78 and 22. So all 16 weights add up to 255.
    for (std::size_t corner = 0; corner < 4; ++corner) {
      const std::uint16_t without_y = MulBytes(cm[corner], no_y), with_y = MulBytes(cm[corner], y);
      weights[4 * corner] = MulBytes(without_y, no_k);
      weights[4 * corner + 1] = MulBytes(without_y, k);
      weights[4 * corner + 2] = MulBytes(with_y, no_k);
      weights[4 * corner + 3] = MulBytes(with_y, k);
    }
    constexpr auto corners = std::make_index_sequence<16>();
    rgb.channels[0][i] = MixCorners<0>(weights, corners);
    rgb.channels[1][i] = MixCorners<1>(weights, corners);
    rgb.channels[2][i] = MixCorners<2>(weights, corners);
  }
}

// What SeparateRGB makes of bytes. The brightest channel decides how much black there is.
struct SeparationTable {
  SeparationTable() {
    ColorPt cmyk;
    for (int brightest = 0; brightest < 256; ++brightest) {
      // No channel exceeds the brightest, so the entries beyond it stay unset and must not be
      // read. For brightest 200 and channel 50 the ink is 150 / 255 and the black 55 / 255.
      for (int channel = 0; channel <= brightest; ++channel) {
        SeparateRGB(ColorPt(channel / 255.0, brightest / 255.0, brightest / 255.0), cmyk);
        inks[brightest][channel] = Common::ToByte(cmyk[0]);
      }
      black[brightest] = Common::ToByte(cmyk[3]);
    }
  }
  std::uint8_t inks[256][256];
  std::uint8_t black[256];
};

}  // namespace

// All of rgb is read before anything is written, so both may be the same colour. (0.8, 0.2, 0.2)
// gives inks of 0.2, 0.8 and 0.8; black takes 0.2, which leaves 0, 0.6 and 0.6.
void SeparateRGB(const ColorPt& rgb, ColorPt& cmyk) {
  const double c = ClampToUnit(1 - rgb[0]), m = ClampToUnit(1 - rgb[1]), y = ClampToUnit(1 - rgb[2]);
  const double k = std::min({c, m, y});
  cmyk[0] = c - k;
  cmyk[1] = m - k;
  cmyk[2] = y - k;
  cmyk[3] = k;
}

void DeviceGray::InitColor(ColorPt& color) const { color[0] = 0; }

void DeviceGray::Convert2Gray(const ColorPt& in, ColorPt& out) const { out[0] = in[0]; }

void DeviceGray::Convert2RGB(std::span<const std::uint8_t> pixels, std::uint8_t* out) const {
  if (const auto* const transform = CMS::FindTransform(&CMS::CMSBase::GetGray2RGBTransform)) {
    return transform->TransformBuffer(pixels, out);
  }
  for (const std::uint8_t gray : pixels) {
    *out++ = gray;
    *out++ = gray;
    *out++ = gray;
  }
}

void DeviceGray::Convert2RGB(const ColorPt& in, ColorPt& out) const {
  if (const auto* const transform = CMS::FindTransform(&CMS::CMSBase::GetGray2RGBTransform)) {
    return transform->Transform(in.Data(), out.Data());
  }
  out[0] = out[1] = out[2] = in[0];
}

void DeviceGray::Convert2CMYK(std::span<const std::uint8_t> pixels, std::uint8_t* out) const {
  for (const std::uint8_t gray : pixels) {
    *out++ = 0;
    *out++ = 0;
    *out++ = 0;
    *out++ = 255 - gray;
  }
}

void DeviceGray::Convert2CMYK(const ColorPt& in, ColorPt& out) const {
  if (const auto* const transform = CMS::FindTransform(&CMS::CMSBase::GetGray2CMYKTransform)) {
    return transform->Transform(in.Data(), out.Data());
  }
  // Black comes first: if in and out are the same colour, clearing out[0] would lose the gray.
  out[3] = 1 - in[0];
  out[0] = out[1] = out[2] = 0;
}

void DeviceRGB::InitColor(ColorPt& color) const { color[0] = color[1] = color[2] = 0; }

void DeviceRGB::Convert2Gray(const ColorPt& in, ColorPt& out) const {
  // In this order white is a little less than 1, and 254 as a byte. Files and users have come to rely on it.
  out[0] = in[1] * 0.587 + in[0] * 0.299 + in[2] * 0.114;
}

void DeviceRGB::Convert2RGB(std::span<const std::uint8_t> pixels, std::uint8_t* out) const {
  CopyBytes(pixels, 3, out);
}

void DeviceRGB::Convert2RGB(const ColorPt& in, ColorPt& out) const { std::copy_n(in.Data(), 3, out.Data()); }

void DeviceRGB::Convert2CMYK(std::span<const std::uint8_t> pixels, std::uint8_t* out) const {
  if (const auto* const transform = CMS::FindTransform(&CMS::CMSBase::GetRGB2CMYKTransform)) {
    return transform->TransformBuffer(pixels, out);
  }
  // Filled once, on first use, even if several threads arrive together. It is never freed, so it
  // outlasts threads that still convert at exit.
  static const SeparationTable& table = *new SeparationTable;
  // Four bytes are written for three read, so here out can't be the row itself.
  for (; pixels.size() >= 3; pixels = pixels.subspan(3), out += 4) {
    const std::uint8_t r = pixels[0], g = pixels[1], b = pixels[2];
    const std::uint8_t brightest = std::max({r, g, b});
    const std::uint8_t* const inks = table.inks[brightest];
    out[0] = inks[r];
    out[1] = inks[g];
    out[2] = inks[b];
    out[3] = table.black[brightest];
  }
}

void DeviceRGB::Convert2CMYK(const ColorPt& in, ColorPt& out) const {
  if (const auto* const transform = CMS::FindTransform(&CMS::CMSBase::GetRGB2CMYKTransform)) {
    return transform->Transform(in.Data(), out.Data());
  }
  SeparateRGB(in, out);
}

void DeviceCMYK::InitColor(ColorPt& color) const {
  color[0] = color[1] = color[2] = 0;
  color[3] = 1;
}

void DeviceCMYK::Convert2Gray(const ColorPt& in, ColorPt& out) const {
  // Black and the weighted inks are both subtracted, which can go below 0: k = 0.8 with the other
  // inks at 0.5 gives 0.2 - 0.5 = -0.3, hence the clamp.
  out[0] = ClampToUnit((1 - in[3]) - in[0] * 0.299 - in[1] * 0.587 - in[2] * 0.114);
}

void DeviceCMYK::Convert2RGB(std::span<const std::uint8_t> pixels, std::uint8_t* out) const {
  if (const auto* const transform = CMS::FindTransform(&CMS::CMSBase::GetCMYK2RGBTransform)) {
    return transform->TransformBuffer(pixels, out);
  }
  // Zeroed because ConvertBlock reads all 64 places, also those that a short row never fills.
  CMYKBlock cmyk = {};
  RGBBlock rgb;
  while (pixels.size() >= 4) {
    // 100 pixels make a block of 64 and one of 36. In the second, places 36 to 63 still hold old
    // pixels, whose results aren't copied out.
    const std::size_t count = std::min(pixels.size() / 4, s_block_size);
    for (std::size_t i = 0; i < count; ++i) {
      for (std::size_t channel = 0; channel < 4; ++channel)
        cmyk.channels[channel][i] = pixels[4 * i + channel];
    }
    ConvertBlock(cmyk, rgb);
    for (std::size_t i = 0; i < count; ++i) {
      for (const auto& channel : rgb.channels) *out++ = channel[i];
    }
    pixels = pixels.subspan(4 * count);
  }
}

void DeviceCMYK::Convert2RGB(const ColorPt& in, ColorPt& out) const {
  if (const auto* const transform = CMS::FindTransform(&CMS::CMSBase::GetCMYK2RGBTransform)) {
    return transform->Transform(in.Data(), out.Data());
  }
  // A buffer of its own keeps the inks intact while they are mixed, even if in and out are the
  // same colour.
  double rgb[3];
  MixInks(in.Data(), rgb);
  std::transform(rgb, rgb + 3, out.Data(), ClampToUnit);
}

void DeviceCMYK::Convert2CMYK(std::span<const std::uint8_t> pixels, std::uint8_t* out) const {
  CopyBytes(pixels, 4, out);
}

void DeviceCMYK::Convert2CMYK(const ColorPt& in, ColorPt& out) const {
  std::copy_n(in.Data(), 4, out.Data());
}

}  // namespace flx::PDF::Color
