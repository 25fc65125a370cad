/*
 * Decodes an image into memory, blanks the pixels under the given areas and writes what is left as
 * a new image object. Open gathers the size, colour space and data, corrected by what the decoder
 * really delivers, and Decode turns them into a Raster of stored bits or of gray, RGB or CMYK
 * bytes. A Raster is then refined, blanked and written, in that order, and the masks of the image
 * take the same path with the same areas. A matte has to be taken out before that, while colours
 * and mask still have their first sizes. What can't be decoded, or not held in memory, throws
 * instead of passing through unredacted.
 */
#include "PDF/Edit/Redact/RedactImage.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstring>
#include <numeric>
#include <optional>
#include <utility>

#include "Common/Exception.h"
#include "Filters/FilterReader.h"
#include "Filters/IO/ExtBufInputFilter.h"
#include "Filters/Raster/JPXDecode.h"
#include "Image/PixelBuffer.h"
#include "PDF/Content/Write/ResourceNamer.h"
#include "PDF/Edit/Redact/RedactionGeometry.h"
#include "PDF/Image/Convert/Image2CMYK.h"
#include "PDF/Image/Convert/Image2RGB.h"
#include "PDF/Image/Convert/Image2RGBA.h"
#include "PDF/Image/Image.h"
#include "PDF/Image/StoredSamples.h"
#include "SDF/Array.h"
#include "SDF/SDFDoc.h"
#include "SDF/Values.h"

namespace flx::PDF {

using Filters::JPXDecode;
using SDF::Obj;

namespace {

// The least that the darkest of red, green and blue may be in a white: 250, 255, 255 counts as
// white, 249, 255, 255 doesn't.
constexpr std::uint8_t s_darkest_white = 250;

// Samples in memory: bytes of a device space, or single bits as they were stored.
class Raster {
public:
  // Rows that the data lack are blank.
  Raster(const ImageSource& source, int bits, ColorSpace space, std::uint8_t blank, Filters::Filter& samples,
         const JPXDecode* decoder)
      : m_width(source.width),
        m_height(source.height),
        m_bits(bits),
        m_space(std::move(space)),
        m_blank(blank),
        m_pixel_size(m_space.GetComponentNum()),
        m_stride((std::uint64_t{1} * m_width * m_pixel_size * bits + 7) / 8),
        m_is_stencil(source.is_mask),
        mp_decode(bits == 1 ? source.decode : nullptr) {
    // Later methods divide by the width and height and take the address of the first byte, so an
    // empty image is refused here along with one that is too large.
    const bool has_memory = m_width > 0 && m_height > 0 && m_samples.Allocate(m_stride * m_height);
    FLX_CHECK(has_memory, "An image is too large to be redacted");
    const std::span<std::uint8_t> bytes = m_samples.Bytes();
    const std::size_t size = Filters::FilterReader(samples).Read(bytes);
    // Has to follow the reading, which is what drives the decoder. Otherwise the rows after a
    // failure would pass for blank paper.
    FLX_CHECK(!decoder || !decoder->HasFailed(), "An image can't be decoded to its end");
    // Paper without a picture on it needn't fill the memory.
    constexpr std::size_t max_missing = 256 << 20;
    FLX_CHECK(bytes.size() - size <= max_missing, "An image has too few data to be redacted");
    std::fill(bytes.begin() + static_cast<std::ptrdiff_t>(size), bytes.end(), blank);
  }

  // Bars and the colours of scanned text are often a single pixel that is stretched over the page.
  void RefinePixels(const ImageAreas& areas) {
    // The two directions are cut independently: a bar one pixel wide and many pixels high may need
    // more columns but no more rows.
    const int columns = GetRefinement(areas.width, m_width), rows = GetRefinement(areas.height, m_height);
    if (columns == 1 && rows == 1) return;
    const std::uint64_t stride = (std::uint64_t{1} * m_width * columns * m_pixel_size * m_bits + 7) / 8;
    Img::PixelBuffer refined;
    FLX_CHECK(refined.Allocate(stride * m_height * rows), "An image is too large to be redacted");
    for (int y = 0; y < m_height * rows; ++y) {
      // The division comes first and drops the remainder: with 2 rows for one, y = 4 and y = 5
      // both read row 2.
      const std::uint8_t* const from = &m_samples.Bytes()[y / rows * m_stride];
      std::uint8_t* const to = &refined.Bytes()[y * stride];
      for (int x = 0; x < m_width * columns; ++x) {
        const int source = x / columns;
        if (m_bits == 8) {
          std::memcpy(to + x * m_pixel_size, from + source * m_pixel_size, m_pixel_size);
        } else if (from[source / 8] & 0x80 >> source % 8) {
          // Writes the ones and skips the zeros, so it relies on a buffer that starts out zeroed.
          to[x / 8] |= static_cast<std::uint8_t>(0x80 >> x % 8);
        }
      }
    }
    // The loop reads by the old size and stride, so these change after it, and together.
    m_width *= columns;
    m_height *= rows;
    m_stride = stride;
    m_samples = std::move(refined);
  }

