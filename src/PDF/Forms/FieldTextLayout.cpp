/*
 * Lays out and writes the content of text fields, combo boxes and list boxes, and tells whether a
 * box is large enough for a value. The value is first turned into the characters to show. A
 * Typesetter then picks style and font, measures, and writes. Each layout settles the size before
 * the position, since width, baseline and line breaks depend on it. WriteFieldContent and
 * ShowsWholeValue use the same measuring code, so their answers agree on sizes and line breaks.
 */
#include "PDF/Forms/FieldTextLayout.h"

#include <algorithm>
#include <cmath>
#include <span>
#include <utility>

#include "Common/Numbers.h"
#include "Common/Text/Uni.h"
#include "FontSupport/Bidi.h"
#include "PDF/Annots/Drawing/TextInBox.h"
#include "PDF/Annots/Entries.h"
#include "PDF/Content/Build/ElementBuilder.h"
#include "PDF/Content/Build/ElementBuilderImpl.h"
#include "PDF/Content/Write/ElementWriter.h"
#include "PDF/Forms/FieldFont.h"
#include "PDF/Forms/FieldStyles.h"
#include "PDF/Forms/PDFAcroFormsImpl.h"

namespace flx::PDF::acroforms {

using Annots::GetFirstCharacterLength;
using SDF::Obj;
using std::u16string_view;

namespace {

// Between the border and lines that start at the left.
constexpr double s_indent = 2;
// By which text keeps away from the edge above or below it.
constexpr double s_clearance = 1.5;
// Of automatic sizes. A single line has no upper limit but the box, of whose height it takes this share.
constexpr double s_smallest_size = 4, s_largest_size = 12, s_share_of_height = 0.85;
// Both loops end even for extreme boxes. 200 reductions by 5 percent bring a size of about 114,000
// down to 4.
constexpr int s_max_reductions = 200, s_max_search_steps = 100;
// In UTF-16 units. Strings in content may have 32,767 bytes, and no box shows so much in a line.
constexpr std::size_t s_max_line_length = 16000;
// In bytes. A stream may unpack to far more than any box can show.
constexpr std::size_t s_max_value_size = 1 << 20;

// --- What is shown

// Empty for a value that is no text.
std::u16string GetShownValue(const Field& field) {
  // Of several selected values, a combo box shows the first.
  const Obj* value = field.GetValue();
  const bool is_choice = field.GetType() == Field::e_choice;
  if (is_choice && value && value->IsArray() && value->Size() > 0) value = value->GetAt(0);
  // A choice field stores the export value, for which the options may give another text to
  // display.
  const UString text = is_choice && value && value->IsString()
                           ? Field::GetOptDisplayText(value, field.GetOptArray())
                           : GetValueText(value, s_max_value_size);
  // One star for each UTF-16 unit.
  if (field.GetFlag(Field::e_password)) return std::u16string(text.Units().size(), u'*');
  return FontSupport::JoinArabicLetters(text.Units());
}

// Line breaks become blanks.
std::u16string ToSingleLine(u16string_view text) {
  // Each line gets a blank behind it and the last blank goes again: "a", "b" becomes "a b". This
  // relies on SplitTextLines returning at least one line, even for empty text.
  std::u16string joined;
  for (const u16string_view line : SplitTextLines(text.substr(0, s_max_line_length)))
    joined.append(line) += u' ';
  joined.pop_back();
  return joined;
}

// The index is that in the field's option array. It can differ from the position in the vector,
// because entries of other types are left out.
struct Option {
  std::int32_t index;
  std::u16string text;
};

std::vector<Option> GetShownOptions(const Field& field) {
  std::vector<Option> options;
  const Obj* const array = field.GetOptArray();
  for (std::int32_t i = 0; array && i < static_cast<std::int64_t>(array->Size()); ++i) {
    if (array->GetAt(i)->IsString() || array->GetAt(i)->IsArray())
      options.push_back({i, ToSingleLine(FontSupport::JoinArabicLetters(field.GetOpt(i).Units()))});
  }
  return options;
}

// The field's own or inherited /Q goes first. Without one, the form dictionary is read as if it
// were a field, and without a form the text starts at the left.
Field::Justification GetJustification(const Field& field) {
  if (field.FindInheritedAttribute(SDF::e_Q)) return field.GetJustification();
  // The form says it in the same way, for all its fields.
  Obj* const form = GetAcroForm(*field.GetSDFObj()->GetDoc());
  return form ? Field(form).GetJustification() : Field::e_left_justified;
}

// --- Measuring and writing

// Sets text in the style of a field.
class Typesetter {
public:
  // The sample has all characters that will be written.
  Typesetter(const Field& field, u16string_view sample, FieldStyles& styles, ElementBuilder& builder,
             ElementWriter& writer)
      : m_style(styles.GetDefaultAppearance(field)),
        m_font(styles.ChooseFont(*field.GetSDFObj()->GetDoc(), m_style.GetFont(), AddMirroredForms(sample))),
        m_char_spacing(m_style.GetCharSpacing()),
        m_word_spacing(m_font.GetFont().IsSimple() ? m_style.GetWordSpacing() : 0),
        m_scale(m_style.GetHorizontalScale() / 100),
        m_builder(builder),
        m_writer(writer) {}

