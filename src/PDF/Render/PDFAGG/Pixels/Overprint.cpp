/*
 * Blends single pixels of paints that overprint or have spot colorants, and keeps the separation
 * planes in step with other paints. The source arrives already scaled by cover, mask and opacity.
 * A short-lived blender reads the backdrop alpha and works out the united alpha before the pixel
 * changes, then treats a colorant as either painted or unpainted, with the same arithmetic for
 * channels and planes. Planes store ink, so their bytes are converted on reading and back on
 * writing.
 */
#include <bitset>
#include <cstring>

#include "PDF/Render/PDFAGG/Pixels/PixFmt.h"
#include "PDF/Render/PDFAGG/Pixels/PixelMath.h"
#include "PDF/Render/PDFAGG/Pixels/ScreenInks.h"
#include "PDF/Render/PDFAGG/Pixels/SeparationPlane.h"

namespace flx::PDF {
namespace {

// Spot colorants take only the separable blend modes that leave white as it is (ISO 32000-1, 11.7.4.2).
bool IsNormalForSpots(BlendCode code) {
  // Relies on the order of BlendCode: the codes from e_difference on count as Normal for spots.
  return code == BlendCode::e_normal || code >= BlendCode::e_difference;
}

}  // namespace

// Paints one pixel colorant by colorant: its channels and its bytes in the planes. All values are
// premultiplied, with paper as the highest.
class PixFmt::OverprintBlender {
public:
  OverprintBlender(const PixFmt& paint, int x, int y, std::uint8_t source_alpha)
      : m_paint(paint),
        m_x(x),
        m_y(y),
        mp_pixel(paint.m_state.surface.Pixel(x, y)),
        m_colors(paint.GetColors()),
        m_source_alpha(source_alpha),
        m_backdrop_alpha(mp_pixel[m_colors]),
        m_alpha(UnionAlpha(m_backdrop_alpha, source_alpha)) {
    const BlendCode mode = paint.m_state.blend_mode;
    // A null routine makes Painted use source-over. IsNormal looks at the mode instead, since
    // m_blend can still apply a mode that spots take as Normal.
    if (!IsNormalForSpots(mode)) m_routine = FindBlendRoutine(mode, 1);
  }

  void PaintProcessColor(const std::uint8_t* source) {
    // A premultiplied value equal to the source alpha is a channel without ink, which keeps its
    // backdrop here. At source alpha 128, a value of 128 is skipped and 90 is painted. An empty
    // pixel has nothing to keep and takes the plain blend.
    const bool keeps_zero_inks = m_paint.m_color_kind == ColorKind::e_direct_cmyk &&
                                 m_paint.m_overprint.mode == 1 && IsNormal() && m_backdrop_alpha != 0;
    if (keeps_zero_inks) {
      Channels painted_channels;
      for (int i = 0; i < m_colors; ++i) painted_channels[i] = source[i] != m_source_alpha;
      PrintScreenColorBelow(painted_channels);
      for (int i = 0; i < m_colors; ++i) {
        mp_pixel[i] = painted_channels[i] ? Painted(mp_pixel[i], source[i]) : Unpainted(mp_pixel[i]);
      }
      mp_pixel[m_colors] = m_alpha;
    } else {
      m_paint.m_blend(mp_pixel, source, 1);
    }
    LeavePlanesUnpainted();
  }

  void PaintSpotColor(const std::uint8_t* source) {
    // Colours under an alpha of 0 mean nothing, yet the sums in Painted and Unpainted would carry
    // them on.
    if (m_backdrop_alpha == 0) std::memset(mp_pixel, 0, m_colors);
    Channels painted_channels;
    for (int i = 0; i < m_paint.m_spot_count; ++i) {
      if (const int channel = m_paint.m_targets[i].channel; channel >= 0) painted_channels.set(channel);
    }
    // Must come before the channels are painted, because it works from the backdrop's colours.
    PrintScreenColorBelow(painted_channels);
    for (int i = 0; i < m_paint.m_spot_count; ++i) {
      const auto [plane, channel] = m_paint.m_targets[i];
      if (plane >= 0) {
        SetPlane(plane, Painted(GetPlane(plane), source[i]));
        m_painted_planes.set(plane);
      } else if (channel >= 0) {
        mp_pixel[channel] = Painted(mp_pixel[channel], source[i]);
      }
    }
    LeavePlanesUnpainted();
    // Under a blend mode other than Normal, overprinted gray or RGB pixels still have to be
    // blended, so their own colour serves as the source.
    if (m_colors < 4 && m_paint.m_overprint.is_on && !IsNormal()) return BlendBackdropWithItself();
    for (int i = 0; i < m_colors; ++i) {
      if (!painted_channels[i]) mp_pixel[i] = Unpainted(mp_pixel[i]);
    }
    mp_pixel[m_colors] = m_alpha;
  }

  // Comes after the painted planes are marked, or those would be changed twice.
  void LeavePlanesUnpainted() {
    if (!m_paint.HasPlanes()) return;
    for (std::size_t plane = 0; plane < m_paint.m_state.planes->Size(); ++plane) {
      if (!m_painted_planes[plane]) SetPlane(plane, Unpainted(GetPlane(plane)));
    }
  }

private:
  using Channels = std::bitset<5>;

