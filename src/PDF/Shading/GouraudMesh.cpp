/*
 * Finds the table colour nearest to t, clamping positions outside the table.
 */
#include "PDF/Shading/GouraudMesh.h"

#include "Common/Numbers.h"

namespace flx::PDF::Shd {

const ColorPt& MeshColorTable::GetColor(double t) const {
  return colors[static_cast<int>(Common::Clip(GetPosition(t) + 0.5, 0, size - 1))];
}

}  // namespace flx::PDF::Shd
