/*
 * Works out once, for the 256 codes of a simple font, which character a glyph name stands for, and
 * answers later questions from that array. A name is looked up in the glyph lists, then read as a
 * hexadecimal Unicode name, and last, if the caller allows it, as a number. Names joined by
 * underscores go another way: known ligatures become one character, and the others keep a 0 in the
 * array until GetText splits them into letters. So a 0 there doesn't prove that a code has no
 * text.
 */
#include "PDF/Font/Encoding/GlyphNameText.h"

#include <algorithm>
#include <charconv>
#include <string_view>

#include "Common/Text/Uni.h"
#include "PDF/Font/Encoding/GlyphNames.h"

namespace flx::PDF::Fnt {

namespace {

// Without the suffix of a variant, such as ".sc".
std::string_view GetBaseName(std::string_view name) { return name.substr(0, name.find('.', 1)); }

bool IsCompound(std::string_view base_name) { return base_name.find('_') != std::string_view::npos; }

// Ligatures that have a character of their own, such as U+FB01 for "f_i". The 0 for other names is
// what makes GetText split them.
char32_t FindLigature(std::string_view name) {
  static constexpr std::pair<std::string_view, char32_t> ligatures[] = {{"f_f", 0xFB00},   {"f_i", 0xFB01},
                                                                        {"f_l", 0xFB02},   {"f_f_i", 0xFB03},
                                                                        {"f_f_l", 0xFB04}, {"s_t", 0xFB06}};
  for (const auto& [known, character] : ligatures)
    if (name == known) return character;
  return 0;
}

// Gives nothing when there are no digits, when something else follows them, or when the value
// exceeds 32 bits.
std::optional<std::uint32_t> ParseDigits(std::string_view digits, int radix) {
  std::uint32_t value = 0;
  const auto [end, error] = std::from_chars(digits.begin(), digits.end(), value, radix);
  if (error != std::errc() || end != digits.end()) return std::nullopt;
  return value;
}

// Of names such as "uni20AC" and "u1D400"; 0 for others.
char32_t ParseUnicodeName(std::string_view name) {
  if (!name.starts_with('u')) return 0;
  // "uni" counts as the prefix only in a name of 7 characters, so with four digits. "uni20AC"
  // leaves "20AC", and "u1D400" leaves "1D400".
  const std::string_view digits = name.substr(name.size() == 7 && name.starts_with("uni") ? 3 : 1);
  if (digits.size() < 4 || digits.size() > 6) return 0;
  // This check is needed because ParseDigits would also accept lower-case digits.
  if (digits.find_first_not_of("0123456789ABCDEF") != std::string_view::npos) return 0;
  const char32_t value = ParseDigits(digits, 16).value_or(0);
  return value <= 0x10FFFF ? value : 0;
}

// For a dingbats font its own list goes first, so it wins if both lists know the name.
char32_t FindCharacter(std::string_view base_name, bool is_dingbats) {
  std::u16string_view listed = is_dingbats ? DingbatNameToUnicode(base_name) : u"";
  if (listed.empty()) listed = GlyphNameToUnicode(base_name);
  return listed.empty() ? ParseUnicodeName(base_name) : listed[0];
}

// A font numbers all its glyphs in one way, which its first numeric name shows.
class NumericNameReader {
public:
  explicit NumericNameReader(bool is_decimal) : m_is_decimal(is_decimal) {}

  // The first name that parses fixes the radix and offset for the names after it, while one that
  // fails leaves them open. If "c41" comes first, it gives 0x41, and a later "g35" is then read as
  // 0x35.
  std::optional<char16_t> Read(std::string_view name) {
    if (name.size() < 2) return std::nullopt;
    const Numbering numbering = m_numbering.radix != 0 ? m_numbering : GuessNumbering(name[0]);
    const bool has_letter = (name[0] >= 'A' && name[0] <= 'Z') || (name[0] >= 'a' && name[0] <= 'z');
    const std::optional<std::uint32_t> number = ParseDigits(name.substr(has_letter ? 1 : 0), numbering.radix);
    if (!number) return std::nullopt;
    m_numbering = numbering;
    return static_cast<char16_t>(*number + numbering.offset);
  }

private:
  struct Numbering {
    int radix;
    std::uint32_t offset;
  };