  bool IsNormal() const { return m_paint.m_state.blend_mode == BlendCode::e_normal; }
  std::uint8_t& PlaneByte(std::size_t plane) const { return (*m_paint.m_state.planes)[plane].At(m_x, m_y); }
  // Ink 0 is paper at whatever alpha the pixel has. At a backdrop alpha of 128, ink 0 reads as 128
  // and ink 155 as 100.
  std::uint8_t GetPlane(std::size_t plane) const {
    return PlaneByte(plane) ? 255 - PlaneByte(plane) : m_backdrop_alpha;
  }
  // Compares with the united alpha, which the finished pixel has: a value that reaches it is paper
  // and is stored as ink 0.
  void SetPlane(std::size_t plane, std::uint8_t value) {
    PlaneByte(plane) = value < m_alpha ? 255 - value : 0;
  }
  std::uint8_t PaperOnTransparency() const { return MulBytes(m_source_alpha, 255 - m_backdrop_alpha); }

  std::uint8_t Painted(std::uint8_t value, std::uint8_t source) const {
    if (!m_routine) return std::min(SourceOver(source, m_source_alpha, value), m_alpha);
    std::uint8_t pixel[] = {value, m_backdrop_alpha};
    const std::uint8_t source_pixel[] = {source, m_source_alpha};
    m_routine(pixel, source_pixel, 1);
    return std::min(pixel[0], m_alpha);
  }

  // A colorant that the paint doesn't name is painted with paper, or stays if the paint overprints.
  std::uint8_t Unpainted(std::uint8_t value) const {
    // The source alpha taken as a colour is premultiplied paper, so source-over knocks the
    // colorant out.
    if (m_routine || !m_paint.m_overprint.is_on) return Painted(value, m_source_alpha);
    // An opaque backdrop keeps its value; an empty one becomes paper at the source's alpha.
    return std::min(ClampToByte(value + PaperOnTransparency()), m_alpha);
  }

  // Inks show only other inks below them, so a colour of a screen becomes those that would print it.
  void PrintScreenColorBelow(const Channels& painted_channels) {
    if (m_colors != s_screen_ink_bytes - 1 || m_routine || !m_paint.m_overprint.is_on) return;
    // With paper in the fifth channel there is nothing to convert. This also returns for an empty
    // pixel that PaintSpotColor has cleared, before the division by its alpha.
    if (painted_channels.none() || mp_pixel[4] == m_backdrop_alpha) return;
    std::uint8_t color[5], rgb[3], inks[4];
    for (int i = 0; i < 5; ++i) color[i] = DivideByAlpha(mp_pixel[i], m_backdrop_alpha);
    for (int i = 0; i < 3; ++i) rgb[i] = MulBytes(color[i], color[3]);
    ColorSpace::CreateDeviceRGB().Convert2CMYK(rgb, inks);
    const int share = GetScreenShare(color);
    // Goes as far as the source covers: from 200 towards 100 at source alpha 51 gives 180.
    const auto replace = [this](std::uint8_t& value, int replacement) {
      value = Div255(value * (255 - m_source_alpha) + replacement * m_source_alpha);
    };
    for (int i = 0; i < 4; ++i) {
      // At share 0 a channel keeps its own value, at 255 it takes the converted ink.
      const int printed = Div255((255 - inks[i]) * share + color[i] * (255 - share));
      if (!painted_channels[i]) replace(mp_pixel[i], MulBytes(printed, m_backdrop_alpha));
    }
    replace(mp_pixel[4], m_backdrop_alpha);
  }

  // Overprinting makes the backdrop the source of the blend.
  void BlendBackdropWithItself() {
    std::uint8_t source[4];
    for (int i = 0; i < m_colors; ++i) {
      source[i] = ClampToByte(MulBytes(mp_pixel[i], m_source_alpha) + PaperOnTransparency());
    }
    source[m_colors] = m_source_alpha;
    m_paint.m_blend(mp_pixel, source, 1);
  }

  const PixFmt& m_paint;
  const int m_x, m_y;
  std::uint8_t* const mp_pixel;
  const int m_colors;
  const std::uint8_t m_source_alpha, m_backdrop_alpha, m_alpha;
  // For one colorant; null for Normal.
  BlendRoutine m_routine = nullptr;
  std::bitset<SeparationPlanes::s_max_planes> m_painted_planes;
};

void PixFmt::OverprintBlend(int x, int y, const std::uint8_t* source) {
  OverprintBlender blender(*this, x, y, source[GetSourcePixBytes() - 1]);
  if (m_spot_count > 0) {
    blender.PaintSpotColor(source);
  } else {
    blender.PaintProcessColor(source);
  }
}

// For Normal this equals painting the plane with paper, done on the ink itself: ink 200 under
// source alpha 51 loses 40 and becomes 160. The other branch reads the pixel's alpha, so the pixel
// must not be blended yet.
void PixFmt::KnockOutPlanes(int x, int y, std::uint8_t source_alpha) {
  if (!IsNormalForSpots(m_state.blend_mode))
    return OverprintBlender(*this, x, y, source_alpha).LeavePlanesUnpainted();
  for (std::size_t plane = 0; plane < m_state.planes->Size(); ++plane) {
    std::uint8_t& ink = (*m_state.planes)[plane].At(x, y);
    if (ink != 0) ink -= MulBytes(ink, source_alpha);
  }
}

}  // namespace flx::PDF
