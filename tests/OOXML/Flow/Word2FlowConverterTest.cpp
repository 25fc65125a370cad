/*
 * Converts small WordprocessingML snippets and checks the resulting layout model, from sections,
 * page shapes and headers to frames, warnings and limits. The tests mostly wrap a body string and
 * optional extra parts in a Conversion, which runs the converter to its end on construction. They
 * then compare a bracketed text dump of the tree, or read sizes and margins from the section and
 * pagination objects. Lengths go in as twentieths of a point unless a unit is given, and page
 * sizes and margins are expected in points, so 11900 becomes 595.
 */
#include "OOXML/Flow/Word2FlowConverter.h"

#include <gtest/gtest.h>

#include "Layout/Base/RunInfo.h"
#include "Layout/Model/DocumentSection.h"
#include "Layout/Model/PaginationDescription.h"
#include "Layout/Model/SimpleBox.h"
#include "Layout/Model/SimpleFloatingBox.h"
#include "Layout/Model/SimpleFlowDocument.h"
#include "Layout/Model/SimpleGroup.h"
#include "Layout/Model/SimpleTextRun.h"
#include "OOXML/PackageTestTools.h"

namespace flx::OOXML {
namespace {

using Layout::DocumentSection;

// The texts of a node. What its children hold stands in brackets, but for those of paragraphs.
std::string TextOf(const Layout::iContentNode* node) {
  std::string text;
  // A null node gives an empty string, as does one without children, so callers that must tell the
  // two apart check for null themselves.
  for (const auto* child = node ? node->Children() : nullptr; child; child = child->GetNext()) {
    if (const auto* const run = child->As<Layout::SimpleTextRun>()) {
      text += run->Text();
    } else if (child->GetType() == Layout::eParagraph) {
      // The semicolon marks the end of a paragraph, so an empty one still shows. Two paragraphs in
      // one section read "[a;b;]" when the dump starts at the body.
      text += TextOf(static_cast<const Layout::iContentNode*>(child)) + ";";
    } else {
      // The cast is unchecked: whatever is neither a text run nor a paragraph must be a content
      // node here.
      text += "[" + TextOf(static_cast<const Layout::iContentNode*>(child)) + "]";
    }
  }
  return text;
}

// Owns a package and its converter and has the whole document built when the constructor returns.
// Exceptions of the converter leave the constructor, which the test of repeated headers relies on.
class Conversion {
public:
  explicit Conversion(const std::string& body, const Parts& parts = {})
      : m_package(MakePackage(body, parts)), m_converter(*m_package, m_run_info) {
    // The page shape is set before the first item is built. The loop has no body because
    // BuildNextItem does the work and returns false at the end.
    m_converter.SetDefaultPageShape();
    while (m_converter.BuildNextItem()) {
    }
  }

  // Of all sections.
  std::string Text() { return TextOf(&m_converter.GetFlowDocument().GetBody()); }
  // Walks the body's children, counting from 0. An index past the last section gives null, as does
  // a child that is no section.
  const DocumentSection* Section(int index) {
    const Layout::iContentElement* section = m_converter.GetFlowDocument().GetBody().Children();
    while (section && index-- > 0) section = section->GetNext();
    return section ? section->As<DocumentSection>() : nullptr;
  }
  // Headers and footers are DocumentSections too, so their descriptions can be asked for here as
  // well as those of body sections. Null is also accepted.
  const Layout::SimpleSectionDescription& Pages(const DocumentSection* section) {
    return m_converter.GetPaginationDescription().GetSectionDescription(section);
  }

