#include "PDF2XPS/Paint/ContentWriter.h"

#include <algorithm>
#include <cmath>

#include "Common/Exception.h"
#include "Common/Geometry/PointMath.h"
#include "Common/Numbers.h"
#include "Common/ScopeExit.h"
#include "Filters/Filter.h"
#include "PDF/Content/Element.h"
#include "PDF/Content/PathWalker.h"
#include "PDF/Content/Read/IElementReader.h"
#include "PDF/Image/Files/ImageExport.h"
#include "PDF/Image/Image.h"
#include "PDF2XPS/Paint/Corners.h"
#include "PDF2XPS/Paint/Gradients.h"
#include "PDF2XPS/Paint/Outline.h"
#include "PDF2XPS/TextListener.h"
#include "SDF/Values.h"
#include "XPS/Elements/Brush.h"
#include "XPS/Elements/Path.h"
#include "XPS/Elements/PathGeometry.h"
#include "XPS/Elements/VisualData.h"

namespace flx::pdf2xps {
namespace {

using Common::Matrix2D;
using Common::Point;
using PDF::Element;
using PDF::GState;

// Viewers give up on deeper nesting.
constexpr int s_deepest_layer = 100;
// As the allowance counts.
constexpr std::uint64_t s_most_copied_elements = 10'000'000;
constexpr RGB s_black = {};

bool HasArea(const PDF::Rect& box) { return box.x1 < box.x2 && box.y1 < box.y2; }

// Whether the colour goes onto the colorant that no device has.
bool IsUnseen(const PDF::ColorSpace& space) {
  const auto type = space.GetType();
  return (type == PDF::ColorSpace::e_separation || type == PDF::ColorSpace::e_device_n) && space.IsNone();
}

bool IsPatternSpace(const PDF::ColorSpace& space) { return space.GetType() == PDF::ColorSpace::e_pattern; }

RGB ToRGB(const PDF::ColorSpace& space, PDF::ColorPt color) {
  // The nearest colour of a palette, as the renderer has it.
  if (space.GetType() == PDF::ColorSpace::e_indexed)
    color[0] = std::floor(Common::Clip(color[0] + 0.5, 0, std::clamp(space.GetHighVal(), 0, 255)));
  PDF::ColorPt rgb;
  space.Convert2RGB(color, rgb);
  return {Common::ToRoundedByte(rgb[0]), Common::ToRoundedByte(rgb[1]), Common::ToRoundedByte(rgb[2])};
}

// Whether the mask lets nothing through beside the box of its group. Many say so with a black backdrop.
bool HidesOutside(const PDF::SoftMask& mask) {
  PDF::ColorPt backdrop;
  return !mask.GetTransferFunction() && (mask.IsAlpha() || !mask.GetBackdropColor(backdrop) ||
                                         ToRGB(mask.GetColorSpace(), backdrop) == s_black);
}

bool Blends(const GState& state) {
  return state.GetBlendMode() != GState::e_bl_normal && state.GetBlendMode() != GState::e_bl_compatible;
}

double GetDeterminant(const Matrix2D& m) { return m.m_a * m.m_d - m.m_b * m.m_c; }

// Whether lines are as wide in all directions.
bool KeepsShapes(const Matrix2D& m) {
  const double tolerance = 1e-5 * (std::fabs(m.m_a) + std::fabs(m.m_b));
  return (std::fabs(m.m_a - m.m_d) <= tolerance && std::fabs(m.m_b + m.m_c) <= tolerance) ||
         (std::fabs(m.m_a + m.m_d) <= tolerance && std::fabs(m.m_b - m.m_c) <= tolerance);
}

xps::LineCap ToLineCap(GState::LineCap cap) {
  return cap == GState::e_round_cap    ? xps::e_round_cap
         : cap == GState::e_square_cap ? xps::e_square_cap
                                       : xps::e_flat_cap;
}

// A picture of both needs pixels of one size. JPEG data are copied, so nothing joins them.
bool KeepsMaskApart(const PDF::ImageBase& image, const PDF::Image& mask) {
  return PDF::IsStoredAsImageFile(image) || mask.GetImageWidth() != image.GetImageWidth() ||
         mask.GetImageHeight() != image.GetImageHeight();
}

// JPEG 2000 data can bring their own opacity, and others have been blended with a colour by it.
bool IsBoundToOpacity(const PDF::ImageBase& image, const SDF::Obj* object) {
  return (object && SDF::AsNumber(object->FindObj("SMaskInData")).value_or(0) != 0) ||
         SDF::FindArray(image.GetSoftMask(), "Matte");
}

// With a limit that not even a right angle keeps to, the corners are meant to be bevels.
bool HasMiters(const GState& state) {
  return state.GetLineJoin() == GState::e_miter_join && state.GetMiterLimit() > 1.4142;
}

// In multiples of the thickness, as the phase.
void SetDashes(xps::Path& path, const GState& state, double width) {
  std::vector<double> dashes;
  double sum = 0;
  for (const double dash : state.GetDashes()) {
    dashes.push_back(std::max(0.0, dash / width));
    sum += dashes.back();
  }
  if (!(sum > 0) || !std::isfinite(sum)) return;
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
  if (HasMiters(state))
    path.SetStrokeMiterLimit(state.GetMiterLimit());
  else
    path.SetStrokeLineJoin(state.GetLineJoin() == GState::e_round_join ? xps::e_round_join
                                                                       : xps::e_bevel_join);
  SetDashes(path, state, width);
}

// The outlines of a text, in the space of its CTM.
PDF::GlyphOutline GetTextOutline(const Element& text) {
  const GState& state = *text.GetGState();
  const PDF::Font& font = state.GetFont();
  const double scale = state.GetFontSize() / std::max<int>(1, font.GetUnitsPerEm());
  const Matrix2D from_glyph(scale * state.GetHorizontalScale() / 100, 0, 0, -scale, 0, 0);
  PDF::GlyphOutline result, glyph;
  for (PDF::CharIterator it = text.GetCharIterator(); it.HasNext(); ++it) {
    if (!font.GetGlyphPath(it->char_code, glyph, true)) continue;
    glyph.Transform(text.GetTextMatrix() * Matrix2D(1, 0, 0, 1, it->x, it->y) * from_glyph);
    result.operators.insert(result.operators.end(), glyph.operators.begin(), glyph.operators.end());
    result.points.insert(result.points.end(), glyph.points.begin(), glyph.points.end());
  }
  return result;
}

}  // namespace

// Text that clips what follows its text object. In the space of the layer.
struct ContentWriter::TextClip {
  PDF::GlyphOutline outline;
};

struct ContentWriter::RecentClip {
  LayerPtr parent, result;
  std::vector<std::uint8_t> types;
  std::vector<double> points;
  Matrix2D matrix;
  bool is_non_zero = false;
};

struct ContentWriter::Mask {
  const SDF::Obj* object;
  Matrix2D matrix;
  PDF::Rect box;
  // Null when the mask hides everything.
  std::shared_ptr<const xps::Brush> brush;
};

ContentWriter::ContentWriter(Conversion& conversion, PageRecord& page, PDF::IElementReader& reader,
                             ElementSink& sink, const Matrix2D& to_page, LayerPtr layer)
    : m_conversion(conversion),
      m_page(page),
      m_reader(reader),
      m_sink(sink),
      m_to_page(to_page),
      m_root(std::move(layer)) {}

ContentWriter::~ContentWriter() = default;

void ContentWriter::Run() {
  ProcessElements(m_root);
  EndRun();
}

void ContentWriter::RunForm(const SDF::Obj* form) {
  m_open_content.push_back(form);
  Run();
  m_open_content.pop_back();
}

void ContentWriter::Report(const std::string& message) const {
  if (m_conversion.report) m_conversion.report(message);
}

void ContentWriter::ProcessElements(LayerPtr layer) {
  Level level{std::move(layer), {}, nullptr};
  const PDF::ContentErrorHandler on_error = [this](const Common::Exception& error) {
    Report("Error: " + error.GetMessage());
  };
  while (m_page.element_count <= m_page.most_elements) {
    Element* const element = PDF::NextSkippingErrors(m_reader, on_error);
    if (!element) return;
    m_conversion.allowance.Spend(1, m_open_content.size());
    try {
      ProcessElement(*element, level);
    } catch (const Common::BadAllocException&) {
      throw;
    } catch (const Common::Exception& error) {
      if (m_sink.IsBroken()) throw;
      Report("Error: " + error.GetMessage());
    }
  }
}

void ContentWriter::ProcessElement(Element& element, Level& level) {
  if (element.GetType() != Element::e_text) m_text_mask_layer = nullptr;
  switch (element.GetType()) {
    case Element::e_path:
      return ProcessPath(element, level);
    case Element::e_text:
      return ProcessText(element, level);
    case Element::e_text_end:
      if (const auto clip = std::move(level.text_clip))
        level.layer = AddClip(level.layer, {clip->outline.operators, clip->outline.points}, {}, true);
      return;
    case Element::e_image:
    case Element::e_inline_image:
      if (IsVisible(element, level.layer)) ProcessImage(element, level.layer);
      return;
    case Element::e_shading:
      if (IsVisible(element, level.layer)) ProcessShading(element, level.layer);
      return;
    case Element::e_form:
      if (element.IsOCVisible()) ProcessForm(element, level.layer);
      return;
    case Element::e_group_begin:
      level.saved.push_back(level.layer);
      return;
    case Element::e_group_end:
      if (level.saved.empty()) return;
      level.layer = std::move(level.saved.back());
      level.saved.pop_back();
      return;
    default:
      return;
  }
}

bool ContentWriter::IsVisible(const Element& element, const LayerPtr& layer) const {
  if (!element.IsOCVisible() || !HasArea(layer->box)) return false;
  PDF::Rect box;
  if (element.GetType() == Element::e_shading || !element.GetBBox(box)) return true;
  box.Normalize();
  return box.Meets(layer->box);
}

// --- What lies around

LayerPtr ContentWriter::AddClip(const LayerPtr& layer, PDF::PathView path, const Matrix2D& matrix,
                                bool is_non_zero) {
  if (!HasArea(layer->box)) return layer;
  if (!mp_recent_clip) mp_recent_clip = std::make_unique<RecentClip>();
  RecentClip& recent = *mp_recent_clip;
  if (recent.parent == layer && recent.matrix == matrix && recent.is_non_zero == is_non_zero &&
      std::equal(path.types.begin(), path.types.end(), recent.types.begin(), recent.types.end()) &&
      std::equal(path.points.begin(), path.points.end(), recent.points.begin(), recent.points.end()))
    return recent.result;

  auto clip = std::make_shared<Layer>();
  clip->parent = layer;
  clip->depth = layer->depth + 1;
  const std::optional<PDF::Rect> rect = AsRectangle(path, matrix);
  PDF::Rect box = rect.value_or(PDF::Rect());
  if (!rect && PDF::GetPathBBox(path, box)) box = PDF::TransformRectBBox(matrix, box);
  clip->box.IntersectRect(layer->box, box);
  if (rect && rect->ContainsRect(layer->box)) return layer;
  // One rectangle in another is a third.
  if (rect && layer->is_box) {
    clip->parent = layer->parent;
    clip->depth = layer->depth;
  }
  clip->is_box = rect.has_value();
  if (clip->depth > s_deepest_layer) {
    Report("Too many nested canvases.  This may be caused by an error in the PDF File");
    m_page.needs_picture = true;
    clip->box = {};
  }
  auto canvas = std::make_shared<xps::Canvas>();
  if (HasArea(clip->box))
    canvas->SetClip(rect ? MakeGeometry(clip->box) : MakeGeometry(path, matrix, is_non_zero));
  clip->canvas = std::move(canvas);
  recent = {
      layer,  clip,       {path.types.begin(), path.types.end()}, {path.points.begin(), path.points.end()},
      matrix, is_non_zero};
  return clip;
}

LayerPtr ContentWriter::AddGroup(const LayerPtr& layer, double opacity,
                                 std::shared_ptr<const xps::Brush> mask, std::string_view blend_mode) {
  auto group = std::make_shared<Layer>();
  group->parent = layer;
  group->depth = layer->depth + 1;
  group->box = layer->box;
  auto canvas = std::make_shared<xps::Canvas>();
  canvas->SetOpacity(opacity);
  canvas->SetOpacityMask(std::move(mask));
  canvas->SetBlendMode(std::string(blend_mode));
  group->canvas = std::move(canvas);
  return group;
}

LayerPtr ContentWriter::PrepareLayer(Element& element, const LayerPtr& layer) {
  std::shared_ptr<const xps::Brush> mask;
  if (!FindMask(element, GetPaintedBox(element, layer), mask)) return nullptr;
  if (!mask) return layer;
  // Pieces of text don't cover each other, so they may share the mask.
  const bool is_text = element.GetType() == Element::e_text;
  if (is_text && m_text_mask_layer && m_text_mask_layer->parent == layer &&
      m_text_mask_layer->canvas->GetOpacityMask() == mask.get())
    return m_text_mask_layer;
  LayerPtr group = AddGroup(layer, 1, std::move(mask));
  m_text_mask_layer = is_text ? group : nullptr;
  return group;
}

// False when the mask hides all that the element paints, which lies in the area.
bool ContentWriter::FindMask(Element& element, PDF::Rect area, std::shared_ptr<const xps::Brush>& mask) {
  const GState& state = *element.GetGState();
  const PDF::SoftMask* const soft_mask = state.GetSoftMask();
  if (!soft_mask || !soft_mask->IsValid()) return true;
  const Matrix2D& matrix = state.GetSoftMaskTransform();
  PDF::Rect whole = m_root->box, form_box;
  if (HidesOutside(*soft_mask) && soft_mask->GetBBox(form_box) &&
      !whole.IntersectRect(m_root->box, form_box.Transform(matrix * soft_mask->GetMatrix())))
    return false;
  if (!area.IntersectRect(PDF::Rect(area), whole)) return false;

  auto known = std::find_if(m_masks.begin(), m_masks.end(), [&](const Mask& other) {
    return other.object == soft_mask->GetSDFObj() && other.matrix == matrix;
  });
  if (known == m_masks.end()) {
    // Many objects come with a mask of their own.
    known = m_masks.insert(known, {soft_mask->GetSDFObj(), matrix, area, nullptr});
  } else if (known->box.ContainsRect(area)) {
    mask = known->brush;
    return mask != nullptr;
  } else {
    *known = {soft_mask->GetSDFObj(), matrix, whole, nullptr};
  }
  const Picture picture =
      m_conversion.pictures.DrawSoftMask(m_reader, element, PixelGrid(known->box, GetPixelsPerUnit()));
  if (picture.part_name.empty()) return false;
  m_page.part_names.insert(picture.part_name);
  mask = known->brush = pdf2xps::MakeBrush(picture);
  return true;
}

// Where the element can be seen, with a margin for soft edges. Without area when that is nowhere.
PDF::Rect ContentWriter::GetPaintedBox(const Element& element, const LayerPtr& layer) const {
  PDF::Rect box;
  if (element.GetType() == Element::e_shading || element.GetType() == Element::e_form ||
      !element.GetBBox(box))
    return layer->box;
  box.Normalize();
  box.Inflate(2 / GetPixelsPerUnit());
  // Accents and flourishes may reach beyond what the font says.
  if (element.GetType() == Element::e_text)
    box.Inflate(std::fabs(element.GetGState()->GetFontSize()) / 2 *
                Common::LargestStretch(element.GetCTM() * element.GetTextMatrix()));
  PDF::Rect painted;
  painted.IntersectRect(layer->box, box);
  return painted;
}

void ContentWriter::AddToOverlay(const PDF::Rect& box) {
  PDF::Rect page_box = box.Transform(m_to_page);
  if (HasArea(m_page.overlay)) page_box.Unite(m_page.overlay);
  m_page.overlay = page_box;
}

void ContentWriter::CheckBlending(const Element& element, const LayerPtr& layer) {
  const GState& state = *element.GetGState();
  const bool overprints =
      m_page.simulates_overprint && (state.GetFillOverprint() || state.GetStrokeOverprint());
  if (!Blends(state) && !overprints) return;
  const PDF::Rect box = GetPaintedBox(element, layer);
  if (!HasArea(box)) return;
  AddToOverlay(box);
  const PDF::Rect page_box = box.Transform(m_to_page);
  m_page.blended_area += std::fabs((page_box.x2 - page_box.x1) * (page_box.y2 - page_box.y1));
}

std::string_view ContentWriter::GetBlendName(const GState& state) const {
  constexpr std::string_view names[] = {"",           "",        "multiply",    "screen",     "difference",
                                        "darken",     "lighten", "color-dodge", "color-burn", "exclusion",
                                        "hard-light", "overlay", "soft-light",  "luminosity", "hue",
                                        "saturation", "color"};
  const auto mode = static_cast<std::size_t>(state.GetBlendMode());
  return m_conversion.context.HasPrivateMarkup() && mode < std::size(names) ? names[mode] : "";
}

double ContentWriter::GetPixelsPerUnit() const {
  return m_conversion.context.m_settings.m_dpi / 72.0 * Common::LargestStretch(m_to_page);
}

void ContentWriter::Write(const xps::Element& element, const LayerPtr& layer) {
  // Text that can't be seen may lie on either side.
  if (!m_run.IsInvisible()) EndRun();
  m_sink.Write(element, layer);
  ++m_page.element_count;
}

// --- Paths

void ContentWriter::ProcessPath(Element& path, Level& level) {
  if ((path.IsFilled() || path.IsStroked()) && IsVisible(path, level.layer))
    PaintShape(path, {path.GetPath(), path.IsFilled(), path.IsStroked(), path.IsWindingFill()}, level.layer);
  // Also when the layer of optional content that it stands in is hidden.
  if (path.IsClippingPath())
    level.layer = AddClip(level.layer, path.GetPath(), path.GetCTM(), path.IsClipWindingFill());
}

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
  const double pixels = m_conversion.context.m_settings.m_dpi * stretch / 96;
  const bool fills = shape.fills && fill_opacity > 0 && !IsUnseen(state.GetFillColorSpace());
  const bool strokes = shape.strokes && stroke_opacity > 0 && pixels > 0 && std::isfinite(pixels) &&
                       !IsUnseen(state.GetStrokeColorSpace());
  if (!fills && !strokes) return true;