  Numbering GuessNumbering(char letter) const {
    // With this offset "g35" gives 35 + 30 = 65, the letter "A". In the other case "c41" gives the
    // same 65, as hexadecimal 41.
    if (letter == 'g') return {10, 30};
    return {m_is_decimal || letter == 'A' || letter == 'a' ? 10 : 16, 0};
  }

  bool m_is_decimal;
  // Without a radix until a name has shown it.
  Numbering m_numbering{};
};

// The letters of a name such as "T_h"; 0 unless all that fit are listed.
int SplitCompound(std::string_view name, char16_t* text, int capacity) {
  int count = 0;
  // For "T_h" the parts are 0 to 1 and 2 to 3; `begin` is then 4, past the size of 3, and the loop
  // ends. When a part isn't listed, `text` may already hold earlier letters, so the caller must go
  // by the count.
  for (std::size_t begin = 0; begin <= name.size() && count < capacity;) {
    const std::size_t end = std::min(name.find('_', begin), name.size());
    const std::u16string_view listed = GlyphNameToUnicode(name.substr(begin, end - begin));
    if (listed.empty()) return 0;
    text[count++] = listed[0];
    begin = end + 1;
  }
  return count;
}

}  // namespace

GlyphNameText::GlyphNameText(const GlyphNameTable& names, bool is_dingbats, NumericNames numeric_names)
    : m_names(names) {
  NumericNameReader numbers(numeric_names.are_decimal);
  for (char32_t code = 0; code < names.size(); ++code) {
    if (!names[code]) continue;
    const std::string_view base_name = GetBaseName(names[code]);
    if (IsCompound(base_name)) {
      m_characters[code] = FindLigature(names[code]);
      // Goes on even without a ligature, so that a compound name is never taken for a number.
      continue;
    }
    char32_t character = FindCharacter(base_name, is_dingbats);
    if (character == 0 && numeric_names.are_read) {
      // The name has to parse even if the code is used in place of its number. A name that isn't
      // numeric thus keeps the character 0.
      if (const auto number = numbers.Read(base_name))
        character = numeric_names.stand_for_code ? code : *number;
    }
    // Larger values must bypass the remapping, as the cast would cut 0x1D400 down to 0xD400.
    m_characters[code] = character <= 0xFFFF ? RemapPrivateUse(static_cast<char16_t>(character)) : character;
  }
}

int GlyphNameText::GetText(std::uint8_t code, char16_t* text, int capacity) const {
  const char32_t character = m_characters[code];
  // Either the name says nothing, or it is a compound without a ligature, which is split here.
  if (character == 0) {
    const char* const name = m_names[code];
    return name && IsCompound(GetBaseName(name)) ? SplitCompound(name, text, capacity) : 0;
  }
  char16_t units[2] = {static_cast<char16_t>(character)};
  // Above U+FFFF a character takes a surrogate pair: U+1D400 becomes D835 DC00.
  const int length =
      character > 0xFFFF ? static_cast<int>(Uni::CodePoint_to_UTF16Nat(character, units, 2)) : 1;
  const int count = std::min(length, capacity);
  std::copy_n(units, count, text);
  return count;
}

// Searches upwards, so the lowest code wins when several share a character. A search for 0 finds
// the first code without a single character.
std::optional<std::uint8_t> GlyphNameText::FindCode(char32_t character) const {
  const auto found = std::find(m_characters.begin(), m_characters.end(), character);
  if (found == m_characters.end()) return std::nullopt;
  return static_cast<std::uint8_t>(found - m_characters.begin());
}

}  // namespace flx::PDF::Fnt
