/*
 * Compresses small generated pictures, decodes them again and compares the pixels within a
 * tolerance, as JPEG is lossy. Shades makes the pixels, Compress turns them into a file, and
 * Decode reads it back in chunks of a chosen size. Other tests patch or cut such a file, at places
 * given by the JPEG format, to check headers, damaged data and excessive demands. Where colours
 * must be stored as given, a file is made with libjpeg directly.
 */
#include <gtest/gtest.h>

#include <cstdio>
#include <cstdlib>

#include <jpeglib.h>

#include "Common/Exception.h"
#include "Filters/CodecTestTools.h"
#include "Filters/Codecs/Flate.h"
#include "Filters/Raster/DCTDecode.h"
#include "Filters/Raster/JPEGCompress.h"

namespace flx::Filters {
namespace {

struct Picture {
  int height, width, color_kind;
  int quality = -1;
  double dpi = 0;
  bool progressive = false;
};

int Components(const Picture& picture) { return picture.color_kind == 0 ? 1 : picture.color_kind + 2; }

ByteVector Compress(const Picture& picture, const ByteVector& pixels) {
  const auto source = Source(pixels, 100);
  FilterReader reader(*source);
  MemoryFilter output(0, false);
  JPEG::JPEGCompress(output, reader, picture.height, picture.width, picture.width * Components(picture),
                     picture.color_kind, picture.quality, picture.dpi, picture.progressive);
  return {output.GetData().begin(), output.GetData().end()};
}

ByteVector Decode(const ByteVector& file, int color_transform = -1, std::size_t chunk_size = 1000) {
  DCTDecode decoder(Source(file, chunk_size), color_transform);
  return ReadAll(decoder);
}

// Soft enough for JPEG to keep.
ByteVector Shades(const Picture& picture) {
  const int row_size = picture.width * Components(picture);
  ByteVector pixels;
  for (int i = 0; i < picture.height * row_size; ++i) {
    // Column plus row gives a gentle slope: with 99 bytes in a row, byte 5 of row 2 is 7. Sums
    // above 255 wrap around in wide pictures.
    pixels.push_back(static_cast<std::uint8_t>(i % row_size + i / row_size));
  }
  return pixels;
}

int LargestDifference(const ByteVector& a, const ByteVector& b) {
  // Two bytes differ by 255 at most, so a wrong size fails each tolerance used here.
  if (a.size() != b.size()) return 1000;
  int difference = 0;
  for (std::size_t i = 0; i < a.size(); ++i) difference = std::max(difference, std::abs(a[i] - b[i]));
  return difference;
}

TEST(JPEG, ReadsWhatItWrites) {
  for (const int color_kind : {0, 1, 2}) {
    for (const bool progressive : {false, true}) {
      const Picture picture{40, 33, color_kind, 95, 0, progressive};
      const ByteVector pixels = Shades(picture);
      const ByteVector file = Compress(picture, pixels);
      // Small chunks split markers and headers, so the decoder has to resume in the middle of
      // them. The 33 columns also leave a partial block.
      for (const std::size_t chunk_size : {2, 7, 100000}) {
        EXPECT_LT(LargestDifference(Decode(file, -1, chunk_size), pixels), 25)
            << color_kind << ", " << chunk_size;
      }
    }
  }
}

TEST(JPEG, TakesTheGivenHeightWhereTheHeaderHasNone) {
  const Picture picture{40, 33, 1};
  ByteVector file = Compress(picture, Shades(picture));
  const ByteVector whole = Decode(file), frame = {0xFF, 0xC0};
  // The baseline frame header is the marker FF C0, two bytes of length and one of precision; the
  // height follows at offset 5, high byte first.
  const auto height = std::search(file.begin(), file.end(), frame.begin(), frame.end()) + 5;
  // A stated height of 40 wins over the given 7; with 0 or 0xFFFF stated, the given 40 is used.
  const struct { int stated, given; } cases[] = {{40, 7}, {0, 40}, {0xFFFF, 40}};
  for (const auto& c : cases) {
    height[0] = static_cast<std::uint8_t>(c.stated >> 8);
    height[1] = static_cast<std::uint8_t>(c.stated);
    DCTDecode decoder(Source(file, 7), -1, c.given);
    EXPECT_EQ(ReadAll(decoder), whole) << c.stated;
  }
}

TEST(JPEG, QualityAndResolution) {
  const auto compress = [](int quality, double dpi = 0) {
    const Picture picture{16, 16, 1, quality, dpi};
    return Compress(picture, Shades(picture));
  };
  // Quality is clamped to the range 1 to 100, and -1 stands for 75.
  EXPECT_EQ(compress(0), compress(1));
  EXPECT_EQ(compress(120), compress(100));
  EXPECT_EQ(compress(-1), compress(75));
  EXPECT_NE(compress(74), compress(75));
  // The JFIF header: version 1.1, unit, X and Y density.
  const auto density = [&](double dpi) {
    const ByteVector file = compress(-1, dpi);
    // Two markers, the length, "JFIF" with its null and the version take 2 + 2 + 2 + 5 + 2 = 13
    // bytes before the unit.
    return ByteVector(file.begin() + 13, file.begin() + 18);
  };
  // The fraction is dropped: 300 is 1 * 256 + 44. Without a resolution the unit is 0 with a ratio
  // of 1 to 1, and 1e9 is capped at 65535.
  EXPECT_EQ(density(300.7), (ByteVector{1, 300 >> 8, 300 & 255, 300 >> 8, 300 & 255}));
  EXPECT_EQ(density(0), (ByteVector{0, 0, 1, 0, 1}));
  EXPECT_EQ(density(1e9), (ByteVector{1, 255, 255, 255, 255}));
}

// One 8x8 block of a colour, stored without any transform.
ByteVector Untransformed(const ByteVector& color, bool adobe_marker) {
  jpeg_compress_struct jpeg{};
  jpeg_error_mgr errors;
  jpeg.err = jpeg_std_error(&errors);
  jpeg_create_compress(&jpeg);
  unsigned char* data = nullptr;
  unsigned long size = 0;
  jpeg_mem_dest(&jpeg, &data, &size);
  jpeg.image_width = jpeg.image_height = 8;
  jpeg.input_components = static_cast<int>(color.size());
  jpeg.in_color_space = color.size() == 3 ? JCS_RGB : JCS_CMYK;
  jpeg_set_defaults(&jpeg);
  // The same space in and out means no conversion. This has to follow jpeg_set_defaults, which
  // picks YCbCr for RGB, and to precede write_Adobe_marker, which it sets itself.
  jpeg_set_colorspace(&jpeg, jpeg.in_color_space);
  jpeg.write_Adobe_marker = adobe_marker;
  jpeg_set_quality(&jpeg, 100, TRUE);
  jpeg_start_compress(&jpeg, TRUE);
  ByteVector pixels;
  for (int i = 0; i < 8; ++i) pixels.insert(pixels.end(), color.begin(), color.end());
  JSAMPROW row = pixels.data();
  for (int i = 0; i < 8; ++i) jpeg_write_scanlines(&jpeg, &row, 1);
  jpeg_finish_compress(&jpeg);
  jpeg_destroy_compress(&jpeg);
  // jpeg_mem_dest allocates the output, and data and size are settled once compression is
  // finished. Destroying the compressor doesn't free that memory, so it is copied and freed here.
  ByteVector file(data, data + size);
  std::free(data);
  return file;
}

TEST(DCTDecode, ChoosesTheColorTransform) {
  // Y 200, Cb 50, Cr 100 is RGB 161, 247, 62.
  const ByteVector rgb{200, 50, 100}, cmyk{200, 50, 100, 40};
  // Three components are taken as YCbCr and four as CMYK; color_transform can change that unless
  // the file has an Adobe marker, here one that says no transform. With four components the
  // transform yields inverted RGB, 255 - 161 = 94 first, and leaves the 40 alone.
  const struct {
    const char* name;
    ByteVector stored;
    bool adobe_marker;
    int color_transform;
    ByteVector color;
  } cases[] = {
      {"3 components are YCbCr", rgb, false, -1, {161, 247, 62}},
      {"3 components, transform 1", rgb, false, 1, {161, 247, 62}},
      {"3 components, transform 0", rgb, false, 0, rgb},
      {"an Adobe marker decides", rgb, true, 1, rgb},
      {"4 components are CMYK", cmyk, false, -1, cmyk},
      {"4 components, transform 1", cmyk, false, 1, {255 - 161, 255 - 247, 255 - 62, 40}},
      {"4 components, Adobe marker", cmyk, true, 1, cmyk},
  };
  for (const auto& c : cases) {
    ByteVector pixels = Decode(Untransformed(c.stored, c.adobe_marker), c.color_transform);
    // The 64 pixels are alike, so the first one is enough.
    pixels.resize(c.color.size());
    EXPECT_LE(LargestDifference(pixels, c.color), 2) << c.name;
  }
}

TEST(DCTDecode, SkipsWhatStandsBeforeTheImageAndKeepsWhatFollows) {
  const Picture picture{8, 8, 0};
  ByteVector file = Compress(picture, Shades(picture));
  const ByteVector pixels = Decode(file);
  // The 0xFF followed by 'x' isn't the start of an image and must be skipped as well.
  file.insert(file.begin(), {'\n', 0xFF, 'x'});
  file.insert(file.end(), {'e', 'n', 'd'});
  DCTDecode decoder(Source(file, 10000));
  EXPECT_EQ(ReadAll(decoder), pixels);
  // One chunk held the whole file, so the decoder has to return the bytes it got but didn't use.
  EXPECT_EQ(ReadText(*decoder.GetAttachedFilter()), "end");
}

TEST(JPEG, GivesUpWhenCancelled) {
  const Picture picture{40, 33, 1, 95, 0, true};
  DCTDecode decoder(Source(Compress(picture, Shades(picture)), 1000), -1);
  const std::atomic<bool> cancel = true;
  decoder.SetCancelFlag(&cancel);
  EXPECT_THROW(decoder.Size(), Common::Exception);
}

TEST(DCTDecodeHostile, ACutImageHasAllItsRows) {
  for (const bool progressive : {false, true}) {
    const Picture picture{300, 300, 1, 95, 0, progressive};
    ByteVector file = Compress(picture, Shades(picture));
    file.resize(file.size() - 1000);  // inside the last scan
    // Rows lost with the cut must still be delivered; their contents aren't compared.
    EXPECT_EQ(Decode(file).size(), 300U * 300 * 3);
  }
}

TEST(DCTDecodeHostile, OtherDataThrowOnceAndThenEnd) {
  for (const char* data : {"", "x", "no picture at all"}) {
    DCTDecode decoder(Source(Bytes(data)));
    try {
      decoder.Size();
      ADD_FAILURE() << data;
    } catch (const Common::Exception& e) {
      EXPECT_EQ(e.GetMessage().substr(0, 16), "Not a JPEG file:");
      EXPECT_EQ(e.GetFunction(), "flx::Filters::DCTDecode::Initialize");
      EXPECT_EQ(e.GetSourceFile(), "DCTDecode");
    }
    // After the failure the decoder counts as ended and doesn't throw again.
    EXPECT_EQ(decoder.Size(), 0U);
  }
}

// A progressive image needs memory for all its pixels before the first row comes out.
TEST(DCTDecodeHostile, RefusesATinyFileThatAsksForGigabytes) {
  const Picture picture{16, 16, 1, 75, 0, true};
  ByteVector file = Compress(picture, Shades(picture));
  const std::uint8_t frame[] = {0xFF, 0xC2, 0, 17, 8, 0, 16, 0, 16};
  const auto header = std::search(file.begin(), file.end(), std::begin(frame), std::end(frame));
  ASSERT_NE(header, file.end());
  // Height and width become 0xFEFE = 65278 each, about 4.26 billion pixels, yet below libjpeg's
  // own limit of 65500.
  std::fill(header + 5, header + 9, std::uint8_t{0xFE});
  EXPECT_THROW(Decode(file), Common::Exception);
}

TEST(DCTDecodeHostile, RefusesEndlessScans) {
  const Picture picture{8, 8, 0, 75, 0, true};
  ByteVector file = Compress(picture, Shades(picture));
  const std::uint8_t scan_marker[] = {0xFF, 0xDA};
  const auto last_scan =
      std::find_end(file.begin(), file.end() - 2, std::begin(scan_marker), std::end(scan_marker));
  // Copied to a vector of its own, as changing file invalidates iterators into it. The last two
  // bytes are the end marker, which has to go so that the added scans are read.
  const ByteVector scan(last_scan, file.end() - 2);
  file.resize(file.size() - 2);
  for (int i = 0; i < 200; ++i) file.insert(file.end(), scan.begin(), scan.end());
  try {
    Decode(file);
    FAIL();
  } catch (const Common::Exception& e) {
    EXPECT_EQ(e.GetMessage(), "Too many scans");
  }
}

TEST(JPEG, ReportsFailures) {
  // No rows, a width above what JPEG can hold, a negative width and an unknown color_kind.
  const Picture cases[] = {{0, 8, 0}, {8, 70000, 0}, {8, -1, 0}, {8, 8, 7}};
  for (const Picture& picture : cases) {
    try {
      Compress(picture, {});
      ADD_FAILURE() << picture.height << " x " << picture.width;
    } catch (const Common::Exception& e) {
      EXPECT_EQ(e.GetMessage(), "An error encountered during JPEG compression");
      EXPECT_EQ(e.GetCondition(), "!err");
      EXPECT_EQ(e.GetFunction(), "flx::Filters::JPEG::JPEGCompress");
    }
  }
  // An output without room.
  FlateEncode finished(std::make_unique<MemoryFilter>(0, false));
  // After Flush the encoder accepts nothing more, so even a valid picture of one pixel fails for
  // lack of room.
  finished.Flush();
  const auto source = Source({0});
  FilterReader reader(*source);
  EXPECT_THROW(JPEG::JPEGCompress(finished, reader, 1, 1, 1, 0), Common::Exception);
}

}  // namespace
}  // namespace flx::Filters
