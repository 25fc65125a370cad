/*
 * Resolves list numberings to levels and counts list items into the text of their markers. A num
 * id leads to a ListDefinition, which searches the numbering and its abstract numbering, or those
 * of a linked style, and ReadLevel turns the level found into properties with the help of
 * DocumentStyles. Definitions and levels are cached and handed out by reference, while the
 * counters change from item to item. CountItem therefore has to run once per item, in the order of
 * the text.
 */
#include "OOXML/Base/DocumentLists.h"

#include <algorithm>
#include <array>
#include <limits>

#include "Common/Text/NumberText.h"
#include "OOXML/Base/ChildIterator.h"
#include "OOXML/Base/ConversionContext.h"
#include "OOXML/Base/DocumentStyles.h"
#include "OOXML/Base/OOXMLDeterminant.h"
#include "OOXML/Schema/Schema.h"

namespace flx::OOXML {
namespace {

// The numbering of a numbering style.
std::optional<std::int32_t> FindNumIdOfStyle(const OOXMLElementGetter& getter, std::string_view id) {
  const CT::Style* const style = id.empty() ? nullptr : getter.GetStyleInstance(id);
  const CT::PPrGeneral* const properties = style ? style->Child_pPr() : nullptr;
  const CT::NumPr* const numbering = properties ? properties->Child_numPr() : nullptr;
  const CT::DecimalNumber* const num_id = numbering ? numbering->Child_numId() : nullptr;
  return num_id && num_id->val.given ? std::optional(num_id->val.value) : std::nullopt;
}

// Negative values leave before the switch, so the Roman, letter and word formats get nothing below
// 0. Formats without a case, e_bullet among them, come out as plain digits.
std::string FormatLevelNumber(Token format, std::int32_t value) {
  const auto n = static_cast<std::uint32_t>(value);
  if (value < 0) return Common::ToDecimal(n);
  switch (format) {
    case Token::e_none:
      return {};
    case Token::e_upperRoman:
      return Common::ToRomanUpper(n);
    case Token::e_lowerRoman:
      return Common::ToRomanLower(n);
    case Token::e_upperLetter:
      return Common::ToUpperLetters(n);
    case Token::e_lowerLetter:
      return Common::ToLowerLetters(n);
    case Token::e_decimalZero:
      return (n < 10 ? "0" : "") + Common::ToDecimal(n);
    case Token::e_ordinal:
      return Common::ToOrdinal(n);
    case Token::e_cardinalText:
      return Common::ToCardinalText(n);
    case Token::e_ordinalText:
      return Common::ToOrdinalText(n);
    case Token::e_chineseCounting:
    case Token::e_taiwaneseCounting:
      return Common::ToIdeographicCounting(n);
    case Token::e_chineseCountingThousand:
    case Token::e_taiwaneseCountingThousand:
    case Token::e_japaneseCounting:
      return Common::ToIdeographicCountingThousand(n);
    default:
      return Common::ToDecimal(n);
  }
}

}  // namespace

// The id 0 stands for no list and isn't looked up. Without a numbering or its abstractNumId child,
// abstract_num_id stays 0 and mp_abstract_num null.
NumberingRef::NumberingRef(const OOXMLElementGetter& getter, std::int32_t num_id)
    : num_id(num_id), mp_num(num_id == 0 ? nullptr : getter.GetNumInstanceForNumId(num_id)) {
  if (!mp_num || !mp_num->Child_abstractNumId()) return;
  abstract_num_id = getter.GetAbstractNumId(num_id);
  mp_abstract_num = getter.GetAbstractNumInstanceForAID(abstract_num_id);
}

// A link is followed once. A link in the linked definition isn't read, so styles that refer to
// each other can't cause a loop.
ListDefinition::ListDefinition(const OOXMLElementGetter& getter, std::int32_t num_id)
    : m_definition(getter, num_id) {
  const CT::AbstractNum* const abstract_num = m_definition.mp_abstract_num;
  const CT::String* const link = abstract_num ? abstract_num->Child_numStyleLink() : nullptr;
  if (!link) return;
  if (const auto linked_num_id = FindNumIdOfStyle(getter, link->val))
    m_linked_definition.emplace(getter, *linked_num_id);
}

bool ListDefinition::HasOneLevel() const {
  const CT::AbstractNum* const abstract_num = m_definition.mp_abstract_num;
  const CT::MultiLevelType* const type = abstract_num ? abstract_num->Child_multiLevelType() : nullptr;
  return type && type->val == Token::e_singleLevel;
}

const CT::NumLvl* ListDefinition::FindOverride(const NumberingRef& numbering, std::int32_t level) const {
  if (!numbering.mp_num) return nullptr;
  for (const ParserBranch* const child : numbering.mp_num->FirstChildren())
    if (const auto* const found = As<CT::NumLvl>(child); found && found->ilvl.Or(0) == level) return found;
  return nullptr;
}

// A linked definition replaces the own one here, overrides included. The search goes from the
// wanted level towards 0: with levels 0 and 1 defined, level 3 gives level 1. An override that
// holds just a new start has no lvl and is passed over.
const CT::Lvl* ListDefinition::FindLevel(std::int32_t level) const {
  const NumberingRef& numbering = m_linked_definition ? *m_linked_definition : m_definition;
  for (; level >= 0; --level) {
    const CT::NumLvl* const own = FindOverride(numbering, level);
    if (own && own->Child_lvl()) return own->Child_lvl();
    if (!numbering.mp_abstract_num) continue;
    for (const ParserBranch* const child : numbering.mp_abstract_num->FirstChildren())
      if (const auto* const found = As<CT::Lvl>(child); found && found->ilvl.Or(0) == level) return found;
  }
  return nullptr;
}

// Reads the numbering's own overrides even when its levels come from a link, and doesn't fall back
// to a level above.
std::optional<std::int32_t> ListDefinition::FindStartOverride(std::int32_t level) const {
  const CT::NumLvl* const own = FindOverride(m_definition, level);
  const CT::DecimalNumber* const start = own ? own->Child_startOverride() : nullptr;
  return start && start->val.given ? std::optional(start->val.value) : std::nullopt;
}

const ListDefinition& DocumentLists::GetDefinition(std::int32_t num_id) {
  const auto found = m_definitions.find(num_id);
  if (found != m_definitions.end()) return found->second;
  return m_definitions.emplace(num_id, ListDefinition(m_context.GetElementGetter(), num_id)).first->second;
}

// CountItem holds one level while it asks for others, and FindLevel gives out a pointer. Both rely
// on std::map leaving its elements in place when it grows.
const FlowListLevelProperties& DocumentLists::GetLevel(std::int32_t num_id, std::int32_t level) {
  const auto found = m_levels.find({num_id, level});
  if (found != m_levels.end()) return found->second;
  return m_levels.emplace(std::pair(num_id, level), ReadLevel(GetDefinition(num_id), level)).first->second;
}

FlowListLevelProperties DocumentLists::ReadLevel(const ListDefinition& definition, std::int32_t level) const {
  FlowListLevelProperties properties;
  const CT::Lvl* const element = definition.FindLevel(level);
  if (!element) {
    properties.m_number_format = Token::e_none;
    properties.m_suffix.clear();
    return properties;
  }
  const CT::DecimalNumber* const start = element->Child_start();
  // No start element means 0, and one without a value means 1. The numbering's own start on the
  // next line beats both.
  properties.m_start = start ? start->val.Or(1) : 0;
  properties.m_start = definition.FindStartOverride(level).value_or(properties.m_start);
  if (const CT::NumFmt* const format = element->Child_numFmt(); format && format->val != Token::e_unset)
    properties.m_number_format = format->val;
  properties.m_is_legal = IsOn(element->Child_isLgl());
  if (const CT::LevelText* const text = element->Child_lvlText()) properties.m_level_text = text->val;
  if (const CT::LevelSuffix* const suffix = element->Child_suff()) {
    if (suffix->val == Token::e_space) properties.m_suffix = " ";
    if (suffix->val == Token::e_nothing) properties.m_suffix.clear();
  }
  if (const CT::Jc* const jc = element->Child_lvlJc())
    properties.m_justification = OOXMLDeterminant::DetermineJustificationType(jc->val);
  if (const CT::DecimalNumber* const restart = element->Child_lvlRestart(); restart && restart->val.given)
    properties.m_restart_level = restart->val.value;
  const DocumentStyles& styles = m_context.GetState<DocumentStyles>();
  if (const CT::PPrGeneral* const paragraph = element->Child_pPr())
    styles.ApplyParagraphProperties(*paragraph, properties.m_para_props);
  if (const CT::RPr* const run = element->Child_rPr())
    styles.ApplyRunProperties(*run, properties.m_run_props);
  // The text beside a picture is any letter of a symbol font.
  if (element->Child_lvlPicBulletId() && properties.m_number_format == Token::e_bullet) {
    // This has to follow ApplyRunProperties, which would set the font again.
    m_context.Warn("Pictures that mark list items are shown as dots");
    properties.m_level_text = "•";
    properties.m_run_props.m_font_face.reset();
  }
  return properties;
}

// A num id of 0 counts as no list, which lets a paragraph leave the list of its style.
const FlowListLevelProperties* DocumentLists::FindLevel(std::optional<std::int32_t> num_id,
                                                        std::optional<std::int32_t> level) {
  if (num_id.value_or(0) == 0) return nullptr;
  const ListDefinition& definition = GetDefinition(*num_id);
  if (!definition.IsList()) return nullptr;
  return &GetLevel(*num_id, definition.HasOneLevel() ? 0 : level.value_or(0));
}

void DocumentLists::ApplyLevelTo(std::optional<std::int32_t> num_id, std::optional<std::int32_t> level,
                                 FlowParagraphProperties& into) {
  const FlowListLevelProperties* const properties = FindLevel(num_id, level);
  if (properties) MergeParagraphProperties(into, properties->m_para_props);
}

// The level must lie between 0 and 8, because value_of doesn't check its index. ApplyNumbering
// clamps what it reads to that range.
std::string DocumentLists::CountItem(std::int32_t num_id, std::optional<std::int32_t> given_level) {
  const ListDefinition& definition = GetDefinition(num_id);
  const std::int32_t level = definition.HasOneLevel() ? 0 : given_level.value_or(0);
  auto& values = m_counters.m_levels[definition.GetAbstractNumId()];
  const auto value_of = [&values](std::int32_t i) -> auto& { return values[static_cast<std::size_t>(i)]; };

  // The first item of a numbering clears the levels for which it has its own start. If another
  // list on the same definition stands at 3 and this one overrides the start with 1, its items get
  // 1 and 2 instead of 4 and 5.
  if (m_counters.m_started.insert(num_id).second) {
    for (std::int32_t i = 0; i <= s_deepest_list_level; ++i)
      if (definition.FindStartOverride(i)) value_of(i).reset();
  }
  // Levels above that have no value yet take their start without counting an item. A list that
  // opens on level 1 with starts of 1 shows 1.1, and a following item on level 0 gets 2.
  for (std::int32_t i = 0; i < level; ++i)
    if (!value_of(i)) value_of(i) = GetLevel(num_id, i).m_start;
  const FlowListLevelProperties& properties = GetLevel(num_id, level);
  std::optional<std::int32_t>& own = value_of(level);
  // The first item takes the start as it is. Later ones add 1 and stop at the largest int32, where
  // adding would overflow.
  own = own ? std::min(*own, std::numeric_limits<std::int32_t>::max() - 1) + 1 : properties.m_start;
  // m_restart_level counts levels from 1 and `level` from 0. Unset, an item on any higher level
  // restarts level i. With 1 on level 2, an item on level 0 restarts it and one on level 1
  // doesn't; with 0 it runs on.
  for (std::int32_t i = level + 1; i <= s_deepest_list_level; ++i)
    if (level < GetLevel(num_id, i).m_restart_level.value_or(i)) value_of(i).reset();

  if (properties.m_number_format == Token::e_bullet) return properties.m_level_text;
  std::string text;
  const std::string& pattern = properties.m_level_text;
  // Letters of high numbers are long, and a damaged level repeats them in each item.
  constexpr std::size_t longest = 1000;
  for (std::size_t i = 0; i < pattern.size() && text.size() < longest; ++i) {
    const bool is_number =
        pattern[i] == '%' && i + 1 < pattern.size() && pattern[i + 1] >= '1' && pattern[i + 1] <= '9';
    if (!is_number) {
      text += pattern[i];
      continue;
    }
    const std::int32_t shown = pattern[++i] - '1';
    // A number that nothing has counted yet.
    if (shown > level) return {};
    // `shown` is at most `level` here, and the steps above have set those values, so
    // value_of(shown) holds a number.
    const Token format = GetLevel(num_id, shown).m_number_format;
    // On a legal level, II.1 becomes 2.1. Numbers with a leading zero and hidden ones keep their
    // format.
    const bool keeps_format = format == Token::e_decimalZero || format == Token::e_none;
    const bool is_changed = properties.m_is_legal && !keeps_format;
    text += FormatLevelNumber(is_changed ? Token::e_decimal : format, *value_of(shown));
  }
  return text;
}

}  // namespace flx::OOXML
