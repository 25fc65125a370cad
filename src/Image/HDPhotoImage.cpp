/*
 * Decodes a JPEG XR picture with the jxrglue library and turns its pixel formats into samples that
 * the image class can hold. CleanFile first copies the file with a reduced directory and takes the
 * colour profile out; HDPhotoDecoder reads that copy, so it must not outlive it. Decode checks the
 * picture's header against the pixel format and then has the pixels copied in isolation.
 * NormalizeSamples has to run on the result before the colour steps, which expect samples without
 * padding. A SampleLayout goes along with the pixels and must be changed when their layout
 * changes.
 */
#include "Image/HDPhotoImage.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "CMS/LittleCMSLibrary.h"
#include "Common/Exception.h"
#include "Filters/FilterReader.h"
#include "Image/ImageImportUtils.h"
#include "Platform/IsolatedCall.h"
#include "Platform/SharedLibrary.h"

// Last, since it defines macros for everything.
#include <JXRGlue.h>
#undef min
#undef max

namespace flx::Img {

namespace {

using PixelBytes = std::vector<std::uint8_t>;
using CMS::LCMS;

struct JXRLibrary {
  Platform::SharedLibrary library{"libjxrglue.so.0"};
  FLX_LIBRARY_FUNCTION(library, CreateWS_Memory);
  FLX_LIBRARY_FUNCTION(library, ImageStrDecGetInfo);
  FLX_LIBRARY_FUNCTION(library, PKImageDecode_Create_WMP);
  FLX_LIBRARY_FUNCTION(library, PixelFormatLookup);
};

const JXRLibrary& JXR() {
  static const JXRLibrary jxr;
  return jxr;
}

struct CodecDeleter {
  template <class Object>
  void operator()(Object* object) const {
    object->Release(&object);
  }
};
struct StreamCloser {
  void operator()(WMPStream* stream) const { stream->Close(&stream); }
};

// Fills the low bytes and leaves the others 0, which suits a little-endian file on a little-endian
// machine. The caller makes sure that the bytes exist.
std::uint32_t GetNumber(const PixelBytes& file, std::size_t offset, std::size_t size) {
  std::uint32_t number = 0;
  std::memcpy(&number, &file[offset], size);
  return number;
}

// What the library gets instead of the file. It trusts whatever it finds in the directory, and stops the
// process, loops or prints when that is wrong, so only the entries that lead to the picture stay.
class CleanFile {
public:
  explicit CleanFile(const PixelBytes& file) : bytes(file) {
    // Each early return leaves has_pixel_format false, at which the constructor of HDPhotoDecoder
    // refuses the file. The directory is compared by subtraction, so that a large offset can't
    // wrap around.
    if (file.size() < 10) return;
    const std::size_t directory = GetNumber(file, 4, 4);
    if (directory > file.size() - 2) return;
    const std::size_t entry_count = GetNumber(file, directory, 2);
    if (entry_count * 12 > file.size() - directory - 2) return;
    std::uint16_t kept_count = 0;
    for (std::size_t i = 0; i < entry_count; ++i) {
      const std::size_t entry = directory + 2 + i * 12;
      if (!ReadEntry(file, entry)) continue;
      // Kept entries close up over the dropped ones: if the second of three goes, the third moves
      // into its slot. Reading goes on from the untouched file, so this can't disturb entries
      // still to come.
      std::memcpy(&bytes[directory + 2 + kept_count * std::size_t{12}], &file[entry], 12);
      ++kept_count;
    }
    std::memcpy(&bytes[directory], &kept_count, 2);
  }

  PixelBytes bytes;
  bool has_pixel_format = false;
  std::uint32_t alpha_offset = 0;
  PixelBytes icc_profile;

private:
  // The library reads on until it finds the end of this text.
  static bool IsPicture(const PixelBytes& file, std::size_t offset) {
    constexpr std::uint8_t signature[] = "WMPHOTO";
    return offset < file.size() && file.size() - offset > sizeof signature &&
           std::equal(std::begin(signature), std::end(signature), &file[offset]);
  }

