/*
 * Builds TIFF files in memory with libtiff, or byte by byte where libtiff would refuse, and checks
 * what the import makes of them. A Picture holds both the samples to write and the expected
 * result; MakeTIFF writes it, with a callback for further tags, and ExpectImage imports the file
 * and compares. The import keeps the file as raw data and delivers interleaved samples, converting
 * forms such as planes, odd bit depths, premultiplied colours and Lab. The last tests feed it
 * damaged and contradictory files.
 */
#include "Image/TIFFImage.h"

#include <gtest/gtest.h>
#include <tiffio.h>

#include "Image/ImageTools.h"

namespace flx::Img {
namespace {

// Stands in for a file on disk. The callbacks below share this position, so a read or write goes
// on where the last call stopped.
struct File {
  ByteVector bytes;
  std::size_t position = 0;
};

tmsize_t Read(thandle_t handle, void* buffer, tmsize_t size) {
  auto& file = *static_cast<File*>(handle);
  // At the end of the data fewer bytes than asked for are returned, which is how libtiff learns of
  // it.
  const std::size_t count = std::min(static_cast<std::size_t>(size), file.bytes.size() - file.position);
  std::copy_n(file.bytes.begin() + static_cast<std::ptrdiff_t>(file.position), count,
              static_cast<std::uint8_t*>(buffer));
  file.position += count;
  return static_cast<tmsize_t>(count);
}
tmsize_t Write(thandle_t handle, void* buffer, tmsize_t size) {
  auto& file = *static_cast<File*>(handle);
  const auto count = static_cast<std::size_t>(size);
  // Grows the file when the write passes its end, but does not shorten it when libtiff goes back
  // to patch an offset in the header.
  file.bytes.resize(std::max(file.bytes.size(), file.position + count));
  std::copy_n(static_cast<const std::uint8_t*>(buffer), count,
              file.bytes.begin() + static_cast<std::ptrdiff_t>(file.position));
  file.position += count;
  return size;
}
toff_t Seek(thandle_t handle, toff_t offset, int origin) {
  auto& file = *static_cast<File*>(handle);
  // Anything but SEEK_SET and SEEK_CUR counts from the end. libtiff expects the new position as
  // the result.
  const std::size_t base = origin == SEEK_SET ? 0 : origin == SEEK_CUR ? file.position : file.bytes.size();
  return file.position = base + offset;
}
toff_t Size(thandle_t handle) { return static_cast<File*>(handle)->bytes.size(); }

struct Picture {
  const char* name;
  std::uint32_t width, height;
  // A photometric value of 0xFFFF means that the tag is left out.
  std::uint16_t bits, samples, photometric;
  ByteVector data;  // in the machine's byte order, plane after plane
  // What is imported.
  Image::Color color;
  // May differ from bits and samples: 12-bit gray arrives with 8 bits, and unknown extra samples
  // are dropped.
  std::uint16_t out_bits, comp_num;
  ByteVector out;
  std::vector<std::uint16_t> extra_types{};
  bool has_planes = false;
  // The l and b choose a little- or big-endian file, and an 8 chooses the form with 64-bit
  // offsets.
  const char* mode = "wl";
};

template <class SetTags>
ByteVector MakeTIFF(const Picture& picture, SetTags&& set_tags) {
  File file;
  // The close callback reports success and the map callback reports that mapping is not possible,
  // so libtiff goes through Read and Write.
  TIFF* const tiff = TIFFClientOpen(
      "", picture.mode, &file, Read, Write, Seek, [](thandle_t) { return 0; }, Size,
      [](thandle_t, void**, toff_t*) { return 0; }, [](thandle_t, void*, toff_t) {});
  TIFFSetField(tiff, TIFFTAG_IMAGEWIDTH, picture.width);
  TIFFSetField(tiff, TIFFTAG_IMAGELENGTH, picture.height);
  TIFFSetField(tiff, TIFFTAG_BITSPERSAMPLE, picture.bits);
  TIFFSetField(tiff, TIFFTAG_SAMPLESPERPIXEL, picture.samples);
  if (picture.photometric != 0xFFFF) TIFFSetField(tiff, TIFFTAG_PHOTOMETRIC, picture.photometric);
  TIFFSetField(tiff, TIFFTAG_PLANARCONFIG, picture.has_planes ? PLANARCONFIG_SEPARATE : PLANARCONFIG_CONTIG);
  // Two rows per strip give the taller pictures several strips.
  TIFFSetField(tiff, TIFFTAG_ROWSPERSTRIP, 2);
  if (!picture.extra_types.empty())
    TIFFSetField(tiff, TIFFTAG_EXTRASAMPLES, static_cast<int>(picture.extra_types.size()),
                 picture.extra_types.data());
  // Runs after the common tags, so a test can replace them, and before the sizes below are asked
  // for, since these depend on the tags.
  set_tags(tiff);
  const auto row_size = static_cast<std::size_t>(TIFFScanlineSize(tiff));
  // A copy, because libtiff swaps bytes within the caller's buffer when the file has the other
  // byte order.
  ByteVector data = picture.data;
  std::size_t offset = 0;
  if (TIFFIsTiled(tiff)) {
    // Tiles are written whole even at the edges, so missing data is filled up with zeros.
    data.resize(static_cast<std::size_t>(TIFFTileSize(tiff)) * TIFFNumberOfTiles(tiff));
    for (std::uint32_t i = 0; i < TIFFNumberOfTiles(tiff);
         ++i, offset += static_cast<std::size_t>(TIFFTileSize(tiff)))
      TIFFWriteEncodedTile(tiff, i, &data[offset], TIFFTileSize(tiff));
  } else {
    // With separate planes a scanline holds one sample per pixel, and all rows of a plane are
    // written before the next plane starts.
    const std::uint16_t plane_count = picture.has_planes ? picture.samples : 1;
    for (std::uint16_t plane = 0; plane < plane_count; ++plane) {
      for (std::uint32_t y = 0; y < picture.height; ++y, offset += row_size)
        TIFFWriteScanline(tiff, &data[offset], y, plane);
    }
  }
  // Closing writes the directory, so the bytes are complete only after this call.
  TIFFClose(tiff);
  return file.bytes;
}

ByteVector MakeTIFF(const Picture& picture) {
  return MakeTIFF(picture, [](TIFF*) {});
}

void ExpectImage(const ByteVector& file, const Picture& c) {
  const auto image = Import(file);
  EXPECT_EQ(image->GetImageType(), Image::e_tiff);
  EXPECT_EQ(image->m_width, c.width) << c.name;
  EXPECT_EQ(image->m_height, c.height) << c.name;
  EXPECT_EQ(image->m_color, c.color) << c.name;
  EXPECT_EQ(image->m_bits_per_comp, c.out_bits) << c.name;
  EXPECT_EQ(image->m_comp_num, c.comp_num) << c.name;
  EXPECT_EQ(Samples(*image), c.out) << c.name;
  // The raw data must be the untouched file, however much the samples were converted.
  EXPECT_EQ(Filters::ReadAll(*image->GetRawData()), file);
}

TEST(TIFFImage, DecodesEveryKind) {
  // Samples are written in the machine's order and come out big-endian, so 1, 2 turns into 2, 1 in
  // both kinds of file; these numbers assume a little-endian machine. There the 32-bit gray is
  // 0x04030201 and keeps its top byte, 4. Planes are interleaved pixel by pixel, and 1-bit planes
  // are widened first: 0x80, 0x40 and 0xC0 give the pixels 255, 0, 255 and 0, 255, 255.
  const Picture cases[] = {
      {"1-bit gray",
       9,
       3,
       1,
       1,
       1,
       {0xAA, 0x80, 0x55, 0, 0xFF, 0x80},
       Image::e_gray,
       1,
       1,
       {0xAA, 0x80, 0x55, 0, 0xFF, 0x80}},
      {"with long offsets", 2, 1, 8, 1, 1, {0, 200}, Image::e_gray, 8, 1, {0, 200}, {}, false, "wl8"},
      {"white is 0", 2, 1, 8, 1, 0, {0, 200}, Image::e_gray, 8, 1, {255, 55}},
      {"12-bit gray", 2, 1, 12, 1, 1, {0xAB, 0xCD, 0xEF}, Image::e_gray, 8, 1, {0xAB, 0xDE}},
      {"32-bit gray", 1, 1, 32, 1, 1, {1, 2, 3, 4}, Image::e_gray, 8, 1, {4}},
      {"16-bit RGB", 1, 1, 16, 3, 2, {1, 2, 3, 4, 5, 6}, Image::e_rgb, 16, 3, {2, 1, 4, 3, 6, 5}},
      {"16-bit RGB, big-endian",
       1,
       1,
       16,
       3,
       2,
       {1, 2, 3, 4, 5, 6},
       Image::e_rgb,
       16,
       3,
       {2, 1, 4, 3, 6, 5},
       {},
       false,
       "wb"},
      {"CMYK", 1, 2, 8, 4, 5, {1, 2, 3, 4, 5, 6, 7, 8}, Image::e_cmyk, 8, 4, {1, 2, 3, 4, 5, 6, 7, 8}},
      {"planes",
       2,
       3,
       8,
       3,
       2,
       {1, 2, 3, 4, 5, 6, 11, 12, 13, 14, 15, 16, 21, 22, 23, 24, 25, 26},
       Image::e_rgb,
       8,
       3,
       {1, 11, 21, 2, 12, 22, 3, 13, 23, 4, 14, 24, 5, 15, 25, 6, 16, 26},
       {},
       true},
      {"16-bit planes",
       1,
       1,
       16,
       3,
       2,
       {1, 2, 3, 4, 5, 6},
       Image::e_rgb,
       16,
       3,
       {2, 1, 4, 3, 6, 5},
       {},
       true},
      {"1-bit planes",
       2,
       1,
       1,
       3,
       2,
       {0x80, 0x40, 0xC0},
       Image::e_rgb,
       8,
       3,
       {255, 0, 255, 0, 255, 255},
       {},
       true},
      {"alpha",
       1,
       1,
       8,
       4,
       2,
       {100, 50, 25, 128},
       Image::e_rgb,
       8,
       4,
       {100, 50, 25, 128},
       {EXTRASAMPLE_UNASSALPHA}},
      {"premultiplied",
       1,
       1,
       8,
       4,
       2,
       {100, 50, 25, 128},
       Image::e_rgb,
       8,
       4,
       {199, 99, 49, 128},
       {EXTRASAMPLE_ASSOCALPHA}},
      {"white is 0, alpha",
       1,
       1,
       8,
       2,
       0,
       {0, 200},
       Image::e_gray,
       8,
       2,
       {255, 200},
       {EXTRASAMPLE_UNASSALPHA}},
      {"alpha and more",
       1,
       1,
       8,
       5,
       2,
       {1, 2, 3, 4, 5},
       Image::e_rgb,
       8,
       4,
       {1, 2, 3, 4},
       {EXTRASAMPLE_UNASSALPHA, EXTRASAMPLE_UNSPECIFIED}},
      {"one unknown", 1, 1, 8, 4, 2, {1, 2, 3, 0}, Image::e_rgb, 8, 3, {1, 2, 3}, {EXTRASAMPLE_UNSPECIFIED}},
      {"two unknown",
       1,
       1,
       8,
       5,
       2,
       {1, 2, 3, 4, 5},
       Image::e_rgb,
       8,
       3,
       {1, 2, 3},
       {EXTRASAMPLE_UNSPECIFIED, EXTRASAMPLE_UNSPECIFIED}},
      {"five inks", 1, 1, 8, 5, 5, {1, 2, 3, 4, 0}, Image::e_cmyk, 8, 4, {1, 2, 3, 4}},
      {"six inks", 1, 1, 8, 6, 5, {1, 2, 3, 4, 5, 6}, Image::e_cmyk, 8, 4, {1, 2, 3, 4}},
      {"RGB without a photometric tag", 1, 1, 8, 3, 0xFFFF, {1, 2, 3}, Image::e_rgb, 8, 3, {1, 2, 3}},
      {"4-bit RGB", 2, 1, 4, 3, 2, {0x12, 0x34, 0x56}, Image::e_rgb, 4, 3, {0x12, 0x34, 0x56}},
  };
  // Inverting for white at 0 turns 200 into 55 but leaves an alpha of 200 alone. Premultiplied
  // colours are divided, so 100 at alpha 128 becomes 199. Extra samples of unknown meaning are
  // dropped, as are inks after the fourth, while a known alpha is kept as the last component.
  for (const Picture& c : cases) ExpectImage(MakeTIFF(c), c);
}

TEST(TIFFImage, DecodesTiles) {
  for (const std::uint16_t bits : {1, 8, 16}) {
    // 20 x 17 pixels need two tiles of 16 x 16 in each direction, so the tile with index 3 is
    // mostly padding that must not reach the result. 2048 bytes are four tiles at 16 bits;
    // MakeTIFF trims them for smaller samples.
    Picture picture = {"tiles", 20, 17, bits, 1, 1, ByteVector(2048, 0), Image::e_gray, bits, 1, {}};
    // Pixel (17, 16) is in the last tile.
    const std::size_t tile_size = 16U * 16 * bits / 8;
    if (bits == 1) {
      // Within its tile the pixel is at column 1, row 0: the second highest bit, byte 1, or bytes
      // 2 and 3 of which the first is the low one.
      picture.data[3 * tile_size] = 0x40;
    } else {
      picture.data[3 * tile_size + bits / 8] = 7;
    }
    const std::size_t row_size = (20U * bits + 7) / 8;
    picture.out.resize(row_size * 17);
    if (bits == 1) {
      // Column 17 is bit 1 of byte 2, again 0x40, but now counted from the start of the whole row.
      picture.out[16 * row_size + 2] = 0x40;
    } else {
      // At 16 bits the 7 moves to the second byte of the sample, as the output is big-endian.
      picture.out[16 * row_size + 17U * bits / 8 + (bits == 16 ? 1 : 0)] = 7;
    }
    ExpectImage(MakeTIFF(picture,
                         [](TIFF* tiff) {
                           TIFFSetField(tiff, TIFFTAG_TILEWIDTH, 16);
                           TIFFSetField(tiff, TIFFTAG_TILELENGTH, 16);
                         }),
                picture);
  }
}

TEST(TIFFImage, ReadsPalettes) {
  std::vector<std::uint16_t> colors(65536);
  // Below 256 this repeats the byte, so entry 1 is 0x0101 and gives 1 when reduced to 8 bits.
  for (std::size_t i = 0; i < colors.size(); ++i) colors[i] = static_cast<std::uint16_t>(i * 256 + i);
  const auto set_map = [&](TIFF* tiff) {
    // The three channels are the same table shifted by one, so index i has the colour i, i + 1, i
    // + 2.
    TIFFSetField(tiff, TIFFTAG_COLORMAP, colors.data(), colors.data() + 1, colors.data() + 2);
  };
  const Picture nibbles = {"4 bits", 2, 1, 4, 1, 3, {0x1F}, Image::e_indexed, 4, 1, {0x1F}};
  const ByteVector file = MakeTIFF(nibbles, set_map);
  ExpectImage(file, nibbles);
  const ByteVector palette = Import(file)->m_palette;
  // 4 bits make 16 entries of three bytes.
  EXPECT_EQ(palette.size(), 48U);
  EXPECT_EQ(ByteVector(palette.begin() + 3, palette.begin() + 6), (ByteVector{1, 2, 3}));

  // A 16-bit index needs 65536 entries per channel, and the shifted third channel reaches 2
  // further.
  std::vector<std::uint16_t> wide_colors(65536 + 2);
  for (std::size_t i = 0; i < wide_colors.size(); ++i) wide_colors[i] = static_cast<std::uint16_t>(i);
  // The palette is resolved into the samples here: index 0x1234 becomes the 16-bit colours 0x1234,
  // 0x1235 and 0x1236, high byte first.
  const Picture wide = {
      "16 bits", 1, 1, 16, 1, 3, {0x34, 0x12}, Image::e_rgb, 16, 3, {0x12, 0x34, 0x12, 0x35, 0x12, 0x36}};
  ExpectImage(MakeTIFF(wide,
                       [&](TIFF* tiff) {
                         TIFFSetField(tiff, TIFFTAG_COLORMAP, wide_colors.data(), wide_colors.data() + 1,
                                      wide_colors.data() + 2);
                       }),
              wide);
}

TEST(TIFFImage, ConvertsColorsThatPDFLacks) {
  ByteVector red;
  for (int i = 0; i < 16 * 16; ++i) red.insert(red.end(), {250, 10, 20});
  ByteVector white_in_lab, yellow_in_lab;
  for (int i = 0; i < 16 * 16; ++i) white_in_lab.insert(white_in_lab.end(), {255, 0, 0});
  // Lightness runs from 0 to 255 and the other two are signed bytes: 248 is about 97 percent, 234
  // is -22 and 94 stays, which is a bright yellow.
  for (int i = 0; i < 16 * 16; ++i) yellow_in_lab.insert(yellow_in_lab.end(), {248, 234, 94});
  const auto make = [](const ByteVector& data, std::uint16_t photometric, int compression, bool is_tiled) {
    const Picture picture = {"", 16, 16, 8, 3, photometric, data, Image::e_rgb, 8, 3, {}};
    return MakeTIFF(picture, [&](TIFF* tiff) {
      TIFFSetField(tiff, TIFFTAG_COMPRESSION, compression);
      // Replaces the 2 rows of MakeTIFF, because JPEG strips are made of whole blocks.
      TIFFSetField(tiff, TIFFTAG_ROWSPERSTRIP, 16);
      // Lets libtiff take RGB rows and convert them to YCbCr itself. The setting belongs to the
      // JPEG codec, so the compression must be set first.
      if (compression == COMPRESSION_JPEG) TIFFSetField(tiff, TIFFTAG_JPEGCOLORMODE, JPEGCOLORMODE_RGB);
      if (!is_tiled) return;
      TIFFSetField(tiff, TIFFTAG_TILEWIDTH, 16);
      TIFFSetField(tiff, TIFFTAG_TILELENGTH, 16);
    });
  };
  const struct {
    const char* name;
    ByteVector file;
    std::array<int, 3> color;
  } cases[] = {
      {"JPEG in strips", make(red, PHOTOMETRIC_YCBCR, COMPRESSION_JPEG, false), {250, 10, 20}},
      {"JPEG in tiles", make(red, PHOTOMETRIC_YCBCR, COMPRESSION_JPEG, true), {250, 10, 20}},
      {"white in Lab", make(white_in_lab, PHOTOMETRIC_CIELAB, COMPRESSION_LZW, false), {255, 255, 255}},
      {"Lab", make(yellow_in_lab, PHOTOMETRIC_CIELAB, COMPRESSION_LZW, false), {255, 255, 0}},
  };
  for (const auto& c : cases) {
    const auto image = Import(c.file);
    EXPECT_EQ(image->m_color, Image::e_rgb) << c.name;
    const ByteVector samples = Samples(*image);
    ASSERT_EQ(samples.size(), 16 * 16 * 3) << c.name;
    // JPEG loses precision and Lab is rounded, hence the tolerance of 8. The assertion stops at
    // the first bad sample instead of reporting hundreds.
    for (std::size_t i = 0; i < samples.size(); ++i) ASSERT_NEAR(samples[i], c.color[i % 3], 8) << c.name;
  }
}

TEST(TIFFImage, FaxesWithoutAPhotometricTagHaveBlackOnes) {
  // Without the tag a set bit counts as black in fax data. As gray output has black at 0, the rows
  // come out inverted: 0xF0 becomes 0x0F.
  const Picture fax = {
      "G4", 16, 2, 1, 1, 0xFFFF, {0xF0, 0x01, 0, 0}, Image::e_gray, 1, 1, {0x0F, 0xFE, 0xFF, 0xFF}};
  ExpectImage(
      MakeTIFF(fax, [](TIFF* tiff) { TIFFSetField(tiff, TIFFTAG_COMPRESSION, COMPRESSION_CCITTFAX4); }), fax);
}

TEST(TIFFImage, ReadsTheResolution) {
  const Picture picture = {"", 1, 1, 8, 1, 1, {0}, Image::e_gray, 8, 1, {0}};
  EXPECT_EQ(Import(MakeTIFF(picture))->m_xres, 96);
  const struct {
    int unit;
    double xres, yres, out_xres, out_yres;
  } cases[] = {{RESUNIT_INCH, 300, 150, 300, 150},
               {RESUNIT_CENTIMETER, 118, 0, 118 / 0.39, 96},
               {RESUNIT_NONE, 1, 1, 1, 1}};
  // Each direction is handled alone: a zero gives 96 for yres while xres keeps its 118 / 0.39.
  // Without a unit the numbers pass unchanged, even a 1, and m_has_unit tells the caller.
  for (const auto& c : cases) {
    const auto image = Import(MakeTIFF(picture, [&](TIFF* tiff) {
      TIFFSetField(tiff, TIFFTAG_XRESOLUTION, c.xres);
      TIFFSetField(tiff, TIFFTAG_YRESOLUTION, c.yres);
      TIFFSetField(tiff, TIFFTAG_RESOLUTIONUNIT, c.unit);
    }));
    EXPECT_DOUBLE_EQ(image->m_xres, c.out_xres);
    EXPECT_DOUBLE_EQ(image->m_yres, c.out_yres);
    EXPECT_EQ(image->m_has_unit, c.unit != RESUNIT_NONE);
  }
}

// A classic TIFF file of one directory with short and long values, and nothing else.
ByteVector MakeDirectory(const std::vector<std::pair<std::uint32_t, std::uint32_t>>& tags) {
  ByteVector file = {'I', 'I', '*', 0};
  AppendLittle(file, 8, 4);
  AppendLittle(file, static_cast<std::uint32_t>(tags.size()), 2);
  // An entry has 12 bytes: tag, type 4 for a long, a count of 1 and the value. Tags should be
  // listed in rising order, as the format demands.
  for (const auto& [tag, value] : tags) {
    AppendLittle(file, tag, 2);
    AppendLittle(file, 4, 2);
    AppendLittle(file, 1, 4);
    AppendLittle(file, value, 4);
  }
  // The zero says that no further directory follows.
  AppendLittle(file, 0, 4);
  return file;
}

TEST(TIFFImageHostile, ReportsWhatItCannotRead) {
  // Makes a file of one pixel with one additional tag; tag 0 adds none. The value is ignored for
  // extra samples, which take an array. Eight zero bytes are more than enough for one pixel of up
  // to four samples.
  const auto with_tag = [](std::uint16_t photometric, std::uint16_t samples, std::uint32_t tag, int value,
                           bool has_planes = false) {
    return MakeTIFF(
        {"", 1, 1, 8, samples, photometric, ByteVector(8), Image::e_gray, 8, 1, {}, {}, has_planes},
        [=](TIFF* tiff) {
          if (tag == TIFFTAG_EXTRASAMPLES) {
            const std::uint16_t type = EXTRASAMPLE_UNASSALPHA;
            TIFFSetField(tiff, tag, 1, &type);
          } else if (tag != 0) {
            TIFFSetField(tiff, tag, value);
          }
        });
  };
  const struct {
    const char* name;
    ByteVector file;
    const char* message;
  } cases[] = {
      {"signed", with_tag(1, 1, TIFFTAG_SAMPLEFORMAT, SAMPLEFORMAT_INT),
       "Cannot handle this type of sample format\n"},
      {"a mask", with_tag(PHOTOMETRIC_MASK, 1, 0, 0), "Unknown color space encountered\n"},
      {"RGB of one sample", with_tag(PHOTOMETRIC_RGB, 1, 0, 0), "Unknown color space encountered\n"},
      {"two colours", with_tag(0xFFFF, 2, 0, 0), "Failed to get photometric interpretation\n"},
      {"planes with alpha", with_tag(PHOTOMETRIC_RGB, 4, TIFFTAG_EXTRASAMPLES, 1, true),
       "Program currently does not support extra sample in separated planar configuration\n"},
      {"only a signature", {'I', 'I', '*', 0}, "Corrupt TIFF image\n"},
      {"no directory", {'I', 'I', '*', 0, 200, 0, 0, 0, 0}, "Corrupt TIFF image\n"},
      {"no size", MakeDirectory({{262, 1}, {273, 8}, {279, 4}}), "Failed to open the given TIFF image\n"},
      {"huge", MakeDirectory({{256, 30000}, {257, 30000}, {258, 8}, {262, 5}, {273, 8}, {277, 4}, {279, 4}}),
       "Corrupt TIFF image\n"},
      {"strips outside", MakeDirectory({{256, 10}, {257, 10}, {258, 8}, {262, 1}, {273, 5000}, {279, 4}}),
       "Corrupt TIFF image\n"},
      {"unknown coding", MakeDirectory({{256, 10}, {257, 10}, {259, 12345}, {262, 1}, {273, 8}, {279, 4}}),
       "Compression scheme is not supported\n"},
  };
  // Strips at offset 8 lie within the file, over the directory itself, so those cases fail for
  // other reasons than a bad offset. The huge picture would need 30000 * 30000 * 4 bytes, or 3.6
  // GB, and must be turned down although its file has about a hundred bytes.
  for (const auto& c : cases) EXPECT_EQ(ImportError(c.file), c.message) << c.name;
}

TEST(TIFFImageHostile, DamagedStripsStayBlack) {
  // Four rows of 50 bytes at two rows per strip make two strips of 100 bytes.
  const Picture picture = {"", 50, 4, 8, 1, 1, ByteVector(200, 77), Image::e_gray, 8, 1, {}};
  ByteVector file = MakeTIFF(
      picture, [](TIFF* tiff) { TIFFSetField(tiff, TIFFTAG_COMPRESSION, COMPRESSION_ADOBE_DEFLATE); });
  // The first strip follows the header.
  std::fill(file.begin() + 8, file.begin() + 16, std::uint8_t{0xFF});
  ByteVector expected(200, 77);
  // The damage costs just the rows of its own strip: they are zero, and the import still succeeds.
  std::fill_n(expected.begin(), 100, std::uint8_t{0});
  EXPECT_EQ(Samples(*Import(file)), expected);
  // Every file that is cut or changed somewhere has an end.
  const ByteVector whole = MakeTIFF(picture);
  // Starts behind the 4 signature bytes, so the data still counts as TIFF. The messages are not
  // compared: some changes do no harm, and what matters is that the call returns or throws a
  // Common::Exception, as others would pass through ImportError and fail the test.
  for (std::size_t i = 4; i < whole.size(); ++i) {
    ImportError({whole.begin(), whole.begin() + static_cast<std::ptrdiff_t>(i)});
    for (const std::uint8_t byte : {0, 1, 0x7F, 0xFF}) {
      ByteVector changed = whole;
      changed[i] = byte;
      ImportError(changed);
    }
  }
}

}  // namespace
}  // namespace flx::Img
