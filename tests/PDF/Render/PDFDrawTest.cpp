/*
 * Tests drawing whole pages, through PDFDraw to bitmaps and image files and through PDFRasterizer
 * into a buffer of the caller. The pages are tiny documents written in place, and many tests run
 * twice: once with resources that let the page be drawn directly, once with a blend mode that
 * makes it go over a transparent layer first. Both ways have to give the same picture, within
 * rounding where opacity is involved. Cancelling, errors, threads and overprint are tested on the
 * same kind of pages.
 */
#include "PDF/Render/PDFDraw.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <thread>

#include "Common/Exception.h"
#include "Filters/FilterWriter.h"
#include "Filters/IO/MemoryFilter.h"
#include "Image/ImageTools.h"
#include "PDF/PDFDocInfo.h"
#include "PDF/Render/DrawnPage.h"
#include "Platform/Scratch.h"
#include "SDF/Dict.h"

namespace flx::PDF {
namespace {

using Bytes = std::vector<std::uint8_t>;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::ThrowsMessage;

// The entry ca is the opacity of fills; strokes would need CA.
const char* const s_half = "/ExtGState << /Half << /ca 0.5 >> >>";
// Resources that make a page be drawn on transparency first.
const char* const s_half_and_blend = "/ExtGState << /Half << /ca 0.5 >> /Unused << /BM /Multiply >> >>";

// Copies the bytes, so that they outlast the bitmap. With a larger size it takes a whole picture
// whose rows have no padding.
Bytes FirstPixel(const PDFDraw::Bitmap& bitmap, int size) { return {bitmap.pixels, bitmap.pixels + size}; }

TEST(PDFDraw, Sizes) {
  DrawnPage page("", "", "/MediaBox [0 0 612 792] /TrimBox [6 0 106 50]");
  const auto size = [&page](auto set_up) {
    PDFDraw draw;
    set_up(draw);
    const PDFDraw::Bitmap bitmap = draw.GetBitmap(page.GetPage(), PDFDraw::e_rgb);
    return std::vector{bitmap.width, bitmap.height, bitmap.stride};
  };
  // The default is 92 DPI: 612 * 92 / 72 = 782 pixels. Rows are padded to four bytes, so 782 * 3 =
  // 2346 becomes 2348.
  EXPECT_THAT(size([](PDFDraw&) {}), ElementsAre(782, 1012, 2348));
  EXPECT_THAT(size([](PDFDraw& d) { d.SetRotate(Page::e_90); }), ElementsAre(1012, 782, 3036));
  EXPECT_THAT(size([](PDFDraw& d) { d.SetDPI(72), d.SetPageBox(Page::e_trim); }), ElementsAre(100, 50, 300));
  EXPECT_THAT(size([](PDFDraw& d) { d.SetImageSize(100, 100); }), ElementsAre(100, 100, 300));
  // Keeping the proportions fits the page into the square: 100 * 612 / 792 gives a width of 77.
  EXPECT_THAT(size([](PDFDraw& d) { d.SetImageSize(100, 100, true, true); }), ElementsAre(77, 100, 232));
  // The first resolution leaves less than one pixel, the second gives a width of 850000, and the
  // third goes beyond the range of an int.
  for (const double dpi : {0.01, 1e5, 1e12})
    EXPECT_THAT([&] { size([&](PDFDraw& d) { d.SetDPI(dpi); }); },
                ThrowsMessage<Common::Exception>("Bad image dimensions"));
  EXPECT_THAT([&] { size([](PDFDraw& d) { d.SetDPI(0); }); },
              ThrowsMessage<Common::Exception>("DPI must be larger than 0."));
  EXPECT_THAT([] { PDFDraw().GetBitmap(Page()); },
              ThrowsMessage<Common::Exception>("Page was not specified."));
}

TEST(PDFDraw, PixelFormats) {
  // Formats differ in order and meaning: 0.2 is 51 both as green and as cyan, since ink output
  // holds the amount itself. Red as gray is 0.3 * 255 = 76.
  const struct {
    PDFDraw::PixelFormat format;
    const char* paint;
    Bytes pixel;
  } cases[] = {
      {PDFDraw::e_rgba, "1 0.2 0 rg", {255, 51, 0, 255}},
      {PDFDraw::e_bgra, "1 0.2 0 rg", {0, 51, 255, 255}},
      {PDFDraw::e_rgb, "1 0.2 0 rg", {255, 51, 0}},
      {PDFDraw::e_bgr, "1 0.2 0 rg", {0, 51, 255}},
      {PDFDraw::e_gray, "1 0 0 rg", {76}},
      {PDFDraw::e_gray_alpha, "1 0 0 rg", {76, 255}},
      {PDFDraw::e_cmyk, "0.2 0 0 1 k", {51, 0, 0, 255}},
  };
  for (const auto& c : cases) {
    for (const char* resources : {"", s_half_and_blend}) {
      DrawnPage page(std::string(c.paint) + " 0 0 40 40 re f", resources, "/CropBox [0 0 7 3]");
      const PDFDraw::Bitmap bitmap = page.draw.GetBitmap(page.GetPage(), c.format);
      for (int i = 0; i < 21; ++i) {
        // The address goes through the stride, because seven pixels of three bytes make 21 and a
        // row may be padded.
        const std::uint8_t* const pixel = bitmap.pixels + i / 7 * bitmap.stride + i % 7 * c.pixel.size();
        EXPECT_EQ(Bytes(pixel, pixel + c.pixel.size()), c.pixel) << c.format << " at " << i;
      }
    }
  }
}

TEST(PDFDraw, TransparentPages) {
  for (const char* resources : {s_half, s_half_and_blend}) {
    DrawnPage page("/Half gs 1 0 0 rg 0 0 40 40 re f", resources);
    page.draw.SetPageTransparent(true);
    const auto near = [](Bytes expected) { return testing::Pointwise(testing::DoubleNear(1), expected); };
    const auto draw = [&](PDFDraw::PixelFormat format, bool demultiply) {
      const Bytes pixel = FirstPixel(page.draw.DrawToBuffer(page.GetPage(), format, demultiply, false), 4);
      return std::vector<double>(pixel.begin(), pixel.end());
    };
    EXPECT_THAT(draw(PDFDraw::e_rgba, false), near({127, 0, 0, 127}));
    EXPECT_THAT(draw(PDFDraw::e_rgba, true), near({255, 0, 0, 127}));
    // With three bytes a pixel, the fourth value is the red of the next pixel. Without an alpha to
    // return, the half red is laid on white.
    EXPECT_THAT(draw(PDFDraw::e_rgb, false), near({255, 128, 128, 255}));
    // Half of a blue at alpha 128 shows through the red: blue is 64 and alpha 127 + 64 = 191.
    page.draw.SetPageColor(0, 0, 255, 128);
    EXPECT_THAT(draw(PDFDraw::e_rgba, false), near({127, 0, 64, 191}));
  }
}

Bytes Export(DrawnPage& page, const char* format, const SDF::Obj* hints = nullptr) {
  Filters::MemoryFilter file(16, false);
  Filters::FilterWriter writer(file);
  EXPECT_TRUE(page.draw.Export(page.GetPage(), writer, format, hints));
  return {file.GetData().begin(), file.GetData().end()};
}

TEST(PDFDraw, ExportsRawPixelsAndBMP) {
  DrawnPage page("1 0 0 rg 0 0 1 1 re f", "", "/CropBox [0 0 1 2]");
  // Raw rows run from the top without padding, so white comes before the red at the foot of the
  // page.
  EXPECT_EQ(Export(page, "raw"), (Bytes{255, 255, 255, 255, 0, 0}));
  const Bytes bmp = Export(page, "BMP");
  // The length is 54 bytes of headers and two rows of 4, which makes 62. BMP rows run from the
  // bottom, in blue, green, red order, and here carry one byte of padding.
  EXPECT_EQ(Bytes(bmp.begin(), bmp.begin() + 6), (Bytes{'B', 'M', 62, 0, 0, 0}));
  EXPECT_EQ(Bytes(bmp.begin() + 54, bmp.end()), (Bytes{0, 0, 255, 0, 255, 255, 255, 0}));
}

TEST(PDFDraw, ExportsImageFiles) {
  using Img::Image;
  // The format limits what the hints can ask for: PNG has no CMYK and yields RGB with alpha, and
  // JPEG stays at 8 bits when 1 is wanted. One bit a pixel gives gray without alpha. The gray 166
  // is that of 255, 128, 128, and on one bit it turns white.
  const struct {
    const char *format, *space;
    int bpc;
    bool transparent;
    Image::Type type;
    Image::Color color;
    int bits, components;
    // The first of a page that is red at half opacity; not checked when empty.
    Bytes samples;
  } cases[] = {
      {"png", "", 8, false, Image::e_png, Image::e_rgb, 8, 3, {255, 128, 128}},
      {"PNG", "CMYK", 8, true, Image::e_png, Image::e_rgb, 8, 4, {255, 0, 0, 127}},
      {"png8", "", 8, true, Image::e_png, Image::e_indexed, 8, 1, {}},
      {"png8", "Gray", 8, false, Image::e_png, Image::e_gray, 8, 1, {166}},
      {"png", "", 1, true, Image::e_png, Image::e_gray, 1, 1, {255}},
      {"jpg", "", 1, true, Image::e_jpeg, Image::e_gray, 8, 1, {}},
      {"jpeg", "", 8, false, Image::e_jpeg, Image::e_rgb, 8, 3, {}},
      {"tif", "", 8, false, Image::e_tiff, Image::e_rgb, 8, 3, {255, 128, 128}},
      {"tiff", "CMYK", 8, false, Image::e_tiff, Image::e_cmyk, 8, 4, {}},
      {"tiff8", "", 8, false, Image::e_tiff, Image::e_indexed, 8, 1, {}},
      {"tiff8", "", 1, false, Image::e_tiff, Image::e_gray, 1, 1, {255}},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(&c - cases);
    DrawnPage page("/Half gs 1 0 0 rg 0 0 40 40 re f", s_half);
    // At 144 DPI the 40 points of the page become 80 pixels, the width expected below.
    page.draw.SetDPI(144);
    page.draw.SetPageTransparent(c.transparent);
    SDF::Dict hints;
    hints.PutName("ColorSpace", c.space);
    hints.PutNumber("BPC", c.bpc);
    const auto image = Img::Import(Export(page, c.format, &hints));
    EXPECT_EQ(std::tuple(image->GetImageType(), image->m_color, image->m_bits_per_comp, image->m_comp_num,
                         image->m_width),
              std::tuple(c.type, c.color, c.bits, c.components, 80u));
    // PNG stores whole pixels per metre, so 144 DPI comes back as 5669 * 0.0254 = 143.99.
    EXPECT_NEAR(image->m_xres, 144, 0.1);
    const Bytes samples = Img::Samples(*image);
    for (std::size_t i = 0; i < c.samples.size(); ++i) EXPECT_NEAR(samples[i], c.samples[i], 1);
  }
}

TEST(PDFDraw, AFailedOrCancelledExportLeavesTheFile) {
  const Scratch scratch;
  const UString path(scratch.Write("page.png", "old"), UString::e_utf8);
  DrawnPage page("");
  // Case matters in part: this spelling is refused, while "png" and "PNG" are accepted above.
  EXPECT_THAT([&] { page.draw.Export(page.GetPage(), path, "Png"); },
              ThrowsMessage<Common::Exception>("The specified file format is not supported."));
  std::atomic<bool> cancel = true;
  // The draw object keeps the address of the flag, so clearing the flag later is enough to let the
  // next export run.
  page.draw.SetCancelFlag(&cancel);
  EXPECT_FALSE(page.draw.Export(page.GetPage(), path, "png"));
  EXPECT_EQ(scratch.Read("page.png"), "old");
  cancel = false;
  EXPECT_TRUE(page.draw.Export(page.GetPage(), path, "png"));
  // IEND is the chunk that closes a PNG, so finding it means the file was written to its end.
  EXPECT_THAT(scratch.Read("page.png"), HasSubstr("IEND"));
  // On Linux, writes to this device fail as on a full disk, and the failure must surface as an
  // exception.
  EXPECT_THROW(page.draw.Export(page.GetPage(), UString(u"/dev/full"), "bmp"), Common::Exception);
}

// Draws a page with an opaque red triangle and a half transparent blue shape over it into a white
// buffer of 40 by 40 pixels. Draw fills in the buffer and its size and leaves the rest of the
// request to the test. Each pixel is one number with alpha in the top byte, then red, green and
// blue. The rasterizer is a member, so options set through Options last for the later calls of a
// test. The parameter chooses between direct and composited drawing.
class PDFRasterizerTest : public testing::TestWithParam<const char*> {
protected:
  static constexpr int s_size = 40;

