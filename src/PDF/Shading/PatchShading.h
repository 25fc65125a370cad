#pragma once
#include <mutex>
#include <vector>

#include "PDF/Shading/MeshReader.h"
#include "PDF/Shading/PatchMesher.h"

namespace flx::PDF::Shd {

// Meshes of curved patches. The triangles of a patch are kept while only the position and the clip of the
// view change, as they do from tile to tile.
class PatchShading : public ShadingImpl {
public:
  std::vector<GouraudMeshPtr> GetGouraudMeshes(const Common::Matrix2D& to_device, const Rect& clip,
                                               double tolerance, bool fold) const override;
  void TrimMeshes() const override;

protected:
  using ShadingImpl::ShadingImpl;

private:
  struct Patches {
    std::vector<ShadingPatch> patches;
    std::shared_ptr<const MeshColorTable> color_table;
  };

  Patches Parse() const;
  void ForgetStaleMeshes(const PatchView& view) const;

  ParsedOnce<Patches> m_patches;

  // Guards the rest.
  mutable std::mutex m_mutex;
  mutable PatchView m_view;
  // By patch; empty where it has none.
  mutable std::vector<PatchMesher::Result> m_meshes;
};

class CoonsShading final : public PatchShading {
public:
  explicit CoonsShading(SDF::Obj* obj) : PatchShading(obj) {}
  Shading::Type GetType() const override { return Shading::e_coons_shading; }
};

class TensorShading final : public PatchShading {
public:
  explicit TensorShading(SDF::Obj* obj) : PatchShading(obj) {}
  Shading::Type GetType() const override { return Shading::e_tensor_shading; }
};

}  // namespace flx::PDF::Shd
