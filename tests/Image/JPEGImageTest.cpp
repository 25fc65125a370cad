/*
 * Compresses a flat 16 x 8 picture, patches its header or inserts segments by hand, and checks
 * what the import makes of it. The resolution can come from the JFIF density or from an Exif
 * segment, and SetJPEGResolution rewrites the first and removes the second. The helpers rely on
 * fixed offsets in the JFIF header that the encoder writes right after the start marker, so they
 * fit files from MakeJPEG and not just any JPEG.
 */
#include "Image/JPEGImage.h"

#include <gtest/gtest.h>

#include "Filters/Raster/JPEGCompress.h"
#include "Image/ImageTools.h"

namespace flx::Img {
namespace {

using namespace std::string_view_literals;

ByteVector MakeJPEG(int color_kind = 1, bool progressive = false) {
  // 512 bytes are 16 * 8 * 4, enough for the largest case with four components; smaller ones leave
  // some unread.
  const auto source = Filters::Source(ByteVector(512, 100));
  Filters::FilterReader reader(*source);
  Filters::MemoryFilter output(0, false);
  const int sample_count = color_kind == 0 ? 1 : color_kind + 2;
  // The height comes before the width here, the other way round than in JPXCompress.
  Filters::JPEG::JPEGCompress(output, reader, 8, 16, 16 * sample_count, color_kind, 75, 72, progressive);
  return {output.GetData().begin(), output.GetData().end()};
}

void SetDensity(ByteVector& file, std::uint8_t unit, std::uint8_t x, std::uint8_t y) {
  // Byte 13 follows the start marker (2), the APP0 marker and length (4), the name (5) and the
  // version (2). The densities are big-endian numbers of 2 bytes whose high byte stays 0, so 255
  // is the most that fits.
  const std::uint8_t density[] = {unit, 0, x, 0, y};
  std::copy(std::begin(density), std::end(density), file.begin() + 13);
}

struct Rational {
  std::uint32_t numerator, denominator;
};

// An Exif segment with a resolution. The unit is 2 for inches and 3 for centimetres.
ByteVector MakeExif(Rational xres, Rational yres, std::uint32_t unit, bool is_little) {
  // Both functions share one signature, so the byte order is picked once for the whole directory.
  const auto add = is_little ? AppendLittle : AppendBig;
  ByteVector exif;
  // The literals need the sv suffix: a plain C string would end at the zero byte.
  Append(exif, is_little ? "II*\0"sv : "MM\0*"sv);
  add(exif, 8, 4);
  add(exif, 3, 2);
  const auto add_entry = [&](std::uint32_t tag, std::uint32_t type, std::uint32_t value, int value_size) {
    add(exif, tag, 2);
    add(exif, type, 2);
    add(exif, 1, 4);
    add(exif, value, value_size);
    // A short value sits at the front of its 4-byte field in both byte orders, so the filling goes
    // behind it.
    exif.insert(exif.end(), static_cast<std::size_t>(4 - value_size), 0);
  };
  // Offsets count from the byte order mark: 8 for the header, 2 for the count and 3 * 12 for the
  // entries put the first fraction at 46 and the second at 54.
  add_entry(282, 5, 46, 4);
  add_entry(283, 5, 54, 4);
  add_entry(296, 3, unit, 2);
  for (const Rational& value : {xres, yres}) {
    add(exif, value.numerator, 4);
    add(exif, value.denominator, 4);
  }
  ByteVector segment = {0xFF, 0xE1};
  // The length covers its own 2 bytes and the 6 of the name, but not the marker. Segment lengths
  // are big-endian even when the Exif data is not.
  AppendBig(segment, static_cast<std::uint32_t>(exif.size() + 8), 2);
  Append(segment, "Exif\0\0"sv);
  segment.insert(segment.end(), exif.begin(), exif.end());
  return segment;
}

ByteVector WithSegment(ByteVector file, const ByteVector& segment) {
  file.insert(file.begin() + 20, segment.begin(), segment.end());  // after the JFIF header
  return file;
}

TEST(JPEGImage, KeepsTheFileAndDecodesIt) {
  const struct {
    int color_kind;
    Image::Color color;
    std::uint16_t comp_num;
  } cases[] = {{0, Image::e_gray, 1}, {1, Image::e_rgb, 3}, {2, Image::e_cmyk, 4}};
  for (const auto& c : cases) {
    const ByteVector file = MakeJPEG(c.color_kind);
    const auto image = Import(file);
    EXPECT_EQ(image->GetImageType(), Image::e_jpeg);
    EXPECT_EQ(image->m_color, c.color);
    EXPECT_EQ(image->m_comp_num, c.comp_num);
    EXPECT_EQ(image->m_width, 16U);
    EXPECT_EQ(image->m_height, 8U);
    EXPECT_EQ(image->m_bits_per_comp, 8);
    EXPECT_EQ(Filters::ReadAll(*image->GetRawData()), file);
    // The samples can only be counted, as JPEG does not promise to return the exact values.
    EXPECT_EQ(Samples(*image).size(), 16U * 8 * c.comp_num);
    EXPECT_EQ(ReadJPEGFrame(file).component_count, c.comp_num);
  }
  EXPECT_FALSE(IsProgressiveJPEG(MakeJPEG()));
  EXPECT_TRUE(IsProgressiveJPEG(MakeJPEG(1, true)));
}

TEST(JPEGImage, ReadsTheResolution) {
  const auto density = [](std::uint8_t unit, std::uint8_t x, std::uint8_t y) {
    ByteVector file = MakeJPEG();
    SetDensity(file, unit, x, y);
    return file;
  };
  const auto exif = [](Rational xres, Rational yres, std::uint32_t unit, bool is_little = true) {
    return WithSegment(MakeJPEG(), MakeExif(xres, yres, unit, is_little));
  };
  const struct {
    const char* name;
    ByteVector file;
    double xres, yres;
  } cases[] = {
      {"JFIF, inches", density(1, 72, 150), 72, 150},
      {"JFIF, centimetres", density(2, 118, 118), 118 / 0.39, 118 / 0.39},
      {"JFIF, aspect ratio", density(0, 1, 2), 96, 96},
      {"JFIF, no density", density(1, 72, 0), 96, 96},
      {"Exif, inches", exif({300, 1}, {600, 2}, 2), 300, 300},
      {"Exif, big-endian", exif({300, 1}, {200, 1}, 2, false), 300, 200},
      {"Exif, centimetres", exif({118, 1}, {118, 1}, 3), 118 / 0.39, 118 / 0.39},
      {"Exif, big-endian centimetres", exif({118, 1}, {118, 1}, 3, false), 118 / 0.39, 118 / 0.39},
      {"Exif, division by zero", exif({300, 0}, {300, 1}, 2), 72, 72},
      {"Exif, zero", exif({0, 1}, {300, 1}, 2), 72, 72},
  };
  // A centimetre counts as 0.39 inches, so 118 becomes about 302.6. One bad JFIF density sets both
  // directions to 96. Valid Exif values win over the header, while a zero in a numerator or
  // denominator leaves both at 72, the number MakeJPEG passes to the encoder.
  for (const auto& c : cases) {
    const auto image = Import(c.file);
    EXPECT_DOUBLE_EQ(image->m_xres, c.xres) << c.name;
    EXPECT_DOUBLE_EQ(image->m_yres, c.yres) << c.name;
  }
}

TEST(JPEGImage, SetsTheResolution) {
  const ByteVector plain = MakeJPEG();
  const ByteVector photoshop = {0xFF, 0xED, 0, 4, 1, 2}, comment = {0xFF, 0xFE, 0, 3, 'c'};
  ByteVector file = WithSegment(plain, MakeExif({300, 1}, {300, 1}, 2, true));
  // Each insertion goes to the same offset, so the order in the file is photoshop, comment, Exif.
  file = WithSegment(WithSegment(file, comment), photoshop);
  std::span<std::uint8_t> rest = file;
  // Works in place and shortens the span, which keeps pointing into file. The Exif and photoshop
  // segments go, the comment stays, and 149.6 is rounded to 150 dots per inch.
  SetJPEGResolution(rest, 149.6);
  ByteVector expected = WithSegment(plain, comment);
  SetDensity(expected, 1, 150, 150);
  EXPECT_EQ(ByteVector(rest.begin(), rest.end()), expected);

  // An APP0 segment of another kind, and one that is too short for a density.
  for (const ByteVector& segment :
       {ByteVector{0xFF, 0xE0, 0, 16, 'J', 'F', 'X', 'X', 0, 1, 2, 3, 4, 5, 6, 7, 8, 9},
        ByteVector{0xFF, 0xE0, 0, 2, 0xFF, 0xFE, 0, 12, 'J', 'F', 'I', 'F', 0, 1, 2, 3, 4, 5}}) {
    // Neither may change. JFXX is not the JFIF name, and a length of 2 means no content at all:
    // the JFIF letters that follow belong to a comment segment.
    ByteVector other = {0xFF, 0xD8};
    other.insert(other.end(), segment.begin(), segment.end());
    const ByteVector before = other;
    rest = other;
    SetJPEGResolution(rest, 150);
    EXPECT_EQ(other, before);
  }
}

TEST(JPEGImageHostile, CutFiles) {
  EXPECT_EQ(ImportError({0xFF, 0xD8}), "Failed to process JPEG image header\n");
  EXPECT_EQ(ImportError({0xFF, 0xD8, 0xFF, 0xE1, 0xFF, 0xFF, 'E', 'x', 'i', 'f'}),
            "Failed to process JPEG image header\n");
  // A segment that claims more than the file has left, after the picture.
  ByteVector file = MakeJPEG();
  const ByteVector exif = MakeExif({300, 1}, {300, 1}, 2, true);
  // Starts with the bare marker. From size 4 on the length field is complete and claims 70 bytes,
  // which no shortened copy has, so the segment must be neither read nor removed.
  for (std::size_t size = 2; size < exif.size(); ++size) {
    ByteVector cut = file;
    cut.insert(cut.end(), exif.begin(), exif.begin() + static_cast<std::ptrdiff_t>(size));
    EXPECT_EQ(Import(cut)->m_xres, 72) << size;
    if (size < 4) continue;
    std::span<std::uint8_t> rest = cut;
    SetJPEGResolution(rest, 100);
    EXPECT_EQ(rest.size(), cut.size());
  }
}

}  // namespace
}  // namespace flx::Img
