/*
 * Fills areas of PDF content with XPS brushes. Inspect() turns a brush into a BrushUse, which has
 * no brush when nothing would show, and the painting methods need one that has. Fill() draws a few
 * copies of a picture or visual directly behind a clip; anything else is painted by SetPaint() as
 * a color or pattern, after SetMask() if the alpha varies between gradient stops. Visuals and
 * masks become forms of their own, and these can nest, so open levels are limited and forms are
 * charged to the package's allowance.
 */
#include "XPS2PDF/BrushPainter.h"

#include <algorithm>

#include "Common/Exception.h"
#include "PDF/Content/PathWalker.h"
#include "SDF/Obj.h"
#include "SDF/Ownership.h"
#include "SDF/SDFDoc.h"
#include "XPS/Elements/Brush.h"
#include "XPS/Elements/Element.h"
#include "XPS/Elements/VisualData.h"
#include "XPS/Package.h"
#include "XPS/PackageAllowance.h"
#include "XPS2PDF/ElementConversion.h"
#include "XPS2PDF/Level.h"
#include "XPS2PDF/PathConversion.h"

namespace flx::XPSImport {

using Common::Matrix2D;
using PDF::GState;

namespace {

constexpr double s_least_opacity = 1e-6;
constexpr int s_deepest_level = 64;
// Pictures and their frames may differ by rounding.
constexpr double s_edge = 0.01;

// Whether a rectangle, and nothing else, is filled.
bool IsRectangle(const Outline& outline) {
  const auto& types = outline.types;
  const bool has_segment = std::find(types.begin(), types.end(), PDF::e_rect) != types.end();
  // Drawn with lines, a rectangle takes at most a move, four lines and a close: 6 types and five
  // points, which are 10 numbers. The cheap count comes before the look at the geometry.
  const bool is_one = has_segment ? types.size() == 1 : types.size() <= 6 && outline.points.size() <= 10;
  return is_one && PDF::IsAxisAlignedPath(outline.View());
}

Outline MapRect(const PDF::Rect& rect, const Matrix2D& matrix) {
  Outline outline;
  const auto add = [&](PDF::PathSegmentType type, double x, double y) {
    // The corners are mapped one by one because a matrix that rotates or skews leaves no upright
    // rectangle, which e_rect would need.
    matrix.Map(x, y);
    outline.Add(type, {x, y});
  };
  add(PDF::e_moveto, rect.x1, rect.y1);
  add(PDF::e_lineto, rect.x2, rect.y1);
  add(PDF::e_lineto, rect.x2, rect.y2);
  add(PDF::e_lineto, rect.x1, rect.y2);
  outline.Add(PDF::e_closepath, {});
  return outline;
}

}  // namespace

bool BrushUse::IsTile() const {
  return brush &&
         (brush->GetBrushType() == xps::Brush::e_image || brush->GetBrushType() == xps::Brush::e_visual);
}

NestedLevel::NestedLevel(ImportContext& context) : m_context(context) {
  // Checked before counting: if this throws, the object was never built, and no destructor would
  // lower the count again.
  FLX_CHECK(m_context.open_levels < s_deepest_level, "Groups are nested too deep");
  ++m_context.open_levels;
}

BrushUse BrushPainter::Inspect(const xps::Brush* brush) const {
  BrushUse use;
  // Written as a negated comparison so that an opacity that is not a number also counts as
  // invisible.
  if (!brush || !(brush->GetOpacity() > s_least_opacity)) return use;
  use.opacity = brush->GetOpacity();
  switch (brush->GetBrushType()) {
    case xps::Brush::e_linear_gradient:
    case xps::Brush::e_radial_gradient: {
      const auto& gradient = static_cast<const xps::GradientBrush&>(*brush);
      // Each stop becomes a function.
      constexpr std::size_t numbers_for_stop = 20;
      // A gradient with a key is charged at each inspection, before its stops are read: 10 stops
      // cost 200.
      if (!gradient.GetKey().empty())
        m_context.package->GetAllowance().SpendOnRepeated(numbers_for_stop *
                                                          gradient.GetGradientStops().size());
      use.stops = ReadGradientStops(gradient, *m_context.package);
      // An alpha that all stops share goes into the opacity and spares the mask: a brush of 0.5
      // with stops of 0.5 gives 0.25. If the stops differ, the opacity stays and the mask carries
      // their alpha.
      const std::optional<double> alpha = use.stops.GetCommonAlpha();
      use.needs_mask = !alpha;
      use.opacity *= alpha.value_or(1);
      if (!(use.opacity > s_least_opacity)) return use;
      break;
    }
    case xps::Brush::e_image:
    case xps::Brush::e_visual:
      if (!TileBrushes::IsVisible(static_cast<const xps::TileBrush&>(*brush))) return use;
      if (brush->GetBrushType() == xps::Brush::e_visual &&
          !static_cast<const xps::VisualBrush&>(*brush).GetVisualData())
        return use;
      break;
    case xps::Brush::e_solid_color:
      break;
  }
  // Set last, so that each early return above leaves the use without a brush.
  use.brush = brush;
  return use;
}

bool BrushPainter::TakeMask(BrushUse& picture, const BrushUse& mask) {
  const auto is_image = [](const BrushUse& use) {
    return use && use.brush->GetBrushType() == xps::Brush::e_image;
  };
  if (!is_image(picture) || !is_image(mask)) return false;
  // Merges the mask into the picture, so that a single image carries both. If that fails, the
  // image is null and CreateTile() goes on with the brush's own picture.
  picture.image = m_context.tiles.CombineImages(CreateTile(picture), CreateTile(mask));
  return picture.image != nullptr;
}

bool BrushPainter::HasMasks(const BrushUse& use) {
  if (!use.IsTile()) return use.needs_mask;
  // A visual counts as having masks without a look, since creating its tile would convert its
  // whole content.
  return use.brush->GetBrushType() == xps::Brush::e_visual || CreateTile(use).xobject->FindObj("SMask");
}

Tile BrushPainter::CreateTile(const BrushUse& use) {
  if (use.brush->GetBrushType() == xps::Brush::e_image) {
    Tile tile =
        m_context.tiles.CreateImageTile(static_cast<const xps::ImageBrush&>(*use.brush), *m_context.package);
    // A combined image from TakeMask() replaces only the object drawn; placement and port remain
    // those of the picture's brush.
    if (use.image) tile.xobject = use.image;
    return tile;
  }
  const auto& brush = static_cast<const xps::VisualBrush&>(*use.brush);
  return TileBrushes::CreateFormTile(brush, GetVisualForm(brush));
}

SDF::Obj* BrushPainter::GetVisualForm(const xps::VisualBrush& brush) {
  const xps::VisualData& visual = *brush.GetVisualData();
  PDF::Rect box = brush.GetViewBox();
  box.Normalize();
  // The box belongs to the key because the form is made for it: one visual seen through two view
  // boxes needs two forms. Normalizing first lets boxes with swapped corners share one.
  const std::array key{static_cast<double>(visual.GetID()), box.x1, box.y1, box.x2, box.y2};
  const auto found = m_context.visual_forms.find(key);
  if (found != m_context.visual_forms.end()) return found->second;

  const bool is_repeated = m_context.IsRepeated(visual.GetID());
  if (is_repeated) m_context.package->GetAllowance().SpendOnRepeated(visual.GetElements().size());
  // The form enters the map only when complete, so if the conversion below leads back to the same
  // visual, it is this count that ends the recursion.
  const NestedLevel nested(m_context);
  Level level(box);
  m_context.package->GetAllowance().SpendOnForm();
  level.BeginForm(m_context.doc);
  // How large it will be on the page differs from use to use.
  ElementConversion conversion(m_context, {&level, {}, {}}, false, is_repeated);
  for (const auto& element : visual.GetElements()) conversion.Convert(*element);
  conversion.Finish();
  SDF::Obj* const form = level.EndForm(box, "DeviceRGB");
  m_context.visual_forms.emplace(key, form);
  return form;
}

bool BrushPainter::SetPaint(const Place& place, const BrushUse& use, GState::Side side, double opacity,
                            const PDF::Rect& box, Gradients::Channel channel) {
  GState& state = place.level->GetState();
  PDF::PatternColor pattern;
  PaintColor color;
  switch (use.brush->GetBrushType()) {
    case xps::Brush::e_solid_color:
      color = m_context.colors.Convert(static_cast<const xps::SolidColorBrush&>(*use.brush).GetColor(),
                                       *m_context.package);
      break;
    case xps::Brush::e_linear_gradient:
    case xps::Brush::e_radial_gradient: {
      const auto found = m_context.gradients.Create(static_cast<const xps::GradientBrush&>(*use.brush),
                                                    use.stops, channel, box, place.to_base);
      // Needs at least one stop. If no gradient can be made, the last stop paints everything: with
      // its color, or for a mask with its alpha as a gray.
      const GradientStops::Stop& last = use.stops.stops.back();
      if (found) {
        pattern = *found;
      } else if (channel == Gradients::e_alpha) {
        color = {PDF::ColorSpace::CreateDeviceGray(), PDF::ColorPt(last.alpha)};
      } else {
        color = {m_context.colors.GetSRGB(), PDF::ColorPt(last.red, last.green, last.blue)};
      }
      break;
    }
    case xps::Brush::e_image:
    case xps::Brush::e_visual:
      pattern = m_context.tiles.CreatePattern(CreateTile(use), box, place.to_base);
      break;
  }
  if (pattern.IsValid()) {
    // The color space goes first because in PDF choosing one resets the current color.
    state.SetColorSpace(side, PDF::ColorSpace::CreatePattern());
    state.SetPattern(side, pattern);
  } else {
    state.SetColorSpace(side, color.space);
    state.SetColor(side, color.components);
  }
  if (side == GState::e_fill) {
    state.SetFillOpacity(opacity);
  } else {
    state.SetStrokeOpacity(opacity);
  }
  return true;
}

void BrushPainter::SetMask(const Place& place, const BrushUse& use, const PDF::Rect& box) {
  const NestedLevel nested(m_context);
  Level level(box);
  m_context.package->GetAllowance().SpendOnForm();
  level.BeginForm(m_context.doc);
  const Place inside{&level, {}, place.to_page};
  Outline outline;
  outline.Add(PDF::e_rect, {box.x1, box.y1, box.x2 - box.x1, box.y2 - box.y1});
  if (use.IsTile()) {
    // This doesn't lead back to SetMask(), since Inspect() asks for a mask only for gradients.
    Fill(inside, use, 1, box, outline, true);
  } else {
    // The alpha of the stops is painted as gray over the whole box, so a stop with alpha 0.25 lets
    // a quarter through.
    SetPaint(inside, use, GState::e_fill, 1, box, Gradients::e_alpha);
    PDF::Element* const element = level.GetBuilder().CreatePath(outline.points, outline.types);
    element->SetPathFill(true);
    level.GetWriter().WriteElement(element);
  }
  SDF::Obj* const mask = m_context.doc.CreateIndirectDict();
  mask->PutName("Type", "Mask");
  // A tile masks by its own transparency, whatever its colors; a gradient by the brightness of the
  // grays painted above.
  mask->PutName("S", use.IsTile() ? "Alpha" : "Luminosity");
  SDF::PutValue(*mask, "G", level.EndForm(box, "DeviceGray"));
  const PDF::SoftMask soft_mask(mask);
  place.level->GetState().SetSoftMask(&soft_mask);
}

void BrushPainter::Fill(const Place& place, const BrushUse& use, double opacity, const PDF::Rect& box,
                        const Outline& outline, bool is_non_zero) {
  if (outline.IsEmpty()) return;
  Level& level = *place.level;
  const auto draw = [&] {
    PDF::Element* const element = level.GetBuilder().CreatePath(outline.points, outline.types);
    element->SetPathFill(true);
    element->SetPathStroke(false);
    element->SetWindingFill(is_non_zero);
    level.GetWriter().WriteElement(element);
  };
  PDF::Rect area = box;
  // For a rectangle its own bounds replace the caller's box, so that copies are sought only where
  // they can show. Other shapes keep the box.
  const bool is_rectangle = IsRectangle(outline) && PDF::GetPathBBox(outline.View(), area);
  const auto clip = [&] { level.Clip(outline, is_non_zero); };
  Fill(place, use, opacity, is_rectangle ? area : box, {draw, clip, false, is_rectangle});
}

void BrushPainter::DrawCopies(Level& level, const Tile& tile, const std::vector<Matrix2D>& copies,
                              double opacity, const PDF::Rect& box, const Drawing& drawing) {
  const SavedState saved(level, true);
  const bool is_one = copies.size() == 1;
  // There must be at least one copy. Shrinking by 0.01 on each side lets a picture from 0 to
  // 100.004 still count as inside a frame from 0 to 100.
  PDF::Rect shown = tile.port.Transform(tile.transform * copies.front());
  shown.Inflate(-s_edge);
  // The clip is spared only for a single copy that lies within a rectangle, where it would cut
  // nothing off.
  if (!is_one || !drawing.is_rectangle || !box.ContainsRect(shown)) drawing.clip();
  level.GetState().SetFillOpacity(opacity);
  for (const Matrix2D& copy : copies) {
    const Matrix2D matrix = tile.transform * copy;
    // Clips only ever narrow, so with several copies each must be undone, or the next would be cut
    // to the port of the one before. For a single copy the outer saved state is enough.
    const SavedState saved_for_copy(level, !is_one);
    if (!tile.fits_port) level.Clip(MapRect(tile.port, matrix), true);
    level.Draw(tile.xobject, matrix * tile.placement);
  }
}

void BrushPainter::Fill(const Place& place, const BrushUse& use, double opacity, const PDF::Rect& box,
                        const Drawing& drawing) {
  Level& level = *place.level;
  if (use.IsTile()) {
    const Tile tile = CreateTile(use);
    std::vector<Matrix2D> copies;
    // Repeated tiles in text go straight to a pattern. An empty list also leads there.
    if (!drawing.is_text || tile.mode == xps::e_no_tile) copies = tile.FindFewCopies(box);
    if (!copies.empty()) return DrawCopies(level, tile, copies, opacity, box, drawing);
  }
  // A mask must not outlast this fill, so the state is saved for it. Without one, color and
  // opacity stay set, and the next SetPaint() for a fill replaces them.
  const SavedState saved(level, use.needs_mask);
  if (use.needs_mask) SetMask(place, use, box);
  if (SetPaint(place, use, GState::e_fill, opacity, box)) drawing.draw();
}

}  // namespace flx::XPSImport
