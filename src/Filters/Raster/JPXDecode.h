#pragma once
#include <cstdint>
#include <memory>

#include "Filters/Filter.h"

namespace flx::Filters {

// What decodes an image for JPXDecode.
class JP2Impl {
public:
  virtual ~JP2Impl() = default;
  // Fills a row. Returns false when there is none left.
  virtual bool Process(std::uint8_t* row) = 0;

  std::uint64_t RowSize() const { return m_width * m_bytes_per_pixel; }

protected:
  std::uint64_t m_width = 0;
  std::uint64_t m_height = 0;
  std::uint64_t m_bytes_per_pixel = 0;
};

// Decodes JPEG 2000 images row by row. The constructor throws when the data are no such image; where they end
// early, so do the rows, or they lack detail.
class JPXDecode : public BufFilter {
public:
  // The component count is that of the image's colour space, or 0 or less when there is none. Images of one
  // or two components, and those with a /Decode array, deliver their samples scaled to this many bits, one in
  // each byte; 0 bits keep their value. All others deliver RGB; with four bytes a pixel, the last one is the
  // opacity. Colours may be multiplied by the opacity without the data saying so.
  JPXDecode(std::unique_ptr<Filter> attached, int component_count, bool four_byte_pixels,
            int bits_per_component, bool has_decode_array, bool is_premultiplied = false);
  ~JPXDecode() override;

  const char* GetName() const override { return "JPXDecode"; }
  void Flush() override {}
  std::uint64_t Process() override;

private:
  std::unique_ptr<JP2Impl> mp_impl;
  bool m_done = false;
};

// Reads the header of a JP2 file. Returns false, and zeros, for anything else; a bare codestream is no file.
// An image with a palette has the three components of its colours.
bool JPXGetImageInfo(Filter& input, std::uint32_t& width, std::uint32_t& height,
                     std::uint32_t& component_count, std::uint32_t& bit_depth);

}  // namespace flx::Filters
