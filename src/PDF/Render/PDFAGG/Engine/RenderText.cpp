/*
 * Draws text elements, glyph by glyph, and gathers the outlines of clipping text until the text
 * object ends. DrawText sorts the work: Type 3 text runs its glyph procedures or fills an outline
 * traced from them, and other fonts go through PaintGlyphs. There, a small glyph in a solid colour
 * is filled from a cached outline, and the rest are painted as paths. When a flatten tracker is
 * present, the same passes also mark text that is clipped or decorated, and the cached fills are
 * not used.
 */
#include <cmath>
#include <utility>

#include "Common/Exception.h"
#include "Common/Geometry/PointMath.h"
#include "PDF/Content/Element.h"
#include "PDF/Content/PathWalker.h"
#include "PDF/Content/Read/FontInfoCache.h"
#include "PDF/Render/PDFAGG/Caches/Type3Outline.h"
#include "PDF/Render/PDFAGG/Engine/RenderPage.h"
#include "PDF/Render/PDFAGG/Engine/RenderScopes.h"
#include "PDF/Render/PDFAGG/Engine/RenderState.h"
#include "PDF/Render/PDFAGG/Pixels/FlattenTracker.h"

namespace flx::PDF {
namespace {
using Common::Matrix2D;

// In pixels. Beyond it, the rasterizer is faster: it doesn't look at the inside of a shape.
constexpr double s_max_kept_glyph_size = 96;
// Enough for some 100,000 glyphs.
constexpr std::size_t s_max_clip_numbers = 1 << 23;

// Places the glyphs of a text element in some space.
class GlyphPlacer {
public:
  // The matrix leads there from the space of the element's CTM.
  GlyphPlacer(const Element& text, const Matrix2D& to_target)
      : m_from_text(to_target * text.GetTextMatrix()) {
    const GState& gs = *text.GetGState();
    const int units_per_em = gs.GetFont().GetType() == Font::e_Type3 ? 1 : gs.GetFont().GetUnitsPerEm();
    // For a size of 12 and 1000 units per em, the scale is 0.012; a horizontal scale of 50 makes
    // that 0.006 in x, while y gets -0.012, which turns the outline over. A font that gives 0
    // units is taken to have 1000, which avoids a division by zero.
    const double scale = gs.GetFontSize() / (units_per_em != 0 ? units_per_em : 1000);
    m_from_glyph = m_from_text * Matrix2D(scale * gs.GetHorizontalScale() / 100, 0, 0, -scale, 0, 0);
  }

