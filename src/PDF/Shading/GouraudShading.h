/*
 * Offers both triangle meshes through one class, whose flag decides the reported type and how
 * vertices are connected. The mesh is parsed on demand and shared by later calls.
 */
#pragma once
#include "PDF/Shading/MeshReader.h"

namespace flx::PDF::Shd {

// Free-form and lattice-form meshes of triangles.
class GouraudShading final : public ShadingImpl {
public:
  GouraudShading(SDF::Obj* obj, bool lattice) : ShadingImpl(obj), m_lattice(lattice) {}

  Shading::Type GetType() const override {
    return m_lattice ? Shading::e_lattice_gouraud_shading : Shading::e_free_gouraud_shading;
  }
  GouraudMeshPtr GetGouraudMesh() const override;
  void TrimMeshes() const override;

private:
  GouraudMeshPtr Parse() const;

  const bool m_lattice;
  ParsedOnce<GouraudMesh> m_mesh;
};

}  // namespace flx::PDF::Shd
