#pragma once
#include "PDF/Color/ColorSpaceImpl.h"

namespace flx::PDF::Color {

// Has no colours of its own. The base is that of the colours for uncoloured patterns, if any.
class Pattern final : public ColorSpaceImpl {
public:
  explicit Pattern(SDF::Obj* obj);
  using ColorSpaceImpl::Convert2Gray;
  ColorSpace::Type GetType() const override { return ColorSpace::e_pattern; }
  int GetComponentNum() const override { return 0; }
  void InitColor(ColorPt&) const override {}
  void Convert2Gray(const ColorPt&, ColorPt&) const override {}
  void Convert2RGB(std::span<const std::uint8_t>, std::uint8_t*) const override {}
  void Convert2RGB(const ColorPt&, ColorPt&) const override {}
  void Convert2CMYK(std::span<const std::uint8_t>, std::uint8_t*) const override {}
  void Convert2CMYK(const ColorPt&, ColorPt&) const override {}
  ColorSpace GetBaseColorSpace() const override;
  void SetBaseColorSpace(const ColorSpace& base) override;

private:
  // Guarded by the resource mutex. No conversion uses it.
  ColorSpace m_base;
};

}  // namespace flx::PDF::Color
