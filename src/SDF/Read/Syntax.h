#pragma once
#include <array>
#include <cstdint>

// The pieces of PDF's syntax that those share who read it straight from a buffer.
namespace flx::SDF::Syntax {

enum CharClass : std::uint8_t {
  e_white = 1,
  e_delimiter = 2,
  e_token_end = 4,
  e_digit = 8,
  e_letter = 16,
  e_sign = 32
};

inline constexpr auto s_classes = [] {
  std::array<std::uint8_t, 256> classes{};
  for (const char c : {'\0', '\t', '\n', '\f', '\r', ' '})
    classes[static_cast<std::uint8_t>(c)] = e_white | e_token_end;
  for (const char c : {'(', ')', '<', '>', '[', ']', '{', '}', '/'})
    classes[static_cast<std::uint8_t>(c)] = e_delimiter | e_token_end;
  classes['%'] = e_token_end;
  classes['+'] = classes['-'] = classes['.'] = e_sign;
  for (int c = '0'; c <= '9'; ++c) classes[c] = e_digit;
  for (int c = 'A'; c <= 'Z'; ++c) classes[c] = classes[c + 'a' - 'A'] = e_letter;
  return classes;
}();

// The end of the data, -1, has no class.
inline bool Is(int byte, std::uint8_t character_class) {
  return byte >= 0 && (s_classes[byte] & character_class);
}
inline bool IsSpace(int byte) { return Is(byte, e_white); }

template <class Reader>
void SkipSpaceAndComments(Reader& reader) {
  for (;;) {
    int next = reader.Peek();
    while (IsSpace(next)) {
      reader.Get();
      next = reader.Peek();
    }
    if (next != '%') return;
    do next = reader.Get();
    while (next != '\r' && next != '\n' && next != -1);
  }
}

// Reads a number that is a few digits, perhaps with a minus and a point, and moves behind it. False for any
// other, and when the buffer ends before the token does. `begin` lies before `end`.
inline bool ScanPlainNumber(const std::uint8_t*& begin, const std::uint8_t* end, double& number) {
  const bool is_negative = *begin == '-';
  const std::uint8_t* const digits = begin + is_negative;
  const std::uint8_t* next = digits;
  const auto is_digit = [&] { return next != end && static_cast<unsigned>(*next - '0') < 10; };
  std::uint64_t whole = 0;
  for (; is_digit(); ++next) whole = whole * 10 + (*next - '0');
  // From here on the general conversion rounds, and this one would overflow.
  if (next - digits > 15) return false;
  auto value = static_cast<double>(static_cast<std::int64_t>(whole));
  if (next != end && *next == '.') {
    double place = 0.1;
    for (++next; is_digit(); ++next, place *= 0.1) value += (*next - '0') * place;
  }
  if (next == end || !Is(*next, e_token_end)) return false;
  begin = next;
  number = is_negative ? -value : value;
  return true;
}

}  // namespace flx::SDF::Syntax
