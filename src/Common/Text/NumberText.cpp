/*
 * Writes numbers as digits, Roman numerals, letters, English words or ideographs. The public
 * functions mostly choose a variant of a shared helper and turn numbers outside its range into
 * digits, so the helpers can index their word tables unchecked. Those tables are indexed by the
 * number itself, and their empty entry at 0 lets a zero digit add nothing.
 */
#include "Common/Text/NumberText.h"

#include <algorithm>

namespace flx::Common {

namespace {

constexpr std::uint32_t s_max_spelt_number = 32767;
constexpr std::uint32_t s_max_worded_number = 19999;

constexpr const char* s_ones[] = {"",        "one",     "two",       "three",    "four",
                                  "five",    "six",     "seven",     "eight",    "nine",
                                  "ten",     "eleven",  "twelve",    "thirteen", "fourteen",
                                  "fifteen", "sixteen", "seventeen", "eighteen", "nineteen"};
constexpr const char* s_tens[] = {"",      "ten",   "twenty",  "thirty", "forty",
                                  "fifty", "sixty", "seventy", "eighty", "ninety"};
constexpr const char* s_ordinal_ones[] = {
    "",           "first",     "second",    "third",       "fourth",     "fifth",     "sixth",
    "seventh",    "eighth",    "ninth",     "tenth",       "eleventh",   "twelfth",   "thirteenth",
    "fourteenth", "fifteenth", "sixteenth", "seventeenth", "eighteenth", "nineteenth"};
constexpr const char* s_ordinal_tens[] = {"",         "tenth",    "twentieth",  "thirtieth", "fortieth",
                                          "fiftieth", "sixtieth", "seventieth", "eightieth", "ninetieth"};

std::string ToRoman(std::uint32_t n, bool lowercase) {
  if (n > s_max_spelt_number) return std::to_string(n);
  constexpr struct {
    std::uint32_t value;
    const char *upper, *lower;
  } digits[] = {{1000, "M", "m"}, {900, "CM", "cm"}, {500, "D", "d"},  {400, "CD", "cd"}, {100, "C", "c"},
                {90, "XC", "xc"}, {50, "L", "l"},    {40, "XL", "xl"}, {10, "X", "x"},    {9, "IX", "ix"},
                {5, "V", "v"},    {4, "IV", "iv"},   {1, "I", "i"}};
  std::string roman;
  // The values descend and the subtractive pairs count as digits of their own, so taking the
  // largest that fits is enough: 1994 gives M, CM, XC, IV. For 0 none fits and the text stays
  // empty.
  for (const auto& digit : digits) {
    for (; n >= digit.value; n -= digit.value) roman += lowercase ? digit.lower : digit.upper;
  }
  return roman;
}

std::string ToLetters(std::uint32_t n, char first_letter) {
  if (n > s_max_spelt_number) return std::to_string(n);
  if (n == 0) return {};
  // Counting from n - 1 keeps 26 at a single "Z", while 28 gives 27 / 26 + 1 = 2 letters at offset
  // 1, "BB". Zero has to be gone by now, as n - 1 would wrap.
  return std::string((n - 1) / 26 + 1, static_cast<char>(first_letter + (n - 1) % 26));
}

// The words for a number from 1 to 19999. Of an ordinal only the last word differs.
std::string ToWords(std::uint32_t n, bool is_ordinal) {
  std::string words;
  // Skips a place whose digit is 0. The thousands may reach 19, the last entry of s_ones, which is
  // why callers stop at 19999.
  const auto add_place = [&](std::uint32_t digits, const char* name) {
    if (digits == 0) return;
    if (!words.empty()) words += ' ';
    words.append(s_ones[digits]).append(name);
  };
  add_place(n / 1000, " thousand");
  add_place(n / 100 % 10, " hundred");
  n %= 100;
  // Nothing follows the hundreds or thousands, so the ordinal ending goes there: 300 becomes
  // "three hundredth".
  if (n == 0) return is_ordinal ? words + "th" : words;

  if (!words.empty()) words += ' ';
  // Round tens need a word of their own, since the way below would leave a hyphen with nothing
  // after it. 40 gives "forty" or "fortieth".
  if (n >= 20 && n % 10 == 0) return words + (is_ordinal ? s_ordinal_tens : s_tens)[n / 10];
  if (n >= 20) {
    words.append(s_tens[n / 10]).append("-");
    n %= 10;
  }
  return words + (is_ordinal ? s_ordinal_ones : s_ones)[n];
}

constexpr const char* s_ideographs[] = {"", "一", "二", "三", "四", "五", "六", "七", "八", "九"};

}  // namespace

// 4294967295 comes out as "-1".
std::string ToDecimal(std::uint32_t n) { return std::to_string(static_cast<std::int32_t>(n)); }

std::string ToRomanUpper(std::uint32_t n) { return ToRoman(n, false); }
std::string ToRomanLower(std::uint32_t n) { return ToRoman(n, true); }
std::string ToUpperLetters(std::uint32_t n) { return ToLetters(n, 'A'); }
std::string ToLowerLetters(std::uint32_t n) { return ToLetters(n, 'a'); }

std::string ToOrdinal(std::uint32_t n) {
  // The tens digit decides first: 11, 112 and 213 take "th", but 21 takes "st".
  const bool is_teen = n / 10 % 10 == 1;
  const std::uint32_t last_digit = is_teen ? 0 : n % 10;
  const char* const suffix = last_digit == 1 ? "st" : last_digit == 2 ? "nd" : last_digit == 3 ? "rd" : "th";
  return std::to_string(n) + suffix;
}

std::string ToCardinalText(std::uint32_t n) {
  if (n == 0 || n > s_max_worded_number) return std::to_string(n);
  return CapitalizeFirst(ToWords(n, false));
}

std::string ToOrdinalText(std::uint32_t n) {
  if (n == 0 || n > s_max_worded_number) return ToOrdinal(n);
  return CapitalizeFirst(ToWords(n, true));
}

std::string ToIdeographicCounting(std::uint32_t n) {
  if (n == 0 || n > 9999) return ToDecimal(n);
  std::string text;
  if (n < 100) {
    // From 10 to 19 the ten stands without a one before it, so 12 is "十二" and 20 is "二十".
    if (n >= 20) text = s_ideographs[n / 10];
    if (n >= 10) text += "十";
    return text += s_ideographs[n % 10];
  }
  // The table has an empty text for 0, so the zero is supplied here: 105 becomes "一○五".
  for (const char digit : std::to_string(n)) text += digit == '0' ? "○" : s_ideographs[digit - '0'];
  return text;
}

std::string ToIdeographicCountingThousand(std::uint32_t n) {
  if (n == 0 || n > 9999) return ToDecimal(n);
  // The loop below would write a one before the ten, "一十二" for 12.
  if (n < 20) return ToIdeographicCounting(n);
  constexpr struct {
    std::uint32_t value;
    const char* name;
  } places[] = {{1000, "千"}, {100, "百"}, {10, "十"}, {1, ""}};
  std::string text;
  bool skipped_place = false;
  for (const auto& place : places) {
    const std::uint32_t digit = n / place.value % 10;
    if (digit == 0) {
      skipped_place = true;
      continue;
    }
    // One zero stands for all places that are left out between two others.
    if (skipped_place && !text.empty()) text += "〇";
    skipped_place = false;
    text.append(s_ideographs[digit]).append(place.name);
  }
  return text;
}

std::string CapitalizeFirst(std::string_view text) {
  std::string capitalized(text);
  if (!text.empty() && text[0] >= 'a' && text[0] <= 'z')
    capitalized[0] = static_cast<char>(text[0] - 'a' + 'A');
  return capitalized;
}

}  // namespace flx::Common
