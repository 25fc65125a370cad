/*
 * Turns colours of PDF colour spaces into premultiplied source pixels, either with process
 * channels or with one byte per spot colorant. PrepareColorants makes that choice and leaves it in
 * m_spot_count and m_targets. ToDeviceColor reads the count, so it must run after the preparation
 * for the same space. PrepareSolidColor does both and remembers the last result.
 */
#include <algorithm>

#include "Common/Numbers.h"
#include "PDF/Render/PDFAGG/Pixels/PixFmt.h"
#include "PDF/Render/PDFAGG/Pixels/PixelMath.h"
#include "PDF/Render/PDFAGG/Pixels/ScreenInks.h"
#include "PDF/Render/PDFAGG/Pixels/SeparationPlane.h"

namespace flx::PDF {
namespace {

using Common::ToRoundedByte;

bool IsTinted(const ColorSpace& space) {
  const ColorSpace::Type type = space.GetType();
  return type == ColorSpace::e_separation || type == ColorSpace::e_device_n;
}

// Empty unless the space is an Indexed one with a base.
ColorSpace FindIndexedBase(const ColorSpace& space) {
  return space.GetType() == ColorSpace::e_indexed ? space.GetBaseColorSpace() : ColorSpace();
}

// Gives colours that aren't premultiplied and leaves the alpha alone, as ToDeviceColor handles
// both. Three channels are blue, green, red. Inks are complemented: an ink of 0.2 is 51 and is
// stored as 204.
SpanColor ToProcessColor(const ColorSpace& space, const ColorPt& color, int colors) {
  SpanColor result;
  ColorPt converted;
  if (colors == 3) {
    space.Convert2RGB(color, converted);
    for (int i = 0; i < 3; ++i) result.bytes[i] = ToRoundedByte(converted[2 - i]);
  } else if (colors == 5 && !IsInInks(space)) {
    space.Convert2RGB(color, converted);
    PutScreenColor(ToRoundedByte(converted[0]), ToRoundedByte(converted[1]), ToRoundedByte(converted[2]), 255,
                   result.bytes);
  } else if (colors >= 4) {
    space.Convert2CMYK(color, converted);
    for (int i = 0; i < 4; ++i) result.bytes[i] = 255 - ToRoundedByte(converted[i]);
    if (colors == 5) result.bytes[4] = 255;
  } else {
    space.Convert2Gray(color, converted);
    result.bytes[0] = ToRoundedByte(converted[0]);
  }
  return result;
}

}  // namespace

void PixFmt::ResetColorData() {
  m_overprint = {};
  m_color_kind = ColorKind::e_rgb;
  m_spot_count = 0;
  m_all_none = false;
}

// When this is false, no spot colorants are counted and colours are painted as process colours.
bool PixFmt::SimulatesOverprint() const {
  return m_state.overprint_sim && !m_state.softmask_render && !m_state.knockout;
}

ColorKind PixFmt::GetColorKind(const ColorSpace& space, ColorUsage usage) const {
  if (GetColors() < 4) return GetColors() == 3 ? ColorKind::e_rgb : ColorKind::e_gray;
  // An Indexed space is judged by its base, because the index itself says nothing about the inks.
  if (const ColorSpace base = FindIndexedBase(space)) return GetColorKind(base, usage);
  const bool is_direct = space.GetType() == ColorSpace::e_device_cmyk && usage == ColorUsage::e_solid;
  return is_direct ? ColorKind::e_direct_cmyk : ColorKind::e_converted_cmyk;
}

// Gives all components of the space or 0, never a part of them. With 0 the colour is converted to
// the process channels instead.
int PixFmt::GetSpotColorantCount(const ColorSpace& space) const {
  if (!SimulatesOverprint() || !m_state.planes) return 0;
  if (const ColorSpace base = FindIndexedBase(space)) return GetSpotColorantCount(base);
  if (!IsTinted(space) || space.GetComponentNum() > s_max_colorants) return 0;
  // Only CMYK pixels have channels for process colorants.
  if (GetColors() < 4 && space.GetCmykChannelMap()) return 0;
  const std::vector<std::string> names = space.GetColorantNames();
  const auto is_new = [this](const std::string& name) { return m_state.planes->Find(name) < 0; };
  // The limit is checked before PrepareColorants adds a plane, so that it can't run out of planes
  // halfway through a colour. A new name that occurs twice counts twice.
  const std::size_t planes = m_state.planes->Size() + std::count_if(names.begin(), names.end(), is_new);
  return planes <= SeparationPlanes::s_max_planes ? space.GetComponentNum() : 0;
}

void PixFmt::PrepareColorants(const ColorSpace& space, const Overprint& overprint, ColorUsage usage) {
  // The reset comes before the early returns, so nothing of the previous colour survives when
  // overprint isn't simulated.
  ResetColorData();
  if (!SimulatesOverprint()) return;
  if (const ColorSpace base = FindIndexedBase(space)) return PrepareColorants(base, overprint, usage);
  m_overprint = overprint;
  const int count = GetSpotColorantCount(space);
  m_color_kind = count > 0 ? ColorKind::e_spot : GetColorKind(space, usage);
  if (count == 0) return;

  const std::vector<std::string> names = space.GetColorantNames();
  const std::int32_t* const channels = space.GetChannelCmykMap();
  for (int i = 0; i < count; ++i) {
    // A colorant with a process channel goes to that channel and needs no plane. "None" gets
    // neither.
    m_targets[i] = {.channel = channels ? channels[i] : -1};
    if (m_targets[i].channel >= 0 || names[i] == "None") continue;
    m_targets[i].plane = m_state.planes->FindOrAddSpotPlane(names[i], space, i, m_state.surface);
  }
  m_spot_count = count;
  m_all_none = space.IsNone();
}

SpanColor PixFmt::ToDeviceColor(const ColorSpace& space, const ColorPt& color, double alpha) const {
  if (const ColorSpace base = FindIndexedBase(space)) {
    ColorPt base_color;
    // Adding 0.5 before the cast rounds: 2.6 becomes 3.1 and then 3. The clip keeps the index
    // within the palette and within a byte: with a high value of 7, 7.8 gives 7.
    const double index = Common::Clip(color[0] + 0.5, 0, std::clamp(space.GetHighVal(), 0, 255));
    space.GetBaseColor(static_cast<std::uint8_t>(index), base_color);
    return ToDeviceColor(base, base_color, alpha);
  }
  // A space whose colorants are all None paints nothing, so it takes the same way out as alpha 0.
  const std::uint8_t alpha_byte = IsTinted(space) && space.IsNone() ? 0 : ToRoundedByte(alpha);
  SpanColor result;
  if (alpha_byte == 0) return result;
  if (m_spot_count > 0) {
    for (int i = 0; i < m_spot_count; ++i) {
      // The complement of the tint is premultiplied and then complemented back: a tint of 55 at
      // alpha 51 gives 255 - 40 = 215. At full alpha the byte is the tint itself.
      result.bytes[i] = 255 - MulBytes(255 - Common::ToByte(color[i]), alpha_byte);
    }
  } else {
    result = ToProcessColor(space, color, GetColors());
    for (int i = 0; i < GetColors(); ++i) result.bytes[i] = MulBytes(result.bytes[i], alpha_byte);
  }
  result.bytes[GetSourcePixBytes() - 1] = alpha_byte;
  return result;
}

// The result refers to m_last_color, so the next call may overwrite it. Without overprint the
// colour data is reset, and the colour becomes a process colour.
const SpanColor& PixFmt::PrepareSolidColor(const ColorSpace& space, const ColorPt& color, double alpha,
                                           const Overprint* overprint) {
  if (overprint) {
    PrepareColorants(space, *overprint, ColorUsage::e_solid);
  } else {
    ResetColorData();
  }
  SolidColor& last = m_last_color;
  // Spot counts are negative in this key, so that a pixel of three tints isn't taken for one of
  // three process channels.
  const int colors = m_spot_count > 0 ? -m_spot_count : GetColors();
  // A null space never matches, so its colour is converted on every call.
  const bool is_same_space = space && space.Get() == last.space.Get();
  if (is_same_space && colors == last.colors && alpha == last.alpha && color == last.color) {
    return last.device_color;
  }
  last.device_color = ToDeviceColor(space, color, alpha);
  if (!is_same_space) last.space = space;
  last.color = color;
  last.alpha = alpha;
  last.colors = colors;
  return last.device_color;
}

}  // namespace flx::PDF
