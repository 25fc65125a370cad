/*
 * Turns short body fragments into flow documents and checks the text, fonts, indents, borders and
 * list labels that come out. Text does the work: it makes a package, runs the converter to its end
 * and collects the paragraphs, so that tests ask for them by index or compare them as one string.
 * Small functions write the XML of runs, paragraphs, fields and list items. Indents and spacing in
 * the XML are twentieths of a point and font sizes half points; results are in points, or in
 * fortieths of a point for tab stops and borders. The last tests feed oversized or unfinished
 * input.
 */
#include <gtest/gtest.h>

#include <algorithm>

#include "FontSupport/EastAsianLanguage.h"
#include "Layout/Base/RunInfo.h"
#include "Layout/Model/SimpleFlowDocument.h"
#include "Layout/Model/SimpleParagraph.h"
#include "OOXML/Base/OOXMLDeterminant.h"
#include "OOXML/Flow/Word2FlowConverter.h"
#include "OOXML/PackageTestTools.h"
#include "OOXML/Schema/Schema.h"

namespace flx::OOXML {
namespace {

using Layout::SimpleParagraph;
using Layout::SimpleTextStyle;

// The paragraphs of a body, wherever they stand.
class Text {
public:
  // The whole conversion happens here, so a test that only wants the warnings needs nothing but a
  // Text.
  explicit Text(const std::string& body, const Parts& parts = {})
      : m_package(MakePackage(body, parts)), m_converter(*m_package, m_run_info) {
    // The paragraphs are collected after the last item, because m_paragraphs points into the
    // document that these calls build.
    while (m_converter.BuildNextItem()) {
    }
    Collect(m_converter.GetFlowDocument().GetBody());
  }

  // Each paragraph ends with "|". Page numbers are "#", and the number of pages is "##".
  std::string ToString() const {
    std::string text;
    for (const SimpleParagraph* const paragraph : m_paragraphs) {
      // Children that are neither kind of run add nothing to the text.
      for (const auto* child = paragraph->Children(); child; child = child->GetNext()) {
        if (const auto* const run = child->As<Layout::SimpleTextRun>()) text += run->Text();
        if (const auto* const run = child->As<Layout::SimpleDynamicTextRun>())
          text += run->GetContentType() == Layout::DynamicContentType::PageNum ? "#" : "##";
      }
      text += "|";
    }
    return text;
  }
  // The index follows the order of Collect, over tables and text boxes too. One that is too high
  // throws and fails the test.
  const Layout::SimpleParagraphStyle& Paragraph(std::size_t index = 0) const {
    return m_paragraphs.at(index)->GetParagraphStyle();
  }
  // Counts the children of the first paragraph. The index must be below their number, since the
  // steps along GetNext aren't checked.
  const SimpleTextStyle& Run(std::size_t index = 0) const {
    const Layout::iContentElement* run = m_paragraphs.at(0)->Children();
    while (index-- > 0) run = run->GetNext();
    return *run->GetTextStyle();
  }
  // The first child of the first paragraph must be a page number, so a test puts its field at the
  // very beginning.
  const Layout::SimpleDynamicTextRun& PageNumber() const {
    return *m_paragraphs.at(0)->Children()->As<Layout::SimpleDynamicTextRun>();
  }
  std::size_t CountWarnings() const { return m_run_info.GetSink().GetMessageCount(); }

  // The converter is built from the package and the run info, so the three must stay in this
  // order.
  Layout::RunInfo m_run_info;
  std::unique_ptr<DocxFile> m_package;
  Word2FlowConverter m_converter;

private:
  // Goes depth first, so paragraphs are numbered in document order: those of a table where the
  // table stands, and those of a text box right behind the paragraph that holds it.
  void Collect(const Layout::iContentNode& node) {
    for (const auto* child = node.Children(); child; child = child->GetNext()) {
      if (const auto* const paragraph = child->As<SimpleParagraph>()) m_paragraphs.push_back(paragraph);
      if (const Layout::iContentNode* const inner = child->AsContentNode()) Collect(*inner);
    }
  }

