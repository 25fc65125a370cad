/*
 * Breaks text into lines and writes them into a box that turns with the page, with a search for
 * the font size where one is wanted. TextFlow measures the tokens once at size 1, so that trying
 * another size takes only multiplications; LayOut fills the lines and reports what is left over,
 * and Write places them. LayoutTextInBox keeps the given size and returns the remainder,
 * FitFontSize steps down through the usual sizes, and WriteTextInBox shrinks gently or picks a
 * size itself. Tokens and lines are views into the caller's text, which has to outlive them.
 * ShrinkFontSize and MeasureTextBlock don't wrap lines.
 */
#include "PDF/Annots/Drawing/TextInBox.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "Common/Numbers.h"
#include "FontSupport/Bidi.h"
#include "PDF/Base/UnicodeSpace.h"
#include "PDF/Content/Build/ElementBuilder.h"
#include "PDF/Content/Write/ElementWriter.h"
#include "SDF/Obj.h"

namespace flx::PDF {

using Annots::TextEncoder;
using std::u16string_view;

namespace {

// FitSizeBelow relies on the descending order.
constexpr double s_usual_sizes[] = {28, 26, 24, 22, 20, 18, 16, 14, 12, 11, 10, 9};
constexpr double s_smallest_size = 8, s_largest_automatic_size = 20;
constexpr int s_max_shrinking_steps = 200;

// --- Tokens

bool IsBreak(char16_t unit) { return unit == u'\r' || unit == u'\n'; }

bool IsSeparator(char16_t unit) {
  // Parts of one letter stand around it.
  constexpr char16_t zero_width_joiner = 0x200D;
  if (unit == zero_width_joiner) return false;
  return unit == u',' || unit == u'.' || unit == u'\uFF0C' || unit == u'\uFF0E' || IsUnicodeSpace(unit);
}

// Of the break that the text starts with; 0 without one.
std::size_t GetBreakLength(u16string_view text) {
  // A pair of \r\n is one break of length 2, while \n\n is two breaks of length 1.
  return text.starts_with(u"\r\n") ? 2 : !text.empty() && IsBreak(text[0]);
}

u16string_view WithoutBreak(u16string_view text) {
  while (!text.empty() && IsBreak(text.back())) text.remove_suffix(1);
  return text;
}

// A word takes one separator along, and one space behind that. Further separators are a token of their own.
std::size_t GetWordLength(u16string_view line_start) {
  // "Hello, world   x", with three blanks before the x, gives "Hello, ", "world  ", " " and "x". A
  // number such as "3.14" is split after the point.
  std::size_t length = 0;
  const auto take = [&](auto is_wanted) {
    // Stopping at a break keeps a word from running on into the next line.
    if (length == line_start.size() || IsBreak(line_start[length]) || !is_wanted(line_start[length]))
      return false;
    ++length;
    return true;
  };
  while (take(IsSeparator)) continue;
  if (length > 0) return length;
  while (take([](char16_t unit) { return !IsSeparator(unit); })) continue;
  if (take(IsSeparator)) take(IsUnicodeSpace);
  return length;
}

// --- Lines

// Measures a text once, and breaks it into the lines of a box at any size.
class TextFlow {
public:
  struct Line {
    u16string_view text;
    double width;
  };
  struct Layout {
    std::vector<Line> lines;
    u16string_view overflow;
  };

  // Measure reads the text and the encoder, so m_words has to stay declared after them: members
  // are initialised in the order of their declaration.
  TextFlow(const Rect& box, const UString& text, const Font& font, bool unicode, const SDF::Obj* page)
      : m_box(box, page && page->IsDict() ? IMPL_FLX_PageGetRotation(page) : Page::e_0),
        m_text(text.Units()),
        m_encoder(font, unicode),
        m_words(Measure(false)) {
    for (const Token& word : m_words) m_widest_word = std::max(m_widest_word, word.width);
  }