  // From the font's units.
  Matrix2D GetMatrix(const CharData& character) const {
    // Glyphs of an element differ only in their origin, which is in text space and so doesn't go
    // through the font's scale.
    const Common::Point origin = m_from_text * Common::Point{character.x, character.y};
    return {m_from_glyph.m_a, m_from_glyph.m_b, m_from_glyph.m_c, m_from_glyph.m_d, origin.x, origin.y};
  }

private:
  Matrix2D m_from_text, m_from_glyph;
};

void AppendMapped(PathView path, const Matrix2D& matrix, GlyphOutline& outline) {
  outline.operators.insert(outline.operators.end(), path.types.begin(), path.types.end());
  for (std::size_t i = 0; i + 1 < path.points.size(); i += 2) {
    const Common::Point point = matrix * Common::Point{path.points[i], path.points[i + 1]};
    outline.points.insert(outline.points.end(), {point.x, point.y});
  }
}

// Whether its inverse gives points back with enough of their digits.
bool CanBeUndone(const Matrix2D& m) {
  // The determinant divided by the largest stretch gives the smallest one. A large offset uses up
  // digits too: with no scaling, an offset of 100,000 passes, as 1 > 0.1, but one of 2,000,000
  // fails, as 1 < 2. A matrix of zeros gives NaN here, and the comparison is then false.
  const double stretch = LargestStretch(m),
               least_stretch = std::fabs(m.m_a * m.m_d - m.m_b * m.m_c) / stretch;
  return least_stretch > 1e-6 * (stretch + Common::Length({m.m_h, m.m_v}));
}

bool IsPattern(const ColorSpace& space) { return space.GetType() == ColorSpace::e_pattern; }

}  // namespace

void RenderPage::DrawText(const Matrix2D& device, Element& element, bool nested) {
  // Comes before the early returns, so that empty and invisible text is classed as well. Nested
  // text leaves the class of the element around it alone.
  if (mp_flatten_tracker && !nested) mp_flatten_tracker->SetClass(m_z_id, FlattenTracker::e_candidate);
  const GState& gs = *element.GetGState();
  const GState::TextRenderingMode mode = gs.GetTextRenderMode();
  if (element.GetTextBytes().empty() || mode == GState::e_invisible_text) return;
  const bool is_visible = element.IsOCVisible();
  if (gs.GetFont().GetType() == Font::e_Type3) {
    if (is_visible) DrawType3Text(device, element);
    return;
  }

  // Comes before the test of visibility: text that optional content hides still adds to the clip.
  if (IsClippingMode(mode)) AddToTextClip(device, element);
  if (mp_flatten_tracker && is_visible) ClassifyText(gs);
  if (!is_visible || !(IsFillingMode(mode) || IsStrokingMode(mode))) return;
  if (PreparePaint(gs, device, m_clip_stack.pixel_box())) PaintGlyphs(device, element);
}

void RenderPage::EndText() {
  // The exchange empties the member, so the next text object starts without a clip. The outlines
  // are in device space already. Text that had no outlines, such as spaces, still gets here, with
  // an empty path.
  if (const std::optional<GlyphOutline> glyphs = std::exchange(m_text.clip, std::nullopt))
    ClipToPath({glyphs->operators, glyphs->points}, {}, FillRule::e_non_zero, false);
}

void RenderPage::DrawType3Text(const Matrix2D& device, Element& text) {
  const GState& gs = *text.GetGState();
  // An outline stands for the procedure only where a single solid colour is enough. PreparePaint
  // is last, so it runs only when the other conditions hold.
  const bool is_plain = m_options.antialias && !mp_flatten_tracker && !IsPattern(gs.GetFillColorSpace()) &&
                        !gs.GetSoftMask() && PreparePaint(gs, device, {});
  // Leads to the space of the CTM without the device matrix, which PaintType3Outline multiplies in
  // itself.
  const GlyphPlacer placer(text, text.GetCTM());
  if (mp_flatten_tracker && m_options.flatten_type3_text)
    mp_flatten_tracker->MarkFlattenGroup(m_z_id, FlattenTracker::e_type3_text);
  for (CharIterator it = text.GetCharIterator();
       it.HasNext() && !IsCancelled() && !mp_shared->allowance.IsUsedUp(); ++it) {
    if (!gs.GetFont().GetType3GlyphStream(it->char_code)) continue;
    if (mp_flatten_tracker && IsClippedType3Glyph(device, text, *it)) continue;
    if (is_plain && PaintType3Outline(device, gs, *it, placer.GetMatrix(*it))) continue;
    mp_reader->Type3FontBegin(&*it);
    // Has to follow Type3FontBegin, because its end leaves the level which that call entered. It
    // ends with each pass of the loop, also when ProcessElements throws.
    const ContentScope glyph(*this);
    ProcessElements(device, true);
  }
  // A group in a glyph's procedure takes the text for no candidate.
  if (mp_flatten_tracker && mp_flatten_tracker->GetClass(m_z_id) == FlattenTracker::e_not_candidate)
    mp_flatten_tracker->SetClass(m_z_id, FlattenTracker::e_candidate);
}

// Whether the clip hides the glyph, which is then none that can stay text.
bool RenderPage::IsClippedType3Glyph(const Matrix2D& device, const Element& text, const CharData& character) {
  Rect box;
  QuadPoint quad;
  // Without a box nothing can be said about the clip, so the glyph is drawn.
  if (!GetCharBBox(*FontInfoCache::Get(text.GetGState()->GetFont()), text, character, box, quad))
    return false;
  box = TransformRectBBox(device, box);
  if (!IsCulled(box)) return false;
  // A glyph that lies outside this box is skipped without a mark; one that meets it was hidden by
  // the clip, and the text is marked for that.
  if (box.Meets(m_z_page_box)) mp_flatten_tracker->MarkFlattenGroup(m_z_id, FlattenTracker::e_clipped);
  return true;
}

// False when the glyph's procedure has to be run.
bool RenderPage::PaintType3Outline(const Matrix2D& device, const GState& gs, const CharData& character,
                                   const Matrix2D& placement) {
  if (!CanBeUndone(placement)) return false;
  // The key has no size or position in it, so the procedure is traced through the inverse of the
  // placement, back to the font's units. One outline then serves the glyph wherever it is placed.
  GlyphCache::Glyph& glyph = mp_shared->glyphs.GetCachedGlyph(
      gs.GetFont().GetSerial(), character.char_code, [&](GlyphOutline& outline) {
        mp_reader->Type3FontBegin(&character);
        const ContentScope procedure(*this);
        // A reader that was interrupted ends early.
        return TraceType3Outline(*mp_reader, placement.Inverse(), outline) && !IsCancelled();
      });
  if (!glyph.is_valid()) return false;

  const Matrix2D to_device = device * placement;
  const Rect box = TransformRectBBox(to_device, glyph.bounds());
  // True, because a hidden glyph is dealt with; false on the next line makes the caller run the
  // procedure instead.
  if (IsCulled(box)) return true;
  if (!SuitsKeptOutline(box)) return false;
  FillKeptOutline(mp_shared->glyphs.GetKeptOutline(glyph, to_device), to_device,
                  PrepareSolidPaint(gs, GState::e_fill));
  return true;
}

void RenderPage::AddToTextClip(const Matrix2D& device, const Element& text) {
  // Made by the first clipping element and then added to, so that the elements of a text object
  // clip together.
  if (!m_text.clip) m_text.clip.emplace();
  const GlyphPlacer placer(text, device * text.GetCTM());
  for (CharIterator it = text.GetCharIterator(); it.HasNext(); ++it) {
    // Counts coordinates, two for a point, so the limit is 4,194,304 points. It is tested before a
    // glyph is added, and the last one may therefore go past it.
    FLX_CHECK(m_text.clip->points.size() < s_max_clip_numbers, "Too much clipping text");
    const PathView path = mp_shared->glyphs.GetCachedGlyph(text.GetGState()->GetFont(), it->char_code).path();
    AppendMapped(path, placer.GetMatrix(*it), *m_text.clip);
  }
}

void RenderPage::ClassifyText(const GState& gs) {
  const bool fills = IsFillingMode(gs.GetTextRenderMode()), strokes = IsStrokingMode(gs.GetTextRenderMode());
  const bool has_pattern =
      (fills && IsPattern(gs.GetFillColorSpace())) || (strokes && IsPattern(gs.GetStrokeColorSpace()));
  // Clipping text is marked whatever the options say. For the others, a pattern counts only if the
  // mode uses it: a stroke pattern on text that is just filled has no effect.
  if (IsClippingMode(gs.GetTextRenderMode())) {
    mp_flatten_tracker->MarkFlattenGroup(m_z_id, FlattenTracker::e_clipped);
  } else if ((m_options.flatten_pattern_text && has_pattern) || (m_options.flatten_stroked_text && strokes)) {
    mp_flatten_tracker->MarkFlattenGroup(m_z_id, FlattenTracker::e_decorated_text);
  }
}

void RenderPage::PaintGlyphs(const Matrix2D& device, const Element& text) {
  const GState& gs = *text.GetGState();
  const Font& font = gs.GetFont();
  const bool strokes = IsStrokingMode(gs.GetTextRenderMode());
  const bool is_plain = !strokes && !mp_flatten_tracker && !IsPattern(gs.GetFillColorSpace());
  // One colour serves the whole element, so it is prepared once, before the loop.
  const SpanColor color = is_plain ? PrepareSolidPaint(gs, GState::e_fill) : SpanColor();
  const GlyphPlacer placer(text, device * text.GetCTM());

  for (CharIterator it = text.GetCharIterator(); it.HasNext(); ++it) {
    GlyphCache::Glyph& glyph = mp_shared->glyphs.GetCachedGlyph(font, it->char_code);
    if (glyph.path().points.empty()) continue;
    const Matrix2D to_device = placer.GetMatrix(*it);
    const Rect box = TransformRectBBox(to_device, glyph.bounds());
    // Stroked glyphs aren't culled by this box, since it bounds the outline and the pen reaches
    // beyond it.
    if (!strokes && IsCulled(box)) {
      if (mp_flatten_tracker && Rect().IntersectRect(box, m_z_page_box))
        mp_flatten_tracker->MarkFlattenGroup(m_z_id, FlattenTracker::e_clipped);
    } else if (is_plain && SuitsKeptOutline(box)) {
      FillKeptOutline(mp_shared->glyphs.GetKeptOutline(glyph, to_device), to_device, color);
    } else {
      PaintGlyphAsPath(device, text, *it, glyph.path());
    }
  }
}

void RenderPage::FillKeptOutline(const KeptOutline& outline, const Matrix2D& to_device,
                                 const SpanColor& color) {
  // Only the offset is passed on. The scale and rotation have to be in the outline already, so it
  // must come from GetKeptOutline with the same matrix.
  m_placed_glyph.Place(outline, {to_device.m_h, to_device.m_v}, m_ras.gamma());
  m_painter.Fill(m_placed_glyph, color);
}

// The painter cuts a shape only between whole pixels.
bool RenderPage::SuitsKeptOutline(const Rect& box) const {
  const Rect& clip = m_clip_stack.box();
  const IntBox& pixels = m_clip_stack.pixel_box();
  // On each side, the glyph must stay within the clip or the clip must end on a whole pixel. With
  // clip.x1 at 10.5, a glyph from 12 on suits, but one from 9 on has to be painted as a path.
  return box.x2 - box.x1 <= s_max_kept_glyph_size && box.y2 - box.y1 <= s_max_kept_glyph_size &&
         (box.x1 >= clip.x1 || clip.x1 == pixels.x1) && (box.y1 >= clip.y1 || clip.y1 == pixels.y1) &&
         (box.x2 <= clip.x2 || clip.x2 == pixels.x2) && (box.y2 <= clip.y2 || clip.y2 == pixels.y2);
}

void RenderPage::PaintGlyphAsPath(const Matrix2D& device, const Element& text, const CharData& character,
                                  PathView outline) {
  // The pen is round in the space of the CTM. And the cached outline may be gone once a pattern has been
  // drawn.
  m_glyph_path.Clear();
  // The empty matrix keeps the outline in the CTM's space; to_device below does the rest of the
  // way.
  AppendMapped(outline, GlyphPlacer(text, {}).GetMatrix(character), m_glyph_path);
  const GState& gs = *text.GetGState();
  PaintPath({.path = {m_glyph_path.operators, m_glyph_path.points},
             .to_device = device * text.GetCTM(),
             .fills = IsFillingMode(gs.GetTextRenderMode()),
             .strokes = IsStrokingMode(gs.GetTextRenderMode()),
             .is_glyph = true},
            gs, device);
}

}  // namespace flx::PDF
