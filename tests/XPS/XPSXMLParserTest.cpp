/*
 * Checks that a reader of XPS markup sees one plain tree of elements, whatever markup
 * compatibility wraps around them. A Source holds the markup and the parser on it, and the first
 * Advance leads to the root. From there ChildElements walks the children of the current element,
 * and Outline does so at every level to make a string of the tree. All ChildElements share the one
 * parser, so each has to bring it back to its own level when it ends. The last tests cover joined
 * text and markup that is refused.
 */
#include "XPS/XPSXMLParser.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "Common/Exception.h"
#include "Filters/IO/MemoryFilter.h"

namespace flx::xps {
namespace {

// The prefix x is bound to the XPS namespace itself, so a Choice that requires x is understood,
// while new stands for a namespace that the parser doesn't know.
constexpr const char* s_namespaces =
    "xmlns='http://schemas.microsoft.com/xps/2005/06' xmlns:x='http://schemas.microsoft.com/xps/2005/06' "
    "xmlns:new='urn:new' ";
// Kept apart from the others so that a test can bind mc on an inner element instead of the root.
constexpr const char* s_compatibility =
    "xmlns:mc='http://schemas.openxmlformats.org/markup-compatibility/2006' ";

class Source {
public:
  // The parser is built on m_data before the markup is copied in. That works as long as it reads
  // nothing until the first Advance, and it needs m_data to be declared first.
  explicit Source(const std::string& markup) : m_data(markup.size(), true), m_parser(m_data, "/1.fpage") {
    std::copy(markup.begin(), markup.end(), m_data.Begin());
  }
  XPSXMLParser& GetParser() { return m_parser; }

private:
  Filters::MemoryFilter m_data;
  XPSXMLParser m_parser;
};

// The names of all elements, with those of their children in parentheses.
std::string Outline(XPSXMLParser& parser) {
  std::string names;
  for (ChildElements children(parser); children.Next();) {
    // The name has to be taken before the recursion, which moves the parser on to the children.
    names += parser.GetLocalName();
    const std::string inner = Outline(parser);
    names += inner.empty() ? " " : "(" + inner + ") ";
  }
  // Each name ends with a blank, so the last one goes: c with a child e, followed by d, gives
  // "c(e) d " and then "c(e) d".
  if (!names.empty()) names.pop_back();
  return names;
}

TEST(XPSXMLParser, ShowsWhatMarkupCompatibilitySelects) {
  // A Choice needs all the prefixes it requires, so 'x new' loses to the later 'x'. An understood
  // but empty Choice still gives way to the Fallback. ProcessContent replaces an element by its
  // children only inside the element that carries the attribute: within p the new:Extra vanishes
  // and leaves a, but behind p it shows as Extra(c).
  const struct {
    const char* name;
    std::string content, outline;
  } cases[] = {
      {"an understood choice",
       "<mc:AlternateContent><mc:Choice Requires='x'><a/><b/></mc:Choice><mc:Fallback><c/></mc:Fallback>"
       "</mc:AlternateContent><d/>",
       "a b d"},
      {"the second choice",
       "<mc:AlternateContent><mc:Choice Requires='x new'><a/></mc:Choice><mc:Choice Requires='x'><b/>"
       "</mc:Choice><mc:Choice><c/></mc:Choice></mc:AlternateContent><d/>",
       "b d"},
      {"the fallback, after an empty choice",
       "<mc:AlternateContent><mc:Choice Requires='x'/><mc:Fallback><c><e/></c></mc:Fallback>"
       "</mc:AlternateContent><d/>",
       "c(e) d"},
      {"nothing",
       "<mc:AlternateContent><mc:Choice Requires='new'><a/></mc:Choice></mc:AlternateContent>"
       "<mc:AlternateContent/><d/>",
       "d"},
      {"one inside another",
       "<mc:AlternateContent><mc:Choice><mc:AlternateContent><mc:Choice><a/></mc:Choice>"
       "</mc:AlternateContent><b/></mc:Choice></mc:AlternateContent><d/>",
       "a b d"},
      {"children of a processed element",
       "<p mc:ProcessContent='new:Extra'><new:Extra><a/></new:Extra><new:Other><b/></new:Other></p>"
       "<new:Extra><c/></new:Extra>",
       "p(a Other(b)) Extra(c)"},
      {"children of a processed namespace",
       "<p mc:ProcessContent='new:*'><q><new:One><new:Two><a/></new:Two></new:One></q><b/></p>", "p(q(a) b)"},
  };
  for (const auto& c : cases) {
    Source source(std::string("<root ") + s_namespaces + s_compatibility + ">" + c.content + "</root>");
    ASSERT_TRUE(source.GetParser().Advance());
    EXPECT_EQ(Outline(source.GetParser()), c.outline) << c.name;
  }
}

TEST(XPSXMLParser, EndsABindingWithItsElement) {
  // Here mc is bound on the AlternateContent itself and ends with it. The elements c and d behind
  // it must still be found as children of the root.
  Source source(std::string("<root ") + s_namespaces + "><mc:AlternateContent " + s_compatibility +
                "><mc:Choice Requires='x'><a/></mc:Choice><mc:Fallback><b/></mc:Fallback>"
                "</mc:AlternateContent><c/><d/></root>");
  ASSERT_TRUE(source.GetParser().Advance());
  EXPECT_EQ(Outline(source.GetParser()), "a c d");
}

// Whoever stops in the middle of some children, also within a wrapper, leaves the rest of them behind.
TEST(XPSXMLParser, ReturnsToItsLevelHoweverTheReadingEnds) {
  const std::string wrapped =
      "<mc:AlternateContent><mc:Choice><a><deep/></a><b/></mc:Choice></mc:AlternateContent>";
  Source source(std::string("<root ") + s_namespaces + s_compatibility + "><p>" + wrapped + "<c/></p><q>" +
                wrapped + "</q><r/></root>");
  XPSXMLParser& parser = source.GetParser();
  ASSERT_TRUE(parser.Advance());
  ChildElements children(parser);
  ASSERT_TRUE(children.Next());
  try {
    ChildElements inner(parser);
    ASSERT_TRUE(inner.Next());
    EXPECT_EQ(parser.GetLocalName(), "a");
    ChildElements innermost(parser);
    ASSERT_TRUE(innermost.Next());
    // The parser stands on deep now. Unwinding destroys innermost and then inner, and these have
    // to skip the rest of a, then b and c, so that children goes on with q.
    throw 1;
  } catch (int) {
  }
  ASSERT_TRUE(children.Next());
  EXPECT_EQ(parser.GetLocalName(), "q");
  { ChildElements unread(parser); }
  // The object unread was destroyed without a single Next, and the whole content of q must be
  // skipped all the same.
  ASSERT_TRUE(children.Next());
  EXPECT_EQ(parser.GetLocalName(), "r");
  EXPECT_FALSE(children.Next());
}

TEST(XPSXMLParser, JoinsTheTextOfAnElement) {
  Source source("<t>\n R &amp; D <b>x</b> y </t>");
  ASSERT_TRUE(source.GetParser().Advance());
  // Blanks at both ends are dropped, the entity is resolved, and the text of the child b takes its
  // place among the rest.
  EXPECT_EQ(source.GetParser().ReadText(), "R & D x y");
}

TEST(XPSXMLParserHostile, RefusesDepthAndDocumentTypes) {
  std::string deep;
  for (int i = 0; i < 1100; ++i) deep += "<a>";
  for (const std::string& markup : {deep, std::string("<!DOCTYPE a><a/>"), std::string("<a><b></a>")}) {
    Source source(markup);
    try {
      while (source.GetParser().Advance()) Outline(source.GetParser());
      // Reached only if the markup was read to its end without an error.
      FAIL();
    } catch (const Common::Exception& error) {
      EXPECT_EQ(error.GetMessage(), "XML Parsing error");
    }
    // The parser stays broken after the exception. The ChildElements within Outline are destroyed
    // while that exception passes through, so their destructors have to cope with a broken parser
    // and must not throw.
    EXPECT_TRUE(source.GetParser().IsBroken());
  }
}

}  // namespace
}  // namespace flx::xps
