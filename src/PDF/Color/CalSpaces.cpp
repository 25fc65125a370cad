/*
 * Converts CalGray and CalRGB colours to RGB by way of CIE XYZ, and leaves the step to CMYK to the
 * DeviceRGB space. The constructors read the white point, gamma and matrix from the dictionary at
 * index 1 of the array; gamma and matrix keep their defaults when absent. A single colour bound
 * for RGB passes gamma, then XYZ, then WhitePoint. CalGray sends rows through the pixel loop of
 * the base class, while CalRGB has shorter ways for them.
 */
#include "PDF/Color/CalSpaces.h"

#include <cmath>

#include "CMS/CMSBase.h"
#include "Common/Numbers.h"
#include "PDF/Base/ColorPt.h"
#include "SDF/Obj.h"

namespace flx::PDF::Color {

namespace {

constexpr double s_xyz_to_rgb[3][3] = {
    {3.240449, -1.537136, -0.498531}, {-0.969265, 1.876011, 0.041556}, {0.055643, -0.204026, 1.057229}};

double Multiply(const double* row, const double* xyz) {
  return row[0] * xyz[0] + row[1] * xyz[1] + row[2] * xyz[2];
}

double ClipToUnit(double value) { return Common::Clip(value, 0, 1); }

void ReadNumbers(const SDF::Obj& array, double* numbers, std::size_t count) {
  for (std::size_t i = 0; i < count; ++i) numbers[i] = array.GetAt(i)->GetNumber();
}

}  // namespace

WhitePoint::WhitePoint(const SDF::Obj& parameters) {
  ReadNumbers(*parameters.Get(SDF::e_WhitePoint).Value(), m_xyz, 3);
  // Each channel is scaled so that the white itself comes out as 1. A white of (1, 1, 1) gives
  // 1.204782 for red, hence a scale of about 0.83. A channel that is zero, negative or not finite
  // keeps the factor 1, which avoids a division by zero.
  for (int i = 0; i < 3; ++i) {
    const double white = Multiply(s_xyz_to_rgb[i], m_xyz);
    m_scale[i] = std::isfinite(white) && white > 0 ? 1 / white : 1;
  }
}

void WhitePoint::ConvertXYZ2RGB(const double* xyz, ColorPt& rgb) const {
  // The clip has to come before the root, which would be NaN for a colour outside the RGB range
  // with a negative channel. A linear 0.25 comes out as 0.5.
  for (int i = 0; i < 3; ++i) rgb[i] = std::sqrt(ClipToUnit(Multiply(s_xyz_to_rgb[i], xyz) * m_scale[i]));
}

CalGray::CalGray(SDF::Obj* obj) : ColorSpaceImpl(obj), m_white(*obj->GetAt(1)) {
  if (const SDF::Obj* const gamma = obj->GetAt(1)->FindObj(SDF::e_Gamma)) m_gamma = gamma->GetNumber();
}

void CalGray::InitColor(ColorPt& color) const { color[0] = 0; }

void CalGray::Convert2Gray(const ColorPt& in, ColorPt& out) const {
  ColorPt rgb;
  Convert2RGB(in, rgb);
  ColorSpace::CreateDeviceRGB().Convert2Gray(rgb, out);
}

void CalGray::Convert2RGB(std::span<const std::uint8_t> pixels, std::uint8_t* out) const {
  ConvertPixels2RGB(pixels, out);
}

void CalGray::Convert2RGB(const ColorPt& in, ColorPt& out) const {
  // The clip keeps negative numbers from pow, which gives NaN for them when gamma is a fraction.
  // Gray 0.5 with gamma 2 becomes 0.25 of the white.
  const double gray = std::pow(ClipToUnit(in[0]), m_gamma);
  const double* const white = m_white.GetXYZ();
  const double xyz[3] = {gray * white[0], gray * white[1], gray * white[2]};
  m_white.ConvertXYZ2RGB(xyz, out);
}

void CalGray::Convert2CMYK(std::span<const std::uint8_t> pixels, std::uint8_t* out) const {
  ConvertPixels2CMYK(pixels, out);
}

void CalGray::Convert2CMYK(const ColorPt& in, ColorPt& out) const {
  ColorPt rgb;
  Convert2RGB(in, rgb);
  ColorSpace::CreateDeviceRGB().Convert2CMYK(rgb, out);
}

CalRGB::CalRGB(SDF::Obj* obj) : ColorSpaceImpl(obj), m_white(*obj->GetAt(1)) {
  const SDF::Obj& parameters = *obj->GetAt(1);
  if (const SDF::Obj* const gamma = parameters.FindObj(SDF::e_Gamma)) ReadNumbers(*gamma, m_gamma, 3);
  if (const SDF::Obj* const matrix = parameters.FindObj(SDF::e_Matrix)) ReadNumbers(*matrix, m_matrix, 9);
}

void CalRGB::InitColor(ColorPt& color) const { color[0] = color[1] = color[2] = 0; }

// Takes the components as device RGB, without gamma, matrix or white point, whereas CalGray goes
// through its own RGB first.
void CalRGB::Convert2Gray(const ColorPt& in, ColorPt& out) const {
  ColorSpace::CreateDeviceRGB().Convert2Gray(in, out);
  out[0] = ClipToUnit(out[0]);
}

void CalRGB::Convert2RGB(std::span<const std::uint8_t> pixels, std::uint8_t* out) const {
  ColorSpace::CreateDeviceRGB().Convert2RGB(pixels, out);
}

void CalRGB::Convert2RGB(const ColorPt& in, ColorPt& out) const {
  double xyz[3] = {};
  for (int i = 0; i < 3; ++i) {
    const double component = std::pow(ClipToUnit(in[i]), m_gamma[i]);
    // The matrix is laid out by component, so the share of green (i = 1) in Y (j = 1) is element
    // 4. The sums need xyz to start at zero.
    for (int j = 0; j < 3; ++j) xyz[j] += m_matrix[3 * i + j] * component;
  }
  m_white.ConvertXYZ2RGB(xyz, out);
}

void CalRGB::Convert2CMYK(std::span<const std::uint8_t> pixels, std::uint8_t* out) const {
  // The bytes go to the transform as they are. Gamma and matrix count only in the fallback, which
  // runs each new pixel value through the overload for single colours.
  if (const auto* const transform = CMS::FindTransform(&CMS::CMSBase::GetRGB2CMYKTransform)) {
    return transform->TransformBuffer(pixels, out);
  }
  ConvertPixels2CMYK(pixels, out);
}

void CalRGB::Convert2CMYK(const ColorPt& in, ColorPt& out) const {
  ColorPt rgb;
  Convert2RGB(in, rgb);
  ColorSpace::CreateDeviceRGB().Convert2CMYK(rgb, out);
}

}  // namespace flx::PDF::Color
