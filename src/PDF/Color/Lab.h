/*
 * Declares the Lab colour space: three components, with a white point and a range for a and b
 * taken from its dictionary. The base class picks and keeps the transforms, and asks LoadProfile
 * for the source profile when it builds one.
 */
#pragma once
#include "PDF/Color/CalSpaces.h"
#include "PDF/Color/ProfiledSpace.h"

namespace flx::PDF::Color {

class Lab final : public ProfiledSpace {
public:
  explicit Lab(SDF::Obj* obj);
  // Defined in the source file, where ColorProfile is a complete type that mp_profile can delete.
  ~Lab() override;
  using ColorSpaceImpl::Convert2Gray;
  ColorSpace::Type GetType() const override { return ColorSpace::e_lab; }
  int GetComponentNum() const override { return 3; }
  void InitColor(ColorPt& color) const override;
  void InitComponentRanges(std::vector<double>& low, std::vector<double>& range) const override;
  void Convert2Gray(const ColorPt& in, ColorPt& out) const override;
  void Convert2RGB(std::span<const std::uint8_t> pixels, std::uint8_t* out) const override;
  void Convert2RGB(const ColorPt& in, ColorPt& out) const override;
  void Convert2CMYK(std::span<const std::uint8_t> pixels, std::uint8_t* out) const override;
  void Convert2CMYK(const ColorPt& in, ColorPt& out) const override;

protected:
  void DecodePixel(const std::uint8_t* pixel, ColorPt& color) const override;
  const CMS::ColorProfile* LoadProfile(CMS::CMSBase& engine) const override;

private:
  // False when there is no transform.
  bool Transform(Target target, const ColorPt& in, ColorPt& out) const;

  WhitePoint m_white;
  // Of a and b: the lowest and the highest value.
  double m_range[4] = {-100, 100, -100, 100};
  // Made on first use by LoadProfile, which is const, hence mutable. It stays null while no
  // transform has been asked for.
  mutable std::unique_ptr<CMS::ColorProfile> mp_profile;
};

}  // namespace flx::PDF::Color