  // 0 for one that is chosen to fit.
  double GetGivenSize() const { return std::fabs(m_style.GetFontSize()); }
  double GetGivenLeading() const { return m_style.GetLeading(); }
  double GetDepth(double size) const { return m_font.GetDepth() * size; }
  // The text must not be empty. Spacing doesn't grow with the size, but the horizontal scale
  // applies to both: a width of 0.5 at size 12 with a spacing of 1 gives 7 at full scale and 3.5
  // at half.
  double MeasureFirst(u16string_view text, double size) const {
    return (m_font.GetFirstWidth(text) * size + m_char_spacing + (text[0] == u' ' ? m_word_spacing : 0)) *
           m_scale;
  }
  double Measure(u16string_view text, double size) const;

  // Shapes come between Begin and BeginText, lines between that and End.
  void Begin(const Common::Matrix2D& transform);
  void FillRect(double x, double y, double width, double height, const ColorPt& rgb);
  void BeginText(double size);
  void UseBlack() { SetFillColor(ColorPt(0, 0, 0)); }
  void WriteLine(u16string_view line, bool is_right_to_left, double x, double y);
  void End();

private:
  static UString AddMirroredForms(u16string_view text);
  void SetFillColor(const ColorPt& rgb);
  void WriteInBox(Element* element);

