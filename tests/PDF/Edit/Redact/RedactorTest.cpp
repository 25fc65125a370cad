/*
 * Checks redaction by regions: what lies in them must leave the file, and what lies beside them
 * must stay as it was. A region has a page number from 1 on, a rectangle and a flag that turns it
 * into a window outside of which things go. The tests look at the result in three ways: as bytes
 * of the saved file, as the rewritten content of a page, where GetContentText puts a bar behind
 * each operator, and as pixels of a DrawnPage. Most of them use the region s_left_half, so the
 * constants below are laid out to fall on one side of x = 20.
 */
#include "PDF/Edit/Redact/Redactor.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "Common/Exception.h"
#include "PDF/Content/PagesDoc.h"
#include "PDF/Edit/PageText.h"
#include "PDF/Edit/Redact/SavedBytes.h"
#include "PDF/Image/Image.h"
#include "PDF/Render/DrawnPage.h"
#include "SDF/Array.h"
#include "SDF/DocImpl.h"
#include "SDF/Values.h"

namespace flx::PDF {
namespace {

using testing::HasSubstr;
using Redaction = Redactor::Redaction;

// Glyphs of size 10 are 6 wide. /V runs downwards, with codes of two bytes.
const std::string s_font =
    "/Font << /F << /Type /Font /Subtype /Type1 /BaseFont /Courier >> /V << /Type /Font /Subtype /Type0 "
    "/Encoding /Identity-V /DescendantFonts [<< /Type /Font /Subtype /CIDFontType2 /BaseFont /X /DW 600 "
    "/FontDescriptor << /Flags 4 >> >>] >> >> ";
// Six glyphs of size 5 are 3 wide each, so the word reaches from x = 1 to 19 and lies fully in the
// left half.
const std::string s_secret = "BT /F 5 Tf 1 5 Td (SECRET) Tj ET ";
const std::string s_form = "/Subtype /Form /BBox [0 0 40 40] ";
// One byte for each of the twelve pixels. With data such as "SECRETpublic" drawn over a width of
// 40, the first six letters are the pixels of the left half and the other six are those of the
// right one.
const std::string s_gray_row =
    "/Subtype /Image /Width 12 /Height 1 /BitsPerComponent 8 /ColorSpace /DeviceGray ";
const Rect s_left_half(0, 0, 20, 40);

// Turns the overlay off, so that a box drawn over a region can't be mistaken for what the
// redaction left there.
void Redact(PDFDoc& doc, const std::vector<Redaction>& regions, bool negative_all_pages = false) {
  Redactor::Redact(doc, regions, {.m_overlay = false}, negative_all_pages, false);
}

// The word must be gone from whatever place can carry it: text, images and their masks, forms,
// patterns, fields, notes, thumbnails and the structure. The file is searched as a whole, so an
// object that nothing refers to any longer makes the test fail too.
TEST(Redactor, LeavesNoSecretInTheFile) {
  struct Object {
    std::string entries, data = {};
  };
  const std::string xobject = "/XObject << /X 100 0 R /Y 101 0 R >>", draw_row = "40 0 0 40 0 0 cm /X Do";
  const std::string annot = "/Rect [1 1 9 9] /Subtype ", tree = "/StructTreeRoot << /K 100 0 R >>";
  const std::string tile = "/PatternType 1 /PaintType 1 /TilingType 1 /BBox [0 0 40 40] /XStep 40 /YStep 40 ";
  const struct {
    const char* name;
    std::string content, resources = {};
    // From 100 on; streams if they have data.
    std::vector<Object> objects = {};
    // Entries added to the dictionary of the first page and to the catalog.
    std::string page = {}, catalog = {};
  } cases[] = {
      {"text", s_secret},
      {"text of size 0", "BT /F 0 Tf 1 5 Td (SECRET) Tj ET"},
      {"text that runs backwards",
       "BT /F 5 Tf 30 5 Td -18 Tc (.SECRET) Tj ET",
       "",
       {},
       "/CropBox [-99 0 40 40]"},
      {"comment", "% SECRET\n"},
      {"actual text", "/Span << /ActualText (SECRET) >> BDC " + s_secret + "EMC"},
      {"named actual text", "/Span /P BDC " + s_secret + "EMC",
       "/Properties << /P << /ActualText (SECRET) >> >>"},
      {"form", "/X Do", xobject, {{s_form + "/PieceInfo << /A (SECRET) >>", s_secret}}},
      {"form without a box", "/X Do", xobject, {{"/Subtype /Form", s_secret}}},
      {"text that a form's box hides", "/X Do", xobject, {{"/Subtype /Form /BBox [30 0 40 40]", s_secret}}},
      {"second use of a form", "q 1 0 0 1 19 0 cm /X Do Q /X Do", xobject, {{s_form, s_secret}}},
      {"covered form", ".1 0 0 .1 0 0 cm /X Do", xobject, {{s_form, "/Y Do"}, {s_gray_row, "SECRETpublic"}}},
      {"image", draw_row, xobject, {{s_gray_row, "SECRETpublic"}}},
      {"soft mask",
       draw_row,
       xobject,
       {{s_gray_row + "/SMask 101 0 R", "............"}, {s_gray_row, "SECRETpublic"}}},
      {"stencil mask",
       draw_row,
       xobject,
       {{s_gray_row + "/Mask 101 0 R", "............"},
        {"/Subtype /Image /Width 96 /Height 1 /ImageMask true", "SECRETpublic"}}},
      {"alternate",
       draw_row,
       xobject,
       {{s_gray_row + "/Alternates [<< /Image 101 0 R >>]", "............"}, {s_gray_row, "SECRETpublic"}}},
      {"inline image", "40 0 0 40 0 0 cm BI /W 12 /H 1 /BPC 8 /CS /G ID SECRETpublic EI"},
      {"under a covered clip", "q 1 1 5 5 re W n 1 0 0 1 50 0 cm " + s_secret + "Q"},
      {"group of a soft mask",
       "/G gs 0 0 40 40 re f",
       "/ExtGState << /G << /SMask << /S /Alpha /G 100 0 R >> >> >>",
       {{s_form + "/Group << /S /Transparency >>", s_secret}}},
      {"cell in another tile",
       "/Pattern cs /P scn 0 0 40 40 re f",
       "/Pattern << /P 100 0 R >>",
       {{tile + "/Matrix [1 0 0 1 80 -40]", s_secret}}},
      {"covered shading", "1 1 5 5 re W n /S sh",
       "/Shading << /S << /ShadingType 2 /ColorSpace /DeviceGray /Coords [0 0 1 1] /A (SECRET) "
       "/Function << /FunctionType 2 /Domain [0 1] /N 1 >> >> >>"},
      {"thumbnail", "", "", {{s_gray_row, "SECRETpublic"}}, "/Thumb 100 0 R /PieceInfo << /A (SECRET) >>"},
      {"note with a pop-up and a reply",
       "",
       xobject,
       {{annot + "/Text /Contents (SECRET) /Popup 102 0 R /AP << /N 101 0 R >>"},
        {s_form, s_secret},
        {"/Subtype /Popup /Rect [30 1 39 9] /Parent 100 0 R /Contents (SECRET)"}},
       "/Annots [100 0 R 102 0 R << /Subtype /Text /Rect [30 1 39 9] /IRT 100 0 R >>]"},
      {"field",
       "",
       "",
       {{annot + "/Widget /Parent 101 0 R"}, {"/FT /Tx /V (SECRET) /Kids [100 0 R]"}, {"", "<a>SECRET</a>"}},
       "/Annots [100 0 R]",
       "/AcroForm << /Fields [101 0 R] /CO [101 0 R] /XFA 102 0 R >>"},
      {"widget without a parent",
       "",
       "",
       {{annot + "/Widget"}},
       "/Annots [100 0 R]",
       "/AcroForm << /Fields [<< /FT /Tx /V (SECRET) /Kids [100 0 R] >>] >>"},
      {"certifying signature",
       "",
       "",
       {{annot + "/Widget /FT /Sig /V 101 0 R"}, {"/Type /Sig /Name (SECRET)"}},
       "/Annots [100 0 R]",
       "/AcroForm << /Fields [100 0 R] >> /Perms << /DocMDP 101 0 R >>"},
      {"structure",
       "/P << /MCID 3 >> BDC " + s_secret + "EMC",
       "",
       {{"/S /Sect /T (SECRET) /Pg 10 0 R /K [<< /S /P /ActualText (SECRET) /K [3] >>]"}},
       "",
       tree},
      {"structure of an annotation",
       "",
       "",
       {{"/S /Link /Alt (SECRET) /K << /Type /OBJR /Obj 101 0 R >>"}, {annot + "/Link"}},
       "/Annots [101 0 R]",
       tree},
  };
  for (const auto& c : cases) {
    // The way of saving decides which old objects are written again, so each case has to hold for
    // all three.
    for (const std::uint32_t flags : {SDF::SaveIncremental, SDF::SaveLinearized, SDF::SaveNoObjectStreams}) {
      PagesDoc file;
      // "public" starts at x = 22, just right of the region, and must survive. The q and Q around
      // it keep its font and position from the content of the case that follows.
      file.AddPage("q BT /F 5 Tf 22 30 Td (public) Tj ET Q " + c.content, c.page).AddPage("");
      int number = 100;
      for (const Object& object : c.objects) {
        // Objects get their numbers by their place in the list, which is how the cases can refer
        // to 100, 101 and 102. An object without data becomes a plain dictionary.
        object.data.empty() ? file.Add(number++, "<< " + object.entries + " >>")
                            : file.AddStream(number++, object.entries, object.data);
      }
      // Inherited resources stay in the file.
      PDFDoc doc = file.Open("/Resources << " + s_font + c.resources + " >>", c.catalog);
      // The corners are given in reverse order, which has to mean the same as (-99, 0, 20, 40). It
      // reaches to -99 for the text that runs backwards: each glyph there moves by 3 - 18 = -15,
      // so after the dot at 30 the letters stand at 15, 0 and so on down to -60.
      Redact(doc, {{1, Rect(20, 40, -99, 0)}});
      const std::string saved = SaveAndDecode(doc, flags);
      EXPECT_EQ(saved.find("SECRET"), std::string::npos) << c.name << ", flags " << flags;
      EXPECT_NE(saved.find("(public)"), std::string::npos) << c.name;
    }
  }
}

TEST(Redactor, KeepsWhatOthersDrawAndWhatLostNothing) {
  PDFDoc doc = PagesDoc()
                   .AddPage("/P << /MCID 0 >> BDC /X Do EMC /P << /MCID 1 >> BDC 30 0 5 5 re f EMC",
                            "/Annots [null << /Rect [20 0 30 9] /Contents (neighbour) >>]")
                   .AddPage("/X Do")
                   .AddStream(100, s_gray_row, "SHAREDpixels")
                   .Open("/Resources << /XObject << /X 100 0 R >> >>",
                         "/StructTreeRoot << /K << /Pg 10 0 R /Alt (figure) /K 1 >> >>");
  // Pages 3 and -1 don't exist, and regions on them must be passed over without an error.
  Redact(doc, {{1, s_left_half}, {3, s_left_half}, {-1, s_left_half}});
  // The image was all that the first marked content had, so its BDC and EMC go with it. The
  // rectangle from x = 30 on is untouched.
  EXPECT_EQ(GetContentText(doc.GetPage(1).GetContents()), "/P <</MCID 1>> BDC|30 0 5 5  re|f|EMC|");
  // The null entry is dropped. The neighbour starts at x = 20, where the region ends, and touching
  // an edge is not being covered.
  EXPECT_EQ(doc.GetPage(1).GetNumAnnots(), 1U);
  // The pixels stay because page 2 still draws the image, and the figure stays because its /K
  // names the marked content 1, which lost nothing.
  EXPECT_THAT(SaveAndDecode(doc),
              testing::AllOf(HasSubstr("SHARED"), HasSubstr("neighbour"), HasSubstr("figure")));
  EXPECT_TRUE(doc.GetSDFDoc().GetImpl().CanSaveIncrementally());
}

// Removed glyphs leave a gap, and what follows must not slide into it. The next text gets a matrix
// of its own: in "ab cd ef" the region from 18 to 30 takes "cd", and " ef" goes on at 30. After
// several moves their sum counts, as in 7 + 8 + 9 = 24 for the "d".
TEST(Redactor, RemovesGlyphsAndTheirMoves) {
  const struct {
    const char *name, *content;
    // Shows how much of a glyph has to be covered. The second M reaches from 6 to 12: a region
    // from 10.5 on covers a quarter and leaves it, one from 10 on covers a third and takes it. A
    // window is stricter: it ends at 11, and "b" goes although five sixths of it are inside.
    Redaction region;
    const char* rest;
  } cases[] = {
      {"a word", "(ab cd ef) Tj", {1, {18, -5, 30, 15}}, "(ab ) Tj|1 0 0 1 30 0 Tm|( ef) Tj|ET|"},
      {"a quarter of a glyph", "(MM) Tj", {1, {10.5, -5, 30, 15}}, "(MM) Tj|ET|"},
      {"a third of a glyph", "(MM) Tj", {1, {10, -5, 30, 15}}, "(M) Tj|ET|"},
      {"just the outline", "(a.) Tj", {1, {7, -0.5, 11, 1.5}}, "(a) Tj|ET|"},
      {"kerned", "[(a) -100 (b) -100 (c) -100 (d)] TJ", {1, {14, -5, 20, 15}}, "1 0 0 1 21 0 Tm|(d) Tj|ET|"},
      {"moves",
       "(a) Tj 7 0 Td (b) Tj 8 0 Td (c) Tj 9 0 Td (d) Tj",
       {1, {7, -5, 22, 15}},
       "(a) Tj|1 0 0 1 24 0 Tm|(d) Tj|ET|"},
      {"raised", "3 Ts (abc) Tj", {1, {6, -5, 12, 15}}, "(a) Tj|1 0 0 1 12 0 Tm|(c) Tj|ET|"},
      {"vertical, raised and narrow",
       "/V 10 Tf 3 Ts 50 Tz 20 30 Td (0a0b0c) Tj",
       {1, {10, 23, 30, 35}},
       "1 0 0 1 20 20 Tm|50 Tz|/F0 10 Tf|3 Ts|(0b0c) Tj|ET|"},
      {"negative", "(abc) Tj", {1, {-1, -5, 11, 15}, true}, "(a) Tj|ET|"},
  };
  for (const auto& c : cases) {
    PDFDoc doc = PagesDoc()
                     .AddPage(std::string("BT /F 10 Tf ") + c.content + " ET")
                     .Open("/Resources << " + s_font + ">>");
    Redact(doc, {c.region});
    // Compares the end alone, as the operators that set the font come before it.
    EXPECT_THAT(GetContentText(doc.GetPage(1).GetContents()), testing::EndsWith(c.rest)) << c.name;
  }
}

// The squares at 3 and 7 are in the region and go, together with the colour set for the first.
// Their moves still count for the last square, and become one: 3 + 4 + 20 = 27. The q that the
// page leaves open is closed at the end.
TEST(Redactor, LeavesOneTransformOfThoseItPassesOver) {
  PDFDoc doc = PagesDoc()
                   .AddPage(
                       "1 0 0 1 3 0 cm q 1 0 0 rg 0 0 1 1 re f Q 1 0 0 1 4 0 cm 0 0 1 1 re f "
                       "1 0 0 1 20 0 cm q 0 0 1 1 re f")
                   .Open();
  Redact(doc, {{1, s_left_half}});
  EXPECT_EQ(GetContentText(doc.GetPage(1).GetContents()), "1 0 0 1 27 0 cm|q|0 0 1 1  re|f|Q|");
}

// Shapes that cross an edge are cut there instead of being removed or kept whole. The page has 40
// * 40 = 1600 points, and the hole takes 20 * 20 = 400 of them, which leaves the 1200 that many
// cases expect.
TEST(Redactor, CutsWhatIsPartlyCovered) {
  // With both regions on a line of width 2 at y = 20, the window keeps x from 0 to 20 and the hole
  // takes it from 10 on, so 10 * 2 = 20 points of ink are left.
  const Redaction hole{1, {10, 10, 30, 30}}, window{1, {0, 0, 20, 40}, true};
  // A row of four pixels with one or two bits each fills one byte, so these four zero bytes are a
  // whole image. Each pixel covers 10 by 10 points.
  const std::string image = "40 0 0 40 0 0 cm BI /W 4 /H 4 ", zeros(4, '\0');
  const struct {
    const char* name;
    std::string content;
    std::vector<Redaction> regions;
    // Area that is still dark, in points, where half gray counts half: the stencil at 0.5 g fills
    // the window of 20 * 40 = 800 and gives 400. With the even-odd rule the band from y = 10 to 30
    // is empty already, so the hole takes nothing from its 800.
    double ink;
  } cases[] = {
      {"area", "0 0 40 40 re f", {hole}, 1200},
      {"huge area", "-9999999999999 0 29999999999999 40 re f", {hole}, 1200},
      {"overlapping outlines", "0 0 40 30 re 0 10 40 30 re f", {hole}, 1200},
      {"even-odd", "0 0 40 30 re 0 10 40 30 re f*", {hole}, 800},
      {"scaled, filled and stroked", "2 0 0 2 0 0 cm 1 w 0 0 20 20 re B", {hole}, 1200},
      {"line", "2 w 0 20 m 40 20 l S", {hole}, 40},
      {"line from the edge", "2 w 10 20 m 40 20 l S", {hole}, 20},
      {"line through the corners", "0 0 m 40 40 l S", {hole}, 20 * std::sqrt(2) - 0.5},
      {"line in a window", "2 w 0 20 m 40 20 l S", {hole, window}, 20},
      {"covered clip", "q 12 12 5 5 re W n 0 0 40 40 re f Q 0 0 5 5 re f", {hole}, 25},
      {"covered text as a clip", "q BT /F 5 Tf 7 Tr 15 15 Td (a) Tj ET 0 0 40 40 re f Q", {hole}, 0},
      {"gradient", "/S sh", {hole}, 1200},
      {"gradient that is moved", "2 0 0 2 0 5 cm q /S sh Q 0 0 1 1 re f", {{1, {0, 0, 40, 30}}}, 400},
      {"shading elsewhere", "0 0 5 5 re W n /S sh", {hole}, 25},
      {"hidden layer", "/OC /L BDC 0 0 40 40 re f EMC", {hole}, 0},
      {"bits", image + "/BPC 1 /CS /G ID " + zeros + " EI", {hole}, 1200},
      {"bits without a white",
       image + "/BPC 1 /CS [/I /RGB 1 <FF00000000FF>] ID " + zeros + " EI",
       {hole},
       1200},
      // They are cut into parts of half a point before these go.
      {"grazed pixels", image + "/BPC 1 /CS /G ID " + zeros + " EI", {{1, {9.99, 0, 10.01, 40}}}, 1560},
      {"a stretched pixel",
       "40 0 0 40 0 0 cm BI /W 1 /H 1 /BPC 8 /CS /G ID " + zeros.substr(3) + " EI",
       {hole},
       1200},
      {"huge region", image + "/BPC 2 /CS /G ID " + zeros + " EI", {{1, {-1e300, 30, 1e300, 1e300}}}, 1200},
      {"stencil in a window", "0.5 g " + image + "/IM true /D [1 0] ID \xFF\xFF\xFF\xFF EI", {window}, 400},
      {"colour key", "40 0 0 40 0 0 cm /Keyed Do", {{1, {0, 0, 10, 40}}}, 400},
  };
  for (const auto& c : cases) {
    // The gradient is black at both ends, so its ink can be counted like that of a filled area.
    // Layer 5 is switched off, and what it hides must not come to light when it is cut.
    DrawnPage page(
        c.content,
        s_font +
            "/Properties << /L 5 0 R >> /XObject << /Keyed 6 0 R >> /Shading << /S << /ShadingType 2 "
            "/ColorSpace /DeviceGray /Coords [0 0 40 0] "
            "/Function << /FunctionType 2 /Domain [0 1] /N 1 /C0 [0] /C1 [0] >> >> >>",
        "", "/OCProperties << /OCGs [5 0 R] /D << /OFF [5 0 R] >> >>");
    page.Add(5, "<< /Type /OCG /Name (L) >>");
    // The two pixels of value 97, the letter a, are transparent by /Mask. Of the black ones, from
    // x = 0 to 20, the region takes half, which leaves 10 * 40 = 400.
    page.AddStream(
        6, "/Subtype /Image /Width 4 /Height 1 /BitsPerComponent 8 /ColorSpace /DeviceGray /Mask [97 97]",
        std::string("\0\0aa", 4));
    Redact(page.GetDoc(), c.regions);
    // The tolerance is for the pixels along the edges, which may be partly filled.
    EXPECT_NEAR(page.GetInk(), c.ink, 3) << c.name;
  }
}

TEST(Redactor, KeepsTheFadeOfAMaskAndTheOpacityOfAnImage) {
  DrawnPage page("q /G gs 0 0 40 20 re f Q 40 0 0 20 0 20 cm /X Do",
                 "/ExtGState << /G << /SMask << /S /Alpha /G 5 0 R >> >> >> /XObject << /X 6 0 R >>");
  page.AddStream(5,
                 s_form +
                     "/Group << /S /Transparency >> /Resources << /Shading << /S << /ShadingType 2 "
                     "/ColorSpace /DeviceGray "
                     "/Coords [0 0 40 0] /Function << /FunctionType 2 /Domain [0 1] /N 1 >> >> >> >>",
                 "/S sh");
  // Black at half opacity, blended with white.
  page.AddStream(6, s_gray_row + "/SMask 7 0 R", std::string(12, '\x7F'));
  // /Decode turns the sample 127 into an opacity of 1 - 127 / 255, about a half. By /Matte the
  // colours are already mixed with white, so the gray of 127 in object 6 stands for black. Drawn
  // on white it gives 127 again, which the last check expects. If the redaction lost one of these
  // two entries, the right half would change its shade.
  page.AddStream(7, s_gray_row + "/Matte [1] /Decode [1 0]", std::string(12, '\x7F'));
  Redact(page.GetDoc(), {{1, s_left_half}});
  EXPECT_EQ(page.At(10, 10), white);
  EXPECT_EQ(page.At(30, 10), black);
  EXPECT_EQ(page.At(10, 30), white);
  EXPECT_EQ(page.At(30, 30), (RGB{127, 127, 127}));
}

TEST(Redactor, KeepsTheQualityOfAPhoto) {
  constexpr int size = 64, quality = 96;
  PDFDoc doc = PagesDoc().AddPage("40 0 0 40 0 0 cm /X Do").Open();
  std::vector<std::uint8_t> samples(size * size);
  std::uint32_t random = 1;
  // The generator starts from a fixed value, so the picture is the same in each run. The upper
  // eight bits are taken, since the lower ones of such a sequence repeat early.
  for (std::uint8_t& sample : samples)
    sample = static_cast<std::uint8_t>((random = random * 1103515245 + 12345) >> 24);
  SDF::Array hints;
  hints.PushBackName("JPEG");
  hints.PushBackName("Quality");
  hints.PushBackNumber(quality);
  SDF::Obj* const photo = Image::CreateGrayImage(doc.GetSDFDoc(), samples, size, size, 8, &hints).GetSDFObj();
  doc.GetPage(1).GetSDFObj()->PutDict("Resources")->PutDict("XObject")->Put("X", photo);
  // Reads the pixels after the first compression, so that its loss isn't counted as one of the
  // redaction.
  const std::string before = GetContentText(photo);
  Redact(doc, {{1, s_left_half}});
  const std::string after =
      GetContentText(doc.GetPage(1).GetResourceDict()->FindObj("XObject")->DictBegin().Value());
  // The loop below reads both strings at the same index, so a shorter second one has to end the
  // test here.
  ASSERT_EQ(after.size(), before.size());
  int largest_difference = 0;
  for (std::size_t i = 0; i < before.size(); ++i) {
    // The casts come first because char may be signed, and a step from 127 to 128 would then look
    // like one of 255.
    const int difference = static_cast<std::uint8_t>(before[i]) - static_cast<std::uint8_t>(after[i]);
    // The remainder is the column. Those from 32 on lie outside of the region and may differ by no
    // more than a second compression at about the same quality causes.
    if (i % size >= size / 2) largest_difference = std::max(largest_difference, std::abs(difference));
  }
  EXPECT_LE(largest_difference, 3);
}

// The last argument of Redactor::Redact makes the region count from the lower left corner of the
// page as a viewer shows it, with its crop box and rotation. Without it the region would be in the
// coordinates of the content.
TEST(Redactor, TakesRegionsAsThePageIsShown) {
  for (const int angle : {0, 90, 180, 270}) {
    DrawnPage page("0 0 40 40 re f", "", "/CropBox [5 10 35 30] /Rotate " + std::to_string(angle));
    const Redaction corner[] = {{1, {0, 0, 8, 4}}};
    Redactor::Redact(page.GetDoc(), corner, {.m_overlay = false}, false, true);
    EXPECT_EQ(page.At(7, 3), white) << angle;
    // The crop box is 30 by 20, which gives 600 points, and the region takes 8 * 4 = 32 of them at
    // each angle.
    EXPECT_NEAR(page.GetInk(), 600 - 32, 1) << angle;
  }
}

// A window on page 2 says nothing of page 1 unless negative_all_pages is set, and then page 1
// loses its content and annotations. On page 2 "outside" goes in both runs, as it stands at y =
// 55, above the window.
TEST(Redactor, RemovesOtherPagesWhole) {
  for (const bool all_pages : {false, true}) {
    PDFDoc doc = PagesDoc()
                     .AddPage("/X Do", "/Annots [<< /Rect [1 1 9 9] /Contents (SECRET) >>]")
                     .AddPage("BT /F 5 Tf 1 5 Td (public) Tj 0 50 Td (outside) Tj ET")
                     .AddStream(100, s_form, s_secret)
                     .Open("/Resources << " + s_font + "/XObject << /X 100 0 R >> >>");
    Redact(doc, {{2, s_left_half, true}}, all_pages);
    EXPECT_EQ(GetText(doc.GetPage(2)), "public\n");
    EXPECT_EQ(SaveAndDecode(doc).find("SECRET") == std::string::npos, all_pages);
  }
}

TEST(Redactor, DrawsTheOverlay) {
  DrawnPage page("BT /F 10 Tf 1 2 Td (a) Tj ET", s_font);
  // The second region overlaps the window of the first, so the points checked below lie in one of
  // them, in both or in neither.
  const Redaction regions[] = {{1, {10, 10, 38, 30}, true}, {1, {20, 0, 40, 40}, false, UString(u"Ω1")}};
  Redactor::Redact(page.GetDoc(), regions, {.m_mark_removed = true, .m_removed_color = ColorPt(0, 0, 1)},
                   false, false);
  EXPECT_EQ(page.At(30, 5), red);
  // The "a" stood here, outside of the window. What was removed is marked in m_removed_color,
  // which sets it apart from the colour of a region.
  EXPECT_EQ(page.At(3, 4), blue);
  EXPECT_EQ(page.At(15, 20), white);
  EXPECT_EQ(page.At(30, 11), green);
  // The text of the overlay is real text that can be extracted, even with a letter outside of
  // Latin-1, and the old "a" is gone.
  EXPECT_EQ(GetText(page.GetPage()), "Ω1\n");
}

TEST(Redactor, AlignsTheOverlayText) {
  // The value -1 stands for left and bottom, 1 for right and top. "HH" is 12 wide at size 10, so
  // at the left it starts at 102 and at the right it ends at 186 + 12 = 198, both 2 away from the
  // edge.
  const struct {
    int alignment;
    double x, least_y, most_y;
  } cases[] = {{-1, 102, 102, 106}, {0, 143, 144, 148}, {1, 186, 188, 196}};
  for (const auto& c : cases) {
    PDFDoc doc = PagesDoc().AddPage("").Open();
    const Redaction region[] = {{1, {100, 100, 200, 200}, false, UString(u"HH")}};
    // Equal limits fix the font size, as otherwise the text could grow with its region and move
    // the edges that are checked.
    const Redactor::Appearance appearance{
        .m_font = Font::CreateStandardType1Font(doc.GetSDFDoc(), Font::e_courier),
        .m_min_font_size = 10,
        .m_max_font_size = 10,
        .m_horiz_alignment = c.alignment,
        .m_vert_alignment = c.alignment};
    Redactor::Redact(doc, region, appearance, false, false);
    TextExtractor extractor;
    extractor.Begin(doc.GetPage(1));
    const Rect box = extractor.GetFirstLine().GetBBox();
    EXPECT_NEAR(box.x1, c.x, 0.01);
    EXPECT_THAT(box.y1, testing::AllOf(testing::Ge(c.least_y), testing::Le(c.most_y))) << c.alignment;
  }
}

// An image that can't be decoded or held in memory can't be cut, and a region with a NaN has no
// clear extent. Redaction has to throw then, for a silent return would look like success.
TEST(RedactorHostile, FailsWhereItCannotBeSure) {
  const struct {
    const char* content;
    Rect region;
  } cases[] = {{"40 0 0 40 0 0 cm /Undecodable Do", s_left_half},
               {"40 0 0 40 0 0 cm /Huge Do", s_left_half},
               {"0 0 1 1 re f", {0, 0, NAN, 1}}};
  for (const auto& c : cases) {
    PDFDoc doc =
        PagesDoc()
            .AddPage(c.content)
            .AddStream(100, s_gray_row + "/Filter /DCTDecode", "SECRET")
            .AddStream(101, "/Subtype /Image /Width 2000000000 /Height 2000000000 /ImageMask true", "SECRET")
            .Open("/Resources << /XObject << /Undecodable 100 0 R /Huge 101 0 R >> >>");
    EXPECT_THROW(Redact(doc, {{1, c.region}}), Common::Exception) << c.content;
    // The content must be as it was, so that a caller who catches the exception doesn't hold a
    // page that is half done.
    EXPECT_EQ(GetContentText(doc.GetPage(1).GetContents()), c.content);
  }
  // The second part of the contents of page 2 is an open string that can't be parsed. The message
  // must name the page by its number from 1 on.
  PDFDoc lost_contents =
      PagesDoc().AddPage("").AddPage("", "/Contents [13 0 R 100 0 R]").Add(100, "(").Open();
  EXPECT_THAT(
      [&] {
        Redact(lost_contents, {{2, s_left_half}});
      },
      testing::ThrowsMessage<Common::Exception>(testing::HasSubstr("Page 2 can't be redacted: ")));
}

// Viewers pass over it, but others may show it.
TEST(RedactorHostile, LeavesOutWhatCannotBeRead) {
  // The region is far from the text, so nothing goes because it is covered. The operators with
  // operands of the wrong kind and the array that is never closed are left out when the content is
  // written anew.
  PDFDoc doc = PagesDoc().AddPage("/F (a) Tf (SECRET) 5 Tj 0 0 1 1 re f [(SECRET)").Open();
  Redact(doc, {{1, {50, 50, 60, 60}}});
  EXPECT_EQ(GetContentText(doc.GetPage(1).GetContents()), "0 0 1 1  re|f|");
}

}  // namespace
}  // namespace flx::PDF
