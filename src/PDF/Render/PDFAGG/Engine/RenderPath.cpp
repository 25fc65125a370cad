/*
 * Turns path outlines into coverage and paints them or cuts them out of the clip. DrawPath leads
 * through PaintPath, which either fills and then strokes or uses a knockout, and on to PaintShape,
 * which picks a solid colour or a pattern. The hinter may first snap an outline to the pixel grid
 * and then hands it back in device space. m_ras and m_stroke_ras are scratch shared by these
 * methods, so one shape must be painted or taken into the clip before the next is rasterized.
 * While flattening, shapes are also measured against the clip. Annotation borders and rectangles
 * run as short jobs of their own.
 */
#include <algorithm>
#include <cmath>
#include <numbers>

#include "Common/Geometry/PointMath.h"
#include "Common/Numbers.h"
#include "PDF/Content/Element.h"
#include "PDF/Content/PathWalker.h"
#include "PDF/Render/PDFAGG/Coverage/BoxCoverage.h"
#include "PDF/Render/PDFAGG/Coverage/ClipRegion.h"
#include "PDF/Render/PDFAGG/Engine/RenderPage.h"
#include "PDF/Render/PDFAGG/Engine/RenderScopes.h"
#include "PDF/Render/PDFAGG/Engine/RenderState.h"
#include "PDF/Render/PDFAGG/Pixels/FlattenTracker.h"

