/*
 * Turns the elements inside a paragraph into layout runs. BuildContent sends runs to BuildRun and
 * wrappers back to itself through BuildNestedContent; their text collects in m_pending_text until
 * its look changes or something else must follow it, and then Flush makes a run of it. Open fields
 * lie on a stack that belongs to the story, not to the builder, so a field can begin in one
 * paragraph and end in another. While a field on it hides its part, content is held back, and
 * CloseField may show something in its place. Finish has to come last, as it closes hiding fields
 * and flushes the remaining text.
 */
#include "OOXML/Flow/FlowRunBuilder.h"

#include <algorithm>
#include <utility>

#include "Common/ScopeExit.h"
#include "Common/Text/Uni.h"
#include "FontSupport/TextShaper.h"
#include "Layout/Model/SimpleParagraph.h"
#include "Layout/Text/TextSpans.h"
#include "OOXML/Base/ConversionContext.h"
#include "OOXML/Base/DocumentStyles.h"
#include "OOXML/Base/OOXMLDeterminant.h"
#include "OOXML/Flow/DocumentFonts.h"
#include "OOXML/Flow/FlowFieldInfo.h"
#include "OOXML/OOXMLException.h"
#include "OOXML/Package/DOCXFile.h"
#include "OOXML/Schema/Schema.h"
#include "OOXML/Shapes/FlowShapeBuilder.h"

