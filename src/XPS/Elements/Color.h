#pragma once
#include <string>
#include <string_view>

#include "PDF/Base/ColorPt.h"

namespace flx::Filters {
class FilterWriter;
}

namespace flx::xps {
class Package;
class PackageWriterContext;

// A colour of a brush or gradient stop. A new one is opaque white.
class Color {
public:
  enum Kind : int { e_srgb = 0, e_scrgb = 1, e_icc = 2 };

  Color() = default;
  // The part is the one that holds the text: a colour profile is named relative to it.
  Color(std::string_view text, std::string_view part_name) { parse(text, part_name); }
  static Color ColorFromRGB(double alpha, double red, double green, double blue);

  // An unknown text gives white, and the answer is false.
  bool parse(std::string_view text, std::string_view part_name);
  // As a quoted value. The factor multiplies the alpha.
  void WriteColor(PackageWriterContext& context, Filters::FilterWriter& output, double opacity = 1) const;
  // But for rounding errors.
  bool IsEqual(const Color& other) const;
  // The package holds the colour's profile; sRGB and scRGB do without.
  Color ConvertToRGB(Package* package) const;

  // From 0 to 1.
  PDF::ColorPt m_components{1, 1, 1};
  double m_alpha = 1;
  int m_component_count = 3;
  Kind m_kind = e_srgb;
  std::string m_profile;  // The part's name; only for `e_icc`.

private:
  bool ParseHex(std::string_view digits);
  void ParseContextColor(std::string_view text, std::string_view part_name);
};

}  // namespace flx::xps
