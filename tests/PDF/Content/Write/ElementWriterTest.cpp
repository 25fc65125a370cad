/*
 * Checks the content streams that ElementWriter produces, mostly by feeding it elements that
 * ElementReader parsed from a small page and comparing the text, where bars separate the
 * operators. The writer holds state changes back until an element needs them, so the tables show
 * which operators appear, in which order and under which names. Begin selects the target and End
 * returns its stream; a save in between makes the work invalid.
 */
#include "PDF/Content/Write/ElementWriter.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "Common/Exception.h"
#include "Common/MessageOf.h"
#include "PDF/Content/Build/ElementBuilder.h"
#include "PDF/Content/PagesDoc.h"
#include "PDF/Content/Read/ElementReader.h"
#include "SDF/WriteText.h"

namespace flx::PDF {
namespace {

using SDF::Obj;
using testing::ElementsAre;
using testing::ThrowsMessage;

// Next returns null at the end of the current level, so the same loop serves a page and, after
// FormBegin, a form. Both Begin calls must have been made before.
Obj* CopyLevel(ElementReader& reader, ElementWriter& writer) {
  while (Element* const element = reader.Next()) writer.WriteElement(element);
  reader.End();
  return writer.End();
}

std::string RewritePage(const Page& page) {
  ElementReader reader;
  ElementWriter writer;
  reader.Begin(page);
  writer.Begin(page, ElementWriter::e_replace, false);
  return GetContentText(CopyLevel(reader, writer));
}

std::vector<std::string> GetContents(const Page& page) {
  std::vector<std::string> texts;
  const Obj* const contents = page.GetContents();
  if (contents->IsStream()) return {GetContentText(contents)};
  for (std::size_t i = 0; i < contents->Size(); ++i) texts.push_back(GetContentText(contents->GetAt(i)));
  return texts;
}

void AddText(const Page& page, ElementWriter::ContentPlacement placement, std::string_view text) {
  ElementWriter writer;
  writer.Begin(page, placement);
  writer.WriteString(text);
  writer.End();
}

// These names differ from those the writer hands out, such as F0 or G0, so the expected texts show
// the renaming. Tests below also fetch objects 100 and 102 by number.
PDFDoc MakePage(std::string_view content) {
  return PagesDoc()
      .AddPage(
          content,
          "/Resources << /Font << /A 100 0 R /D << /Type /Font /Subtype /Type1 /BaseFont /Symbol >> >> "
          "/XObject << /I 101 0 R /X 102 0 R >> /Shading << /S 105 0 R >> /Properties << /L 106 0 R >> "
          "/Pattern << /P 103 0 R /U 104 0 R >> "
          "/ColorSpace << /Ink [/Separation /Ink /DeviceGray 107 0 R] /PC [/Pattern /DeviceRGB] >> "
          "/ExtGState << /Half << /ca 0.5 >> /Full << /ca 1 >> /Mask << /SMask << /S /Alpha /G 102 0 R >> >> "
          "/NoMask << /SMask /None >> /Mix << /BM /Multiply /CA 0 /op true /TR /Identity >> >> >>")
      .Add(100, "<< /Type /Font /Subtype /Type1 /BaseFont /Courier >>")
      .AddImage(101)
      .AddForm(102, "", "/Group << /S /Transparency >>")
      .AddTilingPattern(103, "")
      .AddTilingPattern(104, "", "/PaintType 2")
      .Add(105, "<< /ShadingType 2 /ColorSpace /DeviceGray /Coords [0 0 1 1] /Function 107 0 R >>")
      .Add(106, "<< /Type /OCG /Name (L) >>")
      .Add(107, "<< /FunctionType 2 /Domain [0 1] /N 1 >>")
      .Open();
}

// State is written only where it differs from what is in force. Setting defaults before n leaves
// just n, and 3 w before Q never appears, since Q undoes it before a path needs it. A colour in
// the space already selected comes out as scn; a change of space brings rg, g or cs.
TEST(ElementWriter, WritesBackWhatWasRead) {
  // A soft mask keeps the transform in force when gs sets it. So gs goes out before a cm that
  // follows it, and setting the same mask again after the cm writes G0 a second time.
  const struct {
    // The last image declares four rows but has data for one. It is written one row high, scaled
    // by 1/4 and moved up by 1 - 1/4 = 0.75, which leaves the row in the top quarter.
    const char *content, *written;
  } cases[] = {
      {"10 20 m 30 40 l 1 2 3 4 v h f", "10 20 m|30 40 l|30 40 1 2 3 4 c|h|f|"},
      {"0 0 100 50 re W* n 0 0 m b* 0 0 m S", "0 0 100 50  re|W*|n|0 0 m|h|B*|0 0 m|S|"},
      {"1 0 0 1 171074.72 -1234567.8 cm 3.14159265 20000.0001 m n",
       "1 0 0 1 171074.72 -1234567.8 cm|3.14159 20000.0 m|n|"},
      {"1 w 0 g 0 Tc [] 0 d /Full gs n", "n|"},
      {"2 w 1 J 2 j 3 M 4 i [3 2] 0 d /Perceptual ri n [] 0 d n",
       "/Perceptual ri|4 i|1 J|2 j|2 w|3 M|[3 2 ] 0 d|n|[] 0 d|n|"},
      {"2 0 0 2 0 0 cm q 2 w n 3 w Q n 2 w n", "2 0 0 2 0 0 cm|q|2 w|n|Q|n|2 w|n|"},
      {"0 0 1 rg n 1 0 0 rg n 0 0 0 1 K n 0 g n", "0 0 1 rg|n|1 0 0 scn|n|0 0 0 1 K|n|0 g|n|"},
      {"/Ink cs n 0.5 sc n /Ink CS n", "/CS0 cs|1 scn|n|0.5 scn|n|/CS0 CS|1 SCN|n|"},
      {"/Pattern cs /P scn n n", "/Pattern cs|/PT0 scn|n|n|"},
      {"/PC CS 1 0 0 /U SCN n /Pattern CS /U SCN n", "/CS0 CS|1 0 0 /PT1 SCN|n|/Pattern CS|/PT1 SCN|n|"},
      {"/Half gs n n /Full gs n /Half gs n", "/G0 gs|n|n|/G1 gs|n|/G0 gs|n|"},
      {"/Mask gs 2 0 0 2 0 0 cm n /Mask gs n /NoMask gs n", "/G0 gs|2 0 0 2 0 0 cm|n|/G0 gs|n|/G1 gs|n|"},
      {"2 0 0 2 0 0 cm /Mask gs 1 0 0 1 3 0 cm n", "2 0 0 2 0 0 cm|/G0 gs|1 0 0 1 3 0 cm|n|"},
      {"/I Do /X Do /S sh /I Do", "/Im0 Do|/Fm1 Do|/Sh2 sh|/Im0 Do|"},
      {"BT /A 9 Tf (A) Tj (B) Tj ET", "BT|/F0 9 Tf|(AB) Tj|ET|"},
      {"/A 9 Tf BT [(A) -250 (B)] TJ 1 g [100 (\\(\\310)] TJ",
       "/F0 9 Tf|BT|[(A)-250(B)] TJ|1 scn|[100(\\(\\310)] TJ|"},
      {"BT /A 9 Tf 2 0 0 2 0 0 Tm 0 -12 TD 5 -12 Td (A)' ET",
       "BT|2 0 0 2 0 0 Tm|12 TL|/F0 9 Tf|T*|5 -12 Td|T*|(A) Tj|ET|"},
      {"BT /D 9 Tf (A) Tj /A 9 Tf (A) Tj /D 9 Tf 1 Tr 2 Ts (A) Tj ET",
       "BT|/F0 9 Tf|(A) Tj|/F1 9 Tf|(A) Tj|/F0 9 Tf|1 Tr|2 Ts|(A) Tj|ET|"},
      {"/A#20B BMC /OC /L BDC /P << /MCID 1 >> DP /M MP EMC EMC",
       "/A#20B BMC|/OC /Pr0 BDC|/P <</MCID 1>> DP|/M MP|EMC|EMC|"},
      {"BI /W 8 /H 1 /IM true /D [1 0] ID x EI",
       "BI|/W 8/H 1/BPC 1/D [1 0]|/IM true|/Intent /RelativeColorimetric|ID x|EI|"},
      {"BI /W 1 /H 1 /BPC 8 /CS /Ink /F /AHx ID 41> EI",
       "BI|/W 1/H 1/BPC 8/CS /CS0|/Intent /RelativeColorimetric|ID A|EI|"},
      {"BI /W 1 /H 4 /BPC 8 /CS /G /F /AHx ID 41> EI",
       "q|1 0 0 0.25 0 0.75 cm|BI|/W 1/H 1/BPC 8/CS /DeviceGray|/Intent /RelativeColorimetric|ID A|EI|Q|"},
  };
  for (const auto& c : cases) EXPECT_EQ(RewritePage(MakePage(c.content).GetPage(1)), c.written) << c.content;
}

// Each element is written (w), placed (p), placed where the page has it (c) or left out (-).
TEST(ElementWriter, LeavesOutNoTransformWithItsElement) {
  // The cm of a skipped element is folded into the next one: scale 2, then a shift of 5, gives 2 0
  // 0 2 10 0. Where q and Q are skipped, the writer undoes the old transform itself, so after a
  // scale of 4 the last path needs 0.25. A placed element carries its whole transform inside its
  // own q and Q.
  const struct {
    const char *content, *choices, *written;
  } cases[] = {
      {"2 0 0 2 0 0 cm n 1 0 0 1 5 0 cm n n", "-ww", "2 0 0 2 10 0 cm|n|n|"},
      {"2 0 0 2 0 0 cm n q 3 0 0 3 0 0 cm n Q n", "-w-ww", "2 0 0 2 0 0 cm|q|Q|n|"},
      {"1 0 0 1 5 0 cm n 1 0 0 1 -5 0 cm n 1 0 0 1 5 0 cm n", "w-w", "1 0 0 1 5 0 cm|n|n|"},
      {"q 2 0 0 2 0 0 cm n Q q 4 0 0 4 0 0 cm n Q n", "-w--w-w",
       "2 0 0 2 0 0 cm|n|2 0 0 2 0 0 cm|n|0.25 0 0 0.25 0 0 cm|n|"},
      {"2 0 0 2 0 0 cm n n", "pp", "q|2 0 0 2 0 0 cm|n|Q|q|2 0 0 2 0 0 cm|n|Q|"},
      {"2 0 0 2 0 0 cm n 1 0 0 1 5 0 cm n 1 0 0 1 1 0 cm n", "-cp",
       "q|2 0 0 2 10 0 cm|n|Q|q|2 0 0 2 12 0 cm|n|Q|"},
  };
  for (const auto& c : cases) {
    // The page scales by 7 around the form. That factor must not show up in the form's content,
    // which is relative to the form.
    const PDFDoc doc = PagesDoc()
                           .AddPage("7 0 0 7 0 0 cm /X Do", "/Resources << /XObject << /X 100 0 R >> >>")
                           .AddForm(100, c.content)
                           .Open();
    ElementReader reader;
    ElementWriter writer;
    reader.Begin(doc.GetPage(1));
    writer.Begin(reader.Next()->GetXObject());
    // This must be taken before FormBegin, while the form is still the current element.
    const Common::Matrix2D page_ctm = reader.Current()->GetCTM();
    reader.FormBegin();
    // Choices need one letter for each element read, and q and Q count as elements too.
    for (const char* choice = c.choices; Element* const element = reader.Next(); ++choice) {
      if (*choice == 'w') writer.WriteElement(element);
      // The CTM still includes the page's scale of 7, and the inverse takes it out: 14 0 0 14 70 0
      // becomes 2 0 0 2 10 0.
      if (*choice == 'c') element->GetGState()->SetTransform(page_ctm.Inverse() * element->GetCTM());
      if (*choice == 'p' || *choice == 'c') writer.WritePlacedElement(element);
    }
    EXPECT_EQ(GetContentText(writer.End()), c.written) << c.content;
  }
}

// Each element is written (w), left out (-), or gives way to a string of the app's own (b). A letter is 6
// wide.
TEST(ElementWriter, TextKeepsItsPlaceWhenOtherTextIsLeftOut) {
  // The writer has to make up for text it never saw. With B skipped, C starts at 6 for A, 5 for
  // the gap of -500 at size 10 and 6 for B, hence 17; the Tm back to 0 then restores the line
  // start that Td counts from. In the 12 TL case two line moves at scale 2 give -48. Text after a
  // string of the app's own just runs on.
  const struct {
    const char *content, *choices, *written;
  } cases[] = {
      {"1 0 0 1 40 90 Tm (First) Tj 0 -25 Td (Second) Tj 0 -25 Td (Third) Tj", "-wwww",
       "1 0 0 1 40 90 Tm|0 -25 Td|(Second) Tj|0 -25 Td|(Third) Tj|"},
      {"1 0 0 1 40 90 Tm (First) Tj 0 -25 Td (Second) Tj 0 -25 Td (Third) Tj", "w--ww",
       "1 0 0 1 40 90 Tm|(First) Tj|1 0 0 1 40 65 Tm|0 -25 Td|(Third) Tj|"},
      {"2 0 0 2 0 0 Tm 12 TL (A)' (B)' (C)'", "w---ww",
       "2 0 0 2 0 0 Tm|12 TL|T*|2 0 0 2 0 -48 Tm|T*|(C) Tj|"},
      {"[(A) -500 (B) 100 (C)] TJ (D) Tj 0 -25 Td (E) Tj", "w-wwww",
       "(A) Tj|1 0 0 1 17 0 Tm|[100(CD)] TJ|1 0 0 1 0 0 Tm|0 -25 Td|(E) Tj|"},
      {"1 0 0 1 40 90 Tm (A) Tj ET BT (B) Tj", "-www", "ET|BT|(B) Tj|"},
      {"1 0 0 1 40 90 Tm (A) Tj (B) Tj 0 -25 Td (C) Tj", "bwww",
       "1 0 0 1 40 90 Tm|(newB) Tj|0 -25 Td|(C) Tj|"},
      {"(A) Tj (B) Tj (C) Tj", "wbw", "(AnewC) Tj|"},
  };
  for (const auto& c : cases) {
    const PDFDoc doc = MakePage("/A 10 Tf BT " + std::string(c.content));
    ElementReader reader;
    ElementBuilder builder;
    ElementWriter writer;
    reader.Begin(doc.GetPage(1));
    writer.Begin(doc.GetPage(1), ElementWriter::e_replace, false);
    writer.WriteElement(reader.Next());
    for (const char* choice = c.choices; Element* const element = reader.Next(); ++choice) {
      if (*choice == 'w') writer.WriteElement(element);
      if (*choice != 'b') continue;
      Element* const own = builder.CreateTextRun("new", element->GetGState()->GetFont(), 10);
      // Without the matrix the string would not take over a position that the replaced text set
      // with its own Tm.
      if (element->HasTextMatrix()) own->SetTextMatrix(element->GetTextMatrix());
      writer.WriteElement(own);
    }
    EXPECT_EQ(GetContentText(writer.End()), std::string("/F0 10 Tf|BT|") + c.written) << c.content;
  }
}

// Everything /Mix sets goes into the single entry G0, with /TR written as TR2 and OP spelled out
// as false. The fonts and images from MakePage are gone, since the new content does not name them.
TEST(ElementWriter, CollectsParametersInOneDictionary) {
  const PDFDoc doc = MakePage("q /Mix gs n Q n");
  RewritePage(doc.GetPage(1));
  EXPECT_EQ(SDF::WriteText(*doc.GetPage(1).GetResourceDict()->GetDirect()),
            "<</ExtGState<</G0<</BM/Multiply/CA 0/OP false/TR2/Identity/op true>>>>>>");
}

// The page has no font called Missing, so a default is used, and it must be entered in the page's
// resources for F0 to resolve.
TEST(ElementWriter, NamesACopyOfTheDefaultFont) {
  const PDFDoc doc = MakePage("BT /Missing 9 Tf (A) Tj ET");
  RewritePage(doc.GetPage(1));
  EXPECT_STREQ(
      doc.GetPage(1).GetResourceDict()->FindObj("Font")->FindObj("F0")->FindObj("BaseFont")->GetName(),
      "Helvetica");
}

// Forms, appearances and Type 3 fonts without resources of their own use the page's. Rewriting the
// page replaces those, so they must be given the entries they use. Outer and Inner name each
// other, so the search has to cope with a cycle. DefaultGray comes along unnamed, because it
// changes what DeviceGray means.
TEST(ElementWriter, GivesContentWithoutResourcesWhatItNames) {
  const PDFDoc doc = PagesDoc()
                         .AddPage("/Outer Do",
                                  "/Annots [<< /AP << /N 105 0 R >> >>] /Resources << /ColorSpace << "
                                  "/DefaultGray /DeviceGray /C /DeviceRGB >> "
                                  "/XObject << /Outer 100 0 R /Inner 101 0 R /I 102 0 R /Unused 103 0 R >> "
                                  "/Font << /T 110 0 R >> >>")
                         .AddForm(100, "/Inner Do BT /T 1 Tf ET")
                         .AddForm(101, "/I Do /Outer Do BI /W 9 /H 1 /BPC 8 /CS /G ID /Unused x EI")
                         .AddImage(102)
                         .AddImage(103)
                         .AddForm(105, "/C cs")
                         .AddType3Font(110, "/I Do")
                         .Open();
  RewritePage(doc.GetPage(1));
  const auto list = [&](int obj_num, const char* category) {
    return ListResources(doc.GetSDFDoc().GetObj(obj_num), category);
  };
  // Object 10 is the page and 101 the form Inner. Its inline image takes 9 bytes, exactly the
  // length of /Unused x, so Unused is image data there and not a name to copy.
  EXPECT_EQ(list(10, "XObject"), "Fm0 ");
  EXPECT_EQ(list(10, "ColorSpace"), "DefaultGray ");
  EXPECT_EQ(list(100, "XObject"), "Inner ");
  EXPECT_EQ(list(101, "XObject"), "I Outer ");
  EXPECT_EQ(list(110, "XObject"), "I ");
  EXPECT_EQ(list(105, "ColorSpace"), "C DefaultGray ");
}

// Rewritten in place, a form goes on inheriting from where it is drawn, so n stays n; written
// elsewhere, it must spell out 1 0 0 rg and 5 w. What the form sets itself is written even if it
// equals a default or the inherited value, such as 0 g or 5 w. Its /Matrix appears in neither
// text.
TEST(ElementWriter, KeepsApartWhatAFormSetsAndInherits) {
  const struct {
    const char *content, *in_place, *elsewhere;
  } cases[] = {
      {"n", "n|", "1 0 0 rg|5 w|n|"},
      {"0 g 1 w n 0.5 g n", "0 g|1 w|n|0.5 scn|n|", "0 g|1 w|n|0.5 scn|n|"},
      {"q 0 G n Q 0 G 5 w 1 1 1 sc n", "q|0 G|n|Q|0 G|1 1 1 scn|5 w|n|", nullptr},
      {"BT 0 0 Td ET", "BT|0 0 Td|ET|", nullptr},
  };
  for (const auto& c : cases) {
    for (const bool in_place : {true, false}) {
      if (!in_place && !c.elsewhere) continue;
      const PDFDoc doc = PagesDoc()
                             .AddPage("1 0 0 rg 5 w /X Do", "/Resources << /XObject << /X 100 0 R >> >>")
                             .AddForm(100, c.content, "/Matrix [2 0 0 2 0 0]")
                             .Open();
      ElementReader reader;
      ElementWriter writer;
      reader.Begin(doc.GetPage(1));
      Obj* const form = reader.Next()->GetXObject();
      in_place ? writer.Begin(form) : writer.Begin(doc.GetSDFDoc());
      reader.FormBegin();
      EXPECT_EQ(GetContentText(CopyLevel(reader, writer)), in_place ? c.in_place : c.elsewhere) << c.content;
    }
  }
}

// The first overlay puts the old content between q and Q and evens out what is unbalanced. Q Q q
// takes three q in front: 3 - 2 + 1 leaves two open, the Q behind closes one and the overlay's
// leading Q the other. A q inside a string, name, comment or inline image does not count. The
// second overlay finds the page shielded and adds only itself.
TEST(ElementWriter, ShieldsAnOverlayFromTheOldContent) {
  const struct {
    const char *content, *before, *overlay;
  } cases[] = {
      {"q Q", " q ", " q|A Q "},
      {"q q", " q ", " Q| Q| q|A Q "},
      {"Q Q q", " q  q  q ", " Q| q|A Q "},
      {") (q) /q % q\n BI /W 3 ID  q  EI [ q", " q ", " Q| q|A Q "},
  };
  for (const auto& c : cases) {
    const PDFDoc doc = MakePage(c.content);
    AddText(doc.GetPage(1), ElementWriter::e_over, "A");
    AddText(doc.GetPage(1), ElementWriter::e_over, "B");
    EXPECT_THAT(GetContents(doc.GetPage(1)), ElementsAre(c.before, c.content, " Q ", c.overlay, " q|B Q "));
  }
}

// Pages 1 and 2 share the array in object 100, so adding to page 1 must give it an array of its
// own. Content placed behind leaves the old stream unwrapped, and an empty array has nothing to
// wrap.
TEST(ElementWriter, LeavesSharedContentsAlone) {
  const PDFDoc doc = PagesDoc()
                         .AddPage("old", "/Contents 100 0 R")
                         .AddPage("", "/Contents 100 0 R")
                         .AddPage("", "/Contents []")
                         .Add(100, "[11 0 R]")
                         .Open();
  AddText(doc.GetPage(1), ElementWriter::e_behind, "A");
  AddText(doc.GetPage(3), ElementWriter::e_over, "A");
  EXPECT_THAT(GetContents(doc.GetPage(1)), ElementsAre(" q|A Q ", "old"));
  EXPECT_THAT(GetContents(doc.GetPage(2)), ElementsAre("old"));
  EXPECT_THAT(GetContents(doc.GetPage(3)), ElementsAre(" q|A Q "));
}

// The leading cm turns the axes with the page: the point (x, y) lands at (612 - y, x). Image 100
// keeps the first name it has in the inherited resources, escaped space included, while 101 gets
// Im3, which clashes with neither Im0 nor Im2.
TEST(ElementWriter, AddsToATurnedPageWithItsNames) {
  const PDFDoc doc = PagesDoc()
                         .AddPage("", "/Rotate 90")
                         .AddImage(100)
                         .AddImage(101)
                         .Open("/Resources << /XObject << /Im#201 100 0 R /Im0 11 0 R /Im2 100 0 R >> >>");
  ElementBuilder builder;
  ElementWriter writer;
  writer.Begin(doc.GetPage(1), ElementWriter::e_behind);
  writer.WriteElement(builder.CreateGroupBegin());
  for (const int obj_num : {100, 101})
    writer.WriteElement(builder.CreateForm(doc.GetSDFDoc().GetObj(obj_num)));
  EXPECT_EQ(GetContentText(writer.End()), " q|0 1 -1 0 612 0 cm|q|/Im#201 Do|/Im3 Do|Q| Q ");
}

// Begins a new unfiltered stream for elements made by the builder. The document is declared first
// and so destroyed last, after the writer that works in it.
class BuiltContent : public testing::Test {
protected:
  BuiltContent() { m_writer.Begin(m_doc.GetSDFDoc(), false); }
  Font GetFont() const { return Font(m_doc.GetSDFDoc().GetObj(100)); }

