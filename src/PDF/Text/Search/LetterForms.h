#pragma once
#include <string>
#include <string_view>

namespace flx::PDF {

// The letters that a character stands for when texts are compared, without regard to case: those of a
// ligature, the usual one for a letter in another shape, the ideograph for a radical that looks like it.
// Empty for a character that the lower case alone makes equal.
std::u16string_view FindPlainLetters(char32_t character);

// The English letter below the accents of a small one, or with its stroke. Other characters come back as they
// are.
char32_t WithoutLatinAccents(char32_t character);

// Whether the scripts of these letters put no blanks between words, and break lines anywhere.
bool IsUnspacedLetter(char16_t unit);

// What a glyph says that nothing explains. It may be a ligature or only a part of a letter.
inline constexpr char16_t s_unexplained_letter = 0xFFFD;

// Whether the character changes nothing of the word that it stands in, such as a soft hyphen, the stretch of
// an Arabic word or the vowel marks that most texts leave out.
bool IsLetterless(char16_t unit);

}  // namespace flx::PDF
