/*
 * Cuts UTF-8 text into the pieces that lines are built of: signals such as a tab or a new line,
 * and spans of spaces, hyphens or part of a word. A signal has to be taken off the front before
 * GetFirstSpan is asked for what follows. Within a word, FindBreak tries the places between
 * characters until CanBreakBetween allows one. Sizes and places count bytes, not characters. Apart
 * from the locale, which is made once, nothing is kept between calls.
 */
#include "Layout/Text/TextSpans.h"

#include <wctype.h>

#include <algorithm>
#include <cassert>

#include "Common/Text/Uni.h"
#include "FontSupport/TextShaper.h"

namespace flx::Layout {

namespace {

constexpr std::string_view s_em_dash = "\xE2\x80\x94";
// More than fits most lines, and little enough to be shaped for nothing now and then.
constexpr std::size_t s_longest_span = 128;

// The rules of Unicode, whatever language the program runs in.
locale_t GetUnicodeLocale() {
  // Made at the first call and kept until the program ends, so later changes by setlocale don't
  // reach it.
  static const locale_t locale = newlocale(LC_CTYPE_MASK, "C.UTF-8", nullptr);
  return locale;
}

// Of the hyphen or dash that the text starts with, or 0.
std::size_t GetHyphenSize(std::string_view text) {
  return text.starts_with('-') ? 1 : text.starts_with(s_em_dash) ? s_em_dash.size() : 0;
}

// The place near the end of a long span where a character starts that is no mark on the one before.
std::size_t FindCharacterStart(std::string_view text, std::size_t size) {
  // Only the second half is searched, so a long row of marks can't make the span tiny. If no place
  // is found there, the span keeps its full size.
  for (std::size_t start = size; start > size / 2; --start) {
    if ((text[start] & 0xC0) == 0x80) continue;
    std::string_view rest = text.substr(start);
    if (!IsCombiningMark(Uni::TakeUTF8(rest).value_or(0))) return start;
  }
  return size;
}

// Going byte by byte is enough, as no later byte of a UTF-8 character looks like a space, a signal
// or the start of a dash. The limit counts only if text is left behind it: a word of exactly 128
// bytes stays whole.
std::size_t GetWordSize(std::string_view text) {
  std::size_t size = 0;
  while (size < text.size() && !StartsWithGap(text.substr(size)) && GetHyphenSize(text.substr(size)) == 0) {
    if (++size == s_longest_span && size < text.size()) return FindCharacterStart(text, size);
  }
  return size;
}

// Chinese and Japanese characters, with their punctuation. Korean has spaces.
bool IsIdeographic(char32_t c) {
  // Hangul syllables, 0xAC00 to 0xD7A3, lie between the first two ranges and so don't count.
  return (c >= 0x2E80 && c <= 0x9FFF) || (c >= 0xF900 && c <= 0xFAFF) || (c >= 0xFF00 && c <= 0xFFEF) ||
         (c >= 0x20000 && c <= 0x3FFFF);
}

// Closing punctuation, small kana and signs that follow a number stay with what is before them,
// and so do combining marks.
bool CanBeginLine(char32_t c) {
  return std::u32string_view(
             U"、。，．：；？！）］｝〕〉》」』】〗・ー々ぁぃぅぇぉっゃゅょァィゥェォッャュョ"
             U"!%),.:;?]}·’”…‰℃")
                 .find(c) == std::u32string_view::npos &&
         !IsCombiningMark(c);
}

// Opening brackets, opening quotes and currency signs stay with what follows them.
bool CanEndLine(char32_t c) {
  return std::u32string_view(U"（［｛〔〈《「『【〖￥＄([{$£¥‘“").find(c) == std::u32string_view::npos;
}

char32_t GetLastCharacter(std::string_view text) {
  // The text must not be empty, or this would wrap around. From the last byte it goes back over
  // continuation bytes to the one that starts the character.
  std::size_t start = text.size() - 1;
  while (start > 0 && (text[start] & 0xC0) == 0x80) --start;
  text.remove_prefix(start);
  return Uni::TakeUTF8(text).value_or(0);
}

}  // namespace

TextSignal GetTextSignal(std::string_view str) {
  assert(!str.empty());
  const char next = str.size() > 1 ? str[1] : '\0';
  switch (str.front()) {
    case '\t':
      return {SignalTab, 1};
    case '\n':
      // Both orders of the pair make one new line. Only a '\r' without '\n' behind it is a column
      // break, so "\r\r\n" is a column break and then a new line.
      return {SignalNewLine, next == '\r' ? 2u : 1u};
    case '\r':
      return next == '\n' ? TextSignal{SignalNewLine, 2} : TextSignal{SignalColumnBreak, 1};
    case '\f':
      return {SignalPageBreak, 1};
    default:
      return {};
  }
}

bool StartsWithGap(std::string_view text) {
  switch (text.front()) {
    case ' ':
    case '\t':
    case '\n':
    case '\f':
    case '\r':
      return true;
    default:
      return false;
  }
}

bool CanBreakBetween(std::string_view before, std::string_view after) {
  const auto is_ascii = [](char c) { return (c & 0x80) == 0; };
  // Two ASCII characters are never ideographic, so the answer is known without decoding them.
  if (is_ascii(before.back()) && is_ascii(after.front())) return false;
  const char32_t last = GetLastCharacter(before);
  const char32_t first = Uni::TakeUTF8(after).value_or(0);
  return (IsIdeographic(last) || IsIdeographic(first)) && CanEndLine(last) && CanBeginLine(first);
}

// In "中。文" the place 3 is refused, because the full stop can't begin a line, and the result is 6.
std::size_t FindBreak(std::string_view text) {
  for (std::size_t i = 1; i < text.size(); ++i) {
    if ((text[i] & 0xC0) != 0x80 && CanBreakBetween(text.substr(0, i), text.substr(i))) return i;
  }
  return text.size();
}

TextSpan GetFirstSpan(std::string_view text) {
  if (text.front() == ' ') {
    const std::size_t size = text.substr(0, s_longest_span).find_first_not_of(' ');
    // Finding nothing else means that all the bytes looked at are spaces: 200 of them come as
    // spans of 128 and 72.
    return {SpanClass::e_spaces, size == text.npos ? std::min(text.size(), s_longest_span) : size};
  }
  std::size_t size = 0;
  // The limit is checked before each hyphen, so a span may pass it by a little: 43 em dashes are
  // taken together, with 129 bytes.
  while (const std::size_t hyphen = size < s_longest_span ? GetHyphenSize(text.substr(size)) : 0)
    size += hyphen;
  if (size > 0) return {SpanClass::e_hyphens, size};
  // A signal at the front would give a word of size 0, and a caller that steps on by the size
  // would never get further.
  return {SpanClass::e_word, GetWordSize(text)};
}

TextDirection GetTextDirection(char32_t character) {
  const bool is_arabic_digit =
      (character >= 0x660 && character <= 0x669) || (character >= 0x6F0 && character <= 0x6F9);
  if (is_arabic_digit || !iswalpha_l(character, GetUnicodeLocale())) return TextDirection::e_unknown;
  // The range is checked before the cast, which would cut 0x105D0 down to the Hebrew letter 0x5D0.
  const bool is_right_to_left =
      character <= 0xFFFF && Common::IsRightToLeftChar(static_cast<char16_t>(character));
  return is_right_to_left ? TextDirection::e_right_to_left : TextDirection::e_left_to_right;
}

std::string ToUpperCase(std::string_view text) {
  std::string capitals;
  capitals.reserve(text.size());
  while (!text.empty()) {
    // TakeUTF8 shortens the view by what it reads, which brings the loop to its end.
    const std::optional<char32_t> character = Uni::TakeUTF8(text);
    if (!character) break;
    Uni::AppendUTF8(towupper_l(*character, GetUnicodeLocale()), capitals);
  }
  return capitals;
}

}  // namespace flx::Layout
