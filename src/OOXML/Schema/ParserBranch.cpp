#include "OOXML/Schema/ParserBranch.h"

#include "OOXML/Schema/Schema.h"

namespace flx::OOXML {

const ParserBranch* ParserBranch::NextChild(std::uint32_t& cursor, TypeId type, ElementId element) const {
  // The cursor stays at the end, where one more step would begin anew.
  if (cursor != UINT32_MAX && cursor >= m_child_count) return nullptr;
  while (++cursor < m_child_count) {
    const ParserBranch* child = mp_children[cursor];
    if ((type == TypeId::Any || child->m_type == type) &&
        (element == ElementId::e_any || child->m_element == element))
      return child;
  }
  return nullptr;
}

const ParserBranch* ParserBranch::NextChildOfType(std::uint32_t& cursor, TypeId type,
                                                  ElementId& element) const {
  const ParserBranch* child = NextChild(cursor, type, ElementId::e_any);
  element = child ? child->m_element : ElementId::e_none;
  return child;
}

bool IsOn(const CT::OnOff* flag) { return flag && flag->val.Or(true); }

bool IsOn(Token token, bool otherwise) {
  switch (token) {
    case Token::e_t:
    case Token::e_true:
    case Token::e_True:
    case Token::e_on:
      return true;
    case Token::e_f:
    case Token::e_false:
    case Token::e_False:
    case Token::e_off:
      return false;
    default:
      return otherwise;
  }
}

}  // namespace flx::OOXML
