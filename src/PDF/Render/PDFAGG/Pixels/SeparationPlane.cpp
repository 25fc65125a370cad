/*
 * Keeps the ink of spot colorants apart from the pixels of a surface, and merges it into a run of
 * them or the whole surface on demand. Planes start without ink, are found by name, and are laid
 * on in the order in which they were added. Compositing changes neither alpha nor the planes, so a
 * second pass over the same pixels would add the ink again.
 */
#include "PDF/Render/PDFAGG/Pixels/SeparationPlane.h"

#include <algorithm>

#include "Common/Exception.h"
#include "PDF/Render/PDFAGG/Pixels/PixelMath.h"

namespace flx::PDF {

SeparationPlane::SeparationPlane(std::string name, const ColorSpace& space, int component,
                                 const Surface& surface)
    : m_name(std::move(name)),
      m_width(surface.width),
      m_plane(MakeZeroedArray<std::uint8_t>(m_width * surface.height)) {
  FLX_CHECK_AS(Common::BadAllocException, m_plane, "Bad Allocation");
  std::vector<std::uint8_t> full_tint(space.GetComponentNum());
  full_tint[component] = 255;
  space.Convert2RGB(full_tint, m_bgr.data());
  // GrayOfBGR and the BGR layout take blue first.
  std::swap(m_bgr[0], m_bgr[2]);
  space.Convert2CMYK(full_tint, m_cmyk.data());
}

void SeparationPlane::Composite(std::uint8_t* pixel, int pix_bytes, int x, int y, int n) const {
  const int colors = pix_bytes - 1;
  const std::uint8_t gray = GrayOfBGR(m_bgr.data());
  const std::uint8_t* const light = colors == 1 ? &gray : m_bgr.data();
  const std::uint8_t* const inks = &m_plane[y * m_width + x];
  for (int i = 0; i < n; ++i, pixel += pix_bytes) {
    if (inks[i] == 0 || pixel[colors] == 0) continue;
    const std::uint8_t alpha = pixel[colors];
    // Undoes the premultiplication of the paper: with alpha 128, a byte of 191 leaves 64, which
    // becomes 127 of 255, so the tint is 128.
    const std::uint8_t tint = 255 - DivideByAlpha(255 - inks[i], alpha);
    // Process inks add up; light is filtered by one ink after the other.
    for (int c = 0; c < std::min(colors, 4); ++c) {
      // An amount of ink has to be scaled by alpha before it is taken from a premultiplied pixel;
      // a filter for light doesn't. The fifth byte of the 6-byte layout stays as it is.
      pixel[c] = colors >= 4 ? ClampToByte(pixel[c] - MulBytes(MulBytes(m_cmyk[c], tint), alpha))
                             : MulBytes(pixel[c], 255 - MulBytes(255 - light[c], tint));
    }
  }
}

int SeparationPlanes::Find(std::string_view name) const {
  const auto found = std::find_if(m_planes.begin(), m_planes.end(),
                                  [name](const SeparationPlane& plane) { return plane.GetName() == name; });
  return found == m_planes.end() ? -1 : static_cast<int>(found - m_planes.begin());
}

int SeparationPlanes::FindOrAddSpotPlane(const std::string& name, const ColorSpace& space, int component,
                                         const Surface& surface) {
  if (const int index = Find(name); index >= 0) return index;
  // This may move the planes in memory, so references to them end here, while indexes stay good.
  m_planes.emplace_back(name, space, component, surface);
  return static_cast<int>(m_planes.size()) - 1;
}

void SeparationPlanes::Composite(std::uint8_t* pixels, int pix_bytes, int x, int y, int n) const {
  for (const SeparationPlane& plane : m_planes) plane.Composite(pixels, pix_bytes, x, y, n);
}

void SeparationPlanes::CompositeSpotPlanes(const Surface& target) const {
  for (int y = 0; y < target.height; ++y) Composite(target.Row(y), target.pix_bytes, 0, y, target.width);
}

}  // namespace flx::PDF