  // Whether the library may see it.
  bool ReadEntry(const PixelBytes& file, std::size_t entry) {
    // An entry has 12 bytes: the tag in the first two, the count from byte 4 and the value or
    // offset from byte 8.
    const std::uint32_t count = GetNumber(file, entry + 4, 4), value = GetNumber(file, entry + 8, 4);
    switch (GetNumber(file, entry, 2)) {
      case WMP_tagPixelFormat:
        if (value > file.size() - sizeof(PKPixelFormatGUID)) return false;
        has_pixel_format = true;
        return true;
      case WMP_tagTransformation:
        // The library can mirror pictures, but not turn them.
        return count == 1 && value < O_RCW;
      case WMP_tagIccProfile:
        // A profile that runs past the end of the file is cut there. The entry itself is withheld
        // from the library, as the image deals with the profile on its own.
        if (value < file.size())
          icc_profile.assign(&file[value], &file[value] + std::min<std::size_t>(count, file.size() - value));
        return false;
      case WMP_tagAlphaOffset:
        alpha_offset = value;
        return IsPicture(file, value);
      case WMP_tagImageOffset:
        return IsPicture(file, value);
      case WMP_tagImageByteCount:
      case WMP_tagAlphaByteCount:
      case WMP_tagWidthResolution:
      case WMP_tagHeightResolution:
        return true;
      default:
        return false;
    }
  }
};

// Whether the tiles lie in the picture, one after another.
bool HasValidTiles(const CWMImageInfo& info, const CWMIStrCodecParam& params) {
  // Starts count in blocks of 16 pixels. A width of 100 has (100 + 15) / 16 = 7 blocks, so each
  // start after the first must be above the one before it and below 7. A single tile has nothing
  // to compare.
  const auto are_valid = [](const U32* starts, std::size_t count, std::size_t size) {
    for (std::size_t i = 1; i <= count; ++i)
      if (starts[i] <= starts[i - 1] || starts[i] >= (size + 15) / 16) return false;
    return true;
  };
  return are_valid(params.uiTileX, params.cNumOfSliceMinus1V, info.cWidth) &&
         are_valid(params.uiTileY, params.cNumOfSliceMinus1H, info.cHeight);
}

class HDPhotoDecoder {
public:
  explicit HDPhotoDecoder(CleanFile& file) : m_file(file) {
    WMPStream* stream = nullptr;
    ERR err = JXR().CreateWS_Memory(&stream, file.bytes.data(), file.bytes.size());
    // Each handle goes to its owner right after the call, so that it is released when a later step
    // fails.
    m_stream.reset(stream);
    PKImageDecode* decoder = nullptr;
    if (err == WMP_errSuccess) err = JXR().PKImageDecode_Create_WMP(&decoder);
    m_decoder.reset(decoder);
    if (err == WMP_errSuccess)
      err = file.has_pixel_format ? decoder->Initialize(decoder, stream) : WMP_errFail;
    FLX_CHECK(err == WMP_errSuccess, "Failed to attach stream to decoder\n");
    // The lookup finds the format by this GUID and fills in the rest. A failure isn't reported
    // until IsConsistent, which Decode calls before it has pixels copied.
    format.pGUIDPixFmt = &decoder->guidPixFormat;
    m_is_known = JXR().PixelFormatLookup(&format, LOOKUP_FORWARD) == WMP_errSuccess;
  }

  PKImageDecode* operator->() { return m_decoder.get(); }

  // False when there is no picture, or not the one that the directory describes.
  bool Decode(PixelBuffer& pixels, Platform::IsolatedWorker* worker) {
    const CWMImageInfo& info = m_decoder->WMP.wmiI;
    // Blocks of 256 pixels take a bit at least.
    if (info.cWidth > 0x7FFFFFFF / info.cHeight || info.cWidth * info.cHeight / 2048 > m_file.bytes.size())
      return false;
    // The library may write a little more than the picture.
    const std::size_t size = GetRowSize() * info.cHeight, room = size + 16 * GetRowSize();
    // Has to precede both ways of copying, since the room is reckoned from the format while the
    // library writes by the picture's own header.
    if (!IsConsistent()) return false;
    // Damaged pictures make the library write anywhere.
    bool is_decoded =
        worker && pixels.Allocate(room) && worker->Run(CopyPixelsOf, m_file.bytes, pixels.Bytes());
    // Without a worker, or when it fails, the picture is decoded in a second way, into shared
    // memory. The time allowed grows with the picture: 20 million pixels get 10 + 20 = 30 seconds.
    if (!is_decoded) {
      if (!pixels.AllocateShared(room)) return false;
      const auto seconds = static_cast<unsigned>(10 + info.cWidth * info.cHeight / 1000000);
      is_decoded = Platform::RunIsolated([&] { return CopyPixels(pixels.Bytes()); }, seconds);
    }
    pixels.Truncate(size);
    return is_decoded;
  }

