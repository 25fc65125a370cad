/*
 * Holds text as UTF-16 units and converts it from and to UTF-8. The UTF-8 constructors lead to
 * AppendUtf8, which takes character after character off its input with TakeUtf8 and writes one or
 * two units for each; ToUtf8 goes the other way. UTF-16 input isn't checked, so lone surrogates
 * may lie in the units and become U+FFFD only in ToUtf8.
 */
#pragma once
#include <compare>
#include <cstddef>
#include <string>
#include <string_view>
#include <utility>

namespace folivex {

// Text of UTF-16 units, made of UTF-8 or UTF-16 without further ado. What is neither becomes U+FFFD.
class String {
public:
  // NOLINTBEGIN(google-explicit-constructor)
  String() = default;
  String(const char* utf8) : String(utf8 ? std::string_view(utf8) : std::string_view()) {}
  String(const std::string& utf8) : String(std::string_view(utf8)) {}
  String(std::string_view utf8) { AppendUtf8(utf8); }
  // The units stay as they are.
  String(const char16_t* units) : m_units(units ? units : u"") {}
  String(std::u16string units) noexcept : m_units(std::move(units)) {}
  String(std::u16string_view units) : m_units(units) {}
  // NOLINTEND(google-explicit-constructor)

  const std::u16string& Units() const& noexcept { return m_units; }
  // A temporary doesn't keep them.
  std::u16string Units() && noexcept { return std::move(m_units); }
  bool IsEmpty() const noexcept { return m_units.empty(); }
  std::string ToUtf8() const;

  // By units.
  friend bool operator==(const String&, const String&) = default;
  friend std::strong_ordering operator<=>(const String&, const String&) = default;

private:
  static constexpr char32_t s_replacement = 0xFFFD;

  void AppendUtf8(std::string_view bytes);
  // Takes the first character off, or the longest start of one.
  static char32_t TakeUtf8(std::string_view& bytes);

  std::u16string m_units;
};

// The input must not be empty. At least one byte goes with each call, so a loop over it ends. A
// byte that doesn't fit stays for the next call: E2 82 41 gives U+FFFD, then 'A'.
inline char32_t String::TakeUtf8(std::string_view& bytes) {
  const auto lead = static_cast<unsigned char>(bytes[0]);
  bytes.remove_prefix(1);
  if (lead < 0x80) return lead;
  if (lead < 0xC2 || lead > 0xF4) return s_replacement;
  const int count = lead < 0xE0 ? 1 : lead < 0xF0 ? 2 : 3;
  // The second byte's range excludes long forms, surrogates and what lies beyond U+10FFFF.
  unsigned char lowest = lead == 0xE0 ? 0xA0 : lead == 0xF0 ? 0x90 : 0x80;
  unsigned char highest = lead == 0xED ? 0x9F : lead == 0xF4 ? 0x8F : 0xBF;
  // The lead keeps its lowest 5, 4 or 3 bits. With E2 82 AC the code grows from 2 through 0x82 to
  // 0x20AC.
  char32_t code = lead & (0x3F >> count);
  for (int i = 0; i < count; ++i) {
    if (bytes.empty()) return s_replacement;
    const auto next = static_cast<unsigned char>(bytes[0]);
    if (next < lowest || next > highest) return s_replacement;
    code = code << 6 | (next & 0x3F);
    bytes.remove_prefix(1);
    lowest = 0x80;
    highest = 0xBF;
  }
  return code;
}

inline void String::AppendUtf8(std::string_view bytes) {
  // No character needs more units than it had bytes, so one allocation is enough.
  m_units.reserve(bytes.size());
  while (!bytes.empty()) {
    const char32_t code = TakeUtf8(bytes);
    if (code < 0x10000) {
      m_units += static_cast<char16_t>(code);
    } else {
      // 0xD7C0 is 0xD800 less 0x10000 >> 10: U+1F600 gives D83D and DE00.
      m_units += static_cast<char16_t>(0xD7C0 + (code >> 10));
      m_units += static_cast<char16_t>(0xDC00 | (code & 0x3FF));
    }
  }
}

inline std::string String::ToUtf8() const {
  std::string bytes;
  bytes.reserve(m_units.size());
  for (std::size_t i = 0; i < m_units.size(); ++i) {
    char32_t code = m_units[i];
    if (code >= 0xD800 && code < 0xE000) {
      const char32_t next = i + 1 < m_units.size() ? m_units[i + 1] : 0;
      const bool is_pair = code < 0xDC00 && next >= 0xDC00 && next < 0xE000;
      code = is_pair ? 0x10000 + ((code & 0x3FF) << 10 | (next & 0x3FF)) : s_replacement;
      if (is_pair) ++i;
    }
    if (code < 0x80) {
      bytes += static_cast<char>(code);
      continue;
    }
    const int count = code < 0x800 ? 1 : code < 0x10000 ? 2 : 3;
    // The shifted 0xF00 leaves C0, E0 or F0 as the mark of a lead with 1, 2 or 3 bytes to follow.
    bytes += static_cast<char>((0xF00 >> (count + 1) & 0xFF) | code >> 6 * count);
    for (int k = count; k-- > 0;) bytes += static_cast<char>(0x80 | (code >> 6 * k & 0x3F));
  }
  return bytes;
}

}  // namespace folivex
