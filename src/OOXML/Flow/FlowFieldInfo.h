#pragma once
#include <optional>
#include <string>
#include <string_view>

#include "Layout/Base/Units.h"
#include "OOXML/Schema/SchemaIds.h"

namespace flx::OOXML {

// What the instruction of a field asks for, as far as it shows something other than its stored result.
struct FlowFieldInfo {
  // In capitals, such as "PAGE". Empty when there is none.
  std::string m_field_type;
  // What a button of the type "MACROBUTTON" or "GOTOBUTTON" shows, or a "SYMBOL".
  std::string m_display_text;
  // That of the symbol, if it has one of its own.
  std::string m_display_font;
  // Whether it shows something that is only known where the document stores it.
  bool m_needs_result = false;
  Layout::DynamicContentType m_content_type = Layout::DynamicContentType::eDynamicContentTypeInvalid;
  // None when that is left to the section.
  std::optional<Layout::NumberFormat> m_number_format;

  bool IsPageNumberField() const {
    return m_content_type != Layout::DynamicContentType::eDynamicContentTypeInvalid;
  }
  // Whether the stored result doesn't matter.
  bool ReplacesResult() const { return IsPageNumberField() || !m_display_text.empty(); }
};

FlowFieldInfo ParseInstruction(std::string_view instruction);

// What a form field shows that keeps its answer apart from its result: a tick box or a chosen entry. Empty
// for all others, and for null.
std::string GetFormAnswer(const CT::FFData* data);

}  // namespace flx::OOXML
