#include "PDF/Content/Build/ElementBuilderImpl.h"

#include "Common/Exception.h"

namespace flx::PDF {

// A path may be under way while other elements come and go, so each segment claims the element anew.
inline void ElementBuilderImpl::AddSegment(PathSegmentType type, std::initializer_list<double> coordinates) {
  m_element_type = e_path;
  if (m_path_types.size() >= s_max_segments) [[unlikely]]
    return;
  m_path_types.push_back(type);
  for (const double coordinate : coordinates) m_path_points.push_back(coordinate);
}

// A path that starts without a move goes on from the one before. The very first starts at the given point.
inline void ElementBuilderImpl::EnsureMoveTo(double x, double y) {
  if (!m_path_types.empty()) [[likely]]
    return;
  const Common::Point start = m_current_point.value_or(Common::Point{x, y});
  MoveTo(start.x, start.y);
}

void ElementBuilderImpl::MoveTo(double x, double y) {
  AddSegment(e_moveto, {x, y});
  m_current_point = m_subpath_start = {x, y};
}

void ElementBuilderImpl::LineTo(double x, double y) {
  EnsureMoveTo(x, y);
  AddSegment(e_lineto, {x, y});
  m_current_point = {x, y};
}

void ElementBuilderImpl::CurveTo(double x1, double y1, double x2, double y2, double x3, double y3) {
  EnsureMoveTo(x1, y1);
  AddSegment(e_cubicto, {x1, y1, x2, y2, x3, y3});
  m_current_point = {x3, y3};
}

void ElementBuilderImpl::CurveToV(double x2, double y2, double x3, double y3) {
  const Common::Point start = m_current_point.value_or(Common::Point{x2, y2});
  CurveTo(start.x, start.y, x2, y2, x3, y3);
}

void ElementBuilderImpl::Rect(double x, double y, double width, double height) {
  AddSegment(e_rect, {x, y, width, height});
  m_current_point = m_subpath_start = {x, y};
}

void ElementBuilderImpl::ClosePath() {
  if (m_current_point) m_current_point = m_subpath_start;
  if (!m_path_types.empty() && m_path_types.back() != e_closepath) m_path_types.push_back(e_closepath);
}

void ElementBuilderImpl::ClipPath(bool winding) {
  m_path_flags.clip = true;
  m_path_flags.winding_clip = winding;
}

void ElementBuilderImpl::FillPath(bool winding, bool stroke) {
  m_path_flags.winding_fill = winding;
  PaintPath(stroke, true);
}

void ElementBuilderImpl::EndPath() {
  const bool is_whole = m_path_types.size() < s_max_segments;
  if (is_whole) return SetReady(e_path);
  ClearPath();
  FLX_CHECK(is_whole, "The path has too many segments");
}

void ElementBuilderImpl::ClearPath() {
  m_path_types.clear();
  m_path_points.clear();
  m_path_flags.clip = false;
}

void ElementBuilderImpl::PaintPath(bool stroke, bool fill) {
  m_path_flags.stroke = stroke;
  m_path_flags.fill = fill;
  EndPath();
}

// These two go through a new vector, since callers may pass a part of the path itself.
void ElementBuilderImpl::SetPathPoints(std::span<const double> points) {
  m_path_points = std::vector(points.begin(), points.end());
}

void ElementBuilderImpl::SetPathTypes(std::span<const std::uint8_t> types) {
  m_path_types = std::vector(types.begin(), types.end());
}

}  // namespace flx::PDF
