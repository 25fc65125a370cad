#pragma once
#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

// What the importers do to decoded samples, in place. The samples of a pixel stand side by side, first those
// of its colour, then the extra ones: alpha or padding. They are packed most significant bit first, the bytes
// of wide ones most significant first too unless a function says otherwise.
namespace flx::Img {

struct SampleLayout {
  std::size_t width, height;
  unsigned bits_per_sample;
  unsigned samples_per_pixel;

  // Every row starts with a new byte.
  std::size_t RowSize() const { return RowSize(samples_per_pixel); }
  std::size_t RowSize(unsigned samples) const { return (width * samples * bits_per_sample + 7) / 8; }
};

// Moves the extra samples of every pixel into a plane of their own, or drops them when the plane is null.
// With the flag, one more sample follows them, which stays with the colour. Returns the new size of the data.
std::size_t SeparateES(std::vector<std::uint8_t>* plane, std::span<std::uint8_t> data,
                       const SampleLayout& layout, unsigned extra_count, bool last_is_color);
// The same for samples of whole bytes, whatever the width of the image.
std::size_t SplitExtraSamples(std::vector<std::uint8_t>& extra, std::span<std::uint8_t> data,
                              unsigned bits_per_sample, unsigned samples_per_pixel, unsigned extra_count);

// Turns samples of the machine's byte order, little-endian, into big-endian ones and back.
void SwapSampleBytes(std::span<std::uint8_t> data, unsigned bits_per_sample);
// Writes a byte for each sample: wide ones lose their low bits, narrow ones are spread over 0 to 255. The
// output may be the input when samples have 8 bits or more.
void ExpandSamplesTo8Bits(std::span<const std::uint8_t> data, const SampleLayout& layout, std::uint8_t* out);

// Undo the multiplication of the colour by its alpha, for samples of 1 to 16 bits that divide bytes or are
// made of them. Transparent pixels become white.
// The plane has a byte for each pixel. The samples per pixel count the alpha, which isn't in the data.
void UnpremultiplyWithAlphaPlane(std::span<std::uint8_t> data, std::span<const std::uint8_t> alpha,
                                 unsigned bits_per_sample, unsigned samples_per_pixel);
// The alpha is the last sample of each pixel.
void UnpremultiplyInterleaved(std::span<std::uint8_t> data, const SampleLayout& layout);

// Inverts all samples but the alpha, the last one of each pixel.
void InvertSamples(std::span<std::uint8_t> data, const SampleLayout& layout, bool has_alpha);

// Turn little-endian numbers, in which 1 is full intensity, into bytes. Return the new size of the data.
// Fixed-point ones have 16 bits, 13 of them for the fraction, or 32 and 24.
std::size_t FixedToBytes(std::span<std::uint8_t> data, unsigned bits_per_sample);
// 16 or 32 bits.
std::size_t FloatToBytes(std::span<std::uint8_t> data, unsigned bits_per_sample);
// Red, green, blue and their exponent, a byte each. The exponent isn't kept.
std::size_t RGBEToBytes(std::span<std::uint8_t> data);

}  // namespace flx::Img