  xps::Path path;
  // Their overlap must not be denser than the rest.
  if (fills && strokes && fill_opacity < 1 && stroke_opacity < 1) {
    const double common = std::max(fill_opacity, stroke_opacity);
    path.SetOpacity(common);
    fill_opacity /= common;
    stroke_opacity /= common;
  }
  // A pen that isn't round needs the space it is round in.
  const bool keeps_space = strokes && !KeepsShapes(ctm);
  const Matrix2D from_path = keeps_space ? ctm : Matrix2D();
  PDF::PathView outline = shape.path;
  PDF::GlyphOutline blunt_outline;
  PDF::Rect box = layer->box;
  element.GetBBox(box);
  if (fills) {
    const OptionalBrush brush = MakeBrush(state, GState::e_fill, fill_opacity, box, from_path);
    if (!brush) return false;
    path.SetFill(*brush);
  }
  if (strokes) {
    const OptionalBrush brush = MakeBrush(state, GState::e_stroke, stroke_opacity, box, from_path);
    if (!brush) return false;
    path.SetStroke(*brush);
    double width = state.GetLineWidth();
    if (width != 1 && (m_conversion.thickens_lines || width <= 0)) width = std::max(width, 0.75 / pixels);
    SetStrokeAttributes(path, state, width, keeps_space ? 1 : std::sqrt(std::fabs(GetDeterminant(ctm))));
    if (HasMiters(state)) blunt_outline = BluntSharpCorners(shape.path, state.GetMiterLimit(), width);
    if (!blunt_outline.operators.empty()) outline = {blunt_outline.operators, blunt_outline.points};
  }
  if (!path.GetFill() && !path.GetStroke()) return true;
  path.SetBlendMode(std::string(GetBlendName(state)));
  const bool shows_dots = strokes && state.GetLineCap() == GState::e_round_cap;
  path.SetPathData(MakeGeometry(outline, keeps_space ? Matrix2D() : ctm, shape.is_non_zero, shows_dots));
  if (path.GetPathData()->IsEmpty()) return true;
  if (keeps_space) path.SetRenderTransform(xps::Matrix2D(ctm));
  if (const LayerPtr target = PrepareLayer(element, layer)) Write(path, target);
  return true;
}

