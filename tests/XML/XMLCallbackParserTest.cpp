/*
 * Checks the order and content of the callbacks that XMLCallbackParser makes while it parses a
 * whole text. Recorder overrides the callbacks and appends what it is told to one string, which
 * the tests compare after ParseImpl returns. Broken XML has to end in a Common::Exception, while
 * an exception thrown by a callback has to arrive with its own type.
 */
#include "XML/XMLCallbackParser.h"

#include <gtest/gtest.h>

#include <stdexcept>
#include <string>

#include "Common/Exception.h"
#include "Filters/CodecTestTools.h"

namespace flx::XML {
namespace {

class Recorder final : public XMLCallbackParser {
public:
  explicit Recorder(std::string_view text)
      : XMLCallbackParser(Filters::Source({text.begin(), text.end()}, 5000)) {}

  std::string m_events;

private:
  void StartElement(const char* name, const char* const* attributes) override {
    if (std::string(name) == "fail") throw std::runtime_error("callback");
    m_events += std::string("<") + name;
    // The array alternates names and values and ends with a null name, hence the step of two.
    for (; *attributes; attributes += 2) m_events += std::string(" ") + attributes[0] + "=" + attributes[1];
    m_events += ">";
  }
  void EndElement(const char* name) override { m_events += std::string("</") + name + ">"; }
  void CharacterData(std::string_view text) override { m_events += text; }
  void InternalEntity(const char* name) override { m_events += std::string("!") + name; }
};

TEST(XMLCallbackParser, ReportsEverythingInOrder) {
  // With the three characters of "<a>" before it, the first run ends exactly at byte 8192 and the
  // second starts there.
  const std::string text(8192 - 3, 'x');
  // The UTF-16 text is given with its length of 10 because its zero bytes would end a C string.
  const struct {
    std::string xml, events;
  } cases[] = {
      {"<w:a x:b='1' xmlns:w='urn'>t&amp;<c/></w:a>", "<w:a x:b=1 xmlns:w=urn>t&<c></c></w:a>"},
      {"<a>" + text + text + "</a>", "<a>" + text + text + "</a>"},
      {"<!DOCTYPE a [<!ENTITY in 'x'><!ENTITY out SYSTEM 'y'>]><a>&out;</a>", "!in<a></a>"},
      {std::string("\xFF\xFE<\0a\0/\0>\0", 10), "<a></a>"},
  };
  for (const auto& c : cases) {
    Recorder parser(c.xml);
    parser.ParseImpl();
    EXPECT_EQ(parser.m_events, c.events);
  }
}

TEST(XMLCallbackParser, Fails) {
  for (const char* xml : {"", "<a>", "<a/>b", "<a>&none;</a>", "<a></b>"}) {
    Recorder parser(xml);
    EXPECT_THROW(parser.ParseImpl(), Common::Exception) << xml;
  }
  Recorder parser("<a><fail/></a>");
  EXPECT_THROW(parser.ParseImpl(), std::runtime_error);
}

TEST(XMLCallbackParserHostile, KeepsNoEndlessTag) {
  constexpr std::size_t too_much = std::size_t{65} << 20;
  Recorder parser("<a b='" + std::string(too_much, ' ') + "'/>");
  EXPECT_THROW(parser.ParseImpl(), Common::Exception);
}

}  // namespace
}  // namespace flx::XML
