/*
 * Maps memory for pixels, and clears or fills boxes of it. MakeSurface asks Reserve for the bytes
 * of all rows, and Reserve hands out the old block, with whatever it holds, as long as that is
 * large enough.
 */
#include "PDF/Render/PDFAGG/Pixels/SurfaceBuffer.h"

#include <cstring>
#include <utility>

#include "Common/Exception.h"
#include "Platform/Memory.h"

namespace flx::PDF {

std::uint8_t* SurfaceBuffer::Reserve(std::uint64_t num_bytes) {
  if (num_bytes <= m_capacity) return mp_data;
  // The old block goes first, so that the two are never held at once. If mapping fails, the buffer
  // is left empty and can be used again.
  Release();
  void* const address =
      m_use == e_filled_whole ? Platform::MapDenseMemory(num_bytes) : Platform::MapMemory(num_bytes);
  FLX_CHECK_AS(Common::BadAllocException, address, "Bad Allocation");
  m_capacity = num_bytes;
  return mp_data = static_cast<std::uint8_t*>(address);
}

Surface SurfaceBuffer::MakeSurface(int width, int height, int pix_bytes) {
  const std::int64_t stride = StrideOf(width, pix_bytes);
  return {Reserve(stride * height), stride, width, height, pix_bytes};
}

void SurfaceBuffer::Release() noexcept {
  if (mp_data) Platform::UnmapMemory(std::exchange(mp_data, nullptr), std::exchange(m_capacity, 0));
}

void SurfaceBuffer::Swap(SurfaceBuffer& other) noexcept {
  // The use stays behind, and decides only how later blocks are mapped.
  std::swap(mp_data, other.mp_data);
  std::swap(m_capacity, other.m_capacity);
}

void ClearPixels(const Surface& surface, const IntBox& box) {
  if (box.IsEmpty()) return;
  const std::size_t row_bytes = static_cast<std::size_t>(box.Width()) * surface.pix_bytes;
  for (int y = box.y1; y < box.y2; ++y) std::memset(surface.Pixel(box.x1, y), 0, row_bytes);
}

void FillPixels(const Surface& surface, const IntBox& box, const std::uint8_t* pixel) {
  if (box.IsEmpty()) return;
  const std::size_t row_bytes = static_cast<std::size_t>(box.Width()) * surface.pix_bytes;
  std::uint8_t* const first_row = surface.Pixel(box.x1, box.y1);
  std::memcpy(first_row, pixel, surface.pix_bytes);
  // Doubles what is filled: a row of 20 bytes with 4-byte pixels takes copies of 4, 8 and the
  // remaining 4. Source and target never overlap, as memcpy demands.
  for (std::size_t done = surface.pix_bytes; done < row_bytes; done *= 2)
    std::memcpy(first_row + done, first_row, std::min(done, row_bytes - done));
  for (int y = box.y1 + 1; y < box.y2; ++y) std::memcpy(surface.Pixel(box.x1, y), first_row, row_bytes);
}

}  // namespace flx::PDF