namespace flx::OOXML {
namespace {

// What the engine takes for breaks.
constexpr std::string_view s_page_break = "\f", s_column_break = "\r", s_line_break = "\n";

constexpr std::uint32_t s_drawing_failure = 1;
// About what one takes in memory.
constexpr std::uint64_t s_run_size = 500;

// Looks at direct children and passes over runs without properties, so the answer may come from a
// later run than the first. With null, ReadProperties gives an empty record.
const CT::RPr* FindRunProperties(const ParserBranch& container) {
  for (const ParserBranch* const child : container.Children())
    if (const auto* const run = As<CT::R>(child); run && run->Child_rPr()) return run->Child_rPr();
  return nullptr;
}

// Counts the fields of the whole story, not those of one paragraph.
constexpr std::size_t s_most_open_fields = 64;

// One instruction may be split over several elements, so the pieces are joined. The search
// restarts five characters, the pattern's length, before the seam: if the 16 characters held end
// in "_T and the next piece begins with oc, it starts at 11 and finds the link at 13. Once set,
// the flag stays set.
void AddInstruction(std::string_view text, OpenField& field) {
  constexpr std::string_view contents_link = "\"_Toc";
  // It may have begun in the text before.
  const std::size_t begin =
      field.m_instruction.size() - std::min(field.m_instruction.size(), contents_link.size());
  // The start of the search needs the old length, so it is worked out before this.
  field.m_instruction += text;
  field.m_is_contents_link |= field.m_instruction.find(contents_link, begin) != std::string::npos;
}

// A stretch of text whose letters are all small, or none of them. Marks belong to the letter before.
struct CaseSpan {
  // In bytes of UTF-8, so that it can serve as the length of a substring.
  std::size_t size = 0;
  bool is_small = false;
};

// A character is small when its upper case differs from it, so digits and spaces count as not
// small: "abC1" gives "ab" first and "C1" on the next call. Text that isn't empty gives a span
// that isn't empty either, which the loop in SplitSmallCapitals needs to come to its end.
CaseSpan GetFirstCaseSpan(std::string_view text) {
  CaseSpan span;
  while (span.size < text.size()) {
    std::string_view rest = text.substr(span.size);
    const std::optional<char32_t> code_point = Uni::TakeUTF8(rest);
    // Where no code point can be read, the whole text becomes one span, including what was
    // measured before.
    if (!code_point) return {text.size(), false};
    const std::string_view character = text.substr(span.size, text.size() - rest.size() - span.size);
    const bool is_small = Layout::ToUpperCase(character) != character;
    if (span.size == 0) span.is_small = is_small;
    // A mark such as U+0301 has no upper case, so without this test an "e" with a separate accent
    // would be cut into two runs.
    if (is_small != span.is_small && !IsCombiningMark(*code_point)) break;
    span.size += character.size();
  }
  return span;
}

// A field hides its instruction up to the separating mark, and after that a result that will be
// replaced. One that has no such mark is therefore still hiding when it ends, and CloseField shows
// it from its instruction.
bool IsHiding(const OpenField& field) { return !field.m_is_in_result || field.m_hides_result; }

}  // namespace

FlowRunBuilder::FlowRunBuilder(ConversionContext& context, Layout::SimpleParagraph& into,
                               const FlowParagraphProperties& paragraph_properties)
    : m_context(context),
      m_styles(context.GetState<DocumentStyles>()),
      m_fonts(context.GetState<DocumentFonts>()),
      m_paragraph(into),
      m_paragraph_properties(paragraph_properties) {
  // SetStyle registers the fonts of runs, but the paragraph's own text style doesn't pass through
  // it, and an empty paragraph has no run at all.
  m_fonts.EnsureFontRegistered(into.ParagraphStyle().TextStyle());
}

// Holds a nesting level for as long as the call lasts. If the level is refused, the content is
// left out, which keeps wrappers within wrappers from recursing without end.
void FlowRunBuilder::BuildNestedContent(const ParserBranch& container) {
  const NestingLevel level(m_context);
  if (level) BuildContent(container);
}

void FlowRunBuilder::BuildContent(const ParserBranch& container) {
  for (const ParserBranch* const child : container.Children()) {
    switch (child->GetTypeId()) {
      case TypeId::R:
        BuildRun(*As<CT::R>(child));
        break;
      case TypeId::SimpleField:
        BuildSimpleField(*As<CT::SimpleField>(child));
        break;
      case TypeId::Hyperlink: {
        const CT::Hyperlink& link = *As<CT::Hyperlink>(child);
        if (!link.id.empty() || !link.anchor.empty()) m_context.Warn("Links can't be clicked");
        const bool is_contents_link = link.anchor.view().find("Toc") != std::string::npos;
        // ReadProperties looks at this flag. The outer value comes back even when the nested
        // content throws, so that a link within a link doesn't change how the rest of the outer
        // one looks.
        const bool outer = std::exchange(m_is_contents_link, is_contents_link);
        const Common::ScopeExit restore([&] { m_is_contents_link = outer; });
        BuildNestedContent(*child);
        break;
      }
      case TypeId::RunTrackChange:
        // Insertions and deletions share one type, so the element's name has to decide. Text that
        // was inserted or moved here falls through and is built like any other.
        if (child->GetElementId() == ElementId::e_del || child->GetElementId() == ElementId::e_moveFrom)
          break;
        [[fallthrough]];
      case TypeId::SdtRun:
      case TypeId::SdtContentRun:
      case TypeId::SmartTagRun:
        BuildNestedContent(*child);
        break;
      case TypeId::OMathPara:
        m_context.Warn("Equations are left out");
        break;
      case TypeId::AlternateContent:
        m_context.Warn("Parts that only newer programs can read are left out");
        break;
      case TypeId::Rel:
        m_context.Warn("Embedded documents are left out");
        break;
      default:
        break;
    }
  }
}

// Field marks and instructions are handled even if the run is hidden or lies in a hidden part,
// since skipping one would put the stack of fields out of step with the document. Other content
// has to pass both tests.
void FlowRunBuilder::BuildRun(const CT::R& run) {
  const CT::RPr* const run_properties = run.Child_rPr();
  m_run_properties = ReadProperties(run_properties);
  const bool is_hidden = IsHidden(m_run_properties);
  // A reference to the story's own stack, because HandleFieldMark adds and removes fields while
  // this loop runs.
  std::vector<OpenField>& fields = m_context.GetStory().Fields();
  for (const ParserBranch* const child : run.Children()) {
    if (const auto* const mark = As<CT::FldChar>(child)) {
      HandleFieldMark(*mark, run_properties);
    } else if (child->GetElementId() == ElementId::e_commentReference) {
      // Many programs hide this mark, but not the comment.
      m_context.Warn("Comments are left out");
    } else if (child->GetElementId() == ElementId::e_instrText) {
      // An instruction belongs to the innermost field, and only before its separating mark.
      // Anywhere else it is dropped and doesn't show as text.
      if (!fields.empty() && !fields.back().m_is_in_result)
        AddInstruction(As<CT::Text>(child)->value, fields.back());
    } else if (IsInHiddenPart()) {
      // Something is hidden, so at least one field is open. The first text of a result that will
      // be replaced hands its look to the replacement: if a PAGE field begins in a plain run but
      // its stored number is bold, the new number is bold. The exchange keeps later runs of the
      // result from overriding that.
      OpenField& field = fields.back();
      if (field.m_hides_result && child->GetElementId() == ElementId::e_t &&
          !std::exchange(field.m_has_result_run, true))
        field.mp_run_properties = run_properties;
    } else {
      // No open field is hiding here, so all of them are in their results and this counts for
      // each. It does so even in a hidden run, which spares the reader a warning of a missing
      // result.
      for (OpenField& field : fields) field.m_has_result_run = true;
      if (!is_hidden) BuildRunChild(*child, run_properties);
    }
  }
}

void FlowRunBuilder::BuildRunChild(const ParserBranch& child, const CT::RPr* run_properties) {
  switch (child.GetElementId()) {
    case ElementId::e_t:
      BuildText(*As<CT::Text>(&child));
      break;
    case ElementId::e_tab:
      AddText("\t", m_run_properties);
      break;
    case ElementId::e_ptab:
      BuildAlignmentTab(*As<CT::PTab>(&child));
      break;
    case ElementId::e_br:
      BuildBreak(As<CT::Br>(&child)->type);
      break;
    case ElementId::e_cr:
      AddText(s_line_break, m_run_properties);
      break;
    case ElementId::e_noBreakHyphen:
      AddText("\u2011", m_run_properties);
      break;
    case ElementId::e_sym:
      BuildSymbol(*As<CT::Sym>(&child));
      break;
    case ElementId::e_pgNum:
      // Acts like a field with that instruction, so the number follows the section's format.
      ShowField("PAGE", run_properties);
      break;
    case ElementId::e_ruby:
      m_context.Warn("Phonetic guides are left out");
      if (const CT::SdtContentRun* const base = As<CT::Ruby>(&child)->Child_rubyBase()) {
        // The runs of the base text overwrite m_run_properties, while later children of the
        // present run still need its own.
        const FlowRunProperties outer = m_run_properties;
        BuildNestedContent(*base);
        m_run_properties = outer;
      }
      break;
    case ElementId::e_drawing:
    case ElementId::e_pict:
    case ElementId::e_object:
      // The shape goes straight into the paragraph, so text that is still pending would end up
      // behind it.
      Flush();
      BuildShape(child, run_properties);
      break;
    case ElementId::e_AlternateContent:
      m_context.Warn("Drawings that aren't made of pictures are left out");
      break;
    case ElementId::e_footnoteReference:
      m_context.Warn("Footnotes are left out");
      break;
    case ElementId::e_endnoteReference:
      m_context.Warn("Endnotes are left out");
      break;
    default:
      break;
  }
}

void FlowRunBuilder::BuildShape(const ParserBranch& element, const CT::RPr* run_properties) {
  // Equations stand below the line, so that theirs is that of the text.
  const CT::SignedHpsMeasure* const position = run_properties ? run_properties->Child_position() : nullptr;
  // The position is in half points: a value of -12 gives a rise of -6 points.
  const double rise = position ? position->val.Or(0) / 2. : 0;
  // The shape builder does its work in its constructor, so a temporary is enough. A shape that
  // fails this way costs a warning and the paragraph goes on; other exceptions pass to the caller.
  try {
    if (const auto* const drawing = As<CT::Drawing>(&element)) {
      FlowShapeBuilder(m_context, *drawing, m_paragraph, rise);
    } else if (const auto* const picture = As<CT::Picture>(&element)) {
      FlowShapeBuilder(m_context, *picture, m_paragraph, rise);
    } else if (const auto* const object = As<CT::Object>(&element)) {
      FlowShapeBuilder(m_context, *object, m_paragraph, rise);
    }
  } catch (const OOXMLShapeException& e) {
    m_context.Warn(e, s_drawing_failure);
  }
}

void FlowRunBuilder::BuildText(const CT::Text& element) {
  std::string_view text = element.value;
  constexpr std::string_view xml_spaces = " \t\n\r", line_ends = "\n\r";
  // Spaces at either end only count when the file says so.
  if (element.space != Token::e_preserve) {
    // If there are only spaces, the first search finds nothing and min limits the cut to the whole
    // text. The second search then gives npos, and npos + 1 wraps round to 0, so the text stays
    // empty. Otherwise "  a b " becomes "a b".
    text.remove_prefix(std::min(text.find_first_not_of(xml_spaces), text.size()));
    text = text.substr(0, text.find_last_not_of(xml_spaces) + 1);
  }
  if (text.find_first_of(line_ends) == std::string_view::npos) {
    AddText(text, m_run_properties);
    return;
  }
  // The engine would take these characters for line and column breaks, though in the file they are
  // mere white space. Each becomes one space, so "\r\n" gives two.
  std::string in_one_line(text);
  for (char& c : in_one_line)
    if (line_ends.find(c) != std::string_view::npos) c = ' ';
  AddText(in_one_line, m_run_properties);
}

// It leads to the middle or the end of the line, whatever tab stops the paragraph has.
void FlowRunBuilder::BuildAlignmentTab(const CT::PTab& tab) {
  Layout::SimpleParagraphStyle& style = m_paragraph.ParagraphStyle();
  // Other alignments add no stop, and their tab character uses those that the paragraph has.
  if (tab.alignment == Token::e_center || tab.alignment == Token::e_right) {
    const bool is_centred = tab.alignment == Token::e_center;
    const bool is_within_indents = tab.relativeTo == Token::e_indent;
    const double start = is_within_indents ? style.GetStartIndent() : 0;
    // With a content width of 468 and indents of 36 and 0, a centred tab stands at (36 + 468) / 2
    // = 252 within the indents, but at 234 within the margins.
    const double end = m_context.GetStory().m_content_width - (is_within_indents ? style.GetEndIndent() : 0);
    Layout::Tab stop;
    stop.position = Layout::ToLayoutUnits(is_centred ? (start + end) / 2 : end);
    stop.alignment = is_centred ? Layout::eTabCenter : Layout::eTabRight;
    stop.fill_string = OOXMLDeterminant::DetermineLeader(tab.leader);
    std::vector<Layout::Tab> stops(style.GetTabStops().begin(), style.GetTabStops().end());
    // A stop in between would catch the tab character before it gets here. Stops up to the last
    // alignment tab stay, as earlier tabs in the line still need them: after a centred tab at 234,
    // a right one at 468 removes what lies above 234 and up to 468.
    std::erase_if(stops, [&](const Layout::Tab& other) {
      return other.position > m_last_aligned_stop && other.position <= stop.position;
    });
    stops.push_back(stop);
    style.SetTabStops(stops);
    m_last_aligned_stop = stop.position;
  }
  AddText("\t", m_run_properties);
}

void FlowRunBuilder::BuildBreak(Token kind) {
  if (kind != Token::e_page && kind != Token::e_column) {
    AddText(s_line_break, m_run_properties);
    return;
  }
  // Page and column breaks count in the body outside of frames. Elsewhere they are dropped and
  // don't become line breaks.
  const Story& story = m_context.GetStory();
  if (story.GetKind() == Story::e_body && !story.m_frame)
    AddText(kind == Token::e_page ? s_page_break : s_column_break, m_run_properties);
}

void FlowRunBuilder::BuildSymbol(const CT::Sym& symbol) {
  const std::uint32_t code = symbol.char_.Or(0);
  // A missing code counts as 0 and fails here like the other control characters. Surrogates such
  // as 0xD83D fail too, as they are no characters by themselves, while 0xF0B7 in the private use
  // area passes.
  const bool is_character = code >= ' ' && code <= 0xFFFD && (code < 0xD800 || code > 0xDFFF);
  if (!is_character) return m_context.Warn("Symbols without a valid code are left out");
  // A copy, so that the symbol's font doesn't spread to the text after it in the same run.
  FlowRunProperties properties = m_run_properties;
  if (!symbol.font.empty()) properties.m_font_face = symbol.font;
  std::string text;
  Uni::AppendUTF8(code, text);
  AddText(text, properties);
}

void FlowRunBuilder::BuildSimpleField(const CT::SimpleField& field) {
  // Within a hidden part even a field that replaces its result takes the other way, where BuildRun
  // holds back its runs. ShowField doesn't ask about outer fields itself.
  if (!IsInHiddenPart() && ParseInstruction(field.instr).ReplacesResult()) {
    ShowField(field.instr, FindRunProperties(field));
  } else {
    if (field.Children().empty()) WarnOfMissingResult(field.instr);
    WarnOfStillResult(field.instr);
    BuildNestedContent(field);
  }
}

// Looks beyond the innermost field: the result of a field that stands inside the instruction of
// another is hidden with that instruction.
bool FlowRunBuilder::IsInHiddenPart() const {
  const std::vector<OpenField>& fields = m_context.GetStory().Fields();
  return std::any_of(fields.begin(), fields.end(), IsHiding);
}

void FlowRunBuilder::HandleFieldMark(const CT::FldChar& mark, const CT::RPr* run_properties) {
  const Token kind = mark.fldCharType;
  std::vector<OpenField>& fields = m_context.GetStory().Fields();
  if (kind == Token::e_begin) {
    // Each run looks at all open fields, and damaged ones may never end.
    if (fields.size() >= s_most_open_fields) return;
    OpenField& field = fields.emplace_back();
    field.mp_run_properties = run_properties;
    field.m_form_answer = GetFormAnswer(mark.Child_ffData());
  } else if (fields.empty()) {
    // A mark that belongs to no field.
  } else if (kind == Token::e_separate && !fields.back().m_is_in_result) {
    // The instruction is complete at this mark, so now it can be told whether the stored result
    // stands. An answer from a form replaces it whatever the instruction says. A second separating
    // mark changes nothing.
    OpenField& field = fields.back();
    field.m_is_in_result = true;
    WarnOfStillResult(field.m_instruction);
    field.m_hides_result =
        !field.m_form_answer.empty() || ParseInstruction(field.m_instruction).ReplacesResult();
  } else if (kind == Token::e_end) {
    // It has to leave the stack first, because CloseField asks whether the remaining fields hide
    // it and would otherwise count the field itself.
    const OpenField field = std::move(fields.back());
    fields.pop_back();
    CloseField(field);
  }
}

void FlowRunBuilder::CloseField(const OpenField& field) {
  if (IsInHiddenPart()) return;
  if (!field.m_has_result_run) WarnOfMissingResult(field.m_instruction);
  if (!IsHiding(field)) return;
  // The form's answer comes before what the instruction would show. For an instruction with
  // neither a text nor a page number to show, ShowField adds nothing.
  if (field.m_form_answer.empty()) return ShowField(field.m_instruction, field.mp_run_properties);
  const FlowRunProperties properties = ReadProperties(field.mp_run_properties);
  if (!IsHidden(properties)) AddText(field.m_form_answer, properties);
}

void FlowRunBuilder::WarnOfMissingResult(std::string_view instruction) {
  if (ParseInstruction(instruction).m_needs_result)
    m_context.Warn(
        "Numbers, dates, equations and tables of contents are left out where their field has no result");
}

void FlowRunBuilder::WarnOfStillResult(std::string_view instruction) {
  const std::string type = ParseInstruction(instruction).m_field_type;
  if (type == "HYPERLINK") m_context.Warn("Links can't be clicked");
  // Such a field repeats a heading of each page that it stands on, but the file tells only one of them.
  const bool is_in_body = &m_context.GetStory().GetPart() == m_context.GetPackage().GetMainDocument();
  if (!is_in_body && type == "STYLEREF")
    m_context.Warn("Headers and footers that repeat the page's heading show the same one on all pages");
}

void FlowRunBuilder::ShowField(std::string_view instruction, const CT::RPr* run_properties) {
  const FlowFieldInfo info = ParseInstruction(instruction);
  FlowRunProperties properties = ReadProperties(run_properties);
  if (IsHidden(properties)) return;
  if (!info.m_display_font.empty()) properties.m_font_face = info.m_display_font;
  if (!info.m_display_text.empty()) AddText(info.m_display_text, properties);
  if (!info.IsPageNumberField()) return;
  // The number is a run of its own, so the text before it, including what this field has just
  // added, must be in the paragraph first.
  Flush();
  Layout::SimpleDynamicTextRun& run = m_paragraph.AddDynamicTextRun(info.m_content_type);
  // The section only tells of its own pages, not of their count.
  const bool is_page = info.m_content_type == Layout::DynamicContentType::PageNum;
  const CT::SectPr* const section = is_page ? m_context.Section().mp_properties : nullptr;
  const CT::PageNumber* const numbering = section ? section->Child_pgNumType() : nullptr;
  // A format in the field's instruction wins over that of the section.
  run.SetNumberFormating(info.m_number_format.value_or(
      OOXMLDeterminant::DetermineNumberFormat(numbering ? numbering->fmt : Token::e_unset)));
  SetStyle(run, properties);
  // Set here because Flush doesn't see this run.
  m_has_mark_alone = false;
}

void FlowRunBuilder::Finish() {
  // An instruction doesn't reach beyond its paragraph, however damaged the field is.
  std::vector<OpenField>& fields = m_context.GetStory().Fields();
  // Goes from the innermost field outwards, so that an outer one that still hides can silence
  // those inside it. Counting down also keeps the remaining indexes right after each removal.
  // Fields that are showing their result stay open for the paragraphs to come.
  for (std::size_t i = fields.size(); i-- > 0;) {
    if (!IsHiding(fields[i])) continue;
    const OpenField field = std::move(fields[i]);
    fields.erase(fields.begin() + static_cast<std::ptrdiff_t>(i));
    CloseField(field);
  }
  // Closing the fields may have added text, so this can't come earlier.
  Flush();
}

FlowRunProperties FlowRunBuilder::ReadProperties(const CT::RPr* run_properties) {
  FlowRunProperties properties;
  if (!run_properties) return properties;
  if (const CT::String* const style = run_properties->Child_rStyle()) {
    properties = m_styles.GetCharacterStyle(style->val);
    const std::vector<OpenField>& fields = m_context.GetStory().Fields();
    const bool is_contents_link =
        m_is_contents_link || std::any_of(fields.begin(), fields.end(),
                                          [](const OpenField& field) { return field.m_is_contents_link; });
    // This stands between the style and the run's own properties: it takes away the look that the
    // link's style gives, but a colour set directly on the run still wins.
    if (is_contents_link) {
      properties.m_color = 0;
      properties.m_underline = false;
    }
  }
  m_styles.ApplyRunProperties(*run_properties, properties);
  return properties;
}

// A run that says it isn't hidden shows even in a paragraph whose runs are; the paragraph is asked
// only when the run says nothing.
bool FlowRunBuilder::IsHidden(const FlowRunProperties& properties) const {
  return properties.m_hidden.value_or(m_paragraph_properties.m_run_props.m_hidden.value_or(false));
}

// Text of the same look grows into one run, so "ab" and "cd", both bold, become "abcd". Empty text
// returns first, as it would otherwise split a run for nothing.
void FlowRunBuilder::AddText(std::string_view text, const FlowRunProperties& properties) {
  if (text.empty()) return;
  if (!m_pending_text.empty() && m_pending_properties != properties) Flush();
  if (m_pending_text.empty()) m_pending_properties = properties;
  m_pending_text += text;
}

void FlowRunBuilder::Flush() {
  if (m_pending_text.empty()) return;
  // A text of 20 bytes is charged as 520.
  m_context.GetPackage().ChargeMemory(s_run_size + m_pending_text.size());
  Layout::SimpleTextRun& run = m_paragraph.AddTextRun(m_pending_text);
  SetStyle(run, m_pending_properties);
  // The run received its text before the symbols were replaced, so it is set again. The default
  // font then takes the place of the symbol font.
  if (m_fonts.ReplaceSymbols(run.TextStyle(), m_pending_text)) {
    run.SetText(m_pending_text);
    run.TextStyle().SetFontFace(m_styles.GetDefaults().m_run_props.m_font_face.value_or("Times New Roman"));
  }
  // Follows the replacement of symbols, since it cuts up the pending text and copies the run's
  // style as they are by now.
  if (run.TextStyle().GetSmallCaps()) SplitSmallCapitals(run);
  // After "a\n" the paragraph mark stands alone on a new line, after "a\nb" it doesn't. Has to be
  // read before the text is cleared.
  m_has_mark_alone = m_pending_text.ends_with(s_line_break);
  m_pending_text.clear();
}

void FlowRunBuilder::SplitSmallCapitals(Layout::SimpleTextRun& run) {
  const Layout::SimpleTextStyle style = run.TextStyle();
  run.TextStyle().SetSmallCaps(false);
  // All capitals win over small ones, so the text stays in one run.
  if (style.GetAllCaps()) return;
  Layout::SimpleTextRun* part = &run;
  // The first span reuses the run, and later ones get new runs behind it: "McDonald" becomes "M",
  // "c", "D" and "onald", of which "c" and "onald" are small capitals. The spans point into
  // m_pending_text, so it must stay unchanged until the loop ends.
  for (std::string_view rest = m_pending_text; !rest.empty(); part = nullptr) {
    const CaseSpan span = GetFirstCaseSpan(rest);
    if (!part) part = &m_paragraph.AddTextRun({});
    part->SetText(rest.substr(0, span.size));
    part->TextStyle() = style;
    part->TextStyle().SetSmallCaps(span.is_small).SetAllCaps(span.is_small);
    m_context.GetPackage().ChargeMemory(s_run_size);
    rest.remove_prefix(span.size);
  }
}

// Works on a run that is already in the paragraph. The steps build on each other: the stroke takes
// the final colour, and the font is registered once bold and italic are settled.
void FlowRunBuilder::SetStyle(Layout::iTextRun& run, const FlowRunProperties& properties) {
  Layout::SimpleTextStyle& style = run.TextStyle();
  ApplyRecordToTextStyle(properties, style);
  // The innermost layer that gives it.
  const auto find = [&](auto FlowRunProperties::*member) {
    // Tests whether a layer gives a value, not what it is, so an explicit false ends the search
    // too.
    for (const FlowRunProperties* const layer : {&properties, &m_paragraph_properties.m_run_props})
      if (layer->*member) return layer->*member;
    return m_styles.GetDefaults().m_run_props.*member;
  };
  // Complex scripts have a size, bold and italic of their own. Without such a size the ordinary
  // one stays, but bold and italic are turned off even if the ordinary ones are on.
  if (find(&FlowRunProperties::m_is_complex_script).value_or(false)) {
    style.SetPointSize(find(&FlowRunProperties::m_complex_size).value_or(style.GetPointSize()))
        .SetBold(find(&FlowRunProperties::m_complex_bold).value_or(false))
        .SetItalic(find(&FlowRunProperties::m_complex_italic).value_or(false));
  }
  const std::optional<std::uint32_t> color = find(&FlowRunProperties::m_color);
  // A missing colour counts as automatic, which depends on what lies behind the text: its own
  // background, else the paragraph's shading, else that of the story, with 0 standing for none.
  // Dark ones get white text; light ones, or none at all, get black.
  if (color.value_or(s_auto_color) == s_auto_color) {
    Layout::ARGB background = style.GetTextBackgroundColor();
    if (background == 0) background = m_paragraph_properties.m_shading.value_or(0);
    if (background == 0) background = m_context.GetStory().m_background.value_or(0);
    const bool is_white = background != 0 && OOXMLDeterminant::IsDark(background);
    style.SetColor(is_white ? 0xFFFFFFFF : Layout::s_black);
  }
  if (style.GetStrokeWidth() > 0) style.SetStrokeColor(style.GetColor());
  m_fonts.EnsureFontRegistered(style);
}

}  // namespace flx::OOXML
