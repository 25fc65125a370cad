#pragma once
#include <string>
#include <string_view>

// Hebrew and Arabic for fonts that are addressed by character, in content that runs from left to right. Text
// without either comes back as it is, and at no cost.
namespace flx::FontSupport {

// Arabic letters become the forms that they have beside their neighbours. The order stays, so the result can
// be measured and broken into lines.
std::u16string JoinArabicLetters(std::u16string_view text);
// The characters of one line as they stand from left to right, with brackets mirrored where need be.
std::u16string ToVisualOrder(std::u16string_view line, bool is_right_to_left);

}  // namespace flx::FontSupport
