/*
 * Decodes the patches of type 6 and 7 shadings and hands out a triangle mesh for each patch whose
 * box meets the clip. The patches are parsed on demand and kept in m_patches, while the meshes are
 * cached by patch index under m_mutex. A call first drops the meshes that the new view makes
 * stale, then counts the cells of those it can reuse and has a PatchMesher make the others.
 * Trimming lets go of either store once it's large, and the next call fills it again.
 */
#include "PDF/Shading/PatchShading.h"

namespace flx::PDF::Shd {

namespace {

constexpr int s_shared_points = 4, s_shared_colors = 2;

// The flag, from 1 to 3, tells which edge of the patch before becomes the first one.
void TakeOverEdge(ShadingPatch& previous, std::uint32_t flag, ShadingPatch& patch) {
  const int corner = static_cast<int>(flag);
  // The boundary is a closed loop, hence the wrapping. With 12 boundary points, flag 1 takes
  // points 3 to 6 and colours 1 and 2, while flag 3 takes points 9, 10, 11 and 0 and colours 3 and
  // 0.
  for (int i = 0; i < s_shared_points; ++i)
    patch.PointAt(i) = previous.PointAt((3 * corner + i) % ShadingPatch::boundary_point_count);
  for (int i = 0; i < s_shared_colors; ++i) {
    patch.colors[i] = previous.colors[(corner + i) % 4];
    patch.t[i] = previous.t[(corner + i) % 4];
  }
}

// Leaves out the translation and the clip, which don't alter how finely a patch must be cut.
bool HasSameShapes(const PatchView& a, const PatchView& b) {
  const Common::Matrix2D &m = a.to_device, &n = b.to_device;
  return m.m_a == n.m_a && m.m_b == n.m_b && m.m_c == n.m_c && m.m_d == n.m_d && a.tolerance == b.tolerance &&
         a.fold == b.fold;
}

bool ShowsTheSame(const PatchView& a, const PatchView& b) {
  return a.to_device.m_h == b.to_device.m_h && a.to_device.m_v == b.to_device.m_v && a.clip.IsEqual(b.clip);
}

}  // namespace

// Data that are cut short or have a bad flag end there.
PatchShading::Patches PatchShading::Parse() const {
  const bool is_coons = GetType() == Shading::e_coons_shading;
  const int point_count = is_coons ? ShadingPatch::boundary_point_count : ShadingPatch::point_count;
  MeshReader reader(*this);
  const std::size_t whole_size = reader.GetRecordSize(point_count, 4);
  const std::size_t continued_size = reader.GetRecordSize(point_count - s_shared_points, 4 - s_shared_colors);
  // With the smallest mesh, and what the allocator adds to its four blocks. Finer meshes take as much again.
  const std::size_t memory_size = 2 * (sizeof(ShadingPatch) + sizeof(GouraudMesh) + 4 * sizeof(MeshVertex) +
                                       256 + 8 * reader.GetColorHeapSize());
  std::vector<ShadingPatch> patches;
  patches.reserve(reader.Load(continued_size, memory_size));

  while (const std::size_t bytes_left = reader.StartRecord()) {
    const std::uint32_t flag = reader.ReadFlag();
    // The first record has no patch before it to take an edge from, so only flag 0 will do. This
    // also keeps patches.back() below from being called on an empty vector.
    if (patches.empty()) {
      FLX_CHECK(flag == 0, is_coons ? "Invalid edge flag in type 6 shading" : "Invalid edge flag in type 7 shading");
      if (bytes_left < whole_size) MeshReader::RefuseShortData();
    }
    if (flag > 3 || bytes_left < (flag == 0 ? whole_size : continued_size)) break;
    ShadingPatch patch;
    if (flag != 0) TakeOverEdge(patches.back(), flag, patch);
    for (int i = flag != 0 ? s_shared_points : 0; i < point_count; ++i) patch.PointAt(i) = reader.ReadPoint();
    for (int i = flag != 0 ? s_shared_colors : 0; i < 4; ++i) reader.ReadColor(patch.colors[i], patch.t[i]);
    // A Coons record holds the boundary points only, so the inner ones are derived here, once all
    // the boundary is in place.
    if (is_coons) patch.SetCoonsInterior();
    patches.push_back(std::move(patch));
  }
  return {std::move(patches), reader.GetColorTable()};
}

std::vector<GouraudMeshPtr> PatchShading::GetGouraudMeshes(const Common::Matrix2D& to_device,
                                                           const Rect& clip, double tolerance,
                                                           bool fold) const {
  const auto parsed = m_patches.Get([this] { return std::make_shared<Patches>(Parse()); });
  // These references point into *parsed, so it has to stay in scope until the meshes are made.
  const auto& [patches, color_table] = *parsed;
  PatchView view{to_device, clip, tolerance, fold};
  view.clip.Normalize();
  PatchMesher mesher(view, GetVertexColorSpace(GetColorSpace()), color_table);

  const std::lock_guard lock(m_mutex);
  m_meshes.resize(patches.size());
  // Compares the new view with the one in m_view, so it must run before that is overwritten.
  ForgetStaleMeshes(view);
  m_view = view;
  std::vector<GouraudMeshPtr> meshes;
  for (std::size_t i = 0; i < patches.size(); ++i) {
    const Rect box = patches[i].GetBBox(to_device);
    // A skipped patch keeps what it has in the cache. The result may thus be shorter than the
    // patches, and its indices don't match theirs, though the order does.
    if (!Rect().IntersectRect(box, view.clip)) continue;
    if (m_meshes[i].mesh) {
      mesher.CountCells(*m_meshes[i].mesh);
    } else {
      m_meshes[i] = mesher.Mesh(patches[i], box);
    }
    meshes.push_back(m_meshes[i].mesh);
  }
  return meshes;
}

void PatchShading::TrimMeshes() const {
  m_patches.ForgetIf([](const Patches& parsed) {
    return parsed.patches.size() * ShadingPatch::point_count > s_many_vertices;
  });
  const std::lock_guard lock(m_mutex);
  std::size_t vertex_count = 0;
  // A patch without a mesh counts as 1, so that a very long list of empty results is let go too.
  for (const PatchMesher::Result& result : m_meshes)
    vertex_count += result.mesh ? result.mesh->vertices.size() : 1;
  if (vertex_count > s_many_vertices) m_meshes = decltype(m_meshes)();
}

// Also those beyond what one view may take, which pile up as a view moves over the shading.
void PatchShading::ForgetStaleMeshes(const PatchView& view) const {
  const bool has_same_shapes = HasSameShapes(view, m_view);
  if (has_same_shapes && ShowsTheSame(view, m_view)) return;
  std::size_t kept_cells = 0;
  for (PatchMesher::Result& result : m_meshes) {
    // An empty result isn't complete, so the mesh is never null where it's read. The limit is
    // tested before adding: with 1,499,999 cells kept, a mesh of 100 more still stays, and the
    // next one goes.
    if (has_same_shapes && result.is_complete && kept_cells < PatchMesher::max_view_cells) {
      kept_cells += result.mesh->triangles.size() / 2;
    } else {
      result = {};
    }
  }
}

}  // namespace flx::PDF::Shd
