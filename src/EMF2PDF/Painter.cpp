/*
 * Turns the drawing state of a metafile, together with a path or an image, into PDF elements and
 * hands them to the element writer. The methods that paint paths call Start first, which makes the
 * clip in the form match that of the state, and then give the element its colours, lines and blend
 * mode. Pen and brush colours pass through MixColor, which stands in for raster operations by
 * blend modes. Brushes that aren't solid become patterns, kept in m_patterns for later drawings.
 * The clip's group stays open between calls, so an element has to be written before Start is
 * called with another clip.
 */
#include "EMF2PDF/Painter.h"

#include <algorithm>
#include <cmath>

#include "Common/Numbers.h"
#include "EMF2PDF/Bitmaps.h"
#include "EMF2PDF/BrushPatterns.h"
#include "EMF2PDF/GdiObjects.h"
#include "SDF/Obj.h"
#include "SDF/SDFDoc.h"

namespace flx::PDF::EMF {

using Common::Matrix2D;
using Common::Point;

namespace {

// Takes the default branch of MixColor: the colour as it is, with the normal blend mode.
constexpr std::uint32_t s_copy_pen = 13;

ColorPt Invert(const ColorPt& color) { return ColorPt(1 - color[0], 1 - color[1], 1 - color[2]); }

// Packs the colour into 24 bits, the first component highest, so that two colours fit side by side
// into the key of a pattern. Colours that round to the same bytes count as one.
std::uint64_t ToNumber(const ColorPt& color) {
  std::uint64_t number = 0;
  for (int i = 0; i < 3; ++i) number = number << 8 | Common::ToRoundedByte(color[i]);
  return number;
}

}  // namespace

// Multiply stands for AND and screen for OR. Where channels are 0 or 1 they agree: 1 times 0 is 0,
// and the screen of 1 and 0 is 1. In between they only come near the bitwise result. An operation
// without a case paints the plain colour. The blend mode and is_painted depend on rop2 alone,
// which Paint relies on.
Mix MixColor(const ColorPt& color, std::uint32_t rop2) {
  switch (rop2) {
    case 1:
      return {ColorPt(0, 0, 0)};
    case 3:
      return {Invert(color), GState::e_bl_multiply};
    case 4:
      return {Invert(color)};
    case 9:
      return {color, GState::e_bl_multiply};
    case 11:
      return {color, GState::e_bl_normal, false};
    case 12:
      return {Invert(color), GState::e_bl_screen};
    case 15:
      return {color, GState::e_bl_screen};
    case 16:
      return {ColorPt(1, 1, 1)};
    default:
      return {color};
  }
}

bool Painter::Start(const DeviceContext& dc) {
  // An empty region lets nothing through. That differs from "none", which sets no limit.
  if (dc.clip.IsEmpty() || dc.meta_region.IsEmpty()) return false;
  m_has_painted = true;
  if (dc.clip == m_clip && dc.meta_region == m_meta_region) return true;
  // A clip can only get narrower within a graphics state, so the old group has to end before
  // another clip can apply. None was opened if both regions were "none".
  if (!m_clip.IsNone() || !m_meta_region.IsNone()) Write(m_builder.CreateGroupEnd());
  m_clip = dc.clip;
  m_meta_region = dc.meta_region;
  if (m_clip.IsNone() && m_meta_region.IsNone()) return true;
  Write(m_builder.CreateGroupBegin());
  // Each clip path narrows the one before it, so what remains is the intersection of both regions.
  for (const ClipRegion* const region : {&m_meta_region, &m_clip}) {
    if (region->IsNone()) continue;
    // Counted for each new group, since a picture that switches between two clips writes all their
    // points again every time.
    m_budget.Take(region->CountPoints());
    std::vector<double> points;
    std::vector<std::uint8_t> types;
    region->AppendPath(points, types);
    Element* const element = m_builder.CreatePath(points, types);
    element->SetPathClip(true);
    element->SetClipWindingFill(false);
    element->SetPathFill(false);
    element->SetPathStroke(false);
    Write(element);
  }
  return true;
}

bool Painter::Paint(const DeviceContext& dc, const FormPath& path, bool with_pen, bool with_brush) {
  if (!path.IsSound()) return false;
  const bool has_pen = with_pen && dc.pen->style != PenStyle::e_null;
  const bool has_brush = with_brush && dc.brush->kind != Brush::Kind::e_null;
  // The operation is tried with an arbitrary colour, as is_painted doesn't depend on it. Start
  // comes last, so that a figure refused by the other tests opens no group and doesn't count as
  // painted.
  if (path.IsEmpty() || (!has_pen && !has_brush) || !MixColor({}, dc.rop2).is_painted || !Start(dc))
    return true;
  // The gaps of a hatch.
  if (has_brush && dc.brush->kind == Brush::Kind::e_hatched && dc.is_opaque)
    Fill(dc, path, MixColor(dc.background_color, dc.rop2));
  Element* const element = m_builder.CreatePath(path.View().points, path.View().types);
  // Pen and brush share the one graphics state of the element. Both set its blend mode, but from
  // the same rop2, so the second call doesn't change it for the first.
  element->SetPathStroke(has_pen && ApplyPen(dc, *element));
  element->SetPathFill(has_brush && ApplyBrush(dc, *element, dc.rop2));
  Write(element);
  return true;
}

bool Painter::Fill(const DeviceContext& dc, const FormPath& path, const Mix& mix, double opacity) {
  if (!path.IsSound()) return false;
  if (path.IsEmpty() || !mix.is_painted || !Start(dc)) return true;
  Element* const element = m_builder.CreatePath(path.View().points, path.View().types);
  element->SetPathStroke(false);
  element->SetPathFill(true);
  element->SetWindingFill(dc.is_winding);
  GState& state = *element->GetGState();
  state.SetBlendMode(mix.blend_mode);
  state.SetFillOpacity(opacity);
  state.SetFillColorSpace(ColorSpace::CreateDeviceRGB());
  state.SetFillColor(mix.color);
  Write(element);
  return true;
}

bool Painter::FillWithBrush(const DeviceContext& dc, const FormPath& path, GState::BlendMode blend_mode) {
  if (!path.IsSound()) return false;
  if (dc.brush->kind == Brush::Kind::e_null || !Start(dc)) return true;
  Element* const element = m_builder.CreatePath(path.View().points, path.View().types);
  element->SetPathStroke(false);
  element->SetPathFill(ApplyBrush(dc, *element, s_copy_pen));
  // Has to follow ApplyBrush, which sets the blend mode of the copy operation.
  element->GetGState()->SetBlendMode(blend_mode);
  Write(element);
  return true;
}

void Painter::WriteImage(const DeviceContext& dc, const Image& image, const Matrix2D& matrix,
                         GState::BlendMode blend_mode, double opacity) {
  Element* const element = m_builder.CreateImage(image, matrix);
  // A mask holds only a shape, so its colour and opacity come from the brush. ApplyBrush sets a
  // blend mode too, which is why the requested one is set after it.
  if (image.IsImageMask() && !ApplyBrush(dc, *element, s_copy_pen)) return;
  GState& state = *element->GetGState();
  state.SetBlendMode(blend_mode);
  if (!image.IsImageMask()) state.SetFillOpacity(opacity);
  m_writer.WritePlacedElement(element);
}

bool Painter::Stroke(const DeviceContext& dc, const FormPath& path, const Mix& mix, double width) {
  if (!path.IsSound()) return false;
  if (path.IsEmpty() || !mix.is_painted || !Start(dc)) return true;
  Element* const element = m_builder.CreatePath(path.View().points, path.View().types);
  element->SetPathStroke(true);
  element->SetPathFill(false);
  GState& state = *element->GetGState();
  state.SetBlendMode(mix.blend_mode);
  state.SetStrokeColorSpace(ColorSpace::CreateDeviceRGB());
  state.SetStrokeColor(mix.color);
  // Taken as it comes, in units of the form: neither the mapping nor thinnest_line has a part in
  // it.
  state.SetLineWidth(width);
  state.SetLineCap(GState::e_butt_cap);
  state.SetLineJoin(GState::e_miter_join);
  // PDF wants a limit of at least 1, while the state may hold 0.
  state.SetMiterLimit(std::max(dc.miter_limit, 1U));
  state.SetDashPattern({}, 0);
  Write(element);
  return true;
}

bool Painter::ApplyPen(const DeviceContext& dc, Element& element) {
  const Pen& pen = *dc.pen;
  const Mix mix = MixColor(pen.color, dc.rop2);
  const Matrix2D& to_form = dc.mapping.GetToForm();
  // Under a rotation the scale is spread over m_a and m_b, and hypot puts it together again: 0.3
  // and 0.4 give 0.5, so a pen of width 10 becomes 5 wide. A pen that isn't geometric counts as 0
  // and ends up with thinnest_line.
  const double mapped_width = pen.is_geometric ? pen.width * std::hypot(to_form.m_a, to_form.m_b) : 0;
  const double width = std::max(mapped_width, m_device.thinnest_line);
  GState& state = *element.GetGState();
  state.SetBlendMode(mix.blend_mode);
  state.SetStrokeColorSpace(ColorSpace::CreateDeviceRGB());
  state.SetStrokeColor(mix.color);
  state.SetLineWidth(width);
  // Thin lines end with their last pixel. Caps would close the gaps of dots that are drawn one by one.
  state.SetLineCap(mapped_width > m_device.thinnest_line ? pen.cap : GState::e_butt_cap);
  state.SetLineJoin(pen.join);
  state.SetMiterLimit(std::max(dc.miter_limit, 1U));
  state.SetDashPattern(GetDashes(dc, width), 0);
  return mix.is_painted;
}

std::vector<double> Painter::GetDashes(const DeviceContext& dc, double width) const {
  const Pen& pen = *dc.pen;
  if (pen.style == PenStyle::e_user) {
    std::vector<double> dashes = pen.dashes;
    const Matrix2D& to_form = dc.mapping.GetToForm();
    // The lengths of a geometric pen scale like its width; those of other pens are used as they
    // are.
    const double unit = pen.is_geometric ? std::hypot(to_form.m_a, to_form.m_b) : 1;
    for (double& length : dashes) length *= unit;
    return dashes;
  }
  if (pen.style == PenStyle::e_alternate)
    return pen.is_geometric ? std::vector<double>() : std::vector<double>{1, 1};
  // ApplyPen never passes less than thinnest_line, so this holds for pens that were raised to it
  // or just reach it. They get butt caps there, whatever pen.cap says, so their gaps need no
  // allowance for caps.
  const bool is_thin = width <= m_device.thinnest_line;
  // Lengths of dashes and gaps: in points, or in widths of the pen.
  std::vector<double> dashes;
  switch (pen.style) {
    case PenStyle::e_dash:
      dashes = is_thin ? std::vector<double>{18, 6} : std::vector<double>{3, 1};
      break;
    case PenStyle::e_dot:
      dashes = is_thin ? std::vector<double>{3, 3} : std::vector<double>{1, 1};
      break;
    case PenStyle::e_dash_dot:
      dashes = is_thin ? std::vector<double>{9, 6, 3, 6} : std::vector<double>{3, 1, 1, 1};
      break;
    case PenStyle::e_dash_dot_dot:
      dashes = is_thin ? std::vector<double>{9, 3, 3, 3, 3, 3} : std::vector<double>{3, 1, 1, 1, 1, 1};
      break;
    default:
      return {};
  }
  if (is_thin) return dashes;
  // The caps reach half a width into the gap from either side.
  const double caps = pen.cap == GState::e_butt_cap ? 0 : 1;
  // Gaps have the odd indices. A dotted pen of width 2 with round caps turns {1, 1} into {2, 4};
  // the caps take 1 from each end of the gap, and a gap of 2, one width, remains visible.
  for (std::size_t i = 0; i < dashes.size(); ++i) dashes[i] = (dashes[i] + (i % 2 == 1 ? caps : 0)) * width;
  return dashes;
}

bool Painter::ApplyBrush(const DeviceContext& dc, Element& element, std::uint32_t rop2) {
  const Brush& brush = *dc.brush;
  if (brush.kind == Brush::Kind::e_null) return false;
  const Mix mix = MixColor(brush.color, rop2);
  element.SetWindingFill(dc.is_winding);
  GState& state = *element.GetGState();
  state.SetBlendMode(mix.blend_mode);
  state.SetFillOpacity(brush.opacity);
  if (brush.kind == Brush::Kind::e_solid) {
    state.SetFillColorSpace(ColorSpace::CreateDeviceRGB());
    state.SetFillColor(mix.color);
    return mix.is_painted;
  }
  const PatternColor& pattern = FindPattern(dc);
  // The pattern stays invalid when the brush's bitmap couldn't be read. The callers then leave out
  // the fill.
  if (!pattern.IsValid()) return false;
  // Such a pattern brings its own colours, so only the blend mode of the mix counts.
  if (pattern.GetType() == PatternColor::e_colored_tiling_pattern) {
    state.SetFillColorSpace(ColorSpace::CreatePattern());
    state.SetFillColor(pattern);
    return mix.is_painted;
  }
  // A pattern without colours needs a space that also names the one its colour is given in. The
  // array is made at the first need and serves all later brushes.
  if (!m_uncolored_space) {
    SDF::Obj* const space = m_doc.CreateIndirectArray(2);
    space->PushBackName("Pattern");
    space->PushBackName("DeviceRGB");
    m_uncolored_space = ColorSpace(space);
  }
  state.SetFillColorSpace(m_uncolored_space);
  state.SetFillColor(pattern, mix.color);
  return mix.is_painted;
}

const PatternColor& Painter::FindPattern(const DeviceContext& dc) {
  const Brush& brush = *dc.brush;
  const bool is_monochrome = brush.kind == Brush::Kind::e_monochrome;
  // Only a monochrome brush takes its colours from the state. For others the key holds 0, so a
  // change of the text colour doesn't make a second copy of the same pattern.
  const std::uint64_t colors =
      is_monochrome ? ToNumber(dc.text_color) << 24 | ToNumber(dc.background_color) : 0;
  const auto [entry, is_new] = m_patterns.try_emplace({&brush, dc.brush_origin.x, dc.brush_origin.y, colors},
                                                      dc.brush, PatternColor());
  // Entries of a std::map keep their place, so the returned reference survives later insertions.
  PatternColor& pattern = entry->second.second;
  // This holds for failures too: an invalid pattern stays in the map, and its bitmap isn't read
  // again.
  if (!is_new) return pattern;
  // The matrix of the device is used, not the mapping of the state, so world transforms neither
  // move nor scale the pattern.
  const Point origin = m_device.to_form * dc.brush_origin;
  const double pixel = m_device.visible_pixel;
  const Matrix2D matrix(pixel, 0, 0, pixel, origin.x, origin.y);
  if (brush.kind == Brush::Kind::e_hatched) {
    pattern = CreateHatch(m_doc, brush.hatch, matrix);
  } else if (const auto dib = DIB::Read(brush.bitmap_info, brush.bitmap_bits)) {
    DIBImages::Options options;
    if (is_monochrome) options.two_colors = {dc.text_color, dc.background_color};
    DIBImages images(m_doc, brush.bitmap_bits.size());
    pattern = CreateImagePattern(
        m_doc, images.Create(*dib, {0, 0, dib->GetWidth(), dib->GetHeight()}, options), matrix);
  }
  return pattern;
}

}  // namespace flx::PDF::EMF
