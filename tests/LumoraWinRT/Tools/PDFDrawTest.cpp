/*
 * Draws pages to bitmaps, image files, streams and buffers that the caller supplies. The tests
 * share a tiny page, 4 by 2 points, so at 36 dots an inch a whole picture is two pixels and can be
 * compared as a literal. Options stay on the drawing object from one call to the next, so the
 * order of steps inside a test matters. Asynchronous calls give their result through Get, and some
 * bad arguments are refused before there is an operation to wait for.
 */
#include <thread>

#include <folivex/Common/Boxes.h>
#include <folivex/Common/Matrix2D.h>
#include <folivex/Filters/Filters.h>
#include <folivex/PDF/OCG/Group.h>
#include <folivex/PDF/PDFDoc.h>
#include <folivex/PDF/Page.h>
#include <folivex/PDF/Rect.h>
#include <folivex/PDF/Tools/PDFDraw.h>
#include <folivex/PDF/Tools/PDFRasterizer.h>
#include <folivex/Runtime/Dispatcher.h>
#include <folivex/Runtime/Streams.h>
#include <folivex/SDF/Obj.h>
#include <folivex/SDF/SDFDoc.h>
#include <folivex/Xaml/WriteableBitmap.h>

#include "LumoraWinRT/LibraryTest.h"
#include "Platform/Scratch.h"

namespace folivex::PDF {
namespace {

using PDFDrawTest = LibraryTest;
using PDFDrawThreads = LibraryTest;
using PDFRasterizerTest = LibraryTest;
using PDFRasterizerHostile = LibraryTest;

// Pixels as numbers, whose lowest byte is blue.
constexpr std::uint32_t white = 0xFFFFFFFF, red = 0xFFFF0000, blue = 0xFF0000FF;

// Four points wide and two high, with a red left half that belongs to a group.
struct HalfRedPage {
  // The members below are initialised before this body runs, so the page and the group exist here.
  HalfRedPage() {
    // BDC and EMC bracket the red fill, which covers x 0 to 2 of a page 4 wide. Hiding the group
    // therefore leaves no content at all.
    const std::string_view content = "/OC /G BDC 1 0 0 rg 0 0 2 2 re f EMC";
    const std::span bytes(reinterpret_cast<const std::uint8_t*>(content.data()), content.size());
    const Ref<SDF::Obj> dict = page->GetSDFObj();
    dict->PutRect("MediaBox", 0, 0, 4, 2);
    dict->Put("Contents", doc->GetSDFDoc()->CreateIndirectStream(bytes));
    // Resolves the name /G used in the content. Without this entry the mark would lead to no
    // group, and switching the group off could not hide the fill.
    dict->PutDict("Resources")->PutDict("Properties")->Put("G", group->GetSDFObj());
  }

