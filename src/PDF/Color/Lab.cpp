/*
 * Turns Lab colours into gray, RGB or CMYK along one of two paths. Transform comes first and uses
 * a colour management transform of the base class, built on the profile from LoadProfile. Where
 * there is none, Convert2RGB computes the colour itself through XYZ and the white point, and gray
 * and CMYK are derived from that RGB. Both paths clip a and b to m_range, which the constructor
 * fills.
 */
#include "PDF/Color/Lab.h"

#include "CMS/CMSBase.h"
#include "Common/Numbers.h"
#include "PDF/Base/ColorPt.h"
#include "SDF/Obj.h"

namespace flx::PDF::Color {

namespace {

// From lightness to the share of white, as CIE defines it.
double Decompress(double t) {
  // The two branches meet at 6/29: the cube and the line both give about 0.00886 there, so no step
  // shows in dark colours.
  return t >= 0.20689655172413793 ? t * t * t : (t - 0.13793103448275862) * 0.12841854934601665;
}

}  // namespace

Lab::Lab(SDF::Obj* obj) : ProfiledSpace(obj), m_white(*obj->GetAt(1)) {
  // Range is optional; without it the defaults of -100 to 100 stay.
  if (const SDF::Obj* const range = obj->GetAt(1)->FindObj(SDF::e_Range)) {
    for (std::size_t i = 0; i < 4; ++i) m_range[i] = range->GetAt(i)->GetNumber();
  }
}

Lab::~Lab() = default;

void Lab::InitColor(ColorPt& color) const { color[0] = color[1] = color[2] = 0; }

void Lab::InitComponentRanges(std::vector<double>& low, std::vector<double>& range) const {
  low = {0, m_range[0], m_range[2]};
  // The second list holds widths, not upper ends: -100 to 100 becomes low -100 and range 200.
  range = {100, m_range[1] - m_range[0], m_range[3] - m_range[2]};
}

void Lab::DecodePixel(const std::uint8_t* pixel, ColorPt& color) const {
  color[0] = pixel[0] * 0.39215686274509;
  color[1] = pixel[1] * (m_range[1] - m_range[0]) / 255 + m_range[0];
  color[2] = pixel[2] * (m_range[3] - m_range[2]) / 255 + m_range[2];
}

const CMS::ColorProfile* Lab::LoadProfile(CMS::CMSBase& engine) const {
  const double* const white = m_white.GetXYZ();
  // Kept for the transforms to the other targets. No lock is needed here, since GetTransform holds
  // one around the call.
  if (!mp_profile) mp_profile = engine.CreateLabProfile(white[0], white[1], white[2]);
  return mp_profile.get();
}

bool Lab::Transform(Target target, const ColorPt& in, ColorPt& out) const {
  const CMS::ColorTransform* const transform = GetTransform(target);
  if (!transform) return false;
  const double a = Common::Clip(in[1], m_range[0], m_range[1]),
               b = Common::Clip(in[2], m_range[2], m_range[3]);
  // Without the surplus, the lightness of white pixels would come out one step too low.
  const double lab[3] = {in[0] / 100 + 1e-9, (a + 128) / 255, (b + 128) / 255};
  transform->Transform(lab, out.Data());
  return true;
}

void Lab::Convert2Gray(const ColorPt& in, ColorPt& out) const {
  if (Transform(e_gray, in, out)) return;
  ColorPt rgb;
  // This tries the RGB transform first, so the detour can still be colour managed when only the
  // gray one is missing.
  Convert2RGB(in, rgb);
  ColorSpace::CreateDeviceRGB().Convert2Gray(rgb, out);
}

void Lab::Convert2RGB(std::span<const std::uint8_t> pixels, std::uint8_t* out) const {
  ConvertPixels2RGB(pixels, out);
}

void Lab::Convert2RGB(const ColorPt& in, ColorPt& out) const {
  if (Transform(e_rgb, in, out)) return;
  // Lightness 50 gives m = 66 / 116 = 0.569, whose cube is 0.184 of the white. With a and b at 0,
  // p and n equal m, so the result is a neutral gray.
  const double m = (Common::Clip(in[0], 0, 100) + 16) / 116;
  const double p = m + Common::Clip(in[1], m_range[0], m_range[1]) / 500;
  const double n = m - Common::Clip(in[2], m_range[2], m_range[3]) / 200;
  const double* const white = m_white.GetXYZ();
  const double xyz[3] = {white[0] * Decompress(p), white[1] * Decompress(m), white[2] * Decompress(n)};
  m_white.ConvertXYZ2RGB(xyz, out);
}

void Lab::Convert2CMYK(std::span<const std::uint8_t> pixels, std::uint8_t* out) const {
  ConvertPixels2CMYK(pixels, out);
}

void Lab::Convert2CMYK(const ColorPt& in, ColorPt& out) const {
  if (Transform(e_cmyk, in, out)) return;
  ColorPt rgb;
  Convert2RGB(in, rgb);
  ColorSpace::CreateDeviceRGB().Convert2CMYK(rgb, out);
}

}  // namespace flx::PDF::Color
