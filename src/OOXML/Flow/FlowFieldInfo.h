#pragma once
#include <string>
#include <string_view>

#include "Layout/Base/Units.h"

namespace flx::OOXML {

// What the instruction of a field asks for, as far as it shows something other than its stored result.
struct FlowFieldInfo {
  // In capitals, such as "PAGE". Empty when there is none.
  std::string m_field_type;
  // What a field of the type "MACROBUTTON" shows.
  std::string m_display_text;
  Layout::DynamicContentType m_content_type = Layout::DynamicContentType::eDynamicContentTypeInvalid;
  Layout::NumberFormat m_number_format = Layout::NumberFormat::Decimal;

  bool IsPageNumberField() const {
    return m_content_type != Layout::DynamicContentType::eDynamicContentTypeInvalid;
  }
};

FlowFieldInfo ParseInstruction(std::string_view instruction);

}  // namespace flx::OOXML
