#pragma once
#include <memory>
#include <vector>

#include "PDF/Shading/Shading.h"

namespace flx::PDF::Shd {
struct GouraudMesh;

// What the seven types of shadings have in common. `Shading` describes the operations; here, those of single
// types throw.
class ShadingImpl : public SDF::SharedResource {
public:
  // Without building anything.
  static Shading::Type GetShadingType(const SDF::Obj* obj);
  static std::unique_ptr<ShadingImpl> Create(SDF::Obj* obj);

  SDF::Obj* GetSDFObj() const override { return mp_obj; }
  virtual Shading::Type GetType() const = 0;
  const ColorSpace& GetColorSpace() const { return m_base_cs; }
  bool HasBBox() const;
  Rect GetBBox() const;
  bool HasBackground() const;
  ColorPt GetBackground() const;
  bool GetAntialias() const;

  virtual double GetParamStart() const;
  virtual double GetParamEnd() const;
  virtual bool IsExtendStart() const;
  virtual bool IsExtendEnd() const;
  virtual void GetColor(double x, double y, ColorPt& color) const;
  // How many operations that can take.
  virtual std::size_t CountColorSteps() const { return 1; }
  virtual void GetColor(double t, ColorPt& color) const;
  virtual void GetCoords(double& x0, double& y0, double& r0, double& x1, double& y1, double& r1) const;
  virtual void GetCoords(double& x0, double& y0, double& x1, double& y1) const;
  virtual void GetDomain(double& x0, double& x1, double& y0, double& y1) const;
  virtual Common::Matrix2D GetMatrix() const;

  // Triangle meshes. The stream is decoded at the first call.
  virtual std::shared_ptr<const GouraudMesh> GetGouraudMesh() const;
  // Patch meshes: triangles for each patch that meets the device box `clip`. Their corners lie within
  // `tolerance` pixels of where they belong. With `fold`, a patch that lies on itself has the right part on
  // top.
  virtual std::vector<std::shared_ptr<const GouraudMesh>> GetGouraudMeshes(const Common::Matrix2D& to_device,
                                                                           const Rect& clip, double tolerance,
                                                                           bool fold) const;
  // Meshes are kept for the next fill. This lets go of them if they are large.
  virtual void TrimMeshes() const {}

protected:
  explicit ShadingImpl(SDF::Obj* obj);

private:
  const ColorSpace m_base_cs;
  SDF::Obj* mp_obj;
};

}  // namespace flx::PDF::Shd
