#pragma once
#include <array>
#include <cstdint>
#include <optional>

#include "PDF/Font/Encoding/Encodings.h"

namespace flx::PDF::Fnt {

// The text that the glyph names of a simple font stand for.
class GlyphNameText {
public:
  // How to read names that are only a letter and a number, such as "c41". They usually hold the character.
  struct NumericNames {
    // Not when the font has a better source of text.
    bool are_read = false;
    // The number is a glyph index, and the code the better guess.
    bool stand_for_code = false;
    bool are_decimal = false;
  };

  // The names outlive this.
  GlyphNameText(const GlyphNameTable& names, bool is_dingbats, NumericNames numeric_names);

  // 0 when the name stands for no character, or for several.
  char32_t GetCharacter(std::uint8_t code) const { return m_characters[code]; }
  // The number of units stored, at most the capacity, which is 1 or more; 0 when the name says nothing.
  int GetText(std::uint8_t code, char16_t* text, int capacity) const;
  std::optional<std::uint8_t> FindCode(char32_t character) const;

private:
  const GlyphNameTable& m_names;
  std::array<char32_t, 256> m_characters{};
};

}  // namespace flx::PDF::Fnt
