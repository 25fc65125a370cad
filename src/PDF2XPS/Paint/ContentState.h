#pragma once
#include <algorithm>
#include <cmath>

#include "Common/Numbers.h"
#include "PDF/Content/State/GState.h"
#include "PDF/Font/GlyphOutline.h"
#include "PDF2XPS/Paint/ContentWriter.h"

// What the files that hold members of the ContentWriter share: ContentWriter.cpp has the elements of a level,
// with images, shadings and forms, ContentLayers.cpp the clips, groups and masks around them,
// ContentShapes.cpp paths and their colours, and ContentText.cpp text.
namespace flx::pdf2xps {

inline constexpr RGB s_black = {};

inline bool HasArea(const PDF::Rect& box) { return box.x1 < box.x2 && box.y1 < box.y2; }

inline double GetDeterminant(const Common::Matrix2D& m) { return m.m_a * m.m_d - m.m_b * m.m_c; }

// Whether the colour goes onto the colorant that no device has.
inline bool IsUnseen(const PDF::ColorSpace& space) {
  const auto type = space.GetType();
  return (type == PDF::ColorSpace::e_separation || type == PDF::ColorSpace::e_device_n) && space.IsNone();
}

inline bool IsPatternSpace(const PDF::ColorSpace& space) {
  return space.GetType() == PDF::ColorSpace::e_pattern;
}

inline RGB ToRGB(const PDF::ColorSpace& space, PDF::ColorPt color) {
  // The nearest colour of a palette, as the renderer has it.
  if (space.GetType() == PDF::ColorSpace::e_indexed)
    color[0] = std::floor(Common::Clip(color[0] + 0.5, 0, std::clamp(space.GetHighVal(), 0, 255)));
  PDF::ColorPt rgb;
  space.Convert2RGB(color, rgb);
  return {Common::ToRoundedByte(rgb[0]), Common::ToRoundedByte(rgb[1]), Common::ToRoundedByte(rgb[2])};
}

// Whether lines are as wide in all directions.
inline bool KeepsShapes(const Common::Matrix2D& m) {
  const double tolerance = 1e-5 * (std::fabs(m.m_a) + std::fabs(m.m_b));
  return (std::fabs(m.m_a - m.m_d) <= tolerance && std::fabs(m.m_b + m.m_c) <= tolerance) ||
         (std::fabs(m.m_a + m.m_d) <= tolerance && std::fabs(m.m_b - m.m_c) <= tolerance);
}

// Text that clips what follows its text object. In the space of the layer.
struct ContentWriter::TextClip {
  PDF::GlyphOutline outline;
};

struct ContentWriter::RecentClip {
  LayerPtr parent, result;
  std::vector<std::uint8_t> types;
  std::vector<double> points;
  Common::Matrix2D matrix;
  bool is_non_zero = false;
};

struct ContentWriter::Mask {
  const SDF::Obj* object;
  Common::Matrix2D matrix;
  PDF::Rect box;
  // Null when the mask hides everything.
  std::shared_ptr<const xps::Brush> brush;
};

}  // namespace flx::pdf2xps
