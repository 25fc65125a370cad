/*
 * Checks what conversions read documents with: the exception types, the merging of property
 * layers, the lookup of styles and numberings, and the walk over child elements. The tests share
 * no state. Those on packages keep the package in a local, since the getter and the iterators work
 * on its elements.
 */
#include <gtest/gtest.h>

#include "OOXML/Base/ChildIterator.h"
#include "OOXML/Base/FlowProperties.h"
#include "OOXML/Base/OOXMLElementGetter.h"
#include "OOXML/OOXMLException.h"
#include "OOXML/PackageTestTools.h"
#include "OOXML/Schema/Schema.h"

namespace flx::OOXML {
namespace {

TEST(OOXMLExceptions, AreOneFamily) {
  // An exception outside the family passes the catch and fails the test. No exception gives an
  // empty string, which equals none of the names.
  const auto type_of = [](auto thrower) {
    try {
      thrower();
    } catch (const OOXMLException& e) {
      return std::string(e.GetTypeName());
    }
    return std::string();
  };
#define EXPECT_TYPE(type) EXPECT_EQ(type_of([] { FLX_CHECK_AS(type, false, "no"); }), #type)
  EXPECT_TYPE(OOXMLException);
  EXPECT_TYPE(OOXMLBadDocxException);
  EXPECT_TYPE(OOXMLParagraphException);
  EXPECT_TYPE(OOXMLRunException);
  EXPECT_TYPE(OOXMLTableException);
  EXPECT_TYPE(OOXMLShapeException);
  EXPECT_TYPE(OOXMLInternalException);
#undef EXPECT_TYPE
}

TEST(FlowProperties, LaterLayersOverrideWhatTheyGive) {
  FlowParagraphProperties style, direct;
  style.m_space_before = 100;
  style.m_space_after = 200;
  style.m_tabs = {{720, {FlowTabStop::e_left, ""}}, {1440, {FlowTabStop::e_right, "."}}};
  style.m_borders[Layout::eLeftDir] = {1.0, 0xFF0000, 2.0};
  style.m_borders[Layout::eUpDir] = {1.0, 0xFF0000, 2.0};
  style.m_frame_props = FlowFrameProperties();
  style.m_frame_props->x = 5;
  style.m_run_props.m_bold = true;
  style.m_run_props.m_size = 12;

  // 0 and false are given values, so they replace 200 and true. Only what a layer leaves unset
  // lets the lower one through.
  direct.m_space_after = 0;
  // Tabs merge by position: the entry at 720 becomes a clear one, which stays in the map, and 1440
  // is untouched.
  direct.m_tabs = {{720, {FlowTabStop::e_clear, ""}}};
  // Borders merge value by value: 3.0 goes over 1.0, and the other two values stay.
  direct.m_borders[Layout::eUpDir].thickness = 3.0;
  direct.m_frame_props = FlowFrameProperties();
  direct.m_frame_props->y = 0;
  direct.m_run_props.m_bold = false;

  MergeParagraphProperties(style, direct);
  EXPECT_EQ(style.m_space_before, 100);
  EXPECT_EQ(style.m_space_after, 0);
  EXPECT_EQ(style.m_tabs[720].kind, FlowTabStop::e_clear);
  EXPECT_EQ(style.m_tabs[1440].leader, ".");
  EXPECT_EQ(style.m_borders[Layout::eLeftDir], (FlowBorder{1.0, 0xFF0000, 2.0}));
  EXPECT_EQ(style.m_borders[Layout::eUpDir], (FlowBorder{3.0, 0xFF0000, 2.0}));
  EXPECT_EQ(style.m_frame_props->x, 5);
  EXPECT_EQ(style.m_frame_props->y, 0);
  EXPECT_EQ(style.m_run_props.m_bold, false);
  EXPECT_EQ(style.m_run_props.m_size, 12);

  style.Reset();
  EXPECT_EQ(style, FlowParagraphProperties());
}

TEST(ElementGetter, FindsStylesAndNumberings) {
  // Two styles share the id 'a', and the paragraph styles b, a and c are based on one another in a
  // circle.
  const auto package =
      MakePackage("<p/><p><pPr><pStyle val='b'/></pPr></p>",
                  {{"styles.xml",
                    "<styles><style type='paragraph' default='1' styleId='old'/>"
                    "<style type='character' styleId='a'><basedOn val='none'/></style>"
                    "<style type='paragraph' styleId='a'><pPr><pBdr/></pPr><basedOn val='c'/></style>"
                    "<style type='paragraph' styleId='b'><basedOn val='a'/></style>"
                    "<style type='paragraph' styleId='c'><basedOn val='b'/></style>"
                    "<style type='paragraph' styleId='n'><name val='Normal'/></style></styles>"},
                   {"numbering.xml",
                    "<numbering><abstractNum abstractNumId='7'/>"
                    "<num numId='3'><abstractNumId val='7'/></num><num numId='4'/></numbering>"}});
  const CT::Numbering* const numbering = package->GetNumbering()->GetRootElement()->Child_numbering();
  const OOXMLElementGetter getter(package->GetStyles()->GetStylesElement(), numbering);

  // The name Normal counts for more here than the default='1' of 'old'.
  EXPECT_EQ(getter.GetDefaultParagraphStyle()->styleId, "n");
  // An empty id falls back to the default paragraph style, even when a character style is asked
  // for.
  EXPECT_EQ(getter.GetStyleInstance("", Token::e_character)->styleId, "n");
  EXPECT_EQ(getter.GetStyleInstance("a")->type, Token::e_character);
  EXPECT_EQ(getter.GetStyleInstance("a", Token::e_paragraph)->type, Token::e_paragraph);
  EXPECT_EQ(getter.GetStyleInstance("b", Token::e_character), nullptr);

  // The loop ends where it comes back.
  std::string chain;
  for (const CT::Style* const style : getter.GetStyleChain(getter.GetStyleInstance("b")))
    chain += style->styleId;
  // The lowest base comes first, so that later styles can go over it. From b the way leads to the
  // paragraph style a and on to c, whose base b has been met already. With the character style a
  // it would have been "ab".
  EXPECT_EQ(chain, "cab");
  // b has no borders itself; they come from its base a.
  EXPECT_TRUE(getter.GetStyleParagraphBorders("b"));
  EXPECT_FALSE(getter.GetStyleParagraphBorders("n"));

  const auto paragraphs = package->GetMainDocument()->GetDocumentElement()->Child_body()->Children();
  EXPECT_EQ(getter.GetParagraphStyleId(As<CT::P>(paragraphs[0])), "n");
  EXPECT_EQ(getter.GetParagraphStyleId(As<CT::P>(paragraphs[1])), "b");
  EXPECT_EQ(getter.GetParagraphStyleId(nullptr), "");

  EXPECT_EQ(getter.GetAbstractNumId(3), 7);
  // 0 is the answer both for a num without a reference (4) and for one that doesn't exist (5).
  EXPECT_EQ(getter.GetAbstractNumId(4), 0);
  EXPECT_EQ(getter.GetAbstractNumId(5), 0);
  EXPECT_TRUE(getter.GetAbstractNumInstanceForAID(7));
  EXPECT_EQ(getter.GetNumInstanceForNumId(5), nullptr);
}

TEST(ChildIterator, WalksInTheDocumentsOrder) {
  const auto package = MakePackage("<p/><sdt><sdtContent><p/><tbl/></sdtContent></sdt><p/><altChunk/>");
  const CT::Body& body = *package->GetMainDocument()->GetDocumentElement()->Child_body();

  int count = 0;
  for (ChildIterator child(body, TypeId::P); child; child.Next()) ++count;
  // The paragraph inside the sdt isn't a direct child and doesn't count.
  EXPECT_EQ(count, 2);
  ChildIterator none(body, TypeId::R);
  EXPECT_FALSE(none);
  EXPECT_FALSE(none.Next());

  std::string names;
  ChildIteratorStack walk{ChildIterator(body)};
  const auto decide = [](const ParserBranch& element) {
    // This comes first because the next line would take an altChunk without children.
    if (element.GetTypeId() == TypeId::AltChunk) return Visit::e_skip;
    return element.Children().empty() ? Visit::e_take : Visit::e_enter;
  };
  while (const ParserBranch* const item = FindNextItem(walk, decide)) names += item->GetTypeName();
  EXPECT_EQ(names, "PPTblP");
  EXPECT_EQ(FindNextItem(walk, decide), nullptr);
}

}  // namespace
}  // namespace flx::OOXML
