/*
 * Paints page backdrops and inverted quads into small pictures and compares them with strings, one
 * letter per pixel and a space between rows. Each table row is a case of its own and starts with a
 * fresh picture, whose untouched pixels read as '#'.
 */
#include "PDF/View/Drawing/CanvasPainter.h"

#include "PDF/View/ShownDoc.h"

namespace flx::PDF {
namespace {

// A character for each pixel, by its green.
std::string Describe(const Picture& picture) {
  const std::map<int, char> letters = {{0, '#'}, {70, 's'}, {190, '.'}, {255, 'p'}, {204, 'd'}, {253, 'l'}};
  std::string text;
  for (int y = 0; y < picture.height; ++y) {
    // A green that isn't in the table makes at() throw, so an unexpected colour fails the test.
    for (int x = 0; x < picture.width; ++x) text += letters.at(picture.At(x, y).green);
    text += y + 1 < picture.height ? " " : "";
  }
  return text;
}

TEST(CanvasPainter, PaintsBackdrops) {
  // In "framed" the paper is the two pixels pp, with a frame one pixel wide around it and a shadow
  // to the right and below. With strips, only the left column and the bottom row are painted. In
  // the last case the squares change after two columns and one row, not at the picture's corner,
  // because the area starts at 5, 6.
  const struct {
    const char* name;
    IntBox area, paper;
    CanvasStyle style;
    std::optional<EdgeStrips> strips;
    const char* expected;
  } cases[] = {
      {"framed", {0, 0, 7, 6}, {2, 2, 4, 3}, {}, {}, "....... .####s. .#pp#s. .####s. .sssss. ......."},
      {"without a frame", {0, 0, 4, 3}, {0, 1, 3, 2}, {.has_frames = false}, {}, ".... ppp. ...."},
      {"far larger than the canvas", {0, 0, 2, 2}, {-9999999, -9999999, 9999999, 9999999}, {}, {}, "pp pp"},
      {"in strips", {0, 0, 3, 3}, {0, 0, 3, 3}, {}, EdgeStrips{.left = 1, .bottom = 1}, "p## p## ppp"},
      {"squares stay with the canvas", {5, 6, 9, 8}, {0, 0, 4, 2}, {.is_transparent = true}, {}, "ddll lldd"},
  };
  for (const auto& c : cases) {
    Picture picture(c.area.Width(), c.area.Height());
    RenderJob job({}, c.area, c.style);
    job.pages = {{1, {}, c.paper}};
    job.target = picture.GetSurface();
    job.strips = c.strips;
    PaintPageBackdrops(job);
    EXPECT_EQ(Describe(picture), c.expected) << c.name;
  }
}

TEST(CanvasPainter, InvertsWhatQuadsTouch) {
  // From 0.9 to 2.1 the first quad touches columns 0, 1 and 2. In the overlap, column 1 of the
  // upper row is inverted twice and is '#' again.
  const struct {
    const char* name;
    std::vector<QuadPoint> quads;
    IntBox clip;
    const char* expected;
  } cases[] = {
      {"a little is enough", {ToQuad({0.9, 0, 2.1, 1})}, {0, 0, 4, 2}, "ppp# ####"},
      {"an overlap cancels out", {ToQuad({0, 0, 2, 1}), ToQuad({1, 0, 3, 2})}, {0, 0, 4, 2}, "p#p# #pp#"},
      {"clipped", {ToQuad({-1e30, -1e30, 1e30, 1e30})}, {1, 1, 3, 2}, "#### #pp#"},
  };
  for (const auto& c : cases) {
    Picture picture(4, 2);
    InvertQuads(picture.GetSurface(), {&c.clip, 1}, c.quads, {});
    EXPECT_EQ(Describe(picture), c.expected) << c.name;
    EXPECT_EQ(picture.pixels[3], 0) << c.name;
  }
}

}  // namespace
}  // namespace flx::PDF
