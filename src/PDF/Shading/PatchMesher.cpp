#include "PDF/Shading/PatchMesher.h"

#include <algorithm>
#include <cmath>
#include <iterator>

#include "Common/Geometry/PointMath.h"
#include "Common/Numbers.h"

namespace flx::PDF::Shd {

using Common::BezierSegment;
using Common::Point;

namespace {

// As shares of a component's range. A function may change faster than its t.
constexpr double s_color_tolerance = 1.0 / 128, s_t_tolerance = 1.0 / 512;
// In pixels, how far a curve may bulge from its chord.
constexpr double s_line_tolerance = 0.5;
constexpr int s_max_color_depth = 6;

// Whether the points lie within one pixel of each other.
bool IsCollapsed(const QuadPoint& points) {
  const Rect box = GetQuadBBox(points);
  return box.x2 - box.x1 <= 1 && box.y2 - box.y1 <= 1;
}

bool IsEvenLine(const BezierSegment& curve, double tolerance) {
  return Length(curve[1] - Lerp(curve[0], curve[3], 1.0 / 3)) < tolerance &&
         Length(curve[2] - Lerp(curve[0], curve[3], 2.0 / 3)) < tolerance;
}

// Whether a piece of a curve bulges, or runs ahead of or behind an even walk along its chord.
bool IsDistorted(const BezierSegment& curve, double from, double to, double chord_tolerance) {
  const Point start = EvalBezier(curve, from), chord = EvalBezier(curve, to) - start;
  const double length = Length(chord);
  for (int i = 1; i < 10; ++i) {
    const Point sample = EvalBezier(curve, from + (to - from) * (i * 0.1)) - start;
    const Point chord_dev = sample - chord * (i * 0.1);
    const double line_dev = length > 0 ? std::fabs(Cross(sample, chord)) / length : Length(sample);
    if (Dot(chord_dev, chord_dev) >= chord_tolerance * chord_tolerance || line_dev >= s_line_tolerance)
      return true;
  }
  return false;
}

}  // namespace

PatchMesher::PatchMesher(const PatchView& view, ColorSpace space,
                         std::shared_ptr<const MeshColorTable> color_table)
    : m_view(view),
      m_space(std::move(space)),
      mp_color_table(std::move(color_table)),
      m_comp_num(m_space.GetComponentNum()) {
  std::vector<double> lows;
  m_space.InitComponentRanges(lows, m_component_ranges);
}

PatchMesher::Result PatchMesher::Mesh(const ShadingPatch& patch, const Rect& box) {
  mp_patch = &patch;
  m_splits.fill(Splits().set(0).set(finest_steps));
  const bool is_affordable = m_work < max_view_cells;
  const bool is_small = box.x2 - box.x1 < 0.5 && box.y2 - box.y1 < 0.5;
  if (!is_affordable || is_small) {
    buildGrid();
    return {buildMesh(), is_small};
  }
  subdPatchEdges(box);
  for (buildGrid(); IsGridTwisted(); buildGrid()) {
    const std::array<Splits, 2> before = m_splits;
    for (const Axis axis : {ShadingPatch::e_u, ShadingPatch::e_v}) {
      const std::vector<double>& cuts = m_cuts[axis];
      for (std::size_t i = 1; i < cuts.size(); ++i)
        m_splits[axis].set(static_cast<std::size_t>((cuts[i - 1] + cuts[i]) / 2 * finest_steps));
    }
    if (m_splits == before) break;
  }
  RefineColors();
  const bool is_complete = !m_view.fold || !Folds() || resolveFolds();
  return {buildMesh(), is_complete};
}

// The inner curves matter for tensor patches, whose surface may be bent between straight sides.
void PatchMesher::subdPatchEdges(const Rect& box) {
  for (const Axis axis : {ShadingPatch::e_u, ShadingPatch::e_v}) {
    for (const double other : {0.0, 1.0, 1.0 / 3, 2.0 / 3}) {
      BezierSegment curve = mp_patch->GetCurve(axis, other);
      for (Point& point : curve) point = m_view.to_device * point;
      if (IsCollapsed(curve)) {
        const double extent = axis == ShadingPatch::e_u ? box.x2 - box.x1 : box.y2 - box.y1;
        if (other == 0 || other == 1) SplitCollapsedEdge(axis, other, extent);
      } else if (!IsEvenLine(curve, std::min(s_line_tolerance, m_view.tolerance))) {
        Halve(m_splits[axis], SIZE_MAX,
              [&](double from, double to) { return IsDistorted(curve, from, to, m_view.tolerance); });
      }
    }
  }
}

// All colours of such an edge meet in one point, and fan out from there.
void PatchMesher::SplitCollapsedEdge(Axis axis, double other, double extent) {
  const auto get_rgb = [&](double along) {
    MeshVertex vertex;
    EvalColor(axis == ShadingPatch::e_u ? along : other, axis == ShadingPatch::e_u ? other : along, vertex);
    ColorPt rgb;
    m_space.Convert2RGB(vertex.color, rgb);
    return rgb;
  };
  const std::size_t max_count = Common::SaturatedInteger<std::uint16_t>(extent / m_view.tolerance) + 2;
  Halve(m_splits[axis], max_count, [&](double from, double to) {
    const ColorPt start = get_rgb(from), end = get_rgb(to);
    return !std::equal(start.Data(), start.Data() + 3, end.Data(), [](double a, double b) {
      return std::fabs(Common::Clip(a, 0, 1) - Common::Clip(b, 0, 1)) <= s_color_tolerance;
    });
  });
}

// The two triangles of a cell that is far from a parallelogram show a kink.
bool PatchMesher::IsGridTwisted() const {
  return std::any_of(m_cells.begin(), m_cells.end(), [&](const PatchCell& cell) {
    const QuadPoint quad = GetDeviceQuad(cell);
    const Point twist = (quad[0] + quad[2] - quad[1] - quad[3]) * 0.25;
    return Dot(twist, twist) > 1;
  });
}

void PatchMesher::buildGrid() {
  for (const Axis axis : {ShadingPatch::e_u, ShadingPatch::e_v}) {
    m_cuts[axis].clear();
    // With n cuts, no interval was halved more than n - 2 times.
    const int step = finest_steps >> std::min<std::size_t>(m_splits[axis].count() - 2, 8);
    for (int i = 0; i <= finest_steps; i += step)
      if (m_splits[axis][i]) m_cuts[axis].push_back(1.0 * i / finest_steps);
  }
  const auto& [us, vs] = m_cuts;
  const auto width = static_cast<std::uint32_t>(us.size());
  m_vertices.clear();
  m_cells.clear();
  for (std::size_t j = 0; j < vs.size(); ++j) {
    const BezierSegment row = mp_patch->GetCurve(ShadingPatch::e_u, vs[j]);
    for (std::size_t i = 0; i < us.size(); ++i) {
      const std::uint32_t k = AddVertex(EvalBezier(row, us[i]), us[i], vs[j]);
      if (i > 0 && j > 0)
        m_cells.push_back({{k - width - 1, k - width, k, k - 1}, us[i - 1], vs[j - 1], us[i], vs[j]});
    }
  }
  m_cell_count = m_cells.size();
}

// Breadth first, so that the limit doesn't leave one corner of the patch coarse.
void PatchMesher::RefineColors() {
  const double color_twist = GetColorTwist();
  for (std::size_t i = 0; i < m_cells.size() && m_cell_count < max_patch_cells; ++i)
    if (!isCellFlat(m_cells[i], color_twist)) splitCell(i);
  DropSplitCells();
}

// By how many tolerances the colour in the middle of the patch differs from that in the middle of a diagonal.
// Colours are bilinear, so in a cell it is that times the cell's area.
double PatchMesher::GetColorTwist() const {
  const auto twist = [](double c00, double c01, double c11, double c10, double tolerance) {
    return std::fabs((c00 + c11 - c01 - c10) / 4 / tolerance);
  };
  if (mp_color_table) {
    const std::array<double, 4>& t = mp_patch->t;
    return twist(t[0], t[1], t[2], t[3], s_t_tolerance * (mp_color_table->t_last - mp_color_table->t_first));
  }
  const std::array<ColorPt, 4>& c = mp_patch->colors;
  double largest = 0;
  for (int i = 0; i < m_comp_num; ++i)
    largest = std::max(largest,
                       twist(c[0][i], c[1][i], c[2][i], c[3][i], s_color_tolerance * m_component_ranges[i]));
  return largest;
}

bool PatchMesher::isCellFlat(const PatchCell& cell, double color_twist) const {
  const bool is_off = color_twist * (cell.u1 - cell.u0) * (cell.v1 - cell.v0) > 1;
  return !is_off || cell.depth >= s_max_color_depth || IsCollapsed(GetDeviceQuad(cell));
}

// The new corners on the sides stay on the straight lines: the neighbours may not be split, and there would
// be cracks.
void PatchMesher::splitCell(std::size_t index) {
  m_cells[index].split = true;
  const auto [corner, u0, v0, u1, v1, depth, split] = m_cells[index];
  const double u = (u0 + u1) / 2, v = (v0 + v1) / 2;
  const auto halve_side = [this](std::uint32_t from, std::uint32_t to, double at_u, double at_v) {
    return AddVertex((m_vertices[from].point + m_vertices[to].point) * 0.5, at_u, at_v);
  };
  const std::uint32_t middle[] = {
      halve_side(corner[0], corner[1], u, v0), halve_side(corner[1], corner[2], u1, v),
      halve_side(corner[2], corner[3], u, v1), halve_side(corner[3], corner[0], u0, v)};
  const std::uint32_t centre = AddVertex(mp_patch->Eval(u, v), u, v);
  m_cells.push_back({{corner[0], middle[0], centre, middle[3]}, u0, v0, u, v, depth + 1});
  m_cells.push_back({{middle[0], corner[1], middle[1], centre}, u, v0, u1, v, depth + 1});
  m_cells.push_back({{centre, middle[1], corner[2], middle[2]}, u, v, u1, v1, depth + 1});
  m_cells.push_back({{middle[3], centre, middle[2], corner[3]}, u0, v, u, v1, depth + 1});
  m_cell_count += 3;
}

void PatchMesher::DropSplitCells() {
  std::erase_if(m_cells, [](const PatchCell& cell) { return cell.split; });
}

// True for the diagonal from corner 0, which will do unless corner 3 lies within the other three.
bool PatchMesher::chooseDiagonal(const PatchCell& cell) const {
  const auto p = [&](int k) { return m_vertices[cell.corner[k]].point; };
  const auto [least, most] = std::minmax(
      {Cross(p(1) - p(0), p(3) - p(0)), Cross(p(2) - p(1), p(3) - p(1)), Cross(p(0) - p(2), p(3) - p(2))});
  return least <= 0 && most >= 0;
}

GouraudMeshPtr PatchMesher::buildMesh() {
  const auto mesh = std::make_shared<GouraudMesh>();
  mesh->color_table = mp_color_table;
  mesh->vertices.assign(std::make_move_iterator(m_vertices.begin()),
                        std::make_move_iterator(m_vertices.end()));
  mesh->triangles.reserve(2 * m_cells.size());
  mesh->edges.reserve(2 * (m_cuts[0].size() + m_cuts[1].size() - 2));
  for (const PatchCell& cell : m_cells) {
    // Counted from a corner of the diagonal, the first triangle has the first two sides.
    const int first = chooseDiagonal(cell) ? 0 : 3;
    const auto corner = [&](int k) { return cell.corner[(first + k) % 4]; };
    const bool on_border[] = {cell.v0 == 0, cell.u1 == 1, cell.v1 == 1, cell.u0 == 0};
    const auto tri = static_cast<std::int32_t>(mesh->triangles.size());
    mesh->triangles.push_back({corner(0), corner(1), corner(2)});
    mesh->triangles.push_back({corner(0), corner(2), corner(3)});
    for (int k = 0; k < 4; ++k) {
      if (!on_border[(first + k) % 4]) continue;
      const auto edge = static_cast<std::int32_t>(mesh->edges.size());
      const auto opposite = static_cast<std::int32_t>(corner(k == 0 || k == 3 ? 2 : 0));
      mesh->edges.push_back({corner(k), corner(k + 1), tri + k / 2, -1, opposite});
      mesh->vertices[corner(k)].out_edge = mesh->vertices[corner(k + 1)].in_edge = edge;
    }
  }
  CountCells(*mesh);
  return mesh;
}

void PatchMesher::EvalColor(double u, double v, MeshVertex& vertex) const {
  const auto mix = [u, v](double c00, double c01, double c11, double c10) {
    return (1 - u) * ((1 - v) * c00 + v * c01) + u * ((1 - v) * c10 + v * c11);
  };
  if (mp_color_table) {
    const std::array<double, 4>& t = mp_patch->t;
    vertex.t = mix(t[0], t[1], t[2], t[3]);
    vertex.color = mp_color_table->GetColor(vertex.t);
    return;
  }
  const std::array<ColorPt, 4>& c = mp_patch->colors;
  vertex.color.SetColorantNum(m_comp_num);
  for (int i = 0; i < m_comp_num; ++i) vertex.color[i] = mix(c[0][i], c[1][i], c[2][i], c[3][i]);
}

std::uint32_t PatchMesher::AddVertex(Point point, double u, double v) {
  MeshVertex& vertex = m_vertices.emplace_back();
  vertex.point = point;
  EvalColor(u, v, vertex);
  return static_cast<std::uint32_t>(m_vertices.size() - 1);
}

QuadPoint PatchMesher::GetDeviceQuad(const PatchCell& cell) const {
  QuadPoint quad;
  for (int k = 0; k < 4; ++k) quad[k] = m_view.to_device * m_vertices[cell.corner[k]].point;
  return quad;
}

}  // namespace flx::PDF::Shd
