#include "OOXML/Flow/FlowFieldInfo.h"

#include <vector>

#include "OOXML/Schema/Schema.h"

namespace flx::OOXML {
namespace {

constexpr std::string_view s_field_spaces = " \t\n\v\f\r";

std::string_view TakeWord(std::string_view& text) {
  text.remove_prefix(std::min(text.find_first_not_of(s_field_spaces), text.size()));
  const std::string_view word = text.substr(0, text.find_first_of(s_field_spaces));
  text.remove_prefix(word.size());
  return word;
}

std::optional<Layout::NumberFormat> FindNumberFormat(std::string_view instruction) {
  using Layout::NumberFormat;
  constexpr std::pair<std::string_view, NumberFormat> formats[] = {
      {"Roman", NumberFormat::UpperRoman},       {"ROMAN", NumberFormat::UpperRoman},
      {"roman", NumberFormat::LowerRoman},       {"ALPHABETIC", NumberFormat::UpperLetter},
      {"alphabetic", NumberFormat::LowerLetter}, {"Arabic", NumberFormat::Decimal},
  };
  for (const auto& [word, format] : formats)
    if (instruction.find(word) != std::string_view::npos) return format;
  return std::nullopt;
}

}  // namespace

FlowFieldInfo ParseInstruction(std::string_view instruction) {
  FlowFieldInfo info;
  for (const char c : TakeWord(instruction))
    info.m_field_type += c >= 'a' && c <= 'z' ? static_cast<char>(c - 'a' + 'A') : c;
  if (info.m_field_type == "PAGE") {
    info.m_content_type = Layout::DynamicContentType::PageNum;
  } else if (info.m_field_type == "NUMPAGES") {
    info.m_content_type = Layout::DynamicContentType::TotalNumPages;
  } else if (info.m_field_type == "MACROBUTTON") {
    TakeWord(instruction);  // the macro
    instruction.remove_prefix(std::min(instruction.find_first_not_of(s_field_spaces), instruction.size()));
    info.m_display_text = instruction;
  }
  info.m_number_format = FindNumberFormat(instruction);
  return info;
}

std::string GetFormAnswer(const CT::FFData* data) {
  if (!data) return {};
  if (const CT::FFCheckBox* const box = data->Child_checkBox())
    return IsOn(box->Child_checked() ? box->Child_checked() : box->Child_default()) ? "☒" : "☐";
  const CT::FFDDList* const list = data->Child_ddList();
  if (!list) return {};
  std::vector<std::string_view> entries;
  for (const ParserBranch* const child : list->Children())
    if (const auto* const entry = As<CT::String>(child)) entries.push_back(entry->val);
  const CT::DecimalNumber* const chosen = list->Child_result() ? list->Child_result() : list->Child_default();
  const std::int32_t index = chosen ? chosen->val.Or(0) : 0;
  const bool is_known = index >= 0 && static_cast<std::size_t>(index) < entries.size();
  return is_known ? std::string(entries[static_cast<std::size_t>(index)]) : std::string();
}

}  // namespace flx::OOXML
