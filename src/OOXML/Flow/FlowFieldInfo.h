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
  // What a field of the type "MACROBUTTON" shows.
  std::string m_display_text;
  Layout::DynamicContentType m_content_type = Layout::DynamicContentType::eDynamicContentTypeInvalid;
  // None when that is left to the section.
  std::optional<Layout::NumberFormat> m_number_format;

  bool IsPageNumberField() const {
    return m_content_type != Layout::DynamicContentType::eDynamicContentTypeInvalid;
  }
};

FlowFieldInfo ParseInstruction(std::string_view instruction);

// What a form field shows that keeps its answer apart from its result: a tick box or a chosen entry. Empty
// for all others, and for null.
std::string GetFormAnswer(const CT::FFData* data);

}  // namespace flx::OOXML