  // The same quads serve the image and its masks, whose pixel counts may differ, so they can't be
  // in pixels of any one of them. Comes after RefinePixels, or a single stretched pixel would be
  // blanked as a whole.
  void BlankPixels(std::span<const QuadPoint> areas) {
    PaintRedactionAreas(areas, m_width, m_height, [&](int y, int first, int end) {
      std::uint8_t* const row = &m_samples.Bytes()[y * m_stride];
      if (m_bits == 8) {
        // One value suits all components: 255 is white in gray and RGB, 0 is no ink in CMYK.
        std::memset(row + first * m_pixel_size, m_blank, (end - first) * m_pixel_size);
        return;
      }
      for (int x = first; x < end; ++x) {
        const int bit = 0x80 >> x % 8;
        // The other bits of the byte belong to neighbours that may have to stay. For x = 10 this
        // changes the bit 0x20 of byte 1 and takes its value from the same place in the blank
        // byte.
        row[x / 8] = static_cast<std::uint8_t>((row[x / 8] & ~bit) | (m_blank & bit));
      }
    });
  }

  // The colours were blended with the matte by the opacity of their mask.
  void RemoveMatte(const std::uint8_t* matte, Raster& mask) {
    // Colours and opacities are paired by position, so the sizes must agree. If they don't, or if
    // either has single bits, the colours stay blended.
    if (m_bits != 8 || mask.m_bits != 8 || m_width != mask.m_width || m_height != mask.m_height) return;
    std::uint8_t* sample = m_samples.Bytes().data();
    for (const int alpha : mask.m_samples.Bytes()) {
      for (std::size_t i = 0; i < m_pixel_size; ++i, ++sample) {
        // Where nothing shows, the colour can't be recovered and the division would be by zero.
        // Otherwise a sample of 64 over a matte of 0 at an alpha of 128 becomes 64 * 255 / 128 =
        // 127.
        if (alpha > 0)
          *sample =
              static_cast<std::uint8_t>(std::clamp(matte[i] + (*sample - matte[i]) * 255 / alpha, 0, 255));
      }
    }
  }

  // Gray counts as RGB here: of the converted matte, RemoveMatte then reads the first byte alone.
  PixelColor GetPixelColor() const { return m_pixel_size == 4 ? PixelColor::cmyk : PixelColor::rgb; }

  // As Image::Create takes the hints.
  Obj& CreateImage(SDF::SDFDoc& doc, const SDF::Array& hints) {
    const Image image =
        m_is_stencil ? Image::CreateImageMask(doc, m_samples.Bytes(), m_width, m_height, &hints)
                     : Image::Create(doc, m_samples.Bytes(), m_width, m_height, m_bits, m_space, &hints);
    // Single bits were kept as stored, so they mean the same only with their old /Decode array.
    // For bytes the converter has already applied it.
    if (mp_decode) image.GetSDFObj()->PutClone(SDF::e_Decode, mp_decode);
    return *image.GetSDFObj();
  }

private:
  // Into how many parts a pixel is to be cut.
  static int GetRefinement(double size, int pixel_count) {
    // A pixel drawn at a size of up to 1 stays whole, a larger one is cut into parts of at most
    // 0.5. One pixel over a width of 100 gives 200 parts. The cap keeps one over 10000 at 6000
    // parts, which are then larger than 0.5.
    constexpr double largest_pixel = 1, fine_pixel = 0.5, largest_size = 3000;
    const double pixel = std::min(size, largest_size) / pixel_count;
    return pixel > largest_pixel ? static_cast<int>(std::ceil(pixel / fine_pixel)) : 1;
  }

