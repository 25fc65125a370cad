/*
 * Writes a selection as plain text, as quadrilaterals and, on request, as HTML, all in one pass
 * over lines and words. A rectangle picks whole words, while a range cuts its first and last word
 * at a character. Both feed one SelectionWriter, which needs BeginLine() ahead of the
 * quadrilaterals of each line, and Finish() once at the end, since that flushes the waiting HTML
 * and takes right-to-left quadrilaterals back to the page's space.
 */
#include "PDF/Text/Select/SelectionWriter.h"

#include <algorithm>

#include "Common/Geometry/PointMath.h"
#include "Common/Text/Uni.h"
#include "Common/Text/XMLEscape.h"
#include "PDF/Text/CharClasses.h"
#include "PDF/Text/Extract/TextOutput.h"
#include "PDF/Text/Quads.h"

namespace flx::PDF {

using Common::Point;
using Line = TextExtractor::Line;
using Word = TextExtractor::Word;

namespace {

// Collects text, HTML and quadrilaterals.
class SelectionWriter {
public:
  SelectionWriter(const SelectableText& page, bool html) : m_page(page), m_has_html(html) {}

  std::u16string& Text() { return m_result.text; }
  void AddMarkup(std::string_view markup) {
    if (!m_has_html) return;
    // Units wait so that the halves of a pair are escaped together.
    m_result.html.append(Common::XMLEscapeCodePoints(std::exchange(m_unescaped, {}))).append(markup);
  }
  // In the style of that character of the store.
  void AddUnits(std::u16string_view units, std::size_t char_index) {
    Text() += units;
    if (!m_has_html) return;
    const TextExtractor::Style style(m_page.GetData().FindStyle(char_index));
    // WriteSpan() flushes the units of the old style before it closes their span, so the new units
    // may be appended only after it.
    if (!style.IsSame(m_style)) WriteSpan(style);
    m_unescaped += units;
  }

  void BeginLine() { m_line_has_quad = false; }
  void AddQuad(const QuadPoint& quad, double tolerance) {
    // The first quadrilateral of a line is pushed without trying to merge. So back() is not called
    // on an empty list, and two lines never share a quadrilateral.
    if (!std::exchange(m_line_has_quad, true) || !MergeAlignedQuad(m_result.quads.back(), quad, tolerance))
      m_result.quads.push_back(quad);
  }

  SelectedText Finish() {
    // Empty markup has a use too: it flushes the units that still wait.
    AddMarkup(m_style.IsValid() ? "</span>" : "");
    if (m_page.IsRightToLeft()) FinishRightToLeft();
    return std::move(m_result);
  }

private:
  void WriteSpan(const TextExtractor::Style& style) {
    AddMarkup(m_style.IsValid() ? "</span>\n" : "");
    AddMarkup("<span style=\"" + DescribeStyle(style, true) + "\">");
    m_style = style;
  }

  // Three blanks in a row leave the first one. Line ends don't count as blanks, so "\r\n" stays
  // whole. Only the text is squeezed, not the HTML.
  void FinishRightToLeft() {
    for (QuadPoint& quad : m_result.quads) Common::TransformQuad(quad, m_page.GetMirror());
    const auto is_blank = [](char16_t unit) {
      return IsUnicodeSpace(unit) && unit != u'\r' && unit != u'\n';
    };
    const auto are_blanks = [&](char16_t a, char16_t b) { return is_blank(a) && is_blank(b); };
    Text().erase(std::unique(Text().begin(), Text().end(), are_blanks), Text().end());
  }

