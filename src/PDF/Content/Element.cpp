/*
 * Works out the box of an element on the page, and turns its text into Unicode and back. GetBBox
 * chooses a helper by the element's type; the helper measures in the element's own space and then
 * applies the CTM, with the text matrix or the form's matrix before it. Text boxes rest on the
 * positions and length of the last layout, so UpdateTextLength must come first after a change.
 */
#include "PDF/Content/Element.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <optional>

#include "Common/Text/UString.h"
#include "PDF/Content/ElementLayout.h"
#include "PDF/Content/PathWalker.h"
#include "PDF/Font/Creation/PairCodes.h"
#include "SDF/Obj.h"

namespace flx::PDF {

namespace {

// Gives the box of the thinnest line an area.
constexpr double s_hairline_margin = 0.001;

// The width that holds the line even where its corners are as pointed as they may get.
double GetWidthWithMiters(const GState& state) {
  const double width = state.GetLineWidth();
  // A limit below 1 must not make the line narrower than it is, hence the maximum.
  return state.GetLineJoin() == GState::e_miter_join ? std::max(width, width * state.GetMiterLimit()) : width;
}

// A single line has no corner, and at a right angle between axis-aligned sides the tip reaches
// just half the width along each axis. Other paths get the full limit: width 2 and limit 10 give a
// margin of 10 instead of 1.
bool CanHaveMiters(PathView path) {
  const bool is_one_line = path.types.size() == 2 && path.types[0] == e_moveto && path.types[1] == e_lineto;
  return !is_one_line && !IsAxisAlignedPath(path);
}

std::optional<Rect> GetPathBox(const Element& element) {
  const PathView path = element.GetPath();
  Rect box;
  if (!GetPathBBox(path, box)) return std::nullopt;
  if (!element.IsStroked()) return TransformRectBBox(element.GetCTM(), box);

  const GState& state = *element.GetGState();
  const double width = state.GetLineWidth();
  // Added before the transform, so that the CTM scales the line together with the path. The
  // hairline margin below comes after it, since it is a distance on the page.
  if (width > 0) box.Inflate((CanHaveMiters(path) ? GetWidthWithMiters(state) : width) / 2);
  box = TransformRectBBox(element.GetCTM(), box);
  if (width <= 0) box.Inflate(s_hairline_margin);
  return box;
}

// The box around the positions of the characters, of which there is at least one.
Rect GetPositionsBox(CharIterator character) {
  Rect box(character->x, character->y, character->x, character->y);
  for (; character.HasNext(); ++character) box.ExpandToPoint(character->x, character->y);
  return box;
}

std::optional<Rect> GetType3TextBox(const Element& element, const Font& font, double size) {
  const Rect& font_box = font.GetBBox();
  // A font box without height tells nothing about the glyphs, so the text has no box.
  if (font_box.y1 == font_box.y2) return std::nullopt;
  const Common::Matrix2D scale(size, 0, 0, size, 0, 0);
  // The font matrix applies first, then the font size. With a font matrix of 0.001, a box 1000
  // high becomes 12 high at size 12.
  const Rect glyph = TransformRectBBox(scale * font.GetType3FontMatrix(), font_box);
  const Rect positions = GetPositionsBox(element.GetCharIterator());
  // Lets the glyph box travel over all positions: with positions from 100 to 130 and a glyph from
  // 0 to 8, the result runs from 100 to 138.
  return Rect(positions.x1 + glyph.x1, positions.y1 + glyph.y1, positions.x2 + glyph.x2,
              positions.y2 + glyph.y2);
}

Rect GetOutlineTextBox(const Element& element, const Font& font, double size) {
  double ascent = font.GetAscent(), descent = font.GetDescent();
  // Ascent and descent that nearly coincide would give a flat box, so fixed values stand in for
  // them. At size 12 these put the top at 11.4 and the bottom at -4.2.
  if (std::fabs(ascent - descent) < 1) {
    ascent = 950;
    descent = -350;
  }
  const double top = ascent * size / 1000, bottom = descent * size / 1000;
  const CharIterator first = element.GetCharIterator();
  if (font.IsHorizontalMode())
    return {first->x, first->y + bottom, first->x + element.GetTextLength(), first->y + top};
  // In vertical mode the characters run along y, so the box spans all positions, with one font
  // size added on the right.
  const Rect positions = GetPositionsBox(first);
  return {positions.x1, positions.y1 + bottom, positions.x2 + size, positions.y2 + top};
}

// Half the line width in the page's space, where the CTM scales both axes alike.
double GetTextStrokeMargin(const GState& state, const Common::Matrix2D& ctm) {
  if (state.GetLineWidth() <= 0) return s_hairline_margin;
  // For a CTM that doubles both axes this is hypot(2, 2) / sqrt(2) = 2. Adding the terms in pairs
  // keeps the result the same when the CTM also rotates.
  const double scale = std::hypot(ctm.m_a + ctm.m_b, ctm.m_c + ctm.m_d) / std::numbers::sqrt2;
  return scale * GetWidthWithMiters(state) / 2;
}

// When it returns false, the box keeps the caller's values; the other types set an empty one.
bool GetTextBox(const Element& element, Rect& box) {
  if (!element.GetCharIterator().HasNext() || element.GetTextLength() == 0) return false;
  const GState& state = *element.GetGState();
  const Font& font = state.GetFont();
  const bool is_type3 = font.GetType() == Font::e_Type3;
  const std::optional<Rect> text_box = is_type3 ? GetType3TextBox(element, font, state.GetFontSize())
                                                : GetOutlineTextBox(element, font, state.GetFontSize());
  if (!text_box) return false;
  box = TransformRectBBox(element.GetCTM() * element.GetTextMatrix(), *text_box);
  // Added after the transform, because the text matrix scales the glyphs but not the line width.
  if (!is_type3 && element.IsStroked()) box.Inflate(GetTextStrokeMargin(state, element.GetCTM()));
  return true;
}

std::optional<Rect> GetObjectBox(const Element& element) {
  const SDF::Obj* const obj = element.GetXObject();
  SDF::Obj* const array = obj ? obj->FindObj(SDF::e_BBox) : nullptr;
  if (!array || !array->IsArray() || array->Size() < 4) return std::nullopt;
  // All four entries are checked before the Rect is built, so a malformed array means no box.
  for (std::size_t i = 0; i < 4; ++i) {
    if (!array->GetAt(i)->IsNumber()) return std::nullopt;
  }
  Rect box(array);
  // The /Matrix of a shading places its function, not its box.
  if (element.GetType() == Element::e_form)
    box = box.Transform(ReadMatrixFromArray(obj->FindObj(SDF::e_Matrix)));
  return TransformRectBBox(element.GetCTM(), box);
}

SDF::Obj* FindInXObject(const Element& element, SDF::StdName key) {
  const SDF::Obj* const xobject = element.GetXObject();
  return xobject ? xobject->FindObj(key) : nullptr;
}

}  // namespace

bool Element::GetBBox(Rect& box) const {
  std::optional<Rect> found;
  switch (GetType()) {
    case e_text:
      return GetTextBox(*this, box);
    case e_path:
      found = GetPathBox(*this);
      break;
    case e_image:
    case e_inline_image:
      // An image fills the unit square, and its size is all in the CTM: scales of 200 and 100 with
      // a shift of (50, 60) give a box from (50, 60) to (250, 160).
      found = TransformRectBBox(GetCTM(), Rect(0, 0, 1, 1));
      break;
    case e_shading:
    case e_form:
      found = GetObjectBox(*this);
      break;
    default:
      break;
  }
  box = found.value_or(Rect());
  return found.has_value();
}

SDF::Obj* Element::GetMask() const { return FindInXObject(*this, SDF::e_Mask); }
SDF::Obj* Element::GetSoftMask() const { return FindInXObject(*this, SDF::e_SMask); }

UString Element::GetTextString() const {
  std::u16string text;
  text.reserve(GetTextBytes().size());
  const Font& font = GetGState()->GetFont();
  for (CharIterator character = GetCharIterator(); character.HasNext(); ++character) {
    // One code may stand for several units, as a ligature does, so the bytes reserved above are
    // only an estimate of the length.
    char16_t units[10];
    int count = 0;
    font.MapToUnicode(character->char_code, units, std::size(units), count);
    text.append(units, count);
  }
  return UString(std::move(text));
}

void Element::SetTextData(const UString& text) {
  // The font of the present state decides the codes, so a new font must be set before the text.
  SetTextData(Fnt::EncodeUtf16(GetGState()->GetFont(), text.Units()));
}

}  // namespace flx::PDF