void ContentWriter::PaintPicture(Element& element, const LayerPtr& layer) {
  const PDF::Rect box = GetPaintedBox(element, layer);
  if (!HasArea(box)) return;
  const Picture picture =
      m_conversion.pictures.DrawElement(m_reader, element, PixelGrid(box, GetPixelsPerUnit()));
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
  if (GetDeterminant(from_element) == 0) return std::nullopt;
  if (pattern.IsTiling()) return MakeTilingBrush(state, side, opacity, from_element);

  const PDF::Shading shading = pattern.GetShading();
  const Matrix2D to_reader = m_reader.GetPatternMatrix(&state, side == GState::e_fill) * pattern.GetMatrix();
  if (shading.HasBBox()) {
    if (GetDeterminant(to_reader) == 0 || !shading.GetBBox().ContainsRect(box.Transform(to_reader.Inverse())))
      return std::nullopt;
  }
  if (const auto brush = MakeGradientBrush(shading, from_element.Inverse() * to_reader, opacity, true))
    return brush;
  return std::nullopt;
}

ContentWriter::OptionalBrush ContentWriter::MakeTilingBrush(const GState& state, GState::Side side,
                                                            double opacity, const Matrix2D& from_element) {
  const bool is_fill = side == GState::e_fill;
  const PDF::PatternColor& pattern = state.GetPattern(side);
  PDF::Rect cell = pattern.GetBBox();
  cell.Normalize();
  const double x_step = std::fabs(pattern.GetXStep()), y_step = std::fabs(pattern.GetYStep());
  if (!HasArea(cell)) return nullptr;
  if (!(x_step > 0) || !(y_step > 0)) {
    Report(std::string("Error: Invalid ") + (x_step > 0 ? 'Y' : 'X') + "Step in Tiling pattern.");
    return nullptr;
  }
  // Brushes have no tiles that overlap.
  if (cell.x2 - cell.x1 > x_step * 1.001 || cell.y2 - cell.y1 > y_step * 1.001) return std::nullopt;

  const Matrix2D to_reader = m_reader.GetPatternMatrix(&state, is_fill) * pattern.GetMatrix();
  RGB color = s_black;
  if (pattern.GetType() == PDF::PatternColor::e_uncolored_tiling_pattern) {
    if (const PDF::ColorSpace base = state.GetColorSpace(side).GetBaseColorSpace())
      color = ToRGB(base, state.GetColor(side));
  }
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
    PageRecord record;
    record.to_view = m_page.to_view;
    m_reader.PatternBegin(&state, is_fill, true);
    {
      const Common::ScopeExit end([this] { m_reader.End(); });
      ContentWriter writer(m_conversion, record, m_reader, sink, m_to_page * to_reader, root);
      writer.m_open_content = m_open_content;
      writer.m_open_content.push_back(pattern.GetSDFObj());
      writer.Run();
    }
    sink.CloseAll();
    if (!HasArea(record.overlay) && !record.needs_picture && !m_conversion.allowance.IsUsedUp() &&
        !m_conversion.pictures.IsUsedUp()) {
      tile.visual = std::move(visual);
      tile.part_names = std::move(record.part_names);
    }
  }
  if (!tile.visual) return std::nullopt;
  if (tile.visual->GetElements().empty()) return nullptr;
  if (m_conversion.allowance.GetSpent() > s_most_copied_elements) return std::nullopt;
  m_conversion.allowance.Spend(tile.visual->GetElements().size(), 2);

  m_page.part_names.insert(tile.part_names.begin(), tile.part_names.end());
  auto brush = std::make_shared<xps::VisualBrush>();
  const PDF::Rect period(cell.x1, cell.y1, cell.x1 + x_step, cell.y1 + y_step);
  brush->SetViewBox(period);
  brush->SetViewPort(period);
  brush->SetTileMode(xps::e_tile);
  brush->SetOpacity(opacity);
  brush->SetTransform(xps::Matrix2D(from_element.Inverse() * to_reader));
  brush->SetVisualData(tile.visual);
  return brush;
}

