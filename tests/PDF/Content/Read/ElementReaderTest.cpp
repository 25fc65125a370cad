/*
 * Checks ElementReader on whole pages: which elements the operators give, what state they carry,
 * and how the reader enters and leaves forms, masks, patterns and glyphs. TestPage writes a file
 * whose named resources mostly draw the same inner content. Trace reads a level to its end and
 * writes each element as a short word, so that order, nesting and errors show in one string. Where
 * single values matter, Reading holds a page open and the test steps through it. Each Begin of
 * nested content needs an End, and the Hostile tests look at damaged content and at the limits.
 */
#include "PDF/Content/Read/ElementReader.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <sstream>
#include <string>

#include "Common/Exception.h"
#include "Filters/IO/ExtBufInputFilter.h"
#include "PDF/Content/Element.h"
#include "PDF/Content/State/GStateChanges.h"
#include "PDF/Content/Syntax/ContentInput.h"
#include "PDF/OCG/Context.h"
#include "PDF/PDFDoc.h"
#include "SDF/DocImpl.h"
#include "SDF/PDFAComplianceImpl.h"
#include "SDF/PDFFile.h"
#include "SDF/SDFDoc.h"

namespace flx::PDF {
namespace {

using Common::Matrix2D;
using namespace std::string_literals;
using testing::ElementsAre;
using testing::StrEq;
using testing::ThrowsMessage;

// A page whose resources have /Fm, /Pt, /Un (uncoloured), /Mask, /T3 and more. Each of those draws `inner`.
struct TestPage {
  std::vector<std::string> streams;
  std::string inner = "";
  std::string form_entries = "";
  std::string contents_entries = "";
  std::uint32_t pdfa_level = 0;

  // The streams become objects from 20 on and are listed in one /Contents array, so the reader
  // sees them as one content. The entries for contents go on the first of them alone.
  PDFDoc Open() const {
    SDF::PDFFile file;
    std::string contents;
    for (std::size_t i = 0; i < streams.size(); ++i) {
      contents += std::to_string(20 + i) + " 0 R ";
      file.AddStream(20 + static_cast<int>(i), i == 0 ? contents_entries : "", streams[i]);
    }
    const std::string cell = "/PatternType 1 /TilingType 1 /BBox [0 0 1 1] /XStep 1 /YStep 1 ";
    file.Add(1, "<< /Type /Catalog /Pages 2 0 R /OCProperties << /OCGs [9 0 R] /D << /OFF [9 0 R] >> >> >>")
        .Add(2, "<< /Type /Pages /Kids [3 0 R] /Count 1 >>")
        .Add(3,
             "<< /Type /Page /Parent 2 0 R /MediaBox [0 0 9 9] /Contents [" + contents +
                 "] /Resources << /XObject << /Fm 4 0 R /PS 10 0 R /Bad 11 0 R >> /Shading << /Sh << >> >> "
                 "/Pattern << /Pt 5 0 R /Un 6 0 R >> /Font << /T3 7 0 R >> /Properties << /Off 9 0 R >> "
                 "/ColorSpace << /Pat [/Pattern /DeviceRGB] /Lab [/Lab << /WhitePoint [1 1 1] >>] >> "
                 "/ExtGState << /Half << /ca 0.5 >> /Mask << /SMask << /S /Alpha /G 4 0 R >> >> >> >> >>")
        .AddStream(4, "/Subtype /Form /Group << /S /Transparency >> " + form_entries, inner)
        .AddStream(5, cell + "/PaintType 1 /Matrix [1 0 0 1 5 0]", inner)
        .AddStream(6, cell + "/PaintType 2", inner)
        .Add(7,
             "<< /Type /Font /Subtype /Type3 /FontMatrix [0.001 0 0 0.001 0 0] /FontBBox [0 0 1 1] "
             "/FirstChar 97 "
             "/LastChar 98 /Widths [1000 1000] /Encoding << /Differences [97 /a /b] >> /CharProcs << /a 8 0 "
             "R >> >>")
        .AddStream(8, "", inner)
        .Add(9, "<< /Type /OCG /Name (Off) >>")
        .AddStream(10, "/Subtype /PS", "")
        .AddStream(11, "/Subtype /Form /Filter /Nonsense", "")
        .AddXRef();
    m_bytes = file.Text();
    auto input = std::make_unique<Filters::ExtBufInputFilter>(SDF::AsBytes(m_bytes));
    return PDFDoc(std::make_unique<SDF::SDFDoc>(std::move(input), true, pdfa_level));
  }

