#pragma once
#include <array>
#include <bitset>
#include <cstddef>
#include <vector>

#include "PDF/Base/QuadPoint.h"
#include "PDF/Color/ColorSpace.h"
#include "PDF/Shading/GouraudMesh.h"
#include "PDF/Shading/ShadingPatch.h"

namespace flx::PDF::Shd {

// What patches are cut up for.
struct PatchView {
  Common::Matrix2D to_device;
  Rect clip;
  double tolerance = 1;
  bool fold = false;
};

// Cuts patches into cells that are so small on the device that two triangles can stand for each: first along
// a grid, until the shape is right, and then into quarters, until colours and folds are.
class PatchMesher {
public:
  struct Result {
    GouraudMeshPtr mesh;
    // False when it is good only within the view's clip.
    bool is_complete = false;
  };

  // The space is that of the patches' colours. The table may be null.
  PatchMesher(const PatchView& view, ColorSpace space, std::shared_ptr<const MeshColorTable> color_table);

  // The box is the patch's on the device.
  Result Mesh(const ShadingPatch& patch, const Rect& box);
  // A few kilobytes can describe any number of large patches. Once the meshes of a view, those made earlier
  // included, have this many cells, each further patch is one cell.
  static constexpr std::size_t max_view_cells = 1'500'000;
  void CountCells(const GouraudMesh& mesh) { m_work += mesh.triangles.size() / 2; }

private:
  using Axis = ShadingPatch::Axis;
  static constexpr int finest_steps = 256;
  static constexpr std::size_t max_patch_cells = 1 << 17;
  // Bit i stands for the parameter i / finest_steps. All cuts come from halving.
  using Splits = std::bitset<finest_steps + 1>;

  struct PatchCell {
    // At (u0, v0), (u1, v0), (u1, v1) and (u0, v1). Side k runs from corner k to the next.
    std::array<std::uint32_t, 4> corner;
    double u0, v0, u1, v1;
    int depth = 0;
    bool split = false;
  };

  template <class NeedsSplit>
  static void Halve(Splits& splits, std::size_t max_count, NeedsSplit needs_split);
  void subdPatchEdges(const Rect& box);
  void SplitCollapsedEdge(Axis axis, double other, double extent);
  bool IsGridTwisted() const;
  void buildGrid();
  void RefineColors();
  double GetColorTwist() const;
  bool isCellFlat(const PatchCell& cell, double color_twist) const;
  void splitCell(std::size_t index);
  void DropSplitCells();
  bool chooseDiagonal(const PatchCell& cell) const;
  GouraudMeshPtr buildMesh();
  void EvalColor(double u, double v, MeshVertex& vertex) const;
  std::uint32_t AddVertex(Common::Point point, double u, double v);
  QuadPoint GetDeviceQuad(const PatchCell& cell) const;

  // In PatchFolds.cpp.
  struct FoldCell;
  bool Folds() const;
  bool resolveFolds();
  bool splitFoldedCells();
  void MarkConflicts(std::vector<FoldCell>& cells);

  const PatchView m_view;
  const ColorSpace m_space;
  const std::shared_ptr<const MeshColorTable> mp_color_table;
  const int m_comp_num;
  std::vector<double> m_component_ranges;
  // In cells, or what takes as long.
  std::size_t m_work = 0;

  // Of the current patch.
  const ShadingPatch* mp_patch = nullptr;
  std::array<Splits, 2> m_splits;
  std::array<std::vector<double>, 2> m_cuts;
  std::vector<MeshVertex> m_vertices;
  std::vector<PatchCell> m_cells;
  // Those that aren't split.
  std::size_t m_cell_count = 0;
};

// Goes through the intervals from the longest to the shortest.
template <class NeedsSplit>
void PatchMesher::Halve(Splits& splits, std::size_t max_count, NeedsSplit needs_split) {
  std::size_t count = splits.count();
  for (int step = finest_steps; step > 1; step /= 2) {
    bool has_halves = false;
    for (int begin = 0; begin < finest_steps; begin += step) {
      if (!splits[begin] || !splits[begin + step]) continue;
      const int middle = begin + step / 2;
      if (!splits[middle] && count < max_count &&
          needs_split(1.0 * begin / finest_steps, 1.0 * (begin + step) / finest_steps)) {
        splits.set(middle);
        ++count;
      }
      has_halves |= splits[middle];
    }
    if (!has_halves) return;
  }
}

}  // namespace flx::PDF::Shd
