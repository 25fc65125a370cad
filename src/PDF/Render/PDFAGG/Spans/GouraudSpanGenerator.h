#pragma once
#include <atomic>
#include <cstdint>
#include <span>
#include <vector>

#include "PDF/Render/PDFAGG/Pixels/IntBox.h"
#include "PDF/Render/PDFAGG/Spans/ShadingSpans.h"
#include "PDF/Shading/GouraudMesh.h"

namespace flx::PDF {

// The colours of the triangles of a mesh shading. It draws them opaquely into a band of rows, so that each
// pixel is composited once, and no net of edges shows through opacity, blend modes or masks.
class GouraudSpanGenerator final : public ISpanGenerator {
public:
  // The meshes are those of one shading. Only what meets the box is kept. The flag may be null.
  GouraudSpanGenerator(const ShadingPaint& paint, std::span<const Shd::GouraudMeshPtr> meshes,
                       const IntBox& box, const std::atomic<bool>* cancel);

  // What there is to paint of that box. Only these pixels may be asked for.
  const IntBox& box() const { return m_box; }
  void generate(std::uint8_t* pixels, int x, int y, int n) override;
  int GetPriceOfPixel() const override { return Prices::s_shading; }

private:
  struct Triangle {
    Shd::MeshTriangle vertices;
    // The rows that it may paint.
    int y1, y2;
  };
  // What a pixel of the band has got so far: nothing, a triangle that comes close to its centre, or one that
  // covers that.
  enum Hit : std::uint8_t { e_none, e_near, e_inside };

  bool HasBackground() const { return m_paint.outside.bytes[m_pix_bytes - 1] != 0; }
  void AddMesh(const Shd::GouraudMesh& mesh, bool is_patch);
  std::uint32_t AddVertex(const Shd::GouraudMesh& mesh, std::uint32_t index);
  void DrawBand(int y);
  // Returns the work, in pixels.
  template <int FixedChannels>
  std::int64_t DrawTriangle(const Triangle& triangle);

  const ShadingPaint& m_paint;
  const std::atomic<bool>* const mp_cancel;
  const ColorSpace m_space;
  const int m_pix_bytes;
  IntBox m_box, m_bounds;

  // Empty unless the shading has a function. Then a vertex has one value, its place in this table; otherwise
  // one for each byte of a pixel.
  std::vector<std::uint8_t> m_table;
  int m_channels;
  std::vector<Common::Point> m_points;
  std::vector<float> m_values;
  std::vector<Triangle> m_triangles;

  // By the vertices of the mesh being added: their points on the device, and their places in the above.
  std::vector<Common::Point> m_mesh_points;
  std::vector<std::int32_t> m_mesh_places;

  IntBox m_band;
  std::vector<std::uint8_t> m_band_pixels;
  std::vector<Hit> m_band_hits;
};

}  // namespace flx::PDF