  // The lower limit keeps CountFittingLines from dividing by 0 at size 0.
  static double GetPitch(double size) { return size < 1 ? 1 : size * s_line_spacing; }
  // With a margin of a fifth of the size on both sides, this means a box narrower than 0.9 times
  // the size: less than 9 at size 10.
  bool IsTooNarrow(double size) const { return size / 2 > GetLineWidth(size); }
  Layout LayOut(double size);
  bool Fits(double size) { return LayOut(size).overflow.empty(); }
  double FitSizeBelow(double start_size);
  // The largest size down to half the start size at which all text fits, or else the start size.
  double ShrinkToFit(double start_size);
  // What the last line lacks below it, as far as there is room above the first.
  double GetLift(const Layout& layout, double size) const;
  void Write(const Layout& layout, double size, int quadding, ElementWriter& writer, ElementBuilder& builder,
             double lift = 0) const;

private:
  struct Token {
    u16string_view text;
    // At size 1.
    double width;
  };

  static double GetMargin(double size) { return size / 5; }
  double GetLineWidth(double size) const { return m_box.width - 2 * GetMargin(size); }
  std::size_t CountFittingLines(double size) const;
  double GetIndent(const Line& line, double size, int quadding) const;
  std::vector<Token> Measure(bool character_mode) const;
  std::span<const Token> ChooseTokens(double size);
  Line TakeLine(std::span<const Token>& tokens, double size) const;

