/*
 * Encodes small JPEG XR pictures with the JXR library and checks what the import makes of many
 * pixel formats, of color profiles and of damaged files. All pixels of a picture are the same and
 * the coding loses nothing, so one stored pixel and one expected pixel describe a whole case. The
 * library's header defines min and max as macros, which have to go before the C++ code below.
 */
#include "Image/HDPhotoImage.h"

#include <gtest/gtest.h>
#include <lcms2.h>

#include "Image/ImageTools.h"
#include "Platform/IsolatedCall.h"

#include <JXRGlue.h>
#undef min
#undef max

namespace flx::Img {
namespace {

// Neither is a multiple of 16, the size of a macroblock, so the right and bottom blocks are only
// partly used.
constexpr int width = 20, height = 18;

// Holds a reference to the format, which must be one of the library's global constants or
// otherwise outlive the picture.
struct Picture {
  const char* name;
  const PKPixelFormatGUID& format;
  ByteVector pixel;  // as it is stored
  Image::Color color;
  std::uint16_t bits, comp_num;
  ByteVector out_pixel;
};

// Every pixel is the same. The picture is coded without loss.
ByteVector MakeJXR(const Picture& picture, const ByteVector& profile = {}) {
  // The stream writes into this memory and cannot make it grow, so it has to be large enough from
  // the start.
  ByteVector file(1 << 20), pixels;
  if (picture.format == GUID_PKPixelFormatBlackWhite) {
    pixels.assign(std::size_t{3} * height, picture.pixel[0]);
  } else {
    for (int i = 0; i < width * height; ++i)
      pixels.insert(pixels.end(), picture.pixel.begin(), picture.pixel.end());
  }
  WMPStream* stream = nullptr;
  CreateWS_Memory(&stream, file.data(), file.size());
  PKImageEncode* encoder = nullptr;
  PKImageEncode_Create_WMP(&encoder);
  PKPixelInfo format = {};
  format.pGUIDPixFmt = &picture.format;
  // Fills in the rest of the description from the format's identifier. The color format and alpha
  // flag below depend on it.
  PixelFormatLookup(&format, LOOKUP_FORWARD);
  CWMIStrCodecParam params = {};
  params.uiDefaultQPIndex = params.uiDefaultQPIndexAlpha = 1;
  // RGB and RGBE are coded as luma and chroma at full resolution. Other formats keep their own
  // channels.
  params.cfColorFormat =
      format.cfColorFormat == CF_RGB || format.cfColorFormat == CF_RGBE ? YUV_444 : format.cfColorFormat;
  params.bdBitDepth = BD_LONG;
  params.olOverlap = OL_NONE;
  // 2 stores the alpha as a plane next to the colors, 0 stores none.
  params.uAlphaMode = format.grBit & PK_pixfmtHasAlpha ? 2 : 0;
  encoder->Initialize(encoder, stream, &params, sizeof params);
  encoder->SetPixelFormat(encoder, picture.format);
  encoder->SetSize(encoder, width, height);
  encoder->SetResolution(encoder, 300, 150);
  // Must come before the pixels, because writing them also writes the header with the profile.
  if (!profile.empty()) encoder->SetColorContext(encoder, profile.data(), static_cast<U32>(profile.size()));
  EXPECT_EQ(encoder->WritePixels(encoder, height, pixels.data(), static_cast<U32>(pixels.size() / height)),
            WMP_errSuccess)
      << picture.name;
  encoder->Terminate(encoder);
  file.resize(file.size());
  // The writer leaves its position after the last byte.
  std::size_t end = file.size();
  while (end > 0 && file[end - 1] == 0) --end;
  // Coded data may itself end in zeros, which look like unused memory and were cut off with it.
  // The 64 zeros make up for them.
  file.resize(end + 64);
  encoder->Release(&encoder);
  return file;
}

TEST(HDPhotoImage, DecodesEveryKind) {
  // Samples of 16 bits come out with the high byte first. Premultiplied colors are divided by
  // their alpha, 100 * 255 / 128 = 199, and become white where alpha is 0. Fixed point has 13 bits
  // of fraction, so 0x1000 is 0.5 and gives 127. In 0xF821 green and blue are 1 and are only
  // shifted, to 4 and 8. An RGBE exponent of 129 divides by 128, so 128, 64, 32 mean 1, 0.5 and
  // 0.25. Of five channels the first four count as CMYK.
  const Picture cases[] = {
      {"8-bit gray", GUID_PKPixelFormat8bppGray, {77}, Image::e_gray, 8, 1, {77}},
      {"16-bit gray", GUID_PKPixelFormat16bppGray, {0x34, 0x12}, Image::e_gray, 16, 1, {0x12, 0x34}},
      {"BGR", GUID_PKPixelFormat24bppBGR, {10, 20, 30}, Image::e_rgb, 8, 3, {30, 20, 10}},
      {"RGB", GUID_PKPixelFormat24bppRGB, {10, 20, 30}, Image::e_rgb, 8, 3, {10, 20, 30}},
      {"BGR with padding", GUID_PKPixelFormat32bppBGR, {10, 20, 30, 0}, Image::e_rgb, 8, 3, {30, 20, 10}},
      {"BGRA", GUID_PKPixelFormat32bppBGRA, {10, 20, 30, 40}, Image::e_rgb, 8, 4, {30, 20, 10, 40}},
      {"premultiplied",
       GUID_PKPixelFormat32bppPBGRA,
       {25, 50, 100, 128},
       Image::e_rgb,
       8,
       4,
       {199, 99, 49, 128}},
      {"premultiplied, transparent",
       GUID_PKPixelFormat32bppPBGRA,
       {1, 2, 3, 0},
       Image::e_rgb,
       8,
       4,
       {255, 255, 255, 0}},
      {"16-bit RGB", GUID_PKPixelFormat48bppRGB, {2, 1, 4, 3, 6, 5}, Image::e_rgb, 16, 3, {1, 2, 3, 4, 5, 6}},
      {"CMYK", GUID_PKPixelFormat32bppCMYK, {10, 20, 30, 40}, Image::e_cmyk, 8, 4, {10, 20, 30, 40}},
      {"fixed point", GUID_PKPixelFormat16bppGrayFixedPoint, {0, 0x10}, Image::e_gray, 8, 1, {127}},
      {"half floats with padding",
       GUID_PKPixelFormat64bppRGBHalf,
       {0, 0x3C, 0, 0x38, 0, 0, 0, 0},
       Image::e_rgb,
       8,
       3,
       {255, 127, 0}},
      {"5-6-5", GUID_PKPixelFormat16bppRGB565, {0x21, 0xF8}, Image::e_rgb, 8, 3, {0xF8, 4, 8}},
      {"RGBE", GUID_PKPixelFormat32bppRGBE, {128, 64, 32, 129}, Image::e_rgb, 8, 3, {255, 127, 63}},
      {"5 channels",
       GUID_PKPixelFormat40bpp5Channels,
       {10, 20, 30, 40, 50},
       Image::e_cmyk,
       8,
       4,
       {10, 20, 30, 40}},
      {"5 channels and alpha",
       GUID_PKPixelFormat48bpp5ChannelsAlpha,
       {10, 20, 30, 40, 50, 60},
       Image::e_cmyk,
       8,
       5,
       {10, 20, 30, 40, 60}},
  };
  Platform::IsolatedWorker worker;
  for (const Picture& c : cases) {
    const ByteVector file = MakeJXR(c);
    const auto image = Import(file);
    EXPECT_EQ(image->GetImageType(), Image::e_hd_photo);
    EXPECT_EQ(image->m_width, 20U);
    EXPECT_EQ(image->m_height, 18U);
    // The two resolutions differ, so a swap would show.
    EXPECT_EQ(image->m_xres, 300);
    EXPECT_EQ(image->m_yres, 150);
    EXPECT_EQ(image->m_color, c.color) << c.name;
    EXPECT_EQ(image->m_bits_per_comp, c.bits) << c.name;
    EXPECT_EQ(image->m_comp_num, c.comp_num) << c.name;
    const ByteVector samples = Samples(*image);
    ASSERT_EQ(samples.size(), c.out_pixel.size() * width * height) << c.name;
    EXPECT_EQ(ByteVector(samples.begin(), samples.begin() + static_cast<std::ptrdiff_t>(c.out_pixel.size())),
              c.out_pixel)
        << c.name;
    // The last pixel lies in a partly used block, where a wrong row length or offset would show
    // first.
    EXPECT_EQ(ByteVector(samples.end() - static_cast<std::ptrdiff_t>(c.out_pixel.size()), samples.end()),
              c.out_pixel)
        << c.name;
    // Decoding through the worker has to give the same samples as without one. A single worker
    // serves all cases.
    EXPECT_EQ(Samples(*Image::Create(Filters::Source(file), nullptr, &worker)), samples) << c.name;
    // A picture without a profile throws here, it does not return null.
    EXPECT_THROW(image->GetICCProfile(), Common::Exception);
  }
}

ByteVector MakeProfile() {
  const cmsHPROFILE profile = cmsCreate_sRGBProfile();
  cmsUInt32Number size = 0;
  // Without a buffer the call only reports the size. The second call then writes the profile.
  cmsSaveProfileToMem(profile, nullptr, &size);
  ByteVector bytes(size);
  cmsSaveProfileToMem(profile, bytes.data(), &size);
  cmsCloseProfile(profile);
  return bytes;
}

TEST(HDPhotoImage, KeepsOrAppliesProfiles) {
  const ByteVector profile = MakeProfile();
  const Picture rgb = {"", GUID_PKPixelFormat24bppRGB, {10, 20, 30}, Image::e_icc, 8, 3, {}};
  const auto with_profile = Import(MakeJXR(rgb, profile));
  EXPECT_EQ(with_profile->m_color, Image::e_icc);
  EXPECT_EQ(Filters::ReadAll(*with_profile->GetICCProfile()), profile);

  // These bytes are no profile at all. For RGB they are passed on unread and take the place of the
  // profile in the file.
  const ByteVector replacement(100, 7);
  const auto replacement_source = Filters::Source(replacement);
  const auto replaced = Image::Create(Filters::Source(MakeJXR(rgb, profile)), replacement_source.get());
  EXPECT_EQ(Filters::ReadAll(*replaced->GetICCProfile()), replacement);

  // Channels without a fixed meaning get their color from the profile, so they are converted and
  // the profile is gone afterwards. The samples are little-endian: 0, 10 is 0x0A00, or 10 in 8
  // bits.
  const Picture channels = {
      "", GUID_PKPixelFormat64bpp3ChannelsAlpha, {0, 10, 0, 200, 0, 30, 0, 40}, Image::e_rgb, 8, 4, {}};
  const auto converted = Import(MakeJXR(channels, profile));
  EXPECT_EQ(converted->m_color, Image::e_rgb);
  EXPECT_EQ(converted->m_bits_per_comp, 8);
  EXPECT_EQ(converted->m_comp_num, 4);
  EXPECT_THROW(converted->GetICCProfile(), Common::Exception);
  const ByteVector samples = Samples(*converted);
  ASSERT_EQ(samples.size(), 4U * width * height);
  const int expected[] = {10, 200, 30, 40};
  // The profile is sRGB, so the conversion hardly changes the values, and 1 is left for rounding.
  for (std::size_t i = 0; i < 4; ++i) EXPECT_NEAR(samples[i], expected[i], 1);
  // Here the profile must be opened for the conversion, so the bytes that passed for RGB are an
  // error.
  EXPECT_EQ(ImportError(MakeJXR(channels, replacement)), "Import HDPhoto: Cannot open input color profile");
}

TEST(HDPhotoImageHostile, DamagedDirectories) {
  const Picture rgb = {"", GUID_PKPixelFormat24bppRGB, {10, 20, 30}, Image::e_rgb, 8, 3, {}};
  const ByteVector file = MakeJXR(rgb);
  // Bytes 4 to 7 hold the offset of the directory. It is below 256 in these files, so the lowest
  // byte is enough.
  const std::size_t directory = file[4];
  ByteVector many_entries = file;
  // The high byte of the entry count, which makes it at least 65,280.
  many_entries[directory + 1] = 0xFF;
  for (const ByteVector& damaged :
       {many_entries, ByteVector(file.begin(), file.begin() + 6), ByteVector(file.begin(), file.begin() + 40),
        ByteVector{'I', 'I', 0xBC, 1, 0xFF, 0xFF, 0xFF, 0xFF, 0, 0, 0}})
    EXPECT_EQ(ImportError(damaged), "Failed to attach stream to decoder\n");
}

// The decoder crashes on many of these.
TEST(HDPhotoImageHostile, ChangedBytes) {
  const Picture cmyk = {"", GUID_PKPixelFormat32bppCMYK, {10, 20, 30, 40}, Image::e_cmyk, 8, 4, {}};
  const ByteVector file = MakeJXR(cmyk);
  int failures = 0;
  // Starts behind the signature and the directory's offset and stops before the 64 zeros that
  // MakeJXR adds.
  for (std::size_t i = 8; i < file.size() - 64; ++i) {
    ByteVector changed = file;
    // The | 1 makes the mask odd, so the byte is sure to change.
    changed[i] = static_cast<std::uint8_t>(changed[i] ^ (i * 37 | 1));
    failures += ImportError(changed).empty() ? 0 : 1;
  }
  // Some changed files may still decode. What matters is that the loop gets to its end and that
  // errors are reported as such.
  EXPECT_GT(failures, 0);
}

}  // namespace
}  // namespace flx::Img
