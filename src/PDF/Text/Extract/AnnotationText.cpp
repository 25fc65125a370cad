// The text that lies under an annotation.
#include <algorithm>

#include "Common/Text/Uni.h"
#include "PDF/Annots/TextMarkup/TextMarkup.h"
#include "PDF/Text/CharClasses.h"
#include "PDF/Text/Extract/TextExtractor.h"

namespace flx::PDF {

namespace {

bool Overlap(const Rect& a, const Rect& b) { return Rect().IntersectRect(a, b); }

// Which glyphs an annotation means: all that reach into its rectangle, or for text markup those whose centres
// its quadrilaterals cover.
class AnnotatedArea {
public:
  // The range test relies on the text markup types standing next to each other in the enumeration.
  explicit AnnotatedArea(const Annot& annot)
      : m_rect(annot.GetRect()),
        m_marks_text(annot.GetType() >= Annot::e_Highlight && annot.GetType() <= Annot::e_StrikeOut) {
    const Annots::TextMarkup markup(annot.GetSDFObj());
    // For other types the loop ends at once and `m_marks` stays empty.
    for (int i = 0; m_marks_text && i < markup.GetQuadPointCount(); ++i)
      m_marks.push_back(GetQuadBBox(markup.GetQuadPoint(i)));
  }

  bool Touches(const Rect& box) const { return Overlap(box, m_rect); }
  bool Covers(const QuadPoint& glyph) const {
    if (!m_marks_text) return Touches(GetQuadBBox(glyph));
    const auto [x, y] = GetQuadCenter(glyph);
    // Overlap takes rectangles, so the centre becomes a square with sides of 1. A centre slightly
    // less than half a unit outside a mark still counts.
    const Rect centre(x - 0.5, y - 0.5, x + 0.5, y + 0.5);
    return std::any_of(m_marks.begin(), m_marks.end(),
                       [&](const Rect& mark) { return Overlap(centre, mark); });
  }

private:
  Rect m_rect;
  bool m_marks_text;
  std::vector<Rect> m_marks;
};

// `needs_space` ends up describing the last covered glyph. A word without one adds nothing, and a
// word that ends in a line-end hyphen loses both hyphen and space, so that `exam-` and `ple`
// become `example`.
void AppendWord(const TextExtractor::Word& word, std::u16string_view page_text, const AnnotatedArea& area,
                std::u16string& text) {
  bool needs_space = false;
  for (int glyph = 0; glyph < word.CountGlyphs(); ++glyph) {
    if (!area.Covers(word.GetGlyphQuad(glyph))) continue;
    const std::u16string_view units = word.GetGlyphText(glyph);
    // The pointer difference serves as an index, so a glyph's text has to be a view into
    // `page_text`.
    needs_space = !IsLineEndHyphen(page_text, units.data() - page_text.data());
    if (!needs_space) continue;
    for (const char16_t& unit : units) text += Uni::DecomposeLigature(&unit);
  }
  if (needs_space) text += u' ';
}

}  // namespace

// Lines and words that miss the annotation's rectangle are dropped before their glyphs are looked
// at, for text markup too. Lines add no break of their own: the space after a word is what parts
// them, and the result can end with one.
UString TextExtractor::GetAnnotationText(const Annot& annot) const {
  const AnnotatedArea area(annot);
  std::u16string text;
  for (Line line = GetFirstLine(); line.IsValid(); line = line.NextLine()) {
    if (!area.Touches(line.GetBBox())) continue;
    for (Word word = line.FirstWord(); word.IsValid(); word = word.NextWord()) {
      if (area.Touches(word.GetBBox())) AppendWord(word, mp_data->GetText(), area, text);
    }
  }
  return UString(std::move(text));
}

}  // namespace flx::PDF