  // Both references point into the FieldStyles, which must outlive the typesetter.
  const GState& m_style;
  FieldFont& m_font;
  const double m_char_spacing, m_word_spacing, m_scale;
  ElementBuilder& m_builder;
  ElementWriter& m_writer;
  // Until it is written.
  Common::Matrix2D m_transform;
};

// A bracket in text from right to left takes the glyph of its counterpart.
UString Typesetter::AddMirroredForms(u16string_view text) {
  // The font is chosen for the text in both forms, so "(" also asks for ")". Otherwise a font
  // might be accepted that lacks the glyph written in the end.
  return UString(FontSupport::ToVisualOrder(text.substr(0, s_max_line_length), true).append(text));
}

double Typesetter::Measure(u16string_view text, double size) const {
  double width = 0;
  // Steps by whole characters, as one may take more than one UTF-16 unit.
  for (; !text.empty(); text.remove_prefix(GetFirstCharacterLength(text))) width += MeasureFirst(text, size);
  return width;
}

void Typesetter::Begin(const Common::Matrix2D& transform) {
  m_builder.Reset();
  m_writer.WriteElement(m_builder.CreateGroupBegin());
  m_transform = transform;
}

void Typesetter::WriteInBox(Element* element) {
  // The first element written takes the transform and leaves a default matrix behind. Transforms
  // add up within a group, so a second element with the same one would be moved twice.
  element->GetGState()->SetTransform(std::exchange(m_transform, {}));
  m_writer.WriteElement(element);
}

void Typesetter::SetFillColor(const ColorPt& rgb) {
  GState& state = m_builder.GetImpl().GetState();
  state.SetFillColorSpace(Annots::DeviceColorSpaceForCount(3));
  state.SetFillColor(rgb);
}

void Typesetter::FillRect(double x, double y, double width, double height, const ColorPt& rgb) {
  SetFillColor(rgb);
  Element* const rect = m_builder.CreateRect(x, y, width, height);
  rect->SetPathFill(true);
  WriteInBox(rect);
}

void Typesetter::BeginText(double size) {
  // Starts again from the field's style, so that the fill color of a rectangle doesn't carry over
  // to the text.
  m_builder.Reset(&m_style);
  // The reset has lost the group that End closes.
  m_builder.CreateGroupBegin();
  WriteInBox(m_builder.CreateTextBegin(m_font.GetFont(), size));
}

// Takes the line in reading order and puts it into visual order before encoding. The text matrix
// is set for each line, so a position doesn't depend on the line before.
void Typesetter::WriteLine(u16string_view line, bool is_right_to_left, double x, double y) {
  if (line.empty()) return;
  const std::u16string visual =
      FontSupport::ToVisualOrder(line.substr(0, s_max_line_length), is_right_to_left);
  Element* const run = m_builder.CreateTextRun(m_font.Encode(visual));
  run->SetTextMatrix(1, 0, 0, 1, x, y);
  m_writer.WriteElement(run);
}

void Typesetter::End() {
  m_writer.WriteElement(m_builder.CreateTextEnd());
  m_writer.WriteElement(m_builder.CreateGroupEnd());
}

// Where something starts that leaves so much room.
double Align(double room, Field::Justification justification) {
  // With a room of 10, centered text starts at 5 and right-justified text at 10. Negative room
  // makes centered text stick out equally on both sides.
  return justification == Field::e_centered ? room / 2 : justification == Field::e_right_justified ? room : 0;
}

// --- One line

// The widths are those of the text at size 0, where only its spacing counts, and at size 1.
double FitSizeToLine(double fixed_width, double unit_width, const FieldBox& box) {
  // Width grows linearly with size, so two measurements replace one for each step. In a box of 100
  // by 20, text with a fixed width of 0 and a unit width of 10 starts at size 17, and after 12
  // reductions it is about 9.19, which is below the limit of 9.5. The last step may end slightly
  // below the smallest size.
  double size = s_share_of_height * box.height;
  const auto is_too_wide = [&] { return fixed_width + (unit_width - fixed_width) * size > 0.95 * box.width; };
  for (int step = 0; step < s_max_reductions && size > s_smallest_size && is_too_wide(); ++step) size *= 0.95;
  return size;
}

double GetBaseline(const Typesetter& setter, double size, const FieldBox& box) {
  // The foot is the lower edge of a line centered in the box. For size 12 in a height of 20 it is
  // 4, and the baseline goes to 5.5, unless the part below the baseline would then reach into the
  // border, in which case it moves up.
  const double foot = (box.height - size) / 2, depth = setter.GetDepth(size);
  // Letters that are too tall lose as little at the top as at the bottom.
  if (size > box.height) return foot + depth;
  const bool fits_inside_border = size <= box.height - 2 * box.border;
  return fits_inside_border ? std::max(foot + s_clearance, box.border + depth) : foot + s_clearance;
}

double ChooseLineSize(const Typesetter& setter, u16string_view text, const FieldBox& box) {
  // A given size is kept even if the text doesn't fit.
  const double size = setter.GetGivenSize();
  return size != 0 ? size : FitSizeToLine(setter.Measure(text, 0), setter.Measure(text, 1), box);
}

void WriteSingleLine(Typesetter& setter, u16string_view text, Field::Justification justification,
                     const FieldBox& box) {
  const double size = ChooseLineSize(setter, text, box);
  // Negative when the text is wider than the space between the borders.
  const double room = box.width - 2 * box.border - setter.Measure(text, size);
  setter.BeginText(size);
  setter.WriteLine(text, FontSupport::IsMostlyRightToLeft(text), box.border + Align(room, justification),
                   GetBaseline(setter, size, box));
}

// The parts are views into the text, which must outlive them.
std::vector<u16string_view> SplitCharacters(u16string_view text) {
  std::vector<u16string_view> characters;
  // The step removes what the body has just added, so back() is there when it runs.
  for (; !text.empty(); text.remove_prefix(characters.back().size()))
    characters.push_back(text.substr(0, GetFirstCharacterLength(text)));
  return characters;
}

void WriteCombText(Typesetter& setter, u16string_view text, std::size_t cell_count,
                   Field::Justification justification, const FieldBox& box) {
  std::vector<u16string_view> characters = SplitCharacters(text);
  // Cut in reading order, before reordering, so that what is lost is the end of the text and not
  // its right side.
  if (characters.size() > cell_count) text = text.substr(0, characters[cell_count].data() - text.data());
  const std::u16string visual = FontSupport::ToVisualOrder(text, FontSupport::IsMostlyRightToLeft(text));
  characters = SplitCharacters(visual);

  const auto cells = static_cast<double>(cell_count);
  double size = setter.GetGivenSize();
  if (size == 0) {
    double widest = 0;
    // Every cell is taken to be as wide as the widest character needs, so that each character fits
    // its own cell.
    for (const u16string_view character : characters) widest = std::max(widest, setter.Measure(character, 1));
    size = FitSizeToLine(0, widest * cells, box);
  }
  // Cells divide the full width of the box, borders included.
  const double cell = box.width / cells, baseline = GetBaseline(setter, size, box);
  // Right-justified text ends in the last cell: 4 characters in 10 cells of width 10 start at x =
  // 60.
  double x = justification == Field::e_left_justified ? 0 : box.width - cell * std::ssize(characters);
  setter.BeginText(size);
  for (const u16string_view character : characters) {
    // The characters are in visual order already, so none is reordered again.
    setter.WriteLine(character, false, x + (cell - setter.Measure(character, size)) / 2, baseline);
    x += cell;
  }
}

// --- Several lines

// Up to the last word that fits with the blanks behind it; else as many characters as fit, but at least one.
u16string_view FindFirstLine(const Typesetter& setter, u16string_view text, double size, double width) {
  std::size_t word_start = 0;
  for (std::size_t end = 0; end < text.size(); end += GetFirstCharacterLength(text.substr(end))) {
    // Noted before the width is checked, so that a word whose first character no longer fits goes
    // to the next line as a whole. With characters of width 1 and a width of 4, "ab cde" breaks at
    // the d and yields "ab ".
    if (end > 0 && text[end - 1] == u' ' && text[end] != u' ') word_start = end;
    width -= setter.MeasureFirst(text.substr(end), size);
    // The first character is accepted at any width; otherwise WrapText would make no progress.
    if (width < 0 && end > 0) return text.substr(0, word_start > 0 ? word_start : end);
  }
  return text;
}

// Stops soon after the lines have filled the height.
std::vector<u16string_view> WrapText(const Typesetter& setter, std::span<const u16string_view> paragraphs,
                                     double size, double step, double width, double height) {
  // The spare lines keep a list that was cut short taller than the box, so callers can still tell
  // that the text overflows.
  const auto max_count = Common::SaturatedInteger<std::size_t>(height / step + 2);
  std::vector<u16string_view> lines;
  for (u16string_view rest : paragraphs) {
    // The body runs once even for an empty paragraph, which takes up a line of its own.
    do {
      if (lines.size() == max_count) return lines;
      lines.push_back(FindFirstLine(setter, rest, size, width));
      rest.remove_prefix(lines.back().size());
    } while (!rest.empty());
  }
  return lines;
}

double FitSizeToLines(const Typesetter& setter, std::span<const u16string_view> paragraphs, double width,
                      double height) {
  // Halves the range between a size that fits and one that doesn't. From a height of 100 it tries
  // 50, 25, 12.5 and 6.25; if 12.5 is too large and 6.25 fits, 9.375 comes next.
  double fitting = 0, too_large = height;
  for (int i = 0; i < s_max_search_steps && too_large - fitting > 0.1; ++i) {
    // Either bound has passed a limit, so the clamp below settles the result.
    if (fitting >= s_largest_size || too_large <= s_smallest_size) break;
    const double size = (fitting + too_large) / 2, step = s_line_spacing * size;
    // An overflow of less than 1 still counts as fitting, and a remainder that close to 0 ends the
    // search.
    const double rest = height - step * std::ssize(WrapText(setter, paragraphs, size, step, width, height));
    (rest > -1 ? fitting : too_large) = size;
    if (std::fabs(rest) < 1) break;
  }
  return std::clamp(fitting, s_smallest_size, s_largest_size);
}

// Several lines start right below the painted border. For a single line of height 14 in a box of
// 20, 6 remains and the baseline is at 4.5. If the line is higher than the box, 0.8 of the box
// height takes its place, which leaves 4 and puts the baseline at 2.5.
double GetFirstBaseline(double size, std::size_t line_count, const FieldBox& box) {
  if (line_count > 1) return box.height - box.painted_border - 0.8 * size;
  const double line_height = s_line_spacing * size;
  const double rest = box.height - (line_height > box.height ? 0.8 * box.height : line_height);
  return rest > 2 * s_clearance ? rest - s_clearance : rest;
}

// The result of breaking a text into lines for a box, used both for writing and for checking the
// fit. The lines are views into the text, which must outlive the block.
struct TextBlock {
  TextBlock(const Typesetter& setter, u16string_view text, const FieldBox& box)
      : width(box.width - 2 * box.border - s_indent) {
    std::vector<u16string_view> paragraphs = SplitTextLines(text);
    // A line break at the very end doesn't open another line.
    if (paragraphs.back().empty()) paragraphs.pop_back();
    const bool is_automatic = setter.GetGivenSize() == 0;
    size = is_automatic ? FitSizeToLines(setter, paragraphs, width, s_share_of_height * box.height)
                        : setter.GetGivenSize();
    // A given leading belongs to a given size, so an automatic size goes with the usual line
    // spacing.
    step = !is_automatic && setter.GetGivenLeading() > 0 ? setter.GetGivenLeading() : s_line_spacing * size;
    lines = WrapText(setter, paragraphs, size, step, width, box.height);
    first_baseline = GetFirstBaseline(size, lines.size(), box);
  }

