/*
 * Encodes small JPEG 2000 files with the library's own encoder, imports them and compares what
 * comes back. The import has to keep the file itself as raw data and also decode it to samples.
 * One test hides the box that names the opacity channel and expects the stored file to have it
 * again; the last one cuts the file short.
 */
#include "Image/JPEG2000Image.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <string_view>

#include "Filters/Raster/JPXDecode.h"
#include "Filters/Raster/JPXEncode.h"
#include "Image/ImageTools.h"

namespace flx::Img {
namespace {

// Makes a picture 16 wide and 8 high with 8-bit interleaved samples, so pixels needs 128 bytes for
// each component.
ByteVector MakeJP2(int color_kind, int component_count, const ByteVector& pixels) {
  const auto source = Filters::Source(pixels);
  Filters::FilterReader reader(*source);
  std::unique_ptr<Filters::Filter> file;
  Filters::JPX::JPXCompress(file, reader, 16, 8, 16 * component_count, color_kind, 0, component_count);
  const auto data = static_cast<Filters::MemoryFilter&>(*file).GetData();
  // The bytes are copied out here because the filter that holds them ends with this function.
  return {data.begin(), data.end()};
}

TEST(JPEG2000Image, KeepsTheFileAndDecodesIt) {
  const struct {
    int color_kind, component_count;
    Image::Color color;
  } cases[] = {{0, 1, Image::e_gray}, {2, 3, Image::e_rgb}, {4, 4, Image::e_cmyk}};
  for (const auto& c : cases) {
    ByteVector pixels;
    // The values wrap at 256, since three components already take 384 bytes. The comparison below
    // is exact, so the encoding has to be lossless.
    for (int i = 0; i < 16 * 8 * c.component_count; ++i) pixels.push_back(static_cast<std::uint8_t>(i));
    const ByteVector file = MakeJP2(c.color_kind, c.component_count, pixels);
    const auto image = Import(file);
    EXPECT_EQ(image->GetImageType(), Image::e_jpeg2000);
    EXPECT_EQ(image->m_width, 16U);
    EXPECT_EQ(image->m_height, 8U);
    EXPECT_EQ(image->m_color, c.color);
    EXPECT_EQ(image->m_bits_per_comp, 8);
    EXPECT_EQ(image->m_comp_num, 0);
    EXPECT_EQ(image->m_xres, 96);
    EXPECT_EQ(Filters::ReadAll(*image->GetRawData()), file);
    // CMYK is delivered as RGB.
    if (c.color != Image::e_cmyk) {
      EXPECT_EQ(Samples(*image), pixels);
    }
  }
}

TEST(JPEG2000Image, TellsViewersWhichChannelIsOpacity) {
  // Kind 3 with four components is RGB plus opacity.
  const ByteVector file = MakeJP2(3, 4, ByteVector(16 * 8 * 4, 200));
  ByteVector silent = file;
  const std::string_view name = "cdef";
  // Changing one letter of the box name keeps all lengths, so the rest of the file still parses.
  // The assertion guards the write through the iterator.
  const auto place = std::search(silent.begin(), silent.end(), name.begin(), name.end());
  ASSERT_NE(place, silent.end());
  // No reader knows such a box.
  *place = 'x';
  const auto image = Import(silent);
  EXPECT_TRUE(image->m_has_alpha);
  const auto stored = Filters::ReadAll(*image->GetRawData());
  EXPECT_NE(std::search(stored.begin(), stored.end(), name.begin(), name.end()), stored.end());
  Filters::JPXDecode opacity(Filters::Source(stored), 0, false, 8, false);
  // The channel is chosen before the first read; the result then has one byte per pixel, 128 in
  // all.
  opacity.SelectChannels(Filters::JPXDecode::Channels::e_opacity);
  EXPECT_EQ(Filters::ReadAll(opacity), ByteVector(16 * 8, 200));
}

TEST(JPEG2000ImageHostile, CutFiles) {
  const ByteVector file = MakeJP2(0, 1, ByteVector(128));
  // Eight bytes are enough to recognise the format, so these files fail with an exception. The 7
  // bytes below are one short of that and give null, as other data does.
  for (const std::ptrdiff_t size : {8, 12, 50})
    EXPECT_EQ(ImportError({file.begin(), file.begin() + size}), "JPEG2000: failed to get image parameters");
  EXPECT_EQ(Import({}), nullptr);
  EXPECT_EQ(Import({'B'}), nullptr);
  EXPECT_EQ(Import({0, 0, 0, 12, 'j', 'P', ' '}), nullptr);
}

}  // namespace
}  // namespace flx::Img
