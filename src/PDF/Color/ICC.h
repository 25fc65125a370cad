#pragma once
#include <optional>
#include <span>

#include "PDF/Color/ProfiledSpace.h"

namespace flx::SDF {
class DocImpl;
}

namespace flx::PDF::Color {

struct ProfileHeader {
  int major_version;
  int component_num;
  bool is_lab = false;
};
// None unless colours of a document may be given in the profile's colour space.
std::optional<ProfileHeader> ReadProfileHeader(std::span<const std::uint8_t> profile);

// A colour space with an embedded ICC profile. Without colour management, or when the profile is unusable,
// the alternate colour space stands in for it.
class ICC final : public ProfiledSpace {
public:
  // An array, or the stream of the profile itself.
  explicit ICC(SDF::Obj* obj);
  ~ICC() override;
  using ColorSpaceImpl::Convert2Gray;
  ColorSpace::Type GetType() const override { return ColorSpace::e_icc; }
  int GetComponentNum() const override { return m_component_num; }
  void InitColor(ColorPt& color) const override;
  void InitComponentRanges(std::vector<double>& low, std::vector<double>& range) const override;
  void Convert2Gray(const ColorPt& in, ColorPt& out) const override;
  void Convert2RGB(std::span<const std::uint8_t> pixels, std::uint8_t* out) const override;
  void Convert2RGB(const ColorPt& in, ColorPt& out) const override;
  void Convert2CMYK(std::span<const std::uint8_t> pixels, std::uint8_t* out) const override;
  void Convert2CMYK(const ColorPt& in, ColorPt& out) const override;
  ColorSpace GetAlternateColorSpace() const override { return m_alternate; }

protected:
  const CMS::ColorProfile* LoadProfile(CMS::CMSBase& engine) const override;

private:
  SDF::Obj& GetProfileStream() const;
  bool HasLabProfile() const;
  ColorSpace ReadAlternate() const;
  std::unique_ptr<CMS::ColorProfile> OpenProfile(CMS::CMSBase& engine) const;
  void CheckForPDFA(SDF::DocImpl& doc) const;
  bool Transform(Target target, const ColorPt& in, ColorPt& out) const;
  // The colour with the component count of the alternate.
  ColorPt GetAlternateColor(const ColorPt& in) const;

  int m_component_num;
  // The profile's colours are L*, a* and b*, not red, green and blue.
  bool m_is_lab;
  ColorSpace m_alternate;
  // The alternate has as many components.
  bool m_alternate_fits;
  // Of the first four components; the rest go from 0 to 1.
  double m_low[4] = {0, 0, 0, 0}, m_high[4] = {1, 1, 1, 1};
  mutable std::unique_ptr<CMS::ColorProfile> mp_profile;
};

}  // namespace flx::PDF::Color