// --- Images, shadings and forms

// Null for an image that is missing, as has been reported.
std::shared_ptr<xps::ImageBrush> ContentWriter::MakeImageBrush(const PDF::ImageBase& image,
                                                               const SDF::Obj* object,
                                                               ImageParts::Variant variant,
                                                               const RGB& color) {
  ImageParts& images = m_conversion.images;
  const bool is_stencil = variant == ImageParts::e_stencil;
  if (is_stencil && m_conversion.pictures.IsUsedUp()) return nullptr;
  const std::size_t count = images.CountPending();
  const ImageParts::Entry part = images.Add(image, object, variant, color);
  // A stencil becomes another part in each colour. Its pixels are bits.
  if (is_stencil && images.CountPending() > count)
    m_conversion.pictures.Spend(double(part.width) * part.height / 8);
  if (part.part_name.empty()) return nullptr;
  m_page.part_names.insert(part.part_name);
  return pdf2xps::MakeBrush({part.part_name, {0, 0, 1, 1}, part.width, part.height});
}

// Told once. Inline images can't lack any: their data end where that many are read.
bool ContentWriter::LacksSamples(const PDF::ImageBase& image, const SDF::Obj* object) {
  if (!object || PDF::IsStoredAsImageFile(image)) return false;
  const auto [known, is_new] = m_conversion.damaged_images.try_emplace(object);
  if (!is_new) return known->second;
  const std::uint64_t row_size =
      (std::uint64_t{1} * image.GetImageWidth() * image.GetComponentNum() * image.GetBitsPerComponent() + 7) /
      8;
  const std::unique_ptr<Filters::Filter> samples = image.GetImageData();
  std::uint64_t missing = row_size * image.GetImageHeight();
  for (std::uint64_t size = samples->Size(); size > 0 && missing > 0; size = samples->Size()) {
    missing -= std::min(size, missing);
    samples->Consume(size);
  }
  // Many images end a byte or two early, which nobody sees.
  known->second = missing > row_size;
  if (known->second) Report("Error: A part of an image is missing");
  return known->second;
}

