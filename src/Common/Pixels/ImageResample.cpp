/*
 * Scales an image of interleaved samples one component at a time. Each component is split into a
 * Leptonica plane, scaled there and merged back into its places in the output; the same source
 * plane is refilled for the next one. The first scaled plane settles the size and depth of the
 * result.
 */
#include "Common/Pixels/ImageResample.h"

#include <leptonica/allheaders.h>

#include <algorithm>

#include "Common/Exception.h"
#include "Common/Pixels/PixPtr.h"
#include "Common/Pixels/Samples.h"

namespace flx::Common {
namespace {

struct Raster {
  // Rounded up to whole bytes: 10 pixels of 3 components at 1 bit are 30 bits, so 4 bytes.
  std::uint64_t GetRowSize() const { return (std::uint64_t{width} * components * bpc + 7) / 8; }

  std::uint32_t width, height, components, bpc;
};

// Leptonica takes no plane of 2 GiB.
bool FitsPlane(double width, double height, std::uint32_t bpc) {
  constexpr double max_bits = 8.0 * ((1U << 31) - 1);
  // The 31 allows for padding each row to whole 32-bit words. Doubles keep the product from
  // wrapping.
  return width >= 1 && height >= 1 && (width * bpc + 31) * height <= max_bits;
}

// The last row needs only its packed bytes, not a full stride: 3 rows of 10 bytes, 12 apart, need
// 34. Neither subtraction can wrap, as FitsPlane asks for a height of at least 1 and row_size is
// compared with the source first.
bool IsReadable(const Raster& image, std::span<const std::uint8_t> src, std::uint32_t stride) {
  if (image.components == 0 || !FitsPlane(image.width, image.height, image.bpc)) return false;
  if (image.bpc != 1 && image.bpc != 2 && image.bpc != 4 && image.bpc != 8 && image.bpc != 16) return false;
  const std::uint64_t row_size = image.GetRowSize();
  return row_size <= src.size() && std::uint64_t{stride} * (image.height - 1) <= src.size() - row_size;
}

// Raises the factor where a side would fall below 5 pixels, yet not above 1 in that case: 20
// pixels at 0.1 would give 2, so the factor becomes 0.25, while 3 pixels at 0.5 keep their size.
// Each side gets its own factor, so the proportions of a thin image can change.
double GetFactor(std::uint32_t length, double scale) {
  constexpr double min_length = 5;
  return length * scale >= min_length ? scale : std::min(min_length / length, 1.0);
}

// A plane's words hold their first pixel in the highest bits.
unsigned GetWordShift(std::uint32_t x, std::uint32_t bpc) { return 32 - bpc - x * bpc % 32; }

// Bytes are what nearly all images have; a known number of components makes them several times faster.
template <std::size_t components>
void SplitBytes(const std::uint8_t* samples, std::uint32_t width, std::uint32_t* words) {
  for (std::uint32_t x = 0; x < width / 4; ++x, samples += 4 * components) {
    *words++ = std::uint32_t{samples[0]} << 24 | std::uint32_t{samples[components]} << 16 |
               std::uint32_t{samples[2 * components]} << 8 | samples[3 * components];
  }
  // The remaining samples are ORed into the next word, which must be zero before. For a width of
  // 6, one full word is followed by two samples shifted by 24 and 16.
  for (std::uint32_t x = 0; x < width % 4; ++x)
    *words |= std::uint32_t{samples[x * components]} << GetWordShift(x, 8);
}

template <std::size_t components>
void MergeBytes(const std::uint32_t* words, std::uint32_t width, std::uint8_t* samples) {
  for (std::uint32_t x = 0; x < width; ++x)
    samples[x * components] = static_cast<std::uint8_t>(words[x / 4] >> GetWordShift(x, 8));
}

// Into zeros.
void SplitRow(const std::uint8_t* row, const Raster& image, std::uint32_t component, std::uint32_t* words) {
  const std::uint32_t components = image.components, bpc = image.bpc;
  if (bpc == 8 && components == 1) return SplitBytes<1>(row, image.width, words);
  if (bpc == 8 && components == 3) return SplitBytes<3>(row + component, image.width, words);
  if (bpc == 8 && components == 4) return SplitBytes<4>(row + component, image.width, words);
  // Other layouts go sample by sample. At 2 bits, pixel 17 starts at bit 34 and so lands in word
  // 1, shifted by 28.
  for (std::uint32_t x = 0; x < image.width; ++x) {
    const std::uint32_t sample = ReadSample(row, std::uint64_t{x} * components + component, bpc);
    words[std::uint64_t{x} * bpc / 32] |= sample << GetWordShift(x, bpc);
  }
}

void MergeRow(const std::uint32_t* words, const Raster& image, std::uint32_t component, std::uint8_t* row) {
  const std::uint32_t components = image.components, bpc = image.bpc;
  if (bpc == 8 && components == 1) return MergeBytes<1>(words, image.width, row);
  if (bpc == 8 && components == 3) return MergeBytes<3>(words, image.width, row + component);
  if (bpc == 8 && components == 4) return MergeBytes<4>(words, image.width, row + component);
  for (std::uint32_t x = 0; x < image.width; ++x) {
    const std::uint32_t sample = words[std::uint64_t{x} * bpc / 32] >> GetWordShift(x, bpc);
    // The mask removes the pixels to the left, which the shift leaves in the higher bits.
    WriteSample(row, std::uint64_t{x} * components + component, bpc, sample & ((1U << bpc) - 1));
  }
}

}  // namespace

void ImageResample(std::span<const std::uint8_t> src, std::uint32_t& width, std::uint32_t& height,
                   std::uint32_t stride, std::uint32_t components, std::uint32_t& bpc, double scale,
                   std::vector<std::uint8_t>& out) {
  const Raster source = {width, height, components, bpc};
  const double scale_x = GetFactor(width, scale), scale_y = GetFactor(height, scale);
  const bool is_possible =
      IsReadable(source, src, stride) && FitsPlane(width * scale_x, height * scale_y, std::max(bpc, 8U));
  // Input that can't be handled leaves the plane null, so it ends in the same error as a failed
  // allocation.
  const PixPtr plane(
      is_possible ? pixCreateNoInit(static_cast<int>(width), static_cast<int>(height), static_cast<int>(bpc))
                  : nullptr);
  FLX_CHECK_WITH_TEXT(Exception, plane, "pout", "Failed to downsample image.");

  Raster result = source;
  for (std::uint32_t component = 0; component < components; ++component) {
    std::uint32_t* words = pixGetData(plane.get());
    const std::size_t row_words = pixGetWpl(plane.get());
    for (std::size_t y = 0; y < height; ++y, words += row_words) {
      // SplitRow only sets bits, so the uninitialised memory and, later, the previous component
      // must be cleared first.
      std::fill_n(words, row_words, 0);
      SplitRow(src.data() + y * stride, source, component, words);
    }
    const PixPtr pout(pixScale(plane.get(), static_cast<float>(scale_x), static_cast<float>(scale_y)));
    FLX_CHECK(pout, "Failed to downsample image.");

    // All components share the source's size, depth and factors, so the layout is settled once.
    // The buffer starts as zeros because WriteSample ORs samples of less than 16 bits into it.
    if (component == 0) {
      result.width = pixGetWidth(pout.get());
      result.height = pixGetHeight(pout.get());
      result.bpc = pixGetDepth(pout.get());
      out.assign(result.GetRowSize() * result.height, 0);
    }
    for (std::size_t y = 0; y < result.height; ++y) {
      MergeRow(pixGetData(pout.get()) + y * pixGetWpl(pout.get()), result, component,
               out.data() + y * result.GetRowSize());
    }
  }
  // Set only after the last component, since the loop still needs the source's height and a failed
  // scaling must leave these values alone.
  width = result.width;
  height = result.height;
  bpc = result.bpc;
}

}  // namespace flx::Common
