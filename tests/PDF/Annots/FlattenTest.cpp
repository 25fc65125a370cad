/*
 * Checks that flattening moves annotations into the page's content without changing how the page
 * looks, and that CreateForm turns a page with its annotations into one form. Pages are made by
 * DrawnPage from PDF text and compared as pixels, operators or written objects. The annotations go
 * off the page even where there is nothing to draw, but a failure must leave both the content and
 * the list as they were.
 */
#include "PDF/Annots/Flatten.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "Common/Exception.h"
#include "PDF/Annots/Operators.h"
#include "PDF/Content/Build/ElementBuilder.h"
#include "PDF/Render/DrawnPage.h"
#include "SDF/WriteText.h"

namespace flx::PDF::Annots {
namespace {

using testing::HasSubstr;

bool Any(const Annot&) { return true; }

// Has no /AP unless the entries bring one, so its black square depends on an appearance made for
// it.
std::string MakeSquare(const std::string& entries) {
  return "<< /Subtype /Square /Rect [10 10 30 30] /IC [0 0 0] " + entries + " >>";
}

TEST(Flatten, KeepsTheOrderAndThePlacesOnAnyPage) {
  for (const int rotation : {0, 90, 180, 270}) {
    const auto get_diagonal = [&](bool flattens) {
      // The content ends scaled by 9 and with an open q, neither of which may reach the flattened
      // annotations. The crop box is 32 by 32, so the diagonal has 32 pixels. The null counts as
      // an annotation before and has to go too.
      DrawnPage page("9 0 0 9 0 0 cm q", "",
                     "/Annots [5 0 R null 6 0 R] /CropBox [4 2 36 34] /Rotate " + std::to_string(rotation));
      page.Add(5, MakeSquare("")).Add(6, "<< /Subtype /Stamp /Rect [14 5 24 35] /AP << /N 7 0 R >> >>");
      // The matrix turns the box of 100 by 50 into one 50 wide and 100 high. To fill the rectangle
      // of 10 by 30 it is scaled by 10 / 50 = 0.2 and 30 / 100 = 0.3, and red covers the lower
      // half, over part of the square.
      page.AddStream(7, "/BBox [0 0 100 50] /Matrix [0 1 -1 0 0 0]", "1 0 0 rg 0 0 50 50 re f");
      if (flattens) FlattenAnnotations(page.GetPage(), Any);
      EXPECT_EQ(page.GetPage().GetNumAnnots(), flattens ? 0 : 3);
      std::vector<RGB> pixels;
      for (int i = 0; i < 32; ++i) pixels.push_back(page.At(i, i));
      return pixels;
    };
    // Makes sure the diagonal crosses page, square and stamp, as otherwise equal pixels would
    // prove little.
    EXPECT_THAT(get_diagonal(false), testing::IsSupersetOf({white, black, red}));
    EXPECT_EQ(get_diagonal(true), get_diagonal(false)) << rotation;
  }
}

TEST(Flatten, DropsWhatIsNeverShown) {
  // Flags 2 and 32 hide an annotation, but 36 = 32 + 4 also has the print flag and is drawn.
  // Appearances with an empty or missing /BBox draw nothing. The line and the highlight are drawn
  // although their rectangles are empty or far off, as their own points count.
  const std::pair<std::string, bool> cases[] = {
      {MakeSquare("/F 2"), false},
      {MakeSquare("/F 32"), false},
      {MakeSquare("/F 36"), true},
      {MakeSquare("/AP << /N << /Off /Off >> >>"), true},
      {MakeSquare("/AP << /N 6 0 R >>"), false},
      {MakeSquare("/AP << /N 7 0 R >>"), false},
      {"<< /Subtype /Popup /Rect [0 0 9 9] >>", false},
      {"<< /Subtype /Stamp >>", false},
      {"<< /Subtype /Line /C [0] /Rect [0 0 0 0] /L [0 5 9 5] >>", true},
      {"<< /Subtype /Highlight /C [0] /Rect [400 400 500 420] /QuadPoints [0 9 9 9 0 0 9 0] >>", true},
      {"<< /Rect [0 0 9 9] >>", false},
  };
  for (const auto& [entries, is_drawn] : cases) {
    DrawnPage page("", "", "/Annots [5 0 R]");
    page.Add(5, entries).AddStream(6, "/BBox [0 0 0 9]", "0 0 9 9 re f").AddStream(7, "", "0 0 9 9 re f");
    Annot(page.GetPage().GetAnnot(0)).Flatten(page.GetPage());
    EXPECT_EQ(page.GetPage().GetNumAnnots(), 0) << entries;
    EXPECT_EQ(page.GetInk() > 0, is_drawn) << entries;
  }
}

TEST(Flatten, KeepsALayer) {
  DrawnPage page("", "", "/Annots [5 0 R]", "/OCProperties << /OCGs [6 0 R] /D << /OFF [6 0 R] >> >>");
  page.Add(5, MakeSquare("/OC 6 0 R")).Add(6, "<< /Type /OCG /Name (a) >>");
  FlattenAnnotations(page.GetPage(), Any);
  const SDF::Obj* const contents = page.GetPage().GetContents();
  // The layer is off, yet the drawing is kept and marked with it, so that it shows when the layer
  // is turned on.
  EXPECT_THAT(GetOperators(contents->GetAt(contents->Size() - 1)), HasSubstr("/OC /Pr0 BDC q /Fm1 Do Q EMC"));
  EXPECT_THAT(SDF::WriteText(*page.GetPage().GetResourceDict()), HasSubstr("/Pr0 6 0 R"));
}

TEST(Flatten, TakesOnlyTheChosenAnnotations) {
  DrawnPage drawn("", "", "/Annots [" + MakeSquare("") + " 5 0 R 6 0 R]");
  drawn.Add(5, MakeSquare("/Contents (stays)")).Add(6, MakeSquare("")).Add(7, MakeSquare(""));
  const Page page = drawn.GetPage();
  // Object 7 isn't in the page's list, so this must change nothing.
  Annot(drawn.GetDoc().GetSDFDoc().GetObj(7)).Flatten(page);
  EXPECT_FALSE(drawn.GetDoc().GetSDFDoc().IsModified());
  Annot direct(page.GetAnnot(0));
  direct.Flatten(page);
  // Once the direct annotation is off the page, its handle can't be used again.
  EXPECT_THROW(direct.Flatten(page), Common::Exception);
  FlattenAnnotations(page, [](const Annot& annot) { return annot.GetContents().IsEmpty(); });
  EXPECT_EQ(SDF::WriteText(*page.GetSDFObj()->FindObj("Annots")), "[5 0 R]");
}

TEST(Flatten, LeavesThePageWhenAnAnnotationCannotBeDrawn) {
  // The first annotation is good, the second has a number as its subtype. Neither may be taken
  // off, and the content must stay a single stream.
  DrawnPage page("", "", "/Annots [5 0 R << /Subtype 5 /Rect [0 0 9 9] >>]");
  page.Add(5, MakeSquare(""));
  EXPECT_THROW(FlattenAnnotations(page.GetPage(), Any), Common::Exception);
  EXPECT_EQ(page.GetPage().GetNumAnnots(), 2);
  EXPECT_TRUE(page.GetPage().GetContents()->IsStream());
}

TEST(PageForm, ShowsThePageUprightWithItsAnnotations) {
  // The open q has to be closed before the annotation is drawn, hence Q Q: one for the page, one
  // for the form's own q. The hidden square and the null add nothing.
  DrawnPage drawn("q 2 0 0 2 0 0 cm % comment", "/XObject 7 0 R",
                  "/Rotate 90 /Annots [" + MakeSquare("/F 2") + " null 5 0 R]");
  drawn.Add(5, "<< /Rect [100 100 200 150] /AP << /N 6 0 R >> >>").AddStream(6, "/BBox [0 0 50 25]", "");
  drawn.Add(7, "<< /Fm0 4 0 R >>");
  const SDF::Obj* const form = ElementBuilder().CreateForm(drawn.GetPage())->GetXObject();
  EXPECT_EQ(
      GetOperators(form),
      "q 0 G 0 g 1 w 1 i 0 j 0 J 10 M [] 0 d q 2 0 0 2 0 0 cm % comment Q Q q 2 0 0 2 100 100 cm /Fm1 Do Q");
  // Turns the page by 90 degrees and moves it up by its width of 40, back above the origin.
  EXPECT_EQ(SDF::WriteText(*form->FindObj("Matrix")), "[0 -1 1 0 0 40]");
  EXPECT_EQ(SDF::WriteText(*form->FindObj("Resources")), "<</XObject<</Fm0 4 0 R/Fm1 6 0 R>>>>");
  // The page's own /XObject dictionary must not gain /Fm1, so the form needs a copy of it.
  EXPECT_EQ(drawn.GetDoc().GetSDFDoc().GetObj(7)->Size(), 1);
  EXPECT_THROW(ElementBuilder().CreateForm(Page()), Common::Exception);
}

}  // namespace
}  // namespace flx::PDF::Annots
