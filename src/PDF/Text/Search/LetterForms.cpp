/*
 * Answers how single characters are to be compared in a search: which plain letters they stand
 * for, and which classes they belong to. The letters come from included tables, the classes from
 * sorted ranges of UTF-16 units.
 */
#include "PDF/Text/Search/LetterForms.h"

#include <algorithm>
#include <iterator>

#include "FontSupport/TextShaper.h"

namespace flx::PDF {

namespace {

// The letters of that many characters in a row, parted by blanks.
struct Row {
  char32_t first;
  std::u16string_view letters;
};
constexpr Row s_rows[] = {
#include "PDF/Text/Search/LetterForms.inc"
};

// One for each character in a row, or a blank.
constexpr struct {
  char32_t first;
  std::string_view letters;
} s_latin_letters[] = {
#include "PDF/Text/Search/LatinLetters.inc"
};

// The ranges must ascend without overlapping. The first one that doesn't end below the unit is
// then the only candidate, and just its start is left to test.
template <std::size_t count>
bool IsInRanges(char16_t unit, const char16_t (&ranges)[count][2]) {
  const auto end = std::partition_point(std::begin(ranges), std::end(ranges),
                                        [&](const auto& range) { return range[1] < unit; });
  return end != std::end(ranges) && unit >= (*end)[0];
}

}  // namespace

std::u16string_view FindPlainLetters(char32_t character) {
  if (character < s_rows[0].first) return {};
  // The rows must be sorted by their first character. The last one that starts at or before the
  // character is taken; the test above makes sure that there is one.
  const Row* const row = std::prev(std::partition_point(
      std::begin(s_rows), std::end(s_rows), [&](const Row& one) { return one.first <= character; }));
  std::u16string_view letters = row->letters;
  // Each step passes one blank. In a row "ff fi fl", a character 2 after the first gets "fl", and
  // one 3 after it gets nothing.
  for (char32_t skipped = character - row->first; skipped > 0; --skipped) {
    const std::size_t end = letters.find(u' ');
    if (end == letters.npos) return {};
    letters.remove_prefix(end + 1);
  }
  return letters.substr(0, letters.find(u' '));
}

char32_t WithoutLatinAccents(char32_t character) {
  // Relies on the first row having the lowest start.
  if (character < s_latin_letters[0].first) return character;
  for (const auto& [first, letters] : s_latin_letters)
    if (character >= first && character - first < letters.size() && letters[character - first] != ' ')
      return letters[character - first];
  return character;
}

bool IsUnspacedLetter(char16_t unit) {
  // Thai to Burmese, Khmer, Chinese and Japanese.
  constexpr char16_t ranges[][2] = {{0x0E00, 0x109F}, {0x1780, 0x17FF}, {0x2E80, 0x2FFF}, {0x3001, 0x312F},
                                    {0x3190, 0x31FF}, {0x3400, 0x9FFF}, {0xF900, 0xFAFF}, {0xFF01, 0xFF9F}};
  return unit >= ranges[0][0] && IsInRanges(unit, ranges);
}

bool IsLetterless(char16_t unit) {
  constexpr char16_t ranges[][2] = {{0x0591, 0x05BD}, {0x05BF, 0x05BF}, {0x05C1, 0x05C2}, {0x05C4, 0x05C5},
                                    {0x05C7, 0x05C7}, {0x0610, 0x061A}, {0x0640, 0x0640}, {0x064B, 0x0652},
                                    {0x0656, 0x065F}, {0x0670, 0x0670}, {0x06D6, 0x06DC}, {0x06DF, 0x06E8},
                                    {0x06EA, 0x06ED}};
  // Control characters count as well, line ends among them. The tables are asked from U+00AD on,
  // so plain English text skips them.
  return unit < u' ' || (unit >= 0x007F && unit <= 0x009F) ||
         (unit >= 0x00AD && (IsIgnorable(unit) || IsInRanges(unit, ranges)));
}

}  // namespace flx::PDF