  // The input filter is given a view of these bytes, so the page has to outlive the document. A
  // second Open replaces them. They are mutable because Open is const.
  mutable std::string m_bytes = "";
};

// A hidden element begins with "-". A path adds W for clipping, F for filling and S for stroking,
// with a star for the even-odd rule, then its points, as in "pathFS,0,0,h". Text has its
// adjustment before the colon, and an inline image the number of its components.
std::string Describe(const Element& element) {
  // The element's type is the index, so the order has to be that of Element::Type.
  constexpr const char* names[] = {"",   "path", "BT", "text", "line", "ET",  "image", "inline",
                                   "sh", "form", "q",  "Q",    "BMC",  "EMC", "MP"};
  std::ostringstream text;
  text << (element.IsOCVisible() ? "" : "-") << names[element.GetType()];
  if (element.GetType() == Element::e_path) {
    text << (element.IsClippingPath() ? element.IsClipWindingFill() ? "W" : "W*" : "")
         << (element.IsFilled() ? element.IsWindingFill() ? "F" : "F*" : "")
         << (element.IsStroked() ? "S" : "");
    for (const double number : element.GetPath().points) text << ',' << number;
    if (!element.GetPath().types.empty() && element.GetPath().types.back() == e_closepath) text << ",h";
  } else if (element.GetType() == Element::e_text) {
    if (element.GetPosAdjustment() != 0) text << element.GetPosAdjustment();
    text << ':' << std::string(element.GetTextBytes().begin(), element.GetTextBytes().end());
  } else if (element.GetType() == Element::e_inline_image) {
    const std::unique_ptr<Filters::Filter> data = element.GetImageData();
    text << element.GetComponentNum() << ':' << std::string(data->Begin(), data->Begin() + data->Size());
  }
  return text.str();
}

// The rest of a level, with the forms in it. An exception is a "!".
std::string Trace(IElementReader& reader) {
  std::string trace;
  const auto note_error = [&](const Common::Exception&) { trace += "! "; };
  while (const Element* const element = NextSkippingErrors(reader, note_error)) {
    trace += Describe(*element) + " ";
    if (element->GetType() != Element::e_form) continue;
    try {
      // If this throws, no level was opened, and so there is no End on that way out.
      reader.FormBegin();
      trace += "{" + Trace(reader) + "} ";
      // End tells whether the outermost level was ended. Inside a form it is false, and for the
      // page below it is true.
      EXPECT_FALSE(reader.End());
    } catch (const Common::Exception& error) {
      note_error(error);
    }
  }
  if (!trace.empty()) trace.pop_back();
  return trace;
}

std::string Trace(const TestPage& page) {
  const PDFDoc doc = page.Open();
  // The document's configuration has the group /Off switched off, and its content is hidden
  // through this context.
  OCG::Context context{OCG::Config(IMPL_FLX_PDFDocGetOCGConfig(doc.GetSDFDoc()))};
  ElementReader reader;
  reader.Begin(doc.GetPage(1), &context);
  std::string trace = Trace(reader);
  EXPECT_TRUE(reader.End());
  return trace;
}

struct TraceCase {
  std::string content, trace;
};

// Each content is read twice, the second time with PDF/A checks, and both have to give the same
// trace.
void ExpectTraces(std::initializer_list<TraceCase> cases) {
  for (const TraceCase& c : cases) {
    EXPECT_EQ(Trace({{c.content}}), c.trace) << c.content;
    // The parser reads it all, and not just what is hard.
    EXPECT_EQ(Trace({.streams = {c.content}, .pdfa_level = 1}), c.trace) << c.content;
  }
}

// A reader at the start of the page.
struct Reading {
  explicit Reading(TestPage test_page) : page(std::move(test_page)) { reader.Begin(doc.GetPage(1)); }
  Element& Find(Element::Type type) {
    while (Element* const element = reader.Next())
      if (element->GetType() == type) return *element;
    throw std::logic_error("No such element");
  }

