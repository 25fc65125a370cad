/*
 * Splits Type 1 programs in binary and in text form into their three parts, then checks that
 * malformed ones are refused, each by the check meant for it.
 */
#include "PDF/Font/Creation/Type1Program.h"

#include <gtest/gtest.h>

#include "Common/HexBytes.h"
#include "FontSupport/TestFonts.h"
#include "PDF/Font/Creation/SmallType1.h"

namespace flx::PDF::Fnt {
namespace {

TEST(Type1Program, HasThreeParts) {
  const SmallType1 font;
  const Type1Program binary = ReadType1Program(BytesOf(font.BuildPFB()));
  EXPECT_EQ(binary.bytes, TextBytes(font.clear_text + font.encrypted + font.trailer));
  EXPECT_EQ(std::tuple(binary.length1, binary.length2, binary.length3),
            std::tuple(font.clear_text.size(), font.encrypted.size(), font.trailer.size()));
  const Type1Program text = ReadType1Program(BytesOf(font.BuildPFA()));
  // The text form is kept as it is, so the encrypted part counts two digits for each byte, and the
  // third length is given as 0.
  EXPECT_EQ(text.bytes, TextBytes(font.BuildPFA()));
  EXPECT_EQ(std::tuple(text.length1, text.length2, text.length3),
            std::tuple(font.clear_text.size(), 2 * font.encrypted.size(), 0));
}

TEST(Type1ProgramHostile, IsRefused) {
  // The later cases vary what follows this start: one has 511 zeros instead of 512, and in another
  // the 12 characters from the line break on and 1016 more put the trailer 1028 from the end.
  const std::string start = "%!\ncurrentfile eexec\r\nabcd\n", zeros(512, '0');
  const struct {
    std::string file;
    // The text of the check that fails, which proves that no other check refused the file first.
    const char* condition;
  } cases[] = {
      {"", "false"},
      {"\x80\2", "r.Get() == 0x01"},
      {"\x80\1\xFF\xFF\xFF\xFFtext", "r.Get() == 0x80"},
      {std::string("\x80\1\0\0\0\0\x80\2\0\0\0\0\x80\3", 14), "r.Get() == 0x01"},
      {"%PDF", "r.Get() == '!'"},
      {"%!\n" + zeros + "\ncleartomark", "ch != EOF"},
      {start + zeros + "cleartomark", "pos > -1028"},
      {start + zeros + "\ncleartomark" + std::string(1016, 'x'), "pos > -1028"},
      {start + std::string(40000, ' ') + zeros + "\ncleartomark", "pos > -40000"},
      {start + zeros.substr(1) + "\ncleartomark", "zeros==0"},
  };
  for (const auto& c : cases) {
    try {
      ReadType1Program(BytesOf(c.file));
      ADD_FAILURE() << c.condition;
    } catch (const Common::Exception& failure) {
      EXPECT_EQ(failure.GetCondition(), c.condition);
    }
  }
}

}  // namespace
}  // namespace flx::PDF::Fnt