  // The order matters: members are initialized as declared, and the converter takes the package
  // and the run info in its constructor. They are destroyed in reverse, so the converter goes
  // first.
  std::unique_ptr<DocxFile> m_package;
  Layout::RunInfo m_run_info;
  Word2FlowConverter m_converter;
};

// Both arguments are pasted in as raw XML without escaping. A sectPr among the properties makes
// this paragraph the last of its section.
std::string Paragraph(const std::string& text, const std::string& properties = {}) {
  return "<p><pPr>" + properties + "</pPr><r><t>" + text + "</t></r></p>";
}

TEST(Word2Flow, RefusesPackagesWithoutBody) {
  // The cases fail one step later each time: the relationship's target does not exist, its root is
  // no document, and the document has no body.
  const struct {
    Parts parts;
    const char* condition;
  } cases[] = {
      {{}, "(m_doc)"},
      {{{"a", "<styles/>"}}, "(m_doc->Document())"},
      {{{"a", "<document/>"}}, "(m_doc->Document()->Child_body())"},
  };
  for (const auto& c : cases) {
    Parts parts = c.parts;
    // The relationship points to "a" in all cases, so only the presence and content of that part
    // decide which check fails.
    parts["_rels/.rels"] = "<Relationships><Relationship Type='/officeDocument' Target='a'/></Relationships>";
    const auto package = MakePackageOfParts(parts);
    Layout::RunInfo run_info;
    try {
      Word2FlowConverter converter(*package, run_info);
      // Reached only if the constructor accepts the package. Exceptions of another type are not
      // caught here and fail the test through the framework.
      ADD_FAILURE() << c.condition;
    } catch (const OOXMLBadDocxException& e) {
      // The condition tells which check refused the package, while the message is the same for all
      // three.
      EXPECT_EQ(e.GetCondition(), c.condition);
      EXPECT_EQ(e.GetMessage(), "This document is malformed! Can MS Word open it?");
    }
  }
}

TEST(Word2Flow, PutsItemsIntoTheirSections) {
  const std::string end = "<sectPr/>";
  const struct {
    const char* name;
    // One outer pair of brackets stands for one section. A break paragraph without text adds no
    // empty paragraph, a break at the very end opens no further section, and an empty body still
    // has one section.
    std::string body, text;
  } cases[] = {
      {"one section", Paragraph("a") + Paragraph("b"), "[a;b;]"},
      {"a break at a paragraph with text", Paragraph("a", end) + Paragraph("b"), "[a;][b;]"},
      {"a break at a paragraph without text",
       Paragraph("a") + "<p><pPr>" + end + "</pPr></p>" + Paragraph("b"), "[a;][b;]"},
      {"a break at a linked text",
       "<p><pPr>" + end + "</pPr><hyperlink><r><t>a</t></r></hyperlink></p>" + Paragraph("b"), "[a;][b;]"},
      {"a break in a content control",
       "<sdt><sdtContent>" + Paragraph("a", end) + Paragraph("b") + "</sdtContent></sdt>" + Paragraph("c"),
       "[a;][b;c;]"},
      {"nothing behind the last break", Paragraph("a") + Paragraph("b", end), "[a;b;]"},
      {"no content", "", "[]"},
      {"wrapped paragraphs",
       "<customXml>" + Paragraph("a") + "</customXml><sdt><sdtPr/><sdtContent>" + Paragraph("b") +
           "<sdt><sdtContent>" + Paragraph("c") + "</sdtContent></sdt></sdtContent></sdt>",
       "[a;b;c;]"},
  };
  for (const auto& c : cases) EXPECT_EQ(Conversion(c.body).Text(), c.text) << c.name;
}

TEST(Word2Flow, DescribesPages) {
  const std::string a4 =
      "<pgSz w='11900' h='16840'/><pgMar top='1000' right='1200' bottom='1400' left='1600'/>";
  const struct {
    const char* name;
    // The first section ends at paragraph "a", the last one at the end of the body. Only the first
    // is measured, so values found in last_section show what it falls back on.
    std::string section, last_section;
    // Negative margins count by their size: -1440 gives 72. The gutter is added on the binding
    // side: 1000 + 200 gives 60. Margins that leave too little room shrink in proportion: 150 and
    // 50 on a page 136 wide become 75 and 25, which keeps 36 for the text.
    double width, height, left, top, right, bottom;
  } cases[] = {
      {"its own", a4, "", 595, 842, 80, 50, 60, 70},
      {"those of the last section", "", a4, 595, 842, 80, 50, 60, 70},
      {"the built-in ones", "", "", 612, 792, 72, 72, 72, 72},
      {"attributes that are missing or no use", "<pgSz w='0' h='-5'/><pgMar left='x'/>", "", 612, 792, 72, 72,
       72, 72},
      {"margins that fix the text's place", "<pgMar top='-1440' bottom='-720'/>", "", 612, 792, 72, 72, 72,
       36},
      {"units", "<pgSz w='600pt' h='10in'/>", "", 600, 720, 72, 72, 72, 72},
      {"room for the binding", "<pgMar left='1000' gutter='200'/>", "", 612, 792, 60, 72, 72, 72},
      {"a binding at the right", "<pgMar right='1000' gutter='200'/><rtlGutter/>", "", 612, 792, 72, 72, 60,
       72},
      {"margins without room", "<pgSz w='2720' h='15840'/><pgMar left='3000' right='1000'/>", "", 136, 792,
       75, 72, 25, 72},
  };
  for (const auto& c : cases) {
    Conversion conversion(Paragraph("a", "<sectPr>" + c.section + "</sectPr>") + Paragraph("b") + "<sectPr>" +
                          c.last_section + "</sectPr>");
    const auto& pages = conversion.Pages(conversion.Section(0));
    EXPECT_NEAR(pages.GetPageWidth(), c.width, 0.1) << c.name;
    EXPECT_NEAR(pages.GetPageHeight(), c.height, 0.1) << c.name;
    EXPECT_NEAR(pages.GetLeftMargin(), c.left, 0.1) << c.name;
    EXPECT_NEAR(pages.GetTopMargin(), c.top, 0.1) << c.name;
    EXPECT_NEAR(pages.GetRightMargin(), c.right, 0.1) << c.name;
    EXPECT_NEAR(pages.GetBottomMargin(), c.bottom, 0.1) << c.name;
  }
  // Without a section to ask for, the description still yields a page shape, here that of the
  // document's only section.
  Conversion conversion("<sectPr>" + a4 + "</sectPr>");
  EXPECT_NEAR(conversion.Pages(nullptr).GetPageWidth(), 595, 0.1);
}

TEST(Word2Flow, ChoosesHeadersByRole) {
  const auto header = [](const std::string& text) { return "<hdr>" + Paragraph(text) + "</hdr>"; };
  // A reference's id is the part's name without ".xml", so "header1" finds header1.xml.
  const Parts parts = {{"header1.xml", header("first")},
                       {"header2.xml", header("even")},
                       {"header3.xml", header("odd")},
                       {"footer1.xml", "<ftr>" + Paragraph("foot") + "</ftr>"},
                       {"settings.xml", "<settings/>"}};
  // Even pages get a header of their own only if the settings ask for it. Without that, they take
  // the odd one, even where an even header is referenced.
  Parts parts_with_even_pages = parts;
  parts_with_even_pages["settings.xml"] = "<settings><evenAndOddHeaders/></settings>";
  // One reference names a part that does not exist and the other has no id. Neither may keep the
  // good reference behind them from working.
  const std::string bad = "<headerReference type='default' id='gone'/><headerReference type='default'/>";
  // It takes effect only in a section with titlePg, yet a later section can inherit it from one
  // that did not use it, as "title pages" shows.
  const std::string first = "<headerReference type='first' id='header1'/>";
  const std::string even = "<headerReference type='even' id='header2'/>";
  const std::string odd = "<headerReference type='default' id='header3'/>";

  // By role: first page, even pages and odd pages, of both sections.
  const struct {
    const char* name;
    const Parts& parts;
    std::string first_section, last_section;
    // "-" means no header at all, while an empty string means a header without content. A title
    // page without a first header gets the latter, so that it does not show the odd one.
    std::array<const char*, 6> headers;
  } cases[] = {
      {"inherited", parts, odd, "", {"-", "odd;", "odd;", "-", "odd;", "odd;"}},
      {"a bad reference costs itself", parts, bad + odd, "", {"-", "odd;", "odd;", "-", "odd;", "odd;"}},
      {"unused ones", parts, first + even + odd, "", {"-", "odd;", "odd;", "-", "odd;", "odd;"}},
      {"even pages", parts_with_even_pages, even + odd, "", {"-", "even;", "odd;", "-", "even;", "odd;"}},
      {"no even header", parts_with_even_pages, odd, "", {"-", "-", "odd;", "-", "-", "odd;"}},
      {"title pages", parts, first + odd, "<titlePg/>", {"-", "odd;", "odd;", "first;", "odd;", "odd;"}},
      {"an empty title page",
       parts,
       odd + "<titlePg/>",
       "<titlePg val='0'/>",
       {"", "odd;", "odd;", "-", "odd;", "odd;"}},
  };
  for (const auto& c : cases) {
    Conversion conversion(Paragraph("a", "<sectPr>" + c.first_section + "</sectPr>") + Paragraph("b") +
                              "<sectPr>" + c.last_section + "</sectPr>",
                          c.parts);
    for (int i = 0; i < 6; ++i) {
      // The first three indexes belong to section 0 and the others to section 1, with roles
      // numbered from 1. Index 4 thus asks section 1 for role 2, the even pages.
      const DocumentSection* const found =
          conversion.Section(i / 3)->GetHeader(static_cast<std::uint32_t>(i % 3 + 1));
      EXPECT_EQ(found ? TextOf(found) : "-", c.headers[static_cast<std::size_t>(i)]) << c.name << " " << i;
    }
  }

  Conversion conversion(Paragraph("a") + "<sectPr><pgMar header='200' footer='300'/>" + odd +
                            "<footerReference type='default' id='footer1'/></sectPr>",
                        parts);
  const DocumentSection* const section = conversion.Section(0);
  EXPECT_EQ(TextOf(section->GetFooter(Layout::eOddPages)), "foot;");
  // The header's distance from the page edge becomes the top margin of its own description: 200 /
  // 20 = 10. The footer's 300 becomes a bottom margin of 15 likewise.
  EXPECT_NEAR(conversion.Pages(section->GetHeader(Layout::eOddPages)).GetTopMargin(), 10, 0.1);
  EXPECT_NEAR(conversion.Pages(section->GetFooter(Layout::eOddPages)).GetBottomMargin(), 15, 0.1);
}

TEST(Word2Flow, SetsUpSections) {
  Conversion conversion(
      Paragraph("a") +
      "<sectPr><type val='continuous'/><pgSz w='12240' h='15840'/><pgMar left='1440' right='1440'/>"
      "<pgNumType start='0'/><cols num='3' space='720' sep='1'/>"
      "<pgBorders offsetFrom='page'><top val='single' sz='8' space='24' color='FF0000'/>"
      "<left val='none' sz='8'/></pgBorders></sectPr>");
  const DocumentSection& section = *conversion.Section(0);
  EXPECT_EQ(section.GetPageBreakType(), Layout::eBreakContinuous);
  // A start of 0 is a real page number and must not be taken for a missing one.
  EXPECT_EQ(conversion.Pages(&section).GetFirstPageNumber(), 0U);
  ASSERT_EQ(section.GetColumns().size(), 3U);
  // Equal columns get their width as a share of the whole, 100 / 3, whereas columns with their own
  // widths get an absolute one, as checked further down.
  EXPECT_NEAR(section.GetColumns()[0].percentage_width, 33.33, 0.01);
  EXPECT_EQ(section.GetColumns()[1].space_after, 36);
  EXPECT_TRUE(section.GetColumns()[1].has_separator);
  // Space and separator stand between columns, so the last one has neither.
  EXPECT_EQ(section.GetColumns()[2].space_after, 0);
  EXPECT_FALSE(section.GetColumns()[2].has_separator);
  EXPECT_EQ(section.GetBorderedArea(), Layout::PageArea::Page);
  const Layout::SimpleBorder top = section.Border(Layout::eUpDir);
  // The size of 8 eighths of a point is 1 point, and comes out as 40. The offset of 980 is 24 × 40
  // plus half that thickness, negative as the border is measured from the page.
  EXPECT_EQ(top.GetThickness(), 40);
  EXPECT_EQ(top.GetOffset(), -980);
  // The colour gains a fully opaque alpha byte in front of its RRGGBB value.
  EXPECT_EQ(top.GetColor(), 0xFFFF0000);
  EXPECT_EQ(section.Border(Layout::eLeftDir).GetThickness(), 0);

  Conversion own_widths(
      "<sectPr><cols equalWidth='0'><col w='2000' space='400'/><col w='3000'/></cols></sectPr>");
  ASSERT_EQ(own_widths.Section(0)->GetColumns().size(), 2U);
  EXPECT_EQ(own_widths.Section(0)->GetColumns()[0].absolute_width, 100);
  EXPECT_EQ(own_widths.Section(0)->GetColumns()[0].space_after, 20);

  // An empty list stands for plain text in one column, also where the count is 0 or own widths are
  // announced but none are given.
  for (const char* columns : {"<cols num='1'/>", "<cols num='0'/>", "<cols equalWidth='0'/>", ""})
    EXPECT_TRUE(Conversion("<sectPr>" + std::string(columns) + "</sectPr>").Section(0)->GetColumns().empty());
  // The count comes from the document, so it is capped at 64 before it can size the list.
  EXPECT_EQ(Conversion("<sectPr><cols num='2000000000'/></sectPr>").Section(0)->GetColumns().size(), 64U);
}

TEST(Word2Flow, SharesFramesBetweenParagraphs) {
  // What stands in "more" follows framePr inside the same paragraph properties.
  const auto frame = [](const std::string& text, const std::string& attributes,
                        const std::string& more = {}) {
    return Paragraph(text, "<framePr " + attributes + "/>" + more);
  };
  const struct {
    const char* name;
    // A frame shows as nested brackets within its section. Neighbouring paragraphs share one only
    // if their properties are equal and nothing stands between them; an inline frame is dropped
    // and leaves a plain paragraph.
    std::string body, text;
  } cases[] = {
      {"equal properties", frame("a", "w='100'") + frame("b", "w='100'") + Paragraph("c"), "[[[[a;b;]]]c;]"},
      {"other properties", frame("a", "w='100'") + frame("b", "w='200'"), "[[[[a;]]][[[b;]]]]"},
      {"text between them", frame("a", "w='100'") + Paragraph("c") + frame("b", "w='100'"),
       "[[[[a;]]]c;[[[b;]]]]"},
      {"a table between them", frame("a", "w='100'") + "<tbl><tr><tc/></tr></tbl>" + frame("b", "w='100'"),
       "[[[[a;]]][[[[]]]][[[b;]]]]"},
      {"in the text", frame("a", "yAlign='inline'"), "[a;]"},
  };
  for (const auto& c : cases) EXPECT_EQ(Conversion(c.body).Text(), c.text) << c.name;

  // A frame grows with its text, but borders need a width.
  const struct {
    std::string attributes, more;
    Layout::BoxScalability scalability;
    // Given widths are divided by 20. With borders but no width, the box takes the text width of
    // the built-in page: 612 - 72 - 72 = 468.
    double width;
  } widths[] = {
      {"w='2000'", "", Layout::BoxSizeFixed, 100},
      {"x='0'", "", Layout::BoxExpandToContents, 0},
      {"x='0'", "<pBdr><top val='single' sz='8'/></pBdr>", Layout::BoxSizeFixed, 468},
  };
  for (const auto& c : widths) {
    Conversion conversion(frame("a", c.attributes, c.more));
    const auto* const floating_box = conversion.Section(0)->Children()->As<Layout::SimpleFloatingBox>();
    ASSERT_TRUE(floating_box);
    const auto* const content_box = floating_box->Children()->As<Layout::SimpleBox>();
    EXPECT_EQ(content_box->GetHorizontalScalability(), c.scalability);
    EXPECT_EQ(content_box->GetWidth(), c.width);
  }

  // An initial in the margin names no place there.
  for (const auto& [place, range] :
       {std::pair("", Layout::PageArea::Column), std::pair(" x='500'", Layout::PageArea::Page)}) {
    Conversion conversion(frame("a", std::string("dropCap='margin' hAnchor='page'") + place));
    const auto* const floating_box = conversion.Section(0)->Children()->As<Layout::SimpleFloatingBox>();
    ASSERT_TRUE(floating_box);
    EXPECT_EQ(floating_box->GetHorizontalRange(), range);
  }
}

TEST(Word2Flow, TakesMissingPartsFromTheBlankDocument) {
  Conversion plain(Paragraph("a"));
  // A package without settings gets the same tab stop as settings that name the element without a
  // value. A given 708 becomes 708 / 20 = 35.4.
  EXPECT_EQ(plain.m_converter.GetFlowDocument().DefaultParagraphStyle().GetDefaultTabStop(), 36);

  Conversion conversion(Paragraph("a"),
                        {{"settings.xml", "<settings><defaultTabStop val='708'/></settings>"}});
  EXPECT_NEAR(conversion.m_converter.GetFlowDocument().DefaultParagraphStyle().GetDefaultTabStop(), 35.4,
              0.01);
  Conversion no_value(Paragraph("a"), {{"settings.xml", "<settings><defaultTabStop/></settings>"}});
  EXPECT_EQ(no_value.m_converter.GetFlowDocument().DefaultParagraphStyle().GetDefaultTabStop(), 36);
}

TEST(Word2Flow, WarnsOnceOfEachKindLeftOut) {
  Conversion conversion("<altChunk/><oMathPara/><altChunk/><oMathPara/>" + Paragraph("a"));
  EXPECT_EQ(conversion.Text(), "[a;]");
  // Two kinds occur twice each, so there are two messages instead of four.
  EXPECT_EQ(conversion.m_run_info.GetSink().GetMessageCount(), 2U);

  const std::string losses[] = {
      "<sdt><sdtContent><altChunk/></sdtContent></sdt>",
      "<p><r><AlternateContent><Choice Requires='wps'><drawing/></Choice></AlternateContent></r></p>",
      "<p><r><drawing><inline/></drawing></r></p>"};
  // Doubling the snippet shows that the second loss of the same kind stays silent, also inside
  // content controls and runs.
  for (const std::string& loss : losses)
    EXPECT_EQ(Conversion(loss + loss).m_run_info.GetSink().GetMessageCount(), 1U) << loss;
}

TEST(Word2FlowHostile, LeavesOutWhatIsNestedTooDeeply) {
  std::string body;
  // Every level holds one "x" before the next table opens, so counting them tells how many levels
  // were kept: 32 of 60.
  for (int i = 0; i < 60; ++i) body += "<tbl><tr><tc>" + Paragraph("x");
  for (int i = 0; i < 60; ++i) body += "</tc></tr></tbl>";
  Conversion conversion(body + Paragraph("end"));
  const std::string text = conversion.Text();
  EXPECT_EQ(std::count(text.begin(), text.end(), 'x'), 32);
  // Only the deep levels are lost. Text behind the outermost table must still arrive, and the cut
  // is reported once.
  EXPECT_NE(text.find("end"), text.npos);
  EXPECT_EQ(conversion.m_run_info.GetSink().GetMessageCount(), 1U);
}

TEST(Word2FlowHostile, LimitsHowMuchSectionsRepeat) {
  std::string sections, header;
  // The input grows only linearly, but 2000 sections that each repeat a header of 2000 paragraphs
  // would make 4 million of them. The converter has to give up with an exception instead of
  // building them.
  for (int i = 0; i < 2000; ++i) {
    sections += Paragraph("x", "<sectPr><headerReference type='default' id='header1'/></sectPr>");
    header += "<p/>";
  }
  EXPECT_THROW(Conversion(sections, {{"header1.xml", "<hdr>" + header + "</hdr>"}}), OOXMLBadDocxException);
}

}  // namespace
}  // namespace flx::OOXML
