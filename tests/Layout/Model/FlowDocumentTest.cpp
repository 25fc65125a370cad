/*
 * Builds small document trees through the Add methods and checks what the model makes of them:
 * which section takes new content, how styles pass down the tree, what is refused, and what gets
 * written as JSON. Each test makes its own document, so no state passes between tests. Failing
 * calls are compared by their exact message. Trees too large to check node by node are turned into
 * text by Dump and searched with Count.
 */
#include "Layout/Model/SimpleFlowDocument.h"

#include <gtest/gtest.h>

#include "Common/MessageOf.h"
#include "Common/Options/KeyValueSerializer.h"
#include "Layout/Base/LayoutException.h"
#include "Layout/Base/RunInfo.h"
#include "Layout/Model/SimpleBox.h"
#include "Layout/Model/SimpleFixedContentElement.h"
#include "Layout/Model/SimpleFloatingBox.h"
#include "Layout/Model/SimpleImage.h"
#include "Layout/Model/SimpleParagraph.h"
#include "Layout/Model/SimpleTable.h"
#include "Layout/Stream/ContentBufferSink.h"

namespace flx::Layout {
namespace {

template <class T>
std::string Dump(const T& object) {
  // The serializer has to outlive the copy into a string, because the erasing below works on text
  // that this function owns.
  JsonSerializer json;
  object.Serialize(json);
  std::string text(json.GetResult());
  // This also removes blanks inside string values, so a fragment to search for must be written
  // without spaces: a run "a b" would appear as "ab".
  std::erase_if(text, [](char character) { return character == ' ' || character == '\n'; });
  return text;
}

// The search resumes one character after the start of a match, so overlapping matches count too:
// "aa" is found twice in "aaa".
std::size_t Count(const std::string& text, const std::string& part) {
  std::size_t count = 0;
  for (std::size_t at = text.find(part); at != text.npos; at = text.find(part, at + 1)) ++count;
  return count;
}

TEST(FlowDocument, StartsWithOneSection) {
  SimpleFlowDocument document;
  EXPECT_EQ(document.GetBody().NumChildren(), 1u);
  // The reference is used again after another section is added, so sections must keep their
  // address while the document grows.
  DocumentSection& first = document.CurrentSection();
  document.AddParagraph();
  // A new section becomes the current one at once. The paragraph added before it stays in the
  // first section, and the paragraph and table added after it make the two children of the second.
  DocumentSection& second = document.AddSection();
  EXPECT_EQ(&document.CurrentSection(), &second);
  document.AddParagraph();
  document.AddTable();
  EXPECT_EQ(first.NumChildren(), 1u);
  EXPECT_EQ(second.NumChildren(), 2u);
  EXPECT_EQ(first.GetNext(), &second);
  EXPECT_EQ(document.DefaultParagraphStyle().TextStyle().GetFontFace(), "courier");
}

// A value that is not set on a run is taken from its paragraph, and then from the default style of
// the document. Here bold comes from the paragraph and the size of 9 from the default.
TEST(FlowDocument, InheritsStyles) {
  SimpleFlowDocument document;
  document.DefaultParagraphStyle().TextStyle().SetPointSize(9);
  SimpleParagraph& outer = document.AddParagraph();
  outer.ParagraphStyle().SetSpaceAfter(3).TextStyle().SetBold(true);
  SimpleTextRun& run = outer.AddTextRun("text");
  EXPECT_TRUE(run.GetTextStyle()->GetBold());
  EXPECT_EQ(run.GetTextStyle()->GetPointSize(), 9);
  // The override belongs to this run alone. The next run of the same paragraph still gets bold
  // from the paragraph.
  run.TextStyle().SetBold(false);
  EXPECT_TRUE(outer.AddDynamicTextRun(DynamicContentType::PageNum).GetTextStyle()->GetBold());
  // Through a floating box and a group, which have no styles.
  EXPECT_EQ(outer.AddFloatingBox().AddGroup().AddParagraph().GetParagraphStyle().GetSpaceAfter(), 3);
  // The space of 3 was set on the outer paragraph, not on the default, so a paragraph beside it
  // gets 0.
  EXPECT_EQ(document.AddParagraph().GetParagraphStyle().GetSpaceAfter(), 0);
}

// Shared pointers compare by address, so the second vector itself must come back and not an equal
// copy. Names match as a whole: "Arial" does not find "Arial Bold".
TEST(FlowDocument, KeepsTheLastFontOfAName) {
  SimpleFlowDocument document;
  const auto first = std::make_shared<const std::vector<std::uint8_t>>(1);
  const auto second = std::make_shared<const std::vector<std::uint8_t>>(2);
  document.AddEmbeddedFont("Arial Bold", first);
  document.AddEmbeddedFont("Arial Bold", second);
  EXPECT_EQ(document.FindEmbeddedFont("Arial Bold"), second);
  EXPECT_EQ(document.FindEmbeddedFont("Arial"), nullptr);
}

TEST(FlowDocument, ListsAllProblemsBeforeItIsLaidOut) {
  SimpleFlowDocument document;
  // The byte 0xFF cannot occur in UTF-8. It stands in a header to show that validation covers
  // headers as well as the body.
  document.CurrentSection().GetOrCreateHeader(eOddPages).AddParagraph().AddTextRun("\xFF");
  document.AddParagraph().AddFloatingBox().SetSpaceFillingMode(eSpaceFillingInvalid);
  SimpleParagraph& paragraph = document.AddParagraph();
  // A paragraph inside a paragraph is accepted when it is added. Only validation objects, as long
  // as the outer paragraph has no tab in its text.
  paragraph.AddParagraph();
  ContentBufferSink sink;
  RunInfo run_info;
  EXPECT_EQ(MessageOf([&] { document.Paginate(SimpleSectionDescription(), sink, run_info); }),
            "Bad text run! Not valid utf8.\n"
            "invalid flow obstruction mode\n"
            "Have a nested paragraphwithout tabs: malformed flow document");
  // Validation has to finish before the first output, or a refused document would leave part of a
  // page in the sink.
  EXPECT_TRUE(sink.GetStream().empty());
  // The tab makes the nested paragraph valid although it comes after it, so the check must look at
  // the whole paragraph. The other two problems remain.
  paragraph.AddTextRun("a\tb");
  EXPECT_EQ(MessageOf([&] { document.Validate(); }),
            "Bad text run! Not valid utf8.\ninvalid flow obstruction mode");
}

TEST(FlowDocumentHostile, RefusesDeepNesting) {
  SimpleFlowDocument document;
  iContentNode* node = &document.CurrentSection();
  // Starting at 1 leaves room for the section, so this adds one group less than the limit. With a
  // limit of 4 it would add 3, and the next group is refused.
  for (std::uint32_t depth = 1; depth < iContentNode::s_max_depth; ++depth) node = &node->AddGroup();
  EXPECT_THROW(node->AddGroup(), BadDocumentException);
  // The depth must be checked before the child is linked in, so that a refused group leaves
  // nothing behind.
  EXPECT_EQ(node->NumChildren(), 0u);
  node->AddImage();
  document.Validate();
  // The body is itself written as a group, which makes up for the one that the loop leaves out.
  EXPECT_EQ(Count(Dump(document), "\"iGroup\""), iContentNode::s_max_depth);
}

TEST(ContentNode, DeletesItsChildren) {
  SimpleFlowDocument document;
  DocumentSection& section = document.CurrentSection();
  // Braced initializers are evaluated from left to right, so the array has the same order as the
  // list of children.
  iContentElement* const children[] = {&section.AddGroup(), &section.AddGroup(), &section.AddGroup()};
  // Null is ignored. The deletions that follow take a middle child, the last child and the only
  // child, since each mends different links.
  section.DeleteChild(nullptr);
  section.DeleteChild(children[1]);
  EXPECT_EQ(children[0]->GetNext(), children[2]);
  section.DeleteChild(children[2]);
  EXPECT_EQ(section.GetLastChild(), children[0]);
  // The new section is a child of the body and so a sibling of the section that is asked to delete
  // it.
  iContentElement& stranger = document.AddSection();
  EXPECT_EQ(MessageOf([&] { section.DeleteChild(&stranger); }), "Tried to delete a child that is not ours");
  section.DeleteChild(children[0]);
  EXPECT_EQ(section.Children(), nullptr);
  EXPECT_EQ(section.NumChildren(), 0u);
  // An emptied list must take a new child as its first again, without a trace of the old last
  // child.
  const SimpleGroup& group = section.AddGroup();
  EXPECT_EQ(section.Children(), &group);
}

TEST(SimpleBox, TakesOneChild) {
  SimpleFlowDocument document;
  SimpleBox& box = document.CurrentSection().AddBox();
  box.AddParagraph();
  // The refusal must come before the image is linked in, so the count stays at 1.
  EXPECT_EQ(MessageOf([&] { box.AddImage(); }), "A box can only have one child");
  EXPECT_EQ(box.NumChildren(), 1u);
}

TEST(SimpleBox, MeasuresItself) {
  SimpleFlowDocument document;
  SimpleBox& box = document.CurrentSection().AddBox();
  box.SetWidth(10);
  box.SetHeight(5);
  // Sizes are kept per side at 40 units a point: the width of 10 is 400 on the third side, the
  // height of 5 is 200 on the second. Setting the left side to 1 then adds to the width, giving
  // 11.
  EXPECT_EQ(box.GetProperties().size, (PerSide<std::int32_t>{0, 200, 400, 0}));
  box.SetSize(eLeftDir, 1);
  EXPECT_DOUBLE_EQ(box.GetWidth(), 11);
  EXPECT_EQ(box.GetBackGroundColor(), 0u);
  // Borders do not exist until something needs them. Reading the colour does not create them,
  // setting it does.
  EXPECT_EQ(box.GetBorders(), nullptr);
  box.SetBackGroundColor(s_black);
  EXPECT_EQ(box.GetBorders()->GetBackground(), s_black);
}

TEST(SimpleFloatingBox, HasANumberAndDefaults) {
  SimpleFlowDocument document;
  SimpleFloatingBox& first = document.AddParagraph().AddFloatingBox();
  SimpleFloatingBox& second = document.AddParagraph().AddFloatingBox();
  EXPECT_NE(first.GetId(), second.GetId());
  EXPECT_EQ(first.GetZHeight(), 1);
  // New floating boxes leave the flow alone. One box with a space filling mode is enough for the
  // section to report an obstruction.
  EXPECT_FALSE(document.CurrentSection().HasFlowObstruction());
  second.SetSpaceFillingMode(eSpaceFillingSquare);
  EXPECT_TRUE(document.CurrentSection().HasFlowObstruction());
  first.SetVerticalRange(PageArea::LastElement);
  EXPECT_TRUE(first.IsAnchoredToLastElement());
  const Point triangle[] = {{-10, 5}, {30, 5}, {0, 45}};
  first.SetBoundingPolygon(triangle);
  // The rectangle holds the smallest x and y, then the extents: x runs from -10 to 30 and y from 5
  // to 45, so both extents are 40.
  EXPECT_EQ(first.GetBoundingPolygon().GetBoundingRect(), (Rect{-10, 5, 40, 40}));
  EXPECT_EQ(second.GetBoundingPolygon().GetBoundingRect(), Rect());
}

TEST(DocumentSection, KeepsHeadersByRole) {
  SimpleFlowDocument document;
  DocumentSection& section = document.CurrentSection();
  DocumentSection& header = section.GetOrCreateHeader(eEvenPages);
  DocumentSection& footer = section.GetOrCreateFooter(eFirstPage);
  EXPECT_EQ(&section.GetOrCreateHeader(eEvenPages), &header);
  EXPECT_EQ(section.GetHeader(eFirstPage), nullptr);
  std::vector<const DocumentSection*> visited;
  section.CreateAllDescriptions([&](const DocumentSection& part) { visited.push_back(&part); });
  // The section comes after its header and footer. The footer is visited first although it was
  // created second, so the order of creation does not count.
  EXPECT_EQ(visited, (std::vector<const DocumentSection*>{&footer, &header, &section}));
  section.RemoveHeader(eEvenPages);
  // Removing a header that is already gone does nothing.
  section.RemoveHeader(eEvenPages);
  EXPECT_EQ(section.GetHeader(eEvenPages), nullptr);
  EXPECT_EQ(MessageOf([&] { section.GetFooter(4); }), "role >0 && role < 4");
}

TEST(PaginationDescription, KeepsDescriptionsInPlace) {
  SimpleFlowDocument document;
  PaginationDescription pages;
  pages.GetDefaultSectionDescription().SetPageSize(612, 792);
  const DocumentSection* const section = &document.CurrentSection();
  EXPECT_EQ(pages.GetSectionDescription(section).GetPageWidth(), 612);
  SimpleSectionDescription& own = pages.CreateSectionDescription(section);
  // A description of its own starts blank and copies nothing from the default, so the width is 0
  // and not 612.
  EXPECT_EQ(own.GetPageWidth(), 0);
  EXPECT_TRUE(own.GetOverFlowsToNextSection());
  // Adding many descriptions would move them if they were stored in one growing block, and the
  // reference used below would dangle.
  for (int i = 0; i < 20; ++i) pages.CreateSectionDescription(&document.AddSection());
  own.SetPageSize(612, 792);
  own.SetMargins(90, 90, 90, 90);
  // Margins of 90 on both sides take 180 away: 612 - 180 = 432 across and 792 - 180 = 612 down.
  EXPECT_DOUBLE_EQ(pages.GetSectionDescription(section).GetContentWidth(), 432);
  EXPECT_DOUBLE_EQ(pages.GetSectionDescription(section).GetContentHeight(), 612);
}

TEST(Dump, WritesTheWholeTree) {
  SimpleFlowDocument document;
  document.CurrentSection().AddRelativeColumn(1, false, 0);
  SimpleParagraph& paragraph = document.AddParagraph();
  paragraph.AddTextRun("Hello");
  paragraph.AddDynamicTextRun(DynamicContentType::PageNum);
  paragraph.AddFloatingBox().AddFixedContentElement();
  SimpleImage& image = paragraph.AddImage();
  // The width is written at 20 units a point and rounded: 100.03 gives 2000.6 and so 2001, where
  // cutting would give 2000.
  image.SetImageWidth(100.03);
  document.AddTable().AddRow().AddCell().AddGroup().AddParagraph();
  const std::string text = Dump(document);
  // The counts follow from the tree. There are two paragraphs, and the default style makes three
  // paragraph styles. Each of these holds a text style, and the two runs bring the total to five.
  // Fragments that span several members also fix the order in which they are written.
  const struct {
    const char* part;
    std::size_t count;
  } cases[] = {
      {"{\"BodySections\":{\"Type\":\"iGroup\",\"HorizontalDirection\":2,\"VerticalDirection\":3,"
       "\"HorizontalPlacement\":\"SeriesPlacementStart\",\"VerticalPlacement\":\"SeriesPlacementNextTo\","
       "\"Children\":[{\"Type\":\"iSection\",\"PageBreakType\":1,\"BorderedArea\":2,\"Columns\":["
       "{\"Type\":\"Column\",\"PercentageWidth\":1.0,",
       1},
      {"\"Type\":\"Paragraph\",\"Style\":{\"Type\":\"iParagraphStyle\",\"StartIndent\":0.0,", 2},
      {"\"JustificationMode\":\"TextJustifyLeft\",\"Borders\":{},\"DefaultTabStop\":36.0,", 3},
      {"\"Type\":\"iTextStyle\",\"PointSize\":11.0,\"TextBorder\":{},\"FontFace\":\"courier\",", 5},
      {"\"Color\":{\"Red\":0,\"Green\":0,\"Blue\":0,\"Alpha\":255}", 5},
      {"\"Content\":\"Hello\"", 1},
      {"\"Type\":\"iDynamicTextRun\",\"NumberFormating\":\"eNumberFormatInvalid\",\"ContentType\":"
       "\"PageNum\"",
       1},
      {"\"BoundingPolygon\":{\"Type\":\"iPolygon2D\",\"Vertices\":[]},\"IsBehindText\":false,"
       "\"Children\":[{\"Type\":\"iFixedContentElement\",",
       1},
      {"{\"Type\":\"Image\",\"Size.Width\":2001,\"Size.Height\":0}", 1},
      {"\"Type\":\"iTableRow\",\"NumColumns\":1,\"Border.left\":{},", 1},
      {"\"Type\":\"iTableCell\",\"Border.left\":{},\"Border.up\":{},\"Border.right\":{},\"Border.down\":{},"
       "\"Type\":\"iBox\",\"Size.left\":0.0,",
       1},
      {"\"VerticalScalability\":\"BoxExpandToNeighbours\"", 1},
  };
  for (const auto& c : cases) EXPECT_EQ(Count(text, c.part), c.count) << c.part << "\n" << text;
}

}  // namespace
}  // namespace flx::Layout
