// Reads a stream as a mesh shading, and cuts its patches up for two views.
#include <cstdlib>

#include "PDF/Base/Rect.h"
#include "PDF/Shading/GouraudMesh.h"
#include "PDF/Shading/ShadingImpl.h"
#include "StreamInput.h"

using namespace flx::PDF;

namespace {

void Check(const Shd::GouraudMesh& mesh) {
  for (const Shd::MeshTriangle& triangle : mesh.triangles)
    if (std::max({triangle.a, triangle.b, triangle.c}) >= mesh.vertices.size()) std::abort();
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* input, std::size_t size) {
  try {
    flx::SDF::SDFDoc doc;
    const Shading shading(flx::MakeStream(doc, {input, size}));
    if (shading.GetType() < Shading::e_coons_shading) {
      Check(*shading.Impl().GetGouraudMesh());
      return 0;
    }
    for (const double shift : {0, 50}) {
      for (const auto& mesh :
           shading.Impl().GetGouraudMeshes({0.3, 0, 0, 0.3, shift, 0}, {0, 0, 99, 99}, 2, true))
        Check(*mesh);
    }
  } catch (const flx::Common::Exception&) {
    // Most inputs are no shadings.
  }
  return 0;
}