  // Members are set up in this order: the document opens the page that was just moved in, and the
  // reader begins once both are there. They are destroyed the other way round.
  TestPage page;
  PDFDoc doc = page.Open();
  ElementReader reader;
};

std::vector<double> Numbers(const Matrix2D& m) { return {m.m_a, m.m_b, m.m_c, m.m_d, m.m_h, m.m_v}; }
std::vector<double> Numbers(const ColorPt& color) { return {color[0], color[1], color[2]}; }

TEST(ElementReader, MakesElementsOfOperators) {
  // Numbers may look like -.5 or +1., and --3 is -3. With too many operands m takes the last two.
  // A Q without its q gives nothing, and neither does text without a font. The operator ' gives a
  // line and then its text. Properties that aren't found still leave a marked point. /PS Do gives
  // no element, nor does an unknown operator between BX and EX.
  ExpectTraces({
      {"1 2 m 3 4 l 1 2 3 4 5 6 c S", "pathS,1,2,3,4,1,2,3,4,5,6"},
      {"2 2 m 0 0 1 1 v 3 3 4 4 y s", "pathS,2,2,2,2,0,0,1,1,3,3,4,4,4,4,h"},
      {"-.5 +1. 2.25 --3 re W* n", "pathW*,-0.5,1,2.25,-3"},
      {"f F f* B B* W n", "pathF pathF pathF* pathFS pathF*S pathW"},
      {"0 0 m b 0 0 m b*", "pathFS,0,0,h pathF*S,0,0,h"},
      {"(x) 10 20 30 m% comment\nS", "pathS,20,30"},
      {"q q Q Q Q", "q q Q Q"},
      {"BT BT (no font) Tj ET", "BT BT ET"},
      {"/F 9 Tf (a)Tj [(b)-100<63>]TJ (d)' 1 2(e)\" T* 0 0 Td",
       "text:a text:b text-100:c line text:d line text:e line line"},
      {"/A BMC /B <</K 1>> BDC /C MP /D /Off DP /E /Missing DP EMC EMC", "BMC BMC MP MP EMC EMC"},
      {"/Sh sh /PS Do /Fm Do BX foo EX", "sh form {}"},
  });
}

TEST(ElementReader, SetsTheStateAndListsTheChanges) {
  Reading r(
      {{"2 0 0 2 0 0 cm 3 w 1 J 2.9 j 4 M [5 6] 7 d /Saturation ri 8 i 1 0 0 RG /Lab cs 50 -2 3 sc "
        "1 Tc 2 Tw 50 Tz 3 TL 7 Tr 4 Ts n /Half gs 9 w n n"}});
  // Operators that just set the state give no elements, so the first n carries the effect of all
  // before it. The 2.9 for the line join becomes 2.
  const GState& gs = *r.reader.Next()->GetGState();
  EXPECT_THAT(Numbers(gs.GetTransform()), ElementsAre(2, 0, 0, 2, 0, 0));
  EXPECT_THAT((std::vector<double>{gs.GetLineWidth(), gs.GetMiterLimit(), gs.GetPhase(), gs.GetFlatness(),
                                   gs.GetCharSpacing(), gs.GetWordSpacing(), gs.GetHorizontalScale(),
                                   gs.GetLeading(), gs.GetTextRise()}),
              ElementsAre(3, 4, 7, 8, 1, 2, 50, 3, 4));
  EXPECT_THAT(
      (std::vector<int>{gs.GetLineCap(), gs.GetLineJoin(), gs.GetTextRenderMode(), gs.GetRenderingIntent()}),
      ElementsAre(1, 2, 7, 2));
  EXPECT_THAT(gs.GetDashes(), ElementsAre(5, 6));
  EXPECT_THAT(Numbers(gs.GetStrokeColor()), ElementsAre(1, 0, 0));
  EXPECT_THAT(Numbers(gs.GetFillColor()), ElementsAre(50, -2, 3));

  r.reader.ClearChangeList();
  r.reader.Next();
  std::vector<int> changes;
  for (auto change = r.reader.ChangesBegin(); change != r.reader.ChangesEnd(); ++change)
    changes.push_back(*change);
  // The list follows the order of the attributes and not of the operators: /Half sets the opacity
  // before 9 w sets the width. The flatness was changed before the list was cleared, so it isn't
  // in it.
  EXPECT_THAT(changes, ElementsAre(GState::e_line_width, GState::e_opacity_fill));
  EXPECT_FALSE(r.reader.IsChanged(GState::e_flatness));
}

TEST(ElementReader, GoesOnInTheNextStream) {
  // Operands, arrays and open strings go on over the end of a stream, and an empty stream in
  // between makes no difference.
  EXPECT_EQ(Trace({{"1 2", "m S /F 1 Tf [(a)", "", "5 (b)] TJ q", "Q"}}), "pathS,1,2 text:a text5:b q Q");
  EXPECT_EQ(Trace({{"/T3 1 Tf (a", "", "\\)b) Tj <6", "1> Tj"}}), "text:a)b text:a");
  // This one was never closed.
  EXPECT_EQ(Trace({{"/T3 1 Tf (a", "(b) Tj"}}), "! text:b");
  // The x is no hex digit and is passed over. In <616x> the last 6 then lacks its partner and
  // counts as 60, which is a backquote, while <616x2> gives 61 and 62.
  EXPECT_EQ(Trace({{"/T3 1 Tf <616x> Tj <616x2> Tj"}}), "text:a` text:ab");
  // A stream that can't be decoded costs one error, and its q is lost, but the next stream is
  // read.
  EXPECT_EQ(Trace({.streams = {"q", "n"}, .contents_entries = "/Filter /Nonsense"}), "! path");
  EXPECT_EQ(Trace(TestPage()), "");
}

TEST(ElementReaderHostile, ABadOperatorCostsOnlyItself) {
  // A bracket too many is passed over. An array that isn't closed still serves its TJ, and so does
  // an open dictionary its BDC. Other operators end an open array and run as usual. A colour
  // operator inside a TJ array doesn't split it. At the very end, an array that is still open is
  // an error.
  ExpectTraces({
      {"0 (x) m 1 1 m S", "! pathS,1,1"},
      {"1 m <x> n", "! path"},
      {"/F 1 Tf (a)) Tj [(b)) ) 1 (c)] TJ ) n", "text:a text:b text1:c path"},
      {"/Missing Do /Missing sh /Missing scn /Missing gs /Missing cs n", "! ! ! path"},
      {"/Bad Do n", "form ! path"},
      {"q [1 2", "q !"},
      {"[ q Q Q", "q Q"},
      {"[[<< q Q", "q Q"},
      {"/F 1 Tf [(a) 1 0 0 rg (b)] TJ", "text:a text:b"},
      {"/F 1 Tf [(a) 1 (b) TJ n", "text:a text1:b path"},
      {"/A << /K 1 BDC EMC", "BMC EMC"},
  });
}

// The size from the dictionary decides first how much is data. Two by two grey pixels are four
// bytes, so the EI in "a EI" is data and the next one ends the image. Surplus bytes are passed
// over up to an EI with a blank in front, which the one in "(xEI" lacks. Where there is none, the
// image is an error, but the n after it is still read.
TEST(ElementReader, ReadsInlineImages) {
  // A mask has one bit a pixel whatever /BPC says, so nine pixels take two bytes. One pixel with a
  // /Length of 3 and no colour space has three components. Short data is filled with zeros: 9
  // bytes were due, "ab" and the line end are three, and six follow. Where /F and /Filter both
  // stand, /F counts. Filters need as many parameters as there are filters, and a missing width is
  // an error.
  ExpectTraces({
      {"BI /W 2 /H 2 /BPC 8 /CS /G ID a EI EI n", "inline1:a EI path"},
      {"BI /Width 1 /Height 1 /BitsPerComponent 8 /Length 3 ID abcEI n", "inline3:abc path"},
      {"BI /IM true /BPC 8 /W 9 /H 1 ID ab EI n", "inline1:ab path"},
      {"BI /W 8 /H 1 /BPC 1 ID a EI", "inline1:a"},
      {"BI /W 1 /H 1 /BPC 8 /CS /Lab ID abc EI", "inline3:abc"},
      {"BI /W 1 /H 1 /BPC 8 /CS [/I /RGB 0 (rgb)] ID a EI", "inline1:a"},
      {"BI /W 2 /H 1 /BPC 8 /CS /G /F [/AHx /RL] /DP [null null] ID 01616280>EI n", "inline1:ab path"},
      {"BI /W 1 /H 1 /BPC 8 /CS /G /F [/AHx] /DP << /A 1 /B 2 >> ID 61> EI n", "inline1:a path"},
      {"BI /W 1 /H 1 /BPC 8 /CS /G ID a and surplus bytes, (xEI too EI n", "inline1:a path"},
      {"BI /W 2 /H 1 /BPC 8 /CS /G /F /AHx ID 6162\nEI n", "inline1:ab path"},
      {"BI /W 2 /H 1 /BPC 8 /CS /G /F /RL ID \1ab\nEI n n", "inline1:ab path path"},
      {"BI /W 2 /H 1 /BPC 8 /CS /G /F /AHx /Filter /A85 ID 6162> EI n", "inline1:ab path"},
      {"BI /W 9 /H 1 /BPC 8 /CS /G ID ab\nEI n n", "inline1:ab\n" + std::string(6, '\0') + " path path"},
      {"BI /W 1 /H 1 /BPC 8 /CS /G ID a, and no blank in frontEI n", "! path"},
      {"BI /H 1 /BPC 8 ID ( EI n", "! path"},
      {"BI /W 1 /H 1 /BPC 8 /F /JBIG2Decode ID ( EI n", "! path"},
      {"BI /W 1 /H 1 /BPC 8 /F [/AHx /RL] /DP [null] ID ( EI n", "! path"},
  });
}

TEST(ElementReader, ReadsTheSameWhereverItsBufferEnds) {
  // Eight white rows of fax data, without a mark at their end.
  const std::string content =
      "12.5 -3 m (a)/F 1 Tf(b)Tj /Fm Do BI /IM true /W 8 /H 8 /F /CCF /DP << /K -1 /Columns 8 >> ID \xFF EI "
      "q "
      "BI /W 1 /H 1 /BPC 8 /F /A85 ID @:E^~> EI Q ";
  const std::string trace = Trace({{content}});
  EXPECT_EQ(trace, "text:b form {} inline1:" + std::string(8, '\xFF') + " q inline3:abc Q");
  // Each copy lies one byte further, in a stream that is decoded piece by piece.
  std::string copies, traces;
  for (int i = 0; i < 5000; ++i) {
    // The blank makes the length of a copy odd. In a buffer whose size is a power of two, the
    // copies then start at ever different places, and its end falls into each token sooner or
    // later.
    copies += content + (content.size() % 2 == 0 ? " " : "");
    traces += (i > 0 ? " " : "") + trace;
  }
  std::string encoded;
  // A length byte of 0 stands for one literal byte, so each character is a run of its own. The s
  // suffix keeps the zero, which would otherwise end the string.
  for (const char c : copies) encoded += "\0"s + c;
  // Compared as a bool, so that a failure doesn't print two very long strings.
  EXPECT_TRUE(Trace({.streams = {encoded}, .contents_entries = "/Filter /RunLengthDecode"}) == traces);
}

TEST(ElementReader, KeepsOptionalContentWithinItsLevel) {
  // The inner EMC ends /A and not the hidden part, so the path after it is still hidden.
  EXPECT_EQ(Trace({{"/OC /Off BDC /A BMC EMC n EMC n"}}), "-BMC -BMC -EMC -path -EMC path");
  // The BDC without operands gives no element but still counts as a level, and the EMC belongs to
  // it.
  EXPECT_EQ(Trace({{"/OC /Off BDC BDC EMC n"}}), "-BMC -EMC -path");
  // An EMC in the form can't end what the page has opened.
  EXPECT_EQ(Trace({{"/OC /Off BDC /Fm Do n"}, "EMC n"}), "-BMC -form {-EMC -path} -path");
  // What the form leaves open ends with the form, so the path of the page is visible.
  EXPECT_EQ(Trace({{"/Fm Do n"}, "/OC /Off BDC"}), "form {-BMC} path");
  // Here the form's own /OC entry hides it together with its content.
  EXPECT_EQ(Trace({{"/Fm Do n"}, "n", "/OC 9 0 R"}), "-form {-path} path");
}

TEST(ElementReader, EntersForms) {
  Reading r({{"1 0 0 1 100 0 cm /Half gs /Fm Do /Fm Do q"}, "/Pt scn n n", "/Matrix [2 0 0 2 10 10]"});
  EXPECT_THAT([&] { r.reader.FormBegin(); },
              ThrowsMessage<Common::Exception>(StrEq("Failed to open a Form XObject")));
  r.Find(Element::e_form);
  EXPECT_FALSE(r.reader.IsFormEmpty());
  r.reader.FormBegin();
  const Element* path = r.reader.Next();
  // The form's matrix applies before the page's: its shift of 10 and the 100 of the page make 110.
  EXPECT_THAT(Numbers(path->GetCTM()), ElementsAre(2, 0, 0, 2, 110, 10));
  EXPECT_EQ(path->GetGState()->GetFillOpacity(), 0.5);
  // The form borrows the page's pattern, which then lies in the form's space.
  EXPECT_THAT(Numbers(r.reader.GetPatternMatrix(path->GetGState(), true)), ElementsAre(2, 0, 0, 2, 110, 10));
  // The form's second path hasn't been read yet. End drops it and goes back to the form as the
  // current element.
  r.reader.End();
  EXPECT_EQ(r.reader.Current()->GetType(), Element::e_form);

  r.Find(Element::e_form);
  // Entered as a group, the form starts with an opacity of 1, where FormBegin kept the 0.5 of the
  // page.
  r.reader.GroupFormBegin();
  EXPECT_EQ(r.reader.Next()->GetGState()->GetFillOpacity(), 1);
  EXPECT_EQ(Trace(r.reader), "path");
  // Past the end of a level Next keeps giving null, and just End leads back to the page.
  EXPECT_EQ(r.reader.Next(), nullptr);
  r.reader.End();
  EXPECT_EQ(Trace(r.reader), "q");
}

TEST(ElementReader, EntersSoftMasks) {
  Reading r({{"1 0 0 1 100 0 cm /Mask gs 9 0 0 9 0 0 cm 3 w n"}, "/Mask gs n", "/Matrix [2 0 0 2 0 0]"});
  r.reader.Next();
  r.reader.SoftMaskBegin();
  const Element* const path = r.reader.Next();
  // The mask lies where gs was run, moved by 100 and scaled by its form's 2. The later scale of 9
  // doesn't reach it, and neither does the line width of 3.
  EXPECT_THAT(Numbers(path->GetCTM()), ElementsAre(2, 0, 0, 2, 100, 0));
  EXPECT_EQ(path->GetGState()->GetLineWidth(), 1);
  // The content of the mask asks for the same mask again, which is refused, as it would go on
  // without end.
  EXPECT_THAT([&] { r.reader.SoftMaskBegin(); },
              ThrowsMessage<Common::Exception>(StrEq("Failed to open a Soft Mask.")));
  r.reader.End();
  // With true, both the page's matrix and that of the form are left out.
  r.reader.SoftMaskBegin(true);
  EXPECT_TRUE(r.reader.Next()->GetCTM().IsIdentity());
}

TEST(ElementReader, EndsWhenCancelled) {
  Reading r({{"0 0 m 1 1 l S"}});
  std::atomic<bool> cancel = true;
  r.reader.SetCancelFlag(&cancel);
  EXPECT_EQ(r.reader.Next(), nullptr);
  cancel = false;
  // The cancelled call has used up nothing, so the path is still there once the flag is cleared.
  EXPECT_NE(r.reader.Next(), nullptr);
}

TEST(ElementReader, HasPatternsOnlyWhileTheyAreUsed) {
  const struct {
    const char* content;
    bool has_pattern;
  } cases[] = {{"/Pattern cs /Pt scn n", true},
               {"/Pattern cs /Pt scn 1 0 0 rg n", false},
               {"/Pattern cs /Pt scn 0 g /Pattern cs n", false}};
  for (const auto& c : cases) {
    Reading r({{c.content}});
    EXPECT_EQ(r.reader.Next()->GetGState()->GetFillPattern().IsValid(), c.has_pattern) << c.content;
  }
}

TEST(ElementReader, EntersPatterns) {
  Reading r({{"9 0 0 9 0 0 cm /Half gs /Pattern cs /Pt scn /Pat CS 0 1 0 /Un SCN n"}, "/Pt scn n"});
  const GState* const gs = r.reader.Next()->GetGState();
  r.reader.PatternBegin(gs, true);
  const Element* path = r.reader.Next();
  // The cell lies in the space of the page, so it has the pattern's own shift of 5 and not the
  // scale of 9 from cm. The opacity of 0.5 stays outside too.
  EXPECT_THAT(Numbers(path->GetCTM()), ElementsAre(1, 0, 0, 1, 5, 0));
  EXPECT_EQ(path->GetGState()->GetFillOpacity(), 1);
  EXPECT_THAT(Numbers(path->GetGState()->GetFillColor()), ElementsAre(1, 1, 1)) << "painted with itself";
  r.reader.End();

  r.reader.PatternBegin(gs, false, true);
  path = r.reader.Next();
  EXPECT_TRUE(path->GetCTM().IsIdentity());
  // /Un has no colours of its own and is drawn in the one given with SCN. The inner scn doesn't
  // change it.
  EXPECT_THAT(Numbers(path->GetGState()->GetFillColor()), ElementsAre(0, 1, 0));
}

TEST(ElementReader, EntersGlyphs) {
  Reading r({{"1 0 0 rg BT /T3 10 Tf 50 Tz 1 0 0 1 7 0 Tm (ba) Tj ET"}, "9 0 0 0 9 9 d1 0 0 1 RG n (a) Tj"});
  CharIterator glyph = r.Find(Element::e_text).GetCharIterator();
  r.reader.Type3FontBegin(&*glyph);
  // The font has no procedure for "b". The level is open all the same and needs its End.
  EXPECT_EQ(r.reader.Next(), nullptr) << "no procedure";
  r.reader.End();

  r.reader.Type3FontBegin(&*++glyph);
  const Element* const path = r.reader.Next();
  // The font matrix's 0.001 times size 10 is 0.01 upwards, and half that across because of 50 Tz.
  // The "b" before it advances by 1000 * 0.001 * 10 / 2 = 5, which with the 7 of Tm makes 12.
  EXPECT_THAT(Numbers(path->GetCTM()),
              testing::Pointwise(testing::DoubleEq(), {0.005, 0.0, 0.0, 0.01, 12.0, 0.0}));
  // After d1 a glyph takes its colour from the text, so the red fill is used for strokes too and
  // the 0 0 1 RG is ignored.
  EXPECT_THAT(Numbers(path->GetGState()->GetStrokeColor()), ElementsAre(1, 0, 0));
  r.reader.Type3FontBegin(&*r.Find(Element::e_text).GetCharIterator());
  EXPECT_EQ(r.reader.Next(), nullptr) << "draws itself";
  // Two levels are open here: the glyph inside the glyph, which was empty, and the glyph itself.
  r.reader.End();
  r.reader.End();
  EXPECT_EQ(Trace(r.reader), "ET");
}

TEST(ElementReader, ReadsAStreamOnItsOwn) {
  Reading r({{}, "/Pt scn n", "/Matrix [2 0 0 2 0 0]"});
  for (const bool ignore_matrix : {false, true}) {
    // The stream's content starts from the identity in both rounds. Its /Matrix shows in the space
    // of its patterns, and ignore_matrix takes it out there as well.
    r.reader.Begin(r.doc.GetSDFDoc().GetObj(4), r.doc.GetPage(1).GetResourceDict(), nullptr, ignore_matrix);
    const Element* const path = r.reader.Next();
    EXPECT_TRUE(path->GetCTM().IsIdentity());
    EXPECT_EQ(r.reader.GetPatternMatrix(path->GetGState(), true).m_a, ignore_matrix ? 1 : 2);
  }
  EXPECT_EQ(r.reader.GetXObject("Fm")->GetObjNum(), 4U);
  EXPECT_EQ(r.reader.GetXObject("Missing"), nullptr);
  // A font that isn't found is replaced by a Helvetica, where a missing XObject gives null.
  EXPECT_STREQ(r.reader.GetFont("Missing")->FindObj("BaseFont")->GetName(), "Helvetica");
}

TEST(ElementReader, SnapshotsKeepChangesToThemselves) {
  const TestPage page{{"3 w n n"}};
  const PDFDoc doc = page.Open();
  // With true, each element has a state of its own, so the 9 set here doesn't reach the second
  // path, which still has 3.
  ElementReader reader(true);
  reader.Begin(doc.GetPage(1));
  reader.Next()->GetGState()->SetLineWidth(9);
  EXPECT_EQ(reader.Next()->GetGState()->GetLineWidth(), 3);
}

TEST(ElementReader, ReportsWhatPDFAForbids) {
  const struct {
    const char* content;
    int error;
  } cases[] = {
      {"q Q endstream", 0}, {"1 m", 12},
      {"BTx", 12},          {"R", 12},
      {"/Missing gs", 12},  {"PS", 12},
      {"foo", 2101},        {"T", 2101},
      {"nx", 2101},         {"1 ri", 2101},
      {"1 PS", 2101},       {"/Foo cs", 2101},
      {"/PS Do", 271},      {"BI /W 0 /H 0 /IM true /F /LZW ID EI", 1101},
  };
  for (const auto& c : cases) {
    Reading r({.streams = {c.content}, .pdfa_level = 1});
    // Errors are noted as the content is parsed, so it has to be read to its end before they are
    // asked for. Each case then has to show its one error and none of the other three, and 0
    // stands for none at all.
    Trace(r.reader);
    for (const int error : {12, 271, 1101, 2101})
      EXPECT_EQ(r.doc.GetSDFDoc().GetImpl().GetPDFAErrors().HasError(error), error == c.error) << c.content;
  }
}

std::string Repeat(const std::string& text, int count) {
  std::string result;
  while (count-- > 0) result += text;
  return result;
}

TEST(ElementReaderHostile, LimitsWhatPilesUp) {
  // The form draws itself, which gives no element, and the q that it leaves open ends with it.
  EXPECT_EQ(Trace({{"/Fm Do n"}, "/Fm Do q"}), "form {q} path");
  // Operands without an operator pile up here, 2002 of them, and m still finds its two at the end.
  EXPECT_EQ(Trace({{Repeat("1 (a) ", 1000) + "2 3 m S"}}), "pathS,2,3");
  EXPECT_EQ(Trace({{"[" + Repeat("[1] ", 600'000) + "] n"}}), "! path");
  EXPECT_EQ(Trace({{"(" + std::string(32'767, 'a') + ") n"}}), "path");
  // Each is one token of 2.5 million characters. It costs an error, and the n behind it is read.
  for (const auto& [begin, end] : {std::pair("(", ")"), std::pair("<", ">"), std::pair("/#41", "")})
    EXPECT_EQ(Trace({{begin + std::string(2'500'000, 'a') + end + " n"}}), "! path") << begin;
  // The level after 100,000 is refused, and the reader goes on with the n.
  EXPECT_TRUE(Trace({{Repeat("q ", 100'001) + "n"}}) == Repeat("q ", 100'000) + "! path");
  // After a thousand errors in a row the level ends, so the n isn't reached. The 50,000 errors
  // further down each have a path behind them, and all of those are read.
  EXPECT_TRUE(Trace({{Repeat("<x>", 1001) + "n"}}) + " " == Repeat("! ", 1000));
  // The search for the end of each goes through all that follows, which would take a minute.
  EXPECT_TRUE(Trace({{Repeat("BI /W 1 /H 1 /BPC 8 /F /Bad ID xEI n ", 50'000)}}) + " " ==
              Repeat("! path ", 50'000));

  SDF::PDFFile file;
  file.Add(1, "<< /Type /Catalog >>");
  // Each stream draws the next, so none contains itself and it is the depth that counts. Object 2
  // and the 63 forms in it make 64 levels, and the next form can't be opened.
  for (int i = 2; i < 100; ++i)
    file.AddStream(i, "/Resources << /XObject << /X " + std::to_string(i + 1) + " 0 R >> >>", "/X Do n");
  const SDF::SDFDoc doc(file.AddXRef().Bytes(), false);
  ElementReader reader;
  reader.Begin(doc.GetObj(2));
  EXPECT_EQ(Trace(reader), Repeat("form {", 63) + "form ! path" + Repeat("} path", 63));
}

// A page may have any number of streams, but not a small one thousands of times.
TEST(ElementReaderHostile, LimitsRepeatedStreams) {
  const std::string megabyte(1 << 20, ' ');
  for (const bool is_repeated : {false, true}) {
    SDF::SDFDoc doc;
    SDF::Obj& contents = *doc.CreateIndirectArray();
    for (int i = 0; i < 100; ++i)
      contents.PushBack(is_repeated && i > 0 ? contents.GetAt(0)
                                             : doc.CreateIndirectStream(SDF::AsBytes(megabyte)));
    ContentInput input;
    input.SetContents(contents);
    int count = 0;
    // Each stream is used up before the next is opened. A hundred different megabytes all pass,
    // while the same one listed a hundred times stops after 55.
    for (; input.OpenNextStream() == ContentInput::Step::opened; ++count) {
      BorrowedFilter& data = input.GetFilter();
      while (data.Size() > 0) data.Consume(data.Size());
    }
    EXPECT_EQ(input.HasFailed(), is_repeated);
    EXPECT_EQ(count, is_repeated ? 55 : 100);
  }
}

TEST(ElementReaderHostile, OutlivesItsDocuments) {
  ElementReader reader;
  // Each round ends inside the form, without an End, and destroys the document. The next Begin
  // finds a reader with open levels, a font and a colour space of a document that is gone, and
  // must not touch them.
  for (int i = 0; i < 3; ++i) {
    const TestPage page{{"/T3 1 Tf /Lab cs /Fm Do"}, "(a) Tj"};
    const PDFDoc doc = page.Open();
    reader.Begin(doc.GetPage(1));
    reader.Next();
    reader.FormBegin();
    EXPECT_EQ(reader.Next()->GetGState()->GetFont().GetType(), Font::e_Type3);
  }
}

}  // namespace
}  // namespace flx::PDF
