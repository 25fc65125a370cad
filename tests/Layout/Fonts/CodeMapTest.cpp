/*
 * Checks the way from characters to the bytes of two character sets with FindByte, and from those
 * bytes back with GetCharacter.
 */
#include "Layout/Fonts/CodeMap.h"

#include <gtest/gtest.h>

namespace flx::Layout {

TEST(CodeMap, FindsBytesAndCharacters) {
  const struct {
    CodeMap::Kind kind;
    char32_t character;
    std::optional<std::uint8_t> byte;
    // May differ from the character asked for: "Ā" is replaced by "A", and 0xF041 comes back as
    // the Greek letter at 0x41.
    char32_t back;
  } cases[] = {
      {CodeMap::e_1252, U'é', 0xE9, U'é'},   {CodeMap::e_1252, U'€', 0x80, U'€'},
      {CodeMap::e_1252, U'Ā', 0x41, U'A'},   {CodeMap::e_1252, U'Đ', 0xD0, U'Ð'},
      {CodeMap::e_1252, U'ｚ', 0x7A, U'z'},  {CodeMap::e_1252, U'一', {}, 0},
      {CodeMap::e_symbol, U'Α', 0x41, U'Α'}, {CodeMap::e_symbol, 0xF041, 0x41, U'Α'},
      {CodeMap::e_symbol, U'Ω', 0x57, U'Ω'}, {CodeMap::e_symbol, U' ', 0x20, U' '},
      {CodeMap::e_symbol, U'a', {}, 0},
  };
  for (const auto& c : cases) {
    const CodeMap& map = CodeMap::Get(c.kind);
    EXPECT_EQ(map.FindByte(c.character), c.byte) << static_cast<std::uint32_t>(c.character);
    EXPECT_EQ(c.byte ? map.GetCharacter(*c.byte) : 0, c.back);
  }
  // A byte without a character gives zero.
  EXPECT_EQ(CodeMap::Get(CodeMap::e_symbol).GetCharacter(1), U'\0');
}

}  // namespace flx::Layout