  PKPixelInfo format = {};

private:
  std::size_t GetRowSize() const { return (m_decoder->WMP.wmiI.cWidth * format.cbitUnit + 7) / 8; }

  bool CopyPixels(std::span<std::uint8_t> out) {
    CWMImageInfo& info = m_decoder->WMP.wmiI;
    info.bRGB = TRUE;
    // Mode 2 decodes the colours together with the alpha, 0 leaves the alpha out.
    m_decoder->WMP.wmiSCP.uAlphaMode = format.grBit & PK_pixfmtHasAlpha ? 2 : 0;
    const PKRect all = {0, 0, static_cast<I32>(info.cWidth), static_cast<I32>(info.cHeight)};
    return m_decoder->Copy(m_decoder.get(), &all, out.data(), static_cast<U32>(GetRowSize())) ==
           WMP_errSuccess;
  }
  // For a process that has nothing but the file.
  static bool CopyPixelsOf(std::span<const std::uint8_t> file, std::span<std::uint8_t> out) {
    // These bytes have been cleaned before. Doing it again is needed to set has_pixel_format,
    // without which the decoder can't be made.
    CleanFile clean_file(PixelBytes(file.begin(), file.end()));
    return HDPhotoDecoder(clean_file).CopyPixels(out);
  }

  // The library decodes into whatever memory it gets, by the header of the picture and not by the format.
  bool IsConsistent() {
    const auto& picture = m_decoder->WMP;
    // Zero bits per sample must be refused here, because NormalizeSamples divides by them.
    const bool is_known = m_is_known && format.uBitsPerSample != 0;
    if (!is_known || picture.wmiI.cfColorFormat != format.cfColorFormat ||
        picture.wmiI.bdBitDepth != format.bdBitDepth || picture.wmiSCP.cChannel > format.cChannel ||
        !HasValidTiles(picture.wmiI, picture.wmiSCP))
      return false;
    if (!picture.bHasAlpha) return true;
    // The alpha is a picture of its own.
    std::size_t position = 0;
    // The decoder reads from the same stream later, so its position is put back whether or not the
    // alpha could be read.
    m_stream->GetPos(m_stream.get(), &position);
    m_stream->SetPos(m_stream.get(), m_file.alpha_offset);
    CWMImageInfo alpha = {};
    const auto params = std::make_unique<CWMIStrCodecParam>();
    params->pWStream = m_stream.get();
    const bool is_read = JXR().ImageStrDecGetInfo(&alpha, params.get()) == ICERR_OK;
    m_stream->SetPos(m_stream.get(), position);
    // The alpha lands in the rows of the picture, so it must have the same size and depth and a
    // single channel.
    return is_read && alpha.cWidth == picture.wmiI.cWidth && alpha.cHeight == picture.wmiI.cHeight &&
           alpha.cfColorFormat == Y_ONLY && alpha.bdBitDepth == format.bdBitDepth &&
           HasValidTiles(alpha, *params);
  }