void ContentWriter::ProcessImage(Element& image, const LayerPtr& layer) {
  const GState& state = *image.GetGState();
  const int width = image.GetImageWidth(), height = image.GetImageHeight();
  const double opacity = Common::Clip(state.GetFillOpacity(), 0, 1);
  if (width <= 0 || height <= 0 || opacity == 0 || GetDeterminant(image.GetCTM()) == 0) return;
  const bool is_stencil = image.IsImageMask();
  if (IsUnseen(is_stencil ? state.GetFillColorSpace() : image.GetImageColorSpace())) return;
  CheckBlending(image, layer);
  const bool is_inline = image.GetType() == Element::e_inline_image;
  const SDF::Obj* const object = is_inline ? nullptr : image.GetXObject();
  if ((is_stencil && IsPatternSpace(state.GetFillColorSpace())) || IsBoundToOpacity(image, object))
    return PaintPicture(image, layer);
  // The renderer leaves out what is missing, where a file of the image would have to be black.
  if (LacksSamples(image, object)) return PaintPicture(image, layer);

  SDF::Obj* const mask = image.GetSoftMask() ? image.GetSoftMask() : image.GetMask();
  const bool has_mask = !is_stencil && mask && (mask->IsStream() || mask->IsArray());
  const bool keeps_apart = has_mask && mask->IsStream() && KeepsMaskApart(image, PDF::Image(mask));
  const RGB color = is_stencil ? ToRGB(state.GetFillColorSpace(), state.GetFillColor()) : s_black;
  const ImageParts::Variant variant = is_stencil                 ? ImageParts::e_stencil
                                      : has_mask && !keeps_apart ? ImageParts::e_with_masks
                                                                 : ImageParts::e_opaque;
  const auto brush = MakeImageBrush(image, object, variant, color);
  if (!brush) return;
  brush->SetOpacity(opacity);
  xps::Path path;
  path.SetFill(brush);
  if (keeps_apart) {
    const PDF::Image mask_image(mask);
    const auto mask_brush = MakeImageBrush(
        mask_image, mask, mask_image.IsImageMask() ? ImageParts::e_stencil : ImageParts::e_as_alpha, s_black);
    if (!mask_brush) return;
    path.SetOpacityMask(mask_brush);
  }
  path.SetPathData(MakeGeometry({0, 0, 1, 1}));
  path.SetBlendMode(std::string(GetBlendName(state)));
  // The first row is the highest.
  path.SetRenderTransform(xps::Matrix2D(image.GetCTM() * Matrix2D(1, 0, 0, -1, 0, 1)));
  // An image's own soft mask takes the place of the state's.
  if (const LayerPtr target = image.GetSoftMask() ? layer : PrepareLayer(image, layer)) Write(path, target);
}

