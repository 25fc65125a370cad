/*
 * Resolves a paragraph's properties once, on construction, then tells whether it shows anything
 * and fills a layout paragraph from them. Building first settles the style, in steps that rest on
 * each other, and then adds the list label and the runs. The context's story supplies the table
 * style, the neighbours and the grid. It must therefore be the one around this paragraph from
 * construction on, and stand at the paragraph while it is built.
 */
#include "OOXML/Flow/FlowParagraphBuilder.h"

#include <algorithm>

#include "Layout/Base/RunInfo.h"
#include "Layout/Model/SimpleFlowDocument.h"
#include "Layout/Model/SimpleParagraph.h"
#include "OOXML/Base/ChildIterator.h"
#include "OOXML/Base/ConversionContext.h"
#include "OOXML/Base/DocumentLists.h"
#include "OOXML/Base/DocumentStyles.h"
#include "OOXML/Base/OOXMLDeterminant.h"
#include "OOXML/Flow/DocumentFonts.h"
#include "OOXML/Flow/FlowRunBuilder.h"
#include "OOXML/Schema/Schema.h"

namespace flx::OOXML {
namespace {

// From the table's style to the paragraph's own properties.
FlowParagraphProperties ResolveProperties(ConversionContext& context, const CT::P& paragraph) {
  const OOXMLElementGetter& getter = context.GetElementGetter();
  DocumentStyles& styles = context.GetState<DocumentStyles>();
  const CT::Style* style =
      getter.GetStyleInstance(getter.GetParagraphStyleId(&paragraph), Token::e_paragraph);
  if (!style) style = getter.GetDefaultParagraphStyle();
  const CT::PPr* const own = paragraph.Child_pPr();
  const CT::NumPr* const own_numbering = own ? own->Child_numPr() : nullptr;

  FlowParagraphProperties all = context.GetStory().m_table_style_props;
  MergeParagraphProperties(all, styles.GetParagraphStyle(style, !own_numbering));
  if (!own) return all;
  FlowParagraphProperties direct;
  styles.ApplyParagraphProperties(*own, direct);
  // The number and its level are set before ApplyLevelTo reads them, and each falls back alone: a
  // paragraph that names only a list keeps the level of its style. The paragraph's other
  // properties are merged last, so its own indent beats that of the list level.
  if (own_numbering) {
    if (direct.m_num_id) all.m_num_id = direct.m_num_id;
    if (direct.m_ilvl) all.m_ilvl = direct.m_ilvl;
    context.GetState<DocumentLists>().ApplyLevelTo(all.m_num_id, all.m_ilvl, all);
  }
  MergeParagraphProperties(all, direct);
  return all;
}

// Empty text shows nothing, but tabs, breaks and drawings count without any text. What isn't
// listed, such as run properties, doesn't count.
bool IsContent(const ParserBranch& element) {
  switch (element.GetElementId()) {
    case ElementId::e_t:
      return !As<CT::Text>(&element)->value.empty();
    case ElementId::e_tab:
    case ElementId::e_ptab:
    case ElementId::e_br:
    case ElementId::e_cr:
    case ElementId::e_noBreakHyphen:
    case ElementId::e_sym:
    case ElementId::e_pgNum:
    case ElementId::e_ruby:
    case ElementId::e_drawing:
    case ElementId::e_pict:
    case ElementId::e_object:
      return true;
    default:
      return false;
  }
}

Layout::Tab MakeTab(std::int32_t position, Layout::TabAlignment alignment) {
  Layout::Tab tab;
  tab.position = position;
  tab.alignment = alignment;
  return tab;
}

// The engine counts from the left, where text ends that runs the other way.
void MirrorStyle(Layout::SimpleParagraphStyle& style) {
  // Kept aside, as the next line overwrites it: indents of 36 and 10 become 10 and 36.
  const double start = style.GetStartIndent();
  style.SetStartIndent(style.GetEndIndent()).SetEndIndent(start).SetRightToLeft(true);
  const Layout::TextJustification mode = style.GetJustificationMode();
  // Right and end become left, and all others but the centre become right.
  const bool ends_right = mode != Layout::TextJustifyRight && mode != Layout::TextJustifyEnd;
  if (mode != Layout::TextJustifyCenter)
    style.SetJustificationMode(ends_right ? Layout::TextJustifyRight : Layout::TextJustifyLeft);
}

// The run properties of a paragraph's mark.
const CT::ParaRPr* GetMark(const CT::P& paragraph) {
  const CT::PPr* const properties = paragraph.Child_pPr();
  return properties ? properties->Child_rPr() : nullptr;
}

}  // namespace

FlowParagraphBuilder::FlowParagraphBuilder(ConversionContext& context, const CT::P& paragraph)
    : m_context(context), m_paragraph(paragraph), m_properties(ResolveProperties(context, paragraph)) {}

// A mark that is neither hidden nor deleted makes even an empty paragraph visible. Otherwise a
// single run that shows something is enough, and the search ends there.
bool FlowParagraphBuilder::IsVisible() const {
  DocumentStyles& styles = m_context.GetState<DocumentStyles>();
  const auto is_hidden = [&](const CT::RPrOriginal* properties) {
    FlowRunProperties all = m_properties.m_run_props;
    if (properties) styles.ApplyRunPropertiesWithStyle(*properties, all);
    return all.m_hidden.value_or(false);
  };
  const CT::ParaRPr* const mark = GetMark(m_paragraph);
  const bool is_deleted = mark && (mark->Child_del() || mark->Child_moveFrom());
  if (!is_deleted && !is_hidden(mark)) return true;

  ChildIteratorStack walk{ChildIterator(m_paragraph)};
  return FindNextItem(walk, [&](const ParserBranch& element) {
    if (const auto* const run = As<CT::R>(&element)) {
      const auto children = run->Children();
      const bool shows = std::any_of(children.begin(), children.end(),
                                     [](const ParserBranch* child) { return IsContent(*child); });
      // A run is decided as a whole and not entered. Its own properties can lift the hiding that
      // the paragraph's style brings.
      return shows && !is_hidden(run->Child_rPr()) ? Visit::e_take : Visit::e_skip;
    }
    // Deleted and moved text must not keep the paragraph alive, while links and other wrappers
    // around runs are searched.
    switch (element.GetElementId()) {
      case ElementId::e_pPr:
      case ElementId::e_del:
      case ElementId::e_moveFrom:
        return Visit::e_skip;
      default:
        return Visit::e_enter;
    }
  });
}

void FlowParagraphBuilder::Build(Layout::SimpleParagraph& into) {
  const Layout::TimedWork work(m_context.GetRunInfo().GetTimeStats(), Layout::TimeCategory::OOXMLParagraph);
  Layout::SimpleParagraphStyle& style = into.ParagraphStyle();
  // Text in a box takes nothing from the paragraph that holds the box.
  style = m_context.GetFlowDocument().DefaultParagraphStyle();
  ApplyParagraphPropertiesToStyle(m_properties, style);
  // Joining must come after this, as contextual spacing takes away automatic space too.
  ApplyAutoSpacing(style);
  JoinNeighbours(style);
  if (IsSet(&FlowParagraphProperties::m_bidi)) MirrorStyle(style);
  Story& story = m_context.GetStory();
  if (IsSet(&FlowParagraphProperties::m_snap_to_grid, true)) style.SetLinePitch(story.m_line_pitch);
  const bool begins_page = IsSet(&FlowParagraphProperties::m_page_break_before);
  // In a cell the break is left to the row, and only the first item can ask for it. In headers and
  // text boxes, and in frames of the body, it has no effect.
  if (story.GetKind() == Story::e_body && !story.m_frame) style.SetBeginsPage(begins_page);
  if (story.GetKind() == Story::e_cell && story.GetPosition() == 0) story.m_begins_page = begins_page;
  // A tab leads from a first line that hangs out to the others' beginning.
  if (style.GetTextIndent() < 0 && !style.IsRightToLeft()) {
    // Compared in whole layout units, so that a stop which already stands there isn't added twice.
    const std::int32_t start = Layout::ToLayoutUnits(style.GetStartIndent());
    const auto stops = style.GetTabStops();
    if (std::none_of(stops.begin(), stops.end(), [=](const auto& stop) { return stop.position == start; }))
      style.AddTabStop(MakeTab(start, Layout::eTabLeft));
  }

  FlowRunBuilder runs(m_context, into, m_properties);
  const FlowListLevelProperties* const level =
      m_context.GetState<DocumentLists>().FindLevel(m_properties.m_num_id, m_properties.m_ilvl);
  // The label goes in before the content to stand in front of it. It may also change the indent
  // and tab stops of the style.
  if (level) BuildLabel(*level, style, runs);
  runs.BuildContent(m_paragraph);
  runs.Finish();
  if (const CT::ParaRPr* const mark = GetMark(m_paragraph); mark && runs.HasMarkAlone()) {
    FlowRunProperties properties;
    m_context.GetState<DocumentStyles>().ApplyRunPropertiesWithStyle(*mark, properties);
    ApplyRecordToTextStyle(properties, style.TextStyle());
    m_context.GetState<DocumentFonts>().EnsureFontRegistered(style.TextStyle());
  }
}

// The resolved paragraph decides, then the document's defaults, then `otherwise`. An explicit
// false thus beats a default of true.
bool FlowParagraphBuilder::IsSet(std::optional<bool> FlowParagraphProperties::*flag, bool otherwise) const {
  const FlowParagraphProperties& defaults = m_context.GetState<DocumentStyles>().GetDefaults();
  return (m_properties.*flag).value_or((defaults.*flag).value_or(otherwise));
}

bool FlowParagraphBuilder::HasSameStyle(const ParserBranch* neighbour) const {
  const auto* const paragraph = As<CT::P>(neighbour);
  const OOXMLElementGetter& getter = m_context.GetElementGetter();
  return paragraph && getter.GetParagraphStyleId(paragraph) == getter.GetParagraphStyleId(&m_paragraph);
}

// Resolved properties are compared, so borders from a style match equal ones set directly. No list
// and list 0 count as the same.
bool FlowParagraphBuilder::HasSameBorders(const ParserBranch* neighbour) const {
  const auto* const paragraph = As<CT::P>(neighbour);
  if (!paragraph) return false;
  const FlowParagraphProperties other = ResolveProperties(m_context, *paragraph);
  return other.m_borders == m_properties.m_borders && other.m_start_indent == m_properties.m_start_indent &&
         other.m_end_indent == m_properties.m_end_indent &&
         other.m_num_id.value_or(0) == m_properties.m_num_id.value_or(0);
}

// Number 0 means no list, so two paragraphs with it aren't in the same one. The level doesn't
// matter: an item and its sub-item belong together.
bool FlowParagraphBuilder::IsInSameList(const ParserBranch& neighbour) const {
  const auto* const paragraph = As<CT::P>(&neighbour);
  return paragraph && m_properties.m_num_id.value_or(0) != 0 &&
         ResolveProperties(m_context, *paragraph).m_num_id == m_properties.m_num_id;
}

void FlowParagraphBuilder::ApplyAutoSpacing(Layout::SimpleParagraphStyle& style) const {
  const CT::Compat* const compat = m_context.GetSettings().Child_compat();
  if (compat && IsOn(compat->Child_doNotUseHTMLParagraphAutoSpacing())) {
    style.SetAddsUpSpaces(true);
    return;
  }
  const bool is_before = IsSet(&FlowParagraphProperties::m_auto_space_before);
  const bool is_after = IsSet(&FlowParagraphProperties::m_auto_space_after);
  if (!is_before && !is_after) return;
  // There is no space at the story's ends or between items of one list. The first item after plain
  // text gets 14 before it, and 0 after it if another item follows.
  const auto find_space = [this](const ParserBranch* neighbour) {
    constexpr double space = 14;
    return neighbour && !IsInSameList(*neighbour) ? space : 0;
  };
  const Story& story = m_context.GetStory();
  if (is_before) style.SetSpaceBefore(find_space(story.PreviousItem()));
  if (is_after) style.SetSpaceAfter(find_space(story.NextItem()));
}

void FlowParagraphBuilder::JoinNeighbours(Layout::SimpleParagraphStyle& style) const {
  const Story& story = m_context.GetStory();
  if (m_properties.m_contextual_spacing.value_or(false)) {
    if (HasSameStyle(story.PreviousItem())) style.SetSpaceBefore(0);
    if (HasSameStyle(story.NextItem())) style.SetSpaceAfter(0);
  }
  if (m_properties.m_borders.empty()) return;
  // Equal neighbours stand in one frame, with at most one line between them.
  if (HasSameBorders(story.PreviousItem())) {
    // The lower paragraph draws the line between: of three equal ones the first keeps its top, the
    // second and third get the between line on top, and only the third keeps its bottom.
    const auto between = m_properties.m_borders.find(s_between);
    style.MutableBorders().SetBorder(Layout::eUpDir, between == m_properties.m_borders.end()
                                                         ? Layout::SimpleBorder()
                                                         : OOXMLDeterminant::ToSimpleBorder(between->second));
  }
  if (HasSameBorders(story.NextItem())) style.MutableBorders().SetBorder(Layout::eDownDir, {});
}

// The paragraph's number must be set, as it is read without a check; Build comes here only with a
// level that FindLevel found for it.
void FlowParagraphBuilder::BuildLabel(const FlowListLevelProperties& level,
                                      Layout::SimpleParagraphStyle& style, FlowRunBuilder& runs) const {
  FlowRunProperties properties;
  if (const CT::ParaRPr* const mark = GetMark(m_paragraph)) {
    m_context.GetState<DocumentStyles>().ApplyRunPropertiesWithStyle(*mark, properties);
    // Cleared before the merge, so a level's own underline still applies.
    properties.m_underline.reset();
    if (level.m_number_format == Token::e_bullet) properties.m_highlight.reset();
  }
  MergeRunProperties(properties, level.m_run_props);
  const std::string text =
      m_context.GetState<DocumentLists>().CountItem(*m_properties.m_num_id, m_properties.m_ilvl);

  // A number that ends where others begin stands at a tab stop there.
  const bool is_centred = level.m_justification == Layout::TextJustifyCenter;
  const bool is_bidi = style.IsRightToLeft();
  const bool is_moved = !is_bidi && (is_centred || level.m_justification == Layout::TextJustifyRight ||
                                     level.m_justification == Layout::TextJustifyEnd);
  // Where the first line begins: a start indent of 36 and a text indent of -18 give 18 points.
  const std::int32_t place = Layout::ToLayoutUnits(style.GetStartIndent() + style.GetTextIndent());
  if (is_moved) {
    constexpr std::int32_t room = 4000;
    // The line must begin left of the place with no stop between, so that one tab lands there.
    // With the place at 5000 and stops at 2000 and 8000, the start is 2000. A place at 0 or less
    // has the line begin 4000 further left, unless a stop is nearer.
    std::int32_t start = place > 0 ? 0 : place - room;
    for (const Layout::Tab& stop : style.GetTabStops())
      if (stop.position < place) start = std::max(start, stop.position);
    style.AddTabStop(MakeTab(place, is_centred ? Layout::eTabCenter : Layout::eTabRight));
    // The text indent is relative to the start indent, which stays, so the lines after the first
    // don't move.
    style.SetTextIndent(Layout::ToPoints(start) - style.GetStartIndent());
    runs.AddText("\t", properties);
  }
  // A tab would part the line, and leave the number at the left.
  runs.AddText(text + (is_bidi && level.m_suffix == "\t" ? " " : level.m_suffix), properties);
}

}  // namespace flx::OOXML
