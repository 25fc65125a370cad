#include "PDF/Text/Extract/LogicalOrder.h"

#include <algorithm>
#include <string>
#include <utility>

#include "Common/Text/Uni.h"
#include "FontSupport/Bidi.h"
#include "FontSupport/TextShaper.h"
#include "PDF/Text/CharClasses.h"

namespace flx::PDF {

namespace {

char32_t GetCharacter(const PlacedCharacter& placed) {
  if (!placed.run) return U' ';
  char16_t units[2] = {};
  const std::size_t count = std::min(placed.units.size(), std::size(units));
  for (std::size_t i = 0; i < count; ++i) units[i] = placed.units[i].unit;
  const char32_t character = Uni::GetFirstCharacter({units, count});
  // A mark stands before its letter, and is to come behind it like any other letter.
  constexpr char32_t first_arabic_character = 0x0600, hebrew_letter = 0x05D0, arabic_letter = 0x0627;
  if (!IsReadFromRight(units[0]) || !IsCombiningMark(character)) return character;
  return character < first_arabic_character ? hebrew_letter : arabic_letter;
}

bool IsOpeningBracket(char32_t character) {
  return character == U'(' || character == U'[' || character == U'{' || character == U'<' ||
         character == 0x00AB;
}

}  // namespace

void ReverseKeepingPairs(std::span<GlyphRec> glyphs) {
  std::reverse(glyphs.begin(), glyphs.end());
  for (std::size_t i = 0; i + 1 < glyphs.size(); ++i) {
    if (!IsLowSurrogate(glyphs[i].unit) || !IsHighSurrogate(glyphs[i + 1].unit)) continue;
    std::swap(glyphs[i], glyphs[i + 1]);
    ++i;
  }
}

void PutInLogicalOrder(std::vector<PlacedCharacter>& line, bool starts_on_right) {
  constexpr std::size_t none = -1;
  std::u32string text;
  // Of each character of the text in the line.
  std::vector<std::size_t> indexes;
  // Behind an Arabic letter, the groups of a number run from the right. It stands on the right of them.
  const auto add_letter_before = [&](std::size_t index) {
    constexpr char32_t right_to_left_mark = 0x200F;
    const auto letter = std::find_if(line.begin() + index, line.end(), [](const PlacedCharacter& placed) {
      return placed.run && IsLetterFromRight(placed.units.front().unit);
    });
    text += letter == line.end() ? right_to_left_mark : GetCharacter(*letter);
    indexes.push_back(none);
  };
  if (starts_on_right) add_letter_before(0);
  const TRun* last_run = nullptr;
  for (std::size_t i = 0; i < line.size(); ++i) {
    const TRun* const run = line[i].run;
    // A number and the foreign word on its left are one phrase, unless the number was written first.
    if (starts_on_right && run && last_run && run->first_glyph < last_run->first_glyph) add_letter_before(i);
    if (run) last_run = run;
    text += GetCharacter(line[i]);
    indexes.push_back(i);
  }

  std::vector<PlacedCharacter> ordered;
  ordered.reserve(line.size());
  bool has_bracket = false, mirrors_brackets = false;
  // What turns the order of reading into that of the places also turns it back.
  for (const auto& [index, character] : FontSupport::GetVisualOrder(text, starts_on_right)) {
    if (indexes[index] == none) continue;
    ordered.push_back(line[indexes[index]]);
    if (character == text[index]) continue;
    // Some fonts say what a bracket looks like, and others what was typed.
    if (!std::exchange(has_bracket, true)) mirrors_brackets = IsOpeningBracket(character);
    if (mirrors_brackets) ordered.back().mirrored = static_cast<char16_t>(character);
  }
  line = std::move(ordered);
}

}  // namespace flx::PDF
