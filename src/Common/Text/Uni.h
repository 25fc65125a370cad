#pragma once
#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

// Conversion between the Unicode encodings, and what text extraction and font choice ask about characters.
//
// "Nat" is the machine's byte order and "Swp" the other one. Malformed text throws; nothing is replaced.
namespace flx::Uni {

// One character. These return the number of units written or read: 0 when the output is too short or the
// input ends within the character.
//
// Only for code points from U+0080 on.
std::size_t CodePoint_to_UTF8_Multi(char32_t cpIn, std::uint8_t* output, std::size_t capacity);
// Only for lead bytes from 0x80 on. Overlong forms pass, since files hold them.
std::size_t CodePoint_from_UTF8_Multi(const std::uint8_t* input, std::size_t count, char32_t& cp);
std::size_t CodePoint_to_UTF16Nat(char32_t cpIn, char16_t* output, std::size_t capacity);
std::size_t CodePoint_to_UTF16Swp(char32_t cpIn, char16_t* output, std::size_t capacity);
std::size_t CodePoint_from_UTF16Nat(const char16_t* input, std::size_t count, char32_t& cp);
std::size_t CodePoint_from_UTF16Swp(const char16_t* input, std::size_t count, char32_t& cp);
// For code points above U+FFFF, and for characters that start with a surrogate.
std::size_t CodePoint_to_UTF16Nat_Surrogate(char32_t cpIn, char16_t* output, std::size_t capacity);
std::size_t CodePoint_to_UTF16Swp_Surrogate(char32_t cpIn, char16_t* output, std::size_t capacity);
std::size_t CodePoint_from_UTF16Nat_Surrogate(const char16_t* input, std::size_t count, char32_t& cp);
std::size_t CodePoint_from_UTF16Swp_Surrogate(const char16_t* input, std::size_t count, char32_t& cp);

// The first character of a UTF-16 text that isn't empty. Half a surrogate pair stands for itself.
char32_t GetFirstCharacter(std::u16string_view text);
// Takes the first character off a UTF-8 text. None at its end, and where the end cuts a character short.
std::optional<char32_t> TakeUTF8(std::string_view& text);
void AppendUTF8(char32_t character, std::string& text);

// How far a conversion came, in the units of either side.
struct Progress {
  std::size_t read = 0;
  std::size_t written = 0;
};

// A stretch of text: these convert as many whole characters as fit, and leave one that the input cuts short.
Progress UTF8_to_UTF16Nat(const std::uint8_t* input, std::size_t count, char16_t* output,
                          std::size_t capacity);
Progress UTF8_to_UTF16Swp(const std::uint8_t* input, std::size_t count, char16_t* output,
                          std::size_t capacity);
Progress UTF8_to_UTF32Nat(const std::uint8_t* input, std::size_t count, char32_t* output,
                          std::size_t capacity);
Progress UTF8_to_UTF32Swp(const std::uint8_t* input, std::size_t count, char32_t* output,
                          std::size_t capacity);
Progress UTF16Nat_to_UTF8(const char16_t* input, std::size_t count, std::uint8_t* output,
                          std::size_t capacity);
Progress UTF16Swp_to_UTF8(const char16_t* input, std::size_t count, std::uint8_t* output,
                          std::size_t capacity);
Progress UTF16Nat_to_UTF32Nat(const char16_t* input, std::size_t count, char32_t* output,
                              std::size_t capacity);
Progress UTF16Nat_to_UTF32Swp(const char16_t* input, std::size_t count, char32_t* output,
                              std::size_t capacity);
Progress UTF16Swp_to_UTF32Nat(const char16_t* input, std::size_t count, char32_t* output,
                              std::size_t capacity);
Progress UTF16Swp_to_UTF32Swp(const char16_t* input, std::size_t count, char32_t* output,
                              std::size_t capacity);
Progress UTF32Nat_to_UTF8(const char32_t* input, std::size_t count, std::uint8_t* output,
                          std::size_t capacity);
Progress UTF32Swp_to_UTF8(const char32_t* input, std::size_t count, std::uint8_t* output,
                          std::size_t capacity);
// Code points up to U+FFFF pass unchecked, surrogates included.
Progress UTF32Nat_to_UTF16Nat(const char32_t* input, std::size_t count, char16_t* output,
                              std::size_t capacity);
Progress UTF32Nat_to_UTF16Swp(const char32_t* input, std::size_t count, char16_t* output,
                              std::size_t capacity);
Progress UTF32Swp_to_UTF16Nat(const char32_t* input, std::size_t count, char16_t* output,
                              std::size_t capacity);
Progress UTF32Swp_to_UTF16Swp(const char32_t* input, std::size_t count, char16_t* output,
                              std::size_t capacity);

// A whole text, which replaces what the output held.
void ToUTF16Native(const char* bytes, std::size_t count, std::u16string& output);
void FromUTF16Native(const char16_t* units, std::size_t count, std::string& output);
void FromUTF16(const char16_t* units, std::size_t count, std::string& output, bool swapped);
void FromUTF32(const char32_t* units, std::size_t count, std::string& output, bool swapped);

// What to subtract from an upper-case or title-case character for its lower-case form; 0 for all others.
// Mappings newer than Unicode 7.0 are left out.
std::int32_t UpperToLowerOffset(char32_t code_point);

// The letters of a Latin or Armenian ligature; for any other character the unit itself, where it stands.
std::u16string_view DecomposeLigature(const char16_t* unit);
// The ligature of exactly these letters, or 0.
char16_t ComposeLigature(std::u16string_view letters);

// The byte that stands for the unit in WinAnsiEncoding, or -1.
int ToWinAnsiByte(char16_t unit);

// The character sets by their numbers in Windows fonts.
enum CharSet : std::uint32_t {
  e_ansi_charset = 0,
  e_default_charset = 1,
  e_shiftjis_charset = 128,
  e_hangul_charset = 129,
  e_big5_charset = 136,
  e_greek_charset = 161,
  e_turkish_charset = 162,
  e_vietnamese_charset = 163,
  e_hebrew_charset = 177,
  e_arabic_charset = 178,
  e_baltic_charset = 186,
  e_cyrillic_charset = 204,
  e_thai_charset = 222,
  e_central_european_charset = 238
};

struct CharSetResult {
  CharSet char_set = e_ansi_charset;
  // Which Unicode blocks the text has characters of.
  std::array<bool, 128> blocks{};
};

// The character set that a font should have to show the text.
CharSetResult DetectCharSet(std::u16string_view text);

}  // namespace flx::Uni

namespace flx::Common {

// Whether the unit is in one of the blocks for Hebrew and Arabic, presentation forms included.
constexpr bool IsRightToLeftChar(char16_t unit) {
  return (unit >= 0x0590 && unit <= 0x06FF) || (unit >= 0x0750 && unit <= 0x077F) ||
         (unit >= 0xFB50 && unit <= 0xFDFF) || (unit >= 0xFE70 && unit <= 0xFEFF);
}

}  // namespace flx::Common
