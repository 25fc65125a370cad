/*
 * Draws a small page with annotations and looks at its pixels, to check which annotations show,
 * where their appearances land, and when appearances are made up. Objects and rasterizer settings
 * are added after a DrawnPage is built, so they must be in place before GetInk or At is asked.
 * Made-up appearances must leave neither the document nor the temporary folder changed.
 */
#include <gmock/gmock.h>

#include <filesystem>

#include "PDF/Lumora.h"
#include "PDF/Render/DrawnPage.h"
#include "Platform/Scratch.h"

namespace flx::PDF {
namespace {

// The first annotation is broken and must not keep the second from being drawn. That one covers 20
// by 10, an ink of 200; a /Rect in the entries replaces its rectangle.
std::string Annots(const std::string& entries) {
  return "/Annots [<< /AP 7 >> << /Rect [10 10 30 20] " + entries + " >>]";
}

TEST(AnnotationPass, DrawsWhatIsToBeSeen) {
  const std::string square = "/Subtype /Square /AP << /N 5 0 R >> ";
  // Flag 2 hides; 36 is 4 + 32, print but don't view, so it shows only in print mode. The page
  // ends at 40, which leaves 5 by 5 of the shifted square. A link's border of 2 is a frame between
  // 18 by 8 and 14 by 4.
  const struct {
    std::string entries;
    bool print_mode;
    double ink;
  } cases[] = {
      {square, false, 200},
      {square + "/F 2", false, 0},
      {square + "/F 36", false, 0},
      {square + "/F 36", true, 200},
      {square, true, 0},
      {square + "/removed true", false, 0},
      {square + "/OC 6 0 R", false, 0},
      {square + "/Rect [35 35 55 45]", false, 25},
      // It marks text elsewhere.
      {"/Subtype /Highlight /C [0 0 0] /Rect [90 90 99 99] /QuadPoints [5 15 15 15 5 5 15 5]", false, 100},
      {"/Subtype /Popup", false, 0},
      {"/Subtype /Link /Border [0 0 2]", false, 18 * 8 - 14 * 4},
      {"/Subtype /Link /Border [0 0 112]", false, 0},
      {"/Subtype /Link /Border [0 0 2] /C []", false, 0},
      {"/Subtype /Link /Border [0 0 2] /OC 6 0 R", false, 0},
  };
  for (const auto& c : cases) {
    DrawnPage page("", "", Annots(c.entries), "/OCProperties << /OCGs [6 0 R] /D << /OFF [6 0 R] >> >>");
    page.AddStream(5, "/BBox [0 0 1 1]", "-5 -5 10 10 re f").Add(6, "<< /Type /OCG /Name (L) >>");
    page.draw.GetRasterizer().SetPrintMode(c.print_mode);
    EXPECT_NEAR(page.GetInk(), c.ink, 0.5) << c.entries;
  }
}

// The matrix turns the box of 5 by 20 into one of 20 by 5, which is stretched to twice its height
// to fill the rectangle. The bar of 1 by 5 ends up 5 wide and 2 high, from 25, 10 to 30, 12.
TEST(AnnotationPass, BringsTheTurnedBoxOntoTheRectangle) {
  DrawnPage page("", "", Annots("/AP << /N 5 0 R >>"));
  page.AddStream(5, "/BBox [100 0 105 20] /Matrix [0 1 -1 0 7 7]", "100 0 1 5 re f");
  EXPECT_EQ(page.GetInk(), 10);
  EXPECT_EQ(page.At(27, 11), black);
}

TEST(AnnotationPass, MakesMissingAppearancesWithoutChangingTheDocument) {
  DrawnPage page("", "", Annots("/Subtype /Text /Name /Insert /C [1 0 0] /Rect [0 0 40 40]"), "");
  EXPECT_EQ(page.At(20, 10), red);
  EXPECT_FALSE(page.GetDoc().IsModified());
}

// The given appearance fills the whole rectangle, corner included; text leaves the corner free and
// needs far less ink. A button keeps its appearance even when new ones are asked for.
TEST(AnnotationPass, DrawsTheValuesOfAFormThatAsksForIt) {
  const std::string field = "/Subtype /Widget /FT /Tx /DA (1 0 0 rg /Helv 9 Tf) /AP << /N 5 0 R >> ";
  const struct {
    std::string entries;
    bool is_asked, is_new;
  } cases[] = {{field + "/V (MMM)", true, true},
               {field + "/V (MMM)", false, false},
               {"/Subtype /Widget /FT /Btn /AP << /N 5 0 R >>", true, false}};
  for (const auto& c : cases) {
    DrawnPage page("", "", Annots(c.entries),
                   std::string("/AcroForm << /NeedAppearances ") + (c.is_asked ? "true >>" : "false >>"));
    page.AddStream(5, "/BBox [0 0 20 10]", "0 0 20 10 re f");
    EXPECT_EQ(page.At(29, 19) == black, !c.is_new) << c.entries;
    EXPECT_EQ(page.GetInk() > 5 && page.GetInk() < 150, c.is_new) << c.entries;
    EXPECT_FALSE(page.GetDoc().IsModified());
  }
}

// They show the values of fields, perhaps of an encrypted document.
TEST(AnnotationPass, MissingAppearancesStayOffTheDisk) {
  const Scratch scratch;
  Lumora::SetTempPath(UString(scratch.Path(""), UString::e_utf8));
  // Creating or deleting a file updates the folder's time, so an old time that stays shows that
  // not even a short-lived file was there.
  const std::filesystem::file_time_type untouched{};
  std::filesystem::last_write_time(scratch.Path(""), untouched);
  DrawnPage page("", "", Annots("/Subtype /Text /Name /Insert /C [1 0 0] /Rect [0 0 40 40]"), "");
  EXPECT_EQ(page.At(20, 10), red);
  EXPECT_EQ(std::filesystem::last_write_time(scratch.Path("")), untouched);
  Lumora::SetTempPath(UString());
}

TEST(AnnotationPass, HighlightsFieldsButNotSignatures) {
  for (const bool is_signed : {false, true}) {
    DrawnPage page(
        "", "",
        Annots(std::string("/Subtype /Widget /FT /Sig ") + (is_signed ? "/V << /Contents () >>" : "")));
    page.draw.GetRasterizer().SetHighlightFields(true);
    EXPECT_EQ(page.At(20, 15), (is_signed ? white : RGB{222, 228, 255}));
  }
}

// One annotation with 40 long wavy lines is listed 1000 times. The limit is for made-up
// appearances: the last annotation brings its own and is still drawn.
TEST(AnnotationPass, StopsMakingUpEndlessWaves) {
  std::string references, quads;
  for (int i = 0; i < 1000; ++i) references += "5 0 R ";
  for (int i = 0; i < 40; ++i) quads += "0 11 990 11 0 10 990 10 ";
  DrawnPage page("", "", "/Annots [" + references + "<< /Rect [0 30 40 40] /AP << /N 6 0 R >> >>]");
  page.Add(5, "<< /Subtype /Squiggly /C [1 0 0] /Rect [0 9 990 12] /QuadPoints [" + quads + "] >>");
  page.AddStream(6, "/BBox [0 0 1 1]", "0 0 1 1 re f");
  EXPECT_THAT(page.GetErrors(), testing::Contains(testing::HasSubstr("Too many annotations")));
  EXPECT_EQ(page.At(20, 35), black);
}

}  // namespace
}  // namespace flx::PDF
