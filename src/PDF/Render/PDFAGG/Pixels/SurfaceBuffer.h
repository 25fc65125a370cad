#pragma once
#include <cstdint>

#include "PDF/Render/PDFAGG/Pixels/Surface.h"

namespace flx::PDF {

// Memory for pixels, kept from one use to the next. Nothing is cleared.
class SurfaceBuffer {
public:
  // What is filled whole gets large pages, which cost a thirtieth of the time to touch first.
  enum Use { e_filled_whole, e_filled_sparsely };

  explicit SurfaceBuffer(Use use) : m_use(use) {}
  SurfaceBuffer(const SurfaceBuffer&) = delete;
  SurfaceBuffer& operator=(const SurfaceBuffer&) = delete;
  ~SurfaceBuffer() { Release(); }

  // Rows start at multiples of 4 bytes.
  static std::int64_t StrideOf(std::int64_t width, int pix_bytes) { return (width * pix_bytes + 3) & ~3; }

  // Both throw BadAllocException, and lose the old bytes when they need more room.
  std::uint8_t* Reserve(std::uint64_t num_bytes);
  Surface MakeSurface(int width, int height, int pix_bytes);
  void Release() noexcept;
  // Exchanges the memory.
  void Swap(SurfaceBuffer& other) noexcept;
  std::uint64_t GetCapacity() const { return m_capacity; }

private:
  Use m_use;
  std::uint8_t* mp_data = nullptr;
  std::uint64_t m_capacity = 0;
};

// Of the pixels within the box, which lies inside the surface.
void ClearPixels(const Surface& surface, const IntBox& box);
void FillPixels(const Surface& surface, const IntBox& box, const std::uint8_t* pixel);

}  // namespace flx::PDF
