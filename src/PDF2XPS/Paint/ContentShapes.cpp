// Paths, and the brushes that colours and patterns become.
#include <algorithm>
#include <cmath>

#include "Common/Geometry/PointMath.h"
#include "Common/ScopeExit.h"
#include "PDF/Content/Element.h"
#include "PDF/Content/Read/IElementReader.h"
#include "PDF2XPS/Paint/ContentState.h"
#include "PDF2XPS/Paint/Corners.h"
#include "PDF2XPS/Paint/Gradients.h"
#include "PDF2XPS/Paint/Outline.h"
#include "XPS/Elements/Brush.h"
#include "XPS/Elements/Path.h"
#include "XPS/Elements/PathGeometry.h"
#include "XPS/Elements/VisualData.h"

namespace flx::pdf2xps {
namespace {

using Common::Matrix2D;
using PDF::Element;
using PDF::GState;

// As the allowance counts.
constexpr std::uint64_t s_most_copied_elements = 10'000'000;

xps::LineCap ToLineCap(GState::LineCap cap) {
  return cap == GState::e_round_cap    ? xps::e_round_cap
         : cap == GState::e_square_cap ? xps::e_square_cap
                                       : xps::e_flat_cap;
}

// With a limit that not even a right angle keeps to, the corners are meant to be bevels.
bool HasMiters(const GState& state) {
  // The miter of a right angle is 1 / sin(45°) = 1.4142 times as long as the line is wide.
  return state.GetLineJoin() == GState::e_miter_join && state.GetMiterLimit() > 1.4142;
}

// In multiples of the thickness, as the phase.
void SetDashes(xps::Path& path, const GState& state, double width) {
  // With a width of 2, a single dash of 3 and a phase of 1 become the dashes 1.5 1.5 and the
  // offset 0.5.
  std::vector<double> dashes;
  double sum = 0;
  for (const double dash : state.GetDashes()) {
    dashes.push_back(std::max(0.0, dash / width));
    sum += dashes.back();
  }
  // Dashes that are all zero, or infinite because the width is zero, leave the line solid.
  if (!(sum > 0) || !std::isfinite(sum)) return;
  // PDF runs through an odd array again with dashes and gaps swapped, while XPS wants pairs.
  // Writing it twice says the same. The copy is needed because a vector can't insert a range of
  // itself.
  if (dashes.size() % 2 != 0) {
    const std::vector<double> once = dashes;
    dashes.insert(dashes.end(), once.begin(), once.end());
  }
  path.SetStrokeDashArray(std::move(dashes));
  path.SetStrokeDashOffset(state.GetPhase() / width);
}

// The width is that in the state's space, and the factor leads to the path's.
void SetStrokeAttributes(xps::Path& path, const GState& state, double width, double factor) {
  path.SetStrokeThickness(width * factor);
  const xps::LineCap cap = ToLineCap(state.GetLineCap());
  path.SetStrokeStartLineCap(cap);
  path.SetStrokeEndLineCap(cap);
  path.SetStrokeDashCap(cap);
  // Miter is the join XPS assumes when none is set, so only the limit is written.
  if (HasMiters(state))
    path.SetStrokeMiterLimit(state.GetMiterLimit());
  else
    path.SetStrokeLineJoin(state.GetLineJoin() == GState::e_round_join ? xps::e_round_join
                                                                       : xps::e_bevel_join);
  // Takes the width without the factor, since the dash lengths are in the state's space too and
  // only their ratio to the width matters.
  SetDashes(path, state, width);
}

}  // namespace

void ContentWriter::ProcessPath(Element& path, Level& level) {
  // Painting comes first because a PDF path that also clips is itself painted under the old clip.
  // The new one holds for what follows in the level.
  if ((path.IsFilled() || path.IsStroked()) && IsVisible(path, level.layer))
    PaintShape(path, {path.GetPath(), path.IsFilled(), path.IsStroked(), path.IsWindingFill()}, level.layer);
  // Also when the layer of optional content that it stands in is hidden.
  if (path.IsClippingPath())
    level.layer = AddClip(level.layer, path.GetPath(), path.GetCTM(), path.IsClipWindingFill());
}

// Also used for the outlines of text. Blending is counted here once, so neither way of painting
// has to.
void ContentWriter::PaintShape(Element& element, const Shape& shape, const LayerPtr& layer) {
  CheckBlending(element, layer);
  if (!PaintSolidShape(element, shape, layer)) PaintPicture(element, layer);
}

// False when there is no brush for it.
bool ContentWriter::PaintSolidShape(Element& element, const Shape& shape, const LayerPtr& layer) {
  const GState& state = *element.GetGState();
  const Matrix2D& ctm = element.GetCTM();
  double fill_opacity = Common::Clip(state.GetFillOpacity(), 0, 1);
  double stroke_opacity = Common::Clip(state.GetStrokeOpacity(), 0, 1);
  const double stretch = Common::MeanStretch(ctm) * Common::MeanStretch(m_to_page);
  // Zero or not finite under a degenerate matrix, which drops the stroke below, so that the
  // division for the least width is sound. The fill doesn't depend on it.
  const double pixels = m_conversion.context.m_settings.m_dpi * stretch / 96;
  const bool fills = shape.fills && fill_opacity > 0 && !IsUnseen(state.GetFillColorSpace());
  const bool strokes = shape.strokes && stroke_opacity > 0 && pixels > 0 && std::isfinite(pixels) &&
                       !IsUnseen(state.GetStrokeColorSpace());
  // Counts as painted, since a picture would show nothing either.
  if (!fills && !strokes) return true;

  xps::Path path;
  // Their overlap must not be denser than the rest.
  if (fills && strokes && fill_opacity < 1 && stroke_opacity < 1) {
    // With 0.5 for the fill and 0.4 for the stroke, the path gets 0.5, the fill 1 and the stroke
    // 0.8. Neither is zero here, so the division is sound.
    const double common = std::max(fill_opacity, stroke_opacity);
    path.SetOpacity(common);
    fill_opacity /= common;
    stroke_opacity /= common;
  }
  // A pen that isn't round needs the space it is round in.
  const bool keeps_space = strokes && !KeepsShapes(ctm);
  // When the path stays in its own space, the CTM becomes its render transform. That would move
  // the brushes too, so they are told of it and take it back out.
  const Matrix2D from_path = keeps_space ? ctm : Matrix2D();
  PDF::PathView outline = shape.path;
  // The outline is only a view, so what it may point to has to live until the geometry is made.
  PDF::GlyphOutline blunt_outline;
  PDF::Rect box = layer->box;
  element.GetBBox(box);
  if (fills) {
    // No value means that only a picture will do. A null brush means that this side paints
    // nothing, and the other side may still be painted.
    const OptionalBrush brush = MakeBrush(state, GState::e_fill, fill_opacity, box, from_path);
    if (!brush) return false;
    path.SetFill(*brush);
  }
  if (strokes) {
    const OptionalBrush brush = MakeBrush(state, GState::e_stroke, stroke_opacity, box, from_path);
    if (!brush) return false;
    path.SetStroke(*brush);
    double width = state.GetLineWidth();
    // The least width is one pixel in the element's space: at 144 dpi and a stretch of 2, pixels
    // is 3 and the width at least 0.25, which is 72 / 288. A width of exactly 1 stays as it is,
    // and one of zero or less is raised even when lines aren't thickened.
    if (width != 1 && (m_conversion.thickens_lines || width <= 0)) width = std::max(width, 0.75 / pixels);
    // The root of the determinant is the scale of the pen: doubling both axes gives 4, so a factor
    // of 2. With a render transform the CTM already widens the pen, hence 1.
    SetStrokeAttributes(path, state, width, keeps_space ? 1 : std::sqrt(std::fabs(GetDeterminant(ctm))));
    if (HasMiters(state)) blunt_outline = BluntSharpCorners(shape.path, state.GetMiterLimit(), width);
    if (!blunt_outline.operators.empty()) outline = {blunt_outline.operators, blunt_outline.points};
  }
  if (!path.GetFill() && !path.GetStroke()) return true;
  path.SetBlendMode(std::string(GetBlendName(state)));
  // With round caps, PDF shows a subpath without length as a dot, so the geometry must not lose
  // it.
  const bool shows_dots = strokes && state.GetLineCap() == GState::e_round_cap;
  path.SetPathData(MakeGeometry(outline, keeps_space ? Matrix2D() : ctm, shape.is_non_zero, shows_dots));
  if (path.GetPathData()->IsEmpty()) return true;
  if (keeps_space) path.SetRenderTransform(xps::Matrix2D(ctm));
  // Comes after all the early returns, so that no group is made for a shape that paints nothing.
  if (const LayerPtr target = PrepareLayer(element, layer)) Write(path, target);
  return true;
}

// The fineness multiplies the resolution in both directions, so 2 means four times the pixels.
// Nothing is written when the element can't be seen or no picture comes back.
void ContentWriter::PaintPicture(Element& element, const LayerPtr& layer, double fineness) {
  const PDF::Rect box = GetPaintedBox(element, layer);
  if (!HasArea(box)) return;
  const Picture picture =
      m_conversion.pictures.DrawElement(m_reader, element, PixelGrid(box, fineness * GetPixelsPerUnit()));
  if (picture.part_name.empty()) return;
  m_page.part_names.insert(picture.part_name);
  xps::Path path;
  path.SetPathData(MakeGeometry(box));
  path.SetFill(pdf2xps::MakeBrush(picture));
  path.SetBlendMode(std::string(GetBlendName(*element.GetGState())));
  Write(path, layer);
}

// --- Colours

std::shared_ptr<const xps::Brush> ContentWriter::MakeSolidBrush(const RGB& color, double opacity) {
  // The brush is null until the first call, so the initial colour can't match by chance.
  // Neighbours of one colour get the very same object.
  if (m_recent_brush && m_recent_color == color && m_recent_opacity == opacity) return m_recent_brush;
  m_recent_color = color;
  m_recent_opacity = opacity;
  return m_recent_brush = std::make_shared<xps::SolidColorBrush>(
             xps::Color::ColorFromRGB(opacity, color[0] / 255.0, color[1] / 255.0, color[2] / 255.0));
}

ContentWriter::OptionalBrush ContentWriter::MakeBrush(const GState& state, GState::Side side, double opacity,
                                                      const PDF::Rect& box, const Matrix2D& from_element) {
  const PDF::ColorSpace& space = state.GetColorSpace(side);
  if (!IsPatternSpace(space)) return MakeSolidBrush(ToRGB(space, state.GetColor(side)), opacity);
  const PDF::PatternColor& pattern = state.GetPattern(side);
  if (pattern.GetType() == PDF::PatternColor::e_null) return nullptr;
  // The brush needs the inverse of this matrix. Plain colours have returned by now, as they look
  // the same in any space.
  if (GetDeterminant(from_element) == 0) return std::nullopt;
  if (pattern.IsTiling()) return MakeTilingBrush(state, side, opacity, from_element);

  const PDF::Shading shading = pattern.GetShading();
  const Matrix2D to_reader = m_reader.GetPatternMatrix(&state, side == GState::e_fill) * pattern.GetMatrix();
  if (shading.HasBBox()) {
    // A gradient brush can't be cut to the shading's box, so it will do only if the element lies
    // wholly inside. The comparison is made in the pattern's space.
    if (GetDeterminant(to_reader) == 0 || !shading.GetBBox().ContainsRect(box.Transform(to_reader.Inverse())))
      return std::nullopt;
  }
  if (const auto brush = MakeGradientBrush(shading, from_element.Inverse() * to_reader, opacity, true))
    return brush;
  return std::nullopt;
}

// Draws the cell once for each pattern and colour and keeps it for the whole conversion. Opacity
// and matrix belong to the brush, so uses that differ only in these share the tile.
ContentWriter::OptionalBrush ContentWriter::MakeTilingBrush(const GState& state, GState::Side side,
                                                            double opacity, const Matrix2D& from_element) {
  const bool is_fill = side == GState::e_fill;
  const PDF::PatternColor& pattern = state.GetPattern(side);
  PDF::Rect cell = pattern.GetBBox();
  cell.Normalize();
  // A negative step makes the same lattice as a positive one.
  const double x_step = std::fabs(pattern.GetXStep()), y_step = std::fabs(pattern.GetYStep());
  if (!HasArea(cell)) return nullptr;
  if (!(x_step > 0) || !(y_step > 0)) {
    Report(std::string("Error: Invalid ") + (x_step > 0 ? 'Y' : 'X') + "Step in Tiling pattern.");
    return nullptr;
  }
  // Brushes have no tiles that overlap.
  if (cell.x2 - cell.x1 > x_step * 1.001 || cell.y2 - cell.y1 > y_step * 1.001) return std::nullopt;

  const Matrix2D to_reader = m_reader.GetPatternMatrix(&state, is_fill) * pattern.GetMatrix();
  // Patterns with colours of their own stay at black, which makes their key the same for every
  // use.
  RGB color = s_black;
  if (pattern.GetType() == PDF::PatternColor::e_uncolored_tiling_pattern) {
    if (const PDF::ColorSpace base = state.GetColorSpace(side).GetBaseColorSpace())
      color = ToRGB(base, state.GetColor(side));
  }
  // The entry exists before the tile is drawn. A failed attempt therefore isn't repeated, and a
  // pattern that paints with itself in the same colour finds no visual and gets no brush.
  const auto [entry, is_new] = m_conversion.tiles.try_emplace({pattern.GetSDFObj(), color});
  Tile& tile = entry->second;
  if (is_new) {
    auto root = std::make_shared<Layer>();
    root->box = cell;
    auto canvas = std::make_shared<xps::Canvas>();
    canvas->SetClip(MakeGeometry(cell));
    root->canvas = std::move(canvas);
    root->depth = 1;
    auto visual = std::make_shared<xps::VisualData>();
    ElementSink sink(m_conversion.context, *visual);
    // A record of its own keeps the parts and overlay of the cell off the page until the tile
    // proves usable.
    PageRecord record;
    record.to_view = m_page.to_view;
    m_reader.PatternBegin(&state, is_fill, true);
    {
      // The reader has to leave the pattern even if the writer throws. The writer is declared
      // later, so it is gone before that.
      const Common::ScopeExit end([this] { m_reader.End(); });
      ContentWriter writer(m_conversion, record, m_reader, sink, m_to_page * to_reader, root);
      writer.m_open_content = m_open_content;
      writer.m_open_content.push_back(pattern.GetSDFObj());
      writer.Run();
    }
    sink.CloseAll();
    // A cell that needs blending or a picture, or that ran into a limit, can't stand as markup, so
    // its visual is dropped.
    if (!HasArea(record.overlay) && !record.needs_picture && !m_conversion.allowance.IsUsedUp() &&
        !m_conversion.pictures.IsUsedUp()) {
      tile.visual = std::move(visual);
      tile.part_names = std::move(record.part_names);
    }
  }
  if (!tile.visual) return std::nullopt;
  if (tile.visual->GetElements().empty()) return nullptr;
  if (m_conversion.allowance.GetSpent() > s_most_copied_elements) return std::nullopt;
  // Every use is charged, not just the first, so a large tile used often ends up as pictures.
  m_conversion.allowance.SpendOnElements(tile.visual->GetElements().size());

  // The tile may have been drawn for another page, so each page that uses it has to list its
  // parts.
  m_page.part_names.insert(tile.part_names.begin(), tile.part_names.end());
  auto brush = std::make_shared<xps::VisualBrush>();
  // The period is the step, not the cell: a cell of 8 with a step of 10 leaves a gap of 2. View
  // box and port are equal, so the transform alone does the scaling.
  const PDF::Rect period(cell.x1, cell.y1, cell.x1 + x_step, cell.y1 + y_step);
  brush->SetViewBox(period);
  brush->SetViewPort(period);
  brush->SetTileMode(xps::e_tile);
  brush->SetOpacity(opacity);
  brush->SetTransform(xps::Matrix2D(from_element.Inverse() * to_reader));
  brush->SetVisualData(tile.visual);
  return brush;
}

}  // namespace flx::pdf2xps
