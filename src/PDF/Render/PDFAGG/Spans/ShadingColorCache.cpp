/*
 * Keeps device colours by slot from one fill to the next, and starts over when the shading, colour
 * space, step count or pixel layout changes.
 */
#include "PDF/Render/PDFAGG/Spans/ShadingColorCache.h"

#include <algorithm>

#include "PDF/Render/PDFAGG/Pixels/PixFmt.h"

namespace flx::PDF {

void ShadingColorCache::Begin(const Shading& shading, int last_index, const PixFmt& pixfmt) {
  mp_pixfmt = &pixfmt;
  const ColorSpace space = shading.GetColorSpace();
  const bool has_spots = pixfmt.GetSpotColorantCount(space) > 0;
  if (shading.Get() == m_shading.Get() && space.Get() == m_space.Get() && last_index == m_last_index &&
      pixfmt.GetSourcePixBytes() == m_pix_bytes && has_spots == m_has_spots) {
    return;
  }
  Clear();
  m_space = space;
  m_t0 = shading.GetParamStart();
  m_t1 = shading.GetParamEnd();
  m_last_index = last_index;
  m_pix_bytes = pixfmt.GetSourcePixBytes();
  m_has_spots = has_spots;
  // With fewer steps than slots, masking leaves an index unchanged, so 51 slots hold indices 0 to
  // 50. Beyond that, indices 16384 apart take turns in a slot.
  m_indices.assign(std::min<int>(last_index + 1, e_max_slots), -1);
  m_colors.resize(m_indices.size() * m_pix_bytes);
  // Set last: if an allocation throws before this, the cleared shading doesn't pass for a filled
  // cache.
  m_shading = shading;
}

void ShadingColorCache::Evaluate(int index, int slot) {
  ColorPt color;
  m_shading.GetColor(index * (m_t1 - m_t0) / m_last_index + m_t0, color);
  const SpanColor device_color = mp_pixfmt->ToDeviceColor(m_space, color, 1);
  std::copy_n(device_color.bytes, m_pix_bytes, &m_colors[static_cast<std::size_t>(slot) * m_pix_bytes]);
  m_indices[slot] = index;
}

}  // namespace flx::PDF
