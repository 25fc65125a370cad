/*
 * Turns run and paragraph property elements into flow records, merges them along style chains and
 * writes the records onto layout styles. An unset field means that nothing was said, so a later
 * layer that is silent on it leaves the earlier value; layers must therefore come from the most
 * general to the most specific. Merged styles are cached by style element. Numbered styles also
 * draw on DocumentLists, which in turn calls back here to read the properties of a list level. The
 * two functions at the end pass on the fields that are set and leave the rest of the layout style
 * alone.
 */
#include "OOXML/Base/DocumentStyles.h"

#include <algorithm>
#include <vector>

#include "FontSupport/FontFamilies.h"
#include "Layout/Model/SimpleFlowDocument.h"
#include "OOXML/Base/ConversionContext.h"
#include "OOXML/Base/DocumentLists.h"
#include "OOXML/Base/OOXMLDeterminant.h"
#include "OOXML/Schema/Schema.h"

namespace flx::OOXML {
namespace {

using namespace OOXMLDeterminant;
using FontSupport::EastAsianLanguage;

// A number that isn't given must not clear what an earlier layer has set, so the target is left as
// it is.
void SetIfGiven(std::optional<std::int32_t>& into, const Value::Number<std::int32_t>& number) {
  if (number.given) into = number.value;
}

void SetIfGiven(std::optional<Token>& into, Token token) {
  if (token != Token::e_unset) into = token;
}

void SetIfKnown(std::optional<EastAsianLanguage>& into, const CT::Language* tags) {
  const auto language = FontSupport::FindEastAsianLanguage(tags ? tags->eastAsia.view() : std::string_view());
  if (language != EastAsianLanguage::e_unknown) into = language;
}

// 1 raises the text and -1 lowers it. 0 is an explicit baseline that cancels an inherited 1 or -1,
// while nullopt leaves the inherited value in force.
std::optional<std::int32_t> VertAlignOf(Token align) {
  switch (align) {
    case Token::e_superscript:
      return 1;
    case Token::e_subscript:
      return -1;
    case Token::e_unset:
      return std::nullopt;
    default:
      return 0;
  }
}

// Stops are keyed by position, so a later one replaces an earlier one at the same place. A cleared
// stop is stored as an entry of its own instead of being erased, because it may have to remove a
// stop that the layout style already holds.
void ApplyTabs(const CT::Tabs& tabs, FlowParagraphProperties& into) {
  // Word has 64, and each paragraph of a style copies them.
  constexpr std::size_t most_tab_stops = 128;
  for (const ParserBranch* const child : tabs.Children()) {
    const CT::TabStop& tab = *As<CT::TabStop>(child);
    FlowTabStop stop;
    switch (tab.val) {
      case Token::e_clear:
        stop.kind = FlowTabStop::e_clear;
        break;
      case Token::e_right:
      case Token::e_end:
        stop.kind = FlowTabStop::e_right;
        break;
      case Token::e_center:
        stop.kind = FlowTabStop::e_center;
        break;
      case Token::e_decimal:
        stop.kind = FlowTabStop::e_decimal;
        break;
      case Token::e_bar:  // A line at this place, which no tab stops at.
        continue;
      default:
        break;
    }
    stop.leader = DetermineLeader(tab.leader);
    // Once 128 places are taken, new ones are dropped, but a stop at a known place can still be
    // changed or cleared.
    const bool has_room = into.m_tabs.size() < most_tab_stops || into.m_tabs.contains(tab.pos.value);
    if (tab.pos.given && has_room) into.m_tabs[tab.pos.value] = std::move(stop);
  }
}

void ApplySpacing(const CT::Spacing& spacing, FlowParagraphProperties& into) {
  // Under the auto rule a line is measured in 240ths of a single line, so 360 gives a multiplier
  // of 1.5. Under the other two rules the same field is a height in twips, where 240 is 12 points.
  constexpr double single_line = 240;
  SetIfGiven(into.m_space_before, spacing.before);
  SetIfGiven(into.m_space_after, spacing.after);
  if (spacing.beforeAutospacing.given) into.m_auto_space_before = spacing.beforeAutospacing.value;
  if (spacing.afterAutospacing.given) into.m_auto_space_after = spacing.afterAutospacing.value;
  // A missing, zero or negative line leaves the rule, the value and the multiplier as they were.
  // The three change together, so a rule isn't paired with the value of another layer.
  if (!spacing.line.given || spacing.line.value <= 0) return;
  const bool is_height = spacing.lineRule == Token::e_exact || spacing.lineRule == Token::e_atLeast;
  // A line without a rule, or with an unknown one, counts as auto and so replaces an inherited
  // exact height.
  into.m_line_rule = is_height ? spacing.lineRule : Token::e_auto;
  into.m_line = spacing.line.value;
  into.m_line_multiplier = spacing.line.value / single_line;
}

void ApplyIndents(const CT::Ind& ind, FlowParagraphProperties& into) {
  // `left` and `right` are applied after `start` and `end`, and win where both are given.
  SetIfGiven(into.m_start_indent, ind.start);
  SetIfGiven(into.m_start_indent, ind.left);
  SetIfGiven(into.m_end_indent, ind.end);
  SetIfGiven(into.m_end_indent, ind.right);
  // A hanging indent is a negative first line indent: 360 becomes -360. The lower bound comes
  // before the sign change, because the smallest int32 has no positive counterpart.
  if (ind.hanging.given) into.m_text_indent = -std::max(ind.hanging.value, -Layout::s_max_length);
  SetIfGiven(into.m_text_indent, ind.firstLine);
}

// Sides are merged one by one. A side for which DetermineBorder gives nothing keeps the border of
// an earlier layer.
void ApplyBorders(const CT::PBdr& borders, FlowBorders& into) {
  const auto apply = [&into](std::uint32_t side, const CT::Border* border) {
    if (const auto given = DetermineBorder(border)) MergeBorder(into[side], *given);
  };
  apply(Layout::eLeftDir, borders.Child_left());
  apply(Layout::eUpDir, borders.Child_top());
  apply(Layout::eRightDir, borders.Child_right());
  apply(Layout::eDownDir, borders.Child_bottom());
  apply(s_between, borders.Child_between());
}

// The list and the level are set independently, so a layer that names just a level keeps the list
// from before. The clamp turns 12 into 8 and -1 into 0, and CountItem needs it, since it uses the
// level as an array index.
void ApplyNumbering(const CT::NumPr& numbering, FlowParagraphProperties& into) {
  const CT::DecimalNumber* const num_id = numbering.Child_numId();
  const CT::DecimalNumber* const level = numbering.Child_ilvl();
  if (num_id) SetIfGiven(into.m_num_id, num_id->val);
  if (level && level->val.given) into.m_ilvl = std::clamp(level->val.value, 0, s_deepest_list_level);
}

// Starts from an empty record, so that the caller can merge just what this element states into the
// frame of earlier layers.
FlowFrameProperties ReadFrame(const CT::FramePr& frame) {
  FlowFrameProperties properties;
  SetIfGiven(properties.h, frame.h);
  SetIfGiven(properties.w, frame.w);
  SetIfGiven(properties.x, frame.x);
  SetIfGiven(properties.y, frame.y);
  SetIfGiven(properties.hSpace, frame.hSpace);
  SetIfGiven(properties.vSpace, frame.vSpace);
  SetIfGiven(properties.wrap, frame.wrap);
  SetIfGiven(properties.hRule, frame.hRule);
  SetIfGiven(properties.xAlign, frame.xAlign);
  SetIfGiven(properties.yAlign, frame.yAlign);
  SetIfGiven(properties.hAnchor, frame.hAnchor);
  SetIfGiven(properties.vAnchor, frame.vAnchor);
  // An initial in the margin says no place, and would stand at the paper's edge. The text makes room for it.
  if (frame.dropCap == Token::e_margin && !frame.x.given) properties.hAnchor = Token::e_text;
  return properties;
}

std::string_view TypefaceOf(const CT::TextFont* font) {
  return font ? font->typeface.view() : std::string_view();
}

// The first font listed for the script wins. An empty script stops here, so that it can't match an
// entry without one.
std::string_view FindTypeface(const CT::FontCollection& fonts, std::string_view script) {
  if (script.empty()) return {};
  for (const ParserBranch* const child : fonts.FirstChildren())
    if (const auto* const font = As<CT::SupplementalFont>(child); font && font->script == script)
      return font->typeface;
  return {};
}

std::string_view GetEastAsianScript(const CT::Language* language) {
  if (!language) return {};
  // In the order of EastAsianLanguage.
  constexpr std::string_view scripts[] = {"", "Jpan", "Hang", "Hans", "Hant", "Hant"};
  // The enum value is the index, so a new language in the enum needs an entry at the same place in
  // this table.
  return scripts[static_cast<std::size_t>(FontSupport::FindEastAsianLanguage(language->eastAsia))];
}

// The name under which a theme lists its fonts for the language: "Arab" for "ar-SA". Empty for languages that
// need no fonts of their own.
std::string_view GetScriptOfLanguage(std::string_view language) {
  constexpr std::pair<std::string_view, std::string_view> scripts[] = {
      {"th", "Thai"}, {"ar", "Arab"}, {"ja", "Jpan"}, {"he", "Hebr"}, {"bn", "Beng"}};
  // Matching the start of the tag makes the region irrelevant.
  for (const auto& [prefix, script] : scripts)
    if (language.starts_with(prefix)) return script;
  return {};
}

}  // namespace

DocumentStyles::DocumentStyles(ConversionContext& context) : m_context(context) {}

// Looks first at the theme's font for the kind of text and then at its list of fonts by script.
// The result is empty when the theme has no font scheme, the token is unset or unknown, or nothing
// matches, and callers then leave the font as it was.
std::string_view DocumentStyles::ResolveThemeFont(Token theme_font, std::string_view language) const {
  const CT::BaseStyles* const elements = m_context.GetTheme().Child_themeElements();
  const CT::FontScheme* const scheme = elements ? elements->Child_fontScheme() : nullptr;
  if (!scheme) return {};
  // The minor fonts are the starting point. The major cases swap the collection and fall through
  // to the shared lookup, where it may be null.
  const CT::FontCollection* fonts = scheme->Child_minorFont();
  std::string_view typeface;
  switch (theme_font) {
    case Token::e_majorAscii:
    case Token::e_majorHAnsi:
      fonts = scheme->Child_majorFont();
      [[fallthrough]];
    case Token::e_minorAscii:
    case Token::e_minorHAnsi:
      if (fonts) typeface = TypefaceOf(fonts->Child_latin());
      break;
    case Token::e_majorEastAsia:
      fonts = scheme->Child_majorFont();
      [[fallthrough]];
    case Token::e_minorEastAsia:
      if (fonts) typeface = TypefaceOf(fonts->Child_ea());
      break;
    case Token::e_majorBidi:
      fonts = scheme->Child_majorFont();
      [[fallthrough]];
    case Token::e_minorBidi:
      if (!fonts) break;
      typeface = TypefaceOf(fonts->Child_cs());
      if (typeface.empty()) typeface = FindTypeface(*fonts, GetScriptOfLanguage(language));
      break;
    default:
      return {};
  }
  // Here `language` is compared with script names as it stands. That works for the East Asian
  // caller, which passes a name such as Jpan from GetEastAsianScript. For a tag such as ar-SA, the
  // translation to Arab has already been tried in the bidi case.
  return typeface.empty() && fonts ? FindTypeface(*fonts, language) : typeface;
}

// Children are applied in document order, so the later of two that set the same field wins.
// Strike, shading and highlight are gathered first and stored after the loop, since two elements
// can decide each result.
void DocumentStyles::ApplyRunProperties(const CT::RPrOriginal& element, FlowRunProperties& into) const {
  std::optional<Layout::ARGB> shading, highlight;
  std::optional<bool> is_struck;
  for (const ParserBranch* const child : element.Children()) {
    const auto flag = [child] { return IsOn(As<CT::OnOff>(child)); };
    switch (child->GetElementId()) {
      case ElementId::e_b:
        into.m_bold = flag();
        break;
      case ElementId::e_i:
        into.m_italic = flag();
        break;
      case ElementId::e_bCs:
        into.m_complex_bold = flag();
        break;
      case ElementId::e_iCs:
        into.m_complex_italic = flag();
        break;
      case ElementId::e_rtl:
      case ElementId::e_cs:
        into.m_is_complex_script = flag();
        break;
      case ElementId::e_strike:
      case ElementId::e_dstrike:
        // Either kind of line is enough. With strike on and dstrike off the text stays struck,
        // where a plain assignment would let the second undo the first. When both are off, false
        // is stored and cancels an inherited line.
        is_struck = is_struck.value_or(false) || flag();
        break;
      case ElementId::e_caps:
        into.m_caps = flag();
        break;
      case ElementId::e_smallCaps:
        into.m_small_caps = flag();
        break;
      case ElementId::e_cntxtAlts:
        into.m_contextual_alternates = flag();
        break;
      case ElementId::e_outline:
        into.m_outline = flag();
        break;
      case ElementId::e_vanish:
        into.m_hidden = flag();
        break;
      case ElementId::e_u:
        // An underline without a kind says nothing, while none switches off an inherited one.
        if (const Token kind = As<CT::Underline>(child)->val; kind != Token::e_unset)
          into.m_underline = kind != Token::e_none;
        break;
      case ElementId::e_sz:
        // Sizes come in half points, so 21 is 10.5 points. Zero and negative sizes are ignored.
        if (const auto& size = As<CT::HpsMeasure>(child)->val; size.given && size.value > 0)
          into.m_size = size.value / 2.0;
        break;
      case ElementId::e_szCs:
        if (const auto& size = As<CT::HpsMeasure>(child)->val; size.given && size.value > 0)
          into.m_complex_size = size.value / 2.0;
        break;
      case ElementId::e_kern:
        // Zero is kept here, unlike for the sizes, because it switches kerning off.
        if (const auto& size = As<CT::HpsMeasure>(child)->val; size.given) into.m_kerning = size.value / 2.0;
        break;
      case ElementId::e_spacing:
        SetIfGiven(into.m_spacing, As<CT::SignedTwipsMeasure>(child)->val);
        break;
      case ElementId::e_position:
        if (const auto& rise = As<CT::SignedHpsMeasure>(child)->val; rise.given)
          into.m_rise = rise.value / 2.0;
        break;
      case ElementId::e_em:
        if (const Token mark = As<CT::Em>(child)->val; mark != Token::e_none && mark != Token::e_unset)
          m_context.Warn("Emphasis marks are left out");
        break;
      case ElementId::e_w:
        if (As<CT::TextScale>(child)->val.Or(100) != 100)
          m_context.Warn("Letters that are stretched or narrowed keep their own width");
        break;
      case ElementId::e_ligatures:
        SetIfGiven(into.m_ligatures, As<CT::Ligatures>(child)->val);
        break;
      case ElementId::e_vertAlign:
        if (const auto align = VertAlignOf(As<CT::VerticalAlignRun>(child)->val)) into.m_vert_align = align;
        break;
      case ElementId::e_color:
        if (const auto color = DetermineColor(As<CT::Color>(child)->val)) into.m_color = color;
        break;
      case ElementId::e_bdr:
        // Replaces the inherited border as a whole, while the borders of paragraphs are merged
        // side by side.
        into.m_border = DetermineBorder(As<CT::Border>(child));
        break;
      case ElementId::e_shd:
        shading = DetermineShadingColor(As<CT::Shd>(child));
        WarnOfStripes(As<CT::Shd>(child), m_context);
        break;
      case ElementId::e_highlight:
        highlight = DetermineHighlightColor(As<CT::Highlight>(child));
        break;
      case ElementId::e_rFonts: {
        const CT::Fonts& fonts = *As<CT::Fonts>(child);
        std::string_view face = fonts.ascii.empty() ? fonts.hAnsi : fonts.ascii;
        // The language is taken from this element and not from `into`, so an inherited language
        // has no effect on the theme font.
        const CT::Language* const language = element.Child_lang();
        if (face.empty())
          face = ResolveThemeFont(fonts.asciiTheme, language ? language->val.view() : std::string_view());
        if (!face.empty()) into.m_font_face = face;
        // The theme's fonts are those of its language.
        const CT::Language* const theme_language = m_context.GetSettings().Child_themeFontLang();
        // A lang child that comes later in the loop overrides this language if it is a known one.
        if (fonts.eastAsiaTheme != Token::e_unset) SetIfKnown(into.m_east_asian_language, theme_language);
        std::string_view east_asian_face = fonts.eastAsia;
        if (east_asian_face.empty())
          east_asian_face = ResolveThemeFont(fonts.eastAsiaTheme, GetEastAsianScript(theme_language));
        // Of the East Asian face, the record keeps just whether it has serifs, not the name.
        if (!east_asian_face.empty())
          into.m_east_asian_serifs = FontSupport::HasEastAsianSerifs(east_asian_face);
        break;
      }
      case ElementId::e_lang:
        SetIfKnown(into.m_east_asian_language, As<CT::Language>(child));
        break;
      default:
        break;
    }
  }
  // The marker covers the shading.
  if (highlight && (*highlight != 0 || !shading)) shading = highlight;
  // Shading and highlight share one field. A highlight of 0 gives way to a shading in the same
  // element, but without one it is stored and so covers an inherited colour.
  if (shading) into.m_highlight = shading;
  if (is_struck) into.m_strike = is_struck;
}

// The character style goes in first, so that the element's own properties override it.
// ApplyRunProperties alone skips rStyle, so callers that need the style must come through here.
void DocumentStyles::ApplyRunPropertiesWithStyle(const CT::RPrOriginal& element, FlowRunProperties& into) {
  if (const CT::String* const style = element.Child_rStyle())
    MergeRunProperties(into, GetCharacterStyle(style->val));
  ApplyRunProperties(element, into);
}

// Handles just the element's own paragraph properties. A paragraph style or run properties among
// the children are skipped, and numPr merely records the list and level; the indents of that level
// come in through DocumentLists::ApplyLevelTo.
void DocumentStyles::ApplyParagraphProperties(const CT::PPrBase& element,
                                              FlowParagraphProperties& into) const {
  for (const ParserBranch* const child : element.Children()) {
    switch (child->GetElementId()) {
      case ElementId::e_numPr:
        ApplyNumbering(*As<CT::NumPr>(child), into);
        break;
      case ElementId::e_tabs:
        ApplyTabs(*As<CT::Tabs>(child), into);
        break;
      case ElementId::e_shd:
        into.m_shading = DetermineShadingColor(As<CT::Shd>(child));
        WarnOfStripes(As<CT::Shd>(child), m_context);
        break;
      case ElementId::e_spacing:
        ApplySpacing(*As<CT::Spacing>(child), into);
        break;
      case ElementId::e_bidi:
        into.m_bidi = IsOn(As<CT::OnOff>(child));
        break;
      case ElementId::e_pageBreakBefore:
        into.m_page_break_before = IsOn(As<CT::OnOff>(child));
        break;
      case ElementId::e_snapToGrid:
        into.m_snap_to_grid = IsOn(As<CT::OnOff>(child));
        break;
      case ElementId::e_contextualSpacing:
        into.m_contextual_spacing = IsOn(As<CT::OnOff>(child));
        break;
      case ElementId::e_pBdr:
        ApplyBorders(*As<CT::PBdr>(child), into.m_borders);
        break;
      case ElementId::e_ind:
        ApplyIndents(*As<CT::Ind>(child), into);
        break;
      case ElementId::e_jc:
        into.m_justification = DetermineJustificationType(As<CT::Jc>(child)->val);
        break;
      case ElementId::e_framePr:
        MergeFrameProperties(into.m_frame_props, ReadFrame(*As<CT::FramePr>(child)));
        break;
      default:
        break;
    }
  }
}

// Merges the chain on the first request and returns the stored record afterwards. The chain has to
// run from the base style to the derived one, since later layers overwrite earlier ones. An empty
// id is cached under the null style.
const FlowRunProperties& DocumentStyles::GetCharacterStyle(std::string_view id) {
  const OOXMLElementGetter& getter = m_context.GetElementGetter();
  const CT::Style* const style = id.empty() ? nullptr : getter.GetStyleInstance(id, Token::e_character);
  const auto [place, is_new] = m_character_styles.try_emplace(style);
  if (is_new) {
    for (const CT::Style* const layer : getter.GetStyleChain(style))
      if (const CT::RPr* const properties = layer->Child_rPr())
        ApplyRunProperties(*properties, place->second);
  }
  return place->second;
}

// The same style can differ with and without its list level, so each variant has a cache of its
// own.
const FlowParagraphProperties& DocumentStyles::GetParagraphStyle(const CT::Style* style,
                                                                 bool with_list_level) {
  auto& styles = m_paragraph_styles[with_list_level ? 1 : 0];
  const auto found = styles.find(style);
  if (found != styles.end()) return found->second;
  return styles.emplace(style, ReadParagraphStyle(style, with_list_level)).first->second;
}

// Works in two passes: the first finds the list, the level and the last style that touches either,
// and the second merges the layers. If a base style names list 5 and a derived one just level 1,
// level 1 of list 5 is applied at the derived style.
FlowParagraphProperties DocumentStyles::ReadParagraphStyle(const CT::Style* style,
                                                           bool with_list_level) const {
  const std::vector<const CT::Style*> chain = m_context.GetElementGetter().GetStyleChain(style);
  // The list and the level may come from different styles. The last of them decides when they count.
  FlowParagraphProperties numbering;
  const CT::Style* last_numbered = nullptr;
  for (const CT::Style* const layer : chain) {
    const CT::PPrGeneral* const properties = layer->Child_pPr();
    if (const CT::NumPr* const num_pr = properties ? properties->Child_numPr() : nullptr) {
      ApplyNumbering(*num_pr, numbering);
      last_numbered = layer;
    }
  }

  // The level's properties go in right before those of the last numbered style. They override
  // indents from styles below it, and that style and the ones after it override them in turn.
  // Without numbering, last_numbered is null and matches no layer.
  FlowParagraphProperties all;
  for (const CT::Style* const layer : chain) {
    // An indent that stands beside the numbering is meant to override the level's.
    if (with_list_level && layer == last_numbered)
      m_context.GetState<DocumentLists>().ApplyLevelTo(numbering.m_num_id, numbering.m_ilvl, all);
    if (const CT::PPrGeneral* const properties = layer->Child_pPr())
      ApplyParagraphProperties(*properties, all);
    if (const CT::RPr* const properties = layer->Child_rPr())
      ApplyRunProperties(*properties, all.m_run_props);
  }
  return all;
}

// Either half may be missing. m_defaults is then written to the document's default paragraph
// style, so both halves have to be merged before that call.
void DocumentStyles::SetDefaults(const CT::DocDefaults& defaults) {
  const CT::PPrDefault* const paragraph = defaults.Child_pPrDefault();
  const CT::RPrDefault* const run = defaults.Child_rPrDefault();
  if (paragraph && paragraph->Child_pPr()) ApplyParagraphProperties(*paragraph->Child_pPr(), m_defaults);
  if (run && run->Child_rPr()) ApplyRunProperties(*run->Child_rPr(), m_defaults.m_run_props);
  ApplyParagraphPropertiesToStyle(m_defaults, m_context.GetFlowDocument().DefaultParagraphStyle());
}

// The order matters in two places: kerning reads the point size back from the style, and the
// outline reads its colour, so size and colour must be set before them. Spacing is still in twips
// here, while the rise is already in points.
void ApplyRecordToTextStyle(const FlowRunProperties& properties, Layout::SimpleTextStyle& style) {
  if (properties.m_size) style.SetPointSize(*properties.m_size);
  if (properties.m_spacing) style.SetSpacingAdjust(Layout::TwipsToLayoutUnits(*properties.m_spacing));
  if (properties.m_rise) style.SetRise(Layout::ToLayoutUnits(*properties.m_rise));
  if (properties.m_east_asian_language) style.SetEastAsianLanguage(*properties.m_east_asian_language);
  if (properties.m_east_asian_serifs) style.SetEastAsianSerifs(*properties.m_east_asian_serifs);
  if (properties.m_italic) style.SetItalic(*properties.m_italic);
  if (properties.m_bold) style.SetBold(*properties.m_bold);
  if (properties.m_underline) style.SetUnderline(*properties.m_underline);
  if (properties.m_strike) style.SetStrikeThrough(*properties.m_strike);
  if (properties.m_caps) style.SetAllCaps(*properties.m_caps);
  if (properties.m_small_caps) style.SetSmallCaps(*properties.m_small_caps);
  if (properties.m_contextual_alternates) style.SetContextualAlternates(*properties.m_contextual_alternates);
  if (properties.m_ligatures) DetermineLigatures(*properties.m_ligatures, style);
  // m_kerning is the smallest size that gets kerned. A value of 12 kerns text of 12 points but not
  // of 11, and 0 switches kerning off. The size is the style's current one, whether set above or
  // inherited.
  if (properties.m_kerning)
    style.SetKerning(*properties.m_kerning > 0 && style.GetPointSize() >= *properties.m_kerning);
  if (properties.m_vert_align)
    style.SetSuperScript(*properties.m_vert_align > 0).SetSubScript(*properties.m_vert_align < 0);
  if (properties.m_font_face) style.SetFontFace(*properties.m_font_face);
  if (properties.m_color) style.SetColor(ToARGB(*properties.m_color));
  if (properties.m_highlight) style.SetTextBackgroundColor(*properties.m_highlight);
  if (properties.m_border) style.SetTextBorder(ToSimpleBorder(*properties.m_border));
  // An outline takes the colour of the text. Switching it off sets width and colour back to 0, so
  // that an inherited outline disappears.
  if (properties.m_outline)
    style.SetStrokeWidth(*properties.m_outline ? 40 : 0)
        .SetStrokeColor(*properties.m_outline ? style.GetColor() : 0);
}

// Writes layout properties alone. Numbering, frames, text direction, contextual and automatic
// spacing stay in the record and have no effect on the style here.
void ApplyParagraphPropertiesToStyle(const FlowParagraphProperties& properties,
                                     Layout::SimpleParagraphStyle& style) {
  using Layout::TwipsToPoints;
  if (!properties.m_tabs.empty()) {
    // Begins with the stops that the style already has and changes them place by place. Positions
    // are converted first, because the style keeps them in layout units and the record in twips.
    std::vector<Layout::Tab> stops(style.GetTabStops().begin(), style.GetTabStops().end());
    for (const auto& [position, stop] : properties.m_tabs) {
      const std::int32_t place = Layout::TwipsToLayoutUnits(position);
      std::erase_if(stops, [place](const Layout::Tab& tab) { return tab.position == place; });
      // A cleared place ends with the removal above. The cast needs the remaining kinds to have
      // the same values as Layout::TabAlignment, so the two enums must change together.
      if (stop.kind != FlowTabStop::e_clear)
        stops.push_back({place, static_cast<Layout::TabAlignment>(stop.kind), stop.leader});
    }
    style.SetTabStops(stops);
  }
  if (properties.m_space_before) style.SetSpaceBefore(TwipsToPoints(*properties.m_space_before));
  if (properties.m_space_after) style.SetSpaceAfter(TwipsToPoints(*properties.m_space_after));
  if (properties.m_line_rule == Token::e_exact) {
    style.SetLineHeightExact(TwipsToPoints(properties.m_line.value_or(0)));
  } else if (properties.m_line_rule == Token::e_atLeast) {
    style.SetLineHeightAtLeast(TwipsToPoints(properties.m_line.value_or(0)));
  } else if (properties.m_line_rule) {
    // Reached for a rule other than exact or atLeast, which ApplySpacing stores as auto. Without a
    // rule none of the branches runs, and the style keeps its line height.
    style.SetLineHeightMode(Layout::eLineHeightMultiplier)
        .SetLineHeightMultiplier(properties.m_line_multiplier.value_or(1));
  }
  for (const Layout::Direction side : Layout::s_all_sides) {
    const auto border = properties.m_borders.find(side);
    if (border != properties.m_borders.end())
      style.MutableBorders().SetBorder(side, ToSimpleBorder(border->second));
  }
  // Twips are twentieths of a point, so an indent of 720 becomes 36 points. A negative text indent
  // lets the first line hang.
  if (properties.m_start_indent) style.SetStartIndent(TwipsToPoints(*properties.m_start_indent));
  if (properties.m_end_indent) style.SetEndIndent(TwipsToPoints(*properties.m_end_indent));
  if (properties.m_text_indent) style.SetTextIndent(TwipsToPoints(*properties.m_text_indent));
  if (properties.m_justification) style.SetJustificationMode(*properties.m_justification);
  if (properties.m_shading) style.SetBackgroundColor(*properties.m_shading);
  ApplyRecordToTextStyle(properties.m_run_props, style.TextStyle());
}

}  // namespace flx::OOXML
