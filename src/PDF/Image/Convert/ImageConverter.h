#pragma once
#include <array>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "Filters/Filter.h"
#include "PDF/Base/ColorPt.h"
#include "PDF/Color/PixelCache.h"
#include "PDF/Image/ImageSource.h"

namespace flx::PDF {

// The colours that a converter delivers, a byte for each component.
enum class PixelColor { rgb, bgr, cmyk };

inline std::size_t GetColorSize(PixelColor target) { return target == PixelColor::cmyk ? 4 : 3; }
void ConvertColor(const Color::ColorSpaceImpl& space, const ColorPt& color, PixelColor target,
                  std::uint8_t* out);

// The base of the filters that deliver the pixels of an image in one layout of bytes, whatever its colour
// space, depth and /Decode array. All checks are made by the constructors. A short image ends early.
class ImageConverter : public Filters::BufFilter {
public:
  // The number of bytes still to deliver.
  std::uint64_t SetStreamLength(std::uint64_t length) override;
  const char* GetName() const override { return m_class_name; }
  void Flush() override { GetAttachedFilter()->Flush(); }
  std::uint64_t Process() override;

protected:
  // Reads all but the samples. With the flag, components that /Decode leaves out go from 0 to 255.
  ImageConverter(const char* class_name, const ImageSource& source, bool allow_short_decode);

  // Writes pixels to the start of the buffer. Returns the number of their bytes; 0 is the end.
  virtual std::uint64_t FillBuffer() = 0;

  // Converters call this last. Raw samples keep their value, others are spread over 0 to 255.
  void AttachData(ImageSource& source, std::size_t pixel_size, bool has_raw_samples);
  std::size_t ReadBytes(std::span<std::uint8_t> bytes);

  // The most that the bytes of raw samples can be.
  int GetLargestSample() const { return m_bits > 0 && m_bits < 8 ? (1 << m_bits) - 1 : 255; }
  bool HasUnitRanges() const;
  // The palette entry for each raw sample of an Indexed image.
  std::vector<int> GetPaletteIndexes() const;

  // Images with one component and few values are converted through a table. None is made for the others.
  void MakeTable(PixelColor target, std::size_t pixel_size);
  std::uint8_t* GetTableEntry(std::size_t sample) { return &m_table[sample * m_entry_size]; }
  void ResizeTable(std::size_t pixel_size);
  std::uint64_t FillFromTable();

  // The transparent colours of /Mask, if it is an array for that.
  void ReadColorKey(const SDF::Obj* mask, bool has_raw_samples);
  bool IsTransparent(const std::uint8_t* pixel) const;

  [[noreturn]] void Fail(const char* condition, const char* message) const;

  const char* m_class_name;
  ColorSpace m_cs;
  ColorSpace::Type m_type = ColorSpace::e_null;
  std::size_t m_components = 0;
  int m_bits;
  bool m_has_decode;
  std::vector<double> m_decode_low, m_decode_range;
  std::vector<std::uint8_t> m_table;
  // The lowest and the highest byte of each component.
  std::vector<std::array<int, 2>> m_color_key;

private:
  template <std::size_t pixel_size>
  std::uint64_t LookUp(std::size_t any_size = pixel_size);

  std::size_t m_pixel_size = 0;
  std::size_t m_entry_size = 0;
  std::uint64_t m_bytes_left = 0;
};

// Converts pixels one by one. Their bytes stand for what /Decode or the colour space says.
class PixelConverter {
public:
  PixelConverter(const ColorSpace& space, PixelColor target, const std::vector<double>& decode_low,
                 const std::vector<double>& decode_range);
  // Valid until the next call.
  const std::uint8_t* Convert(const std::uint8_t* pixel);

private:
  const Color::ColorSpaceImpl& m_space;
  PixelColor m_target;
  // 256 for each component.
  std::vector<double> m_values;
  std::size_t m_components;
  ColorPt m_color;
  Color::PixelCache m_cache;
  // In the cache.
  const std::uint8_t* mp_last = nullptr;
};

}  // namespace flx::PDF