void ContentWriter::ProcessShading(Element& element, const LayerPtr& layer) {
  const GState& state = *element.GetGState();
  const double opacity = Common::Clip(state.GetFillOpacity(), 0, 1);
  if (opacity == 0) return;
  CheckBlending(element, layer);
  const PDF::Shading shading = element.GetShading();
  const auto brush = MakeGradientBrush(shading, element.GetCTM(), opacity, false);
  if (!brush) return PaintPicture(element, layer);
  LayerPtr clipped = layer;
  if (shading.HasBBox()) {
    const PDF::Rect box = shading.GetBBox();
    const double points[] = {box.x1, box.y1, box.x2 - box.x1, box.y2 - box.y1};
    const std::uint8_t type = PDF::e_rect;
    clipped = AddClip(layer, {{&type, 1}, points}, element.GetCTM(), true);
    if (!HasArea(clipped->box)) return;
  }
  xps::Path path;
  path.SetPathData(MakeGeometry(clipped->box));
  path.SetFill(brush);
  path.SetBlendMode(std::string(GetBlendName(state)));
  if (const LayerPtr target = PrepareLayer(element, clipped)) Write(path, target);
}

template <class Begin>
void ContentWriter::ProcessNested(const SDF::Obj* content, const LayerPtr& layer, Begin&& begin) {
  if (std::find(m_open_content.begin(), m_open_content.end(), content) != m_open_content.end()) return;
  if (m_conversion.allowance.IsUsedUp()) return;
  m_conversion.allowance.SpendOnStream(m_open_content.size());
  begin();
  m_open_content.push_back(content);
  const Common::ScopeExit end([this] {
    m_open_content.pop_back();
    m_reader.End();
  });
  ProcessElements(layer);
}

