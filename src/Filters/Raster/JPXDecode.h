#pragma once
#include <cstdint>
#include <memory>

#include "Filters/Cancellable.h"
#include "Filters/Filter.h"
#include "Filters/IFallible.h"
#include "Filters/Raster/IRasterDecoder.h"

namespace flx::Filters {
class JP2Impl;

// Decodes JPEG 2000 images row by row. The constructor throws when the data are no such image; where they end
// early, so do the rows, or they lack detail. Rows also end where memory does: ask HasFailed before the
// result takes the place of the image.
class JPXDecode : public BufFilter, public IRasterDecoder, public Cancellable, public IFallible {
public:
  // What to deliver of an image with opacity: how it looks on white, only its colours, or only the opacity.
  enum class Channels { e_on_white, e_colors, e_opacity };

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
  bool HasFailed() const override { return m_has_failed; }
  Layout GetLayout() override;
  int Reduce(int halvings) override;
  // Before all else.
  void SelectChannels(Channels channels);

private:
  std::unique_ptr<JP2Impl> mp_impl;
  bool m_done = false, m_has_failed = false;
};

// Reads the header of a JP2 file. Returns false, and zeros, for anything else; a bare codestream is no file.
// An image with a palette has the three components of its colours.
bool JPXGetImageInfo(Filter& input, std::uint32_t& width, std::uint32_t& height,
                     std::uint32_t& component_count, std::uint32_t& bit_depth);

}  // namespace flx::Filters
