/*
 * Writes small PNG files with libpng into memory, imports them and compares colours, sizes and
 * samples with the rows that went in. MakePNG takes a callback through which a test adds chunks
 * such as transparency or a resolution. Pattern gives the same rows for the same picture, so it
 * serves both as the input and as the expected output.
 */
#include "Image/PNGImage.h"

#include <gtest/gtest.h>
#include <png.h>

#include "Image/ImageTools.h"

namespace flx::Img {
namespace {

// The colour type and bit depth go into the file; color and comp_num are what the import should
// report, and comp_num also sets the row size.
struct Picture {
  const char* name;
  int color_type, bit_depth;
  Image::Color color;
  std::uint16_t comp_num;
  bool is_interlaced = false;
};

// Odd sizes leave rows that end inside a byte: 13 pixels of 1 bit use 5 bits of the second byte.
constexpr png_uint_32 width = 13, height = 11;

std::size_t RowSize(const Picture& picture) {
  const std::size_t samples = picture.color_type == PNG_COLOR_TYPE_PALETTE ? 1 : picture.comp_num;
  // Rounds up to whole bytes: 13 pixels of 2 bits are 26 bits, so 4 bytes.
  return (width * samples * static_cast<std::size_t>(picture.bit_depth) + 7) / 8;
}

ByteVector Pattern(const Picture& picture) {
  ByteVector rows(RowSize(picture) * height);
  for (std::size_t i = 0; i < rows.size(); ++i) rows[i] = static_cast<std::uint8_t>(i * 37);
  // Nothing is kept in the unused bits at the ends of rows.
  const std::size_t used = width * static_cast<std::size_t>(picture.bit_depth * picture.comp_num) % 8;
  // With 5 bits used, 0xFF00 >> 5 is 0x7F8 and the cast leaves 0xF8, which keeps the upper five.
  // When used is 0 the last byte is full and needs no mask.
  for (std::size_t end = RowSize(picture); used != 0 && end <= rows.size(); end += RowSize(picture))
    rows[end - 1] &= static_cast<std::uint8_t>(0xFF00 >> used);
  return rows;
}

template <class AddChunks>
ByteVector MakePNG(const Picture& picture, AddChunks&& add_chunks) {
  ByteVector file, rows = Pattern(picture);
  png_structp png = png_create_write_struct(PNG_LIBPNG_VER_STRING, nullptr, nullptr, nullptr);
  png_infop info = png_create_info_struct(png);
  // The lambda appends to file, which libpng hands back as its I/O pointer, so nothing is written
  // to disk.
  png_set_write_fn(
      png, &file,
      [](png_structp writer, png_bytep data, png_size_t size) {
        auto& out = *static_cast<ByteVector*>(png_get_io_ptr(writer));
        out.insert(out.end(), data, data + size);
      },
      nullptr);
  png_set_IHDR(png, info, width, height, picture.bit_depth, picture.color_type,
               picture.is_interlaced ? PNG_INTERLACE_ADAM7 : PNG_INTERLACE_NONE, 0, 0);
  const png_color colors[] = {{1, 2, 3}, {4, 5, 6}, {7, 8, 9}, {10, 11, 12}};
  // Four colours cover every index that 2 bits can form, so any pattern is valid.
  if (picture.color_type == PNG_COLOR_TYPE_PALETTE) png_set_PLTE(png, info, colors, 4);
  // Has to run before png_write_info, which writes the chunks that precede the picture, and after
  // the palette is set, which transparency refers to.
  add_chunks(png, info);
  png_write_info(png, info);
  std::vector<png_bytep> row_pointers;
  // The pointers lead into rows, which must not be resized until the picture is written.
  // Interlacing goes over the rows several times, so all of them are passed at once.
  for (std::size_t y = 0; y < height; ++y) row_pointers.push_back(&rows[y * RowSize(picture)]);
  png_write_image(png, row_pointers.data());
  png_write_end(png, info);
  png_destroy_write_struct(&png, &info);
  return file;
}

ByteVector MakePNG(const Picture& picture) {
  return MakePNG(picture, [](png_structp, png_infop) {});
}

TEST(PNGImage, DecodesEveryKind) {
  const Picture pictures[] = {
      {"1-bit gray", PNG_COLOR_TYPE_GRAY, 1, Image::e_gray, 1},
      {"16-bit gray", PNG_COLOR_TYPE_GRAY, 16, Image::e_gray, 1},
      {"gray and alpha", PNG_COLOR_TYPE_GRAY_ALPHA, 8, Image::e_gray, 2},
      {"2-bit palette", PNG_COLOR_TYPE_PALETTE, 2, Image::e_indexed, 1},
      {"RGB", PNG_COLOR_TYPE_RGB, 8, Image::e_rgb, 3},
      {"16-bit RGB and alpha", PNG_COLOR_TYPE_RGB_ALPHA, 16, Image::e_rgb, 4},
  };
  for (Picture picture : pictures) {
    for (const bool is_interlaced : {false, true}) {
      picture.is_interlaced = is_interlaced;
      const auto image = Import(MakePNG(picture));
      EXPECT_EQ(image->m_color, picture.color) << picture.name;
      EXPECT_EQ(image->m_comp_num, picture.comp_num) << picture.name;
      EXPECT_EQ(image->m_bits_per_comp, picture.bit_depth) << picture.name;
      EXPECT_EQ(image->m_has_alpha, (picture.color_type & PNG_COLOR_MASK_ALPHA) != 0) << picture.name;
      // Interlaced files must give the same rows in normal order. 16-bit samples stay big-endian,
      // as PNG stores them.
      EXPECT_EQ(Samples(*image), Pattern(picture)) << picture.name;
      // Unlike the JPEG, JPEG 2000 and TIFF imports, this one hands out no raw file.
      EXPECT_TRUE(Filters::ReadAll(*image->GetRawData()).empty());
    }
  }
}

TEST(PNGImage, ReadsTransparentColors) {
  const auto import = [](int color_type, Image::Color color, std::uint16_t comp_num) {
    return Import(MakePNG({"", color_type, color_type == PNG_COLOR_TYPE_PALETTE ? 2 : 8, color, comp_num},
                          [](png_structp png, png_infop info) {
                            const png_byte alphas[] = {0, 100};
                            const png_color_16 key = {0, 10, 20, 30, 200};
                            // Both forms are passed and libpng writes the one that fits the colour
                            // type: alphas for a palette, the key otherwise. In the key, 10, 20
                            // and 30 are red, green and blue, and 200 is gray.
                            png_set_tRNS(png, info, alphas, 2, &key);
                          }));
  };
  EXPECT_EQ(import(PNG_COLOR_TYPE_GRAY, Image::e_gray, 1)->m_color_key, (std::vector<std::uint16_t>{200}));
  const auto rgb = import(PNG_COLOR_TYPE_RGB, Image::e_rgb, 3);
  EXPECT_EQ(rgb->m_color_key, (std::vector<std::uint16_t>{10, 20, 30}));
  // A key counts as alpha although it adds no component.
  EXPECT_TRUE(rgb->m_has_alpha);
  EXPECT_EQ(rgb->m_comp_num, 3);
  // Palette entries have 4 bytes, the last being the alpha; entries beyond the two given alphas
  // are opaque.
  EXPECT_EQ(import(PNG_COLOR_TYPE_PALETTE, Image::e_indexed, 1)->m_palette,
            (ByteVector{1, 2, 3, 0, 4, 5, 6, 100, 7, 8, 9, 255, 10, 11, 12, 255}));
}

TEST(PNGImage, ReadsTheResolution) {
  const Picture picture{"", PNG_COLOR_TYPE_GRAY, 8, Image::e_gray, 1};
  EXPECT_EQ(Import(MakePNG(picture))->m_xres, 96);
  const struct {
    png_uint_32 x, y;
    int unit;
    double xres, yres;
    // 11811 pixels per metre are 11811 * 0.0254 = 299.9994 per inch, rounded to 300. Without a
    // unit the 200 is taken as it is, and a zero is replaced by 96 for its direction alone.
    bool has_unit;
  } cases[] = {{11811, 5906, PNG_RESOLUTION_METER, 300, 150, true},
               {200, 0, PNG_RESOLUTION_UNKNOWN, 200, 96, false}};
  for (const auto& c : cases) {
    const auto image = Import(MakePNG(
        picture, [&](png_structp png, png_infop info) { png_set_pHYs(png, info, c.x, c.y, c.unit); }));
    EXPECT_EQ(image->m_xres, c.xres);
    EXPECT_EQ(image->m_yres, c.yres);
    EXPECT_EQ(image->m_has_unit, c.has_unit);
  }
}

TEST(PNGImageHostile, CutAndBoastfulFiles) {
  ByteVector file = MakePNG({"", PNG_COLOR_TYPE_RGB, 8, Image::e_rgb, 3});
  // The signature takes 8 bytes, so even the shortest piece is recognised as PNG. The last 20
  // bytes, among them the 12 of the end chunk, are not cut into.
  for (std::size_t size = 8; size < file.size() - 20; size += 7)
    EXPECT_EQ(ImportError({file.begin(), file.begin() + static_cast<std::ptrdiff_t>(size)}),
              "Failed to embed PNG image");
  // 20000 x 20000; the checksum doesn't matter.
  const std::uint8_t size[] = {0, 0, 0x4E, 0x20, 0, 0, 0x4E, 0x20};
  // The width starts at byte 16, after the signature (8), the chunk length (4) and its name (4),
  // with the height right behind it. At three bytes a pixel such a picture would take 1.2 GB.
  std::copy(std::begin(size), std::end(size), file.begin() + 16);
  EXPECT_EQ(ImportError(file), "Failed to embed PNG image");
}

}  // namespace
}  // namespace flx::Img
