/*
 * Computes the visible box of one-page documents and compares it with boxes worked out by hand.
 * Clips, hidden layers, invisible text and the crop box of 0 to 100 cut down what counts.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "PDF/Content/PagesDoc.h"

namespace flx::PDF {
namespace {

// An all-zero box means that nothing shows. In the second case the stroke of width 2 at y 30
// reaches up to 31, and its end at x 900 is cut to 100. In the third the fill gives 10 to 15
// inside the clip, and the later one, free of it after Q, widens x to 21.
TEST(VisibleContentBox, HoldsWhatShows) {
  const struct {
    const char* content;
    std::vector<double> box;
  } cases[] = {
      {"0 0 50 50 re n BT /T3 9 Tf 3 Tr (a) Tj", {0, 0, 0, 0}},
      {"10 20 5 5 re f /Missing Do 2 w 30 30 m 900 30 l S", {10, 20, 100, 31}},
      {"q 10 10 5 5 re W n 0 0 90 90 re f Q 12 12 9 1 re f", {10, 10, 21, 15}},
      {"200 200 5 5 re W n 0 0 90 90 re f", {0, 0, 0, 0}},
      {"1 2 3 4 re W n /Sh sh", {1, 2, 4, 6}},
      {"10 0 0 10 5 5 cm /Fm Do 1 1 1 1 re f", {10, 10, 25, 25}},
      {"/OC /Off BDC 0 0 90 90 re f EMC 1 1 1 1 re f", {1, 1, 2, 2}},
      {"BT /T3 10 Tf 7 7 Td (a) Tj ET", {7, 7, 12, 12}},
      {"BT /T3 10 Tf 7 Tr 7 7 Td (a) Tj ET 0 0 90 90 re f", {7, 7, 12, 12}},
  };
  for (const auto& c : cases) {
    const PDFDoc doc =
        PagesDoc()
            .AddPage(c.content,
                     "/CropBox [0 0 100 100] /Resources << /XObject << /Fm 100 0 R >> /Font << /T3 "
                     "102 0 R >> /Properties << /Off 101 0 R >> /Shading << /Sh << >> >> >>")
            .AddForm(100, "/Fm Do q 0.5 0.5 9 9 re W f")
            .Add(101, "<< /Type /OCG /Name (Off) >>")
            .AddType3Font(102, "0 0 0.5 0.5 re f", "/FirstChar 97 /LastChar 97 /Widths [1]")
            .Open("", "/OCProperties << /OCGs [101 0 R] /D << /OFF [101 0 R] >> >>");
    const Rect box = IMPL_FLX_PageGetVisibleContentBox(doc.GetPage(1).GetSDFObj());
    EXPECT_THAT((std::vector{box.x1, box.y1, box.x2, box.y2}),
                testing::Pointwise(testing::DoubleNear(1e-9), c.box))
        << c.content;
  }
}

}  // namespace
}  // namespace flx::PDF
