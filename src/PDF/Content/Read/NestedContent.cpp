/*
 * Finds the content streams that an element leads to and has the reader enter and leave them.
 * ForEachNested wraps each in a NestedContent for the visitor, which can read it through
 * NestedContent::Read or, to stop recursion and excess, through NestedAllowance::Read, which ends
 * in the former. A NestedContent only refers to the element and the reader, so a visit must be
 * over before the reader moves on at the element's level.
 */
#include "PDF/Content/Read/NestedContent.h"

#include <algorithm>

#include "Common/Exception.h"
#include "Common/ScopeExit.h"
#include "PDF/Content/Element.h"
#include "PDF/Content/Read/IElementReader.h"
#include "SDF/Damage.h"
#include "SDF/Obj.h"

namespace flx::PDF {

using Common::Matrix2D;

namespace {

bool IsDrawn(Element::Type type) {
  return type == Element::e_path || type == Element::e_text || type == Element::e_form ||
         type == Element::e_shading || type == Element::e_image || type == Element::e_inline_image;
}

}  // namespace

Matrix2D NestedContent::GetMatrix() const {
  const GState& state = *m_element.GetGState();
  if (m_kind == e_soft_mask) return state.GetSoftMaskTransform();
  if (m_kind == e_pattern) return m_reader.GetPatternMatrix(&state, m_side == GState::e_fill);
  if (m_kind == e_form) return m_element.GetCTM();
  // Glyph space is scaled by the font size and moved to the character's place before the text
  // matrix applies. With size 10 and horizontal scale 50 the last factor is Matrix2D(5, 0, 0, 10,
  // x, y).
  const double size = state.GetFontSize();
  return m_element.GetCTM() * m_element.GetTextMatrix() *
         Matrix2D(size * state.GetHorizontalScale() / 100, 0, 0, size, mp_glyph->x, mp_glyph->y);
}

void NestedContent::Begin() const {
  if (m_kind == e_form) m_reader.FormBegin();
  if (m_kind == e_soft_mask) m_reader.SoftMaskBegin();
  if (m_kind == e_pattern) m_reader.PatternBegin(m_element.GetGState(), m_side == GState::e_fill);
  if (m_kind == e_glyph) m_reader.Type3FontBegin(mp_glyph);
}

void NestedContent::Read(const std::function<void()>& read) const {
  // This stands outside the try: a begin that failed has opened no level, and an End for it would
  // close the one around it.
  if (!SDF::SkipDamage([&] { Begin(); })) return;
  try {
    read();
  } catch (...) {
    m_reader.End();
    throw;
  }
  m_reader.End();
}

void ForEachNested(IElementReader& reader, const Element& element,
                   const std::function<void(const NestedContent&)>& visit) {
  const Element::Type type = element.GetType();
  if (!IsDrawn(type)) return;
  const GState& state = *element.GetGState();
  if (const SoftMask* const mask = state.GetSoftMask())
    visit({reader, element, NestedContent::e_soft_mask, *mask->GetGroupForm()});
  for (const GState::Side side : {GState::e_stroke, GState::e_fill}) {
    const PatternColor* const pattern = FindPaintedPattern(element, side);
    if (!pattern || !pattern->IsTiling()) continue;
    NestedContent cell(reader, element, NestedContent::e_pattern, *pattern->GetSDFObj());
    // Begin and GetMatrix go by the side, so it must be set before the visit. A path with tiling
    // patterns on both sides gets two visits, the stroke's first.
    cell.m_side = side;
    visit(cell);
  }
  if (type == Element::e_form) visit({reader, element, NestedContent::e_form, *element.GetXObject()});
  if (type != Element::e_text || state.GetFont().GetType() != Font::e_Type3) return;
  for (CharIterator character = element.GetCharIterator(); character.HasNext(); ++character) {
    SDF::Obj* const procedure = state.GetFont().GetType3GlyphStream(character->char_code);
    if (!procedure) continue;
    NestedContent glyph(reader, element, NestedContent::e_glyph, *procedure);
    glyph.mp_glyph = &*character;
    visit(glyph);
  }
}

const PatternColor* FindPaintedPattern(const Element& element, GState::Side side) {
  if (!IsDrawn(element.GetType())) return nullptr;
  const bool is_image = element.GetType() == Element::e_image || element.GetType() == Element::e_inline_image;
  // An image mask is painted with the fill colour, so it counts as filled whatever IsFilled says.
  const bool paints = side == GState::e_stroke ? element.IsStroked()
                                               : element.IsFilled() || (is_image && element.IsImageMask());
  const GState& state = *element.GetGState();
  const PatternColor& pattern = state.GetPattern(side);
  return paints && pattern.IsValid() && state.GetColorSpace(side).GetType() == ColorSpace::e_pattern
             ? &pattern
             : nullptr;
}

void NestedAllowance::Read(const NestedContent& content, const std::function<void()>& read) {
  const SDF::Obj* const stream = content.GetStream().GetDirect();
  // If form A draws B and B draws A, the second A is passed over without an error or a cost to the
  // allowance. B drawn twice in a row is read twice, since it is closed in between.
  if (std::find(m_open.begin(), m_open.end(), stream) != m_open.end()) return;
  m_allowance.Enter(stream);
  FLX_CHECK(!IsUsedUp(), "The page draws too many forms");
  m_open.push_back(stream);
  const Common::ScopeExit close([this] { m_open.pop_back(); });
  content.Read(read);
}

}  // namespace flx::PDF
