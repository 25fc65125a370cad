#pragma once
#include <array>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "Common/Memory/ZeroedArray.h"
#include "PDF/Color/ColorSpace.h"
#include "PDF/Render/PDFAGG/Pixels/Surface.h"

namespace flx::PDF {

// The ink of one spot colorant on a surface, while overprint is simulated. A byte is 0 where there is no ink;
// otherwise 255 less the byte is the paper that shows, premultiplied by the alpha of the surface's pixel.
class SeparationPlane {
public:
  // The colorant is that component of the space.
  SeparationPlane(std::string name, const ColorSpace& space, int component, const Surface& surface);

  const std::string& GetName() const { return m_name; }
  std::uint8_t& At(int x, int y) { return m_plane[static_cast<std::size_t>(y) * m_width + x]; }
  // Adds the look of the ink to the n pixels from (x, y) on, which may have any of the three layouts.
  void Composite(std::uint8_t* pixels, int pix_bytes, int x, int y, int n) const;

private:
  std::string m_name;
  std::size_t m_width;
  ZeroedArray<std::uint8_t> m_plane;
  // How the full tint looks.
  std::array<std::uint8_t, 3> m_bgr;
  std::array<std::uint8_t, 4> m_cmyk;
};

// The planes of a render job, or of a transparency group.
class SeparationPlanes {
public:
  static constexpr std::size_t s_max_planes = 64;

  bool IsEmpty() const { return m_planes.empty(); }
  std::size_t Size() const { return m_planes.size(); }
  SeparationPlane& operator[](std::size_t index) { return m_planes[index]; }
  void Clear() { m_planes.clear(); }

  // An index, or -1.
  int Find(std::string_view name) const;
  int FindOrAddSpotPlane(const std::string& name, const ColorSpace& space, int component,
                         const Surface& surface);

  // As SeparationPlane::Composite, for all planes.
  void Composite(std::uint8_t* pixels, int pix_bytes, int x, int y, int n) const;
  // Merges all planes into the surface that they were made for, or one of its size. Pixels without ink aren't
  // read.
  void CompositeSpotPlanes(const Surface& target) const;

private:
  std::vector<SeparationPlane> m_planes;
};

}  // namespace flx::PDF