  PDFDoc m_doc = MakePage("");
  ElementBuilder m_builder;
  ElementWriter m_writer;
};

// Q brings back size 9 after the placed string, so C needs no new Tf.
TEST_F(BuiltContent, PlacesAnElementBetweenStrings) {
  m_writer.WriteElement(m_builder.CreateTextRun("A", GetFont(), 9));
  m_writer.WritePlacedElement(m_builder.CreateTextRun("B", GetFont(), 5));
  m_writer.WriteElement(m_builder.CreateTextRun("C", GetFont(), 9));
  const Obj* const stream = m_writer.End();
  EXPECT_EQ(GetContentText(stream), "/F0 9 Tf|(A) Tj|q|/F0 5 Tf|(B) Tj|Q|(C) Tj|");
  EXPECT_EQ(stream->FindObj("Filter"), nullptr);
  EXPECT_EQ(ListResources(stream, "Font"), "F0 ");
}

// A second Begin discards the open target along with its text. After End there is no target, so
// another End throws.
TEST_F(BuiltContent, StartsAfreshAfterADroppedTarget) {
  m_writer.WriteElement(m_builder.CreateTextRun("A", GetFont(), 9));
  m_writer.Begin(m_doc.GetSDFDoc());
  EXPECT_EQ(GetContentText(m_writer.End()), "");
  EXPECT_THROW(m_writer.End(), Common::Exception);
  EXPECT_THAT([&] { m_writer.Begin(Page()); }, testing::Throws<Common::Exception>(testing::Property(
                                                   &Common::Exception::GetCondition, "m_page")));
}

// Writing the transform twice would compound it to a scale of 4.
TEST_F(BuiltContent, UsesUpTheTransformWithTheState) {
  Element* const element = m_builder.CreateRect(0, 0, 1, 1);
  element->GetGState()->SetTransform(2, 0, 0, 2, 0, 0);
  m_writer.WriteGStateChanges(element);
  m_writer.WriteGStateChanges(element);
  EXPECT_EQ(GetContentText(m_writer.End()), "2 0 0 2 0 0 cm|");
}

// The first path has a coordinate too few, and nothing of it is written. The conic from 0 0 over 3
// 6 to 6 0 becomes a cubic whose control points lie two thirds of the way to 3 6, at 2 4 and 4 4.
// The unknown segment type 99 uses up no coordinates.
TEST_F(BuiltContent, WritesWholePathsOnly) {
  EXPECT_THAT(
      [&] {
        m_writer.WriteElement(m_builder.CreatePath({{0, 0, 1}}, {{e_moveto, e_lineto}}));
      },
      ThrowsMessage<Common::Exception>("Corrupted path data."));
  m_writer.WriteElement(
      m_builder.CreatePath({{0, 0, 3, 6, 6, 0, 1, 1}}, {{e_moveto, e_conicto, 99, e_lineto}}));
  EXPECT_EQ(GetContentText(m_writer.End()), "0 0 m|2 4 4 4 6 0 c|1 1 l|n|");
}

// The check comes before any output, so a refused element leaves the stream empty.
TEST_F(BuiltContent, RefusesObjectsOfOtherDocuments) {
  const PDFDoc other = MakePage("");
  EXPECT_THAT([&] { m_writer.WriteElement(m_builder.CreateForm(other.GetSDFDoc().GetObj(102))); },
              ThrowsMessage<Common::Exception>("Objects cannot belong to different documents"));
  Element* const element = m_builder.CreateRect(0, 0, 1, 1);
  element->GetGState()->SetHalftone(other.GetSDFDoc().GetObj(102));
  EXPECT_THAT([&] { m_writer.WriteElement(element); },
              ThrowsMessage<Common::Exception>("Objects cannot belong to different documents"));
  EXPECT_EQ(GetContentText(m_writer.End()), "");
}

// Code 2 occurs twice in the run but gets one entry, and the entries are in ascending order.
TEST_F(BuiltContent, RecordsTheCodesOfFontsThatGetSubset) {
  const Obj* const keys = GetFont().GetSDFObj()->PutArray("_Subst");
  Element* const run = m_builder.CreateTextRun("old", GetFont(), 9);
  run->SetTextData(std::vector<std::uint8_t>{2, 1, 2});
  m_writer.WriteElement(run);
  EXPECT_EQ(SDF::WriteText(*keys), "[4311744512 4328521728]");
}

TEST(ElementWriter, WorkCanNotSpanASave) {
  const PDFDoc doc = PagesDoc().AddPage("0 0 5 5 re f 0 0 5 5 re f").Open();
  ElementReader reader;
  ElementWriter writer;
  reader.Begin(doc.GetPage(1));
  writer.Begin(doc.GetSDFDoc());
  writer.WriteElement(reader.Next());
  doc.GetSDFDoc().Save(0, nullptr, "%PDF-1.7");
  const char* const message = "The document was saved after Begin";
  EXPECT_EQ(MessageOf([&] { reader.Next(); }), message);
  EXPECT_EQ(MessageOf([&] { writer.End(); }), message);
  reader.Begin(doc.GetPage(1));
  writer.Begin(doc.GetSDFDoc());
  writer.WriteElement(reader.Next());
  EXPECT_TRUE(writer.End()->IsStream());
}

}  // namespace
}  // namespace flx::PDF