  const SelectableText& m_page;
  const bool m_has_html;
  SelectedText m_result;
  std::u16string m_unescaped;
  TextExtractor::Style m_style;
  bool m_line_has_quad = false;
};

double GetLength(const QuadPoint& quad) { return Length(quad[1] - quad[0]); }

// The word's quadrilateral, cut along its baseline to the glyphs from `from` up to `to`.
QuadPoint GetPartQuad(const Word& word, int from, int to) {
  QuadPoint quad = word.GetQuad();
  const double length = GetLength(quad);
  // A word without length has no direction, and the division below would fail.
  if (length == 0 || (from == 0 && to == word.CountGlyphs())) return quad;
  const Point along = (quad[1] - quad[0]) * (1 / length);
  const QuadPoint first = word.GetGlyphQuad(from), last = word.GetGlyphQuad(to - 1);
  const auto share = [&](const Point& corner) { return Dot(corner - quad[0], along); };
  // Taking the least and greatest of all four corners works whichever way the glyphs run. In a
  // word 50 long, a first glyph from 10 to 20 and a last one from 20 to 30 give 10 and 30; the
  // height stays that of the word.
  const auto [start, end] = std::minmax({share(first[0]), share(first[1]), share(last[0]), share(last[1])});
  return {quad[0] + along * start, quad[0] + along * end, quad[3] + along * end, quad[3] + along * start};
}

// With `to` beyond the word, the separator that follows it too.
void AppendChars(const SelectableText& page, const Word& word, int from, int to, SelectionWriter& writer) {
  const std::u16string_view text = page.GetData().GetText();
  const std::size_t first = word.GetRecord().first_char, end = first + to;
  for (std::size_t i = first + from; i < end; ++i) {
    // Leaving here drops the hyphen and the line end behind it, so the next line's first word
    // follows directly. When the selection stops right at the hyphen, the first test fails and the
    // hyphen stays.
    if (i + 1 < end && IsLineEndHyphen(text, i)) return;
    if (text[i] == u'\n') {
      writer.Text() += u'\n';
      writer.AddMarkup(" ");
    } else {
      // The store was filled without expanding ligatures, so they are split only here, all in the
      // style of the one character.
      writer.AddUnits(Uni::DecomposeLigature(&text[i]), i);
    }
  }
}

// Between the lines of a paragraph stands a space.
void FixLineEnd(std::u16string& text, bool joins) {
  // An end that is already "\r\n" is left alone, as a line without words adds nothing and the same
  // end comes by again.
  if (text.ends_with(u'\n') && !text.ends_with(u"\r\n"))
    text.replace(text.size() - 1, 1, joins ? u" " : u"\r\n");
}

void WriteWordOfRange(const SelectableText& page, const TextPosition& at, const TextPosition& begin,
                      const TextPosition& end, SelectionWriter& writer) {
  const Word word = page.GetWord(at);
  const std::u16string_view text = word.GetText();
  const int count = word.GetTextLength();
  const bool is_last = at.line == end.line && at.word == end.word;
  int from = at.line == begin.line && at.word == begin.word ? begin.character : 0,
      to = is_last ? end.character : count;
  // A range that begins behind the last character of a word takes nothing from it, not even its
  // separator.
  if (from >= to) return;
  // A position may fall between the halves of a surrogate pair. Both ends move outwards, so a pair
  // is taken whole: from 1 becomes 0 if unit 1 is a low surrogate.
  if (IsLowSurrogate(text[from])) --from;
  if (to < count && IsLowSurrogate(text[to])) ++to;
  const int end_with_separator = is_last ? to : count + 1;
  AppendChars(page, word, from, end_with_separator, writer);
  // The divisor is at least 1, since to is greater than from. A word 60 long with five characters
  // and its separator gets a tolerance of 60 / 6 * 6 = 60.
  writer.AddQuad(GetPartQuad(word, from, to), GetLength(word.GetQuad()) / end_with_separator * 6);
}

}  // namespace

SelectedText WriteWordsInRect(const SelectableText& page, const Rect& rect, bool html, bool single_line) {
  SelectionWriter writer(page, html);
  for (Line line = page.GetLine(0); line.IsValid(); line = line.NextLine()) {
    if (!line.GetBBox().Meets(rect)) continue;
    writer.BeginLine();
    const char16_t* separator = u"\r\n";
    for (Word word = line.FirstWord(); word.IsValid(); word = word.NextWord()) {
      if (!single_line && !word.GetBBox().Meets(rect)) continue;
      // The separator goes before a word, not behind it, so the text neither starts nor ends with
      // one. The first word taken from a line brings the line end, the others a space.
      if (!writer.Text().empty()) writer.Text() += separator;
      separator = u" ";
      for (int i = 0; i < word.GetTextLength(); ++i)
        writer.AddUnits(word.GetText().substr(i, 1), word.GetRecord().first_char + i);
      if (word.NextWord().IsValid()) writer.AddMarkup(" ");
      writer.AddQuad(word.GetQuad(), GetLength(word.GetQuad()) / word.GetTextLength() * 3);
    }
    writer.AddMarkup("<br>");
    if (single_line) break;
  }
  return writer.Finish();
}

SelectedText WriteRange(const SelectableText& page, TextPosition begin, TextPosition end, bool html) {
  SelectionWriter writer(page, html);
  for (int index = begin.line; index <= end.line; ++index) {
    const Line line = page.GetLine(index);
    if (index > begin.line) {
      // Lines outside all paragraphs have nothing to do with each other.
      const bool is_same_paragraph =
          line.GetParaId() != 0 && line.GetParaId() == page.GetLine(index - 1).GetParaId();
      if (!is_same_paragraph) writer.AddMarkup("\n<br>\n<br>\n");
      // This works on the "\n" that the previous line's last word left, so it must run before any
      // word of this line is written. Right-to-left lines always keep their line ends.
      FixLineEnd(writer.Text(), is_same_paragraph && !page.IsRightToLeft());
    }
    writer.BeginLine();
    const int last_word = index == end.line ? end.word : line.CountWords() - 1;
    for (int word = index == begin.line ? begin.word : 0; word <= last_word; ++word)
      WriteWordOfRange(page, {index, word, 0}, begin, end, writer);
  }
  return writer.Finish();
}

}  // namespace flx::PDF