  CleanFile& m_file;
  // Declared before the decoder and so closed after it, as the decoder reads from it.
  std::unique_ptr<WMPStream, StreamCloser> m_stream;
  std::unique_ptr<PKImageDecode, CodecDeleter> m_decoder;
  bool m_is_known = false;
};

// Writes bytes for the colours of 16- or 32-bit pixels whose fields aren't bytes. Narrow fields keep their
// place at the top of the byte.
void UnpackFields(PixelBuffer& pixels, SampleLayout& layout, BITDEPTH_BITS depth) {
  const std::size_t pixel_size = depth == BD_10 ? 4 : 2;
  const unsigned red = depth == BD_10 ? 10 : 5, green = depth == BD_565 ? 6 : red, blue = red;
  const std::span<const std::uint8_t> packed = pixels.Bytes();
  PixelBuffer unpacked;
  FLX_CHECK(unpacked.Allocate(packed.size() / pixel_size * 3), "Failed to embed HDPhoto image\n");
  std::uint8_t* out = unpacked.Bytes().data();
  // Ten bits lose the lower two, so 1023 becomes 255; five bits move up by three, so 31 becomes
  // 248. The mask first removes the fields above.
  const auto top_byte = [](std::uint32_t value, unsigned bits) {
    value &= (1U << bits) - 1;
    return static_cast<std::uint8_t>(bits > 8 ? value >> (bits - 8) : value << (8 - bits));
  };
  for (std::size_t i = 0; i + pixel_size <= packed.size(); i += pixel_size) {
    std::uint32_t pixel = 0;
    std::memcpy(&pixel, &packed[i], pixel_size);
    *out++ = top_byte(pixel >> (green + blue), red);
    *out++ = top_byte(pixel >> blue, green);
    *out++ = top_byte(pixel, blue);
  }
  // Has to wait until the loop is through, since the packed bytes are a view of the old pixels.
  pixels = std::move(unpacked);
  layout.bits_per_sample = 8;
}

// Makes big-endian samples of 1, 8 or 16 bits without padding.
void NormalizeSamples(PixelBuffer& pixels, SampleLayout& layout, const PKPixelInfo& format) {
  const auto to_bytes = [&](std::size_t size) {
    pixels.Truncate(size);
    layout.bits_per_sample = 8;
  };
  switch (format.bdBitDepth) {
    case BD_16:
    case BD_32:
      SwapSampleBytes(pixels.Bytes(), layout.bits_per_sample);
      break;
    case BD_16S:
    case BD_32S:
      to_bytes(FixedToBytes(pixels.Bytes(), layout.bits_per_sample));
      break;
    case BD_16F:
    case BD_32F:
      to_bytes(FloatToBytes(pixels.Bytes(), layout.bits_per_sample));
      break;
    case BD_5:
    case BD_10:
    case BD_565:
      UnpackFields(pixels, layout, format.bdBitDepth);
      // The steps below go by the packed format, which no longer describes these pixels.
      return;
    default:
      break;
  }
  if (format.cfColorFormat == CF_RGBE) {
    to_bytes(RGBEToBytes(pixels.Bytes()));
    layout.samples_per_pixel = 3;
    return;
  }
  // A pixel of 32 bits with three samples of 8 has 32 / 8 = 4 in store, one of them padding. The
  // layout has to count four while SeparateES removes it, and three afterwards.
  const unsigned stored_count = format.cbitUnit / format.uBitsPerSample;
  if (stored_count > format.uSamplePerPixel) {
    layout.samples_per_pixel = stored_count;
    pixels.Truncate(
        SeparateES(nullptr, pixels.Bytes(), layout, stored_count - format.uSamplePerPixel, false));
    layout.samples_per_pixel = format.uSamplePerPixel;
  }
  if (format.grBit & PK_pixfmtPreMul) UnpremultiplyInterleaved(pixels.Bytes(), layout);
}

Image::Color GetColor(const PKPixelInfo& format, bool has_alpha, bool has_profile) {
  switch (format.cfColorFormat) {
    case Y_ONLY:
      return Image::e_gray;
    case CMYK:
      return Image::e_cmyk;
    case CF_RGB:
    case CF_RGBE:
      return Image::e_rgb;
    case NCOMPONENT:
      // With a profile, ConvByProf turns the channels into sRGB. Without one, three colours count
      // as RGB, and more are taken as CMYK, for which DropChannels cuts them to four.
      return has_profile || format.cChannel - (has_alpha ? 1 : 0) == 3 ? Image::e_rgb : Image::e_cmyk;
    default:
      return Image::e_unknown;
  }
}

using ProfileHandle = std::unique_ptr<void, CMS::ProfileCloser>;

// Converts colours of any number of channels to sRGB bytes. An alpha stays.
void ConvByProf(PixelBuffer& pixels, SampleLayout& layout, const PixelBytes& profile, bool has_alpha) {
  if (layout.bits_per_sample == 16) ExpandSamplesTo8Bits(pixels.Bytes(), layout, pixels.Bytes().data());
  layout.bits_per_sample = 8;
  const std::size_t pixel_count = layout.width * layout.height;
  const unsigned channel_count = layout.samples_per_pixel - (has_alpha ? 1 : 0);
  PixelBytes alpha;
  if (has_alpha) {
    pixels.Truncate(pixel_count * layout.samples_per_pixel);
    // The input format of the transform below names colour channels only, so the alpha has to be
    // out of the way.
    SplitExtraSamples(alpha, pixels.Bytes(), 8, layout.samples_per_pixel, 1);
  }

  const ProfileHandle hInProfile(
      LCMS().cmsOpenProfileFromMem(profile.data(), static_cast<cmsUInt32Number>(profile.size())));
  FLX_CHECK_WITH_TEXT(Common::Exception, hInProfile, "hInProfile != 0",
                      "Import HDPhoto: Cannot open input color profile");
  const ProfileHandle hOutProfile(LCMS().cmsCreate_sRGBProfile());
  FLX_CHECK_WITH_TEXT(Common::Exception, hOutProfile, "hOutProfile != 0",
                      "Import HDPhoto: Cannot open output color profile");
  // A profile for another number of channels would make the transform step through the pixels
  // wrongly. No transform is made then, and the check below fails.
  const bool has_channels = LCMS().cmsChannelsOf(LCMS().cmsGetColorSpace(hInProfile.get())) == channel_count;
  // The extra channel reserves a fourth byte that the transform passes over; the loop at the end
  // fills it.
  const cmsUInt32Number out_format = TYPE_RGB_8 | EXTRA_SH(has_alpha ? 1U : 0U);
  const std::unique_ptr<void, CMS::TransformDeleter> hTransform(
      has_channels
          ? LCMS().cmsCreateTransform(hInProfile.get(), CHANNELS_SH(channel_count) | BYTES_SH(1),
                                      hOutProfile.get(), out_format, INTENT_PERCEPTUAL, cmsFLAGS_NOOPTIMIZE)
          : nullptr);
  FLX_CHECK_WITH_TEXT(Common::Exception, hTransform, "hTransform != 0",
                      "Import HDPhoto: Cannot create transformation");

  PixelBuffer converted;
  layout.samples_per_pixel = has_alpha ? 4 : 3;
  FLX_CHECK(converted.Allocate(pixel_count * layout.samples_per_pixel), "Failed to embed HDPhoto image\n");
  const std::span<std::uint8_t> out = converted.Bytes();
  LCMS().cmsDoTransform(hTransform.get(), pixels.Bytes().data(), out.data(),
                        static_cast<cmsUInt32Number>(pixel_count));
  for (std::size_t i = 0; i < alpha.size(); ++i) out[4 * i + 3] = alpha[i];
  pixels = std::move(converted);
}

// CMYK is the most that an image without a profile can be.
void DropChannels(PixelBuffer& pixels, SampleLayout& layout, bool has_alpha) {
  const unsigned count = layout.samples_per_pixel - (has_alpha ? 1 : 0);
  FLX_CHECK(count >= 3, "Invalid number of components for n-channel image.  Must have 3 or more components.");
  if (count <= 4) return;
  // Six colours and an alpha are 7 samples: 6 - 4 = 2 go and 5 stay, four colours and the alpha.
  pixels.Truncate(SeparateES(nullptr, pixels.Bytes(), layout, count - 4, has_alpha));
  layout.samples_per_pixel -= count - 4;
}

}  // namespace

HDPhotoImage::HDPhotoImage(FileBytes file, Filters::Filter* icc_profile, Platform::IsolatedWorker* worker) {
  m_file = std::move(file);
  CleanFile clean_file(*m_file);
  HDPhotoDecoder decoder(clean_file);
  // The size and the other properties below aren't set then.
  if (!decoder.Decode(m_pixels, worker)) return;
  const PKPixelInfo& format = decoder.format;
  SampleLayout layout{decoder->uWidth, decoder->uHeight, format.uBitsPerSample, format.uSamplePerPixel};
  NormalizeSamples(m_pixels, layout, format);

  PixelBytes profile = std::move(clean_file.icc_profile);
  if (icc_profile) Filters::FilterReader(*icc_profile).ReadAll(profile);
  m_has_alpha = (format.grBit & PK_pixfmtHasAlpha) != 0;
  m_color = GetColor(format, m_has_alpha, !profile.empty());
  // Only these pixels are converted or cut. Others keep their samples and carry the profile along,
  // as e_icc.
  if (format.cfColorFormat == NCOMPONENT) {
    if (profile.empty()) {
      DropChannels(m_pixels, layout, m_has_alpha);
    } else {
      ConvByProf(m_pixels, layout, profile, m_has_alpha);
    }
  } else if (!profile.empty()) {
    m_color = e_icc;
    m_icc_buf = std::move(profile);
  }
  m_bits_per_comp = static_cast<std::uint16_t>(layout.bits_per_sample);
  m_comp_num = static_cast<std::uint16_t>(layout.samples_per_pixel);
  SetResolution(decoder->fResX, decoder->fResY);
  m_height = decoder->uHeight;
  m_width = decoder->uWidth;
}

std::unique_ptr<Filters::Filter> HDPhotoImage::GetICCProfile() const {
  // N-channel images have none either, as the constructor uses their profile up.
  FLX_CHECK(m_icc_buf.size(), "GetICCProfile() cannot be called on this image.");
  // The filter shares ownership of a copy, so it can outlive the image.
  const auto profile = std::make_shared<const PixelBytes>(m_icc_buf);
  return std::make_unique<SharedBytesFilter>(profile, *profile);
}

}  // namespace flx::Img