  // Owned by the document in m_converter.
  std::vector<const SimpleParagraph*> m_paragraphs;
};

// Both arguments go into the XML as they are, so properties are elements such as "<b/>". The
// preserve attribute keeps spaces at the ends of the text.
std::string TextRun(const std::string& text, const std::string& properties = {}) {
  return "<r><rPr>" + properties + "</rPr><t space='preserve'>" + text + "</t></r>";
}
std::string Paragraph(const std::string& content, const std::string& properties = {}) {
  return "<p><pPr>" + properties + "</pPr>" + content + "</p>";
}
// A field is held together by three such marks in runs of their own: begin, separate and end.
std::string Mark(const std::string& type) { return "<r><fldChar fldCharType='" + type + "'/></r>"; }
// The instruction stands between begin and separate, and the stored result between separate and
// end. The result is a whole run or several, so that it can have its own format or hold another
// field.
std::string Field(const std::string& instruction, const std::string& result) {
  return Mark("begin") + "<r><instrText>" + instruction + "</instrText></r>" + Mark("separate") + result +
         Mark("end");
}

// With its answer in the data.
std::string FormField(const std::string& data) {
  // There is no instruction, so the answer must come from the data. "old" is the stored result,
  // which shows where the data has no usable answer.
  return "<r><fldChar fldCharType='begin'><ffData>" + data + "</ffData></fldChar></r>" + Mark("separate") +
         TextRun("old") + Mark("end");
}

TEST(FlowText, KeepsWhatARunShows) {
  // Some rows show a rule. Without preserve, " a\n" loses its outer spaces and becomes "a"; with
  // it, " b\nc " keeps them and the line break becomes a space. Deleted text and the old place of
  // moved text go, the new place stays. A code from the private range in an unknown font becomes a
  // bullet, while half a surrogate pair (D800) and 0 are left out.
  const struct {
    const char* name;
    std::string content, text;
  } cases[] = {
      {"text and marks", "<r><t>a</t><tab/><t>b</t><cr/><t>c</t><noBreakHyphen/><ptab/><br/></r>",
       "a\tb\nc\u2011\t\n|"},
      {"text behind a page break", "<r><t>a</t><br type='page'/><t>b</t><br type='column'/><t>c</t></r>",
       "a\fb\rc|"},
      {"spaces that count and others", "<r><t> a\n</t><t space='preserve'> b\nc </t></r>", "a b c |"},
      {"no size", TextRun("a", "<sz val='0'/>"), "a|"},
      {"hidden text", TextRun("a", "<vanish/>") + TextRun("b", "<vanish val='0'/>"), "b|"},
      {"deleted, moved and inserted text",
       "<del>" + TextRun("a") + "</del><moveFrom>" + TextRun("b") + "</moveFrom><moveTo>" + TextRun("b") +
           "</moveTo><ins>" + TextRun("c") + "</ins>",
       "bc|"},
      {"wrapped text",
       "<sdt><sdtPr><rPr/></sdtPr><sdtContent>" + TextRun("a") + "</sdtContent></sdt><hyperlink>" +
           TextRun("b") + "</hyperlink><smartTag>" + TextRun("c") + "</smartTag>",
       "abc|"},
      {"the base of a phonetic guide",
       "<r><ruby><rt>" + TextRun("x") + "</rt><rubyBase>" + TextRun("a") + "</rubyBase></ruby><t>b</t></r>",
       "ab|"},
      {"symbols of fonts that aren't there",
       "<r><sym font='Wingdings' char='F0FC'/><sym font='Symbol' char='F061'/><sym char='0041'/>"
       "<sym font='Other' char='F041'/></r>",
       "✓αA•|"},
      {"symbols without a valid code", "<r><t>a</t><sym char='D800'/><sym char='0000'/><t>b</t></r>", "ab|"},
  };
  for (const auto& c : cases) EXPECT_EQ(Text(Paragraph(c.content)).ToString(), c.text) << c.name;
  // Inside a table cell the page break is dropped: no "\f" comes between a and b.
  EXPECT_EQ(Text("<tbl><tr><tc><p><r><t>a</t><br type='page'/><t>b</t></r></p></tc></tr></tbl>").ToString(),
            "ab|");
  // Columns are as long as this layout makes them.
  EXPECT_EQ(Text(Paragraph(TextRun("a")) +
                 Paragraph("<r><lastRenderedPageBreak/><t>b</t></r>", "<sectPr><cols num='2'/></sectPr>") +
                 "<sectPr><type val='continuous'/></sectPr>")
                .ToString(),
            "a|b|");
}

TEST(FlowText, LeavesOutParagraphsWithoutAVisibleMark) {
  const std::string hidden = "<rPr><vanish/></rPr>", deleted = "<rPr><del/></rPr>";
  // A paragraph goes only if its mark is hidden or deleted and nothing in it is visible. Of the
  // six, the fourth stays because of its b, and the last because val='0' shows its mark. That
  // gives "b|" and "|".
  EXPECT_EQ(
      Text(Paragraph("", hidden) + Paragraph("", deleted) + Paragraph(TextRun("a", "<vanish/>"), hidden) +
           Paragraph(TextRun("b"), hidden) + Paragraph("<del>" + TextRun("c") + "</del>", deleted) +
           Paragraph("", "<rPr><vanish val='0'/></rPr>"))
          .ToString(),
      "b||");
}

TEST(FlowText, WarnsOnceOfEachKindLeftOut) {
  const std::string run = "<r><footnoteReference id='1'/><endnoteReference id='1'/></r><oMath/>";
  // Footnote, endnote and formula are three kinds. The run stands there twice, but each kind
  // counts once.
  EXPECT_EQ(Text(Paragraph(run + run)).CountWarnings(), 3U);

  const std::string comments =
      "<r><rPr><vanish/></rPr><commentReference id='1'/></r><r><commentReference id='2'/></r>";
  // Two comments, one of them in a hidden run, still make one warning.
  EXPECT_EQ(Text(Paragraph(comments)).CountWarnings(), 1U);
  const std::string link = "<hyperlink anchor='a'>" + TextRun("a") + "</hyperlink>";
  // A hyperlink element and a HYPERLINK field are one kind. A hyperlink without a target, below,
  // loses nothing and gives no warning.
  EXPECT_EQ(Text(Paragraph(link + Field("HYPERLINK \"b\"", TextRun("b")))).CountWarnings(), 1U);
  EXPECT_EQ(Text(Paragraph("<hyperlink>" + TextRun("a") + "</hyperlink>")).CountWarnings(), 0U);

  const std::string newer = "<AlternateContent><Choice Requires='w14'/></AlternateContent>";
  // One stands beside the paragraph and one inside it, and both count as the same kind.
  EXPECT_EQ(Text(newer + Paragraph(newer)).CountWarnings(), 1U);
  // Two fields of one type, one without a stored result and one with it, give a single warning.
  EXPECT_EQ(Text(Paragraph(Field("EQ \\f(1,2)", "") + Field("EQ", TextRun("1")))).CountWarnings(), 1U);
  EXPECT_EQ(Text(Paragraph("<fldSimple instr='SEQ Figure'/>")).CountWarnings(), 1U);
  EXPECT_EQ(Text(Paragraph("<fldSimple instr='DATE'/>")).CountWarnings(), 1U);
  // Both fields have something to show, so nothing is reported.
  EXPECT_EQ(Text(Paragraph(Field("TOC", Field("PAGEREF a", TextRun("a"))))).CountWarnings(), 0U);

  // Each format is put on two runs, so a count of 1 also shows that it isn't repeated. Values
  // without an effect, such as a width of 100, give no warning, and neither do shadings that come
  // down to one colour.
  const std::pair<const char*, unsigned> formats[] = {
      {"<em val='dot'/>", 1},         {"<em val='none'/>", 0},
      {"<w val='150'/>", 1},          {"<w val='100'/>", 0},
      {"<shd val='diagStripe'/>", 1}, {"<shd val='pct10'/><shd val='clear' fill='FF0000'/>", 0}};
  for (const auto& [format, count] : formats)
    EXPECT_EQ(Text(Paragraph(TextRun("a", format) + TextRun("b", format))).CountWarnings(), count) << format;

  // The stored result is good enough in the body. In a header the right text depends on the page,
  // so the same field gives a warning there.
  const std::string title = Paragraph(Field("STYLEREF 1", TextRun("a")));
  EXPECT_EQ(Text(title).CountWarnings(), 0U);
  const Parts header = {{"header1.xml", "<hdr>" + title + "</hdr>"}};
  const std::string section = "<sectPr><headerReference type='default' id='header1'/></sectPr>";
  EXPECT_EQ(Text(Paragraph(TextRun("a")) + section, header).CountWarnings(), 1U);
}

TEST(FlowText, AlignsTabsWhateverStopsThereAre) {
  // The line is 468 points long.
  const auto find_stops = [](const std::string& content) {
    // The paragraph's own stops are at 250 and 450 points (5000 / 20 and 9000 / 20). Its indents
    // leave the text from 20 to 418 points of the line.
    const std::string properties =
        "<tabs><tab val='left' pos='5000'/><tab val='right' pos='9000'/></tabs><ind left='400' "
        "right='1000'/>";
    const Text text(Paragraph(content, properties));
    std::string stops;
    // Positions are fortieths of a point. The letter is picked by the distance from eTabLeft, so
    // this relies on left, right and center following each other in the enum.
    for (const Layout::Tab& stop : text.Paragraph().GetTabStops())
      stops += std::to_string(stop.position / 40) + "lrc"[stop.alignment - Layout::eTabLeft] + ' ';
    return stops;
  };
  const auto tab = [](const std::string& alignment, const std::string& area = "margin") {
    return "<r><ptab alignment='" + alignment + "' relativeTo='" + area + "'/></r>";
  };
  // A plain tab leaves the paragraph's own stops as they are.
  EXPECT_EQ(find_stops("<r><tab/></r>"), "250l 450r ");
  // The middle of 468 is 234. The own stops at 250 and 450 must go, or the second tab would end at
  // one of them and not at 468.
  EXPECT_EQ(find_stops(tab("center") + tab("right")), "234c 468r ");
  EXPECT_EQ(find_stops(tab("right")), "468r ");
  // Relative to the indent, the right end is 468 - 50 = 418. The own stop at 250 lies before it
  // and goes; the one at 450 lies behind it, where it can't catch the tab, and stays.
  EXPECT_EQ(find_stops(tab("right", "indent")), "418r 450r ");
}

TEST(FlowText, ShowsFields) {
  // The stored 7 must not show up in a result: the field turns into a "#" that is numbered in the
  // layout.
  const std::string page = Field(" PAGE ", TextRun("7"));
  // Instructions are read without their outer spaces and in either case, and may be split over
  // runs ("PA" and "GE"). A field stays open across paragraphs until its end mark, and one inside
  // an instruction shows nothing. Buttons show the words behind their target. A SYMBOL field shows
  // its character, here © for 211 in the Symbol font, even where a result is stored. Without an
  // end the instruction stays hidden and the next paragraph still shows; marks without a begin are
  // ignored.
  const struct {
    const char* name;
    std::string body, text;
  } cases[] = {
      {"a stored result", Paragraph(TextRun("a") + Field(" REF x ", TextRun("b")) + TextRun("c")), "abc|"},
      {"page numbers", Paragraph(page + TextRun(" of ") + Field("numpages", TextRun("9"))), "# of ##|"},
      {"simple fields",
       Paragraph("<fldSimple instr='PAGE'>" + TextRun("7") + "</fldSimple><fldSimple instr=' AUTHOR '>" +
                 TextRun("a") + "</fldSimple>"),
       "#a|"},
      {"an instruction in pieces",
       Paragraph(Mark("begin") + "<r><instrText> PA</instrText></r><r><instrText>GE </instrText></r>" +
                 Mark("end")),
       "#|"},
      {"a field in a result, over two paragraphs",
       Paragraph(Mark("begin") + "<r><instrText>TOC</instrText></r>" + Mark("separate") +
                 Field("HYPERLINK", TextRun("a") + page)) +
           Paragraph(TextRun("b") + Mark("end") + TextRun("c")),
       "a#|bc|"},
      {"a field in an instruction",
       Paragraph(Mark("begin") + "<r><instrText>IF </instrText></r>" + Field("PAGE", TextRun("1")) +
                 Mark("separate") + TextRun("a") + Mark("end")),
       "a|"},
      {"a whole field in one run",
       Paragraph(
           "<r><fldChar fldCharType='begin'/><instrText>DATE</instrText><fldChar fldCharType='separate'/>"
           "<t>a</t><fldChar fldCharType='end'/><t>b</t></r>" +
           page),
       "ab#|"},
      {"a button",
       Paragraph(Mark("begin") + "<r><instrText> MACROBUTTON Run [Click here] </instrText></r>" +
                 Mark("end")),
       "[Click here] |"},
      {"a button with an empty result", Paragraph(Field("GOTOBUTTON there Go", "")), "Go|"},
      {"symbols",
       Paragraph(Field("SYMBOL 211 \\f \"Symbol\"", "") + Field("SYMBOL 0x41 \\s 9", TextRun("b"))), "©A|"},
      {"no end", Paragraph(Mark("begin") + "<r><instrText>DATE</instrText></r>") + Paragraph(TextRun("a")),
       "|a|"},
      {"only an end", Paragraph(Mark("separate") + Mark("end") + TextRun("a")), "a|"},
  };
  for (const auto& c : cases) EXPECT_EQ(Text(c.body).ToString(), c.text) << c.name;
}

TEST(FlowText, ShowsTheAnswersOfForms) {
  const std::string entries = "<listEntry val='a'/><listEntry val='b'/>";
  // In a check box, checked goes over default, and an element without val means yes. In a list,
  // result goes over default, both count from 0, and without either the first entry is taken. With
  // two entries a result of 2 points behind the last, so the stored "old" stays. Text fields keep
  // their stored result.
  const struct {
    std::string data, text;
  } cases[] = {
      {"<checkBox><default val='0'/></checkBox>", "☐|"},
      {"<checkBox><default/></checkBox>", "☒|"},
      {"<checkBox><default val='0'/><checked/></checkBox>", "☒|"},
      {"<checkBox><default/><checked val='0'/></checkBox>", "☐|"},
      {"<ddList>" + entries + "</ddList>", "a|"},
      {"<ddList><default val='1'/>" + entries + "</ddList>", "b|"},
      {"<ddList><result val='0'/><default val='1'/>" + entries + "</ddList>", "a|"},
      {"<ddList><result val='2'/>" + entries + "</ddList>", "old|"},
      {"<textInput/>", "old|"},
  };
  for (const auto& c : cases) EXPECT_EQ(Text(Paragraph(FormField(c.data))).ToString(), c.text) << c.data;
}

TEST(FlowText, NumbersPagesAsTheSectionSays) {
  // A number format in the instruction goes over that of the section. MERGEFORMAT isn't one, so
  // lowerRoman stays there. The number of pages ignores the section's format and is decimal.
  const struct {
    const char *section, *instruction;
    Layout::NumberFormat format;
  } cases[] = {
      {"", "PAGE", Layout::NumberFormat::Decimal},
      {"<pgNumType fmt='lowerRoman'/>", "PAGE \\* MERGEFORMAT", Layout::NumberFormat::LowerRoman},
      {"<pgNumType fmt='lowerRoman'/>", "PAGE \\* Arabic", Layout::NumberFormat::Decimal},
      {"<pgNumType fmt='upperLetter'/>", "PAGE \\* roman", Layout::NumberFormat::LowerRoman},
      {"<pgNumType fmt='upperLetter'/>", "NUMPAGES", Layout::NumberFormat::Decimal},
  };
  for (const auto& c : cases) {
    // The result is empty, so that the page number is the first child, as PageNumber() needs it.
    const Text text(Paragraph(Field(c.instruction, "")) + "<sectPr>" + c.section + "</sectPr>");
    EXPECT_EQ(text.PageNumber().GetNumberFormating(), c.format) << c.section << c.instruction;
  }
}

TEST(FlowText, StylesPageNumbersLikeText) {
  // The format comes from the stored result, whose text "i" is replaced: it is bold by its own
  // run, and its size of 40 half points, or 20 points, comes from the paragraph's style.
  const Text text(
      Paragraph(Field(" PAGE \\* roman ", TextRun("i", "<b/>")), "<pStyle val='s'/>"),
      {{"styles.xml",
        "<styles><style type='paragraph' styleId='s'><rPr><sz val='40'/></rPr></style></styles>"}});
  EXPECT_TRUE(text.Run().GetBold());
  EXPECT_EQ(text.Run().GetPointSize(), 20);
}

// Four layers to look through: the defaults, a default style with italics, base with derived on
// top of it, and the character style c. The styles base and derived have values in common, so a
// test can tell which of the two has won.
constexpr char styles[] =
    "<styles><docDefaults><rPrDefault><rPr><sz val='20'/></rPr></rPrDefault>"
    "<pPrDefault><pPr><spacing after='100' line='480' lineRule='exact'/></pPr></pPrDefault></docDefaults>"
    "<style type='paragraph' default='1' styleId='n'><rPr><i/></rPr></style>"
    "<style type='paragraph' styleId='base'><pPr><spacing before='200'/><tabs><tab val='left' pos='400'/>"
    "<tab val='end' pos='800'/></tabs></pPr><rPr><b/><caps/></rPr></style>"
    "<style type='paragraph' styleId='derived'><basedOn val='base'/><pPr><spacing before='300'/></pPr>"
    "<rPr><caps val='0'/></rPr></style>"
    "<style type='character' styleId='c'><rPr><vertAlign val='superscript'/><color val='FF0000'/><u "
    "val='single'/>"
    "</rPr></style></styles>";

TEST(FlowText, PutsLayersOverEachOther) {
  const Parts parts = {{"styles.xml", styles}};
  const std::string tabs = "<tabs><tab val='clear' pos='400'/><tab val='center' pos='600'/></tabs>";
  // The paragraph's own properties go over derived, base and the defaults. In the runs, those in
  // the rPr go over c, and c over the paragraph's style.
  const Text text(Paragraph(TextRun("a") + TextRun("b", "<rStyle val='c'/>") +
                                TextRun("c", "<rStyle val='c'/><vertAlign val='baseline'/><b val='0'/>"),
                            "<pStyle val='derived'/><spacing line='360'/>" + tabs),
                  parts);
  const Layout::SimpleParagraphStyle& style = text.Paragraph();
  // 300 / 20 from derived, not 200 / 20 from base.
  EXPECT_EQ(style.GetSpaceBefore(), 15);
  // 100 / 20, which only the defaults give.
  EXPECT_EQ(style.GetSpaceAfter(), 5);
  // A line value without a rule of its own is a multiple of 240, so 360 gives 1.5. The exact rule
  // of the defaults belongs to their 480 and isn't taken over, or this would be 18 points.
  EXPECT_EQ(style.GetLineHeightMode(), Layout::eLineHeightMultiplier);
  EXPECT_EQ(style.GetLineHeightMultiplier(), 1.5);
  // The paragraph clears 400 and adds 600, and 800 is left from base. A cleared stop doesn't
  // appear in the list.
  ASSERT_EQ(style.GetTabStops().size(), 2U);
  // 600 twentieths of a point are 30 points, and 30 * 40 = 1200.
  EXPECT_EQ(style.GetTabStops()[0].position, 1200);
  // The "end" of base is the right side in this text.
  EXPECT_EQ(style.GetTabStops()[1].alignment, Layout::eTabRight);
  EXPECT_EQ(text.Run(0).GetPointSize(), 10);
  EXPECT_TRUE(text.Run(0).GetBold());
  // derived turns the capitals of base off with val='0'; leaving them out would have kept them.
  EXPECT_FALSE(text.Run(0).GetAllCaps());
  EXPECT_TRUE(text.Run(1).GetSuperScript());
  // The colour is FF0000 in the style and gets a full alpha value in front.
  EXPECT_EQ(text.Run(1).GetColor(), 0xFFFF0000);
  // The run names the style c, but its own baseline and b val='0' go over the superscript of c and
  // the bold of base.
  EXPECT_FALSE(text.Run(2).GetSuperScript());
  EXPECT_FALSE(text.Run(2).GetBold());

  // -5 half points are -2.5 points, and times 40 that is -100.
  EXPECT_EQ(Text(Paragraph(TextRun("a", "<position val='-5'/>"))).Run().GetRise(), -100);

  // Without a known style the default one counts.
  for (const char* const properties : {"", "<pStyle val='none'/>"})
    EXPECT_TRUE(Text(Paragraph(TextRun("a"), properties), parts).Run().GetItalic()) << properties;
  // Links in a table of contents are black.
  const Text link(
      Paragraph("<hyperlink anchor='_Toc1'>" + TextRun("a", "<rStyle val='c'/>") + "</hyperlink>"), parts);
  // The style c would make this red and underlined. The anchor that begins with _Toc takes both
  // away.
  EXPECT_EQ(link.Run().GetColor(), Layout::s_black);
  EXPECT_FALSE(link.Run().GetUnderline());
  // Where its mark has a line to itself, that is as high as the mark.
  for (const auto& [content, size] :
       {std::pair("", 14), {"<r><t>a</t><br/></r>", 14}, {"<r><t>a</t></r>", 11}}) {
    // The mark has 28 half points, or 14 points. It is alone in the empty paragraph and behind the
    // final break, so the line gets 14. Behind the a it shares a line with text, and the size
    // stays at 11.
    EXPECT_EQ(Text(Paragraph(content, "<rPr><sz val='28'/></rPr>")).Paragraph().TextStyle().GetPointSize(),
              size)
        << content;
  }
}

TEST(FlowText, ReadsIndents) {
  // Lengths are divided by 20, so 360 becomes 18. A hanging indent is negative and brings a tab
  // stop with it, so that text behind a tab lines up. Where both are given firstLine wins: 720 /
  // 20 = 36, and no stop is added.
  const struct {
    const char* indents;
    double start, end, text;
    std::size_t stops;
  } cases[] = {
      {"left='360' right='200' firstLine='100'", 18, 10, 5, 0},
      {"start='360' end='200' hanging='360'", 18, 10, -18, 1},
      {"hanging='360' firstLine='720'", 0, 0, 36, 0},
  };
  for (const auto& c : cases) {
    const Text text(Paragraph("", "<ind " + std::string(c.indents) + "/>"));
    EXPECT_EQ(text.Paragraph().GetStartIndent(), c.start) << c.indents;
    EXPECT_EQ(text.Paragraph().GetEndIndent(), c.end) << c.indents;
    EXPECT_EQ(text.Paragraph().GetTextIndent(), c.text) << c.indents;
    EXPECT_EQ(text.Paragraph().GetTabStops().size(), c.stops) << c.indents;
  }
}

TEST(FlowText, BeginsAtTheRightInRightToLeftText) {
  // In right-to-left text left means the side where lines begin, so left='360' ends up as the end
  // indent of 18 and right='200' as the start indent of 10. The values left and right of jc change
  // places in the same way, both begins at the right, and center stays. In the last row the second
  // bidi switches the first off, and nothing is swapped.
  const struct {
    const char* properties;
    double start, end;
    Layout::TextJustification justification;
  } cases[] = {
      {"", 10, 18, Layout::TextJustifyRight},
      {"<jc val='both'/>", 10, 18, Layout::TextJustifyRight},
      {"<jc val='left'/>", 10, 18, Layout::TextJustifyRight},
      {"<jc val='right'/>", 10, 18, Layout::TextJustifyLeft},
      {"<jc val='center'/>", 10, 18, Layout::TextJustifyCenter},
      {"<bidi val='0'/><jc val='right'/>", 18, 10, Layout::TextJustifyRight},
  };
  for (const auto& c : cases) {
    const Text text(Paragraph("", std::string("<bidi/><ind left='360' right='200'/>") + c.properties));
    EXPECT_EQ(text.Paragraph().GetStartIndent(), c.start) << c.properties;
    EXPECT_EQ(text.Paragraph().GetEndIndent(), c.end) << c.properties;
    EXPECT_EQ(text.Paragraph().GetJustificationMode(), c.justification) << c.properties;
  }
}

TEST(FlowText, SpacesParagraphsAsOnWebPages) {
  const std::string spacing =
      "<spacing before='100' beforeAutospacing='1' after='100' afterAutospacing='1'/>";
  const std::string list = "<numPr><numId val='1'/></numPr>";
  // Five paragraphs: a plain one, two items of one list, a plain one, and one alone in a table
  // cell. Each has automatic spacing next to spacing of 100 (5 points).
  const std::string body = Paragraph("", spacing) + Paragraph("", list + spacing) +
                           Paragraph("", list + spacing) + Paragraph("", spacing) + "<tbl><tr><tc>" +
                           Paragraph("", spacing) + "</tc></tr></tbl>";
  const auto spaces = [&](const Parts& parts) {
    const Text text(body, parts);
    std::string result;
    // One round for each paragraph of the body above, the one in the cell included.
    for (std::size_t i = 0; i < 5; ++i) {
      result += std::to_string(static_cast<int>(text.Paragraph(i).GetSpaceBefore())) + " " +
                std::to_string(static_cast<int>(text.Paragraph(i).GetSpaceAfter())) + "|";
    }
    return result;
  };
  // Automatic space is 14 points and the given 5 don't count. It is dropped above the first
  // paragraph of the body, between two items of a list, and at the top and the bottom of a cell.
  EXPECT_EQ(spaces({}), "0 14|14 0|0 14|14 14|0 0|");
  EXPECT_EQ(
      spaces({{"settings.xml", "<settings><compat><doNotUseHTMLParagraphAutoSpacing/></compat></settings>"}}),
      "5 5|5 5|5 5|5 5|5 5|");
}

TEST(FlowText, KeepsToTheGridOfItsSection) {
  const std::string box =
      "<r><pict><rect><textbox "
      "style='mso-fit-shape-to-text:t'><txbxContent><p/></txbxContent></textbox></rect>"
      "</pict></r>";
  const std::string body = Paragraph("") + Paragraph("", "<snapToGrid val='0'/>") +
                           "<tbl><tr><tc><p/></tc></tr></tbl>" + Paragraph(box);
  // The pitch of 360 is 18 points. Paragraph 0 is plain, 1 opts out, 2 is in the table, 3 holds
  // the text box and 4 is inside it.
  const Text text(body + "<sectPr><docGrid type='lines' linePitch='360'/></sectPr>");
  EXPECT_EQ(text.Paragraph(0).GetLinePitch(), 18);
  EXPECT_EQ(text.Paragraph(1).GetLinePitch(), 0);
  EXPECT_EQ(text.Paragraph(2).GetLinePitch(), 18);
  EXPECT_EQ(text.Paragraph(4).GetLinePitch(), 0) << "in a text box";
  // Without a type the grid has a pitch but doesn't apply.
  EXPECT_EQ(Text(body + "<sectPr><docGrid linePitch='360'/></sectPr>").Paragraph().GetLinePitch(), 0);
  // snapToGrid can be switched off in the defaults as well, and a paragraph that says nothing
  // follows them.
  const Parts defaults = {{"styles.xml",
                           "<styles><docDefaults><pPrDefault><pPr><snapToGrid val='0'/></pPr></pPrDefault>"
                           "</docDefaults></styles>"}};
  EXPECT_EQ(Text(body + "<sectPr><docGrid type='lines' linePitch='360'/></sectPr>", defaults)
                .Paragraph()
                .GetLinePitch(),
            0);
}

TEST(FlowText, BeginsPagesOnlyInTheBody) {
  const std::string paragraph = Paragraph("", "<pageBreakBefore/>");
  const Text text(paragraph + Paragraph("", "<pageBreakBefore val='0'/>") +
                  Paragraph("", "<pageBreakBefore/><framePr w='99'/>") + "<tbl><tr><tc>" + paragraph +
                  "</tc></tr></tbl>");
  EXPECT_TRUE(text.Paragraph(0).BeginsPage());
  // These are the paragraph with val='0', the one in a frame and the one in a table cell. The last
  // two ask for a new page but don't get one.
  for (const std::size_t i : {1, 2, 3}) EXPECT_FALSE(text.Paragraph(i).BeginsPage()) << i;
}

TEST(FlowText, StrikesOnceForTwice) {
  // One of the two is enough: the val='0' of one doesn't switch the other off.
  EXPECT_TRUE(Text(Paragraph(TextRun("a", "<strike val='0'/><dstrike/>"))).Run().GetStrikeThrough());
  EXPECT_TRUE(Text(Paragraph(TextRun("a", "<strike/><dstrike val='0'/>"))).Run().GetStrikeThrough());
}

TEST(FlowText, HasSizesOfItsOwnInComplexScripts) {
  // A run with rtl or cs takes szCs and bCs in place of sz and b.
  const std::string sizes = "<b/><sz val='20'/><szCs val='40'/>";
  const Parts styles = {{"styles.xml",
                         "<styles><docDefaults><rPrDefault><rPr><szCs val='30'/><bCs/></rPr></rPrDefault>"
                         "</docDefaults></styles>"}};
  // The second row takes 40 half points and the bold of the defaults, and the third switches just
  // that bold off, although b is on. The last gives no szCs, so the 30 of the defaults count (15
  // points) and its own sz doesn't.
  const struct {
    std::string properties;
    double size;
    bool is_bold;
  } cases[] = {{sizes, 10, true},
               {sizes + "<rtl/>", 20, true},
               {sizes + "<cs/><bCs val='0'/>", 20, false},
               {"<rtl/><sz val='20'/>", 15, true}};
  for (const auto& c : cases) {
    const Text text(Paragraph(TextRun("a", c.properties)), styles);
    EXPECT_EQ(text.Run().GetPointSize(), c.size) << c.properties;
    EXPECT_EQ(text.Run().GetBold(), c.is_bold) << c.properties;
  }
}

TEST(FlowText, MakesSmallCapitalsOfSmallLetters) {
  // The text is cut where small letters begin or end: "É", "aé" with its combining accent, " 1"
  // and "b". The accent must stay with its letter, and capitals, spaces and digits keep the full
  // size.
  const Text text(Paragraph(TextRun("Éaé\u0301 1b", "<smallCaps/>")));
  EXPECT_EQ(text.ToString(), "Éaé\u0301 1b|");
  // The small letters are in runs 1 and 3. They have both flags, as they are shown as capitals and
  // in a smaller size.
  for (const std::size_t run : {0, 1, 2, 3}) {
    EXPECT_EQ(text.Run(run).GetSmallCaps(), run % 2 == 1) << run;
    EXPECT_EQ(text.Run(run).GetAllCaps(), run % 2 == 1) << run;
  }
  // With caps as well, the letters are full capitals.
  EXPECT_FALSE(Text(Paragraph(TextRun("a", "<smallCaps/><caps/>"))).Run().GetSmallCaps());
}

TEST(FlowText, JoinsEqualNeighbours) {
  const std::string line = "val='single' sz='8' space='2' color='auto'/>";
  const std::string borders = "<pBdr><top " + line + "<bottom " + line + "</pBdr>";
  const std::string spacing = "<contextualSpacing/><spacing before='100' after='100'/>";
  // The first two are equal neighbours. The table has no rows and so no paragraph of its own,
  // which makes the last paragraph number 3.
  const Text text(Paragraph("", borders + spacing) + Paragraph("", borders + spacing) + Paragraph("") +
                  "<tbl/>" + Paragraph("", spacing + "<pStyle val='s'/>"));
  // sz='8' is in eighths of a point, so the line is 1 point thick, or 40. The space of 2 points
  // would be 80; the offset is 100, half a thickness more.
  EXPECT_EQ(text.Paragraph(0).GetBorders().GetThickness(Layout::eUpDir), 40);
  EXPECT_EQ(text.Paragraph(0).GetBorders().GetOffset(Layout::eUpDir), 100);
  // Equal borders are drawn around both paragraphs together, so the two edges between them go and
  // the outer ones stay.
  EXPECT_EQ(text.Paragraph(0).GetBorders().GetThickness(Layout::eDownDir), 0);
  EXPECT_EQ(text.Paragraph(1).GetBorders().GetThickness(Layout::eUpDir), 0);
  EXPECT_EQ(text.Paragraph(1).GetBorders().GetThickness(Layout::eDownDir), 40);
  EXPECT_EQ(text.Paragraph(0).GetSpaceBefore(), 5);
  // Contextual spacing drops the space between neighbours of the same style, on both sides. The
  // space above the first stays.
  EXPECT_EQ(text.Paragraph(0).GetSpaceAfter(), 0);
  EXPECT_EQ(text.Paragraph(1).GetSpaceBefore(), 0);
  // Here the paragraph comes behind a table, and its space before is kept.
  EXPECT_EQ(text.Paragraph(3).GetSpaceBefore(), 5);
}

TEST(FlowText, IsWhiteOnDarkBackgrounds) {
  const std::string dark = "<shd val='clear' fill='000040'/>", grey = "<shd val='pct25' fill='auto'/>";
  // Text without a colour, or with the automatic one, turns white on a dark ground. The run's own
  // shading counts before the paragraph's, so it is black on white there. A given colour stays
  // even where it is nearly black, and a quarter of grey isn't dark.
  const struct {
    const char* name;
    std::string paragraph, run;
    Layout::ARGB color;
  } cases[] = {
      {"a dark paragraph", dark, "", 0xFFFFFFFF},
      {"grey", grey, "", 0xFF000000},
      {"light text in a dark paragraph", dark, "<shd val='clear' fill='FFFFFF'/>", 0xFF000000},
      {"a colour of its own", dark, "<color val='000001'/>", 0xFF000001},
      {"an automatic colour", dark, "<color val='auto'/>", 0xFFFFFFFF},
  };
  for (const auto& c : cases)
    EXPECT_EQ(Text(Paragraph(TextRun("a", c.run), c.paragraph)).Run().GetColor(), c.color) << c.name;
}

std::string Level(int level, const std::string& content) {
  return "<lvl ilvl='" + std::to_string(level) + "'>" + content + "</lvl>";
}
// The paragraph has no text of its own, so what a test sees is the label alone.
std::string Item(int num_id, int level, const std::string& more = {}) {
  return Paragraph("", "<numPr><ilvl val='" + std::to_string(level) + "'/><numId val='" +
                           std::to_string(num_id) + "'/></numPr>" + more);
}

TEST(FlowLists, CountItems) {
  // With nothing behind the label, the expected strings need no tabs.
  const std::string suffix = "<suff val='nothing'/>";
  // The nums 1 and 3 share the definition 0, and 3 has a start of its own. Num 4 reaches num 1
  // through the style 'list', and 2, 5, 6, 7 and 8 use the definitions 1, 3, 4, 5 and 6.
  const std::string numbering =
      "<numbering><abstractNum abstractNumId='0'>" +
      Level(0, suffix + "<start val='1'/><lvlText val='%1'/>") +
      Level(1, suffix + "<start val='1'/><lvlText val='%1.%2'/>") +
      Level(2, suffix +
                   "<start val='1'/><numFmt val='lowerLetter'/><lvlRestart val='0'/>"
                   "<lvlText val='%2%3)'/>") +
      "</abstractNum><abstractNum abstractNumId='1'>" +
      Level(0, suffix + "<start val='0'/><lvlText val='%1'/>") +
      Level(1, suffix + "<numFmt val='upperRoman'/><start val='2000000000'/><lvlText val='%2'/>") +
      "</abstractNum><abstractNum abstractNumId='2'><numStyleLink val='list'/></abstractNum>"
      "<abstractNum abstractNumId='3'><multiLevelType val='singleLevel'/>" +
      Level(0, "<suff val='space'/><numFmt val='none'/><lvlText val='Note%1:'/>") +
      "</abstractNum><abstractNum abstractNumId='4'>" +
      Level(0, suffix + "<numFmt val='bullet'/><lvlText val='l'/><lvlPicBulletId val='0'/>") +
      "</abstractNum><abstractNum abstractNumId='5'>" +
      Level(0, suffix + "<numFmt val='upperRoman'/><start val='4'/><lvlText val='%1'/>") +
      Level(1, suffix + "<numFmt val='decimalZero'/><isLgl/><lvlText val='%1.%2'/>") +
      "</abstractNum><abstractNum abstractNumId='6'>" +
      Level(0, suffix + "<numFmt val='taiwaneseCountingThousand'/><start val='12'/><lvlText val='第%1条'/>") +
      "</abstractNum><num numId='7'><abstractNumId val='5'/></num><num numId='8'><abstractNumId "
      "val='6'/></num>"
      "<num numId='1'><abstractNumId val='0'/></num><num numId='2'><abstractNumId val='1'/></num>"
      "<num numId='3'><abstractNumId val='0'/><lvlOverride ilvl='0'><startOverride "
      "val='5'/></lvlOverride></num>"
      "<num numId='4'><abstractNumId val='2'/></num><num numId='5'><abstractNumId "
      "val='3'/></num><num numId='6'><abstractNumId val='4'/></num></numbering>";
  const Parts parts = {
      {"numbering.xml", numbering},
      {"styles.xml",
       "<styles><style type='numbering' styleId='list'><pPr><numPr><numId val='1'/></numPr></pPr></style>"
       "<style type='paragraph' styleId='item'><pPr><numPr><ilvl val='1'/><numId "
       "val='1'/></numPr></pPr></style>"
       "</styles>"}};
  const std::string style = "<pStyle val='item'/>";
  // Counters belong to the definition, so 1 and 3 go on together: 1, 5, 6, 7, 8, with the start of
  // 5 used once. A level that was passed over counts as begun: after 1.1 the next item above is 2.
  // The third level has lvlRestart 0 and goes from a to b although the level above it has moved. A
  // level that isn't defined falls back to the last one that is.
  const struct {
    const char* name;
    std::string body, text;
  } cases[] = {
      {"levels", Item(1, 0) + Item(1, 1) + Item(1, 1) + Item(1, 0) + Item(1, 1), "1|1.1|1.2|2|2.1|"},
      {"a first item below", Item(1, 1) + Item(1, 0), "1.1|2|"},
      {"a level that goes on", Item(1, 2) + Item(1, 1) + Item(1, 2), "1a)|1.2|2b)|"},
      {"a start at 0", Item(2, 0) + Item(2, 0) + Item(2, 0), "0|1|2|"},
      {"a huge roman number", Item(2, 1), "2000000000|"},
      {"a level that isn't defined", Item(1, 7), "1a)|"},
      {"one list after another", Item(1, 0) + Item(2, 0) + Item(1, 0), "1|0|2|"},
      {"a start of its own, once", Item(1, 0) + Item(3, 0) + Item(3, 0) + Item(1, 0) + Item(3, 0),
       "1|5|6|7|8|"},
      {"a linked definition", Item(4, 0) + Item(4, 1), "1|1.1|"},
      {"words without a number", Item(5, 3), "Note: |"},
      {"a picture", Item(6, 0), "•|"},
      {"clauses of a contract", Item(7, 0) + Item(7, 1) + Item(7, 1), "IV|4.00|4.01|"},
      {"Chinese numbers as other programs call them", Item(8, 0), "第十二条|"},
      {"no list", Item(0, 0) + Item(99, 0), "||"},
      {"the style's list",
       Paragraph("", style) + Paragraph("", style + "<numPr><ilvl val='0'/></numPr>") +
           Paragraph("", style + "<numPr><numId val='0'/></numPr>"),
       "1.1|2||"},
      {"hidden items don't count", Item(1, 0) + Item(1, 0, "<rPr><vanish/></rPr>") + Item(1, 0), "1|2|"},
  };
  // Other rows: a roman number of 2000000000 is written in digits, isLgl turns the IV of the level
  // above into a 4, and a level without a start begins at 0. A numId of 0 takes a paragraph out of
  // its style's list, and an unknown one gives no label.
  for (const auto& c : cases) EXPECT_EQ(Text(c.body, parts).ToString(), c.text) << c.name;
}

TEST(FlowLists, PlaceTheirItems) {
  // The text begins at 36 points and the label 18 points before it.
  const std::string indents = "<pPr><ind left='720' hanging='360'/></pPr>";
  const Parts parts = {
      {"numbering.xml",
       "<numbering><abstractNum abstractNumId='0'>" +
           Level(0, indents + "<numFmt val='bullet'/><lvlText val='\uF0B7'/><rPr><rFonts ascii='Symbol'/>"
                              "<b val='0'/></rPr>") +
           Level(1,
                 indents +
                     "<start val='1'/><numFmt val='lowerRoman'/><lvlText val='%2.'/><lvlJc val='right'/>") +
           "</abstractNum><num numId='1'><abstractNumId val='0'/></num></numbering>"},
      {"styles.xml",
       "<styles><style type='paragraph' styleId='s'><pPr><ind left='100'/></pPr></style>"
       "<style type='paragraph' styleId='list'><pPr><numPr><numId val='1'/></numPr><ind left='1440'/></pPr>"
       "</style></styles>"}};

  // The paragraph mark is bold, underlined and has 20 points. The label takes the size from it,
  // its level switches the bold off, and the underline isn't taken over.
  const Text bullet(Item(1, 0, "<pStyle val='s'/><rPr><b/><sz val='40'/><u val='single'/></rPr>"), parts);
  EXPECT_EQ(bullet.ToString(), "•\t|");
  EXPECT_FALSE(bullet.Run().GetBold());
  EXPECT_FALSE(bullet.Run().GetUnderline());
  EXPECT_EQ(bullet.Run().GetPointSize(), 20);
  // The indent of the level (36) goes over that of the paragraph's style (5), but the paragraph's
  // own goes over both, as the 50 below shows.
  EXPECT_EQ(bullet.Paragraph().GetStartIndent(), 36);
  EXPECT_EQ(bullet.Paragraph().GetTextIndent(), -18);
  EXPECT_EQ(Text(Item(1, 0, "<ind left='1000'/>"), parts).Paragraph().GetStartIndent(), 50);

  const Text styled(Paragraph("", "<pStyle val='list'/>"), parts);
  // Here the style itself names the list, so its 1440 / 20 = 72 goes over the level. It has no
  // hanging indent, and the -18 of the level stays.
  EXPECT_EQ(styled.Paragraph().GetStartIndent(), 72);
  EXPECT_EQ(styled.Paragraph().GetTextIndent(), -18);

  const Text number(Item(1, 1), parts);
  // A label that ends at the right needs a tab in front of it, up to a right stop, and one behind
  // it.
  EXPECT_EQ(number.ToString(), "\ti.\t|");
  // 36 - 36 = 0: the line begins at the margin, so that the first tab has room for the label.
  EXPECT_EQ(number.Paragraph().GetTextIndent(), -36);
  ASSERT_EQ(number.Paragraph().GetTabStops().size(), 2U);
  // 720 fortieths are 18 points, which is 36 - 18, where the label would begin if it weren't
  // aligned to the right.
  EXPECT_EQ(number.Paragraph().GetTabStops()[0].position, 720);
  EXPECT_EQ(number.Paragraph().GetTabStops()[0].alignment, Layout::eTabRight);
}

TEST(FlowFonts, ComeFromTheThemeAndThePackage) {
  const std::string fonts =
      "<fonts><font name='Own'><embedRegular id='font1' fontKey='{00000000-0000-0000-0000-000000000001}'/>"
      "<embedBold id='font2' fontKey='no key'/></font></fonts>";
  const std::string theme =
      "<theme><themeElements><fontScheme><majorFont><latin typeface='Major'/><cs typeface=''/>"
      "<font script='Arab' typeface='Script'/></majorFont></fontScheme></themeElements></theme>";
  Parts parts = {{"fontTable.xml", fonts},
                 {"theme.xml", theme},
                 {"styles.xml", "<styles><docDefaults/></styles>"},
                 {"font1.bin", std::string(40, 'x')},
                 {"font2.bin", std::string(40, 'x')}};
  // The ids in the font table lead to the two files through these relationships.
  parts["_rels/fontTable.xml.rels"] = Relationships({{"font1.bin", ""}, {"font2.bin", ""}});
  const Text text(Paragraph(TextRun("a", "<rFonts ascii='Own' asciiTheme='majorAscii'/>") +
                            TextRun("b", "<rFonts ascii='Own'/><b/>") +
                            TextRun("c", "<rFonts asciiTheme='majorHAnsi'/>") +
                            TextRun("d", "<rFonts asciiTheme='majorBidi'/><lang val='ar-SA'/>")),
                  parts);
  // A font given by name goes over the reference to the theme beside it.
  EXPECT_EQ(text.Run(0).GetFontFace(), "Own");
  EXPECT_EQ(text.Run(2).GetFontFace(), "Major");
  // The theme has no typeface for cs, so the one for the script of the run's language is taken:
  // ar-SA leads to Arab.
  EXPECT_EQ(text.Run(3).GetFontFace(), "Script");
  const Layout::SimpleFlowDocument& document = const_cast<Text&>(text).m_converter.GetFlowDocument();
  ASSERT_TRUE(document.FindEmbeddedFont("Own"));
  // The first byte is changed by the last byte of the key, which is 1.
  EXPECT_EQ(document.FindEmbeddedFont("Own")->front(), 'x' ^ 1);
  // The key of the bold font can't be read, so that font is left out and the regular one is still
  // there.
  EXPECT_FALSE(document.FindEmbeddedFont("Own Bold"));
}

TEST(FlowFonts, HaveTheLanguageOfTheText) {
  using enum FontSupport::EastAsianLanguage;
  const Parts parts = {
      {"settings.xml", "<settings><themeFontLang val='en-US' eastAsia='zh-CN'/></settings>"},
      {"styles.xml",
       "<styles><docDefaults><rPrDefault><rPr><lang eastAsia='en-US'/></rPr></rPrDefault></docDefaults>"
       "<style type='paragraph' styleId='s'><rPr><lang eastAsia='zh-TW'/></rPr></style></styles>"}};
  // The languages come from three places: the paragraph's style (zh-TW), the run itself (ja-JP),
  // and for a font of the theme the themeFontLang of the settings (zh-CN), which goes over the
  // style.
  const Text text(Paragraph(TextRun("a", "") + TextRun("b", "<lang eastAsia='ja-JP'/>") +
                                TextRun("c", "<rFonts eastAsiaTheme='majorEastAsia'/>"),
                            "<pStyle val='s'/>"),
                  parts);
  EXPECT_EQ(text.Run(0).GetEastAsianLanguage(), e_traditional_chinese);
  EXPECT_EQ(text.Run(1).GetEastAsianLanguage(), e_japanese);
  EXPECT_EQ(text.Run(2).GetEastAsianLanguage(), e_simplified_chinese);
  const Layout::SimpleFlowDocument& document = const_cast<Text&>(text).m_converter.GetFlowDocument();
  // en-US isn't an East Asian language, so the default gives no answer and the settings do.
  EXPECT_EQ(document.DefaultParagraphStyle().TextStyle().GetEastAsianLanguage(), e_simplified_chinese);
}

TEST(FlowFonts, TellWhetherChineseTextHasSerifs) {
  const Parts parts = {
      {"settings.xml", "<settings><themeFontLang eastAsia='zh-CN'/></settings>"},
      {"theme.xml",
       "<theme><themeElements><fontScheme><majorFont><ea typeface=''/><font script='Jpan' typeface='Mincho'/>"
       "<font script='Hans' typeface='黑体'/></majorFont></fontScheme></themeElements></theme>"},
      {"styles.xml",
       "<styles><docDefaults/><style type='paragraph' styleId='s'><rPr><rFonts "
       "eastAsia='楷体'/></rPr></style>"
       "</styles>"}};
  // The first run changes just its Latin font and keeps 楷体 from the style, which has serifs. The
  // second names 黑体, which has none. The third finds 黑体 in the theme: ea is empty, and zh-CN leads
  // to the script Hans, not to Jpan.
  const Text text(
      Paragraph(TextRun("a", "<rFonts ascii='Arial'/>") + TextRun("b", "<rFonts eastAsia='黑体'/>") +
                    TextRun("c",
                            "<rFonts asciiTheme='majorEastAsia' eastAsiaTheme='majorEastAsia'/>"
                            "<lang eastAsia='zh-CN'/>"),
                "<pStyle val='s'/>"),
      parts);
  EXPECT_TRUE(text.Run(0).GetEastAsianSerifs());
  EXPECT_FALSE(text.Run(1).GetEastAsianSerifs());
  EXPECT_FALSE(text.Run(2).GetEastAsianSerifs());
  // That font is only for Chinese text.
  EXPECT_NE(text.Run(2).GetFontFace(), "黑体");
}

TEST(OOXMLDeterminant, MixesPatterns) {
  // No shading at all gives no value, while nil and an automatic fill give 0, which is
  // transparent. A percentage mixes color over fill: half blue and half red is 0x80 of each (127.5
  // rounded up). Without colours it is black on white, so 20 percent leave 255 * 0.8 = 204, or CC.
  const struct {
    const char* shading;
    std::optional<Layout::ARGB> color;
  } cases[] = {
      {"", std::nullopt},
      {"<shd val='nil' fill='FF0000'/>", 0},
      {"<shd val='clear' color='000000' fill='auto'/>", 0},
      {"<shd val='clear' color='000000' fill='FF0000'/>", 0xFFFF0000},
      {"<shd val='solid' color='00FF00' fill='FF0000'/>", 0xFF00FF00},
      {"<shd val='pct50' color='0000FF' fill='FF0000'/>", 0xFF800080},
      {"<shd val='pct20'/>", 0xFFCCCCCC},
  };
  for (const auto& c : cases) {
    const auto package = MakePackage(Paragraph("", c.shading));
    const auto* const paragraph =
        As<CT::P>(package->GetMainDocument()->GetDocumentElement()->Child_body()->Children().front());
    EXPECT_EQ(OOXMLDeterminant::DetermineShadingColor(paragraph->Child_pPr()->Child_shd()), c.color)
        << c.shading;
  }
  EXPECT_EQ(OOXMLDeterminant::DetermineVerticalTextAnchor("middle-center"), Layout::AlignmentMiddle);
  // The names are compared with their case, so "Center" isn't known.
  EXPECT_EQ(OOXMLDeterminant::DetermineAlignmentType("Center"), Layout::eContentAlignmentInvalid);
}

TEST(FlowTextHostile, BearsFieldsWithoutAnEnd) {
  std::string body;
  // Each paragraph opens a field that never ends, so the fields pile up to 20000. The text stands
  // behind a separate mark and belongs to a result, so each x must still show.
  for (int i = 0; i < 20000; ++i) body += "<p>" + Mark("begin") + Mark("separate") + TextRun("x") + "</p>";
  const std::string text = Text(body).ToString();
  EXPECT_EQ(std::count(text.begin(), text.end(), 'x'), 20000);
}

// What many paragraphs refer to doesn't cost each of them its whole length.
TEST(FlowTextHostile, CutsWhatEachParagraphRepeats) {
  // A style with 5000 tab stops and a level with 5000 placeholders: a few characters in a
  // paragraph refer to both.
  std::string tabs, levels;
  for (int i = 0; i < 5000; ++i) {
    tabs += "<tab val='left' pos='" + std::to_string(i) + "'/>";
    levels += "%1.";
  }
  const Parts parts = {
      {"styles.xml",
       "<styles><style type='paragraph' styleId='s'><pPr><tabs>" + tabs + "</tabs></pPr></style></styles>"},
      {"numbering.xml",
       "<numbering><abstractNum abstractNumId='1'><lvl ilvl='0'><start val='30000'/><numFmt "
       "val='upperLetter'/><lvlText val='" +
           levels + "'/></lvl></abstractNum><num numId='1'><abstractNumId val='1'/></num></numbering>"}};
  const Text text(Paragraph("", "<pStyle val='s'/><numPr><numId val='1'/></numPr>"), parts);
  // The test sets upper bounds, not the exact lengths at which the converter cuts.
  EXPECT_LE(text.Paragraph().GetTabStops().size(), 200U);
  EXPECT_LE(text.ToString().size(), 3000U);
}

TEST(FlowTextHostile, EndsWhereContentIsNestedTooDeeply) {
  std::string links;
  // Each link holds an x and the next link, 60 deep.
  for (int i = 0; i < 60; ++i) links += "<hyperlink>" + TextRun("x");
  for (int i = 0; i < 60; ++i) links += "</hyperlink>";
  const std::string text = Text(Paragraph(links + TextRun("end"))).ToString();
  // The x of the first 32 links are kept and those further in are dropped.
  EXPECT_EQ(std::count(text.begin(), text.end(), 'x'), 32);
  // The text behind the links shows that only the deep part is lost and the paragraph goes on
  // after it.
  EXPECT_TRUE(text.ends_with("end|"));
}

}  // namespace
}  // namespace flx::OOXML
