// What lies around the elements: clips, groups and masks.
#include <algorithm>
#include <cmath>

#include "Common/Geometry/PointMath.h"
#include "PDF/Content/Element.h"
#include "PDF/Content/PathWalker.h"
#include "PDF2XPS/Paint/ContentState.h"
#include "PDF2XPS/Paint/Outline.h"
#include "XPS/Elements/Brush.h"

namespace flx::pdf2xps {
namespace {

using Common::Matrix2D;
using PDF::Element;
using PDF::GState;

// Viewers give up on deeper nesting.
constexpr int s_deepest_layer = 100;

// Whether the mask lets nothing through beside the box of its group. Many say so with a black backdrop.
bool HidesOutside(const PDF::SoftMask& mask) {
  PDF::ColorPt backdrop;
  // A transfer function could turn the nothing outside into something, so a mask with one never
  // counts. Without one, an alpha mask is clear out there, and so is a luminosity mask whose
  // backdrop is black or not given.
  return !mask.GetTransferFunction() && (mask.IsAlpha() || !mask.GetBackdropColor(backdrop) ||
                                         ToRGB(mask.GetColorSpace(), backdrop) == s_black);
}

// Compatible is PDF's old synonym of Normal, so neither mixes with what lies beneath.
bool Blends(const GState& state) {
  return state.GetBlendMode() != GState::e_bl_normal && state.GetBlendMode() != GState::e_bl_compatible;
}

}  // namespace

// Gives back a layer the caller already has wherever it can: the same one when the clip changes
// nothing, or the last result when the same clip is asked for again. Callers must go on with what
// is returned and not count on a new layer.
LayerPtr ContentWriter::AddClip(const LayerPtr& layer, PDF::PathView path, const Matrix2D& matrix,
                                bool is_non_zero) {
  if (!HasArea(layer->box)) return layer;
  if (!mp_recent_clip) mp_recent_clip = std::make_unique<RecentClip>();
  RecentClip& recent = *mp_recent_clip;
  // The parent is compared as an object, the path by its contents. Types and points are copied
  // into the record because the view's data needn't outlive the call.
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
  // For a shape that isn't a rectangle the box is only a bound, and the geometry of the canvas
  // does the exact cutting.
  clip->box.IntersectRect(layer->box, box);
  // For example, a clip from -10 to 700 both ways around a layer that ends at 612 by 792 cuts
  // nothing and would only cost a level of nesting.
  if (rect && rect->ContainsRect(layer->box)) return layer;
  // One rectangle in another is a third.
  if (rect && layer->is_box) {
    // The new layer takes the place of the old one beside it, so repeated rectangles don't get
    // deeper. That works only because a layer marked as a box carries nothing but its clip: an
    // opacity or a mask on its canvas would be lost here.
    clip->parent = layer->parent;
    clip->depth = layer->depth;
  }
  clip->is_box = rect.has_value();
  // Emptying the box stops the nesting as well: later clips of this layer return at the top of
  // this method, and elements in it get a painted box without area.
  if (clip->depth > s_deepest_layer) {
    Report("Too many nested canvases.  This may be caused by an error in the PDF File");
    m_page.needs_picture = true;
    clip->box = {};
  }
  auto canvas = std::make_shared<xps::Canvas>();
  // A rectangle is written as the intersection, not as given, since the canvas of a skipped parent
  // no longer cuts. With 0 to 100 around 50 to 150, this clip has to be 50 to 100 by itself.
  if (HasArea(clip->box))
    canvas->SetClip(rect ? MakeGeometry(clip->box) : MakeGeometry(path, matrix, is_non_zero));
  clip->canvas = std::move(canvas);
  // The key is the layer that was asked for, which differs from the clip's parent when a box was
  // skipped.
  recent = {
      layer,  clip,       {path.types.begin(), path.types.end()}, {path.points.begin(), path.points.end()},
      matrix, is_non_zero};
  return clip;
}

// A group cuts nothing, so it keeps the box of its layer. Its depth counts towards the limit that
// AddClip checks.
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

// Null means that the element can't be seen and must be skipped. Without a mask, the layer comes
// back as it is.
LayerPtr ContentWriter::PrepareLayer(Element& element, const LayerPtr& layer) {
  std::shared_ptr<const xps::Brush> mask;
  if (!FindMask(element, GetPaintedBox(element, layer), mask)) return nullptr;
  if (!mask) return layer;
  // Pieces of text don't cover each other, so they may share the mask.
  const bool is_text = element.GetType() == Element::e_text;
  // This compares brushes as objects, so sharing depends on FindMask handing out the brush it has
  // kept.
  if (is_text && m_text_mask_layer && m_text_mask_layer->parent == layer &&
      m_text_mask_layer->canvas->GetOpacityMask() == mask.get())
    return m_text_mask_layer;
  LayerPtr group = AddGroup(layer, 1, std::move(mask));
  // A masked element that isn't text ends the sharing, and masked text after it gets a group of
  // its own.
  m_text_mask_layer = is_text ? group : nullptr;
  return group;
}

// False when the mask hides all that the element paints, which lies in the area.
bool ContentWriter::FindMask(Element& element, PDF::Rect area, std::shared_ptr<const xps::Brush>& mask) {
  const GState& state = *element.GetGState();
  const PDF::SoftMask* const soft_mask = state.GetSoftMask();
  if (!soft_mask || !soft_mask->IsValid()) return true;
  const Matrix2D& matrix = state.GetSoftMaskTransform();
  // The part of the page where the mask can let anything through: the whole root, or less when the
  // group's box bounds it.
  PDF::Rect whole = m_root->box, form_box;
  if (HidesOutside(*soft_mask) && soft_mask->GetBBox(form_box) &&
      !whole.IntersectRect(m_root->box, form_box.Transform(matrix * soft_mask->GetMatrix())))
    return false;
  if (!area.IntersectRect(PDF::Rect(area), whole)) return false;

  // The first use draws the mask only as far as that element needs. A second use outside that box
  // draws it for the whole, which then serves the rest, so one mask under one matrix is drawn at
  // most twice.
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
  // The entry keeps its null brush, so later uses within its box are hidden too, without another
  // attempt.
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
  // Two pixels, in units of the layer: at 144 dpi and without scaling that is one unit.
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
  // The first box replaces the empty overlay, as uniting the two could draw in the empty one's
  // corner.
  if (HasArea(m_page.overlay)) page_box.Unite(m_page.overlay);
  m_page.overlay = page_box;
}

// Counts the element for the overlay before it is painted, in whichever way that happens.
void ContentWriter::CheckBlending(const Element& element, const LayerPtr& layer) {
  const GState& state = *element.GetGState();
  const bool overprints =
      m_page.simulates_overprint && (state.GetFillOverprint() || state.GetStrokeOverprint());
  if (!Blends(state) && !overprints) return;
  const PDF::Rect box = GetPaintedBox(element, layer);
  if (!HasArea(box)) return;
  AddToOverlay(box);
  const PDF::Rect page_box = box.Transform(m_to_page);
  // A sum, not a union: two blended elements on the same 100 by 50 box add 10000, though the
  // overlay doesn't grow.
  m_page.blended_area += std::fabs((page_box.x2 - page_box.x1) * (page_box.y2 - page_box.y1));
}

std::string_view ContentWriter::GetBlendName(const GState& state) const {
  // Indexed by the value of the blend mode, so the order must follow that enum: 2 gives multiply.
  // Values beyond the table give an empty name.
  constexpr std::string_view names[] = {"",           "",        "multiply",    "screen",     "difference",
                                        "darken",     "lighten", "color-dodge", "color-burn", "exclusion",
                                        "hard-light", "overlay", "soft-light",  "luminosity", "hue",
                                        "saturation", "color"};
  const auto mode = static_cast<std::size_t>(state.GetBlendMode());
  return m_conversion.context.HasPrivateMarkup() && mode < std::size(names) ? names[mode] : "";
}

// PDF has 72 units to the inch, so 144 dpi under a scale of 3 makes 6 pixels. The largest stretch
// counts, so that no direction gets too few.
double ContentWriter::GetPixelsPerUnit() const {
  return m_conversion.context.m_settings.m_dpi / 72.0 * Common::LargestStretch(m_to_page);
}

// Glyphs still waiting in the run were painted earlier, so a visible run has to go out first or it
// would cover this element.
void ContentWriter::Write(const xps::Element& element, const LayerPtr& layer) {
  // Text that can't be seen may lie on either side.
  if (!m_run.IsInvisible()) EndRun();
  m_sink.Write(element, layer);
  ++m_page.element_count;
}

}  // namespace flx::pdf2xps
