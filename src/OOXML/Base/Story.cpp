/*
 * Picks the blocks of a container that a story builds one after another, looking through block
 * content controls, and hands a nested story what it takes over from the one around it.
 */
#include "OOXML/Base/Story.h"

#include "OOXML/Base/ChildIterator.h"

namespace flx::OOXML {
namespace {

Visit DecideOnItem(const ParserBranch& element) {
  switch (element.GetTypeId()) {
    case TypeId::P:
    case TypeId::Tbl:
    case TypeId::AltChunk:
    case TypeId::OMathPara:
    case TypeId::AlternateContent:
      return Visit::e_take;
    case TypeId::SdtBlock:
    case TypeId::SdtContentBlock:
      return Visit::e_enter;
    default:
      return Visit::e_skip;
  }
}

}  // namespace

Story::Story(Kind kind, const ParserRoot& part, const ParserBranch& container)
    : m_kind(kind), m_part(part), m_items(FindItems(container, DecideOnItem)) {}

Story::Story(Kind kind, Story& outer, const ParserBranch& container) : Story(kind, outer.m_part, container) {
  m_content_width = outer.m_content_width;
  // A text box takes only the part and the width; all else starts afresh.
  if (kind != e_cell) return;
  m_table_depth = outer.m_table_depth + 1;
  mp_outer_fields = &outer.Fields();
  m_background = outer.m_background;
  m_line_pitch = outer.m_line_pitch;
}

}  // namespace flx::OOXML