void ContentWriter::ProcessForm(Element& element, const LayerPtr& layer) {
  const PDF::FormXObj& form = *element.GetFormXObj();
  LayerPtr inner = layer;
  PDF::Rect box;
  if (form.GetBBox(box)) {
    const double points[] = {box.x1, box.y1, box.x2 - box.x1, box.y2 - box.y1};
    const std::uint8_t type = PDF::e_rect;
    inner = AddClip(layer, {{&type, 1}, points}, element.GetCTM() * form.GetMatrix(), true);
  }
  if (!HasArea(inner->box)) return;
  bool is_isolated = false, is_knockout = false;
  if (!form.IsTransparencyGroup(is_isolated, is_knockout))
    return ProcessNested(element.GetXObject(), inner, [this] { m_reader.FormBegin(); });

  CheckBlending(element, inner);
  if (is_knockout) AddToOverlay(inner->box);
  const double opacity = Common::Clip(element.GetGState()->GetFillOpacity(), 0, 1);
  std::shared_ptr<const xps::Brush> mask;
  if (opacity == 0 || !FindMask(element, inner->box, mask)) return;
  const std::string_view blend_mode = GetBlendName(*element.GetGState());
  if (opacity < 1 || mask || !blend_mode.empty())
    inner = AddGroup(inner, opacity, std::move(mask), blend_mode);
  ProcessNested(element.GetXObject(), inner, [this] { m_reader.GroupFormBegin(); });
}

// --- Text

