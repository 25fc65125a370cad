/*
 * Declares the colour spaces whose components are plain gray, RGB or CMYK, and the separation of
 * RGB into inks. The classes add no fields to the base, so a conversion depends on the class and
 * on colour management, not on the object. Each class converts single colours to all three targets
 * and rows to RGB and CMYK; rows to gray stay with the base.
 */
#pragma once
#include "PDF/Color/ColorSpaceImpl.h"

namespace flx::PDF::Color {

// One component, from 0 for black to 1 for white.
class DeviceGray final : public ColorSpaceImpl {
public:
  explicit DeviceGray(SDF::Obj* obj) : ColorSpaceImpl(obj) {}
  using ColorSpaceImpl::Convert2Gray;
  ColorSpace::Type GetType() const override { return ColorSpace::e_device_gray; }
  int GetComponentNum() const override { return 1; }
  void InitColor(ColorPt& color) const override;
  // Overriding one overload hides the others of that name, so the using-declaration above keeps
  // the base's conversion of rows callable.
  void Convert2Gray(const ColorPt& in, ColorPt& out) const override;
  void Convert2RGB(std::span<const std::uint8_t> pixels, std::uint8_t* out) const override;
  void Convert2RGB(const ColorPt& in, ColorPt& out) const override;
  void Convert2CMYK(std::span<const std::uint8_t> pixels, std::uint8_t* out) const override;
  void Convert2CMYK(const ColorPt& in, ColorPt& out) const override;
};

// Three amounts of light, so the initial colour, with all at 0, is black.
class DeviceRGB final : public ColorSpaceImpl {
public:
  explicit DeviceRGB(SDF::Obj* obj) : ColorSpaceImpl(obj) {}
  using ColorSpaceImpl::Convert2Gray;
  ColorSpace::Type GetType() const override { return ColorSpace::e_device_rgb; }
  int GetComponentNum() const override { return 3; }
  void InitColor(ColorPt& color) const override;
  void Convert2Gray(const ColorPt& in, ColorPt& out) const override;
  void Convert2RGB(std::span<const std::uint8_t> pixels, std::uint8_t* out) const override;
  void Convert2RGB(const ColorPt& in, ColorPt& out) const override;
  void Convert2CMYK(std::span<const std::uint8_t> pixels, std::uint8_t* out) const override;
  void Convert2CMYK(const ColorPt& in, ColorPt& out) const override;
};

// Four amounts of ink, so all at 0 is white. The initial colour is black ink alone: 0, 0, 0, 1.
class DeviceCMYK final : public ColorSpaceImpl {
public:
  explicit DeviceCMYK(SDF::Obj* obj) : ColorSpaceImpl(obj) {}
  using ColorSpaceImpl::Convert2Gray;
  ColorSpace::Type GetType() const override { return ColorSpace::e_device_cmyk; }
  int GetComponentNum() const override { return 4; }
  void InitColor(ColorPt& color) const override;
  void Convert2Gray(const ColorPt& in, ColorPt& out) const override;
  void Convert2RGB(std::span<const std::uint8_t> pixels, std::uint8_t* out) const override;
  void Convert2RGB(const ColorPt& in, ColorPt& out) const override;
  void Convert2CMYK(std::span<const std::uint8_t> pixels, std::uint8_t* out) const override;
  void Convert2CMYK(const ColorPt& in, ColorPt& out) const override;
};

// Moves what cyan, magenta and yellow share to black.
void SeparateRGB(const ColorPt& rgb, ColorPt& cmyk);

}  // namespace flx::PDF::Color
