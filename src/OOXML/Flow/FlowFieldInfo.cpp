/*
 * Reads a field's instruction from front to back: the type comes first and decides how the rest is
 * taken, as a button's label, a symbol or nothing more. Words are cut off the front of a view, so
 * the steps must run in the order of the text. The answer of an old form field comes from its data
 * instead.
 */
#include "OOXML/Flow/FlowFieldInfo.h"

#include <algorithm>
#include <cstdint>
#include <vector>

#include "Common/Text/Uni.h"
#include "OOXML/Schema/Schema.h"
#include "OOXML/Schema/ValueParsers.h"

namespace flx::OOXML {
namespace {

constexpr std::string_view s_field_spaces = " \t\n\v\f\r";

// At the end of the text this gives an empty word, as the view is cut by no more than its size.
std::string_view TakeWord(std::string_view& text) {
  text.remove_prefix(std::min(text.find_first_not_of(s_field_spaces), text.size()));
  const std::string_view word = text.substr(0, text.find_first_of(s_field_spaces));
  text.remove_prefix(word.size());
  return word;
}

// Case matters, and the first match in the table wins, wherever it stands in the text.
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

// "211 \f "Symbol"": a character and its font.
void ReadSymbol(std::string_view arguments, FlowFieldInfo& info) {
  const std::string_view word = TakeWord(arguments);
  // Both "0xD3" and "211" give U+00D3. What can't be parsed counts as 0, and a negative number
  // grows huge in the cast, so the range check stops both.
  const char32_t code = word.starts_with("0x") ? ParseHexNumber(word.substr(2)).value_or(0)
                                               : static_cast<char32_t>(ParseDecimalNumber(word).value_or(0));
  // The display text then stays empty, so ReplacesResult is false and the stored result still
  // matters.
  if (code < ' ' || code > 0xFF) return;
  Uni::AppendUTF8(code, info.m_display_text);

  constexpr std::string_view font_switch = "\\f";
  const std::size_t begin = arguments.find(font_switch);
  if (begin == std::string_view::npos) return;
  arguments.remove_prefix(begin + font_switch.size());
  arguments.remove_prefix(std::min(arguments.find_first_not_of(s_field_spaces), arguments.size()));
  const bool is_quoted = arguments.starts_with('"');
  if (is_quoted) arguments.remove_prefix(1);
  // Without a closing quote the name runs to the end.
  info.m_display_font = arguments.substr(0, arguments.find_first_of(is_quoted ? "\"" : s_field_spaces));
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
  } else if (info.m_field_type == "MACROBUTTON" || info.m_field_type == "GOTOBUTTON") {
    TakeWord(instruction);  // the macro or place
    instruction.remove_prefix(std::min(instruction.find_first_not_of(s_field_spaces), instruction.size()));
    info.m_display_text = instruction;
  } else if (info.m_field_type == "SYMBOL") {
    ReadSymbol(instruction, info);
  }
  constexpr std::string_view shown_by_result[] = {"DATE",         "EQ",  "LISTNUM", "PAGEREF",
                                                  "SECTIONPAGES", "SEQ", "TIME",    "TOC"};
  info.m_needs_result = info.m_field_type.starts_with("AUTONUM") ||
                        std::find(std::begin(shown_by_result), std::end(shown_by_result),
                                  info.m_field_type) != std::end(shown_by_result);
  // The type is cut off by now: "PAGE \* roman" leaves " \* roman", which gives LowerRoman.
  info.m_number_format = FindNumberFormat(instruction);
  return info;
}

std::string GetFormAnswer(const CT::FFData* data) {
  if (!data) return {};
  // A box without a stored answer falls back to its default.
  if (const CT::FFCheckBox* const box = data->Child_checkBox())
    return IsOn(box->Child_checked() ? box->Child_checked() : box->Child_default()) ? "☒" : "☐";
  const CT::FFDDList* const list = data->Child_ddList();
  if (!list) return {};
  std::vector<std::string_view> entries;
  for (const ParserBranch* const child : list->Children())
    if (const auto* const entry = As<CT::String>(child)) entries.push_back(entry->val);
  // The choice comes before the default, and with neither the first entry counts. Of two entries,
  // index 2 is out of range and gives an empty answer.
  const CT::DecimalNumber* const chosen = list->Child_result() ? list->Child_result() : list->Child_default();
  const std::int32_t index = chosen ? chosen->val.Or(0) : 0;
  const bool is_known = index >= 0 && static_cast<std::size_t>(index) < entries.size();
  return is_known ? std::string(entries[static_cast<std::size_t>(index)]) : std::string();
}

}  // namespace flx::OOXML