  UprightBox m_box;
  u16string_view m_text;
  TextEncoder m_encoder;
  std::vector<Token> m_words;
  double m_widest_word = 0;
  // Filled when a size first makes a word too wide, then kept for the other sizes.
  std::optional<std::vector<Token>> m_characters;
};

std::vector<TextFlow::Token> TextFlow::Measure(bool character_mode) const {
  const std::vector<u16string_view> texts = SplitTextIntoTokens(m_text, character_mode);
  std::vector<Token> tokens;
  tokens.reserve(texts.size());
  // The break stays in the token, where TakeLine looks for it, but adds no width.
  for (const u16string_view text : texts) tokens.push_back({text, m_encoder.GetWidth(WithoutBreak(text))});
  return tokens;
}

std::span<const TextFlow::Token> TextFlow::ChooseTokens(double size) {
  // One word that is too wide switches the whole text to breaking between characters.
  if (m_widest_word * size <= std::max(GetLineWidth(size), 1.0)) return m_words;
  if (!m_characters) m_characters = Measure(true);
  return *m_characters;
}

// A line that lacks less than a tenth of its height counts.
std::size_t TextFlow::CountFittingLines(double size) const {
  // At a pitch of 12, a height of 59 gives 4.92 lines and counts as 5, while 58 gives 4.83 and
  // counts as 4.
  const double lines = m_box.height / GetPitch(size), whole_lines = std::floor(lines);
  return Common::SaturatedInteger<std::size_t>(lines - whole_lines > 0.9 ? whole_lines + 1 : whole_lines);
}

TextFlow::Line TextFlow::TakeLine(std::span<const Token>& tokens, double size) const {
  while (!tokens.empty() && tokens[0].text == u" ") tokens = tokens.subspan(1);
  if (tokens.empty()) return {};
  // Tokens are neighbouring pieces of one text, so a start and a total length describe the line.
  const char16_t* const start = tokens[0].text.data();
  std::size_t length = 0;
  double width = 0;
  // The first token is taken even if it is too wide. Each call therefore uses up at least one
  // token, and the loop in LayOut ends. After that the line goes on until a break or until the
  // next token doesn't fit.
  do {
    length += tokens[0].text.size();
    width += tokens[0].width * size;
    tokens = tokens.subspan(1);
  } while (!tokens.empty() && !IsBreak(start[length - 1]) &&
           (width <= 0.001 || width + tokens[0].width * size <= GetLineWidth(size)));
  return {WithoutBreak({start, length}), width};
}

TextFlow::Layout TextFlow::LayOut(double size) {
  // Reporting the whole text as overflow makes Fits fail at such a size.
  if (IsTooNarrow(size)) return {{}, m_text};
  Layout layout;
  std::span<const Token> tokens = ChooseTokens(size);
  const std::size_t max_lines = CountFittingLines(size);
  while (!tokens.empty() && layout.lines.size() < max_lines) layout.lines.push_back(TakeLine(tokens, size));
  if (!tokens.empty()) layout.overflow = m_text.substr(tokens[0].text.data() - m_text.data());
  return layout;
}

// The start size counts as tried, and so does the usual size that it rounds down to.
double TextFlow::FitSizeBelow(double start_size) {
  const double* const end = std::end(s_usual_sizes);
  // For a start size of 13 this finds 12, and the search below goes on from 11. A start size under
  // 9 finds nothing and is returned as it is.
  const double* const tried = std::find_if(
      s_usual_sizes, end, [&](double size) { return !Common::DefinitelyLessThan(start_size, size); });
  if (tried == end) return start_size;
  const double* const fitting = std::find_if(tried + 1, end, [&](double size) { return Fits(size); });
  // The smallest size is returned without a trial, so the text may still overflow at it.
  return fitting == end ? s_smallest_size : *fitting;
}

double TextFlow::ShrinkToFit(double start_size) {
  // From 10 it tries 10, 9.8, 9.604 and so on while the size is above 5. A start size of 0 skips
  // the loop and comes back as 0, which WriteTextInBox takes as a request for an automatic size.
  for (double size = start_size; size > start_size / 2; size *= 0.98) {
    if (Fits(size)) return size;
  }
  return start_size;
}

double TextFlow::GetLift(const Layout& layout, double size) const {
  constexpr double depth = 0.2, room = 0.3;
  // The depth makes room for descenders under the last baseline. At size 10 and a pitch of 12, two
  // lines need 26: a box of height 24 gives a lift of 2, and one of 20 gives 3, the most allowed,
  // instead of 6.
  const double height = static_cast<double>(layout.lines.size()) * GetPitch(size) + depth * size;
  return std::clamp(height - m_box.height, 0.0, room * size);
}

double TextFlow::GetIndent(const Line& line, double size, int quadding) const {
  // In a box of width 100 at size 10, a line of width 40 starts at 2 for quadding 0, at 30 for 1
  // and at 58 for 2. A line without enough room starts at the margin for these values.
  const double margin = GetMargin(size), room = m_box.width - line.width;
  if (quadding == 1) return std::max(room / 2, margin);
  if (quadding == 2) return std::max(room - margin, margin);
  return quadding == 0 ? margin : 0;
}

void TextFlow::Write(const Layout& layout, double size, int quadding, ElementWriter& writer,
                     ElementBuilder& builder, double lift) const {
  // Counts down from the top edge of the upright box. Only text runs are written here; beginning
  // and ending the text object is left to the caller.
  double baseline = m_box.height + lift;
  for (const Line& line : layout.lines) {
    // Moves down before the test for an empty line, so that blank lines keep their height.
    baseline -= size * s_line_spacing;
    if (line.text.empty()) continue;
    const std::u16string visual =
        FontSupport::ToVisualOrder(line.text, FontSupport::IsMostlyRightToLeft(line.text));
    Element* const run = builder.CreateTextRun(m_encoder.Encode(visual), m_encoder.GetFont(), size);
    run->SetTextMatrix(m_box.GetTextMatrix(GetIndent(line, size, quadding), baseline));
    writer.WriteElement(run);
  }
}

}  // namespace

std::vector<u16string_view> SplitTextLines(u16string_view text) {
  std::vector<u16string_view> lines;
  for (;;) {
    // There is at least one line, even for an empty text, and a break at the end adds an empty
    // one: "a\n" gives "a" and "".
    lines.push_back(text.substr(0, text.find_first_of(u"\r\n")));
    text.remove_prefix(lines.back().size());
    if (text.empty()) return lines;
    text.remove_prefix(GetBreakLength(text));
  }
}

std::vector<u16string_view> SplitTextIntoTokens(u16string_view text, bool character_mode) {
  std::vector<u16string_view> tokens;
  if (character_mode) tokens.reserve(text.size());
  while (!text.empty()) {
    std::size_t length = 0;
    if (!IsBreak(text[0]))
      length = character_mode ? Annots::GetFirstCharacterLength(text) : GetWordLength(text);
    // A break belongs to the token before it, so "a\n\nb" gives "a\n", "\n" and "b".
    length += GetBreakLength(text.substr(length));
    tokens.push_back(text.substr(0, length));
    text.remove_prefix(length);
  }
  return tokens;
}

Rect MeasureTextBlock(const TextEncoder& encoder, double font_size, const UString& text) {
  const std::vector<u16string_view> lines = SplitTextLines(text.Units());
  double width = 0;
  for (const u16string_view line : lines)
    width = std::max(width, std::fabs(encoder.GetWidth(line) * font_size));
  return {0, 0, width, static_cast<double>(lines.size()) * font_size * s_line_spacing};
}

Rect MeasureTextBlock(const Font& font, double font_size, const UString& text, bool unicode) {
  return MeasureTextBlock(TextEncoder(font, unicode), font_size, text);
}

UprightBox::UprightBox(const Rect& box, Page::Rotate rotation)
    : width(std::fabs(box.x2 - box.x1)), height(std::fabs(box.y2 - box.y1)) {
  // Each matrix takes upright coordinates, with the origin at the lower left as the reader sees
  // it, to the page. At 90 degrees the origin is the corner (x2, y1), and the text runs up the
  // page.
  const Common::Matrix2D turns[] = {{1, 0, 0, 1, box.x1, box.y1},
                                    {0, 1, -1, 0, box.x2, box.y1},
                                    {-1, 0, 0, -1, box.x2, box.y2},
                                    {0, -1, 1, 0, box.x1, box.y2}};
  to_page = turns[rotation];
  // For quarter turns the text runs along the box's height, so a box of 100 by 20 becomes 20 wide
  // and 100 high.
  if (rotation == Page::e_90 || rotation == Page::e_270) std::swap(width, height);
}

Common::Matrix2D UprightBox::GetTextMatrix(double x, double y) const {
  // The shift happens in upright coordinates, before the turn.
  return to_page * Common::Matrix2D(1, 0, 0, 1, x, y);
}

double ShrinkFontSize(const TextEncoder& encoder, const UString& text, double start_size,
                      const UprightBox& box) {
  // Width and height grow in proportion to the size, so one measurement at size 1 serves all
  // steps.
  const Rect block = MeasureTextBlock(encoder, 1, text);
  double size = start_size;
  for (int step = 0; step < s_max_shrinking_steps && std::isfinite(size); ++step) {
    // Shrinks before the first test, so the result is at most 95% of the start size: from 12 it
    // tries 11.4 first, then 10.83. If no step fits, the result is 0.
    size *= 0.95;
    if (block.x2 * size <= 0.9 * box.width && block.y2 * size <= 0.9 * box.height) return size;
  }
  return 0;
}

UString LayoutTextInBox(const Rect& box, const UString& text, const Font& font, double font_size,
                        int quadding, ElementWriter& writer, ElementBuilder& builder, bool unicode,
                        Rect* rest, bool write, const SDF::Obj* page) {
  TextFlow flow(box, text, font, unicode, page);
  // On this return the rest rectangle isn't set.
  if (text.IsEmpty() || flow.IsTooNarrow(font_size)) return text;
  const TextFlow::Layout layout = flow.LayOut(font_size);
  if (write) flow.Write(layout, font_size, quadding, writer, builder);
  // One line more than was laid out counts as used, so three lines at a pitch of 12 take 48 from
  // the top.
  const double used_height = static_cast<double>(layout.lines.size() + 1) * TextFlow::GetPitch(font_size);
  if (rest) *rest = Rect(box.x1, box.y1, box.x2, std::max(box.y1, box.y2 - used_height));
  return UString(std::u16string(layout.overflow));
}

double FitFontSize(const Rect& box, const UString& text, const Font& font, double start_size, bool unicode,
                   const SDF::Obj* page) {
  return text.IsEmpty() ? start_size : TextFlow(box, text, font, unicode, page).FitSizeBelow(start_size);
}

void WriteTextInBox(const Rect& box, const UString& text, const Font& font, double font_size, int quadding,
                    ElementWriter& writer, ElementBuilder& builder, bool unicode, const SDF::Obj* page) {
  TextFlow flow(box, text, font, unicode, page);
  double size = flow.ShrinkToFit(font_size);
  if (size == 0)
    size = flow.Fits(s_largest_automatic_size) ? s_largest_automatic_size
                                               : flow.FitSizeBelow(s_largest_automatic_size);
  // The overflow isn't reported here, so text that doesn't fit even at the chosen size is left
  // out.
  const TextFlow::Layout layout = flow.LayOut(size);
  flow.Write(layout, size, quadding, writer, builder, flow.GetLift(layout, size));
}

}  // namespace flx::PDF