  double width, size, step, first_baseline;
  // Those that the box can show, and more than that if there are more.
  std::vector<u16string_view> lines;
};

void WriteLines(Typesetter& setter, u16string_view text, Field::Justification justification,
                const FieldBox& box) {
  const TextBlock block(setter, text, box);
  const bool is_right_to_left = FontSupport::IsMostlyRightToLeft(text);
  // The width already lacks the indent, so other lines keep that distance on the right. With a
  // width of 100 and a border of 1, left-justified lines start at 3 and right-justified ones end
  // at 97.
  const double left = box.border + (justification == Field::e_left_justified ? s_indent : 0);
  double y = block.first_baseline;
  setter.BeginText(block.size);
  // Ends at the first line whose top, taken as 0.8 of the size above the baseline, is no longer
  // above the bottom of the box.
  for (std::size_t i = 0; i < block.lines.size() && y + 0.8 * block.size > 0; ++i, y -= block.step) {
    const double room = block.width - setter.Measure(block.lines[i], block.size);
    setter.WriteLine(block.lines[i], is_right_to_left, left + Align(room, justification), y);
  }
}

// --- List boxes

double FitSizeToOptions(const Typesetter& setter, std::span<const Option> options, double width) {
  // Measured at the largest size and scaled down to a whole number: if the widest option takes 130
  // and there is room for 100, 9.23 becomes 9. Sizes stop at the smallest one even if the option
  // is then cut.
  double widest = 0;
  for (const Option& option : options) widest = std::max(widest, setter.Measure(option.text, s_largest_size));
  return widest > width ? std::max(std::trunc(width * s_largest_size / widest), s_smallest_size)
                        : s_largest_size;
}

// The options from the first selected one on, or the last ones if those don't fill the box. Moves the
// baseline when the lines would nearly fit.
std::span<const Option> ScrollTo(std::span<const Option> options, std::span<const std::int32_t> selection,
                                 double room_in_lines, double step, double& baseline) {
  auto visible = Common::SaturatedInteger<std::size_t>(std::ceil(room_in_lines));
  if (selection.empty()) return options.first(std::min(visible, options.size()));
  // Needs the options in rising order of index, as GetShownOptions returns them, and a sorted
  // selection.
  const auto first = std::partition_point(options.begin(), options.end(),
                                          [&](const Option& option) { return option.index < selection[0]; });
  if (visible <= static_cast<std::size_t>(options.end() - first)) return {first, visible};
  const double fraction = room_in_lines - std::trunc(room_in_lines + 0.001);
  if (fraction < 0.85) {
    // With room for 5.4 lines, only 5 are shown, so that the last option is seen whole. The count
    // can't be 0 here, as that would have returned above.
    --visible;
  } else {
    baseline += (fraction - 1) * step;
  }
  return options.last(std::min(visible, options.size()));
}

void WriteOptions(Typesetter& setter, std::span<const Option> options, std::vector<std::int32_t> selection,
                  const FieldBox& box) {
  // An index of -1 matches no option, but sorted to the front it would decide where scrolling
  // starts.
  std::erase(selection, -1);
  std::sort(selection.begin(), selection.end());
  const auto is_selected = [&](const Option& option) {
    return std::binary_search(selection.begin(), selection.end(), option.index);
  };
  const double width = box.width - 2 * box.border;
  const double size =
      setter.GetGivenSize() != 0 ? setter.GetGivenSize() : FitSizeToOptions(setter, options, width);
  const double step = s_line_spacing * size;
  double top = box.height - std::min(step, box.height) - s_clearance;
  options = ScrollTo(options, selection, (box.height - 2 * box.border) / step, step, top);

  // The place of an option follows from its address, so it must come from the span that ScrollTo
  // returned and not be a copy.
  const auto get_baseline = [&](const Option& option) { return top - step * (&option - options.data()); };
  // All rectangles come first, because a path can't be painted inside a text object.
  for (const Option& option : options) {
    if (is_selected(option))
      setter.FillRect(box.border, get_baseline(option) - setter.GetDepth(size), width, step,
                      ColorPt(0.6, 0.75, 0.85));
  }
  setter.BeginText(size);
  for (const Option& option : options) {
    if (is_selected(option)) setter.UseBlack();
    setter.WriteLine(option.text, FontSupport::IsMostlyRightToLeft(option.text), box.border + s_indent,
                     get_baseline(option));
  }
}

// A positive MaxLen is required because it becomes the number of cells, by which the width is
// divided.
bool IsComb(const Field& field) {
  return field.GetFlag(Field::e_comb) && !field.GetFlag(Field::e_password) && field.GetMaxLen() > 0;
}

void WriteValue(Typesetter& setter, const Field& field, u16string_view text, const FieldBox& box) {
  const Field::Justification justification = GetJustification(field);
  // A multiline field is laid out in lines even if its comb flag is set.
  if (field.GetFlag(Field::e_multiline)) return WriteLines(setter, text, justification, box);
  if (IsComb(field)) return WriteCombText(setter, ToSingleLine(text), field.GetMaxLen(), justification, box);
  WriteSingleLine(setter, ToSingleLine(text), justification, box);
}

}  // namespace

void WriteFieldContent(const Field& field, const FieldBox& box, FieldStyles& styles, ElementBuilder& builder,
                       ElementWriter& writer) {
  const bool is_list = field.GetType() == Field::e_choice && !field.GetFlag(Field::e_combo);
  const std::vector<Option> options = is_list ? GetShownOptions(field) : std::vector<Option>();
  std::u16string text = is_list ? std::u16string() : GetShownValue(field);
  // The text of a list box serves only as the sample for choosing a font. It covers all options,
  // also those that are scrolled out of view.
  for (const Option& option : options) text += option.text;
  // Returns before Begin, so no empty group is written.
  if (text.empty()) return;

  Typesetter setter(field, text, styles, builder, writer);
  setter.Begin(box.transform);
  if (is_list) {
    WriteOptions(setter, options, field.GetSelectedOptionIndices(), box);
  } else {
    WriteValue(setter, field, text, box);
  }
  setter.End();
}

bool ShowsWholeValue(const Field& field, const FieldBox& box, FieldStyles& styles) {
  const bool is_list = field.GetType() == Field::e_choice && !field.GetFlag(Field::e_combo);
  if (is_list || field.GetFlag(Field::e_password)) return true;
  std::u16string text = GetShownValue(field);
  // Blanks and line breaks at the end don't count as cut. If there is nothing else, the search
  // yields npos, and adding 1 makes it 0, which erases the whole text.
  text.erase(text.find_last_not_of(u" \r\n") + 1);
  if (text.empty()) return true;
  // The typesetter needs both, but here it only measures.
  ElementBuilder builder;
  ElementWriter writer;
  const Typesetter setter(field, text, styles, builder, writer);
  if (field.GetFlag(Field::e_multiline)) {
    const TextBlock block(setter, text, box);
    // The last baseline must not lie below the box. From 80 with a step of 14, the sixth line is
    // at 10 and shown, while the seventh at -4 is cut.
    return block.first_baseline - block.step * static_cast<double>(block.lines.size() - 1) >= 0;
  }
  const std::u16string line = ToSingleLine(text);
  if (IsComb(field)) return SplitCharacters(line).size() <= static_cast<std::size_t>(field.GetMaxLen());
  // The last letter has some white behind it.
  const double size = ChooseLineSize(setter, line, box);
  // Even an automatic size can be too wide, since it stops shrinking near the smallest size.
  return setter.Measure(line, size) - 0.1 * size <= box.width - box.border - box.painted_border;
}

}  // namespace flx::PDF::acroforms
