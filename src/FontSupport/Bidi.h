#pragma once
#include <cstddef>
#include <string>
#include <string_view>
#include <vector>

// Hebrew and Arabic in content that runs from left to right.
namespace flx::FontSupport {

// Of all scripts that run so. Digits and marks are no letters.
bool IsRightToLeftLetter(char32_t character);
// Whether they make up half of the text or more.
bool IsMostlyRightToLeft(std::u16string_view text);

// These two are for fonts that are addressed by character. Text without Hebrew and Arabic comes back as it
// is, and at no cost.
//
// Arabic letters become the forms that they have beside their neighbours. The order stays, so the result can
// be measured and broken into lines.
std::u16string JoinArabicLetters(std::u16string_view text);
// The characters of one line as they stand from left to right, with brackets mirrored where need be.
std::u16string ToVisualOrder(std::u16string_view line, bool is_right_to_left);

// Both, for a line that is whole.
std::u16string ToShownLine(std::u16string_view line);

// Keeps the number of characters: where two letters become one, U+FEFF stands for the second.
void JoinArabicLetters(std::u32string& text);

struct VisualCharacter {
  // In the line.
  std::size_t index = 0;
  // Brackets are mirrored where need be.
  char32_t character = 0;
};
// The characters of one line from left to right.
std::vector<VisualCharacter> GetVisualOrder(std::u32string_view line, bool is_right_to_left);

}  // namespace flx::FontSupport
