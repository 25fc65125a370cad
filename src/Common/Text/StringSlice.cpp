/*
 * Compares, searches, parses and splits views of text without allocating memory. The number
 * readers share ParseAll, which gives the C functions the terminated copy they need, and
 * StringSplitter finds its separators with Find.
 */
#include "Common/Text/StringSlice.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <limits>

#include "Common/CLocale.h"

namespace flx {
namespace {

char LowerAscii(char letter) {
  return letter >= 'A' && letter <= 'Z' ? static_cast<char>(letter + 32) : letter;
}

// Calls parse(text, &end) on a copy that ends in a NUL byte, and returns whether it read everything.
template <std::size_t longest, class Parse>
bool ParseAll(std::string_view text, Parse parse) {
  // Longer texts are refused, not cut, so a number is never read from its beginning alone.
  if (text.size() > longest) return false;
  char copy[longest + 1];
  copy[text.copy(copy, longest)] = '\0';
  const CLocale locale;
  char* end = nullptr;
  parse(copy, &end);
  // "12 " fails as a character is left over. When nothing is read, end stays at the start, which
  // is a success only for an empty text.
  return end == copy + text.size();
}

}  // namespace

bool StringSlice::EqualsNoCase(std::string_view left, std::string_view right) {
  return std::equal(left.begin(), left.end(), right.begin(), right.end(),
                    [](char a, char b) { return LowerAscii(a) == LowerAscii(b); });
}

std::size_t StringSlice::Find(std::string_view text, std::string_view needle) {
  if (needle.empty() || needle.size() > text.size()) return std::string_view::npos;
  const void* found = memmem(text.data(), text.size(), needle.data(), needle.size());
  return found ? static_cast<const char*>(found) - text.data() : std::string_view::npos;
}

bool StringSlice::ToInt(std::string_view text, std::int32_t& value) {
  long long number = 0;
  if (!ParseAll<32>(text, [&](const char* copy, char** end) { number = std::strtoll(copy, end, 0); }))
    return false;
  using Limits = std::numeric_limits<std::int32_t>;
  // 3000000000 becomes 2147483647.
  value = static_cast<std::int32_t>(std::clamp<long long>(number, Limits::min(), Limits::max()));
  return true;
}

bool StringSlice::ToDouble(std::string_view text, double& value) {
  double number = 0;
  if (!ParseAll<64>(text, [&](const char* copy, char** end) { number = std::strtod(copy, end); }))
    return false;
  value = number;
  return true;
}

// An empty separator is never found, so the whole text is then one word. Clearing the rest after
// the last word makes the next call return false.
bool StringSplitter::Next() {
  const std::size_t position = StringSlice::Find(m_rest, m_separator);
  m_word = m_rest.substr(0, position);
  if (position == std::string_view::npos) {
    m_rest = {};
    return !m_word.empty();
  }
  // "a,,b" gives "a" and "b", and "a," ends after "a" because nothing remains.
  m_rest.remove_prefix(position);
  while (m_rest.starts_with(m_separator)) m_rest.remove_prefix(m_separator.size());
  return true;
}

}  // namespace flx
