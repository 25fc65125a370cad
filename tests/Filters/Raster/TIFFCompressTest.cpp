/*
 * Checks TIFFCompress by opening its output with libtiff. Compress writes a Picture to memory,
 * Open hands the bytes to libtiff as an anonymous file, and Tag and Pixels read the fields and the
 * decoded rows. One test takes the raw strips instead and decodes them with this library's
 * LZWDecode. The others cover fax pictures, 16 bits, palettes, short input and failures.
 */
#include "Filters/Raster/TIFFCompress.h"

#include <gtest/gtest.h>
#include <sys/mman.h>
#include <tiffio.h>
#include <unistd.h>

#include "Common/Exception.h"
#include "Filters/CodecTestTools.h"
#include "Filters/Codecs/Flate.h"
#include "Filters/Codecs/LZWDecode.h"

namespace flx::Filters::TIF {
namespace {

// The input has row_stride bytes for each row, even where the width needs more. A dpi of 0 stands
// for no resolution.
struct Picture {
  std::uint32_t height, width;
  int row_stride;
  std::uint32_t color_kind, bits;
  ByteVector palette{};
  double dpi = 0;
};

ByteVector Compress(const Picture& picture, const ByteVector& pixels) {
  const auto source = Source(pixels, 100);
  FilterReader reader(*source);
  MemoryFilter output(0, false);
  FilterWriter writer(output);
  TIFFCompress(writer, reader, picture.height, picture.width, picture.row_stride, picture.color_kind,
               picture.bits, picture.palette, picture.dpi);
  return {output.GetData().begin(), output.GetData().end()};
}

using TIFFHandle = std::unique_ptr<TIFF, decltype(&TIFFClose)>;

TIFFHandle Open(const ByteVector& file) {
  // libtiff wants a descriptor it can seek in, and a file in memory leaves nothing on the disk.
  const int descriptor = memfd_create("picture", 0);
  EXPECT_EQ(write(descriptor, file.data(), file.size()), static_cast<ssize_t>(file.size()));
  // Writing has moved the position to the end of the file.
  lseek(descriptor, 0, SEEK_SET);
  TIFF* const tiff = TIFFFdOpen(descriptor, "picture", "r");
  EXPECT_TRUE(tiff);
  // TIFFClose also closes the descriptor, so the handle owns both.
  return {tiff, TIFFClose};
}

// libtiff writes through an untyped pointer, so Value must be exactly the type it uses for the
// tag: 16 bits for the photometric kind, 32 for the height, float for the resolution. A smaller
// type would be written past its end.
template <class Value>
Value Tag(const TIFFHandle& tiff, std::uint32_t tag) {
  Value value{};
  EXPECT_TRUE(TIFFGetFieldDefaulted(tiff.get(), tag, &value)) << tag;
  return value;
}

ByteVector Pixels(const TIFFHandle& tiff) {
  const auto row_size = static_cast<std::size_t>(TIFFScanlineSize(tiff.get()));
  const auto height = Tag<std::uint32_t>(tiff, TIFFTAG_IMAGELENGTH);
  ByteVector pixels(row_size * height);
  // Rows are read from the top down, as compressed strips are decoded in order.
  for (std::uint32_t y = 0; y < height; ++y)
    EXPECT_EQ(TIFFReadScanline(tiff.get(), &pixels[y * row_size], y), 1);
  return pixels;
}

ByteVector Pattern(std::size_t size) {
  ByteVector pixels(size);
  // The steps between neighbours grow along the data: it starts with eight zeros and later jumps
  // about, so there are both long runs and busy stretches.
  for (std::size_t i = 0; i < size; ++i) pixels[i] = static_cast<std::uint8_t>(i * i / 50);
  return pixels;
}

TEST(TIFFCompress, WritesPicturesThatOthersRead) {
  const struct {
    std::uint32_t color_kind;
    int samples, photometric, extra_samples;
  } cases[] = {
      {0, 1, PHOTOMETRIC_MINISBLACK, 0}, {1, 2, PHOTOMETRIC_MINISBLACK, 1}, {2, 3, PHOTOMETRIC_RGB, 0},
      {3, 4, PHOTOMETRIC_RGB, 1},        {4, 4, PHOTOMETRIC_SEPARATED, 0},
  };
  for (const auto& c : cases) {
    const int row_size = 97 * c.samples;
    const ByteVector pixels = Pattern(static_cast<std::size_t>(row_size) * 301);
    const TIFFHandle tiff = Open(Compress({301, 97, row_size, c.color_kind, 8, {}, 300}, pixels));
    EXPECT_EQ(Pixels(tiff), pixels) << c.color_kind;
    EXPECT_EQ(Tag<std::uint16_t>(tiff, TIFFTAG_PHOTOMETRIC), c.photometric);
    EXPECT_EQ(Tag<std::uint16_t>(tiff, TIFFTAG_COMPRESSION), COMPRESSION_LZW);
    EXPECT_EQ(Tag<std::uint16_t>(tiff, TIFFTAG_RESOLUTIONUNIT), RESUNIT_INCH);
    EXPECT_EQ(Tag<float>(tiff, TIFFTAG_XRESOLUTION), 300);
    // This field has a count and a pointer, so Tag can't fetch it. The array belongs to the
    // handle.
    std::uint16_t count = 0;
    std::uint16_t* kinds = nullptr;
    TIFFGetFieldDefaulted(tiff.get(), TIFFTAG_EXTRASAMPLES, &count, &kinds);
    // An alpha component must be declared as an extra sample. CMYK has four components as well but
    // none that is extra.
    EXPECT_EQ(count, c.extra_samples);
  }
}

TEST(TIFFCompress, BitonalPicturesAreInvertedFaxes) {
  // Ten pixels take two bytes, of which the last six bits are unused. Inverting F0 00 gives 0F FF,
  // and clearing the unused bits leaves 0F C0.
  const TIFFHandle tiff = Open(Compress({2, 10, 2, 0, 1}, {0xF0, 0x00, 0x0F, 0xC0}));
  EXPECT_EQ(Tag<std::uint16_t>(tiff, TIFFTAG_PHOTOMETRIC), PHOTOMETRIC_MINISWHITE);
  EXPECT_EQ(Tag<std::uint16_t>(tiff, TIFFTAG_COMPRESSION), COMPRESSION_CCITTFAX4);
  EXPECT_EQ(Tag<std::uint16_t>(tiff, TIFFTAG_RESOLUTIONUNIT), RESUNIT_NONE);
  EXPECT_EQ(Pixels(tiff), (ByteVector{0x0F, 0xC0, 0xF0, 0x00}));
}

// Our rows have the high byte first. The library hands out numbers of this machine.
TEST(TIFFCompress, Writes16BitSamples) {
  const TIFFHandle tiff = Open(Compress({1, 2, 4, 0, 16}, {0x12, 0x34, 0xAB, 0xCD}));
  const ByteVector pixels = Pixels(tiff);
  std::uint16_t samples[2];
  // Copying the bytes into numbers makes the check independent of the byte order of the machine.
  std::copy(pixels.begin(), pixels.end(), reinterpret_cast<std::uint8_t*>(samples));
  EXPECT_EQ(samples[0], 0x1234);
  EXPECT_EQ(samples[1], 0xABCD);
}

TEST(TIFFCompress, WritesThePalette) {
  const TIFFHandle tiff = Open(Compress({1, 2, 2, 5, 8, {1, 1, 1, 255, 0, 128}}, {1, 0}));
  // The three arrays belong to the handle and must not be freed.
  std::uint16_t *red, *green, *blue;
  ASSERT_TRUE(TIFFGetField(tiff.get(), TIFFTAG_COLORMAP, &red, &green, &blue));
  EXPECT_EQ(red[1], 65535);
  EXPECT_EQ(green[1], 0);
  // TIFF palettes have 16 bits for each colour, so a byte is multiplied by 257: 255 gives 65535
  // and 128 gives 32896.
  EXPECT_NEAR(blue[1], 32896, 1);
  // Entry 2 lies beyond the two that were passed and has to be zero.
  EXPECT_EQ(red[2], 0);
}

// The same LZW data as in PDF files, by another encoder.
TEST(TIFFCompress, OurDecoderReadsTheStrips) {
  // With 819200 bytes of varied data the codes reach their full length and the table has to be
  // restarted.
  const ByteVector pixels = Pattern(std::size_t{8192} * 100);
  const TIFFHandle tiff = Open(Compress({100, 8192, 8192, 0, 8}, pixels));
  ByteVector decoded;
  for (std::uint32_t i = 0; i < TIFFNumberOfStrips(tiff.get()); ++i) {
    ByteVector strip(static_cast<std::size_t>(TIFFRawStripSize(tiff.get(), i)));
    TIFFReadRawStrip(tiff.get(), i, strip.data(), static_cast<tmsize_t>(strip.size()));
    // Each strip is an LZW stream of its own, so each needs a new decoder.
    LZWDecode decoder(Source(strip), 1);
    const ByteVector rows = ReadAll(decoder);
    decoded.insert(decoded.end(), rows.begin(), rows.end());
  }
  EXPECT_EQ(decoded, pixels);
}

// Two RGB pixels need six bytes a row, but the input is a single byte in total.
TEST(TIFFCompress, MissingPixelsAreZero) {
  EXPECT_EQ(Pixels(Open(Compress({2, 2, 1, 2, 8}, {7}))), (ByteVector{7, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0}));
}

TEST(TIFFCompress, ReportsFailures) {
  // An unknown colour kind, and more palette indices than a palette has entries.
  for (const Picture& picture : {Picture{1, 1, 1, 9, 8}, Picture{1, 1, 2, 5, 16}}) {
    try {
      Compress(picture, {0, 0});
      ADD_FAILURE() << picture.color_kind;
    } catch (const Common::Exception& e) {
      EXPECT_EQ(e.GetMessage(), "TIFFCompress: An error occurred while compressing the image");
      // The error carries no line number, so 0 is expected.
      EXPECT_EQ(e.GetLine(), 0);
    }
  }
  // An output that can't seek.
  FlateEncode encoder(std::make_unique<MemoryFilter>(0, false));
  FilterWriter writer(encoder);
  const auto source = Source({0});
  FilterReader reader(*source);
  // A TIFF file can't be written straight through: the header points to a directory whose place is
  // known only later, so the writer has to go back.
  EXPECT_THROW(TIFFCompress(writer, reader, 1, 1, 1, 0, 8), Common::Exception);
}

}  // namespace
}  // namespace flx::Filters::TIF
