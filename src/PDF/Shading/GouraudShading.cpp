/*
 * Turns the stream of a free-form or lattice mesh into vertices, triangles and edges. Parse runs
 * when a mesh is first asked for: it reads all vertices in stream order, then connects them by
 * their flags or by their place in the rows. The result is shared and kept until TrimMeshes drops
 * a large one, after which the next request parses the stream again.
 */
#include "PDF/Shading/GouraudShading.h"

#include <algorithm>

#include "SDF/Values.h"

namespace flx::PDF::Shd {

namespace {

// A flag of 1 or 2 on the vertex behind a triangle makes the next one of it and an edge of that triangle.
void ConnectFreeForm(const std::vector<std::uint8_t>& flags, GouraudMesh& mesh) {
  std::vector<MeshEdge>& edges = mesh.edges;
  // Enough for the reserves: a vertex that continues brings one triangle and two edges, while
  // three that start afresh bring one triangle and three edges.
  const std::size_t continued = flags.size() - std::count(flags.begin(), flags.end(), 0);
  mesh.triangles.reserve(flags.size() / 3 + continued);
  edges.reserve(flags.size() + continued);
  for (std::uint32_t next = 0; next < flags.size();) {
    const auto tri = static_cast<std::int32_t>(mesh.triangles.size());
    if (tri == 0 || flags[next] == 0) {
      // One or two vertices at the end can't start a triangle and are left unconnected.
      if (flags.size() - next < 3) return;
      const std::uint32_t p = next, q = next + 1, r = next + 2;
      mesh.triangles.push_back({p, q, r});
      edges.insert(edges.end(), {{p, q, tri}, {q, r, tri}, {r, p, tri}});
      next += 3;
      continue;
    }
    // Copied, because push_back may move the triangles. The last two edges are always bc and then
    // ca of this triangle, and both branches below keep that order for the next vertex.
    const auto [a, b, c] = mesh.triangles.back();
    const std::uint32_t r = next++;
    if (flags[r] == 1) {
      mesh.triangles.push_back({b, c, r});
      edges[edges.size() - 2].adj_tri = tri;
      edges.insert(edges.end(), {{r, c, tri}, {b, r, tri}});
    } else {
      mesh.triangles.push_back({a, c, r});
      edges.back().adj_tri = tri;
      edges.insert(edges.end(), {{c, r, tri}, {r, a, tri}});
    }
  }
}

void ConnectLattice(std::uint32_t width, GouraudMesh& mesh) {
  // Rounds down, so an incomplete last row is ignored: 7 vertices at a width of 3 make 2 rows. The
  // width must not be 0, which Parse has checked.
  const std::size_t height = mesh.vertices.size() / width;
  mesh.triangles.reserve(2 * mesh.vertices.size());
  mesh.edges.reserve(3 * mesh.vertices.size());
  for (std::uint32_t row = 0; row + 1 < height; ++row) {
    for (std::uint32_t column = 0; column + 1 < width; ++column) {
      const std::uint32_t i0 = row * width + column, i1 = i0 + 1, i2 = i0 + width, i3 = i2 + 1;
      const auto tri = static_cast<std::int32_t>(mesh.triangles.size());
      // The lower triangle of the cell one row up. With a width of 4 a row has 6 triangles, so the
      // cell with tri = 6 finds 6 + 1 - 6 = 1.
      const std::int32_t above = row > 0 ? tri + 1 - 2 * static_cast<std::int32_t>(width - 1) : -1;
      const std::int32_t right = column + 2 < width ? tri + 2 : -1;
      mesh.triangles.insert(mesh.triangles.end(), {{i0, i1, i2}, {i1, i2, i3}});
      mesh.edges.insert(mesh.edges.end(),
                        {{i0, i1, above, tri}, {i1, i2, tri + 1, tri}, {i1, i3, right, tri + 1}});
      // Each cell adds its top, diagonal and right edges. Left and bottom edges are added only on
      // the border, as elsewhere a neighbour brings them.
      if (column == 0) mesh.edges.push_back({i0, i2, tri});
      if (row + 2 == height) mesh.edges.push_back({i2, i3, tri + 1});
    }
  }
}

}  // namespace

GouraudMeshPtr GouraudShading::GetGouraudMesh() const {
  return m_mesh.Get([this] { return Parse(); });
}

void GouraudShading::TrimMeshes() const {
  // Those who still hold the mesh keep it alive through their own pointer.
  m_mesh.ForgetIf([](const GouraudMesh& mesh) { return mesh.vertices.size() > s_many_vertices; });
}

GouraudMeshPtr GouraudShading::Parse() const {
  std::int32_t vertices_per_row = 0;
  if (m_lattice) {
    vertices_per_row = SDF::GetInteger(GetSDFObj()->Get(SDF::e_VerticesPerRow).Value());
    FLX_CHECK(vertices_per_row>=2, "VerticesPerRow must be greater than 2");
  }
  MeshReader reader(*this);
  // Each vertex may bring two triangles and three edges, and a fill needs as much again.
  const std::size_t memory_size =
      sizeof(MeshVertex) + reader.GetColorHeapSize() + 2 * (2 * sizeof(MeshTriangle) + 3 * sizeof(MeshEdge));
  const auto mesh = std::make_shared<GouraudMesh>();
  mesh->color_table = reader.GetColorTable();
  mesh->vertices.resize(reader.Load(reader.GetRecordSize(1, 1), memory_size));

  std::vector<std::uint8_t> flags;
  flags.reserve(mesh->vertices.size());
  for (MeshVertex& vertex : mesh->vertices) {
    reader.StartRecord();
    const std::uint32_t flag = reader.ReadFlag();
    // Unknown flags start a new triangle, as 0 does.
    flags.push_back(flag <= 2 ? flag : 0);
    vertex.point = reader.ReadPoint();
    reader.ReadColor(vertex.color, vertex.t);
  }
  if (m_lattice) {
    ConnectLattice(vertices_per_row, *mesh);
  } else {
    ConnectFreeForm(flags, *mesh);
  }
  // Leftover bytes without any triangle are an error, but a stream that ends exactly after its
  // last vertex gives an empty mesh.
  if (mesh->triangles.empty() && reader.StartRecord() != 0) MeshReader::RefuseShortData();
  return mesh;
}

}  // namespace flx::PDF::Shd
