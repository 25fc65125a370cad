/*
 * Checks what an Image reports about an existing stream. Most answers come from the dictionary,
 * with defaults or exceptions for missing entries, while JPX data bring their own colours and
 * depth from the decoder. The tests write the dictionaries as PDF text into a SmallDoc and wrap
 * the resulting objects, so entries can be odd or incomplete on purpose.
 */
#include "PDF/Image/Image.h"

#include <gtest/gtest.h>

#include "Common/Exception.h"
#include "Filters/CodecTestTools.h"
#include "Filters/Raster/JPXEncode.h"
#include "PDF/SmallDoc.h"

namespace flx::PDF {
namespace {

TEST(Image, AnswersFromItsDictionary) {
  SmallDoc doc;
  // The data pass two filters in order: the hex text gives 01 41 42 80, then the run-length code
  // 01 copies two bytes, "AB", and 80 ends the data. The compression kind reported below is that
  // of the last filter, not of the hex wrapper.
  doc.AddStream(
      2,
      "/Subtype /Image /Width 3.7 /Height 2 /BitsPerComponent 4 /ColorSpace /DeviceRGB /Decode [1 0 1 0 1 0]"
      "/Interpolate true /Mask [0 0 0 0 0 0] /SMask 3 0 R /Intent /Saturation /HRes 300 /VRes 150.5"
      "/Filter [/ASCIIHexDecode /RunLengthDecode]",
      "01 41 42 80>");
  doc.AddStream(3, "/Subtype /Image /Width 9 /Height 2 /ImageMask true /BitsPerComponent 8", "");
  doc.AddStream(4, "/Subtype /Form", "");
  doc.AddStream(5, "/Subtype /Image /Width 1 /Height 1 /BitsPerComponent 8 /Intent /Other", "");
  const Image image(doc.GetObj(2)), mask(doc.GetObj(3)), bad(doc.GetObj(5));
  EXPECT_TRUE(image.IsValid());
  EXPECT_FALSE(Image(doc.GetObj(4)).IsValid());
  EXPECT_FALSE(Image(doc.GetObj(1)).IsValid());
  EXPECT_FALSE(Image().IsValid());

  EXPECT_EQ(Filters::ReadAll(*image.GetImageData()), (Filters::ByteVector{'A', 'B'}));
  EXPECT_EQ(image.GetImageWidth(), 3);
  // The size is computed from the dictionary, 5 bytes for each of 2 rows, although the stream
  // holds just two bytes.
  EXPECT_EQ(image.GetImageDataSize(), 10U);  // rows of 36 bits
  EXPECT_EQ(image.GetImageColorSpace().GetType(), ColorSpace::e_device_rgb);
  EXPECT_EQ(image.GetComponentNum(), 3);
  EXPECT_EQ(image.GetBitsPerComponent(), 4);
  EXPECT_TRUE(image.GetDecodeArray() && image.GetMask() && image.GetSoftMask() && image.IsImageInterpolate());
  EXPECT_FALSE(image.IsImageMask());
  EXPECT_EQ(image.GetImageRenderingIntent(), 2);
  EXPECT_EQ(image.GetHRes(), 300);
  EXPECT_EQ(image.GetVRes(), 150.5);
  EXPECT_EQ(image.GetCompressionKind(), Image::e_run_length);

  EXPECT_TRUE(mask.IsImageMask());
  // A stencil mask has one bit per component whatever its dictionary says; here that is 8. Rows of
  // 9 pixels then take 2 bytes.
  EXPECT_EQ(mask.GetBitsPerComponent(), 1);
  EXPECT_EQ(mask.GetComponentNum(), 1);
  EXPECT_EQ(mask.GetImageDataSize(), 4U);
  EXPECT_EQ(mask.GetImageRenderingIntent(), 1);
  EXPECT_EQ(mask.GetCompressionKind(), Image::e_other);
  EXPECT_FALSE(mask.GetDecodeArray() || mask.GetMask() || mask.GetSoftMask() || mask.IsImageInterpolate());

  // An unknown intent gives 4, whereas a missing one gives 1 as for the mask above.
  EXPECT_EQ(bad.GetImageRenderingIntent(), 4);
  EXPECT_THROW(bad.GetImageColorSpace(), Common::Exception);
  EXPECT_THROW(bad.GetHRes(), Common::Exception);
}

TEST(Image, TakesTheColorsOfJPXDataFromTheDecoder) {
  const auto encode = [](int color_kind, int component_count) {
    // 16 bytes are enough for 2 x 2 pixels of up to four components.
    const auto source = Filters::Source(Filters::ByteVector(16, 7));
    Filters::FilterReader reader(*source);
    std::unique_ptr<Filters::Filter> file;
    Filters::JPX::JPXCompress(file, reader, 2, 2, 2 * component_count, color_kind, 0, component_count);
    const auto data = static_cast<Filters::MemoryFilter&>(*file).GetData();
    return std::string(data.begin(), data.end());
  };
  const std::string gray = encode(0, 1), rgb = encode(2, 3), cmyk = encode(4, 4);
  // CMYK data are delivered as RGB even if the dictionary names /DeviceCMYK, unless a Decode array
  // with a pair for each component is present: then they stay CMYK and the array still applies.
  // The strings are held by reference and must outlive this table.
  const struct {
    std::string_view entries;
    const std::string& data;
    ColorSpace::Type type;
    bool has_decode;
  } cases[] = {
      {"", gray, ColorSpace::e_device_gray, false},
      {"/Decode [1 0]", rgb, ColorSpace::e_device_rgb, false},
      {"/ColorSpace /DeviceCMYK", cmyk, ColorSpace::e_device_rgb, false},
      {"/ColorSpace /DeviceCMYK /Decode [1 0 1 0 1 0 1 0]", cmyk, ColorSpace::e_device_cmyk, true},
  };
  for (const auto& c : cases) {
    SmallDoc doc;
    doc.AddStream(2, "/Subtype /Image /Width 2 /Height 2 /Filter /JPXDecode" + std::string(c.entries),
                  c.data);
    const Image image(doc.GetObj());
    EXPECT_EQ(image.GetImageColorSpace().GetType(), c.type) << c.entries;
    EXPECT_EQ(image.GetDecodeArray() != nullptr, c.has_decode) << c.entries;
    EXPECT_EQ(image.GetBitsPerComponent(), 8);
    // The samples have to match the reported space: converted CMYK gives 4 * 3 = 12 bytes,
    // unconverted 4 * 4 = 16.
    EXPECT_EQ(Filters::ReadAll(*image.GetImageData()).size(),
              4U * static_cast<std::size_t>(image.GetComponentNum()));
  }

  // Four colours of which only the document knows that they are CMYK: (255 - 7)^2 / 255 is 241.
  SmallDoc doc;
  doc.AddStream(2, "/Subtype /Image /Width 2 /Height 2 /Filter /JPXDecode /ColorSpace /DeviceCMYK",
                encode(5, 4));
  // Each of C, M and Y leaves 248 of 255, and K scales that by 248 / 255.
  EXPECT_EQ(Filters::ReadAll(*Image(doc.GetObj()).GetImageData()), Filters::ByteVector(12, 241));
}

TEST(ImageHostile, NothingAndTooFewSamplesFail) {
  EXPECT_THROW(Image().GetImageWidth(), Common::Exception);
  EXPECT_THROW(Image().GetImageData(), Common::Exception);
  EXPECT_THROW(Image().SetMask(Image()), Common::Exception);
  SmallDoc doc;
  const std::uint8_t samples[] = {1, 2, 3};
  // Four samples are needed and three are given; the next call needs exactly three.
  EXPECT_THROW(Image::CreateGrayImage(doc.GetDoc(), samples, 2, 2, 8), Common::Exception);
  EXPECT_TRUE(Image::CreateGrayImage(doc.GetDoc(), samples, 3, 1, 8).IsValid());
}

}  // namespace
}  // namespace flx::PDF
