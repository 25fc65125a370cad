/*
 * Checks the replacement of page content by pictures, with text kept as text on top where that
 * looks the same. MixedPage supplies pages with forms, a group, a hidden layer and a Type 3 font.
 * Flatten changes such a page in place; ListText then tells which texts are left and which of them
 * are invisible, and drawing the page shows whether its look has survived. The later tests cover
 * the choice of pages, through AnalysePage and then TakePage, and the estimate of image sizes.
 */
#include "WebPackage/Flatten/PageFlattener.h"

#include <gtest/gtest.h>

#include <cmath>

#include "../../PDF/Edit/PageText.h"
#include "../../PDF/Render/DrawnPage.h"
#include "PDF/Content/Element.h"
#include "SDF/SDFDoc.h"

namespace flx::PDF {
namespace {

// These are the names that the contents below may use. Objects 5 to 9 are added by MixedPage, so
// the two must change together.
constexpr const char* s_resources =
    "/Font << /F << /Type /Font /Subtype /Type1 /BaseFont /Helvetica-Bold >> /T 8 0 R >> "
    "/ExtGState << /Faint << /ca 0.1 >> /Full << /ca 1 >> /Multiply << /BM /Multiply >> >> "
    "/XObject << /Form 5 0 R /Group 6 0 R >> /Properties << /Hidden 7 0 R >> "
    "/Shading << /S << /ShadingType 2 /ColorSpace /DeviceGray /Coords [0 0 40 0] /Extend [true true] "
    "/Function << /FunctionType 2 /Domain [0 1] /C0 [0] /C1 [1] /N 1 >> >> >>";

// The form holds an "F", the group a "G". Object 7 is a layer that is off, and 8 a Type 3 font whose "a" is a
// square.
struct MixedPage : DrawnPage {
  explicit MixedPage(std::string_view content, const std::string& page_entries = "")
      : DrawnPage(content, s_resources, page_entries,
                  "/OCProperties << /OCGs [7 0 R] /D << /OFF [7 0 R] >> >>") {
    AddStream(5, "/Subtype /Form /BBox [0 0 40 40]", "BT /F 10 Tf 20 4 Td (F) Tj ET");
    AddStream(6, "/Subtype /Form /BBox [0 0 40 40] /Group << /S /Transparency >>",
              "BT /F 10 Tf 2 20 Td (G) Tj ET");
    Add(7, "<< /Type /OCG /Name (Off) >>");
    Add(8,
        "<< /Type /Font /Subtype /Type3 /FontBBox [0 0 1 1] /FontMatrix [1 0 0 1 0 0] /FirstChar 97 "
        "/LastChar 97 /Widths [1] /Encoding << /Differences [97 /a] >> /CharProcs << /a 9 0 R >> >>");
    // The d1 operator makes this a glyph without a color of its own, so it takes that of the text.
    // With the identity as font matrix, "8 Tf" draws the unit square 8 by 8.
    AddStream(9, "", "1 0 0 0 1 1 d1 0 0 1 1 re f");
  }
};

// Each text, with a "-" if it is invisible.
std::string ListText(const Page& page) {
  std::string list;
  ElementReader reader;
  reader.Begin(page);
  while (const Element* const element = reader.Next()) {
    // The loop doesn't enter forms, so text inside a form that was left on the page would go
    // unlisted; the check makes that a failure.
    EXPECT_NE(element->GetType(), Element::e_form);
    if (element->GetType() != Element::e_text) continue;
    // The sign belongs to the element after it: "-AB" is an invisible A followed by a visible B.
    if (element->GetGState()->GetTextRenderMode() == GState::e_invisible_text) list += '-';
    list += element->GetTextString().ConvertToUtf8();
  }
  return list;
}

bool Flatten(DrawnPage& page, const PageFlattener::Settings& settings = {}) {
  return PageFlattener(page.GetDoc().GetSDFDoc(), settings).FlattenPage(page.GetPage());
}

TEST(PageFlattener, KeepsOnlyTextThatLooksTheSame) {
  // A starts at (2, 20) and B at (20, 20). The cover spans 0 to 15 across and 18 to 33 up, so it
  // hides A and leaves B alone, while the box ends at a height of 3, below both.
  const std::string a = "BT /F 10 Tf 2 20 Td (A) Tj ET ", b = "BT /F 10 Tf 20 20 Td (B) Tj ET ",
                    box = "0 0 40 3 re f ", cover = "0 18 15 15 re f ";
  // Text that is painted over or clipped away on the page stays as invisible text, but text beyond
  // the page or on a hidden layer is dropped. So the form moved down by 30, whose F lands at 4 -
  // 30 = -26, gives no F at all, while the forms behind the clip at (90, 90) give "-F-G". A clip
  // that ends at 23 cuts through A, which stands on 20, and that is enough to make it invisible.
  const struct {
    const char* name;
    std::string content, text;
  } cases[] = {
      {"beside a box", box + a, "A"},
      {"on a box", "1 0 0 rg 0 0 40 40 re f 0 g " + a, "A"},
      {"under a box", a + b + cover, "-AB"},
      {"in a frame", a + "1 1 38 38 re S", "A"},
      {"under a faint box", a + "/Faint gs " + cover, "A"},
      {"under a faint box and a full one", a + "/Faint gs " + cover + "/Full gs " + cover, "-A"},
      {"under a gradient", a + "/S sh", "-A"},
      {"outside the clip", box + "q 0 0 9 9 re W n " + a + "Q " + b, "-AB"},
      {"cut by the clip", box + "q 0 0 40 23 re W n " + a + "Q " + b, "-AB"},
      {"outside the clip of a form", box + "q 1 0 0 1 0 -30 cm /Form Do Q " + b, "B"},
      {"blended over a box", "1 0 0 rg 0 0 40 40 re f /Multiply gs " + a, "-A"},
      {"beyond the page", box + "BT /F 10 Tf 2 90 Td (A) Tj ET " + b, "B"},
      {"hidden", box + "/OC /Hidden BDC " + a + "EMC " + b, "B"},
      {"invisible", box + "BT 3 Tr /F 10 Tf 2 20 Td (A) Tj ET", "-A"},
      {"in a form", box + "/Form Do " + a, "FA"},
      {"in a group", box + "/Group Do " + b, "-GB"},
      // These must not shift the numbers of what follows.
      {"after a hidden form", "/OC /Hidden BDC /Form Do EMC " + a + b + cover, "-AB"},
      {"after forms out of sight",
       "q 90 90 1 1 re W n /Form Do /Group Do /OC /Hidden BDC /Form Do EMC Q " + a + b + cover, "-F-G-AB"},
      {"Type 3 outside the clip", box + "q 0 0 9 9 re W n BT /T 8 Tf 2 20 Td (a) Tj ET Q " + b, "-aB"},
      {"Type 3 blended over a box", "1 0 0 rg 0 0 40 40 re f /Multiply gs BT /T 8 Tf 2 20 Td (a) Tj ET",
       "-a"},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    // The untouched twin supplies the ink that the flattened page must match, to within 3.
    MixedPage before(c.content), after(c.content);
    EXPECT_TRUE(Flatten(after));
    EXPECT_EQ(ListText(after.GetPage()), c.text);
    EXPECT_NEAR(after.GetInk(), before.GetInk(), 3);
  }
}

TEST(PageFlattener, WritesTextOfFormsInTheirOwnColors) {
  // The form sets no color, so its letter takes the fill color in force at each Do: red for the F
  // at (20, 4), blue for the one moved to (20 - 18, 4 + 18) = (2, 22). Both points tested lie 1 to
  // the right of their letter's origin and 3 above it.
  MixedPage page("0 0 40 2 re f 1 0 0 rg /Form Do 0 0 1 rg 1 0 0 1 -18 18 cm /Form Do");
  ASSERT_TRUE(Flatten(page));
  // In the stems of the two letters.
  EXPECT_EQ(page.At(21, 7), red);
  EXPECT_EQ(page.At(3, 25), blue);
}

TEST(PageFlattener, KeepsThePlaceOfEverythingOnTurnedPages) {
  const std::string content =
      "1 0 0 rg 12 12 6 6 re f 0 0 1 rg 24 22 5 9 re f 0 g BT /T 4 Tf 12 24 Td (a) Tj ET";
  for (const char* const rotation : {"0", "90", "180", "270"}) {
    SCOPED_TRACE(rotation);
    // The crop box is 25 by 23 and starts away from the origin, so swapped sides or a forgotten
    // offset would move pixels.
    const std::string entries = std::string("/CropBox [10 10 35 33] /UserUnit 2 /Rotate ") + rotation;
    MixedPage before(content, entries), after(content, entries);
    ASSERT_TRUE(Flatten(after, {.triggers = {.dpi = 72}}));
    // Called for its effect on the page's draw member, whose size bounds the loops below; the ink
    // itself isn't needed.
    before.GetInk();
    for (int y = 0; y < before.draw.GetHeight(); ++y) {
      for (int x = 0; x < before.draw.GetWidth(); ++x)
        ASSERT_EQ(after.At(x, y), before.At(x, y)) << x << ' ' << y;
    }
  }
}

TEST(PageFlattener, CutsPicturesIntoSlicesWithoutSeams) {
  MixedPage page("0 0 1 rg 0 0 40 40 re f");
  // The square has 40 * 40 = 1600 pixels at 72 dpi, four times the limit for one picture, so it
  // has to be cut up. A seam would show as another color in the column read below.
  ASSERT_TRUE(Flatten(page, {.triggers = {.dpi = 72, .max_image_pixels = 400}}));
  for (int y = 0; y < 40; ++y) EXPECT_EQ(page.At(20, y), blue) << y;
}

TEST(PageFlattener, TakesOnlyThePagesThatItChose) {
  const struct {
    const char* name;
    std::string content;
    bool is_flattened;
  } cases[] = {
      {"text alone", "BT /F 10 Tf 2 20 Td (A) Tj ET", false},
      {"a path", "0 0 9 9 re f", false},
      {"a group", "0 0 9 9 re f /Group Do", true},
      {"a blend mode", "/Multiply gs 0 0 9 9 re f", true},
      // It is drawn as far as it can be read, so a picture would lack the rest for good.
      {"damaged", "/Multiply gs 0 0 9 9 re f /Missing Do", false},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    MixedPage page(c.content);
    std::vector<Page> old_pages;
    PageFlattener flattener(page.GetDoc().GetSDFDoc(),
                            {.triggers = {.blend_modes = true}, .page_list = &old_pages});
    // Read before TakePage, which may replace the content.
    const std::string text = GetText(page.GetPage());
    flattener.AnalysePage(page.GetPage());
    EXPECT_EQ(flattener.TakePage(page.GetPage()), c.is_flattened);
    // The list gets the old page even if the flattener declines it, and its text is that from
    // before.
    ASSERT_EQ(old_pages.size(), 1u);
    EXPECT_EQ(GetText(old_pages[0]), text);
  }
}

TEST(PageFlattener, EstimatesImagesAtTheSizeThatTheyWillHave) {
  // At 288 points and 150 dpi a side comes to 288 / 72 * 150 = 600 pixels. So 2400 is scaled down
  // to 600, while 300 stays, as images aren't enlarged. Each pixel counts three bytes, and an
  // image without width or without a size on the page counts none.
  struct {
    int width, height, bits;
    double size;
    std::uint64_t bytes;
  } cases[] = {
      {2400, 2400, 8, 288, 600 * 600 * 3},
      {300, 300, 8, 288, 300 * 300 * 3},
      {0, 300, 8, 288, 0},
      {300, 300, 8, 0, 0},
  };
  for (const auto& c : cases) {
    DrawnPage page("");
    // The stream has no data, so the estimate must come from the dictionary.
    page.AddStream(5,
                   "/Subtype /Image /ColorSpace /DeviceRGB /Width " + std::to_string(c.width) + " /Height " +
                       std::to_string(c.height) + " /BitsPerComponent " + std::to_string(c.bits),
                   "");
    const Image image(page.GetDoc().GetSDFDoc().GetObj(5));
    EXPECT_EQ(EstimateImageBytes(image, c.size, {.dpi = 150, .max_image_pixels = 2'000'000}), c.bytes)
        << c.width << ' ' << c.size;
  }
}

}  // namespace
}  // namespace flx::PDF
