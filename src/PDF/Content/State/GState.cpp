/*
 * Holds the parts of the graphics state that need no storage: setters that pass a pattern and its
 * colour on in turn, the translation between blend modes and names, and the component count. Both
 * translations share one table.
 */
#include "PDF/Content/State/GState.h"

#include <algorithm>
#include <array>

namespace flx::PDF {

namespace {
// Indexed by mode, so the order must follow the enumeration: e_bl_multiply is 2, and so is the
// index of "Multiply". An entry left out at the end would be a null pointer.
constexpr std::array<const char*, GState::e_bl_color + 1> s_blend_mode_names = {
    "Compatible", "Normal",     "Multiply",  "Screen",     "Difference", "Darken",
    "Lighten",    "ColorDodge", "ColorBurn", "Exclusion",  "HardLight",  "Overlay",
    "SoftLight",  "Luminosity", "Hue",       "Saturation", "Color"};
}

void GState::GetDashes(std::vector<double>& dashes) const {
  const std::span<const double> own = GetDashes();
  dashes.assign(own.begin(), own.end());
}

void GState::SetStrokeColor(const PatternColor& pattern, const ColorPt& color) {
  SetPattern(e_stroke, pattern);
  SetColor(e_stroke, color);
}

void GState::SetFillColor(const PatternColor& pattern, const ColorPt& color) {
  SetPattern(e_fill, pattern);
  SetColor(e_fill, color);
}

std::optional<GState::BlendMode> BlendModeFromName(std::string_view name) {
  const auto found = std::find(s_blend_mode_names.begin(), s_blend_mode_names.end(), name);
  if (found == s_blend_mode_names.end()) return std::nullopt;
  // The position is the mode: "Screen" is found at 3, which is e_bl_screen. Case matters.
  return static_cast<GState::BlendMode>(found - s_blend_mode_names.begin());
}

const char* GetBlendModeName(GState::BlendMode mode) {
  return s_blend_mode_names[mode >= 0 && mode <= GState::e_bl_color ? mode : GState::e_bl_normal];
}

int CountColorComponents(const ColorSpace& space) {
  if (!space) return 0;
  // A count of zero leads on to the base: a pattern space over DeviceRGB gives 3, one without a
  // base 0.
  if (const int count = space.GetComponentNum()) return count;
  const ColorSpace base = space.GetBaseColorSpace();
  return base ? base.GetComponentNum() : 0;
}

}  // namespace flx::PDF