  std::vector<std::uint32_t> Draw(RasterRequest request) {
    // Opaque white is also the sign of an untouched pixel, which the tests of clips, errors and
    // cancelling rely on.
    std::vector<std::uint32_t> pixels(s_size * s_size, 0xFFFFFFFF);
    request.buffer = reinterpret_cast<std::uint8_t*>(pixels.data());
    request.width = request.height = s_size;
    m_rasterizer.Rasterize(m_page.GetPage(), request);
    return pixels;
  }
  RasterizerBase& Options() { return m_rasterizer.GetRasterizer(); }

  DrawnPage m_page{"1 0 0 rg 0 0 m 40 3 l 30 40 l f /Half gs 0 0 1 rg 3 30 m 9 0 60 0 20 38 c f", GetParam()};
  PDFRasterizer m_rasterizer;
};
INSTANTIATE_TEST_SUITE_P(DirectAndComposited, PDFRasterizerTest, testing::Values(s_half, s_half_and_blend));

TEST_P(PDFRasterizerTest, PiecesEqualTheWhole) {
  const auto whole = Draw({});
  // Inside the piece a channel may differ by 2, as opacity is rounded; outside it the buffer must
  // still be white.
  const auto expect_only = [&](const RasterRequest& request, auto is_inside) {
    const auto piece = Draw(request);
    for (int i = 0; i < s_size * s_size; ++i) {
      const std::uint32_t expected = is_inside(i % s_size, i / s_size) ? whole[i] : 0xFFFFFFFF;
      for (int shift = 0; shift < 32; shift += 8)
        ASSERT_NEAR(piece[i] >> shift & 255, expected >> shift & 255, 2) << i;
    }
  };
  // The clip goes far below the buffer and must be cut at its edge.
  expect_only({.clip = Rect(10, 5, 30, 99)}, [](int x, int y) { return x >= 10 && x < 30 && y >= 5; });
  expect_only({.clip = Rect(50, 50, 60, 60)}, [](int, int) { return false; });
  expect_only({.pixel_clip = IntBox{3, 4, 20, 30}},
              [](int x, int y) { return x >= 3 && x < 20 && y >= 4 && y < 30; });
  // The strips are the left 5 columns and the bottom 12 rows, which start at 40 - 12 = 28.
  expect_only({.strips = EdgeStrips{5, 0, 0, 12}}, [](int x, int y) { return x < 5 || y >= 28; });
}

TEST_P(PDFRasterizerTest, ANegativeStrideTurnsTheRowsRound) {
  // The buffer pointer is still the lowest address, not that of the last row. Row 0 of the one
  // picture is row 39 of the other.
  const auto forwards = Draw({}), backwards = Draw({.stride = -4 * s_size});
  for (int i = 0; i < s_size * s_size; ++i)
    ASSERT_EQ(forwards[i], backwards[(s_size - 1 - i / s_size) * s_size + i % s_size]);
}

TEST_P(PDFRasterizerTest, InvertsWhatItDraws) {
  const auto plain = Draw({});
  Options().SetColorPostProcessMode(PDFRasterizer::e_postprocess_invert);
  // Only the bottom 20 rows are drawn. Row 30 is inverted with its alpha kept, while pixel 0 stays
  // white; inverted, it would be black.
  const auto inverted = Draw({.strips = EdgeStrips{0, 0, 0, 20}});
  EXPECT_EQ(inverted[30 * s_size + 28], plain[30 * s_size + 28] ^ 0xFFFFFF);
  EXPECT_EQ(inverted[0], 0xFFFFFFFF);
}

TEST_P(PDFRasterizerTest, ReportsWrongBuffersAndLeavesThemAlone) {
  std::string error;
  Options().SetErrorCallback([](const char* text, void* data) { *static_cast<std::string*>(data) = text; },
                             &error);
  // A bad request does not throw out of Rasterize. The text goes to the callback, the buffer stays
  // as it was, and the failure is kept for RethrowFailure.
  EXPECT_THAT(Draw({.num_comps = 3}), testing::Each(0xFFFFFFFF));
  EXPECT_THAT(error, HasSubstr("The rasterizer supports only BGRA and CMYKA format."));
  // A row needs 40 * 4 = 160 bytes, more than this stride.
  EXPECT_THAT(Draw({.stride = 100}), testing::Each(0xFFFFFFFF));
  EXPECT_THAT(error, HasSubstr("less than the length of a row"));
  EXPECT_THROW(Options().RethrowFailure(), Common::Exception);
}

TEST_P(PDFRasterizerTest, StopsWhenCancelled) {
  const std::atomic<bool> cancel = true;
  EXPECT_THAT(Draw({.cancel = &cancel}), testing::Each(0xFFFFFFFF));
  // The same rasterizer has to draw again after a cancelled call; the value is opaque red.
  EXPECT_THAT(Draw({}), testing::Contains(0xFFFF0000));
}

TEST_P(PDFRasterizerTest, NumbersElementsForTheFlattener) {
  // 0xFFFFFFFF means no element, both before flattening is on and where the page is empty.
  EXPECT_EQ(Options().GetZId(20, 20), 0xFFFFFFFF);
  Options().SetFlattening(true);
  Draw({});
  // Elements are numbered from 0 in the order of painting, and a pixel reports the topmost: 1
  // where blue lies over red.
  EXPECT_EQ(Options().GetZIdTable().size(), 2u);
  EXPECT_EQ(Options().GetZId(30, 3), 0u);
  EXPECT_EQ(Options().GetZId(20, 20), 1u);
  EXPECT_EQ(Options().GetZId(0, 39), 0xFFFFFFFF);
}

TEST(PDFDrawThreads, DrawOneDocumentAlike) {
  DrawnPage page("/Half gs BT /F 20 Tf 2 9 Td (Wave) Tj ET /S sh",
                 std::string(s_half) +
                     "/Font << /F << /Subtype /Type1 /BaseFont /Times-Roman >> >> /Shading << /S 5 0 R >>");
  page.Add(5,
           "<< /ShadingType 2 /ColorSpace /DeviceGray /Coords [0 0 40 0] /Function << /FunctionType 2 "
           "/Domain [0 1] /N 1 >> >>");
  const PDFDoc& doc = page.GetDoc();
  // The vector has its full size before the threads start, so the references they write through
  // stay valid, each to a picture of its own.
  std::vector<Bytes> pictures(8);
  {
    std::vector<std::jthread> threads;
    for (Bytes& picture : pictures) {
      threads.emplace_back([&] {
        // Each thread has its own PDFDraw; only the document is shared.
        PDFDraw draw(72);
        picture = FirstPixel(draw.GetBitmap(doc.GetPage(1)), 40 * 40 * 4);
      });
    }
  }
  // The threads have been joined at the end of the block above, so the pictures are complete.
  EXPECT_THAT(pictures, testing::Each(FirstPixel(page.draw.GetBitmap(page.GetPage()), 40 * 40 * 4)));
}

TEST(PDFDraw, ShowsOverprintInPDFX) {
  // Overprint is shown if one of the output intents is for PDF/X, even behind another, or if the
  // document information names a PDF/X conformance. An intent for PDF/A alone does not count.
  const struct {
    const char* intents;
    const char16_t* conformance;
    bool overprints;
  } cases[] = {{"", u"", false},
               {"/OutputIntents [<</S /GTS_PDFA1>>]", u"", false},
               {"/OutputIntents [<</S /GTS_PDFA1>> <</S /GTS_PDFX>>]", u"", true},
               {"", u"PDF/X-1a:2001", true}};
  for (const auto& c : cases) {
    // Yellow over cyan, and beside it.
    DrawnPage page("1 0 0 0 k 0 0 20 40 re f /Over gs 0 0 1 0 k 0 0 40 40 re f",
                   "/ExtGState << /Over << /op true /OPM 1 >> >>", "", c.intents);
    PDFDocInfo(page.GetDoc().GetSDFDoc().GetTrailer()).SetPDFXConformance(UString(c.conformance));
    // Where overprint shows, yellow over cyan differs from the yellow beside it. Otherwise the
    // yellow knocks out the cyan and both points are alike.
    EXPECT_EQ(!(page.At(10, 20) == page.At(30, 20)), c.overprints) << c.intents;
  }
}

}  // namespace
}  // namespace flx::PDF