  // The bits are 8 or 1, and whatever isn't 8 is handled as single bits.
  int m_width, m_height, m_bits;
  ColorSpace m_space;
  // Each byte of a blank row.
  std::uint8_t m_blank;
  // The number of components, which at 8 bits is also the number of bytes. Decode keeps single
  // bits for one component alone, so there x is also the number of the bit in its row.
  std::size_t m_pixel_size;
  // Bytes from one row to the next, rounded up to whole ones: 10 single bits take 2, 10 RGB pixels
  // take 30.
  std::uint64_t m_stride;
  bool m_is_stencil;
  // Not a copy: the array must outlive the raster until CreateImage clones it.
  const Obj* mp_decode;
  Img::PixelBuffer m_samples;
};

// The dictionary may contradict the data, and the decoder delivers what the data say, so their
// size wins. With an equal number of components the colour space and /Decode array of the image
// still hold. If a space of one component meets data of three, both are dropped for the device
// space.
void AdoptDecoderLayout(ImageSource& source) {
  const auto layout = GetStoredLayout(source.data.get(), source.width, source.height);
  if (!layout) return;
  FLX_CHECK(!source.is_mask, "A stencil in JPEG data can't be redacted");
  source.width = static_cast<int>(layout->width);
  source.height = static_cast<int>(layout->height);
  source.bits_per_component = 8;
  if (std::cmp_equal(source.color_space.GetComponentNum(), layout->components)) return;
  source.color_space = GetDeviceSpace(layout->components);
  source.decode = nullptr;
}

// Masks are read as gray whatever space they name. The /Decode array describes colours, so it
// isn't applied to opacity that lies in the same data.
ImageSource Open(const ImageBase& image, bool is_gray,
                 JPXDecode::Channels channels = JPXDecode::Channels::e_colors) {
  ImageSource source(
      image.GetImageWidth(), image.GetImageHeight(), image.GetBitsPerComponent(), image.IsImageMask(),
      is_gray || image.IsImageMask() ? ColorSpace::CreateDeviceGray() : image.GetImageColorSpace(),
      channels == JPXDecode::Channels::e_opacity ? nullptr : image.GetDecodeArray(), image.GetImageData());
  auto* const jpx = dynamic_cast<JPXDecode*>(source.data.get());
  if (jpx && HasOpacityInData(image)) jpx->SelectChannels(channels);
  AdoptDecoderLayout(source);
  const Obj* const decode = source.decode;
  // The array needs a lowest and a highest value for each component, so RGB takes 6 numbers. A
  // shorter one is ignored.
  if (decode && !(decode->IsArray() &&
                  std::cmp_greater_equal(decode->Size(), 2 * source.color_space.GetComponentNum())))
    source.decode = nullptr;
  return source;
}

// For an image of single bits. In a stencil it is the value that doesn't paint. None when neither is white.
std::optional<bool> FindWhiteBit(const ImageSource& source) {
  // Two pixels, of the values 0 and 1, in the top bits of a byte. Sent through the real colour
  // space and /Decode array, they show what each value looks like: plain gray gives black and
  // white, so 1 is white, and a /Decode of [1 0] makes it 0.
  static constexpr std::uint8_t zero_and_one[] = {0x40};
  Image2RGB converter({2, 1, 1, false, source.color_space, source.decode,
                       std::make_unique<Filters::ExtBufInputFilter>(zero_and_one)});
  std::array<std::uint8_t, 6> rgb{};
  Filters::FilterReader(converter).Read(rgb);
  for (const int bit : {1, 0}) {
    if (std::min({rgb[3 * bit], rgb[3 * bit + 1], rgb[3 * bit + 2]}) >= s_darkest_white) return bit == 1;
  }
  return std::nullopt;
}

// Null for other data.
const JPXDecode* FindDecoder(const ImageSource& source) {
  return dynamic_cast<const JPXDecode*>(source.data.get());
}

template <class Converter>
Raster Convert(ImageSource& source, const ColorSpace& space, std::uint8_t white) {
  // Must be found before the data move into the converter. That keeps the decoder alive until the
  // raster has read everything and asked it for failure.
  const JPXDecode* const decoder = FindDecoder(source);
  Converter converter({source.width, source.height, source.bits_per_component, false, source.color_space,
                       source.decode, std::move(source.data)});
  return {source, 8, space, white, converter, decoder};
}

// Blank is white, which in a soft mask is opaque. The stencil that masks an image is opaque where it paints.
Raster Decode(ImageSource source, bool is_mask_of_image) {
  const ColorSpace& space = source.color_space;
  const bool is_bitonal = source.bits_per_component == 1 && space.GetComponentNum() == 1;
  if (const std::optional<bool> white = is_bitonal ? FindWhiteBit(source) : std::nullopt) {
    // In a stencil with the usual /Decode, 1 is white and doesn't paint. Blanked by itself it gets
    // ones, so nothing is painted there. As the mask of an image it gets zeros, so the white put
    // into the image shows.
    const bool blank = *white != (is_mask_of_image && source.is_mask);
    return {source, 1, space, static_cast<std::uint8_t>(blank ? 0xFF : 0), *source.data, FindDecoder(source)};
  }
  // Gets here when neither value is white, as with [0 0]. Bytes of colour can't stand in for a
  // stencil.
  FLX_CHECK(!source.is_mask, "A stencil with this /Decode array can't be redacted");
  // The samples of an indexed image are mere numbers of palette entries, so the space of the
  // palette decides the form. A single ink may have any hue, which gray would lose, and goes to
  // RGB.
  const ColorSpace base = space.GetType() == ColorSpace::e_indexed ? space.GetBaseColorSpace() : space;
  const bool is_ink = base.GetType() == ColorSpace::e_separation || base.GetType() == ColorSpace::e_device_n;
  if (base.GetComponentNum() == 4) return Convert<Image2CMYK>(source, ColorSpace::CreateDeviceCMYK(), 0);
  if (base.GetComponentNum() == 1 && !is_ink)
    return Convert<Image2Gray>(source, ColorSpace::CreateDeviceGray(), 255);
  return Convert<Image2RGB>(source, ColorSpace::CreateDeviceRGB(), 255);
}

// The key names ranges of the stored samples, which no longer fit once the colours are converted
// and blanked. So it becomes a soft mask, from the fourth byte of each RGBA pixel. Pixels that the
// data lack end up opaque.
Raster DecodeColorKey(const ImageBase& image) {
  ImageSource source = Open(image, false);
  const JPXDecode* const decoder = FindDecoder(source);
  Image2RGBA converter({source.width, source.height, source.bits_per_component, false, source.color_space,
                        source.decode, std::move(source.data), image.GetMask()});
  Filters::FilterReader reader(converter);
  std::vector<std::uint8_t> alphas;
  for (std::array<std::uint8_t, 4> pixel; reader.Read(pixel) == pixel.size();) alphas.push_back(pixel[3]);
  Filters::ExtBufInputFilter samples(alphas);
  return {source, 8, ColorSpace::CreateDeviceGray(), 255, samples, decoder};
}

// In whichever form the image has its opacity, but for a stencil.
std::optional<Raster> DecodeSoftMask(const ImageBase& image) {
  // The first form found counts, and /SMask goes before the others. A stencil under /Mask is a
  // stream, not an array, and is left to RedactImage.
  if (Obj* const mask = SDF::FindStream(image.GetSDFObj(), SDF::e_SMask))
    return Decode(Open(Image(mask), true), true);
  if (HasOpacityInData(image)) return Decode(Open(image, true, JPXDecode::Channels::e_opacity), true);
  if (!image.IsImageMask() && SDF::FindArray(image.GetSDFObj(), SDF::e_Mask)) return DecodeColorKey(image);
  return std::nullopt;
}

void RemoveMatte(const ImageBase& image, Raster& colors, Raster& mask) {
  const Obj* const matte = SDF::FindArray(SDF::FindStream(image.GetSDFObj(), SDF::e_SMask), "Matte");
  // The matte is given in the image's own colour space, so it needs one number for each of its
  // components. It is then converted to the space of the raster, whose bytes it is compared with.
  if (!matte || !std::cmp_equal(matte->Size(), image.GetComponentNum())) return;
  ColorPt color;
  color.SetColorantNum(image.GetComponentNum());
  for (int i = 0; i < image.GetComponentNum(); ++i) color[i] = SDF::AsNumber(matte->GetAt(i)).value_or(0);
  std::uint8_t bytes[4];
  ConvertColor(image.GetImageColorSpace().Impl(), color, colors.GetPixelColor(), bytes);
  colors.RemoveMatte(bytes, mask);
}

// The new image starts without the old dictionary, so what affects its drawing or its place in the
// document is brought over by name. Other entries stay behind: /Alternates, for one, can hold
// further versions of the picture.
void CarryEntries(const ImageBase& image, Obj& result) {
  if (image.IsImageInterpolate()) result.PutBool(SDF::e_Interpolate, true);
  const Obj* const old = image.GetSDFObj();
  for (const SDF::StdName key : {SDF::e_Intent, SDF::e_OC, SDF::e_StructParent}) {
    if (Obj* const value = old ? old->FindObj(key) : nullptr) PutReferenceOrCopy(result, key, *value);
  }
}

// The quality with which a JPEG file was written, as far as its first table tells: the same one changes the
// pixels least. A high one for other data.
int FindJPEGQuality(std::span<const std::uint8_t> file) {
  constexpr std::size_t table_size = 64;
  constexpr int high_quality = 95, define_tables = 0xDB;
  // Of the table in the standard, which is that of quality 50.
  constexpr double standard_sum = 3688;
  std::size_t length = 0;
  // Starts behind the two bytes that open a JPEG file and goes from segment to segment. A length
  // counts its own two bytes but not the marker before it: a segment at 2 of length 16 is followed
  // by one at 20.
  for (std::size_t i = 2; i + 5 + table_size <= file.size() && file[i] == 0xFF; i += 2 + length) {
    length = file[i + 2] << 8 | file[i + 3];
    // The byte after the length is 0 for a table of 8-bit values with the number 0, the one used
    // here.
    if (file[i + 1] != define_tables || file[i + 4] != 0) continue;
    const auto table = file.subspan(i + 5, table_size);
    const double scale = std::max(1, std::accumulate(table.begin(), table.end(), 0)) / standard_sum;
    // Sums of 3688, 1844 and 7376 give scales of 1, 0.5 and 2, and so qualities of 50, 75 and 25.
    return static_cast<int>(std::clamp(scale <= 1 ? 100 - 50 * scale : 50 / scale, 1.0, 100.0) + 0.5);
  }
  return high_quality;
}

SDF::Array MakeFlateHints() {
  SDF::Array hints;
  hints.PushBackName("Flate");
  return hints;
}

// Lossy compression only where the image had one.
SDF::Array MakeHints(const ImageBase& image) {
  const Image::CompressionKind kind =
      image.GetSDFObj() ? Image(image.GetSDFObj()).GetCompressionKind() : Image::e_other;
  if (kind != Image::e_dct && kind != Image::e_jpx) return MakeFlateHints();
  std::vector<std::uint8_t> file;
  // The raw stream, as the tables are gone once the data are decoded. For JPEG 2000 the file stays
  // empty, which yields the high quality.
  if (kind == Image::e_dct) Filters::FilterReader(*image.GetSDFObj()->GetRawStream(true)).ReadAll(file);
  SDF::Array hints;
  hints.PushBackName("JPEG");
  hints.PushBackName("Quality");
  hints.PushBackNumber(FindJPEGQuality(file));
  return hints;
}

}  // namespace

// Takes the larger size in each direction, so that the pixels are cut finely enough for both: 50
// by 200 and 100 by 20 make 100 by 200.
void ImageAreas::Add(const ImageAreas& others) {
  quads.insert(quads.end(), others.quads.begin(), others.quads.end());
  width = std::max(width, others.width);
  height = std::max(height, others.height);
}

// The given image isn't changed: the result is a new object in the document, which the caller has
// to use in its place.
Obj& RedactImage(const ImageBase& image, const ImageAreas& areas, SDF::SDFDoc& doc) {
  const auto create = [&](Raster& raster, const SDF::Array& hints) -> Obj& {
    raster.RefinePixels(areas);
    raster.BlankPixels(areas.quads);
    return raster.CreateImage(doc, hints);
  };
  Raster colors = Decode(Open(image, false), false);
  std::optional<Raster> soft_mask = DecodeSoftMask(image);
  // Before anything is created, since that refines each raster by its own pixel count and blanks
  // it.
  if (soft_mask) RemoveMatte(image, colors, *soft_mask);

  Obj& result = create(colors, MakeHints(image));
  // Masks are compressed without loss, as altered opacities would show along the edges.
  if (soft_mask) result.Put(SDF::e_SMask, &create(*soft_mask, MakeFlateHints()));
  // The outline of a stencil can tell as much as the colours under it, so it is blanked too. It
  // has its own size and is refined by that.
  if (Obj* const stencil = SDF::FindStream(image.GetSDFObj(), SDF::e_Mask)) {
    Raster mask = Decode(Open(Image(stencil), true), true);
    result.Put(SDF::e_Mask, &create(mask, MakeFlateHints()));
  }
  CarryEntries(image, result);
  return result;
}

}  // namespace flx::PDF