  // Must stay the first member: the page and the group are made from it, and members are
  // initialised in the order of declaration.
  const Ref<PDFDoc> doc = PDFDoc::New(GetTwoPages());
  const Ref<Page> page = doc->GetPage(1);
  const Ref<OCG::Group> group = OCG::Group::Create(doc, "Red");
};

using Pixels = std::vector<std::uint32_t>;

TEST_F(PDFDrawTest, DrawsWithItsOptions) {
  const HalfRedPage half_red;
  const Ref<PDFDraw> draw = PDFDraw::New(36);
  const auto get_pixels = [&] { return draw->GetBitmapAsync(half_red.page)->Get()->GetBufferAsPixels(); };
  // 36 dots an inch is half a pixel a point, so 4 by 2 points become 2 by 1 pixels.
  EXPECT_EQ(get_pixels(), (Pixels{red, white}));
  draw->SetPostProcessMode(1);
  // Mode 1 inverts the colours but not alpha: 0xFFFF0000 becomes 0xFF00FFFF, and white becomes
  // opaque black.
  EXPECT_EQ(get_pixels(), (Pixels{0xFF00FFFF, 0xFF000000}));
  draw->SetPostProcessMode(0);
  draw->SetRotate(PageRotate::e_90);
  // The picture is now one pixel wide and two high. A clockwise quarter turn brings the left half
  // to the top, so the list reads as it did unturned; 270 degrees puts red last.
  EXPECT_EQ(get_pixels(), (Pixels{red, white}));
  draw->SetRotate(PageRotate::e_270);
  EXPECT_EQ(get_pixels(), (Pixels{white, red}));
  draw->SetFlipYAxis(false);
  draw->SetRotate(PageRotate::e_0);
  // The 255 in fourth place comes out as blue, so alpha is the first number. Its 0 has no effect
  // here, as the pixel is still opaque.
  draw->SetDefaultPageColor({0, 0, 0, 255});
  EXPECT_EQ(get_pixels(), (Pixels{red, blue}));
  draw->SetPageTransparent(true);
  EXPECT_EQ(get_pixels()[0], red);
  // Only the alpha byte is compared, since the colour of a fully transparent pixel does not
  // matter.
  EXPECT_EQ(get_pixels()[1] >> 24, 0u);
  draw->SetPageTransparent(false);

  const Ref<OCG::Context> context = OCG::Context::New(OCG::Config::Create(half_red.doc, true));
  context->SetState(half_red.group, false);
  draw->SetOCGContext(context);
  // With the group off the fill is skipped and both pixels show the page colour. A null context
  // brings the fill back.
  EXPECT_EQ(get_pixels(), (Pixels{blue, blue}));
  draw->SetOCGContext(nullptr);
  EXPECT_EQ(get_pixels(), (Pixels{red, blue}));
}

TEST_F(PDFDrawTest, ChoosesTheSize) {
  const HalfRedPage half_red;
  const Ref<PDFDraw> draw = PDFDraw::New();
  const auto get_size = [&] {
    const Ref<BitmapInfo> bitmap = draw->GetBitmapAsync(half_red.page)->Get();
    EXPECT_EQ(bitmap->GetStride(), bitmap->GetWidth() * 4);
    EXPECT_EQ(bitmap->GetBuffer().size(),
              static_cast<std::size_t>(bitmap->GetStride()) * bitmap->GetHeight());
    return std::to_string(bitmap->GetWidth()) + "x" + std::to_string(bitmap->GetHeight());
  };
  // The default is 92 dots an inch: 4 * 92 / 72 = 5.1 and 2 * 92 / 72 = 2.6. Fractions are cut
  // off, not rounded, hence 2 rows and not 3.
  EXPECT_EQ(get_size(), "5x2");
  EXPECT_EQ(draw->GetBitmapAsync(half_red.page)->Get()->GetDPI(), 92);
  draw->SetImageSize(30, 30, true, true);
  // The page is twice as wide as high, so a 30 by 30 box is filled only in width. With the last
  // argument false, as below, the picture is stretched to the full box.
  EXPECT_EQ(get_size(), "30x15");
  draw->SetImageSize(40, 40);
  EXPECT_EQ(get_size(), "40x20");
  draw->SetImageSize(40, 40, true, false);
  EXPECT_EQ(get_size(), "40x40");
  // A resolution set later replaces the image size set before.
  draw->SetDPI(72);
  EXPECT_EQ(get_size(), "4x2");
  // The setter accepts 0; the failure comes only when a page is drawn. The same holds for a width
  // of 0 below.
  draw->SetDPI(0);
  EXPECT_NE(GetFailure(get_size), S_OK);
  draw->SetImageSize(0, 5);
  EXPECT_NE(GetFailure(get_size), S_OK);

  const Ref<BitmapInfo> empty = BitmapInfo::New();
  EXPECT_EQ(empty->GetWidth() + empty->GetHeight() + empty->GetStride() + empty->GetDPI(), 0);
  EXPECT_TRUE(empty->GetBuffer().empty());
  EXPECT_TRUE(empty->GetBufferAsPixels().empty());
}

// Pictures hand their memory on only when they go.
TEST_F(PDFDrawTest, PicturesLastWhileOthersAreDrawn) {
  const HalfRedPage half_red;
  const Ref<PDFDraw> draw = PDFDraw::New();
  const auto draw_at = [&](double dpi) {
    draw->SetDPI(dpi);
    return draw->GetBitmapAsync(half_red.page)->Get();
  };
  // This makes 400 by 200 pixels and drops them at once, so the small picture that follows could
  // take over a much larger block of memory.
  draw_at(7200);
  const Ref<BitmapInfo> small_after_large = draw_at(36);
  draw->SetPostProcessMode(1);
  draw_at(36);
  const Ref<BitmapInfo> inverted = draw_at(36);
  draw_at(7200);
  // Compared only after the later drawings, so a picture whose memory had been reused too early
  // would show wrong pixels here.
  EXPECT_EQ(small_after_large->GetBufferAsPixels(), (Pixels{red, white}));
  EXPECT_EQ(inverted->GetBufferAsPixels(), (Pixels{0xFF00FFFF, 0xFF000000}));
}

TEST_F(PDFDrawTest, WritesTheSameImageEverywhere) {
  const flx::Scratch scratch;
  const HalfRedPage half_red;
  const Ref<PDFDraw> draw = PDFDraw::New(72);
  draw->Export(half_red.page, scratch.Path("page.png"));
  const std::string file = scratch.Read("page.png");
  EXPECT_EQ(file.substr(1, 3), "PNG");

  // The format is given in capitals here and in small letters for the filter, and both must yield
  // the bytes of the file written with no format named.
  const Ref<IRandomAccessStream> stream = draw->ExportAsStreamAsync(half_red.page, "PNG")->Get();
  EXPECT_EQ(stream->GetContentType(), "image/png");
  std::string bytes(stream->GetSize(), '\0');
  stream->Read(std::span(reinterpret_cast<std::uint8_t*>(bytes.data()), bytes.size()));
  EXPECT_EQ(bytes, file);
  const Ref<Filters::MemoryFilter> filter = Filters::MemoryFilter::New(0, false);
  draw->ExportAsync(half_red.page, filter, "png")->Get();
  // The filter was written to until now. It has to be turned round for reading before its content
  // can be copied to a file.
  filter->SetAsInputFilter();
  filter->WriteToFile(scratch.Path("filter.png"), false);
  EXPECT_EQ(scratch.Read("filter.png"), file);

  const Ref<SDF::Obj> gray = half_red.doc->GetSDFDoc()->CreateIndirectDict();
  gray->PutName("ColorSpace", "Gray");
  draw->Export(half_red.page, scratch.Path("page.raw"), "raw", gray);
  // Raw gray takes one byte a pixel with no header: 4 * 2 = 8 bytes.
  EXPECT_EQ(scratch.Read("page.raw").size(), 8u);

  // There is no Get here: the unsupported format is refused by the call itself.
  EXPECT_EQ(GetFailure([&] { draw->ExportAsStreamAsync(half_red.page, "jpg"); }), E_INVALIDARG);
  EXPECT_NE(GetFailure([&] { draw->Export(half_red.page, scratch.Path("page.png"), "gif"); }), S_OK);
  // A failed export must leave the file already at that path as it was.
  EXPECT_EQ(scratch.Read("page.png"), file);
}

TEST_F(PDFDrawTest, MakesBitmapsForTheScreen) {
  const HalfRedPage half_red;
  const Ref<PDFDraw> draw = PDFDraw::New(36);
  // The thread has no dispatcher yet, and a bitmap for the screen needs one. After the next line
  // the same call succeeds.
  EXPECT_EQ(GetFailure([&] { draw->GetWriteableBitmapAsync(half_red.page); }), RPC_E_WRONG_THREAD);
  const Ref<Dispatcher> dispatcher = Dispatcher::New();
  const Ref<Xaml::WriteableBitmap> bitmap = draw->GetWriteableBitmapAsync(half_red.page)->Get();
  EXPECT_EQ(bitmap->GetPixelWidth(), 2);
  EXPECT_EQ(bitmap->GetPixelHeight(), 1);
  // Blue, green, red, alpha for each pixel: one red, then one white.
  const std::vector<std::uint8_t> expected = {0, 0, 255, 255, 255, 255, 255, 255};
  const std::span<std::uint8_t> pixels = bitmap->GetPixels();
  EXPECT_EQ(std::vector(pixels.begin(), pixels.end()), expected);
}

// What is set after the start, or closed, concerns the next one.
TEST_F(PDFDrawThreads, DrawingsKeepTheirOptions) {
  const Ref<PDFDraw> draw = PDFDraw::New();
  std::vector<Ref<IAsyncOperation<Ref<BitmapInfo>>>> drawings;
  {
    // The page and the document are closed, and the struct is gone, before a result is fetched.
    // Each drawing must therefore keep what it needs from the moment it starts.
    const HalfRedPage half_red;
    for (int i = 1; i <= 20; ++i) {
      draw->SetDPI(36 * i);
      drawings.push_back(draw->GetBitmapAsync(half_red.page));
    }
    half_red.page->Dispose();
    half_red.doc->Close();
  }
  draw->Dispose();
  EXPECT_EQ(GetFailure([&] { draw->SetDPI(72); }), RO_E_CLOSED);
  for (int i = 1; i <= 20; ++i) {
    const Ref<BitmapInfo> bitmap = drawings[i - 1]->Get();
    // Drawing i was started at 36 * i dots an inch, so it is 4 * 36 * i / 72 = 2 * i pixels wide.
    // A drawing that read the option late would have another width.
    ASSERT_EQ(bitmap->GetWidth(), 2 * i);
    const Pixels pixels = bitmap->GetBufferAsPixels();
    EXPECT_EQ(pixels.front(), red);
    EXPECT_EQ(pixels.back(), white);
  }
}

TEST_F(PDFRasterizerTest, DrawsIntoTheBuffer) {
  const HalfRedPage half_red;
  const Ref<PDFRasterizer> rasterizer = PDFRasterizer::New();
  // Draws into a new buffer of 4 * 2 * 4 = 32 bytes and returns a letter for each pixel, in memory
  // order: a dot where alpha is 0, r where the red byte is 255, c otherwise. The first four
  // letters are the first row.
  const auto draw = [&](const Ref<Common::Matrix2D>& matrix, const Ref<Rect>& clip, std::int32_t stride) {
    const Ref<Common::ByteArrayRef> buffer = Common::ByteArrayRef::New(std::uint32_t{32});
    rasterizer->Rasterize(half_red.page, buffer, 4, 2, stride, 4, false, matrix, clip);
    const std::vector<std::uint8_t> bytes = buffer->GetValue();
    std::string text;
    for (int i = 0; i < 8; ++i) text += bytes[4 * i + 3] == 0 ? '.' : bytes[4 * i + 2] == 255 ? 'r' : 'c';
    return text;
  };
  EXPECT_EQ(draw(nullptr, nullptr, 16), "rr..rr..");
  // The shift by 1, 1 moves the red square to columns 1 and 2 and pushes one of its rows out of
  // the buffer. A stride of 0 stands for packed rows, here 16 bytes; a negative one, as next,
  // stores the rows in reverse order.
  EXPECT_EQ(draw(Common::Matrix2D::New(1, 0, 0, 1, 1, 1), nullptr, 0), ".....rr.");
  EXPECT_EQ(draw(Common::Matrix2D::New(1, 0, 0, 1, 1, 1), nullptr, -16), ".rr.....");
  // The clip leaves columns 1 to 3 of the first row, and only column 1 of these is red.
  EXPECT_EQ(draw(nullptr, Rect::New(1, 0, 4, 1), 16), ".r......");

  EXPECT_EQ(rasterizer->GetRasterizerType(), 0);
  rasterizer->SetPostProcessMode(1);
  EXPECT_NE(GetFailure([&] { rasterizer->SetRasterizerType(1); }), S_OK);
  rasterizer->SetRasterizerType(2);
  // Changing the type must carry over the mode set before it.
  EXPECT_EQ(rasterizer->GetPostProcessMode(), 1);
  rasterizer->SetPostProcessMode(0);
  EXPECT_NE(GetFailure([&] { PDFRasterizer::New(1); }), S_OK);

  const Ref<OCG::Context> context = OCG::Context::New(OCG::Config::Create(half_red.doc, true));
  context->SetOCDrawMode(OCG::OCDrawMode::e_HideAll);
  rasterizer->SetOCGContext(context);
  // All content of the page belongs to the group, so hiding the groups leaves the buffer
  // untouched.
  EXPECT_EQ(draw(nullptr, nullptr, 16), "........");
  rasterizer->SetOCGContext(nullptr);
  EXPECT_EQ(draw(nullptr, nullptr, 16), "rr..rr..");
}

TEST_F(PDFRasterizerHostile, ChecksTheBuffer) {
  const HalfRedPage half_red;
  const Ref<PDFRasterizer> rasterizer = PDFRasterizer::New();
  constexpr std::int32_t most = 0x7FFFFFFF;
  // Each case gets a buffer of 32 bytes. Two rows of 20 need 40, three packed rows of 16 need 48,
  // and a stride of 12 is shorter than a row of 4 * 4. The cases with the largest and smallest
  // integers make sizes, or the positive form of a stride, that overflow 32 bits.
  const struct {
    std::int32_t width, height, stride, components;
    HResult result;
  } cases[] = {{4, 2, 16, 4, S_OK},
               {4, 2, 20, 4, E_INVALIDARG},
               {4, 2, 12, 4, E_INVALIDARG},
               {4, 3, 0, 4, E_INVALIDARG},
               {4, 3, -16, 4, E_INVALIDARG},
               {4, 2, 0, 5, E_INVALIDARG},
               {most, most, 0, 4, E_INVALIDARG},
               {4, 2, -most - 1, 4, E_INVALIDARG},
               // Nothing is drawn.
               {4, 2, 16, 3, S_OK},
               {0, 2, 16, 4, S_OK},
               {4, -1, 16, 4, S_OK}};
  for (const auto& c : cases) {
    const Ref<Common::ByteArrayRef> buffer = Common::ByteArrayRef::New(std::uint32_t{32});
    EXPECT_EQ(GetFailure([&] {
                rasterizer->Rasterize(half_red.page, buffer, c.width, c.height, c.stride, c.components, false,
                                      nullptr, nullptr);
              }),
              c.result)
        << c.width << 'x' << c.height << ' ' << c.stride << ' ' << c.components;
  }
}

}  // namespace
}  // namespace folivex::PDF
