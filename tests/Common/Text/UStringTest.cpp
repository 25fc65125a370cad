/*
 * Takes UString through its life: reading bytes in a given source encoding, editing the UTF-16
 * units, and writing ASCII, UTF-8, UTF-32 or PDF text. Two helpers turn a failure and a PDF
 * conversion into strings, so that the tests can compare them in one line. The writers that take a
 * buffer are also tried with too little room, where they differ in whether a character may be
 * split. The last test joins reading and writing by sending each unit that PDFDocEncoding can hold
 * through both.
 */
#include "Common/Text/UString.h"

#include <gtest/gtest.h>

#include <sstream>
#include <stdexcept>

#include "Common/Exception.h"

namespace flx {
namespace {

// Gives "condition|message" of the exception, or "none". The length is signed so that negative
// sizes can be passed.
std::string FailureOf(const char* bytes, std::ptrdiff_t length, int encoding) {
  try {
    UString(bytes, length, static_cast<UString::SourceEncoding>(encoding));
  } catch (const Common::Exception& e) {
    EXPECT_EQ(e.GetFunction(), "flx::IMPL_FLX_UStringAssignAscii");
    return e.GetCondition() + "|" + e.GetMessage();
  }
  return "none";
}

// The filler # beyond the returned size is cut off, so a wrong count shows up in the comparison.
std::string PDFText(const std::u16string& units, std::size_t capacity = 100) {
  std::string bytes(capacity, '#');
  bytes.resize(UString(units).ConvertToPDFText(reinterpret_cast<std::uint8_t*>(bytes.data()), capacity));
  return bytes;
}

TEST(UString, ReadsEachSourceEncoding) {
  using namespace std::string_literals;
  // With e_bytes a NUL ends the reading but not the length: five bytes give A, B and three zero
  // units. In PDF text an odd last byte is dropped, and a language code between two escape
  // characters is skipped. After enUS one escape is left over and stays in the text.
  const struct {
    const char* name;
    UString::SourceEncoding encoding;
    // Rows with embedded zeros need the s suffix to keep their length. Some literals are split
    // because \x1B would otherwise swallow the e of "en" as another hex digit.
    std::string bytes;
    std::u16string units;
  } cases[] = {
      {"bytes end at NUL, the length stays", UString::e_bytes, "AB\0CD"s, u"AB\0\0\0"s},
      {"bytes are Latin-1", UString::e_bytes_counted, "\x80\xFF", u"\u0080\u00FF"},
      {"PDFDoc specials", UString::e_pdfdoc, "\x18\x80\xA0\x9E\x09", u"\u02D8\u2022\u20AC\u017E\t"},
      {"PDFDoc undefined", UString::e_pdfdoc, "\x01\x7F\x9F\xAD", u"\uFFFD\uFFFD\uFFFD\uFFFD"},
      {"WinAnsi", UString::e_winansi, "\x80\x81\x99\xE9", u"\u20AC\uFFFD\u2122\u00E9"},
      {"text, big-endian", UString::e_pdftext, "\xFE\xFF\x00\x41\x20"s, u"A"},
      {"text, little-endian", UString::e_pdftext, "\xFF\xFE\x41\x00"s, u"A"},
      {"text, UTF-8", UString::e_pdftext, "\xEF\xBB\xBFZo\xC3\xAB \xC3(", u"Zo\u00EB \uFFFD("},
      {"text with a language within", UString::e_pdftext,
       "\xEF\xBB\xBF"
       "A\x1B"
       "en\x1B"
       "B\x1B"
       "enUS\x1B\x1B"
       "C",
       u"AB\u001BC"},
      {"text, PDFDoc", UString::e_pdftext, "AB\x80", u"AB\u2022"},
      {"UTF-16BE with mark", UString::e_utf16be, "\xFE\xFF\x20\xAC", u"\u20AC"},
      {"UTF-16BE takes FF FE as data", UString::e_utf16be, "\xFF\xFE\x00\x41"s,
       u"\uFFFE"
       u"A"},
      {"UTF-16BE ends at a zero unit", UString::e_utf16be, "\0A\0\0\0B"s, u"A\0\0"s},
      {"UTF-8", UString::e_utf8, "A\xE2\x82\xAC\xF0\x9F\x98\x80", u"A\u20AC\U0001F600"},
      {"unknown", static_cast<UString::SourceEncoding>(9), "AB", u""},
      {"empty", UString::e_pdftext, "", u""},
  };
  for (const auto& c : cases) EXPECT_EQ(UString(c.bytes, c.encoding).Units(), c.units) << c.name;
  // For UTF-8 a length of -1 means up to the NUL; for PDFDoc the same value is refused below.
  EXPECT_EQ(UString("AB", -1, UString::e_utf8).Units(), u"AB");
  // A null pointer is accepted with length 0, unlike with length 3.
  EXPECT_TRUE(UString(static_cast<const char*>(nullptr), 0, UString::e_bytes).IsEmpty());
}

TEST(UString, RefusesBadBuffers) {
  EXPECT_EQ(FailureOf(nullptr, 3, UString::e_utf8), "buf|");
  EXPECT_EQ(FailureOf("A", -1, UString::e_pdfdoc), "buf_sz>-1|Buffer size is negative");
  EXPECT_EQ(FailureOf("A", -2, UString::e_bytes), "buf_sz>-1|Buffer size is negative");
  // e_utf8 throws on the very bytes that e_pdftext replaces by U+FFFD.
  EXPECT_THROW(UString("\xC3(", UString::e_utf8), Common::Exception);
}

TEST(UString, SubStrClipsTheCountOnly) {
  const UString text(u"abcd");
  EXPECT_EQ(text.SubStr(1, 2), UString(u"bc"));
  EXPECT_EQ(text.SubStr(2, 9), UString(u"cd"));
  // A count of -1 takes the rest of the text.
  EXPECT_EQ(text.SubStr(1, -1), UString(u"bcd"));
  // The start may equal the length, which gives an empty text; 5 is one too far and throws.
  EXPECT_EQ(text.SubStr(4, 1), UString());
  for (const int start : {5, -1}) {
    try {
      text.SubStr(start, 1);
      ADD_FAILURE() << start;
    } catch (const std::out_of_range& e) {
      EXPECT_STREQ(e.what(), "invalid string position");
    }
  }
}

TEST(UString, AssignsPartsOfItself) {
  UString text(u"a somewhat longer text");
  // The source lies inside the text being replaced, so it must not be lost before it is copied.
  // The second call gives no length and reads up to the terminating zero.
  text.AssignUnits(text.GetBuffer() + 2, 8);
  EXPECT_EQ(text, UString(u"somewhat"));
  text.AssignUnits(text.GetBuffer() + 4);
  EXPECT_EQ(text, UString(u"what"));
}

TEST(UString, RefusesImpossibleLengths) {
  EXPECT_THROW(UString(u"a", static_cast<std::size_t>(-1)), std::length_error);
}

TEST(UString, LowersWithoutTheLocale) {
  // U+0130 becomes a plain i, while U+10400, stored as two surrogates, stays as it is.
  UString text(u"\u00C0B\U00010400\u0130");
  text.ToLower();
  EXPECT_EQ(text.Units(), u"\u00E0b\U00010400i");
}

TEST(UString, EscapesForAscii) {
  const UString text(u"A\u00E9\u20AC\u007F");
  EXPECT_EQ(text.ConvertToAscii(), "A\\U00E9\\U20AC\x7F");
  std::ostringstream stream;
  stream << text;
  EXPECT_EQ(stream.str(), text.ConvertToAscii());
  char small[12];
  // "A" and the first escape take 7 characters. The next escape needs 6 more, which is past 12, so
  // it is left out whole.
  EXPECT_EQ(text.ConvertToAscii(small, sizeof small), 7U);
}

TEST(UString, ConvertsToUtf8AndUtf32) {
  const UString text(u"\u00E9\U0001F600");
  EXPECT_EQ(text.ConvertToUtf8(), "\xC3\xA9\xF0\x9F\x98\x80");
  // Without a buffer the call returns the size needed.
  EXPECT_EQ(text.ConvertToUtf8(nullptr, 0), 6U);
  char small[4];
  // The first character takes 2 bytes and the second 4, so a count of 4 means the output ends
  // inside the second.
  EXPECT_EQ(text.ConvertToUtf8(small, sizeof small), 4U);
  EXPECT_EQ(text.ConvertToUtf32(), U"\u00E9\U0001F600");

  // A high surrogate without its partner becomes 0x81 and takes the next unit with it, so the a of
  // the second row is lost. A lone low surrogate passes through. The last row is a valid pair:
  // 0x10000 + 0x3F * 0x400 + 0x3FE is 0x1FFFE.
  const struct {
    std::u16string units;
    std::u32string code_points;
  } damaged[] = {
      {{u'a', 0xD800}, {U'a', 0x81}},
      {{0xD800, u'a', u'b'}, {0x81, U'b'}},
      {{0xDC00, u'a'}, {0xDC00, U'a'}},
      {{0xD83F, 0xDFFE}, {0x1FFFE}},
  };
  for (const auto& c : damaged) EXPECT_EQ(UString(c.units).ConvertToUtf32(), c.code_points);
}

TEST(UString, WritesPDFText) {
  using namespace std::string_literals;
  // One byte per character is used where PDFDocEncoding has them all. Otherwise the whole text
  // becomes UTF-16BE with a mark, also when its single bytes would begin like a mark and be read
  // back as another encoding.
  const struct {
    const char* name;
    std::u16string units;
    std::string bytes;
  } cases[] = {
      {"PDFDoc", u"A\u20AC\u2022\u0178\u00FF", "A\xA0\x80\x98\xFF"},
      {"beyond PDFDoc", u"A\u0100", "\xFE\xFF\0A\1\0"s},
      {"undefined in PDFDoc", u"\u00AD", "\xFE\xFF\0\xAD"s},
      {"zero unit", u"A\0"s, "\xFE\xFF\0A\0\0"s},
      {"looks like UTF-16BE", u"\u00FE\u00FF", "\xFE\xFF\0\xFE\0\xFF"s},
      {"looks like UTF-16LE", u"\u00FF\u00FEx", "\xFE\xFF\0\xFF\0\xFE\0x"s},
      {"looks like UTF-8", u"\u00EF\u00BB\u00BF", "\xFE\xFF\0\xEF\0\xBB\0\xBF"s},
      {"empty", u"", ""},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(PDFText(c.units), c.bytes) << c.name;
    EXPECT_EQ(UString(c.units).ConvertToPDFText(nullptr, 0), c.bytes.size()) << c.name;
  }
  // Room for 5 bytes holds the mark and one unit; the odd byte stays unused.
  EXPECT_EQ(PDFText(u"A\u0100", 5), "\xFE\xFF\0A"s);
  EXPECT_EQ(PDFText(u"\u0100", 1), "");
  EXPECT_EQ(PDFText(u"ABC", 2), "AB");
}

// Whatever PDFDocEncoding can write reads back as the same text.
TEST(UString, PDFDocEncodingIsReversible) {
  int defined = 0;
  // An int, since a char16_t could never reach 0x10000 and the loop wouldn't end.
  for (int unit = 0; unit < 0x10000; ++unit) {
    const int byte = Uni::ToPDFDocEncodingByte(static_cast<char16_t>(unit));
    if (byte < 0) continue;
    ++defined;
    EXPECT_EQ(UString(std::string(1, static_cast<char>(byte)), UString::e_pdfdoc).Units()[0], unit);
  }
  // 3 controls, 95 of ASCII, 94 of Latin-1 and 40 others.
  EXPECT_EQ(defined, 232);
}

}  // namespace
}  // namespace flx
