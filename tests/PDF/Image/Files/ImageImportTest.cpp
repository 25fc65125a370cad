/*
 * Turns raster pictures and encoded files into PDF images and looks at the entries and streams
 * that come out. Raster plays a decoded picture, whose public fields tests change before
 * CreateFromRasterImage splits it into colours and a soft mask. JPEG and JPEG 2000 files go
 * through Image::Create and stay compressed. MakeTIFF builds files of several pages byte by byte,
 * so that single parts can be spoiled.
 */
#include "PDF/Image/Files/ImageImport.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "Filters/Bytes.h"
#include "Filters/Raster/JPEGCompress.h"
#include "Filters/Raster/JPXEncode.h"
#include "Image/ImageTools.h"
#include "PDF/SmallDoc.h"
#include "SDF/Obj.h"

namespace flx::PDF {
namespace {

using Filters::ByteVector;
using testing::StrEq;
using testing::ThrowsMessage;

ByteVector GetSamples(SDF::Obj* image) { return Filters::ReadAll(*image->GetDecodedStream()); }

// One row of three pixels.
class Raster final : public Img::Image {
public:
  // Nothing ties the samples to the size, so a test that changes width or height must supply
  // matching rows.
  Raster(Color color, int bits, int count, const ByteVector& samples) {
    m_color = color, m_bits_per_comp = bits, m_comp_num = count;
    m_width = 3, m_height = 1, m_has_alpha = true, m_xres = 300, m_yres = 150;
    if (m_pixels.Allocate(samples.size()))
      std::copy(samples.begin(), samples.end(), m_pixels.Bytes().begin());
  }
  Type GetImageType() const override { return e_png; }
};

TEST(ImageImport, MakesASoftMaskOfAnyTransparency) {
  // Of 16-bit alphas just the high byte goes into the mask. In four bits 0x12 0x34 0x56 splits
  // into 1, 3, 5 and 2, 4, 6, each padded to whole bytes. A palette has four bytes per entry if
  // the alphas are in it and three if they stand beside the indexes. Index 3 lies beyond the
  // palette of two entries and counts as opaque. The colour key 0x102 is compared in full: 0x103
  // and 0x002 stay visible, which gives the bits 011.
  const struct {
    const char* name;
    Img::Image::Color color;
    int bits, count;
    ByteVector samples, colors, alphas;
    int alpha_bits;
    ByteVector palette{};
    std::vector<std::uint16_t> key{};
  } cases[] = {
      {"RGBA",
       Raster::e_rgb,
       8,
       4,
       {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12},
       {1, 2, 3, 5, 6, 7, 9, 10, 11},
       {4, 8, 12},
       8},
      {"16 bits",
       Raster::e_gray,
       16,
       2,
       {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12},
       {1, 2, 5, 6, 9, 10},
       {3, 7, 11},
       8},
      {"4 bits", Raster::e_gray, 4, 2, {0x12, 0x34, 0x56}, {0x13, 0x50}, {0x24, 0x60}, 4},
      {"palette",
       Raster::e_indexed,
       2,
       1,
       {0b01001100},
       {0b01001100},
       {8, 4, 255},
       8,
       {1, 2, 3, 4, 5, 6, 7, 8}},
      {"palette and alpha",
       Raster::e_indexed,
       8,
       2,
       {1, 9, 0, 8, 1, 7},
       {1, 0, 1},
       {9, 8, 7},
       8,
       {1, 2, 3, 4, 5, 6}},
      {"colour key",
       Raster::e_gray,
       16,
       1,
       {1, 2, 1, 3, 0, 2},
       {1, 2, 1, 3, 0, 2},
       {0b01100000},
       1,
       {},
       {0x102}},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    SmallDoc doc;
    Raster raster(c.color, c.bits, c.count, c.samples);
    raster.m_palette = c.palette;
    raster.m_color_key = c.key;
    const Image image = CreateFromRasterImage(doc.GetDoc(), raster, nullptr);
    EXPECT_EQ(GetSamples(image.GetSDFObj()), c.colors);
    EXPECT_EQ(GetSamples(image.GetSoftMask()), c.alphas);
    EXPECT_EQ(Image(image.GetSoftMask()).GetBitsPerComponent(), c.alpha_bits);
    EXPECT_EQ(std::pair(image.GetHRes(), image.GetVRes()), std::pair(300.0, 150.0));
    if (c.color == Raster::e_indexed) {
      EXPECT_EQ(image.GetImageColorSpace().GetHighVal(), 1);
    }
  }
}

TEST(ImageImport, SpreadsColorsBelowTransparentPixels) {
  // Smoothing mixes neighbours, so a colour hidden under a transparent pixel would tint visible
  // edges. Each hidden pixel takes the colour of the nearest visible one, and at equal distance
  // the left one wins, as 4 does over 5. In the picture of five rows distance counts both ways:
  // the first pixel of the fourth row is two rows from the 1, which is nearer than the 2, two
  // columns and one row away. Without a visible pixel all become 0.
  const struct {
    const char* name;
    Img::Image::Color color;
    int bits, count, height;
    ByteVector samples, colors;
    ByteVector palette{};
  } cases[] = {
      {"in a row", Raster::e_gray, 8, 2, 1, {9, 0, 5, 255, 9, 0}, {5, 5, 5}},
      {"from the nearer side", Raster::e_gray, 8, 2, 1, {4, 255, 9, 0, 5, 255}, {4, 4, 5}},
      {"from above and below",
       Raster::e_gray,
       8,
       2,
       5,
       {9, 0, 9, 0, 9, 0, 1, 255, 9, 0, 9, 0, 9, 0, 9, 0, 9, 0, 9, 0, 9, 0, 9, 0, 9, 0, 9, 0, 2, 255},
       {1, 1, 1, 1, 1, 1, 1, 1, 2, 1, 2, 2, 2, 2, 2}},
      {"indexes of two bits",
       Raster::e_indexed,
       2,
       1,
       1,
       {0b01001000},
       {0b01011000},
       {0, 0, 0, 0, 1, 1, 1, 255, 2, 2, 2, 255}},
      {"nothing to see", Raster::e_gray, 8, 2, 1, {9, 0, 8, 0, 7, 0}, {0, 0, 0}},
  };
  for (const auto& c : cases) {
    SmallDoc doc;
    Raster raster(c.color, c.bits, c.count, c.samples);
    raster.m_height = c.height;
    raster.m_palette = c.palette;
    const Image image = CreateFromRasterImage(doc.GetDoc(), raster, nullptr, true);
    EXPECT_EQ(GetSamples(image.GetSDFObj()), c.colors) << c.name;
    EXPECT_TRUE(image.IsImageInterpolate() && Image(image.GetSoftMask()).IsImageInterpolate()) << c.name;
  }
}

TEST(ImageImport, LetsViewersSmoothAllButHardEdges) {
  // The last argument merely allows smoothing, and the pixels decide. Pure black and white or
  // alphas of just 0 and 255 stay sharp, while values in between turn smoothing on. The row of two
  // pixels is smoothed although it holds just the extremes.
  const struct {
    const char* name;
    int bits, count, width, height;
    ByteVector samples;
    bool is_smoothed;
  } cases[] = {
      {"a code", 8, 1, 4, 2, {0, 255, 255, 0, 255, 0, 255, 255}, false},
      {"a code in bits", 1, 1, 8, 1, {0b01101001}, false},
      {"a drawing with holes", 8, 2, 4, 1, {7, 255, 0, 0, 7, 255, 0, 0}, false},
      {"a gradient", 8, 1, 4, 2, {0, 60, 120, 180, 0, 60, 120, 180}, true},
      {"a gradient of two pixels", 8, 1, 2, 1, {0, 255}, true},
      {"a soft shadow", 8, 2, 4, 1, {0, 10, 0, 20, 0, 30, 0, 40}, true},
  };
  for (const auto& c : cases) {
    SmallDoc doc;
    Raster raster(Raster::e_gray, c.bits, c.count, c.samples);
    // Raster claims alpha by default, which does not fit pictures of one component.
    raster.m_has_alpha = c.count == 2;
    raster.m_width = c.width;
    raster.m_height = c.height;
    const Image image = CreateFromRasterImage(doc.GetDoc(), raster, nullptr, true);
    EXPECT_EQ(image.IsImageInterpolate(), c.is_smoothed) << c.name;
    if (image.GetSoftMask()) {
      EXPECT_EQ(Image(image.GetSoftMask()).IsImageInterpolate(), c.is_smoothed) << c.name;
    }
  }
}

TEST(ImageImport, TellsAlphaFromInkInJPEG2000Files) {
  // The number of components cannot tell: four are RGB with alpha for kind 3 but four inks for
  // kind 4. /SMaskInData makes a viewer take the alpha from the JPEG 2000 data, which the stream
  // must hold unchanged.
  const struct {
    int color_kind, count;
    const char* space;
    bool has_alpha;
  } cases[] = {{1, 2, "DeviceGray", true},
               {2, 3, "DeviceRGB", false},
               {3, 4, "DeviceRGB", true},
               {4, 4, "DeviceCMYK", false}};
  for (const auto& c : cases) {
    const auto source = Filters::Source({1, 2, 3, 4});
    Filters::FilterReader reader(*source);
    std::unique_ptr<Filters::Filter> output;
    Filters::JPX::JPXCompress(output, reader, 1, 1, c.count, c.color_kind, 0, c.count);
    const auto file = static_cast<Filters::MemoryFilter&>(*output).GetData();
    SmallDoc doc;
    const SDF::Obj& stream = *Image::Create(doc.GetDoc(), file).GetSDFObj();
    EXPECT_STREQ(stream.FindObj("ColorSpace")->GetName(), c.space);
    EXPECT_EQ(stream.FindObj("SMaskInData") != nullptr, c.has_alpha) << c.space;
    EXPECT_THAT(Filters::ReadAll(*stream.GetRawStream(true)), testing::ElementsAreArray(file));
  }
}

TEST(ImageImport, InvertsTheInksOfJPEGFiles) {
  const auto source = Filters::Source({1, 2, 3, 4});
  Filters::FilterReader reader(*source);
  Filters::MemoryFilter file(0, false);
  Filters::JPEG::JPEGCompress(file, reader, 1, 1, 4, 2);
  SmallDoc doc;
  const Image image = Image::Create(doc.GetDoc(), file.GetData());
  EXPECT_EQ(image.GetCompressionKind(), Image::e_dct);
  // The array has two numbers per ink, so item 6 is where the fourth ink starts, and a 1 there
  // means that it runs backwards.
  EXPECT_EQ(image.GetDecodeArray()->GetAt(6)->GetNumber(), 1);
}

TEST(ImageImport, RefusesWhatIsNoImage) {
  SmallDoc doc;
  EXPECT_THAT([&] { Image::Create(doc.GetDoc(), ByteVector()); },
              ThrowsMessage<Common::Exception>(StrEq("Corrupt Image: Input file is 0 bytes.")));
  EXPECT_THAT([&] { Image::Create(doc.GetDoc(), Filters::Bytes("just text")); },
              ThrowsMessage<Common::Exception>(
                  StrEq("The image format is not directly supported on this platform.")));
}

// Each page has one gray pixel, which is its number.
ByteVector MakeTIFF(int page_count, bool has_photometric = true) {
  // The header puts the first directory at 16, behind the eight pixels at 8 to 15, so there can be
  // at most eight pages.
  ByteVector file = {'I', 'I', '*', 0, 16, 0, 0, 0, 1, 2, 3, 4, 5, 6, 7, 8};
  for (int page = 0; page < page_count; ++page) {
    // Tags must rise, so 263 can take the place of 262 without breaking the order when the
    // photometric entry is to be absent.
    const std::pair<int, int> tags[] = {{256, 1},        {257, 1}, {258, 8}, {has_photometric ? 262 : 263, 1},
                                        {273, 8 + page}, {279, 1}};
    Img::AppendLittle(file, std::size(tags), 2);
    for (const auto& [tag, value] : tags) {
      // One short number.
      for (const int word : {tag, 3, 1, 0, value, 0}) Img::AppendLittle(file, word, 2);
    }
    // The next directory starts right behind this four-byte link, and 0 ends the chain. On the
    // first of several pages the size is 90 here, so the link says 94.
    Img::AppendLittle(file, page + 1 < page_count ? file.size() + 4 : 0, 4);
  }
  return file;
}

TEST(ImageImport, ReadsAllPagesOfATIFFFileOrNone) {
  SmallDoc doc;
  const auto import = [&](const ByteVector& file) {
    return ImportMultipageTIFF(doc.GetDoc(), Filters::Source(file));
  };
  ByteVector file = MakeTIFF(3), pixels;
  for (const Image& image : import(file)) pixels.push_back(GetSamples(image.GetSDFObj()).at(0));
  EXPECT_EQ(pixels, (ByteVector{1, 2, 3}));

  // A directory takes 78 bytes, so this cuts the third one after 28. The first two pages are still
  // whole, yet the import must throw instead of returning them.
  file.erase(file.end() - 50, file.end());
  EXPECT_THAT([&] { import(file); }, ThrowsMessage<Common::Exception>(StrEq("Corrupt TIFF image\n")));
  EXPECT_THAT([&] { import(MakeTIFF(1, false)); },
              ThrowsMessage<Common::Exception>(StrEq("Failed to get photometric interpretation\n")));
}

}  // namespace
}  // namespace flx::PDF
