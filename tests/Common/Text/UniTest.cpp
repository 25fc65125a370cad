/*
 * Checks the conversions between UTF-8, UTF-16 and UTF-32 in native and swapped byte order, then
 * the character tables for lower case, ligatures, character sets and writing direction. The
 * conversions come in two layers: whole-text functions that replace a string and throw on bad
 * input, and chunk functions that fill a buffer and report how much they read and wrote. Failures
 * are compared as text made of function, condition and message, so rewording a check in the
 * library breaks these tests.
 */
#include "Common/Text/Uni.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "Common/Exception.h"

namespace flx::Uni {
namespace {

using namespace std::string_literals;

// Runs the action and gives "function|condition|message" of the exception, or "none" if nothing
// was thrown. Exceptions of another type pass through and fail the test.
template <class Action>
std::string FailureOf(Action action) {
  try {
    action();
  } catch (const Common::Exception& e) {
    return e.GetFunction() + "|" + e.GetCondition() + "|" + e.GetMessage();
  }
  return "none";
}

// Converts the units to UTF-8 by way of their byte-swapped form, which is left in storage.
// Clearing it first lets a caller reuse one string for several cases.
std::string Swapped(const std::u16string& units, std::u16string& storage) {
  storage.clear();
  // The shift works on an int, so the cast has to drop the upper bits: 0x20AC becomes 0x20AC20,
  // then 0xAC20.
  for (const char16_t unit : units) storage += static_cast<char16_t>(unit << 8 | unit >> 8);
  std::string bytes;
  FromUTF16(storage.data(), storage.size(), bytes, true);
  return bytes;
}

TEST(Uni, ConvertsWholeTexts) {
  // Long runs of ASCII take another way than the characters between them.
  const std::string ascii(37, 'x');
  const std::u16string ascii16(37, u'x');
  const struct {
    std::string utf8;
    std::u16string utf16;
  } cases[] = {
      {"", u""},
      {"\xE2\x82\xAC", u"\u20AC"},
      {"\xF0\x9F\x98\x80", u"\U0001F600"},
      {"\x7F\xC2\x80\xDF\xBF\xE0\xA0\x80\xEF\xBF\xBF\xF4\x8F\xBF\xBF",
       u"\u007F\u0080\u07FF\u0800\uFFFF\U0010FFFF"},
      {ascii + "\xC3\xA9" + ascii + "\xE2\x82\xAC", ascii16 + u"\u00E9" + ascii16 + u"\u20AC"},
  };
  for (const auto& c : cases) {
    // The old content must be replaced, also when the input is empty.
    std::u16string utf16 = u"old";
    ToUTF16Native(c.utf8.data(), c.utf8.size(), utf16);
    EXPECT_EQ(utf16, c.utf16) << c.utf8;
    std::string utf8 = "old";
    FromUTF16Native(c.utf16.data(), c.utf16.size(), utf8);
    EXPECT_EQ(utf8, c.utf8);
    std::u16string storage;
    EXPECT_EQ(Swapped(c.utf16, storage), c.utf8);
  }
  const std::u32string text = U"a\u20AC\U0001F600";
  std::string utf8;
  FromUTF32(text.data(), text.size(), utf8, false);
  EXPECT_EQ(utf8, "a\xE2\x82\xAC\xF0\x9F\x98\x80");
  // U+20AC with its four bytes reversed.
  const char32_t swapped = 0xAC200000;
  FromUTF32(&swapped, 1, utf8, true);
  EXPECT_EQ(utf8, "\xE2\x82\xAC");
}

TEST(Uni, AcceptsOverlongForms) {
  std::u16string utf16;
  // Two bytes that encode U+0000, which would fit in one; the result is a single zero unit.
  ToUTF16Native("\xC0\x80", 2, utf16);
  EXPECT_EQ(utf16, u"\0"s);
}

TEST(Uni, RefusesMalformedUTF8Hostile) {
  const std::string decoder = "flx::Uni::CodePoint_from_UTF8_Multi|";
  const std::string incomplete = "flx::Uni::ToUTF16Native|writeCount>0|Incomplete Unicode at end of string";
  const std::string bad_length =
      decoder + "!((bytesNeeded < 2) || (bytesNeeded > 4))|Invalid UTF8 sequence length";
  const std::string bad_data = decoder + "!( (inUnit & UInt8(0xC0)) != UInt8(0x80) )|Invalid UTF8 data";
  // A character cut off at the end is noticed by ToUTF16Native, because the last step writes
  // nothing; the other failures come from the decoder. ED A0 80 decodes to 0xD800, a surrogate,
  // and F4 90 80 80 to 0x110000, one past the last code point.
  const struct {
    std::string utf8, failure;
  } cases[] = {
      {"\xE2\x82", incomplete},
      {"abc\xF0", incomplete},
      {"\x80", bad_length},
      {"\xFF", bad_length},
      {"\xF8\x80\x80\x80\x80", bad_length},
      {"\xC3(", bad_data},
      {"\xED\xA0\x80", decoder + "!((0xD800 <= cp) && (cp <= 0xDFFF))|Bad UTF8 code point"},
      {"\xF4\x90\x80\x80", decoder + "cp <= 0x10FFFF|UTF8 codepoint is out of range"},
  };
  for (const auto& c : cases) {
    std::u16string utf16;
    EXPECT_EQ(FailureOf([&] { ToUTF16Native(c.utf8.data(), c.utf8.size(), utf16); }), c.failure);
  }
}

TEST(Uni, RefusesUnpairedSurrogatesInBothOrders) {
  const std::string leading = "|hiUnit <= 0xDBFF|Bad UTF16 - leading low surrogate";
  const std::string missing = "|!((loUnit < 0xDC00) || (0xDFFF < loUnit))|Bad UTF16 - missing low surrogate";
  // A low surrogate in first place fails on its own, a high one on the unit that follows it, even
  // if that is another high one.
  const struct {
    std::u16string utf16;
    std::string failure;
  } cases[] = {{{0xDC00}, leading}, {{0xD800, u'A'}, missing}, {{u'a', 0xD800, 0xD800}, missing}};
  std::string utf8;
  std::u16string storage;
  for (const auto& c : cases) {
    EXPECT_EQ(FailureOf([&] { FromUTF16Native(c.utf16.data(), c.utf16.size(), utf8); }),
              "flx::Uni::CodePoint_from_UTF16Nat_Surrogate" + c.failure);
    EXPECT_EQ(FailureOf([&] { Swapped(c.utf16, storage); }),
              "flx::Uni::CodePoint_from_UTF16Swp_Surrogate" + c.failure);
  }
  // With nothing after it, a high surrogate counts as incomplete rather than unpaired, so the
  // caller reports it and not the surrogate function.
  const char16_t last = 0xD800;
  EXPECT_EQ(FailureOf([&] { FromUTF16Native(&last, 1, utf8); }),
            "flx::Uni::FromUTF16Native|writeCount>0|Incomplete Unicode at end of string");
}

TEST(Uni, RefusesCodePointsThatDoNotExist) {
  std::string utf8;
  char16_t units[2];
  const auto from_utf32 = [&utf8](char32_t cp) { FromUTF32(&cp, 1, utf8, false); };
  EXPECT_EQ(FailureOf([&] { from_utf32(0x110000); }),
            "flx::Uni::CodePoint_to_UTF8_Multi|cpIn <= 0x10FFFF|UTF32 codepoint is out of range");
  EXPECT_EQ(FailureOf([&] { from_utf32(0xD800); }),
            "flx::Uni::CodePoint_to_UTF8_Multi|!((0xD800 <= cpIn) && (cpIn <= 0xDFFF))|Bad UTF32 codepoint");
  // Values past the range are refused in the surrogate helper, surrogates themselves in the
  // calling function, hence the two function names.
  EXPECT_EQ(FailureOf([&] { CodePoint_to_UTF16Nat(0x110000, units, 2); }),
            "flx::Uni::CodePoint_to_UTF16Nat_Surrogate|cpIn <= 0x10FFFF|UTF32 codepoint is out of range");
  EXPECT_EQ(FailureOf([&] { CodePoint_to_UTF16Swp(0x110000, units, 2); }),
            "flx::Uni::CodePoint_to_UTF16Swp_Surrogate|cpIn <= 0x10FFFF|Bad UTF32 - out of range");
  EXPECT_EQ(FailureOf([&] { CodePoint_to_UTF16Nat(0xDC00, units, 2); }),
            "flx::Uni::CodePoint_to_UTF16Nat|false|Bad UTF32 - surrogate code point");
  EXPECT_EQ(FailureOf([&] { CodePoint_to_UTF16Swp(0xDC00, units, 2); }),
            "flx::Uni::CodePoint_to_UTF16Swp|false|Bad UTF32 - surrogate code point");
}

// The code points of a text, through every other encoding and back.
TEST(Uni, ChunkConvertersAgree) {
  // One character for each length in UTF-8 and a last z: 1 + 2 + 3 + 4 + 1 gives 11 bytes, against
  // 6 units in UTF-16 and 5 in UTF-32. The buffers below have exactly these sizes.
  const std::u32string text = U"A\u00E9\u20AC\U0001F600z";
  char32_t swapped32[5], back32[5];
  char16_t utf16[6], swapped16[6];
  std::uint8_t utf8[11], back8[11];
  const auto is = [](Progress step, std::size_t read, std::size_t written) {
    return step.read == read && step.written == written;
  };
  // The order of the calls matters: each one reads what an earlier one wrote, and the buffers are
  // reused. A wrong step therefore also spoils the comparisons with the text.
  EXPECT_TRUE(is(UTF32Nat_to_UTF16Nat(text.data(), 5, utf16, 6), 5, 6));
  EXPECT_TRUE(is(UTF16Nat_to_UTF32Swp(utf16, 6, swapped32, 5), 6, 5));
  // 0x0001F600 with its bytes reversed, which proves that the intermediate form is really swapped
  // and not native on both sides.
  EXPECT_EQ(swapped32[3], 0x00F60100U);
  EXPECT_TRUE(is(UTF32Swp_to_UTF16Swp(swapped32, 5, swapped16, 6), 5, 6));
  EXPECT_EQ(swapped16[2], 0xAC20);
  EXPECT_TRUE(is(UTF16Swp_to_UTF8(swapped16, 6, utf8, 11), 6, 11));
  EXPECT_TRUE(is(UTF8_to_UTF32Nat(utf8, 11, back32, 5), 11, 5));
  EXPECT_EQ(std::u32string(back32, 5), text);
  EXPECT_TRUE(is(UTF32Nat_to_UTF16Swp(back32, 5, swapped16, 6), 5, 6));
  EXPECT_TRUE(is(UTF16Swp_to_UTF32Swp(swapped16, 6, swapped32, 5), 6, 5));
  EXPECT_TRUE(is(UTF32Swp_to_UTF8(swapped32, 5, back8, 11), 5, 11));
  EXPECT_TRUE(is(UTF8_to_UTF16Swp(back8, 11, swapped16, 6), 11, 6));
  EXPECT_TRUE(is(UTF16Swp_to_UTF32Nat(swapped16, 6, back32, 5), 6, 5));
  EXPECT_TRUE(is(UTF8_to_UTF32Swp(back8, 11, swapped32, 5), 11, 5));
  EXPECT_TRUE(is(UTF32Swp_to_UTF16Nat(swapped32, 5, utf16, 6), 5, 6));
  EXPECT_TRUE(is(UTF16Nat_to_UTF32Nat(utf16, 6, back32, 5), 6, 5));
  EXPECT_EQ(std::u32string(back32, 5), text);
}

TEST(Uni, NeverSplitsACharacter) {
  const std::uint8_t utf8[] = {'a', 0xF0, 0x9F, 0x98, 0x80};
  char16_t units[2];
  // The character needs two units and there is room for one, so nothing is read or written.
  Progress step = UTF8_to_UTF16Nat(utf8 + 1, 4, units, 1);
  EXPECT_EQ(step.read + step.written, 0U);
  // The a takes one unit and the other is left empty, since it can't hold the pair.
  step = UTF8_to_UTF16Nat(utf8, 5, units, 2);
  EXPECT_EQ(step.read, 1U);
  EXPECT_EQ(step.written, 1U);
}

TEST(Uni, LowerCaseOffsets) {
  const struct {
    char32_t upper;
    // The capital minus its small letter, so it is negative where the small letter comes later: A
    // is 65 - 97 = -32. U+0130 is 304 and i is 105, which gives 199. 0 means no mapping, also for
    // surrogates and values out of range.
    std::int32_t offset;
  } cases[] = {{'A', -32},     {'Z', -32},     {'[', 0},       {'a', 0},       {0xC0, -32},    {0xD7, 0},
               {0xDF, 0},      {0x100, -1},    {0x101, 0},     {0x130, 199},   {0x1C4, -2},    {0x1C5, -1},
               {0x1E9E, 7615}, {0x2126, 7517}, {0x212A, 8383}, {0x212B, 8262}, {0x10400, -40}, {0x10427, -40},
               {0x10428, 0},   {0x118A0, -32}, {0x13A0, 0},    {0xA7AE, 0},    {0x1C90, 0},    {0x1E900, 0},
               {0xD800, 0},    {0x110000, 0}};
  for (const auto& c : cases) EXPECT_EQ(UpperToLowerOffset(c.upper), c.offset) << static_cast<int>(c.upper);
  int mapped = 0;
  for (char32_t cp = 0; cp < 0x20000; ++cp) mapped += UpperToLowerOffset(cp) != 0;
  // Unicode 7.0 has this many.
  EXPECT_EQ(mapped, 1092);
}

TEST(Uni, Ligatures) {
  // Only the unit pointed at is decomposed. One that is no known ligature comes back unchanged, as
  // x and 0xFB07 do.
  const char16_t units[] = {0xFB05, 0xFB03, u'x', 0xFB07};
  EXPECT_EQ(DecomposeLigature(units), u"\u017Ft");
  EXPECT_EQ(DecomposeLigature(units + 1), u"ffi");
  EXPECT_EQ(DecomposeLigature(units + 2), u"x");
  EXPECT_EQ(DecomposeLigature(units + 3), u"\uFB07");
  EXPECT_EQ(ComposeLigature(u"ffi"), 0xFB03);
  EXPECT_EQ(ComposeLigature(u"\u0574\u056D"), 0xFB17);
  // The whole text has to match: "ffi" with an x after it gives 0.
  EXPECT_EQ(ComposeLigature(u"ffix"), 0);
  EXPECT_EQ(ComposeLigature(u"f"), 0);
}

TEST(Uni, DetectsCharSets) {
  // Mixed texts show that some scripts outrank others. U+0430 with Greek gives 204, not the 161 of
  // Greek alone, and U+05D0 with U+0430 gives 177. U+4E00 gives 128 after an a, but 0 together
  // with U+E000.
  const struct {
    std::u16string text;
    int char_set;
  } cases[] = {{u"", 0},
               {u"abc", 1},
               {u"\u015F", 238},
               {u"\u011F", 162},
               {u"\u0101", 186},
               {u"\u01A0", 163},
               {u"\u3042\uAC00", 129},
               {u"\u3105\u4E00", 136},
               {u"a\u4E00", 128},
               {u"\u0430\u0391", 204},
               {u"\u05D0\u0430", 177},
               {u"\u0627", 178},
               {u"\u03B1", 161},
               {u"\u0E01", 222},
               {u"\u4E00\uE000", 0},
               {u"\u2200", 0}};
  for (const auto& c : cases) EXPECT_EQ(DetectCharSet(c.text).char_set, c.char_set);

  const CharSetResult result = DetectCharSet(u"a\u20AC\u08FF");
  // Three characters set two flags, so one of them adds none of its own.
  EXPECT_EQ(std::count(result.blocks.begin(), result.blocks.end(), true), 2);
  EXPECT_TRUE(result.blocks[0] && result.blocks[50]);
}

TEST(Uni, TellsRightToLeftCharacters) {
  for (char16_t unit : {0x05D0, 0x0627, 0x0750, 0xFB50, 0xFEFC}) {
    EXPECT_TRUE(Common::IsRightToLeftChar(unit)) << static_cast<int>(unit);
  }
  // Neighbours of the accepted ranges: 0x0700 and 0x0780 lie on either side of 0x0750, and 0xFE00
  // between 0xFB50 and 0xFEFC. 0xD83D is half of a surrogate pair.
  for (char16_t unit : {0x0041, 0x0700, 0x0780, 0xD83D, 0xFE00, 0xFF00}) {
    EXPECT_FALSE(Common::IsRightToLeftChar(unit)) << static_cast<int>(unit);
  }
}

}  // namespace
}  // namespace flx::Uni
