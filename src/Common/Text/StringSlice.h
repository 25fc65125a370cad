#pragma once
#include <cstddef>
#include <cstdint>
#include <string_view>

// What readers of names and attribute values do with pieces of text.
namespace flx::StringSlice {

// Ignores the case of ASCII letters only.
bool EqualsNoCase(std::string_view left, std::string_view right);
// Where the needle first occurs, or std::string_view::npos, also for an empty one. Takes linear time.
std::size_t Find(std::string_view text, std::string_view needle);

// These read the whole text or return false and leave the value alone. An empty text is 0.
//
// 0x starts a hexadecimal number and 0 an octal one. Numbers out of range become the nearest one.
bool ToInt(std::string_view text, std::int32_t& value);
bool ToDouble(std::string_view text, double& value);

}  // namespace flx::StringSlice

namespace flx {

// Walks the words of a text. Separators in a row count as one, but a text that starts with one has an empty
// first word.
class StringSplitter {
public:
  StringSplitter(std::string_view text, std::string_view separator) : m_rest(text), m_separator(separator) {}

  // False after the last word.
  bool Next();
  std::string_view Word() const { return m_word; }

private:
  std::string_view m_word;
  std::string_view m_rest;
  std::string_view m_separator;
};

}  // namespace flx
