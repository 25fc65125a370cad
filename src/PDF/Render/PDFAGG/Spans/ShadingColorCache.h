#pragma once
#include <cstdint>
#include <vector>

#include "PDF/Shading/Shading.h"

namespace flx::PDF {
class PixFmt;

// The device colours of an axial or radial shading, at even steps over its domain. Each is worked out when a
// pixel first asks for it, and is kept for the next fill with the same shading, as for the glyphs of a text.
class ShadingColorCache {
public:
  // Index 0 is the start of the domain, and `last_index` its end. The pixel format is prepared for the
  // shading's colour space, and stays so during the fill.
  void Begin(const Shading& shading, int last_index, const PixFmt& pixfmt);
  void Clear() { m_shading = {}; }

  int last_index() const { return m_last_index; }
  int pix_bytes() const { return m_pix_bytes; }
  // Valid until the next call.
  const std::uint8_t* GetColor(int index) {
    const int slot = index & (e_max_slots - 1);
    if (m_indices[slot] != index) [[unlikely]]
      Evaluate(index, slot);
    return &m_colors[static_cast<std::size_t>(slot) * m_pix_bytes];
  }

private:
  // There is about one index for each pixel along the gradient, so a fill sees no more than this in a row.
  enum { e_max_slots = 1 << 14 };

  void Evaluate(int index, int slot);

  Shading m_shading;
  ColorSpace m_space;
  const PixFmt* mp_pixfmt = nullptr;
  double m_t0 = 0, m_t1 = 0;
  int m_last_index = 0, m_pix_bytes = 0;
  bool m_has_spots = false;
  // By slot; -1 for an empty one.
  std::vector<int> m_indices;
  std::vector<std::uint8_t> m_colors;
};

}  // namespace flx::PDF
