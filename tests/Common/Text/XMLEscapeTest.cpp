#include "Common/Text/XMLEscape.h"

#include <gtest/gtest.h>

#include "Common/Text/UString.h"

namespace flx::Common {
namespace {

using namespace std::string_literals;

TEST(XMLEscape, SingleCharacters) {
  const struct {
    unsigned code;
    const char* escaped;
  } cases[] = {{'A', "A"},
               {'\'', "'"},
               {'"', "&quot;"},
               {'&', "&amp;"},
               {'<', "&lt;"},
               {'>', "&gt;"},
               {0x09, "&#x09;"},
               {0x7F, "&#x7F;"},
               {0xE9, "&#xE9;"},
               {0xFF, "&#x00FF;"},
               {0x20AC, "&#x20AC;"},
               {0xFFFF, "&#x00FFFF;"},
               {0xD83D, "&#xD83D;"},
               {0x1F600, "&#x01F600;"},
               {0xFFFFFFFF, "&#xFFFFFFFF;"}};
  for (const auto& c : cases) {
    char buffer[13];
    XMLEscapeChar(c.code, buffer);
    EXPECT_STREQ(buffer, c.escaped);
  }
}

TEST(XMLEscape, CodePointsBecomeReferences) {
  EXPECT_EQ(XMLEscapeCodePoints(u"a<\u00E9\U0001F600\n"), "a&lt;&#xE9;&#x1F600;&#x0A;");
  const char16_t unfit[] = {0xD83D, u'a', 0xDE00, 1, 0, 0xFFFE, 0xFFFF, 0xD83D};
  EXPECT_EQ(XMLEscapeCodePoints({unfit, 8}), "\ta\t\t\t\t\t\t");
}

TEST(XMLEscape, Utf8Text) {
  EXPECT_EQ(XMLEscape("a<b & \"c\" 'd' > \x01\t\r\n\xC3\xA9"),
            "a&lt;b &amp; &quot;c&quot; 'd' &gt; \t\t\r\n\xC3\xA9");
  const char16_t text[] = {u'\t', u'\n', u'\r', 1, 0xFFFE, 0xE9, 0xD83D, 0xDE00, 0xD83D, u'<'};
  EXPECT_EQ(UStringToXMLUtf8(UString(text, 10)), "\t\n\r\t\t\xC3\xA9\xF0\x9F\x98\x80\t<");
  EXPECT_EQ(XMLEscapeUString(UString(text, 10)), "\t\n\r\t\t\xC3\xA9\xF0\x9F\x98\x80\t&lt;");
}

TEST(XMLEscape, TextBecomesPDFText) {
  const struct {
    std::string xml, pdf;
  } cases[] = {{"a\xE2\x82\xAC", "a\xA0"}, {"\xC4\x80", "\xFE\xFF\x01\0"s}, {"ab\0c"s, "ab"}, {"", ""}};
  for (const auto& c : cases) {
    std::string text = c.xml;
    XMLTextToPDFText(text);
    EXPECT_EQ(text, c.pdf);
  }
}

}  // namespace
}  // namespace flx::Common
