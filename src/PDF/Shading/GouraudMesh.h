#pragma once
#include <cstdint>
#include <memory>
#include <vector>

#include "Common/Geometry/Geometry.h"
#include "PDF/Base/ColorPt.h"

namespace flx::PDF::Shd {

struct MeshVertex {
  // In the shading's space.
  Common::Point point;
  // For an Indexed colour space, of its base.
  ColorPt color;
  // What the shading's function gets; 0 when there is none.
  double t = 0;
  // On the boundary of a patch, the edges that start and end here.
  std::int32_t out_edge = -1, in_edge = -1;
};

struct MeshTriangle {
  std::uint32_t a, b, c;
};

// From vertex a to vertex b. -1 is no triangle and no vertex.
struct MeshEdge {
  std::uint32_t a, b;
  std::int32_t tri = -1, adj_tri = -1;
  // In patches, the third vertex of `tri`.
  std::int32_t opposite = -1;
};

// The values of a shading's function, at even steps from the first t to the last.
struct MeshColorTable {
  static constexpr int size = 1024;

  // From 0 to size - 1 for those in the range, with a fraction.
  double GetPosition(double t) const {
    return t_last != t_first ? (t - t_first) / (t_last - t_first) * (size - 1) : 0;
  }
  const ColorPt& GetColor(double t) const;

  double t_first = 0, t_last = 0;
  std::vector<ColorPt> colors;
};

// Triangles whose colours run from corner to corner; later ones lie on top. A mesh never changes once it is
// handed out, and may outlive its shading.
struct GouraudMesh {
  std::vector<MeshVertex> vertices;
  std::vector<MeshTriangle> triangles;
  // Of a patch, only those of its boundary.
  std::vector<MeshEdge> edges;
  // Null without a function. With one, it is t that runs from corner to corner.
  std::shared_ptr<const MeshColorTable> color_table;
};

// More than these take megabytes.
inline constexpr std::size_t s_many_vertices = 1 << 16;

using GouraudMeshPtr = std::shared_ptr<const GouraudMesh>;

}  // namespace flx::PDF::Shd
