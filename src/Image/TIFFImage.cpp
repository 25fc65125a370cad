/*
 * Decodes TIFF pages through libtiff into samples that a PDF image can hold. TIFF2Image does the
 * work for one directory: ReadPage collects and checks the tags, the samples are read, then
 * planes, odd depths, extra samples, palettes, byte order, alpha and inverted gray are dealt with
 * in that order. The constructor takes the first page, while ForEachPage goes from page to page.
 * Pages that can't be represented end in an exception.
 */
#include "Image/TIFFImage.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include <tiffio.h>

#include "Common/Exception.h"
#include "Image/ImageImportUtils.h"
#include "Image/TIFFReader.h"

namespace flx::Img {

namespace {

// Premultiplied colours are already scaled by the alpha; TIFF2Image undoes that.
enum class Alpha { none, plain, premultiplied };

struct Page {
  // Describes the samples as the readers deliver them, which after a conversion to RGB isn't what
  // the file holds.
  TIFFSamples stored;
  std::uint16_t photometric = 0;
  Image::Color color = Image::e_unknown;
  unsigned color_count = 0;
  // With the alpha.
  unsigned extra_count = 0;
  Alpha alpha = Alpha::none;
  double xres = 96, yres = 96;
  bool has_unit = true;
  // The library converts the samples to RGB.
  bool is_converted = false;
};

// Value must be the exact type that the library writes for the tag, as it gets a bare pointer
// through variable arguments. Without a default the result is 0.
template <class Value>
Value GetTag(TIFF* image, std::uint32_t tag) {
  Value value{};
  TIFFGetFieldDefaulted(image, tag, &value);
  return value;
}

// What a page without the tag most likely holds.
std::uint16_t GuessPhotometric(std::uint16_t compression, int color_count) {
  if (color_count == 3) return PHOTOMETRIC_RGB;
  FLX_CHECK(color_count == 1, "Failed to get photometric interpretation\n");
  const bool is_fax = compression == COMPRESSION_CCITTRLE || compression == COMPRESSION_CCITTFAX3 ||
                      compression == COMPRESSION_CCITTFAX4 || compression == COMPRESSION_CCITTRLEW;
  return is_fax ? PHOTOMETRIC_MINISWHITE : PHOTOMETRIC_MINISBLACK;
}

bool IsPDFDepth(unsigned bits) { return bits == 1 || bits == 2 || bits == 4 || bits == 8 || bits == 16; }

void SetColor(Page& page) {
  switch (page.photometric) {
    case PHOTOMETRIC_MINISWHITE:
    case PHOTOMETRIC_MINISBLACK:
      page.color = Image::e_gray;
      page.color_count = 1;
      break;
    case PHOTOMETRIC_RGB:
      page.color = Image::e_rgb;
      page.color_count = 3;
      break;
    case PHOTOMETRIC_PALETTE:
      page.color = Image::e_indexed;
      page.color_count = 1;
      break;
    case PHOTOMETRIC_SEPARATED:
      page.color = Image::e_cmyk;
      page.color_count = 4;
      break;
    default:
      break;
  }
  // RGB with one extra sample needs 4 samples per pixel. With another sum, the later steps would
  // split the pixels wrongly.
  const bool has_colors = page.stored.samples_per_pixel == page.color_count + page.extra_count;
  const bool is_known = page.color != Image::e_unknown && has_colors &&
                        (page.color != Image::e_indexed || IsPDFDepth(page.stored.bits_per_sample));
  FLX_CHECK(is_known, "Unknown color space encountered\n");
}

// PDF has no name for YCbCr and its like, but the library knows how to turn most of them into RGB.
void ConvertToRGB(TIFF* image, std::uint16_t compression, Page& page) {
  // Values up to the palette are the two grays, RGB and the palette itself.
  const bool is_known = page.photometric <= PHOTOMETRIC_PALETTE || page.photometric == PHOTOMETRIC_SEPARATED;
  if (is_known) return;
  if (page.photometric == PHOTOMETRIC_YCBCR && compression == COMPRESSION_JPEG) {
    // The decoder does it on the way.
    TIFFSetField(image, TIFFTAG_JPEGCOLORMODE, JPEGCOLORMODE_RGB);
  } else {
    char reason[1024];
    // The photometric value stays as it is, and SetColor then refuses the page.
    if (!TIFFRGBAImageOK(image, reason)) return;
    // Lab colours count from their white, whatever that is. On a screen it is this one, or paper turns
    // yellow.
    const float screen_white[] = {0.3127F, 0.3290F};
    if (page.photometric == PHOTOMETRIC_CIELAB) TIFFSetField(image, TIFFTAG_WHITEPOINT, screen_white);
    page.is_converted = true;
    page.extra_count = 0;
    // The readers now deliver three bytes per pixel without extra samples, so the later steps must
    // see that layout.
    page.stored = {page.stored.width, page.stored.height, 8, 3};
  }
  page.photometric = PHOTOMETRIC_RGB;
}

void SetAlpha(Page& page, const std::uint16_t* extra_types) {
  // Other extra samples are inks, or have no meaning. The alpha of 16-bit indexes would need a plane.
  const bool becomes_rgb = page.color == Image::e_indexed && page.stored.bits_per_sample == 16;
  // Comes before the first use of extra_types, which has nothing to point to without extra
  // samples.
  if (page.extra_count == 0 || becomes_rgb) return;
  // Only the first extra sample can be the alpha, as it must follow the colours directly.
  if (extra_types[0] == EXTRASAMPLE_ASSOCALPHA) {
    page.alpha = Alpha::premultiplied;
  } else if (extra_types[0] == EXTRASAMPLE_UNASSALPHA) {
    page.alpha = Alpha::plain;
  }
}

void ReadResolution(TIFF* image, Page& page) {
  // These stay 96 where a tag is missing, as the library then writes nothing.
  float xres = 96, yres = 96;
  TIFFGetField(image, TIFFTAG_XRESOLUTION, &xres);
  TIFFGetField(image, TIFFTAG_YRESOLUTION, &yres);
  const auto unit = GetTag<std::uint16_t>(image, TIFFTAG_RESOLUTIONUNIT);
  const bool is_metric = unit == RESUNIT_CENTIMETER;
  page.has_unit = unit != RESUNIT_NONE;
  // 78 dots per centimetre give 78 / 0.39 = 200 per inch.
  page.xres = is_metric ? xres / 0.39 : xres;
  page.yres = is_metric ? yres / 0.39 : yres;
}

Page ReadPage(TIFF* image) {
  Page page;
  const auto compression = GetTag<std::uint16_t>(image, TIFFTAG_COMPRESSION);
  FLX_CHECK(TIFFIsCODECConfigured(compression), "Compression scheme is not supported\n");
  TIFFSamples& stored = page.stored;
  stored.samples_per_pixel = GetTag<std::uint16_t>(image, TIFFTAG_SAMPLESPERPIXEL);
  std::uint16_t extra_count = 0;
  const std::uint16_t* extra_types = nullptr;
  TIFFGetFieldDefaulted(image, TIFFTAG_EXTRASAMPLES, &extra_count, &extra_types);
  if (!TIFFGetField(image, TIFFTAG_PHOTOMETRIC, &page.photometric)) {
    // Without the tag, the library takes all samples but the first for extra ones.
    if (std::all_of(extra_types, extra_types + extra_count, [](std::uint16_t type) { return type == 0; }))
      extra_count = 0;
    // Three samples with two unspecified extras thus count as three colours and become RGB,
    // instead of one gray.
    page.photometric = GuessPhotometric(compression, stored.samples_per_pixel - extra_count);
  }
  page.extra_count = extra_count;
  const auto sample_format = GetTag<std::uint16_t>(image, TIFFTAG_SAMPLEFORMAT);
  FLX_CHECK(sample_format != SAMPLEFORMAT_INT && sample_format != SAMPLEFORMAT_IEEEFP,
            "Cannot handle this type of sample format\n");
  stored.bits_per_sample = GetTag<std::uint16_t>(image, TIFFTAG_BITSPERSAMPLE);
  FLX_CHECK(stored.bits_per_sample >= 1 && stored.bits_per_sample <= 64, "Corrupt TIFF image\n");
  const bool has_size = TIFFGetField(image, TIFFTAG_IMAGELENGTH, &stored.height) &&
                        TIFFGetField(image, TIFFTAG_IMAGEWIDTH, &stored.width) && stored.height > 0 &&
                        stored.width > 0;
  FLX_CHECK(has_size, "Image is missing a required field (length, width)\n");
  stored.has_planes = GetTag<std::uint16_t>(image, TIFFTAG_PLANARCONFIG) == PLANARCONFIG_SEPARATE;
  // ArrangeSamples relies on this: it interleaves colour planes only.
  FLX_CHECK(!stored.has_planes || extra_count == 0,
            "Program currently does not support extra sample in separated planar configuration\n");
  ReadResolution(image, page);
  // The order matters: ConvertToRGB may change the photometric value, the samples and the extra
  // count, which SetColor checks, and SetAlpha needs the colour that SetColor found.
  ConvertToRGB(image, compression, page);
  SetColor(page);
  SetAlpha(page, extra_types);
  return page;
}

// Replaces the samples by bytes.
void ExpandTo8Bits(PixelBuffer& pixels, SampleLayout& layout) {
  PixelBuffer bytes;
  FLX_CHECK(bytes.Allocate(std::uint64_t{layout.width} * layout.samples_per_pixel * layout.height),
            "Corrupt TIFF image\n");
  // Wide samples are numbers of the machine, narrow and odd ones are packed.
  if (layout.bits_per_sample % 8 == 0) SwapSampleBytes(pixels.Bytes(), layout.bits_per_sample);
  // Needs the old depth, so the layout changes only afterwards.
  ExpandSamplesTo8Bits(pixels.Bytes(), layout, bytes.Bytes().data());
  layout.bits_per_sample = 8;
  pixels = std::move(bytes);
}

// Samples of 8 or 16 bits.
void InterleavePlanes(PixelBuffer& planes, std::size_t plane_size, std::size_t sample_size,
                      std::size_t count) {
  PixelBuffer pixels;
  FLX_CHECK(pixels.Allocate(plane_size * count), "Corrupt TIFF image\n");
  // With one-byte samples in 3 planes, sample 2 of plane 1, both counted from 0, goes to byte 1 +
  // 2 * 3 = 7.
  for (std::size_t plane = 0; plane < count; ++plane) {
    const std::uint8_t* const samples = planes.Bytes().data() + plane * plane_size;
    std::uint8_t* out = pixels.Bytes().data() + plane * sample_size;
    for (std::size_t i = 0; i < plane_size; i += sample_size, out += count * sample_size)
      std::copy_n(samples + i, sample_size, out);
  }
  planes = std::move(pixels);
}

// Leaves the colours and the alpha, which follows them.
void DropExtraSamples(const Page& page, PixelBuffer& pixels, SampleLayout& layout) {
  // CMYK with an alpha and one more ink has 2 extra samples: 1 is dropped, and 5 per pixel stay.
  const unsigned count = page.extra_count - (page.alpha == Alpha::none ? 0 : 1);
  if (count == 0) return;
  // The layout must still count the samples to be dropped here.
  pixels.Truncate(SeparateES(nullptr, pixels.Bytes(), layout, count, false));
  layout.samples_per_pixel -= count;
}

// Makes pixels of the samples, in depths that PDF has.
SampleLayout ArrangeSamples(const Page& page, PixelBuffer& pixels) {
  const TIFFSamples& stored = page.stored;
  SampleLayout layout{stored.width, stored.height, stored.bits_per_sample, stored.samples_per_pixel};
  if (stored.has_planes) {
    layout.samples_per_pixel = 1;
    // Planes follow each other, so they are handled as one tall image of single samples: 50 rows
    // of RGB become 150.
    layout.height *= stored.samples_per_pixel;
    if (stored.bits_per_sample != 8 && stored.bits_per_sample != 16) ExpandTo8Bits(pixels, layout);
    InterleavePlanes(pixels, layout.RowSize() * stored.height, layout.bits_per_sample / 8, page.color_count);
    layout.samples_per_pixel = page.color_count;
    layout.height = stored.height;
    return layout;
  }
  if (!IsPDFDepth(stored.bits_per_sample)) ExpandTo8Bits(pixels, layout);
  DropExtraSamples(page, pixels, layout);
  return layout;
}

// Expects 16-bit indexes in the machine's byte order with nothing between them, so the extra
// samples must be gone and the bytes not yet swapped.
void ConvertPaletteImage(TIFF* image, PixelBuffer& pixels) {
  std::vector<std::uint16_t> indexes(pixels.Bytes().size() / 2);
  std::memcpy(indexes.data(), pixels.Bytes().data(), indexes.size() * 2);
  // Releases the old buffer, which is why the indexes were copied. Each 2-byte index becomes three
  // 2-byte colours, 6 bytes.
  FLX_CHECK(pixels.Allocate(std::uint64_t{indexes.size()} * 6), "Corrupt TIFF image\n");
  ConvertPalette2RGB(image, indexes, reinterpret_cast<std::uint16_t*>(pixels.Bytes().data()));
}

}  // namespace

bool TIFFImage::IsSignature(std::string_view start) {
  using namespace std::string_view_literals;
  // With "+", for files of more than 4 GB, but some programs always write them.
  return start.starts_with("MM\0*"sv) || start.starts_with("II*\0"sv) || start.starts_with("MM\0+"sv) ||
         start.starts_with("II+\0"sv);
}

TIFFImage::TIFFImage(FileBytes file) {
  m_file = std::move(file);
  // Declared before the handle and so destroyed after it: closing the image may still use the
  // source.
  TiffMemorySource source{m_file->data(), 0, m_file->size(), nullptr};
  const TIFFHandle image = OpenTIFF(source);
  TIFF2Image(image.get());
}

void TIFFImage::ForEachPage(const FileBytes& file, const std::function<void(const Image& page)>& visit) {
  TiffMemorySource source{file->data(), 0, file->size(), nullptr};
  const TIFFHandle image = OpenTIFF(source);
  while (true) {
    std::uint16_t photometric = 0;
    // Stricter than ReadPage, which guesses a missing value.
    if (!TIFFGetField(image.get(), TIFFTAG_PHOTOMETRIC, &photometric))
      FLX_CHECK(false, "Failed to get photometric interpretation\n");
    // A new object for each page, so that no palette, profile or pixels carry over. It is gone
    // after the visit.
    TIFFImage page;
    page.TIFF2Image(image.get());
    visit(page);
    if (TIFFLastDirectory(image.get())) return;
    // A file that was cut off has lost pages, which the user must learn.
    if (!TIFFReadDirectory(image.get())) FLX_CHECK(false, "Corrupt TIFF image\n");
  }
}

void TIFFImage::TIFF2Image(TIFF* image) {
  const Page page = ReadPage(image);
  SetResolution(page.xres, page.yres);
  m_has_unit = page.has_unit;
  m_orientation = GetTag<std::uint16_t>(image, TIFFTAG_ORIENTATION);
  const bool is_palette = page.photometric == PHOTOMETRIC_PALETTE;
  const bool becomes_rgb = is_palette && CreatePalette(image, page.stored.bits_per_sample, m_palette) == 1;
  m_color = becomes_rgb ? e_rgb : page.color;

  if (page.is_converted) {
    TiffReadAsRGB(image, page.stored, m_pixels);
  } else if (TIFFIsTiled(image)) {
    TiffReadTiles(image, page.stored, m_pixels);
  } else {
    TiffReadStrips(image, page.stored, m_pixels);
  }
  std::uint32_t profile_size = 0;
  const std::uint8_t* profile = nullptr;
  // The profile describes the stored colours, so it no longer fits once the library has converted
  // them to RGB. The bytes belong to the library and are copied.
  if (!page.is_converted && TIFFGetField(image, TIFFTAG_ICCPROFILE, &profile_size, &profile))
    m_profile.assign(profile, profile + profile_size);
  const SampleLayout layout = ArrangeSamples(page, m_pixels);
  if (becomes_rgb) ConvertPaletteImage(image, m_pixels);
  // The palette step above works on numbers of the machine, so swapping waits until it is done.
  if (layout.bits_per_sample == 16) SwapSampleBytes(m_pixels.Bytes(), 16);
  // Must precede the inversion, as the alpha has scaled the values as they are stored.
  if (page.alpha == Alpha::premultiplied) UnpremultiplyInterleaved(m_pixels.Bytes(), layout);
  if (page.photometric == PHOTOMETRIC_MINISWHITE)
    InvertSamples(m_pixels.Bytes(), layout, page.alpha != Alpha::none);

  m_has_alpha = page.alpha != Alpha::none;
  // For a palette page turned into RGB the layout still counts the single index.
  m_comp_num = static_cast<std::uint16_t>(becomes_rgb ? 3 : layout.samples_per_pixel);
  m_bits_per_comp = static_cast<std::uint16_t>(layout.bits_per_sample);
  m_height = page.stored.height;
  m_width = page.stored.width;
}

}  // namespace flx::Img
