/*
 * Drives XMLParser as a pull parser: Advance moves to the next element at the target depth, and
 * the client raises that depth to enter an element and lowers it to come back. Walk does this
 * recursively and turns a document into a string, which most comparisons use. TextParser supplies
 * the input from a string, and RecordingParser also overrides the handlers to show what subclasses
 * are told. The failure tests expect parse errors as Common::Exception and a subclass's own
 * exceptions unchanged.
 */
#include "XML/XMLParser.h"

#include <gtest/gtest.h>

#include <stdexcept>

#include "Common/Exception.h"
#include "Filters/IO/ExtBufInputFilter.h"

namespace flx::XML {
namespace {

// The reader and its text in one.
class TextParser : private Filters::ExtBufInputFilter, public XMLParser {
public:
  // The filter is the first base, so it is already constructed when XMLParser receives the
  // reference to it. Swapping the bases would hand over an unconstructed reader.
  explicit TextParser(std::string_view text)
      : ExtBufInputFilter({reinterpret_cast<const std::uint8_t*>(text.data()), text.size()}),
        XMLParser(*this, "/part.xml") {}
};

// Walks the tree as readers do: into each element, and back.
std::string Walk(XMLParser& parser) {
  // One call covers one level: Advance returns false when the level ends, and that ends the
  // recursion too.
  std::string tree;
  while (parser.Advance()) {
    tree += parser.GetElementName();
    for (const char* const* attribute = parser.GetAttributes(); *attribute; attribute += 2) {
      tree += std::string(" ") + attribute[0] + "=" + attribute[1];
    }
    // For an element at depth 1 the target becomes 2 while its children are walked, then 1 again
    // for its siblings. The way back uses the target depth, since the inner walk leaves that
    // balanced but has moved on from the current element.
    parser.SetTargetDepth(parser.GetElementDepth() + 1);
    tree += "(" + Walk(parser) + ")";
    parser.SetTargetDepth(parser.GetTargetDepth() - 1);
  }
  return tree;
}

std::string FailureOf(XMLParser& parser) {
  try {
    Walk(parser);
  } catch (const Common::Exception& e) {
    return e.GetFunction() + "|" + e.GetCondition() + "|" + e.GetMessage();
  }
  return "none";
}

TEST(XMLParser, WalksTheTree) {
  // Long runs of blanks between the tags must neither show up as elements nor end a level early.
  const std::string blanks(9000, ' ');
  const struct {
    std::string xml, tree;
  } cases[] = {
      {"<a><b/><c x='1' y='&lt;'/></a>", "a(b()c x=1 y=<())"},
      {"<a><b><x/></b><c><d/></c></a>", "a(b(x())c(d()))"},
      {"<a><b></b>text<c>more</c></a>", "a(b()c())"},
      {"<a/>", "a()"},
      {"<a xmlns='urn:n' xmlns:p='urn:p'><b/><p:c p:x='1' y='2'/></a>",
       "urn:n@a(urn:n@b()urn:p@c urn:p@x=1 y=2())"},
      {"<a>" + blanks + "<b/>" + blanks + "<c>" + blanks + "</c></a>" + blanks, "a(b()c())"},
      {"<!DOCTYPE a [<!ENTITY e '<b/><c><d/></c>'>]><a>&e;<f/></a>", "a(b()c(d())f())"},
  };
  for (const auto& c : cases) {
    TextParser parser(c.xml);
    EXPECT_EQ(Walk(parser), c.tree) << c.xml;
    EXPECT_FALSE(parser.Advance());
  }
}

TEST(XMLParser, SkipsWhatTheClientDoesNotEnter) {
  TextParser parser("<a><b><x/><y><z/></y></b><c/></a>");
  ASSERT_TRUE(parser.Advance());
  EXPECT_FALSE(parser.IsEmptyElement());
  // Depth 1 asks for the children of a. As the target is not raised again at b, the next Advance
  // passes over x, y and z and stops at c.
  parser.SetTargetDepth(1);
  ASSERT_TRUE(parser.Advance());
  EXPECT_STREQ(parser.GetElementName(), "b");
  ASSERT_TRUE(parser.Advance());
  EXPECT_STREQ(parser.GetElementName(), "c");
  EXPECT_EQ(parser.GetElementDepth(), 1);
  EXPECT_TRUE(parser.IsEmptyElement());
  EXPECT_FALSE(parser.Advance());
  EXPECT_TRUE(parser.IsLevelEnded());
  EXPECT_EQ(parser.GetPartName(), "/part.xml");
}

TEST(XMLParser, RefusesDamagedFilesHostile) {
  for (const char* xml : {"<a><b>", "", "<a></b>", "<a>\x01</a>", "plain text", "<a/><b/>"}) {
    TextParser parser(xml);
    EXPECT_EQ(FailureOf(parser), "flx::XML::XMLParser::Advance|false|XML Parsing error") << xml;
  }
}

TEST(XMLParserHostile, KeepsNoEndlessTag) {
  const std::string xml = "<a b='" + std::string(std::size_t{65} << 20, ' ') + "'/>";
  TextParser parser(xml);
  EXPECT_THROW(parser.Advance(), Common::Exception);
}

class RecordingParser : public TextParser {
public:
  using TextParser::TextParser;
  std::string m_events;

protected:
  void StartElement(const char* name, const char** attributes) override {
    XMLParser::StartElement(name, attributes);
    // The throw comes before the name is recorded, so a refused element leaves no trace in
    // m_events.
    if (std::string_view(name) == "bad") throw std::runtime_error("no such element");
    m_events += std::string("<") + name;
  }
  void EndElement(const char* name) override {
    XMLParser::EndElement(name);
    m_events += std::string(">") + name;
  }
  void CharacterData(std::string_view text) override { m_events += text; }
  void StartNamespace(const char* prefix, const char* uri) override {
    // The default namespace arrives with a null prefix, which must not be appended to a string.
    m_events += std::string("+") + (prefix ? prefix : "") + "=" + uri;
  }
  void EndNamespace(const char* prefix) override { m_events += std::string("-") + (prefix ? prefix : ""); }
};

TEST(XMLParser, TellsSubclassesEverything) {
  RecordingParser parser("<a>x<b xmlns:p='urn:p'>y</b><c xmlns='urn:c'/></a>");
  Walk(parser);
  // A namespace starts before the element that declares it and ends after it: "+p=urn:p" precedes
  // "<b", and "-p" follows ">b". The lone "-" before ">a" is the end of the default namespace.
  EXPECT_EQ(parser.m_events, "<ax+p=urn:p<by>b-p+=urn:c<urn:c@c>urn:c@c->a");
}

TEST(XMLParser, PassesExceptionsOfSubclassesOn) {
  RecordingParser parser("<a><bad/><c/></a>");
  ASSERT_TRUE(parser.Advance());
  EXPECT_THROW(parser.Advance(), std::runtime_error);
  // The failure sticks: a further call throws again and does not go on to c.
  EXPECT_THROW(parser.Advance(), std::runtime_error);
  EXPECT_EQ(parser.m_events, "<a");
}

TEST(XMLParser, ReadsFromAReader) {
  const std::string text = "junk<a/>";
  Filters::ExtBufInputFilter filter({reinterpret_cast<const std::uint8_t*>(text.data()), text.size()});
  Filters::FilterReader reader(filter);
  // Four reads take "junk" away, so parsing has to begin at the reader's present position.
  for (int i = 0; i < 4; ++i) reader.Get();
  XMLParser parser(&reader);
  EXPECT_EQ(Walk(parser), "a()");
}

}  // namespace
}  // namespace flx::XML