void ContentWriter::ProcessText(Element& text, Level& level) {
  const GState& state = *text.GetGState();
  if (!state.GetFont() || !text.GetCharIterator().HasNext()) return;
  const GState::TextRenderingMode mode = state.GetTextRenderMode();
  if (state.GetFont().GetType() == PDF::Font::e_Type3) {
    if (mode == GState::e_clip_text || !IsVisible(text, level.layer)) return;
    if (mode != GState::e_invisible_text) ProcessType3Text(text, level.layer);
    if (RemovesGlyphs(text)) return TellListener(text, 0);
    // Readers can't select drawings, so there is a copy of blank glyphs.
    return PaintGlyphs(text, level.layer, nullptr);
  }

  const bool is_visible = IsVisible(text, level.layer);
  const bool fills = PDF::IsFillingMode(mode), strokes = PDF::IsStrokingMode(mode);
  const bool has_glyphs = !RemovesGlyphs(text);
  const bool is_plain = has_glyphs && fills && !IsPatternSpace(state.GetFillColorSpace()) &&
                        !IsUnseen(state.GetFillColorSpace()) && state.GetFillOpacity() > 0 &&
                        !(strokes && state.GetFillOpacity() < 1);
  const bool needs_outline = (is_visible && (strokes || (fills && !is_plain))) || PDF::IsClippingMode(mode);
  const PDF::GlyphOutline outline = needs_outline ? GetTextOutline(text) : PDF::GlyphOutline();
  if (is_visible) {
    std::shared_ptr<const xps::Brush> fill;
    if (is_plain) {
      CheckBlending(text, level.layer);
      fill = MakeSolidBrush(ToRGB(state.GetFillColorSpace(), state.GetFillColor()),
                            Common::Clip(state.GetFillOpacity(), 0, 1));
    }
    if (has_glyphs)
      PaintGlyphs(text, level.layer, std::move(fill));
    else
      TellListener(text, 0);
    if ((strokes || (fills && !is_plain)) && !outline.points.empty())
      PaintShape(text, {{outline.operators, outline.points}, fills && !is_plain, strokes, true}, level.layer);
  }
  if (!PDF::IsClippingMode(mode)) return;
  if (!level.text_clip) level.text_clip = std::make_unique<TextClip>();
  PDF::GlyphOutline& clip = level.text_clip->outline;
  const std::size_t start = clip.points.size();
  clip.operators.insert(clip.operators.end(), outline.operators.begin(), outline.operators.end());
  clip.points.insert(clip.points.end(), outline.points.begin(), outline.points.end());
  for (std::size_t i = start; i + 1 < clip.points.size(); i += 2)
    text.GetCTM().Map(clip.points[i], clip.points[i + 1]);
}

// Whether the text may only be outlines: some viewers can't place glyphs that are turned, slanted or
// stretched.
bool ContentWriter::RemovesGlyphs(const Element& text) const {
  if (!m_conversion.context.m_settings.m_removes_rotated_text) return false;
  const Matrix2D matrix = m_page.to_view * m_to_page * text.GetCTM() * text.GetTextMatrix() *
                          Matrix2D(text.GetGState()->GetHorizontalScale() / 100, 0, 0, 1, 0, 0);
  return !KeepsShapes(matrix) || std::fabs(matrix.m_b) > 1e-5 * std::fabs(matrix.m_a);
}

void ContentWriter::PaintGlyphs(Element& text, const LayerPtr& layer,
                                std::shared_ptr<const xps::Brush> fill) {
  const GState& state = *text.GetGState();
  const double size = state.GetFontSize() * FontPart::GetEmSize(state.GetFont());
  const Matrix2D to_layer = text.GetCTM() * text.GetTextMatrix();
  GlyphRun::Style style;
  style.em_matrix = to_layer * Matrix2D(size * state.GetHorizontalScale() / 100, 0, 0, size, 0, 0);
  style.em_matrix.m_h = style.em_matrix.m_v = 0;
  const double area = GetDeterminant(style.em_matrix);
  if (!(std::fabs(area) > 1e-10) || !std::isfinite(area)) return;
  style.layer = PrepareLayer(text, layer);
  if (!style.layer) return;
  style.is_invisible = !fill;
  if (fill) style.blend_mode = GetBlendName(state);
  if (!fill && !m_invisible_brush)
    m_invisible_brush = std::make_shared<xps::SolidColorBrush>(xps::Color::ColorFromRGB(0, 0, 0, 0));
  style.fill = fill ? std::move(fill) : m_invisible_brush;
  style.is_vertical = !state.GetFont().IsHorizontalMode();
  std::size_t glyph_count = 0;
  for (PDF::CharIterator it = text.GetCharIterator(); it.HasNext(); ++it) {
    const FontParts::Entry entry = m_conversion.fonts.Find(state.GetFont(), it->char_code);
    if (!entry.record) continue;
    ++glyph_count;
    m_page.part_names.insert(entry.part->GetPartName());
    style.font = entry.part;
    const Point place = to_layer * Point{it->x, it->y};
    if (m_run.Append(style, *entry.record, place)) continue;
    EndRun();
    m_run.Append(style, *entry.record, place);
  }
  TellListener(text, glyph_count);
  ++m_page.element_count;
}

void ContentWriter::TellListener(const Element& text, std::size_t glyph_count) const {
  if (m_conversion.text_listener && m_sink.IsPage())
    m_conversion.text_listener->OnText(text, glyph_count, m_to_page.IsIdentity());
}

void ContentWriter::ProcessType3Text(Element& text, const LayerPtr& layer) {
  for (PDF::CharIterator it = text.GetCharIterator(); it.HasNext(); ++it) {
    const SDF::Obj* const procedure = text.GetGState()->GetFont().GetType3GlyphStream(it->char_code);
    if (procedure) ProcessNested(procedure, layer, [&] { m_reader.Type3FontBegin(&*it); });
  }
}

}  // namespace flx::pdf2xps
