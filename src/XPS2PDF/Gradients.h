#pragma once
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "Common/Geometry/Matrix2D.h"
#include "PDF/Content/State/PatternColor.h"

namespace flx::xps {
class GradientBrush;
class LinearGradientBrush;
class Package;
class RadialGradientBrush;
}  // namespace flx::xps

namespace flx::XPSImport {
class ColorConversion;

// The colours of a gradient from 0 to 1, in sRGB.
struct GradientStops {
  struct Stop {
    double offset, red, green, blue, alpha;
  };
  bool IsTransparent() const;
  // The alpha of all stops; none when they differ.
  std::optional<double> GetCommonAlpha() const;

  std::vector<Stop> stops;
};
GradientStops ReadGradientStops(const xps::GradientBrush& brush, xps::Package& package);

// Makes shading patterns. Equal ones are made once.
class Gradients {
public:
  Gradients(SDF::SDFDoc& doc, ColorConversion& colors) : m_doc(doc), m_colors(colors) {}

  // What is painted with the stops: their colours, or their alpha as gray for a mask.
  enum Channel { e_color, e_alpha };
  // The pattern covers the box, which lies in the space that the brush paints in; the matrix maps from there
  // to the base of the content. None when the gradient has no extent: it then shows its last colour alone.
  std::optional<PDF::PatternColor> Create(const xps::GradientBrush& brush, const GradientStops& stops,
                                          Channel channel, const PDF::Rect& box,
                                          const Common::Matrix2D& to_base);

private:
  struct Request;

  SDF::Obj* CreateLinear(const xps::LinearGradientBrush& brush, const Request& request);
  SDF::Obj* CreateLinearTiles(const xps::LinearGradientBrush& brush, const Request& request);
  SDF::Obj* CreateRadial(const xps::RadialGradientBrush& brush, const Request& request);
  SDF::Obj* CreateCalculated(const xps::RadialGradientBrush& brush, const Request& request);
  // One period after the other, the first of this number.
  SDF::Obj* CreatePeriods(const Request& request, int first, int count);
  SDF::Obj* CreateStopsFunction(const Request& request);
  std::unique_ptr<SDF::Obj> CreateShading(const Request& request, int type);
  SDF::Obj* CreateShadingPattern(SDF::Obj* shading, const Common::Matrix2D& matrix);
  // The object that was made for the same text, or else the new one.
  SDF::Obj* Share(std::unique_ptr<SDF::Obj> dict);

  SDF::SDFDoc& m_doc;
  ColorConversion& m_colors;
  std::map<std::string, SDF::Obj*> m_shared;
};

}  // namespace flx::XPSImport
