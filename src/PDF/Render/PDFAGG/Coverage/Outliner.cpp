/*
 * Turns fills and strokes of paths into contours for a rasterizer. Both kinds first have their
 * curves replaced by lines in m_lines, still in the path's space. A fill maps these to the device
 * itself, while a stroke sends them through the stroker, with the dasher in front if there is a
 * usable pattern. The target must have been reset before, since its clip box decides how curves
 * are cut.
 */
#include "PDF/Render/PDFAGG/Coverage/Outliner.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "Common/Geometry/PointMath.h"
#include "Common/Numbers.h"
#include "PDF/Render/PDFAGG/Coverage/Rasterizer.h"

namespace flx::PDF {
namespace {
using Common::Point;

constexpr double s_max_dashes = 1e6;
// Several to a pixel, they look like a lighter line anyway.
constexpr double s_max_blurred_dashes = 1e4;
// A wide dash takes as long as several narrow ones, up to about the size of a page.
constexpr double s_narrow_radius = 4, s_max_dash_weight = 500;
// Nobody misses the tip of a longer miter whose corner lies outside the view.
constexpr double s_max_miter_reach = 64;

// The box grows by as much as the stroke can reach from its path, so that a curve just outside the
// view isn't simplified while its stroke shows. A pen of width 4 at scale 1 with a miter limit of
// 10 reaches 2 * 10 + 1 = 21 pixels. The lower limit of sqrt2 is the reach of a square cap's
// corner.
CurveView ViewOfStroke(const Pen& pen, const Common::Matrix2D& to_device, const Rect& clip_box) {
  const double radius = std::fabs(pen.width) / 2 * (pen.is_device_width ? 1 : LargestStretch(to_device));
  const double miter = pen.join == LineJoin::e_miter ? pen.miter_limit : 0;
  const double reach = radius * Common::Clip(miter, std::numbers::sqrt2, s_max_miter_reach) + 1;
  return {to_device,
          {clip_box.x1 - reach, clip_box.y1 - reach, clip_box.x2 + reach, clip_box.y2 + reach},
          radius};
}

// An array of zeros passes here, and AddDashed then draws nothing.
bool IsDashed(const StrokeStyle& style) {
  const auto is_length = [](double length) { return length >= 0 && std::isfinite(length); };
  return !style.dashes.empty() && std::all_of(style.dashes.begin(), style.dashes.end(), is_length);
}

// The period and the radius are in pixels.
bool CanAffordDashes(double count, double period, double radius, const StrokeStyle& style) {
  // A radius of 40 pixels gives a weight of 10, which leaves room for 100000 dashes with a period
  // of a pixel or more.
  const double weight = Common::Clip(radius / s_narrow_radius, 1, s_max_dash_weight);
  return period >= style.min_dash_period &&
         count * weight <= (period < 1 ? s_max_blurred_dashes : s_max_dashes);
}

}  // namespace

void Outliner::AddFill(PathView path, const Common::Matrix2D& to_device, Rasterizer& target) {
  m_lines.Assign(path, {to_device, target.clip_box()});
  // No line back to the start is needed, as the rasterizer closes contours.
  m_lines.ForEach([&](std::span<const Point> points, bool) {
    const Point start = to_device * points[0];
    target.MoveTo(start.x, start.y);
    for (Point point : points.subspan(1)) {
      point = to_device * point;
      target.LineTo(point.x, point.y);
    }
  });
}

void Outliner::AddStroke(PathView path, const Common::Matrix2D& to_device, const StrokeStyle& style,
                         Rasterizer& target) {
  const CurveView view = ViewOfStroke(style.pen, to_device, target.clip_box());
  // Written so that NaN is turned away too. A pen in device pixels can have a radius even where
  // the matrix shrinks all to nothing, and AddDashed divides by that stretch.
  if (!(view.pen_radius > 0 && LargestStretch(to_device) > 0)) return;
  m_lines.Assign(path, view);
  if (IsDashed(style)) {
    AddDashed(style, view, target);
  } else {
    AddSolid(style.pen, view, target);
  }
}

void Outliner::AddSolid(const Pen& pen, const CurveView& view, Rasterizer& target) {
  m_stroker.Reset(pen, view.to_device, m_lines.point_count(), target);
  m_lines.ForEach([this](std::span<const Point> points, bool closed) { m_stroker.Add(points, closed); });
}

void Outliner::AddDashed(const StrokeStyle& style, const CurveView& view, Rasterizer& target) {
  // The pen's width in the path's space, where dashes are measured: 3 pixels at a scale of 2 are
  // 1.5 units.
  const double scale = LargestStretch(view.to_device), width = 2 * view.pen_radius / scale;
  m_dasher.Reset(style.dashes, style.dash_phase, style.dash_scale, width * style.dot_share, view);
  if (m_dasher.period() == 0) return;

  const double count = m_dasher.CountDashes(m_lines);
  const bool has_gaps = m_dasher.GetInkShare(0) < 1;
  if (!has_gaps || !CanAffordDashes(count, m_dasher.period() * scale, view.pen_radius, style)) {
    // Caps other than butt lengthen the dashes by about the pen's width, so they count as ink. The
    // density belongs to the target's whole shape and lasts until its next Reset.
    target.SetDensity(m_dasher.GetInkShare(style.pen.cap == LineCap::e_butt ? 0 : width));
    return AddSolid(style.pen, view, target);
  }
  // Two more points for the ends of each dash. The count fits the cast, because CanAffordDashes
  // has limited it to a million.
  m_stroker.Reset(style.pen, view.to_device, m_lines.point_count() + 2 * static_cast<std::size_t>(count),
                  target);
  m_lines.ForEach(
      [this](std::span<const Point> points, bool closed) { m_dasher.Add(points, closed, m_stroker); });
}

}  // namespace flx::PDF
