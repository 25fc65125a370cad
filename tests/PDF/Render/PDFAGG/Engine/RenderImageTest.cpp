/*
 * Draws small images on a page of 40 by 40 pixels and compares single pixels, the total ink or the
 * reported errors. ImagePage puts the image under test into object 5 and adds the masks and
 * graphics states that a case can refer to. The page is drawn when a pixel, the ink or the errors
 * are first asked for, so objects and options have to be set before. The last tests feed images
 * that are cut short, contradictory or enormous, and expect the rest of the page, or a single
 * error, to come through.
 */
#include <gmock/gmock.h>

#include "Filters/FilterReader.h"
#include "Filters/IO/ExtBufInputFilter.h"
#include "Filters/IO/MemoryFilter.h"
#include "Filters/Raster/JPEGCompress.h"
#include "Filters/Raster/JPXEncode.h"
#include "PDF/Render/DrawnPage.h"

namespace flx::PDF {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

// Red and black at half opacity over the white page.
constexpr RGB s_pink = {255, 127, 127}, s_half_black = {127, 127, 127};
// An image fills the unit square, so this matrix stretches it over the whole page.
const std::string s_whole_page = "40 0 0 40 0 0 cm /I Do";
const std::string s_rgb = "/ColorSpace /DeviceRGB /BitsPerComponent 8 ";
const std::string s_gray = "/ColorSpace /DeviceGray /BitsPerComponent 8 ";
const std::string s_hex = "/Filter /ASCIIHexDecode ";

std::string Size(std::int64_t width, std::int64_t height) {
  return "/Subtype /Image /Width " + std::to_string(width) + " /Height " + std::to_string(height) + " ";
}

// The image is /I. Object 6 is a soft mask, half and fully opaque, 7 a stencil with the bits 0 and 1.
struct ImagePage : DrawnPage {
  ImagePage(const std::string& content, const std::string& entries, const std::string& data)
      : DrawnPage(content,
                  "/XObject << /I 5 0 R >> /ExtGState << /Half << /ca 0.5 >> /Masked << /SMask "
                  "<< /S /Luminosity /G 9 0 R >> >> >>") {
    AddStream(5, entries, data);
    AddStream(6, Size(2, 1) + s_gray + s_hex, "80 FF");
    AddStream(7, Size(2, 1) + "/ImageMask true", "\x40");
    // The matte says that the colors were already blended with black, so they have to be divided
    // by the opacity before painting.
    AddStream(8, Size(2, 1) + s_gray + s_hex + "/Matte [0 0 0]", "80 FF");
    // Its gray of 0.5 makes the graphics state /Masked let half of everything through.
    AddStream(9, "/Subtype /Form /BBox [0 0 40 40] /Group << /S /Transparency >>", "0.5 g 0 0 40 40 re f");
  }
};

TEST(RenderImage, PlacesTheCorners) {
  // The samples are red and green above blue and black. The pixels looked at lie 3 off the middle
  // of the page, one in each of three quarters, so they tell which corner went where. The matrix
  // with four times 40 is flat and paints nothing, and the one moved by 50 lies beside the page.
  const struct {
    const char* matrix;
    RGB top_left, top_right, bottom_left;
  } cases[] = {
      {"40 0 0 40 0 0", red, green, blue},      {"-40 0 0 40 40 0", green, red, black},
      {"40 0 0 -40 0 40", blue, black, red},    {"0.000001 40 -40 0 40 0", green, black, red},
      {"40 2 -2 40 1 -1", red, green, blue},    {"40 0 0 40 50 0", white, white, white},
      {"40 40 40 40 0 0", white, white, white},
  };
  for (const auto& c : cases) {
    ImagePage page(c.matrix + std::string(" cm /I Do"), Size(2, 2) + s_rgb + s_hex,
                   "FF0000 00FF00 0000FF 000000");
    EXPECT_THAT(std::vector({page.At(17, 23), page.At(23, 23), page.At(17, 17)}),
                ElementsAre(c.top_left, c.top_right, c.bottom_left))
        << c.matrix;
    EXPECT_THAT(page.GetErrors(), IsEmpty());
  }
}

TEST(RenderImage, ARepeatedImageFollowsTheDefaultColorSpaceOfEachForm) {
  const auto draw = [](std::string_view content) {
    DrawnPage page(content, "/XObject << /A 6 0 R /B 7 0 R >>");
    page.AddStream(
        5,
        "/Subtype /Image /Width 1 /Height 1 /BitsPerComponent 8 /ColorSpace [/Indexed /DeviceRGB 0 <804020>]",
        "a");
    // Both forms draw the same image object, but /A reads RGB with a gamma of 1 and /B with 3.
    for (const int form : {6, 7}) {
      page.AddStream(form,
                     std::string("/Subtype /Form /BBox [0 0 40 40] /Resources << /XObject << /I 5 0 R >> "
                                 "/ColorSpace << /DefaultRGB [/CalRGB << /WhitePoint [.95 1 1.09] /Matrix "
                                 "[.41 .21 .02 .36 .72 .12 .18 .07 .95] /Gamma [") +
                         (form == 6 ? "1 1 1" : "3 3 3") + "] >>] >> >>",
                     "40 0 0 40 0 0 cm /I Do");
    }
    return page.At(20, 20);
  };
  // Without this difference the next check would prove nothing.
  EXPECT_NE(draw("/A Do"), draw("/B Do"));
  // The last draw hides the others, so a color kept from /A would show here.
  EXPECT_EQ(draw("/A Do /A Do /B Do"), draw("/B Do"));
}

TEST(RenderImage, ConvertsAndMasksSamples) {
  const std::string palette = "/ColorSpace [/Indexed /DeviceRGB 1 <FF0000 0000FF>] ";
  // The sample 80 is 128 of 255, and Decode [1 0] turns it into 127. A Decode array that is too
  // short is ignored. The data 40 starts with the bits 0 and 1, which as 1-bit indices pick the
  // first and the second color. In a stencil the bit 0 paints, unless Decode turns this round. An
  // image's own soft mask takes the place of the one in the graphics state, so /Masked leaves the
  // fully opaque blue alone.
  const struct {
    const char* state;
    std::string entries, data;
    RGB left, right;
  } cases[] = {
      {"", s_gray + "/Decode [1 0]", "80 FF", s_half_black, black},
      {"", s_gray + "/Decode [1]", "80 FF", s_half_black, white},
      {"", "/ColorSpace /DeviceGray /BitsPerComponent 16", "0000 7F00", black, s_half_black},
      {"", "/ColorSpace [/Indexed /DeviceGray 1 <7F00>] /BitsPerComponent 1", "40", s_half_black, black},
      {"", palette + "/BitsPerComponent 1", "40", red, blue},
      {"", palette + "/BitsPerComponent 1 /Mask [0 0]", "40", white, blue},
      {"", palette + "/BitsPerComponent 4", "10", blue, red},
      {"",
       "/ColorSpace [/Separation /None /DeviceGray <</FunctionType 2 /Domain [0 1] /N 1>>] /BitsPerComponent "
       "8",
       "00 00", white, white},
      {"/Half gs", s_rgb, "FF0000 000000", s_pink, s_half_black},
      {"", s_rgb + "/Mask [200 255 0 0 0 0]", "FF0000 0000FF", white, blue},
      {"", s_rgb + "/Mask /None /SMask /None", "FF0000 0000FF", red, blue},
      {"", s_rgb + "/Mask 7 0 R", "FF0000 0000FF", red, white},
      {"", s_rgb + "/SMask 6 0 R", "FF0000 0000FF", s_pink, blue},
      {"/Masked gs", s_rgb + "/SMask 6 0 R", "FF0000 0000FF", s_pink, blue},
      {"", s_rgb + "/SMask 8 0 R", "800000 0000FF", s_pink, blue},
      {"1 0 0 rg", "/ImageMask true", "40", red, white},
      {"1 0 0 rg /Half gs", "/ImageMask true /Decode [1 0]", "40", white, s_pink},
      {"/Masked gs", "/ImageMask true", "40", s_half_black, white},
  };
  for (const auto& c : cases) {
    // The last two of three draws come from the job's store.
    for (const char* const before : {"", "q 3 0 0 3 0 0 cm /I Do /I Do Q "}) {
      // The earlier draws cover only 3 by 3 pixels in the corner, far from the two pixels
      // compared. These lie on either side of the border between the samples.
      ImagePage page(before + (c.state + (" " + s_whole_page)), Size(2, 1) + s_hex + c.entries, c.data);
      EXPECT_THAT(std::vector({page.At(19, 20), page.At(20, 20)}), ElementsAre(c.left, c.right)) << c.entries;
      EXPECT_THAT(page.GetErrors(), IsEmpty()) << c.entries;
    }
  }
}

TEST(RenderImage, KeepsSpotColorsWhileOverprintIsSimulated) {
  // The sample 00 is hidden by the color key. The tint function would turn 80 into a dark red of
  // 128 0 0, but pink is expected, which is the red of the full tint laid on white at half
  // strength.
  ImagePage page(s_whole_page,
                 Size(2, 1) + s_hex +
                     "/BitsPerComponent 8 /Mask [0 0] /ColorSpace [/Separation /Red /DeviceRGB "
                     "<</FunctionType 2 /Domain [0 1] /N 1 /C0 [0 0 0] /C1 [1 0 0]>>]",
                 "00 80");
  page.draw.GetRasterizer().SetOverprint(RasterizerBase::e_op_on);
  EXPECT_EQ(page.At(19, 20), white);
  EXPECT_EQ(page.At(20, 20), s_pink);
}

TEST(RenderImage, InterpolatesOnlyOnRequest) {
  for (const bool smoothing : {true, false}) {
    ImagePage page(s_whole_page, Size(2, 1) + s_gray + s_hex + "/Interpolate true", "00 FF");
    page.draw.GetRasterizer().SetImageSmoothing(smoothing);
    EXPECT_EQ(page.At(9, 0), black);
    // The samples are 20 pixels wide with centers at 10 and 30. The middle of pixel 15 lies 5.5
    // past the first center, and 5.5 / 20 of 255 is 70. Pixel 9 comes before that center and stays
    // black either way.
    EXPECT_EQ(page.At(15, 0), (smoothing ? RGB{70, 70, 70} : black));
  }
}

TEST(RenderImage, KeepsTheInkOfThinLines) {
  // One row in ten is black, so a tenth of the image's area must arrive as ink, though a line is
  // at most a tenth of a pixel thick in most cases. The area follows from the matrix, as in 20 *
  // 20 + 15 * 15 = 625 for the turned one.
  const struct {
    int width, height;
    const char* matrix;
    double area;
  } cases[] = {{48, 400, "40 0 0 40 0 0", 1600},
               {400, 400, "40 0 0 40 0 0", 1600},
               {20, 4000, "0 40 40 0 0 0", 1600},
               {20, 400, "20 15 -15 20 16 2", 625}};
  for (const auto& c : cases) {
    std::string samples;
    for (int y = 0; y < c.height; ++y) samples.append(c.width, y % 10 == 3 ? '\0' : '\xFF');
    ImagePage page(c.matrix + std::string(" cm /I Do"), Size(c.width, c.height) + s_gray, samples);
    EXPECT_NEAR(page.GetInk() / c.area, 0.1, 0.01) << c.width << " by " << c.height;
  }
}

TEST(RenderImage, SnapsTheWholeImageToPixels) {
  // The bits are 0 in two columns at each end, so 4 of 16 columns are painted. On 5 by 10 pixels
  // that is an ink of 12.5.
  ImagePage page("5.2 0 0 10 10.4 10 cm /I Do", Size(16, 1) + "/ImageMask true", "\x3F\xFC");
  EXPECT_NEAR(page.GetInk(), 12.5, 3);
  // The stencil is symmetrical, so its first and last marked pixels must be equally dark. The
  // loops stop only at ink, which row 15 therefore needs.
  int first = 0, last = 39;
  while (page.At(first, 15) == white) ++first;
  while (page.At(last, 15) == white) --last;
  EXPECT_EQ(page.At(first, 15), page.At(last, 15));

  ImagePage rule("20 0 0 0.1 10 10.2 cm /I Do", Size(1, 1) + "/ImageMask true", "\x7F");
  // The rule is 20 long and 0.1 high, an area of 2, yet it must not come out fainter than that.
  EXPECT_GE(rule.GetInk(), 2);
}

TEST(RenderImage, ObeysTheEngineOptions) {
  // One option turns the red image black, the next two leave it out at these values, and the
  // number of threads must not change the picture.
  const struct {
    const char* option;
    int value;
    RGB color;
  } cases[] = {
      {"black images", 1, black}, {"legacy", 1, white}, {"parallel render", 0, white}, {"threads", 4, red}};
  for (const auto& c : cases) {
    ImagePage page(s_whole_page, Size(1, 1) + s_rgb + s_hex, "FF0000");
    // This works because the page is not drawn before the first call of At.
    page.draw.GetRasterizer().SetEngineOption(c.option, c.value);
    EXPECT_EQ(page.At(5, 5), c.color) << c.option;
  }
}

TEST(RenderImage, DecodesPhotosReducedAndTrustsTheirOwnLayout) {
  // Red above blue; with an opacity, half transparent.
  const auto encode = [](bool is_jpeg, int components) {
    std::vector<std::uint8_t> pixels;
    for (int i = 0; i < 333 * 320; ++i) {
      // The first component is 255 in the upper 160 rows and the third below them. With one
      // component only the first is used, which gives white above black.
      const std::uint8_t top = i < 333 * 160 ? 255 : 0,
                         pixel[] = {top, 0, static_cast<std::uint8_t>(~top), 128};
      pixels.insert(pixels.end(), pixel, pixel + components);
    }
    Filters::ExtBufInputFilter input(pixels);
    Filters::FilterReader reader(input);
    std::unique_ptr<Filters::Filter> file = std::make_unique<Filters::MemoryFilter>(0, false);
    if (is_jpeg) {
      // Here the height comes before the width, while the other encoder takes the width first.
      Filters::JPEG::JPEGCompress(*file, reader, 320, 333, 333 * components, components == 3, 100);
    } else {
      Filters::JPX::JPXCompress(file, reader, 333, 320, 333 * components, components - 1, 0, components);
    }
    // The cast needs the file to be a MemoryFilter still, although the second encoder was handed
    // the owning pointer itself.
    const auto data = static_cast<Filters::MemoryFilter&>(*file).GetData();
    return std::string(data.begin(), data.end());
  };
  // All entries claim RGB, and the second also 100 by 100 pixels, though its data is gray and 333
  // by 320. The layout inside the data has to win.
  const struct {
    std::string entries, data;
    RGB top, bottom;
  } cases[] = {
      {Size(333, 320) + "/Filter /DCTDecode", encode(true, 3), red, blue},
      {Size(100, 100) + "/Filter /DCTDecode", encode(true, 1), white, black},
      {Size(333, 320) + "/Filter /JPXDecode", encode(false, 3), red, blue},
      {Size(333, 320) + "/Filter /JPXDecode /SMaskInData 1", encode(false, 4), {128, 0, 0}, {0, 0, 128}},
  };
  for (const auto& c : cases) {
    // The page is black beneath the image, so half transparent red gives 128 0 0 and not pink.
    ImagePage page("0 0 40 40 re f " + s_whole_page, c.entries + s_rgb, c.data);
    EXPECT_THAT(std::vector({page.At(39, 30), page.At(0, 9)}), ElementsAre(c.top, c.bottom)) << c.entries;
  }
}

TEST(RenderImageHostile, PaintsOnlyTheRowsThatArrive) {
  ImagePage page("q " + s_whole_page + " /I Do /I Do Q", Size(1, 4) + s_rgb + s_hex, "FF0000 00");
  // The data holds one whole row and the first byte of the second. The two missing bytes count as
  // 255, which makes 0 255 255, and the third row stays unpainted. Two more draws of the same
  // image must not change this.
  EXPECT_THAT(std::vector({page.At(5, 35), page.At(5, 25), page.At(5, 19)}),
              ElementsAre(red, RGB{0, 255, 255}, white));
}

TEST(RenderImageHostile, CostsOnlyItself) {
  // Sizes, color entries or matrices go to extremes, with only ten bytes of data behind them.
  // Where the error is null the errors are not checked; otherwise there must be exactly one that
  // contains the text.
  const struct {
    std::string matrix, entries;
    const char* error;
  } cases[] = {
      {"40 0 0 40 0 0", Size(0, 5) + s_gray, nullptr},
      {"40 0 0 40 0 0", Size(1, 2147483647) + s_gray, nullptr},
      {"40 0 0 40 0 0", Size(2147483647, 2147483647) + s_rgb, "Bad Allocation"},
      {"40 0 0 40 0 0", Size(2, 2) + "/BitsPerComponent 8", "Bad cs"},
      {"40 0 0 40 0 0", Size(2, 2) + "/ColorSpace /DeviceGray /BitsPerComponent 3", "Disallowed bit depth"},
      {"40 0 0 40 0 0", Size(2, 2) + s_gray + "/Filter /DCTDecode", "JPEG"},
      {"40 0 0 40 0 0", Size(2, 2) + s_gray + "/SMask 9 0 R", ""},
      {"900000000000000000 1 -900000000000000000 900000000000000000 -9000000000 -9000000000000",
       Size(300, 300) + s_gray, nullptr},
      {"0.0000001 40 0.001 0.0000001 9 0", Size(50000, 300) + s_gray, nullptr},
      {"90000000 1 1 0.001 -45000000 20", Size(3, 2000000000) + s_gray, nullptr},
  };
  for (const auto& c : cases) {
    ImagePage page("q " + c.matrix + " cm /I Do Q 1 0 0 rg 0 0 9 9 re f", c.entries, "0123456789");
    // The red square is drawn after the image, so it shows that the page went on.
    EXPECT_EQ(page.At(5, 5), red) << c.entries;
    if (c.error) {
      EXPECT_THAT(page.GetErrors(), ElementsAre(HasSubstr(c.error))) << c.entries;
    }
  }
}

TEST(RenderImageHostile, OnesOfCountlessWhitePixelsEnd) {
  const std::string fax = "/DecodeParms << /K -1 /Columns 30000 >> /Filter /CCITTFaxDecode ";
  ImagePage page(s_whole_page + " /I Do",
                 Size(30000, 30000) + fax + "/ColorSpace /DeviceGray /BitsPerComponent 1",
                 std::string(30000 / 8, '\xFF'));
  // The image is drawn twice, but the error may come only once.
  EXPECT_THAT(page.GetErrors(), ElementsAre(HasSubstr("takes too long")));
}

}  // namespace
}  // namespace flx::PDF
