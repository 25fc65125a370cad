/*
 * Writes GIF files with giflib and checks the first picture of each after import. The palette is
 * chosen so that the index of a pixel can be read back from its red sample, which lets the tests
 * compare short lists of indexes instead of colors. Places that the picture leaves open, by its
 * position, by transparency or by a lack of data, are expected to be white. Cut files are refused
 * if they end before the pixel data.
 */
#include "Image/GIFImage.h"

#include <gif_lib.h>
#include <gtest/gtest.h>

#include "Image/ImageTools.h"

namespace flx::Img {
namespace {

struct Frame {
  int left, top, width, height;
  std::vector<GifPixelType> indexes;
  bool is_interlaced = false;
  int transparent_color = NO_TRANSPARENT_COLOR;
};

// Entry i of the palette is (10 i, 10 i + 1, 10 i + 2).
ByteVector MakeGIF(int width, int height, const std::vector<Frame>& frames) {
  ByteVector file;
  // giflib hands back the first argument of EGifOpen as UserData. The callback must return the
  // number of bytes it took, since a smaller number counts as a failed write.
  const auto write = [](GifFileType* writer, const GifByteType* bytes, int size) {
    auto& out = *static_cast<ByteVector*>(writer->UserData);
    out.insert(out.end(), bytes, bytes + size);
    return size;
  };
  GifFileType* const gif = EGifOpen(&file, write, nullptr);
  GifColorType colors[16];
  for (int i = 0; i < 16; ++i) {
    const auto value = static_cast<GifByteType>(10 * i);
    colors[i] = {value, static_cast<GifByteType>(value + 1), static_cast<GifByteType>(value + 2)};
  }
  ColorMapObject* const map = GifMakeMapObject(16, colors);
  EGifPutScreenDesc(gif, width, height, 8, 0, map);
  // The writer has made its own copy of the map by now.
  GifFreeMapObject(map);
  for (const Frame& frame : frames) {
    // A control block applies to the picture that follows it, so it has to be written before the
    // descriptor.
    const GraphicsControlBlock control = {DISPOSAL_UNSPECIFIED, false, 0, frame.transparent_color};
    GifByteType extension[4];
    EGifGCBToExtension(&control, extension);
    EGifPutExtension(gif, GRAPHICS_EXT_FUNC_CODE, 4, extension);
    EGifPutImageDesc(gif, frame.left, frame.top, frame.width, frame.height, frame.is_interlaced, nullptr);
    // EGifPutLine wants pixels that it may change, hence the copy.
    std::vector<GifPixelType> indexes = frame.indexes;
    GifPixelType* row = indexes.data();
    // The writer does not reorder rows. For an interlaced frame the indexes must already be in the
    // order of the file.
    for (int y = 0; y < frame.height; ++y, row += frame.width) EGifPutLine(gif, row, frame.width);
  }
  // Closing writes the last byte of the file and frees the writer.
  EGifCloseFile(gif, nullptr);
  return file;
}

// The red of each pixel, over 10. White gives 25.
std::vector<int> Indexes(const Image& image) {
  const ByteVector samples = Samples(image);
  std::vector<int> indexes;
  for (std::size_t i = 0; i + 2 < samples.size(); i += 3) {
    indexes.push_back(samples[i] / 10);
    // Palette colors have a blue 2 above their red, black and white do not. Entry 0 would fail
    // this check, so the pictures use entries 1 to 15 only.
    const bool is_of_palette = samples[i] != 0 && samples[i] != 255;
    EXPECT_EQ(samples[i] + (is_of_palette ? 2 : 0), samples[i + 2]);
  }
  return indexes;
}

TEST(GIFImage, DecodesTheFirstPicture) {
  // An interlaced file stores rows 0 and 8, then 4, then 2 and 6, then the odd ones. Rows 1 to 9
  // of the file thus end up as 1, 6, 4, 7, 3, 8, 5, 9, 2. A picture that sticks out makes the
  // result larger than the screen: one of 2 by 1 at top 1 gives 2 by 2.
  const struct {
    const char* name;
    ByteVector file;
    std::uint32_t width, height;
    std::vector<int> indexes;
  } cases[] = {
      {"two frames", MakeGIF(2, 1, {{0, 0, 2, 1, {1, 2}}, {0, 0, 2, 1, {3, 4}}}), 2, 1, {1, 2}},
      {"smaller than the screen", MakeGIF(3, 2, {{1, 1, 2, 1, {1, 2}}}), 3, 2, {25, 25, 25, 25, 1, 2}},
      {"larger than the screen", MakeGIF(1, 1, {{0, 1, 2, 1, {1, 2}}}), 2, 2, {25, 25, 1, 2}},
      {"transparent", MakeGIF(4, 1, {{0, 0, 3, 1, {1, 2, 1}, false, 1}}), 4, 1, {25, 2, 25, 25}},
      {"interlaced",
       MakeGIF(1, 9, {{0, 0, 1, 9, {1, 2, 3, 4, 5, 6, 7, 8, 9}, true}}),
       1,
       9,
       {1, 6, 4, 7, 3, 8, 5, 9, 2}},
  };
  for (const auto& c : cases) {
    const auto image = Import(c.file);
    EXPECT_EQ(image->GetImageType(), Image::e_gif);
    EXPECT_EQ(image->m_width, c.width) << c.name;
    EXPECT_EQ(image->m_height, c.height) << c.name;
    EXPECT_EQ(image->m_color, Image::e_rgb);
    EXPECT_EQ(image->m_comp_num, 3);
    EXPECT_EQ(Indexes(*image), c.indexes) << c.name;
    EXPECT_EQ(Filters::ReadAll(*image->GetRawData()), c.file);
  }
}

TEST(GIFImageHostile, CutFiles) {
  // Noise keeps the coded data long, so that half of the file still ends inside it.
  std::vector<GifPixelType> noise(4096);
  for (std::size_t i = 0; i < noise.size(); ++i) noise[i] = static_cast<GifPixelType>(1 + i * i / 7 % 15);
  const ByteVector file = MakeGIF(64, 64, {{0, 0, 64, 64, noise}});
  const auto cut = [&](std::size_t size) {
    return ByteVector(file.begin(), file.begin() + static_cast<std::ptrdiff_t>(size));
  };
  // The signature and screen take 13 bytes, the palette 48 and the control block 8. The cuts fall
  // into the signature, into the screen, right behind it, into the palette and into the picture's
  // descriptor.
  for (const std::size_t size : {3, 12, 13, 60, 75})
    EXPECT_EQ(ImportError(cut(size)), "GIF decoding failed!") << size;
  const std::vector<int> indexes = Indexes(*Import(cut(file.size() / 2)));
  EXPECT_EQ(indexes[64], noise[64]);
  EXPECT_EQ(indexes.back(), 25) << "as white as paper";
  // Without the end of the data all of the picture is there.
  EXPECT_EQ(Indexes(*Import(cut(file.size() - 2))).back(), noise.back());
}

TEST(GIFImageHostile, HugeScreens) {
  ByteVector file = MakeGIF(1, 1, {{0, 0, 1, 1, {1}}});
  // Bytes 6 to 9 are the width and height of the screen, which become 65,535 each: more than 4
  // billion pixels for a file with one.
  std::fill(file.begin() + 6, file.begin() + 10, std::uint8_t{0xFF});
  EXPECT_EQ(ImportError(file), "GIF decoding failed!");
}

}  // namespace
}  // namespace flx::Img
