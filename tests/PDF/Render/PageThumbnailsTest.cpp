/*
 * Makes thumbnails for small documents and reads them back from the page object. Generate runs
 * over the document and then wraps what is under the page's Thumb entry, so the tests check what
 * was really stored: its size, its pixels, and that a refused size leaves no entry behind.
 */
#include "PDF/Render/PageThumbnails.h"

#include <gtest/gtest.h>

#include "Common/Exception.h"
#include "PDF/Image/Image.h"
#include "PDF/Render/DrawnPage.h"

namespace flx::PDF {
namespace {

Image Generate(DrawnPage& page, std::uint32_t size) {
  IMPL_FLX_PDFDocGenerateThumbnails(page.GetDoc().GetSDFDoc(), size);
  return Image(page.GetPage().GetSDFObj()->FindObj(SDF::e_Thumb));
}

TEST(PageThumbnails, TheLongerSideHasTheSize) {
  const struct {
    const char* entries;
    int width, height;
  } cases[] = {{"/MediaBox [0 0 612 792]", 115, 150},
               {"/MediaBox [0 0 612 792] /Rotate 90", 150, 115},
               {"/MediaBox [0 0 612 792] /CropBox [9 9 99 99]", 150, 150}};
  for (const auto& [entries, width, height] : cases) {
    DrawnPage page("", "", entries);
    // This leaves a thumbnail on the page, which the next call must replace. For 612 by 792 that
    // call gets a width of 150 * 612 / 792 = 115.9, cut to 115.
    Generate(page, 20);
    const Image thumbnail = Generate(page, 150);
    EXPECT_EQ(thumbnail.GetImageWidth(), width) << entries;
    EXPECT_EQ(thumbnail.GetImageHeight(), height) << entries;
  }
}

// Few colours, and a width that leaves padding in each row.
TEST(PageThumbnails, LookLikeThePage) {
  DrawnPage page("1 0 0 rg 0 20 20 20 re f 0 0 1 rg 20 0 20 20 re f");
  SDF::Obj* const thumbnail = Generate(page, 42).GetSDFObj();

  DrawnPage shown("40 0 0 40 0 0 cm /T Do", "/XObject << >>");
  shown.GetPage()
      .GetSDFObj()
      ->FindObj(SDF::e_Resources)
      ->FindObj(SDF::e_XObject)
      ->Put(SDF::Name("T"), shown.GetDoc().GetSDFDoc().ImportObj(thumbnail, true));
  // Red belongs at the upper left and blue at the lower right, so an image stored upside down
  // would show red at (5, 5).
  EXPECT_EQ(shown.At(5, 35), red);
  EXPECT_EQ(shown.At(35, 5), blue);
  EXPECT_EQ(shown.At(5, 5), white);
}

TEST(PageThumbnails, RefuseASizeOfNothing) {
  DrawnPage page("");
  EXPECT_THROW(Generate(page, 0), Common::Exception);
  EXPECT_FALSE(page.GetPage().GetSDFObj()->FindObj(SDF::e_Thumb));
}

}  // namespace
}  // namespace flx::PDF
