/*
 * Checks PNGCompress by reading its files back in two ways: with libpng's own reader, and by
 * taking chunks out and passing them to this library's Flate and predictor decoders. Compress runs
 * a Picture and its pixels through memory, and Gradient supplies pixels for the larger pictures.
 * The remaining tests cover palettes, resolution, short input, errors and the palette for images
 * of two colours.
 */
#include "Filters/Raster/PNGCompress.h"

#include <gtest/gtest.h>
#include <png.h>

#include <cstring>

#include "Common/Exception.h"
#include "Filters/CodecTestTools.h"
#include "Filters/Codecs/Flate.h"
#include "Filters/Codecs/Predictors.h"

namespace flx::Filters::PNG {
namespace {

// Rows of the input are row_stride bytes apart, which may differ from what the width needs. The
// members with defaults may be left out of a braced list.
struct Picture {
  int height, width, row_stride, color_mode, bit_depth;
  ByteVector palette{}, transparency{};
  double dpi = 0;
};

ByteVector Compress(const Picture& picture, const ByteVector& pixels) {
  const auto source = Source(pixels, 100);
  FilterReader reader(*source);
  MemoryFilter output(0, false);
  FilterWriter writer(output);
  PNGCompress(writer, reader, picture.height, picture.width, picture.row_stride, picture.color_mode,
              picture.bit_depth, picture.palette, picture.dpi, picture.transparency);
  return {output.GetData().begin(), output.GetData().end()};
}

ByteVector DecodeWithLibpng(const ByteVector& file, png_uint_32 format) {
  png_image image{};
  // libpng requires a cleared structure with the version set before reading begins.
  image.version = PNG_IMAGE_VERSION;
  EXPECT_TRUE(png_image_begin_read_from_memory(&image, file.data(), file.size())) << image.message;
  // Beginning to read fills in the format of the file. Replacing it afterwards asks for a
  // conversion, and the size of the buffer below depends on it.
  image.format = format;
  ByteVector pixels(PNG_IMAGE_SIZE(image));
  EXPECT_TRUE(png_image_finish_read(&image, nullptr, pixels.data(), 0, nullptr)) << image.message;
  return pixels;
}

// The data of all chunks of a kind.
ByteVector Chunks(const ByteVector& file, const char* type) {
  ByteVector data;
  // A PNG file has 8 bytes of signature, then chunks of a length, a type, the data and a checksum.
  // Everything but the data takes 12 bytes, so a chunk with 9 bytes of data moves i by 21.
  for (std::size_t i = 8; i + 12 <= file.size();) {
    const std::size_t size = file[i] << 24 | file[i + 1] << 16 | file[i + 2] << 8 | file[i + 3];
    if (!std::memcmp(&file[i + 4], type, 4)) data.insert(data.end(), &file[i + 8], &file[i + 8] + size);
    i += size + 12;
  }
  return data;
}

// Smooth with some noise, so that libpng chooses every kind of row filter.
ByteVector Gradient(std::size_t size, std::size_t row_size) {
  ByteVector pixels(size);
  for (std::size_t i = 0; i < size; ++i) {
    const std::size_t x = i % row_size, y = i / row_size;
    // The noise grows with y % 5: rows 0, 5, 10 have none, and row 4 has values from 0 to 4.
    pixels[i] = static_cast<std::uint8_t>((x * (y % 7) + y * y) / 3 + (x * 31 + y * 17) % (1 + y % 5));
  }
  return pixels;
}

TEST(PNGCompress, WritesPicturesThatOthersRead) {
  const struct {
    int color_mode, components;
    png_uint_32 format;
  } cases[] = {
      {0, 1, PNG_FORMAT_GRAY}, {1, 2, PNG_FORMAT_GA}, {2, 3, PNG_FORMAT_RGB}, {3, 4, PNG_FORMAT_RGBA}};
  for (const auto& c : cases) {
    const int row_size = 53 * c.components;
    const ByteVector pixels = Gradient(static_cast<std::size_t>(row_size) * 61, row_size);
    const ByteVector file = Compress({61, 53, row_size, c.color_mode, 8}, pixels);
    EXPECT_EQ(DecodeWithLibpng(file, c.format), pixels) << c.color_mode;
  }
}

// The rows of a PNG file are what PDF's PNG predictors decode.
TEST(PNGCompress, OurDecodersReadTheRows) {
  const struct {
    int color_mode, components, bit_depth;
  } cases[] = {{0, 1, 8}, {0, 1, 16}, {1, 2, 16}, {2, 3, 8}, {2, 3, 16}, {3, 4, 8}, {3, 4, 16}};
  for (const auto& c : cases) {
    // The size is in bytes: 67 pixels of 2 components with 16 bits take 67 * 2 * 16 / 8 = 268.
    const int row_size = 67 * c.components * c.bit_depth / 8;
    const ByteVector pixels = Gradient(static_cast<std::size_t>(row_size) * 101, row_size);
    // The compressed data may be spread over several chunks but is one stream, so the chunks are
    // joined before decoding.
    const ByteVector rows = Chunks(Compress({101, 67, row_size, c.color_mode, c.bit_depth}, pixels), "IDAT");
    PNGPredictorDecode decoder(std::make_unique<FlateDecode>(Source(rows)), 67, c.components, c.bit_depth);
    EXPECT_EQ(ReadAll(decoder), pixels) << c.components << " components of " << c.bit_depth << " bits";
  }
}

TEST(PNGCompress, WritesPaletteAndTransparency) {
  const Picture picture{1, 4, 1, 4, 2, {1, 2, 3, 4, 5, 6, 7, 8, 9}, {10, 255, 0}};
  // Two bits for each pixel, from the highest down: 00, 01, 10, 00 are the entries 0, 1, 2 and 0.
  // The last pixel therefore looks like the first.
  const ByteVector file = Compress(picture, {0b00011000});
  EXPECT_EQ(Chunks(file, "PLTE"), picture.palette);
  EXPECT_EQ(Chunks(file, "tRNS"), picture.transparency);
  EXPECT_EQ(DecodeWithLibpng(file, PNG_FORMAT_RGBA),
            (ByteVector{1, 2, 3, 10, 4, 5, 6, 255, 7, 8, 9, 0, 1, 2, 3, 10}));
}

TEST(PNGCompress, WritesTheResolution) {
  // 72 dots an inch are 2835 (0x0B13) a metre.
  EXPECT_EQ(Chunks(Compress({1, 1, 1, 0, 8, {}, {}, 72}, {0}), "pHYs"),
            (ByteVector{0, 0, 0x0B, 0x13, 0, 0, 0x0B, 0x13, 1}));
  // Without a resolution the chunk is still there, with zeros in its nine bytes.
  EXPECT_EQ(Chunks(Compress({1, 1, 1, 0, 8, {}, {}, 0}, {0}), "pHYs"), ByteVector(9));
}

// The bytes 7 and 8 become the first bytes of the first two rows, and the third row has no input
// at all.
TEST(PNGCompress, MissingPixelsAreZero) {
  // Rows of one byte where the picture needs three, and too few of them.
  EXPECT_EQ(DecodeWithLibpng(Compress({3, 1, 1, 2, 8}, {7, 8}), PNG_FORMAT_RGB),
            (ByteVector{7, 0, 0, 8, 0, 0, 0, 0, 0}));
}

TEST(PNGCompress, ReportsFailures) {
  // A height of 0, a depth of 3 bits and a palette picture without a palette.
  for (const Picture& bad : {Picture{0, 1, 1, 0, 8}, Picture{1, 1, 1, 0, 3}, Picture{1, 1, 1, 4, 8}}) {
    try {
      Compress(bad, {0});
      ADD_FAILURE() << bad.height << ", " << bad.bit_depth;
    } catch (const Common::Exception& e) {
      EXPECT_EQ(e.GetMessage(), "Error in PNG module");
      EXPECT_EQ(e.GetCondition(), "false");
    }
  }
}

// An exception thrown by the output has to pass through the compression unchanged. Its message
// differs from the general one that ReportsFailures expects.
TEST(PNGCompress, KeepsTheReasonWhenTheOutputFails) {
  FlateEncode finished(std::make_unique<MemoryFilter>(0, false));
  // The encoder is finished before the PNG is written, so it can't accept more data.
  finished.Flush();
  FilterWriter writer(finished);
  const auto source = Source({0});
  FilterReader reader(*source);
  try {
    PNGCompress(writer, reader, 1, 1, 1, 0, 8);
    FAIL();
  } catch (const Common::Exception& e) {
    EXPECT_EQ(e.GetMessage(), "Output stream is corrupt");
  }
}

TEST(PNGCompress, TwoColorPalette) {
  const std::uint8_t red[] = {200, 10, 0};
  // Without as_gray the chosen entry has the colour and is opaque, and the other is white and
  // transparent. No colour means black. With as_gray both entries are white, and the brightness of
  // the colour goes into the transparency of the chosen one.
  const struct {
    const std::uint8_t* color;
    bool use_entry_1, as_gray;
    ByteVector transparency, palette;
  } cases[] = {
      {red, true, false, {0, 255}, {255, 255, 255, 200, 10, 0}},
      {nullptr, false, false, {255, 0}, {0, 0, 0, 255, 255, 255}},
      {red, false, true, {66, 0}, {255, 255, 255, 255, 255, 255}},  // 60 + 5.9
      {nullptr, true, true, {0, 0}, {255, 255, 255, 255, 255, 255}},
  };
  for (const auto& c : cases) {
    // Starting at 1 shows that the zeros are written too.
    std::array<std::uint8_t, 2> transparency{1, 1};
    std::array<std::uint8_t, 6> palette{};
    MakeTwoColorPalette(transparency, palette, c.color, c.use_entry_1, c.as_gray);
    EXPECT_EQ(ByteVector(transparency.begin(), transparency.end()), c.transparency);
    EXPECT_EQ(ByteVector(palette.begin(), palette.end()), c.palette);
  }
}

}  // namespace
}  // namespace flx::Filters::PNG
