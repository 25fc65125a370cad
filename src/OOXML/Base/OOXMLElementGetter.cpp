/*
 * Indexes the styles and numberings of a document by id and answers lookups from these maps. The
 * constructor fills them in one pass, and the other methods just read them. Style inheritance goes
 * through GetStyleChain, which the border lookup also uses. The maps hold pointers to the parsed
 * elements, which must outlive this object.
 */
#include "OOXML/Base/OOXMLElementGetter.h"

#include <algorithm>

#include "OOXML/Schema/Schema.h"

namespace flx::OOXML {

OOXMLElementGetter::OOXMLElementGetter(const CT::Styles* styles, const CT::Numbering* numbering) {
  if (styles) {
    for (const ParserBranch* const child : styles->Children()) {
      const auto* const style = As<CT::Style>(child);
      if (!style) continue;
      // try_emplace keeps the first of several styles with the same key. The entry under e_unset
      // finds an id whatever its type; if two types share the id, it gives the one that comes
      // first.
      m_styles.try_emplace({style->styleId, style->type}, style);
      m_styles.try_emplace({style->styleId, Token::e_unset}, style);
      const CT::String* const name = style->Child_name();
      const bool is_default = style->default_.value || (name && name->val == "Normal");
      if (style->type == Token::e_paragraph && is_default) mp_default_paragraph_style = style;
    }
  }
  if (numbering) {
    for (const ParserBranch* const child : numbering->Children()) {
      if (const auto* const num = As<CT::Num>(child)) {
        // The link to the abstract numbering is followed by id at lookup, so the order of the two
        // kinds doesn't matter.
        m_nums.try_emplace(num->numId.value, num);
      } else if (const auto* const abstract_num = As<CT::AbstractNum>(child)) {
        m_abstract_nums.try_emplace(abstract_num->abstractNumId.value, abstract_num);
      }
    }
  }
}

const CT::Style* OOXMLElementGetter::GetStyleInstance(std::string_view id, Token type) const {
  // This holds for any type asked for, so a caller that wants no paragraph style must test for an
  // empty id first, as GetStyleChain does.
  if (id.empty()) return mp_default_paragraph_style;
  const auto found = m_styles.find({id, type});
  return found == m_styles.end() ? nullptr : found->second;
}

std::vector<const CT::Style*> OOXMLElementGetter::GetStyleChain(const CT::Style* style) const {
  constexpr std::size_t longest = 64;
  std::vector<const CT::Style*> chain;
  // A style that comes up again ends the chain: if A is based on B and B on A, starting from A
  // gives B, A. The limit also bounds very long chains.
  while (style && chain.size() < longest && std::find(chain.begin(), chain.end(), style) == chain.end()) {
    chain.push_back(style);
    const CT::String* const base = style->Child_basedOn();
    style = base && !base->val.empty() ? GetStyleInstance(base->val, style->type) : nullptr;
  }
  // The base comes first, so merging in this order lets derived styles override it.
  std::reverse(chain.begin(), chain.end());
  return chain;
}

std::string_view OOXMLElementGetter::GetParagraphStyleId(const CT::P* paragraph) const {
  const CT::PPr* const properties = paragraph ? paragraph->Child_pPr() : nullptr;
  const CT::String* const style = properties ? properties->Child_pStyle() : nullptr;
  if (style && !style->val.empty()) return style->val;
  return paragraph && mp_default_paragraph_style ? mp_default_paragraph_style->styleId.view()
                                                 : std::string_view();
}

const CT::PBdr* OOXMLElementGetter::GetParagraphBorders(const CT::PPrBase& properties) const {
  // The nearest element counts whole. Sides that it lacks aren't filled in from the style.
  if (const CT::PBdr* const borders = properties.Child_pBdr()) return borders;
  const CT::String* const style = properties.Child_pStyle();
  return style ? GetStyleParagraphBorders(style->val) : nullptr;
}

const CT::PBdr* OOXMLElementGetter::GetStyleParagraphBorders(std::string_view style_id) const {
  const std::vector<const CT::Style*> chain = GetStyleChain(GetStyleInstance(style_id, Token::e_paragraph));
  // Backwards, from the style itself to its bases, so the most derived borders win.
  for (auto style = chain.rbegin(); style != chain.rend(); ++style) {
    const CT::PPrGeneral* const properties = (*style)->Child_pPr();
    if (const CT::PBdr* const borders = properties ? properties->Child_pBdr() : nullptr) return borders;
  }
  return nullptr;
}

const CT::Num* OOXMLElementGetter::GetNumInstanceForNumId(std::int32_t num_id) const {
  const auto found = m_nums.find(num_id);
  return found == m_nums.end() ? nullptr : found->second;
}

const CT::AbstractNum* OOXMLElementGetter::GetAbstractNumInstanceForAID(std::int32_t abstract_num_id) const {
  const auto found = m_abstract_nums.find(abstract_num_id);
  return found == m_abstract_nums.end() ? nullptr : found->second;
}

// An unknown number and a missing child both give 0, which can also be a real id.
// GetNumInstanceForNumId tells whether the number exists.
std::int32_t OOXMLElementGetter::GetAbstractNumId(std::int32_t num_id) const {
  const CT::Num* const num = GetNumInstanceForNumId(num_id);
  const CT::DecimalNumber* const abstract_num_id = num ? num->Child_abstractNumId() : nullptr;
  return abstract_num_id ? abstract_num_id->val.value : 0;
}

}  // namespace flx::OOXML
