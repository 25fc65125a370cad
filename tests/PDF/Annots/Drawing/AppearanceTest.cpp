/*
 * Checks the operators, rectangles and resources that a refresh writes for annotations given as
 * PDF text. Refreshed puts such text into a small document, refreshes it once and hands the result
 * back as text, so expected values are plain strings. Content is matched by a fragment in many
 * cases, rectangles as a whole. Other tests draw a page, call the refresh on handles without an
 * object, or use numbers near the limit of a double. Two rules run through the tests: a repeated
 * refresh changes nothing, and a failed one leaves the document alone.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>

#include "Common/Exception.h"
#include "PDF/Annots/AnnotFactory.h"
#include "PDF/Annots/Notes/RubberStamp.h"
#include "PDF/Annots/Operators.h"
#include "PDF/Render/DrawnPage.h"
#include "PDF/SmallDoc.h"
#include "SDF/WriteText.h"

namespace flx::PDF::Annots {
namespace {

using testing::HasSubstr;
using testing::Not;

// An annotation from PDF text, refreshed once. Its rectangle is [0 0 100 50] unless it has one.
struct Refreshed {
  // Entries that hold /Rect anywhere are closed as they are, the others get a rectangle 100 wide
  // and 50 high.
  explicit Refreshed(const std::string& entries)
      : doc("<<" + entries + (entries.find("/Rect") == entries.npos ? " /Rect [0 0 100 50]>>" : ">>")) {
    // Entries can name object 3 with /AP << /N 3 0 R >> to start from a finished appearance. Its
    // matrix and box differ from those a refresh writes, which tells old from new.
    doc.AddStream(3, "/Matrix [0 1 -1 0 0 0] /BBox [0 0 1 1]", "artwork");
    annot = Annot(doc.GetObj());
    annot.RefreshAppearance();
  }
  std::string GetContent() const { return GetOperators(annot.GetAppearance()); }
  std::string GetEntry(const char* key) const { return SDF::WriteText(*annot.GetSDFObj()->FindObj(key)); }
  std::string GetResources() const { return SDF::WriteText(*annot.GetAppearance()->FindObj("Resources")); }

  // Declared before annot, so that it is destroyed after it.
  SmallDoc doc;
  Annot annot;
};

// Runs from 0 to 100, so its middle, where both halves start in the expected content, is 50 0. The
// closing space lets more entries be appended.
const std::string s_line = "/Subtype /Line /C [1 0 0] /L [0 0 100 0] ";
// The callout ends on the left edge of the default rectangle. Its tip is at -30, and half the
// line's width of 1 makes the expected rectangle start at -30.5.
const std::string s_callout =
    "/Subtype /FreeText /Contents (a) /IT /FreeTextCallout /CL [-30 10 -10 25 0 25] ";

// A rectangle may have to grow for its drawing, and the second refresh must then find the first
// shape again. A square of 100 by 50 with a border of 120 grows by 60 on each side to [-60 -60 160
// 110]; next time 220 - 120 and 170 - 120 give 100 by 50 again.
TEST(Appearance, DrawsEachSubtypeAndLeavesItAloneTheSecondTime) {
  // Leader lines of 10 with an extension of 5 and an offset of 3 move the line to y 10 and run
  // from 3 to 10 + 5 = 15 themselves. A caption 13.344 wide starts at 50 - 6.672 = 43.328, and the
  // line stops 1.5 before it, at 41.828. Where rect is null, the rectangle is compared just with
  // itself.
  const struct {
    std::string entries;
    const char *content, *rect;
  } cases[] = {
      {"/Subtype /Square /C [1 0 0]", "1 0 0 RG 1 w [] 0 d 0.5 0.5 99 49 re h S", "[0 0 100 50]"},
      {"/Subtype /Square /C [0] /BS << /W 120 >>", "0 0 100 50 re h S", "[-60 -60 160 110]"},
      {"/Subtype /Square /C [0] /Rect [0 0.1 9 0.1]", "0 0.1 9 0 re", "[-0.5 -0.4 9.5 0.6]"},
      {"/Subtype /Square /C [0] /IC [0 0 1] /BS << /W 0 >>", "0 0 100 50 re h f*", "[0 0 100 50]"},
      {"/Subtype /Square /IT /AreaHighlight /IC [1 1 0]", "/G0 gs", "[0 0 100 50]"},
      {"/Subtype /Square /C [0] /Border [0 0 2 [3 2]]", "2 w [3 2 ] 0 d", "[0 0 100 50]"},
      {"/Subtype /Square /C [0] /BS << /S /S /D [3 2] >>", "[] 0 d", "[0 0 100 50]"},
      {"/Subtype /Circle /C [0] /RD [10 10 10 10]", "90 25 m 90 33.2843 72.0914 40 50", "[0 0 100 50]"},
      {"/Subtype /Link", "0.5 0.5 m 99.5 0.5 l 99.5 49.5 l 0.5 49.5 l h S", "[0 0 100 50]"},
      {"/Subtype /Link /Border [0 0 0.2]", "0.1 0.1 m", "[0 0 100 50]"},
      {"/Subtype /Link /BS << /S /U /W 2 >> /QuadPoints [0 9 9 9 0 0 9 0]", "0 0 m 9 0 l S",
       "[-1 -1 100 50]"},
      {s_line, "50 0 m 0 0 l S 50 0 m 100 0 l S", "[-0.5 -0.5 100.5 50]"},
      {s_line + "/LL 10 /LLE 5 /LLO 3", "0 3 m 0 15 l 100 3 m 100 15 l S 50 10 m 0 10 l S",
       "[-0.5 0 100.5 50]"},
      {s_line + "/LL -10 /LLE 5", "0 0 m 0 -15 l 100 0 m 100 -15 l S 50 -10 m", "[-0.5 -15.5 100.5 50]"},
      // Two digits of Helvetica are 13.344 wide.
      {s_line + "/Cap true /Contents (12)", "1 0 0 1 43.328 -4.8 Tm (12) Tj ET 41.828 0 m 0 0 l S 58.172 0 m",
       nullptr},
      {s_line + "/Cap true /CP /Top /CO [2 1] /Contents (12\\r\\n3)",
       "1 0 0 1 45.328 19.4 Tm (12) Tj 0 -14.4 Td (3) Tj ET 50 0 m", nullptr},
      {"/Subtype /PolyLine /Vertices [0 0 100 0]", "50 0 m 0 0 l S 50 0 m 100 0 l S", nullptr},
      {"/Subtype /PolyLine /IC [0] /Vertices [1 1 2 9 3 1 4 9 5 1]",
       "2 9 m 1 1 l S 4 9 m 5 1 l S 2 9 m 3 1 l 4 9 l S", nullptr},
      {"/Subtype /Polygon /C [0] /IC [1] /Vertices [0 0 100 0 50 80]", "0 0 m 100 0 l 50 80 l h B", nullptr},
      {"/Subtype /Ink /C [0] /InkList [[0 0 30 0]]", "1 J 1 j 1 w [] 0 d 0 0 m 10 0 20 0 30 0 c S",
       "[-1 -1 31 1]"},
      {"/Subtype /Ink /C [0] /InkList [[] [5 5]]", "5.01 5 m", "[4 4 6 6]"},
      {"/Subtype /Ink /InkList [[0 0 30 0]] /MK << /__smooth_with_bezier_curve false >>", "0 0 m 30 0 l n",
       "[-0.5 -0.5 100 50]"},
      {"/Subtype /Ink /InkList [[]] /AP << /N 3 0 R >>", "", "[0 0 0 0]"},
      {"/Subtype /Highlight /QuadPoints [0 9 9 9 0 0 9 0]", "1 1 0 rg 0 0 m 9 0 l 9 9 l 0 9 l h f",
       "[0 0 100 50]"},
      {"/Subtype /Underline /QuadPoints [0 9 9 9 0 0 9 0]", "0 0 m 9 0 l S", "[-0.5 -0.5 100 50]"},
      {"/Subtype /Underline", "0 0 0 1 K 1 w [] 0 d 0 0 m 100 0 l S", "[-0.5 -0.5 100.5 50]"},
      {"/Subtype /StrikeOut", "0 25 m 100 25 l S", "[0 0 100 50]"},
      {"/Subtype /Squiggly /QuadPoints [0 0 2 0 2 10 0 10]",
       "0 0 m 0.353553 -0.353553 0.646447 -0.353553 1 0 c 1.35355 0.353553 1.64645 0.353553 2 0 c S",
       nullptr},
      {"/Subtype /Squiggly", " 100 0 c S", nullptr},
      {"/Subtype /Caret /Rect [100 100 101 110]", "98.5 98.5 m", "[98 98 103 112]"},
      {"/Subtype /Caret /Sy /P /Rect [100 100 120 110]",
       "129 85 m 129 100 l S 130 100 m 126 100 l 126 85 l S", "[100 85 130 110]"},
      {"/Subtype /Redact /C [0.5]", "0.5 0.5 0.5 RG 0 0 0 rg 1 w 0.5 0.5 99 49 re h B", "[0 0 100 50]"},
      {"/Subtype /Stamp /Name /Approved /Rect [0 0 10 5]", "(APPROVED) Tj", "[0 0 40 15]"},
      {"/Subtype /Stamp /Name /NotForPublicRelease", "(NOT FOR PUBLIC RELEASE) Tj", "[0 0 110 50]"},
      {"/Subtype /Stamp /Name /Re#C3#A7u", "(RE\\307U) Tj", "[0 0 100 50]"},
      {"/Subtype /Stamp", "1 0.588235 0.705882 rg", "[0 0 100 50]"},
      {"/Subtype /FreeText /Contents (a)", "0 0 1 RG 1 w [] 0 d 0.5 0.5 99 49 re h S 1 0 0 rg BT",
       "[0 0 100 50]"},
      {"/Subtype /FreeText /Contents (a) /DA (0.5 g /Helv 10 Tf 1 rg)", "0.5 g BT 1 0 0 1 3 37 Tm /F0 10 Tf",
       "[0 0 100 50]"},
      {"/Subtype /FreeText /Contents (a) /DA (0 g) /TextColor [0 1 0]",
       "0 1 0 rg BT 1 0 0 1 5 25 Tm /F0 20 Tf", "[0 0 100 50]"},
      {"/Subtype /FreeText /C [1] /Border [5 99 0]", "5 0 m 95 0 l", "[0 0 100 50]"},
      {s_callout, "0.5 0.5 99 49 re h S 0 25 m -10 25 l S -10 25 m -30 10 l S", "[-30.5 0 100 50]"},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.entries);
    Refreshed refreshed(c.entries);
    const std::string content = refreshed.GetContent(), rect = refreshed.GetEntry("Rect");
    EXPECT_THAT(content, HasSubstr(c.content));
    EXPECT_EQ(rect, c.rect ? c.rect : rect);
    // A box equal to the rectangle, without a matrix, puts the drawing on the page unscaled and
    // unmoved, so the content is in page coordinates.
    EXPECT_EQ(SDF::WriteText(*refreshed.annot.GetAppearance()->FindObj("BBox")), rect);
    EXPECT_FALSE(refreshed.annot.GetAppearance()->FindObj("Matrix"));
    refreshed.annot.RefreshAppearance();
    EXPECT_EQ(refreshed.GetContent(), content);
    EXPECT_EQ(refreshed.GetEntry("Rect"), rect);
  }
}

// The line is drawn back to where its ending starts, if the ending has a length. A Square of 7
// stops it at 100 - 7 = 93, an arrow with sides of 7 at 30 degrees at 100 - 6.0622 = 93.9378.
TEST(Appearance, EndsLines) {
  const std::pair<const char*, const char*> cases[] = {
      {"Square", "93 0 l 93 -3.5 l 100 -3.5 l 100 3.5 l 93 3.5 l 93 0 l B*"},
      {"Circle", "92 0 l S 100 0 m 100 2.20914 98.2091 4 96 4 c"},
      {"Diamond", "90.1005 0 l 95.0503 4.94975 l 100 0 l 95.0503 -4.94975 l 90.1005 0 l B*"},
      {"OpenArrow", "100 0 l 93.9378 -3.5 m 100 0 l 93.9378 3.5 l S"},
      {"ClosedArrow", "93.9378 0 l 93.9378 -3.5 l 100 0 l 93.9378 3.5 l 93.9378 0 l B*"},
      {"Butt", "100 0 l 100 -4.66667 m 100 4.66667 l S"},
      {"ROpenArrow", "93.9378 0 l 100 3.5 l 93.9378 0 m 100 -3.5 l S"},
      {"RClosedArrow", "93.9378 0 l 100 3.5 l 100 -3.5 l 93.9378 0 l B*"},
      {"Slash", "100 0 l 102.333 -4.04145 m 97.6667 4.04145 l S"},
      {"Other", "100 0 l S"},
  };
  for (const auto& [name, path] : cases) {
    const Refreshed line(s_line + "/IC [0] /LE [/Square /" + name + "]");
    EXPECT_THAT(line.GetContent(), HasSubstr(std::string("50 0 m ") + path)) << name;
  }
  // A Square of 7 would stop the line at 3, behind its middle at 5. Here the ending takes 3.5,
  // which leaves 6.5.
  const Refreshed short_line("/Subtype /Line /C [0] /L [0 0 10 0] /LE [/None /Square]");
  EXPECT_THAT(short_line.GetContent(), HasSubstr("5 0 m 6.5 0 l"));
}

TEST(Appearance, SetsOpacityAndBlending) {
  EXPECT_EQ(Refreshed("/Subtype /Square").GetResources(), "<<>>");
  EXPECT_THAT(Refreshed("/Subtype /Highlight /CA 0.3").GetResources(),
              HasSubstr("/BM/Multiply/CA 0.3/ca 0.3"));
  EXPECT_THAT(Refreshed("/Subtype /Redact /CA 0.8").GetResources(), HasSubstr("/CA 0.8/ca 0.5"));
}

// Where no usable icon, colour, width or geometry is found, the artwork must survive. An /InkList
// without strokes belongs here, while one with an empty stroke gives an empty appearance in the
// first test.
TEST(Appearance, StaysWhenThereIsNothingToDraw) {
  for (const char* const entries :
       {"/Subtype /Stamp", "/Subtype /Stamp /Name /Mine", "/Subtype /Link /Border [0 0 0]",
        "/Subtype /Link /C []", "/Subtype /Link /Border [0 0 26]", "/Subtype /Line /L [0 0 9 9]",
        "/Subtype /Line /C [0]", "/Subtype /Line /C [0] /L [1 1 1 1]", "/Subtype /Polygon /Vertices [1 1]",
        "/Subtype /Ink /InkList []", "/Subtype /FreeText /BS << /W 51 >>"})
    EXPECT_EQ(Refreshed(entries + std::string(" /AP << /N 3 0 R >>")).GetContent(), "artwork") << entries;
}

TEST(Appearance, StaysWhenDrawingFails) {
  // The first stroke is good and lies outside the rectangle, which would have to grow for it. The
  // name in the second makes the refresh fail, and by then nothing may have been written.
  SmallDoc doc("<< /Subtype /Ink /Rect [0 0 9 9] /InkList [[50 50 60 60] [1 /x]] /AP << /N 3 0 R >> >>");
  doc.AddStream(3, "", "artwork");
  EXPECT_THROW(Annot(doc.GetObj()).RefreshAppearance(), Common::Exception);
  EXPECT_FALSE(doc.GetDoc().IsModified());
}

TEST(Appearance, AddsNoObjectsWhenRefreshedAgain) {
  for (const std::string& entries :
       {s_line + "/Cap true /Contents (a)", std::string("/Subtype /Ink /CA 0.5 /InkList [[1 1 2 2]]")}) {
    Refreshed refreshed(entries);
    // A new object shows which number is next. If the refresh adds no font or graphics state of
    // its own, the object made after it has the number that follows.
    const std::uint32_t before = refreshed.doc.GetDoc().CreateIndirectNull()->GetObjNum();
    refreshed.annot.RefreshAppearance();
    EXPECT_EQ(refreshed.doc.GetDoc().CreateIndirectNull()->GetObjNum(), before + 1) << entries;
  }
}

TEST(Appearance, TakesAnInstalledFontForCaptionsThatNeedIt) {
  // In PDF text 240 octal is the euro sign, which the font's encoding has at 200 octal. The omega
  // below is U+03A9 and comes out as these two bytes, 003 251 octal.
  EXPECT_THAT(Refreshed(s_line + "/Cap true /Contents (\\240)").GetContent(), HasSubstr("(\\200) Tj"));
  const Refreshed greek(s_line + "/Cap true /Contents <FEFF03A9>");
  EXPECT_THAT(greek.GetContent(), HasSubstr("(\\003\\251) Tj"));
}

TEST(Appearance, TurnsAStampWithItsPage) {
  // Lying in a square, the text has the same size and place each time.
  const auto draw = [](int rotation) {
    DrawnPage page("", "", "/Annots [5 0 R] /Rotate " + std::to_string(rotation));
    page.Add(5, "<< /Subtype /Stamp /Name /Sold /Rect [0 0 40 40] >>");
    std::vector<RGB> column;
    for (int y = 3; y < 37; ++y) column.push_back(page.At(22, y));
    return column;
  };
  const std::vector<RGB> upright = draw(0);
  // Without this, four blank columns would pass as equal.
  EXPECT_THAT(upright, testing::Contains(blue));
  for (const int rotation : {90, 180, 270}) EXPECT_EQ(draw(rotation), upright) << rotation;
}

TEST(Appearance, RefusesEmptyHandlesForSomeSubtypes) {
  // These calls go straight to the implementation, with no object behind the handle. The types
  // here must throw, those in the second list must return.
  for (const Annot::Type type :
       {Annot::e_Link, Annot::e_Stamp, Annot::e_Highlight, Annot::e_Underline, Annot::e_Squiggly})
    EXPECT_THROW(CreateAnnotByType(type, nullptr)->RefreshAppearanceImpl(), Common::Exception) << type;
  for (const Annot::Type type : {Annot::e_Square, Annot::e_Line, Annot::e_Polygon, Annot::e_Ink,
                                 Annot::e_Caret, Annot::e_StrikeOut, Annot::e_FreeText, Annot::e_Redact})
    EXPECT_NO_THROW(CreateAnnotByType(type, nullptr)->RefreshAppearanceImpl()) << type;
}

TEST(RubberStamp, NamesItsIcon) {
  SmallDoc doc("<< /Subtype /Stamp >>");
  RubberStamp stamp(doc.GetObj());
  EXPECT_EQ(stamp.GetIcon(), RubberStamp::e_Draft);
  stamp.SetIcon(static_cast<RubberStamp::Icon>(20));
  EXPECT_STREQ(stamp.GetIconName(), "Unknown");
  EXPECT_STREQ(RubberStamp::Create(doc.GetDoc(), Rect(), RubberStamp::e_AsIs).GetIconName(), "AsIs");
}

TEST(AppearanceHostile, BoundsSquiggles) {
  // A curve spans a tenth of the quad's height, so this quad would take 100 / 0.00000001 = 10
  // billion curves. It becomes a plain line instead.
  EXPECT_THAT(Refreshed("/Subtype /Squiggly /QuadPoints [0 0 100 0 100 0.0000001 0 0.0000001]").GetContent(),
              HasSubstr("0 0 m 100 0 l S"));
  std::string quads;
  for (int i = 0; i < 60; ++i) quads += "0 0 1000 0 1000 1.25 0 1.25 ";
  const std::string content = Refreshed("/Subtype /Squiggly /QuadPoints [" + quads + "]").GetContent();
  // A quad takes 1000 / 0.125 = 8000 curves, which makes 480,000 for 60 of them. The limit of
  // 200,000 is reached after 25. Counting the letter works because no other operator in this
  // content has a c.
  EXPECT_EQ(std::count(content.begin(), content.end(), 'c'), 200'000);
}

TEST(AppearanceHostile, EndsWithAnyNumbers) {
  // A one with 307 zeros still fits a double, but its square, or 18 times its value, is infinite.
  const std::string huge = '1' + std::string(307, '0'),
                    points = "[0 0 -" + huge + " 1 " + huge + " 1 0 " + huge + "]";
  const std::string geometry = " /L " + points + " /Vertices " + points + " /InkList [" + points + "] /CL " +
                               points + " /QuadPoints " + points;
  for (const char* const subtype :
       {"Square", "Circle", "Link", "Line", "PolyLine", "Polygon", "Ink", "Underline", "Squiggly", "Caret",
        "Redact", "Stamp /Name /", "FreeText /IT /FreeTextCallout"}) {
    // Each subtype meets huge points, a huge and an empty rectangle, a huge border and a huge
    // negative font size.
    for (const std::string& more :
         {geometry, "/Rect [-" + huge + " 0 " + huge + " " + huge + "]", std::string("/Rect [0 0 0 0]"),
          "/BS << /W " + huge + " >>", "/DA (/F -" + huge + " Tf)"}) {
      const Refreshed refreshed(std::string("/C [0 0 0 0 0 0] /Cap true /Contents (a b) /Subtype /") +
                                subtype + ' ' + more);
      // The caption has neither of these words in it, so a match can come from a number alone.
      EXPECT_THAT(refreshed.GetContent() + refreshed.GetEntry("Rect"),
                  Not(testing::AnyOf(HasSubstr("nan"), HasSubstr("inf"))));
    }
  }
}

}  // namespace
}  // namespace flx::PDF::Annots
