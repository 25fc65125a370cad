/*
 * Puts colours, colour spaces and patterns into the current graphics state, with the content's
 * default colour spaces in place of the device ones. The device operators take their space
 * straight from m_default_spaces, while other spaces and those of shadings go through
 * ResolveColorSpace. When defaults are installed or inherited, ApplyDefaultColorSpaces also
 * changes the colours that the state already has, for stroke and fill alike.
 */
#include <algorithm>

#include "PDF/Content/Build/ElementBuilderImpl.h"

namespace flx::PDF {

namespace {

// No colour space has more.
constexpr std::size_t s_max_components = 32;

// Thus 1.5 becomes 1 and -0.2 becomes 0.
double ClampComponent(double value) { return std::clamp(value, 0.0, 1.0); }

}  // namespace

void ElementBuilderImpl::InstallDefaultColorSpace(ColorSpace::Type device_type, const ColorSpace& space) {
  if (m_default_spaces.Install(device_type, space)) ApplyDefaultColorSpaces();
}

void ElementBuilderImpl::InheritDefaultColorSpaces(const ElementBuilderImpl& parent) {
  // A parent without defaults leaves those of this builder as they are.
  if (!parent.m_default_spaces.IsInUse()) return;
  m_default_spaces = parent.m_default_spaces;
  ApplyDefaultColorSpaces();
}

void ElementBuilderImpl::ApplyDefaultColorSpaces() {
  GStateImpl& state = GetState();
  for (const GState::Side side : {GState::e_stroke, GState::e_fill}) {
    const ColorSpace resolved = ResolveColorSpace(state.GetColorSpace(side));
    // Comparing the objects behind the handles skips a side whose space stays the same. The old
    // components are kept, and passed as a copy because the state that holds them is being
    // changed.
    if (resolved.Get() != state.GetColorSpace(side).Get())
      state.SetColor(side, resolved, ColorPt(state.GetColor(side)));
  }
}

Shading ElementBuilderImpl::ResolveShading(const Shading& shading) const {
  if (!shading || !m_default_spaces.IsInUse()) return shading;
  const ColorSpace space = shading.GetColorSpace();
  const ColorSpace resolved = ResolveColorSpace(space);
  // A new shading is made only if its space really changes.
  return resolved.Get() == space.Get() ? shading : shading.WithColorSpace(resolved);
}

void ElementBuilderImpl::SetDeviceColor(GState::Side side, ColorSpace::Type type, const ColorPt& color) {
  GetState().SetColor(side, m_default_spaces.Get(type), color);
}

void ElementBuilderImpl::SetColorGray(GState::Side side, double gray) {
  SetDeviceColor(side, ColorSpace::e_device_gray, ColorPt(ClampComponent(gray)));
}

void ElementBuilderImpl::SetColorRGB(GState::Side side, double r, double g, double b) {
  SetDeviceColor(side, ColorSpace::e_device_rgb,
                 ColorPt(ClampComponent(r), ClampComponent(g), ClampComponent(b)));
}

void ElementBuilderImpl::SetColorCMYK(GState::Side side, double c, double m, double y, double k) {
  SetDeviceColor(side, ColorSpace::e_device_cmyk,
                 ColorPt(ClampComponent(c), ClampComponent(m), ClampComponent(y), ClampComponent(k)));
}

void ElementBuilderImpl::SetColorSpace(GState::Side side, const ColorSpace& space) {
  if (m_default_spaces.IsInUse()) {
    GetState().SetColorSpace(side, ResolveColorSpace(space));
  } else {
    GetState().SetColorSpace(side, space);
  }
}

void ElementBuilderImpl::SetColor(GState::Side side, std::span<const double> components) {
  // The operands nearest the operator count: of 33 components the first is dropped.
  components = components.last(std::min(components.size(), s_max_components));
  ColorPt small;
  // Up to four components go into a local colour, and more into the member, whose memory is used
  // again.
  ColorPt& color = components.size() <= 4 ? small : m_large_color;
  color.SetColorantNum(static_cast<int>(components.size()));
  std::copy(components.begin(), components.end(), color.Data());
  GetState().SetColor(side, color);
}

void ElementBuilderImpl::SetColorN(GState::Side side, SDF::Obj* pattern, std::span<const double> components,
                                   int level) {
  PatternColor color(pattern, level);
  // The shading is exchanged before the state takes the pattern, so the state gets it with the
  // defaults already in place.
  if (m_default_spaces.IsInUse() && color.GetType() == PatternColor::e_shading)
    color.SetShading(ResolveShading(color.GetShading()));
  GetState().SetPattern(side, color);
  SetColor(side, components);
}

}  // namespace flx::PDF
