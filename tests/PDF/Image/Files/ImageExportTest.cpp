/*
 * Writes small PDF images as picture files, reads them back and compares samples, depth, palette
 * and resolution. TestImage builds a document with one image and two masks, Write collects what an
 * exporter puts out, and ExpectPNG joins both for the tables of PNG cases. The JPEG copying test
 * instead changes the stream of one image step by step, so its statements must stay in order.
 */
#include "PDF/Image/Files/ImageExport.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "Image/ImageTools.h"
#include "PDF/Image/Draw/RasterRows.h"
#include "PDF/Image/Image.h"
#include "PDF/SmallDoc.h"
#include "SDF/Obj.h"

namespace flx::PDF {
namespace {

using Filters::ByteVector;
using testing::StrEq;
using testing::ThrowsMessage;

template <class Export>
ByteVector Write(Export write) {
  Filters::MemoryFilter file(0, false);
  Filters::FilterWriter writer(file);
  write(writer);
  return {file.GetData().begin(), file.GetData().end()};
}

// An image of two pixels in a row unless its entries say otherwise, with masks to refer to.
class TestImage {
public:
  TestImage(const std::string& entries, const char* hex_samples) {
    // The entries follow these defaults, so a key given again, such as /Width, must override the
    // earlier one. Object 3 is a mask of two rows whose inverted samples 0x10 and 0x20 mean alphas
    // 239 and 223. Object 4 is a stencil of four pixels, of which 0x40 masks out the second.
    const std::string start =
        "/Subtype /Image /Filter /ASCIIHexDecode /Width 2 /Height 1 /BitsPerComponent 8 ";
    m_doc.AddStream(2, start + entries, hex_samples)
        .AddStream(3, start + "/Width 1 /Height 2 /Decode [1 0]", "10 20")
        .AddStream(4, start + "/Width 4 /ImageMask true", "40");
  }
  Image Get() { return Image(m_doc.GetObj()); }

private:
  SmallDoc m_doc;
};

struct PNGCase {
  const char *entries, *samples;
  PNGExportOptions options;
  int components, bits;
  ByteVector pixels;
  // How it starts, with alphas if the file has any.
  ByteVector palette{};
};

template <class Export>
void ExpectPNG(const PNGCase& c, Export write) {
  SCOPED_TRACE(c.entries);
  TestImage image(c.entries, c.samples);
  const auto file = Img::Import(Write([&](auto& writer) { write(image.Get(), writer, c.options); }));
  EXPECT_EQ(file->m_comp_num, c.components);
  EXPECT_EQ(file->m_bits_per_comp, c.bits);
  EXPECT_EQ(Img::Samples(*file), c.pixels);
  // Only the listed start of a palette is compared, but where none is listed the file must have
  // none at all.
  if (!c.palette.empty()) file->m_palette.resize(c.palette.size());
  EXPECT_EQ(file->m_palette, c.palette);
}

PNGExportOptions With(bool PNGExportOptions::*flag) {
  PNGExportOptions options;
  options.*flag = true;
  options.mask_color = {1, 2, 3};
  return options;
}

TEST(ImageExport, WritesPNGFiles) {
  const PNGExportOptions masks = With(&PNGExportOptions::with_masks);
  // Inverting four bits turns 0x12 into 0xED, while /Decode [0 0.2] needs eight bits for 0.2 * 255
  // = 51. Two RGB pixels of four bits become indexes into a palette, where 0x1 is 17. Index 15
  // lies beyond the last colour, so the palette repeats 9 after it. With masks the picture grows
  // to hold both sizes: two pixels in a row under a mask of two rows give 2 by 2.
  const PNGCase cases[] = {
      {"/ColorSpace /DeviceRGB /SMask 3 0 R", "010203 040506", {}, 3, 8, {1, 2, 3, 4, 5, 6}},
      {"/ColorSpace /DeviceGray /BitsPerComponent 16", "0102 0304", {}, 1, 16, {1, 2, 3, 4}},
      {"/ColorSpace /DeviceGray /BitsPerComponent 4 /Decode [1 0]", "12", {}, 1, 4, {0xED}},
      {"/ColorSpace /DeviceGray /BitsPerComponent 4 /Decode [0 0.2]", "0F", {}, 1, 8, {0, 51}},
      {"/ColorSpace /DeviceRGB /BitsPerComponent 4", "123 456", {}, 1, 1, {0x40}, {17, 34, 51, 68, 85, 102}},
      {"/ColorSpace [/Indexed /DeviceGray 1 <0709>] /BitsPerComponent 4",
       "1F",
       {},
       1,
       4,
       {0x1F},
       {7, 7, 7, 9, 9, 9, 9, 9, 9}},
      {"/ColorSpace [/Indexed /DeviceGray 1 <0709>] /BitsPerComponent 1 /Decode [1 0]",
       "40",
       {},
       1,
       1,
       {0x40},
       {9, 9, 9, 7, 7, 7}},
      {"/ImageMask true", "40", {}, 1, 1, {0x40}},
      {"/ImageMask true",
       "40",
       With(&PNGExportOptions::mask_as_transparency),
       1,
       1,
       {0x40},
       {1, 2, 3, 255, 255, 255, 255, 0}},
      {"/ImageMask true", "40", With(&PNGExportOptions::gray_as_alpha), 2, 8, {0, 0, 0, 255}},
      {"/ColorSpace /DeviceRGB",
       "FF0000 FFFFFF",
       With(&PNGExportOptions::luminosity_as_alpha),
       2,
       8,
       {0, 77, 0, 255}},
      {"/ColorSpace /DeviceGray /Mask [2 2]", "01 02", masks, 4, 8, {1, 1, 1, 255, 2, 2, 2, 0}},
      {"/ColorSpace /DeviceGray /SMask 3 0 R",
       "01 02",
       masks,
       4,
       8,
       {1, 1, 1, 239, 2, 2, 2, 239, 1, 1, 1, 223, 2, 2, 2, 223}},
      {"/ColorSpace /DeviceGray /Mask 4 0 R",
       "01 02",
       masks,
       4,
       8,
       {1, 1, 1, 255, 1, 1, 1, 0, 2, 2, 2, 255, 2, 2, 2, 255}},
  };
  for (const PNGCase& c : cases) ExpectPNG(c, ExportImageAsPNG);
}

TEST(ImageExport, WritesFewKindsOfPNGFilesForViewers) {
  // Gray of 4 or 16 bits gets a palette here: a four-bit 1 points to 17, and 16-bit samples keep
  // their high bytes, 1 and 3. A stencil has a transparent entry without asking for it.
  const PNGCase cases[] = {
      {"/ColorSpace /DeviceGray /BitsPerComponent 4", "12", {}, 1, 4, {0x12}, {0, 0, 0, 17, 17, 17}},
      {"/ColorSpace /DeviceGray /BitsPerComponent 16", "0102 0304", {}, 1, 1, {0x40}, {1, 1, 1, 3, 3, 3}},
      {"/ColorSpace /DeviceGray",
       "01 02",
       With(&PNGExportOptions::gray_as_alpha),
       4,
       8,
       {0, 0, 0, 1, 0, 0, 0, 2}},
      {"/ImageMask true /Decode [1 0] /Width 8", "40", {}, 1, 1, {0xBF}, {0, 0, 0, 255, 255, 255, 255, 0}},
  };
  for (const PNGCase& c : cases) ExpectPNG(c, ExportImageAsPNGToFilter);
}

TEST(ImageExport, ChoosesTheFormat) {
  // One-bit inks are widened, so 0x50 becomes 0, 255, 0, 255, and a /Decode that inverts the first
  // ink turns 1 into 254.
  const struct {
    const char *entries, *samples;
    ExportFormat format;
    ByteVector pixels;
  } cases[] = {
      {"/ColorSpace /DeviceGray", "01 02", ExportFormat::e_png, {1, 2}},
      {"/ColorSpace /DeviceGray /BitsPerComponent 1 /Width 8", "4D", ExportFormat::e_tiff, {0x4D}},
      {"/ColorSpace /DeviceCMYK /Width 1 /Decode [1 0 0 1 0 1 0 1]",
       "01020304",
       ExportFormat::e_tiff,
       {254, 2, 3, 4}},
      {"/ColorSpace /DeviceCMYK /Width 1 /BitsPerComponent 1", "50", ExportFormat::e_tiff, {0, 255, 0, 255}},
  };
  for (const auto& c : cases) {
    TestImage image(c.entries, c.samples);
    EXPECT_EQ(ExportImage(image.Get(), nullptr), c.format) << c.entries;
    // What the output holds already must stay.
    const ByteVector bytes = Write([&](Filters::FilterWriter& writer) {
      writer.WriteUChar('x');
      ExportImage(image.Get(), &writer, 300);
    });
    // Behind the caller's byte there must be a complete file, so offsets inside a TIFF count from
    // where the export began.
    const auto file = Img::Import({bytes.begin() + 1, bytes.end()});
    EXPECT_EQ(Img::Samples(*file), c.pixels) << c.entries;
    EXPECT_EQ(file->m_xres, 300);
  }
}

TEST(ImageExport, CopiesJPEGDataUnlessTheyAreShownOtherwise) {
  SmallDoc doc("[1 0]");
  const Image image = Image::CreateGrayImage(doc.GetDoc(), ByteVector(64, 200), 8, 8, 8);
  const auto write = [&](double dpi) {
    return Write([&](auto& writer) { ExportImage(image, &writer, dpi); });
  };
  const ByteVector file = write(-1);
  EXPECT_EQ(file, Filters::ReadAll(*image.GetSDFObj()->GetRawStream(true)));
  EXPECT_EQ(Img::Import(write(300))->m_xres, 300);
  // Neither a list of filters nor a line end in front changes the picture.
  ByteVector data = {'\n'};
  data.insert(data.end(), file.begin(), file.end());
  image.GetSDFObj()->SetStreamData(data, nullptr);
  image.GetSDFObj()->PutArray("Filter")->PushBackName("DCTDecode");
  EXPECT_EQ(write(-1), file);
  // An inverting /Decode lies outside the JPEG data, so a plain copy would lose it: 200 must come
  // out as 55.
  image.GetSDFObj()->Put("Decode", doc.GetObj());
  EXPECT_EQ(Img::Samples(*Img::Import(write(-1))), ByteVector(64, 55));
}

TEST(ImageExportHostile, WritesNoBrokenJPEGFiles) {
  SmallDoc doc("[]");
  const Image image = Image::CreateGrayImage(doc.GetDoc(), ByteVector(64, 200), 8, 8, 8);
  // The filter promises JPEG data but the stream has none, so the export must throw instead of
  // copying the bytes.
  image.GetSDFObj()->SetStreamData(Filters::Bytes("broken"), nullptr);
  image.GetSDFObj()->PutName("Filter", "DCTDecode");
  EXPECT_THROW(Write([&](auto& writer) { ExportImage(image, &writer); }), Common::Exception);
}

TEST(ImageExportHostile, RefusesImpossibleImages) {
  // Eight-bit RGB of 40000 by 40000 needs 4.8 billion bytes, more than 32 bits can count. The
  // one-bit CMYK image takes 800 million in the PDF and is refused as well. In the last case 300
  // is no index that eight bits can hold.
  const struct {
    const char *entries, *message;
  } cases[] = {
      {"/ColorSpace /DeviceRGB /Width 40000 /Height 40000", "Invalid Arguments"},
      {"/ColorSpace /DeviceCMYK /BitsPerComponent 1 /Width 40000 /Height 40000", "Invalid Arguments"},
      {"/ColorSpace /DeviceGray /Height -1", "Invalid Arguments"},
      {"/ColorSpace [/Indexed /DeviceGray 0 <00>] /Decode [300 0]", "Invalid image decode array"}};
  for (const auto& c : cases) {
    TestImage image(c.entries, "00");
    EXPECT_THAT([&] { Write([&](auto& writer) { ExportImageAsPNG(image.Get(), writer); }); },
                ThrowsMessage<Common::Exception>(StrEq(c.message)))
        << c.entries;
  }
}

TEST(ImageExport, UndoesTheMultiplicationByAlpha) {
  // Two rows of five bytes hold one pixel and one spare byte each. Alpha 128 turns 100 into 100 *
  // 255 / 128 = 199 and 50 into 99, both rounded down, and red moves to the front. Alpha 0 leaves
  // no colour to recover, so that pixel becomes zero, while the spare 9 stays.
  ByteVector pixels = {100, 50, 0, 128, 9, 10, 20, 30, 0, 9};
  UnpremultiplyBGRAToRGBA(pixels.data(), 2, 5);
  EXPECT_EQ(pixels, (ByteVector{0, 99, 199, 128, 9, 0, 0, 0, 0, 9}));
}

}  // namespace
}  // namespace flx::PDF
