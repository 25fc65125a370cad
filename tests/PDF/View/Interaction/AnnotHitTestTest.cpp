/*
 * Checks which annotation of a page lies under a point. Hit builds a document of one page from the
 * text of an Annots array, runs HitTestAnnots and turns the result into an index, so the cases are
 * plain tables of points and indices. The last test goes through a view, where points and
 * tolerance are in pixels.
 */
#include "PDF/View/Interaction/AnnotHitTest.h"

#include <gtest/gtest.h>

#include "PDF/Content/PagesDoc.h"
#include "PDF/View/ShownDoc.h"
#include "SDF/Obj.h"

namespace flx::PDF {
namespace {

// The index of the entry that is hit, or -1.
int Hit(const std::string& annots, const HitProbe& probe) {
  const PDFDoc doc = PagesDoc().AddPage("", "/Annots " + annots).Open();
  const Page page = doc.GetPage(1);
  const SDF::Obj* const hit = HitTestAnnots(page, probe);
  if (!hit) return -1;
  // The search compares addresses, so it ends only because a hit is an entry of this very array.
  int index = 0;
  while (page.GetSDFObj()->FindObj("Annots")->GetAt(index) != hit) ++index;
  return index;
}

// The text must begin with the name of the subtype, and more entries may follow it.
std::string MakeAnnot(const std::string& entries) {
  return "<< /Subtype " + entries + " /Rect [0 0 100 60] >>";
}

TEST(AnnotHitTest, HitsWhatEachTypeDraws) {
  // The tolerance is 3, and strokes are 2 wide.
  const struct {
    // Half the stroke and the tolerance add up to 4, so a line at y = 30 is hit at 33.9 and missed
    // at 34. The border of a square lies inside its rectangle: it covers 0 to 2 and is hit up to
    // just below 5. An unfilled polygon is hit at 50, 30 on its closing edge, which a polyline
    // doesn't have.
    const char* entries;
    std::vector<Common::Point> hits, misses;
  } cases[] = {
      {"/Line /L [10 30 90 30]", {{50, 30}, {50, 33.9}, {93, 30}}, {{50, 34}, {94.5, 30}}},
      {"/Line /L [50 30 50 30]", {{52, 32}}, {{53, 33}}},
      {"/Square", {{1, 30}, {4.9, 30}, {50, 62.9}}, {{50, 30}, {5, 30}, {50, 63}}},
      {"/Square /IC [1]", {{50, 30}}, {{104, 30}}},
      {"/Circle", {{0, 30}, {4.9, 30}, {50, 56}, {90, 48}}, {{50, 30}, {5.1, 30}, {1, 1}}},
      {"/Circle /IC [1 0 0]", {{50, 30}}, {{1, 1}}},
      {"/Polygon /Vertices [0 0 100 0 100 60]", {{50, 1}, {50, 30}}, {{80, 20}, {20, 50}}},
      {"/Polygon /Vertices [0 0 100 0 100 60] /IC [0]", {{80, 20}}, {{20, 50}}},
      {"/PolyLine /Vertices [0 0 100 0 100 60] /IC [0]", {{50, 1}, {99, 30}}, {{50, 30}, {80, 20}}},
      {"/Ink /InkList [[10 10 40 10] [5 5] [60 50 90 50 90 20]]", {{20, 12}, {91, 30}}, {{50, 30}, {5, 5}}},
      {"/Highlight /QuadPoints [0 60 99 60 0 50 99 50 0 20 40 20 0 10 40 10]",
       {{50, 55}, {20, 15}, {42, 22}},
       {{20, 22}, {70, 15}}},
      {"/Underline /QuadPoints [0 10 40 10 40 20 0 20]", {{20, 15}}, {{70, 15}}},
      {"/Squiggly /QuadPoints [0 10 40 10 40 20 0 20]", {{20, 15}}, {{70, 15}}},
      {"/StrikeOut /QuadPoints [0 10 40 10 40 20 0 20]", {{20, 15}}, {{70, 15}}},
      {"/Link", {{50, 30}, {103, 30}}, {{104, 30}}},
      {"/Widget", {{50, 30}}, {}},
      {"/Popup", {}, {{50, 30}}},
      {"/Stamp /F 2", {}, {{50, 30}}},
      // Without a shape, the rectangle counts.
      {"/Line", {{50, 30}}, {{104, 30}}},
      {"/Polygon /Vertices []", {{50, 30}}, {}},
      {"/PolyLine /Vertices [0 0 (x) 1]", {{50, 30}}, {}},
      {"/Ink /InkList [[5 5] 7]", {{50, 30}}, {}},
      {"/Highlight /QuadPoints []", {{50, 30}}, {}},
  };
  for (const auto& c : cases) {
    const std::string annots = "[" + MakeAnnot(c.entries + std::string(" /BS << /W 2 >>")) + "]";
    for (const auto [x, y] : c.hits)
      EXPECT_EQ(Hit(annots, {{x, y}, 3}), 0) << c.entries << ' ' << x << ',' << y;
    for (const auto [x, y] : c.misses)
      EXPECT_EQ(Hit(annots, {{x, y}, 3}), -1) << c.entries << ' ' << x << ',' << y;
  }
}

TEST(AnnotHitTest, PrefersTheTopmostAndThenTheNearest) {
  const std::string filled = MakeAnnot("/Square /IC [0]");
  const std::string low = MakeAnnot("/Line /L [0 28 100 28]"), high = MakeAnnot("/Line /L [0 33 100 33]");
  EXPECT_EQ(Hit("[" + filled + filled + "]", {{50, 30}, 5}), 1);
  // The point is inside the filled square but only near the line, so the square wins although it
  // lies below.
  EXPECT_EQ(Hit("[" + filled + low + "]", {{50, 30}, 5}), 0);
  // Neither line is hit directly. The lower one is 2 away and the upper one 3, so the nearer wins;
  // at equal distance it is the topmost.
  EXPECT_EQ(Hit("[" + low + high + "]", {{50, 30}, 5}), 0);
  EXPECT_EQ(Hit("[" + low + low + "]", {{50, 30}, 5}), 1);
  // The result is as if strokes were at least 6 wide: half of that, 3, reaches both lines, and
  // among direct hits the topmost wins.
  EXPECT_EQ(Hit("[" + low + high + "]", {{50, 30}, 5, 6}), 1);
  // Without a border style the line is 1 wide, so it reaches from 27.5 to 28.5.
  EXPECT_EQ(Hit("[" + low + "]", {{50, 28.5}, 0}), 0);
  EXPECT_EQ(Hit("[" + low + "]", {{50, 29}, 0}), -1);
}

TEST(AnnotHitTestHostile, PassesOverDamagedEntries) {
  EXPECT_EQ(Hit("[" + MakeAnnot("/Text") + " null 7 99 0 R << /Rect [0 0 /A 60] >> << >>]", {{50, 30}, 3}),
            0);
  EXPECT_EQ(Hit("7", {{50, 30}, 3}), -1);
  // The circle has no height, which must not upset the calculation. The point is 1 away and within
  // the tolerance.
  EXPECT_EQ(Hit("[<< /Subtype /Circle /Rect [0 30 100 30] >>]", {{50, 31}, 3}), 0);
}

TEST(AnnotHitTest, TakesPixelsOfTheView) {
  ShownDoc shown(3, [](int) { return "/Rotate 90 /Annots [" + MakeAnnot("/Line /L [0 30 100 30]") + "]"; });
  shown.view.SetZoom(4);
  shown.view.ShowPagePoint(2, 50, 30, true);
  // The line runs down the middle of the view, 4 pixels wide.
  EXPECT_EQ(shown.view.FindAnnotationAt(118, 200, 5, 0), shown.doc.GetPage(2).GetAnnot(0));
  // Half the line's 4 pixels and the tolerance of 5 reach 7 pixels from its middle, which ends
  // between 118 and 120. The 8 in the next call widens that to 4 + 5 = 9.
  EXPECT_EQ(shown.view.FindAnnotationAt(120, 200, 5, 0), nullptr);
  EXPECT_NE(shown.view.FindAnnotationAt(120, 200, 5, 8), nullptr);
  shown.view.CloseDoc();
  EXPECT_EQ(shown.view.FindAnnotationAt(112, 200, 5, 0), nullptr);
}

}  // namespace
}  // namespace flx::PDF
