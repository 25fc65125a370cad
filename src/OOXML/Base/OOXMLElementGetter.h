#pragma once
#include <cstdint>
#include <map>
#include <string_view>
#include <unordered_map>
#include <utility>
#include <vector>

#include "OOXML/Schema/SchemaIds.h"

namespace flx::OOXML {

// Finds styles and numberings by their ids. What isn't there is null.
class OOXMLElementGetter {
public:
  OOXMLElementGetter() = default;
  // Either may be null.
  OOXMLElementGetter(const CT::Styles* styles, const CT::Numbering* numbering);

  // Of the type, such as Token::e_paragraph, or of any for Token::e_unset. An empty id is that of the default
  // paragraph style.
  const CT::Style* GetStyleInstance(std::string_view id, Token type = Token::e_unset) const;
  const CT::Style* GetDefaultParagraphStyle() const { return mp_default_paragraph_style; }
  // The style itself and those that it is based on, the outermost base first. A loop ends at the first style
  // that comes again.
  std::vector<const CT::Style*> GetStyleChain(const CT::Style* style) const;
  // Empty when not even a default style has an id.
  std::string_view GetParagraphStyleId(const CT::P* paragraph) const;

  // The paragraph's own ones, or those of its style.
  const CT::PBdr* GetParagraphBorders(const CT::PPrBase& properties) const;
  const CT::PBdr* GetStyleParagraphBorders(std::string_view style_id) const;

  const CT::Num* GetNumInstanceForNumId(std::int32_t num_id) const;
  const CT::AbstractNum* GetAbstractNumInstanceForAID(std::int32_t abstract_num_id) const;
  // 0 when there is none.
  std::int32_t GetAbstractNumId(std::int32_t num_id) const;

private:
  // Each under its type, and the first of an id also under Token::e_unset.
  std::map<std::pair<std::string_view, Token>, const CT::Style*> m_styles;
  std::unordered_map<std::int32_t, const CT::Num*> m_nums;
  std::unordered_map<std::int32_t, const CT::AbstractNum*> m_abstract_nums;
  const CT::Style* mp_default_paragraph_style = nullptr;
};

}  // namespace flx::OOXML
