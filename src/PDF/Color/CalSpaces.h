#pragma once
#include "PDF/Color/ColorSpaceImpl.h"

namespace flx::PDF::Color {

// The white of a colour space based on CIE XYZ. It becomes the white of the screen.
class WhitePoint {
public:
  // The dictionary with the parameters of the colour space.
  explicit WhitePoint(const SDF::Obj& parameters);
  const double* GetXYZ() const { return m_xyz; }
  void ConvertXYZ2RGB(const double* xyz, ColorPt& rgb) const;

private:
  double m_xyz[3], m_scale[3];
};

class CalGray final : public ColorSpaceImpl {
public:
  explicit CalGray(SDF::Obj* obj);
  using ColorSpaceImpl::Convert2Gray;
  ColorSpace::Type GetType() const override { return ColorSpace::e_cal_gray; }
  int GetComponentNum() const override { return 1; }
  void InitColor(ColorPt& color) const override;
  void Convert2Gray(const ColorPt& in, ColorPt& out) const override;
  void Convert2RGB(std::span<const std::uint8_t> pixels, std::uint8_t* out) const override;
  void Convert2RGB(const ColorPt& in, ColorPt& out) const override;
  void Convert2CMYK(std::span<const std::uint8_t> pixels, std::uint8_t* out) const override;
  void Convert2CMYK(const ColorPt& in, ColorPt& out) const override;

private:
  WhitePoint m_white;
  double m_gamma = 1;
};

class CalRGB final : public ColorSpaceImpl {
public:
  explicit CalRGB(SDF::Obj* obj);
  using ColorSpaceImpl::Convert2Gray;
  ColorSpace::Type GetType() const override { return ColorSpace::e_cal_rgb; }
  int GetComponentNum() const override { return 3; }
  void InitColor(ColorPt& color) const override;
  void Convert2Gray(const ColorPt& in, ColorPt& out) const override;
  // Copies the bytes: files use this space for images that mean sRGB.
  void Convert2RGB(std::span<const std::uint8_t> pixels, std::uint8_t* out) const override;
  void Convert2RGB(const ColorPt& in, ColorPt& out) const override;
  void Convert2CMYK(std::span<const std::uint8_t> pixels, std::uint8_t* out) const override;
  void Convert2CMYK(const ColorPt& in, ColorPt& out) const override;

private:
  WhitePoint m_white;
  double m_gamma[3] = {1, 1, 1};
  // The XYZ colours of full red, green and blue.
  double m_matrix[9] = {1, 0, 0, 0, 1, 0, 0, 0, 1};
};

}  // namespace flx::PDF::Color