namespace flx::PDF {
namespace {
using Common::Matrix2D;

// In pixels.
constexpr double s_hairline_width = 0.35, s_grid_fit_hairline_width = 1.4;
// Wider strokes keep their exact place and width.
constexpr double s_max_grid_fit_width = 10;

FillRule RuleOf(bool is_winding) { return is_winding ? FillRule::e_non_zero : FillRule::e_even_odd; }

// Whether the fill would show through the stroke.
bool NeedsKnockoutGroup(const GState& gs) {
  // An opaque stroke in normal mode simply covers the fill, so painting one after the other will
  // do. With stroke opacity 0.5 the fill would shine through, unless its own opacity is 0.
  const GState::BlendMode mode = gs.GetBlendMode();
  return (mode != GState::e_bl_compatible && mode != GState::e_bl_normal) || gs.GetSoftMask() ||
         (gs.GetFillOpacity() != 0 && gs.GetStrokeOpacity() != 1);
}

StrokeStyle StrokeStyleOf(const GState& gs) {
  // A negative line width counts as its absolute value. The casts need LineCap and LineJoin to
  // keep the same numbering as the state's values.
  return {.pen = {.width = std::fabs(gs.GetLineWidth()),
                  .cap = static_cast<LineCap>(gs.GetLineCap()),
                  .join = static_cast<LineJoin>(gs.GetLineJoin()),
                  .miter_limit = gs.GetMiterLimit()},
          .dashes = gs.GetDashes(),
          .dash_phase = gs.GetPhase()};
}

// Whether lines come out wider in one direction than in another.
bool IsSkewed(const Matrix2D& m) {
  // Signs are dropped, so mirroring doesn't count, and a difference of up to 1% passes: 2 and
  // -2.01 differ by 0.01, which is below 0.02.
  const auto differ = [](double a, double b) {
    return std::fabs(std::fabs(a) - std::fabs(b)) > 0.01 * std::fabs(a);
  };
  return differ(m.m_a, m.m_d) || differ(m.m_c, m.m_b);
}

std::optional<IntBox> AsWholePixels(const Rect& box) {
  // Comparing with the touched pixels finds fractional edges: a box from 10 to 20 comes back
  // unchanged, while one from 10.5 touches pixel 10 and is refused.
  const IntBox pixels = TouchedPixels(box);
  if (pixels.x1 != box.x1 || pixels.y1 != box.y1 || pixels.x2 != box.x2 || pixels.y2 != box.y2)
    return std::nullopt;
  return pixels;
}

// By the size of the runs that each part takes.
double GetShareOutside(ICoverage& shape, ICoverage& area) {
  // An estimate, not an exact area: if the runs outside take 400 bytes and those of the whole
  // shape 1600, the share is 0.25. When nothing lies outside, the division is skipped, which also
  // covers an empty shape.
  Combination outside(sbool_a_minus_b, shape, area);
  const auto outside_size = static_cast<double>(ClipRegion(outside).byte_size());
  return outside_size > 0 ? outside_size / static_cast<double>(ClipRegion(shape).byte_size()) : 0;
}

// The edge that lies at the bottom on the device.
std::array<double, 4> FindUnderline(const Rect& r, const Matrix2D& device) {
  // The angle tells where the page's x axis points on the device. With m_a = 0 and m_b = 1 it is
  // 90, so x grows along the device's y axis and the edge at x2 is taken.
  const int angle =
      Common::SaturatedInteger<int>(std::atan2(device.m_b, device.m_a) * 180 / std::numbers::pi);
  if (std::abs(angle) < 45) return {r.x1, r.y1, r.x2, r.y1};
  if (angle > 45 && angle < 135) return {r.x2, r.y2, r.x2, r.y1};
  if (angle < -45 && angle > -135) return {r.x1, r.y1, r.x1, r.y2};
  return {r.x2, r.y2, r.x1, r.y2};
}

}  // namespace

void RenderPage::DrawPath(const Matrix2D& device, Element& element, bool suppress_paint) {
  const bool fills = element.IsFilled(), strokes = element.IsStroked(), clips = element.IsClippingPath();
  // A fill and a stroke of the same path would be snapped apart.
  const PathPaint paint{.path = element.GetPath(),
                        .to_device = device * element.GetCTM(),
                        .fills = fills,
                        .strokes = strokes,
                        .rule = RuleOf(element.IsWindingFill()),
                        .clips = clips,
                        .hints = m_options.hinting && !(strokes && (fills || clips))};
  // Painting comes before clipping, because a path's own clip holds only for what follows it.
  if (!suppress_paint) PaintPath(paint, *element.GetGState(), device);
  if (clips) ClipToPath(paint.path, paint.to_device, RuleOf(element.IsClipWindingFill()), m_options.hinting);
}

// Edges are snapped where earlier ones went. So that tiles and scrolled bands join, the hinter also learns
// of the paths that lie beside them.
void RenderPage::HintUnseenPath(const Element& path, const Rect& device_box, const Matrix2D& device) {
  // A path that is both filled and stroked is left out, since DrawPath paints it without hints.
  // Visibility matters for the fill alone: a hidden clipping path still clips, so it is still
  // learned.
  const bool fills = path.IsFilled() && !path.IsStroked() && path.IsOCVisible();
  if (!m_options.hinting || !(fills || path.IsClippingPath())) return;
  if (path.IsClippingPath()) {
    mp_hinter->HintClip(path.GetPath(), device * path.GetCTM(), RuleOf(path.IsClipWindingFill()));
  } else if (mp_hinter->MeetsClip(device_box)) {
    mp_hinter->HintFill(path.GetPath(), device * path.GetCTM(), RuleOf(path.IsWindingFill()));
  }
}

void RenderPage::PaintPath(const PathPaint& paint, const GState& gs, const Matrix2D& device) {
  // This has to come first, as it overwrites both rasterizers that the painting below fills for
  // itself.
  if (IsFlattenCandidate()) CheckClipCoverage(paint, gs);
  if (paint.fills && paint.strokes && NeedsKnockoutGroup(gs)) return PaintWithKnockout(paint, gs, device);
  if (paint.fills) PaintFill(paint, gs, device);
  if (paint.strokes) {
    m_ras.Reset(m_clip_stack.box());
    RasterizeStroke(paint, gs, m_ras);
    PaintShape(m_ras, gs, GState::e_stroke, device);
  }
}

void RenderPage::PaintFill(const PathPaint& paint, const GState& gs, const Matrix2D& device) {
  // A path that also clips is hinted as a clip here, just as ClipToPath does afterwards, so that
  // the paint and the clip are snapped in the same way.
  const bool is_hinted =
      paint.hints && (paint.clips ? mp_hinter->HintClip(paint.path, paint.to_device, paint.rule)
                                  : mp_hinter->HintFill(paint.path, paint.to_device, paint.rule));
  if (std::optional<Rect> rect = is_hinted ? mp_hinter->GetRectangle() : std::nullopt) {
    rect->IntersectRect(*rect, m_clip_stack.box());
    // A snapped rectangle needs no rasterizer, provided that the clip box hasn't cut it at a
    // fraction of a pixel. If it has, the hinted outline is rasterized below like any other.
    if (const std::optional<IntBox> pixels = AsWholePixels(*rect)) {
      BoxCoverage shape(*pixels);
      return PaintShape(shape, gs, GState::e_fill, device);
    }
  }
  m_ras.Reset(m_clip_stack.box(), paint.rule);
  // The hinter's output is already in device space, hence the identity matrix.
  m_outliner.AddFill(is_hinted ? mp_hinter->GetOutput() : paint.path,
                     is_hinted ? Matrix2D() : paint.to_device, m_ras);
  PaintShape(m_ras, gs, GState::e_fill, device);
}

// The fill is painted only where the stroke isn't.
void RenderPage::PaintWithKnockout(const PathPaint& paint, const GState& gs, const Matrix2D& device) {
  m_ras.Reset(m_clip_stack.box(), paint.rule);
  m_outliner.AddFill(paint.path, paint.to_device, m_ras);
  m_stroke_ras.Reset(m_clip_stack.box());
  // Both shapes need the same gamma, or their partly covered edge pixels wouldn't match in the
  // subtraction.
  m_stroke_ras.SetGamma(m_ras.gamma());
  RasterizeStroke(paint, gs, m_stroke_ras);

  m_fill_less_stroke.Reset(sbool_a_minus_b, m_ras, m_stroke_ras);
  // The stroke's coverage is used twice, first to cut the fill and then for its own paint, so
  // m_stroke_ras must stay untouched in between.
  PaintShape(m_fill_less_stroke, gs, GState::e_fill, device);
  PaintShape(m_stroke_ras, gs, GState::e_stroke, device);
}

void RenderPage::RasterizeStroke(const PathPaint& paint, const GState& gs, Rasterizer& target) {
  StrokeStyle style = StrokeStyleOf(gs);
  const bool fits_grid = paint.hints && m_options.grid_fit;
  // Thin lines weigh less on a page that is drawn small.
  const double weight = std::sqrt(std::min(mp_shared->device_scale, 1.0));
  // At a device scale of 0.25 the weight is 0.5, so a thin line is at least half a pixel wide.
  // Glyph strokes are exempt from this minimum, but a width of zero gets the hairline below in any
  // case.
  double min_width = m_options.thin_stroke && !paint.is_glyph && gs.GetLineWidth() > 0 ? weight : 0;
  if (style.pen.width == 0) min_width = (fits_grid ? s_grid_fit_hairline_width : s_hairline_width) * weight;

  double width = style.pen.width * LargestStretch(paint.to_device);
  if (width < min_width) {
    // From here the pen's width is in pixels and must not be scaled by the matrix again.
    style.pen.width = width = min_width;
    style.pen.is_device_width = true;
  }
  // One snapped width can't serve a matrix that stretches lines unevenly, so such strokes go the
  // plain way.
  if (fits_grid && width <= s_max_grid_fit_width && !IsSkewed(paint.to_device) &&
      mp_hinter->HintStroke(paint.path, paint.to_device, width)) {
    style.pen.width = width;
    // The outline and the width are now in pixels, but the dash lengths are still in the path's
    // units and need the scale.
    style.dash_scale = LargestStretch(paint.to_device);
    return m_outliner.AddStroke(mp_hinter->GetOutput(), {}, style, target);
  }
  m_outliner.AddStroke(paint.path, paint.to_device, style, target);
}

void RenderPage::PaintShape(ICoverage& shape, const GState& gs, GState::Side side, const Matrix2D& device) {
  if (gs.GetColorSpace(side).GetType() != ColorSpace::e_pattern)
    return FillPath(shape, PrepareSolidPaint(gs, side));
  const PaintStateGuard guard(m_pixfmt);
  // A pattern brings its own colours, so just the opacity is set before FillWithPattern, which
  // relies on that.
  m_pixfmt.SetConstantAlpha(gs.GetAISFlag(),
                            side == GState::e_fill ? gs.GetFillOpacity() : gs.GetStrokeOpacity(), false);
  FillWithPattern(gs, side, device, shape);
}

const SpanColor& RenderPage::PrepareSolidPaint(const GState& gs, GState::Side side) {
  const bool is_fill = side == GState::e_fill;
  const double opacity = is_fill ? gs.GetFillOpacity() : gs.GetStrokeOpacity();
  const Overprint overprint{is_fill ? gs.GetFillOverprint() : gs.GetStrokeOverprint(), gs.GetOverprintMode()};
  m_pixfmt.SetConstantAlpha(gs.GetAISFlag(), opacity, true);
  return m_pixfmt.PrepareSolidColor(gs.GetColorSpace(side), gs.GetColor(side), opacity, &overprint);
}

void RenderPage::FillPath(ICoverage& shape, const SpanColor& color) {
  // Measuring needs a clip region, so a clip that is a mere box is not checked here.
  if (m_clip_stack.region() && IsFlattenCandidate()) {
    RegionReader region(*m_clip_stack.region());
    MarkIfClipped(shape, region);
  }
  m_painter.Fill(shape, color);
}

void RenderPage::ClipToPath(PathView path, const Matrix2D& to_device, FillRule rule, bool hints) {
  const bool is_hinted = hints && mp_hinter->HintClip(path, to_device, rule);
  if (const std::optional<Rect> rect = is_hinted ? mp_hinter->GetRectangle() : std::nullopt) {
    // A rectangle just narrows the clip box, which spares building and combining a region.
    m_clip_stack.IntersectClipBox(*rect);
    return;
  }
  // Goes round once more with the snapped outline in device space; with hints off it can't recurse
  // further.
  if (is_hinted) return ClipToPath(mp_hinter->GetOutput(), {}, rule, false);
  Rect box;
  if (m_clip_stack.flattening() && GetPathBBox(path, box)) box = TransformRectBBox(to_device, box);
  m_ras.Reset(m_clip_stack.box(), rule);
  m_outliner.AddFill(path, to_device, m_ras);
  m_clip_stack.IntersectClipPath(m_ras, box);
  m_painter.CountRows(m_clip_stack.pixel_box().Height());
}

bool RenderPage::IsFlattenCandidate() const {
  // Without a tracker, as in child engines, nothing is measured.
  return mp_flatten_tracker && mp_flatten_tracker->GetClass(m_z_id) == FlattenTracker::e_candidate;
}

// Measures the shape on the whole page, whatever of it the output shows.
void RenderPage::CheckClipCoverage(const PathPaint& paint, const GState& gs) {
  const auto check = [this] {
    const Rect& box = m_clip_stack.flatten_box();
    // When the bounds lie within the clip box nothing can be cut off, and the costly comparison is
    // saved.
    if (box.ContainsRect(ToRect(m_ras.Rewind()))) return;
    // m_stroke_ras is free to hold the clip box, because the stroke is rasterized into m_ras here
    // too.
    m_stroke_ras.Reset(box);
    m_stroke_ras.AddPolygon(Quad{{{box.x1, box.y1}, {box.x2, box.y1}, {box.x2, box.y2}, {box.x1, box.y2}}});
    MarkIfClipped(m_ras, m_stroke_ras);
  };
  if (paint.fills) {
    m_ras.Reset(m_z_page_box, paint.rule);
    m_outliner.AddFill(paint.path, paint.to_device, m_ras);
    check();
  }
  if (paint.strokes) {
    m_ras.Reset(m_z_page_box);
    RasterizeStroke(paint, gs, m_ras);
    check();
  }
}

void RenderPage::MarkIfClipped(ICoverage& shape, ICoverage& clip) {
  if (GetShareOutside(shape, clip) > m_options.flatten_clip_ratio)
    mp_flatten_tracker->MarkFlattenGroup(m_z_id, FlattenTracker::e_clipped);
}

void RenderPage::DrawRectBorder(const Rect& rect, const RenderRequest& request, const ColorPt& color,
                                const RectBorder& border) {
  // A border is as wide in pixels as in points, unless the page is drawn smaller.
  double width = border.width * std::min(MeanStretch(request.device_matrix), 1.0);
  // Tested before the minimum below, which would otherwise turn a border of no width into a
  // visible line. The negated form also rejects NaN.
  if (!(width >= 1e-10)) return;
  if (m_options.thin_stroke) width = std::max(width, 1.0);
  const DirectJob job(*this, request);
  if (!job) return;

  // Both forms take four numbers: the line two points, the frame a corner with width and height.
  static constexpr std::uint8_t line[] = {e_moveto, e_lineto}, frame[] = {e_rect};
  const std::array numbers = border.is_underline
                                 ? FindUnderline(rect, request.device_matrix)
                                 : std::array{rect.x1, rect.y1, rect.x2 - rect.x1, rect.y2 - rect.y1};
  mp_hinter->HintStroke(border.is_underline ? PathView{line, numbers} : PathView{frame, numbers},
                        request.device_matrix, width);
  // Square caps would lengthen each dash by the line width and eat into the gaps.
  const LineCap cap = border.dashes.empty() ? LineCap::e_square : LineCap::e_butt;
  const StrokeStyle style{.pen = {.width = width, .cap = cap, .miter_limit = 4},
                          .dashes = border.dashes,
                          .min_dash_period = 0.5,
                          .dot_share = 0.1};
  m_ras.Reset(m_clip_stack.box());
  m_outliner.AddStroke(mp_hinter->GetOutput(), {}, style, m_ras);
  FillDecoration(color, BlendCode::e_normal);
}

void RenderPage::FillRect(const Rect& rect, const RenderRequest& request, const ColorPt& color) {
  const DirectJob job(*this, request);
  if (!job) return;
  Quad quad = {{{rect.x1, rect.y1}, {rect.x2, rect.y1}, {rect.x2, rect.y2}, {rect.x1, rect.y2}}};
  // The corners are mapped one by one, so on a rotated page the shape turns along instead of
  // growing to its bounding box.
  Common::TransformQuad(quad, request.device_matrix);
  m_ras.Reset(m_clip_stack.box());
  m_ras.AddPolygon(quad);
  FillDecoration(color, BlendCode::e_multiply);
}

void RenderPage::FillDecoration(const ColorPt& color, BlendCode blend_mode) {
  // The callers leave the shape in m_ras. There is no graphics state here, so blend mode and
  // opacity are set directly and no overprint applies.
  const double opacity = color[3];
  m_pixfmt.SetBlendMode(blend_mode);
  m_pixfmt.SetConstantAlpha(false, opacity, true);
  FillPath(m_ras, m_pixfmt.PrepareSolidColor(ColorSpace::CreateDeviceRGB(), color, opacity, nullptr));
}

}  // namespace flx::PDF
