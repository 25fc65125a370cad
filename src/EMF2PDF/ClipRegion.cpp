/*
 * Keeps a clip area as none, a rectangle or a set of polygons, and combines such areas. Rectangles
 * are handled directly where possible; other shapes are turned into integers for the polygon
 * clipper and back. SetPolygons settles which kind a result is stored as, and stored polygons
 * follow the even-odd rule. Clipper runs and moves are charged to the caller's ClipBudget.
 */
#include "EMF2PDF/ClipRegion.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "Common/Exception.h"
#include "Common/Geometry/PointMath.h"
#include "PDF/Base/PathData.h"
#include "PDF/Base/PolygonClipper.h"

namespace flx::PDF::EMF {

using Common::Point;

namespace {

// The polygon clipper works in integers.
constexpr double s_clip_grid = 65536, s_largest_clip_coordinate = 1e9;

ClipperLib::Paths ToClipper(const std::vector<Polygon>& polygons) {
  const auto convert = [](double value) {
    // The clamp keeps the product within 64 bits: 1e9 * 65536 is about 6.6e13. A coordinate of 1.5
    // becomes 98304, and finer steps than 1/65536 are rounded away.
    return std::llround(std::clamp(value, -s_largest_clip_coordinate, s_largest_clip_coordinate) *
                        s_clip_grid);
  };
  ClipperLib::Paths paths(polygons.size());
  for (std::size_t i = 0; i < polygons.size(); ++i) {
    paths[i].reserve(polygons[i].size());
    for (const Point point : polygons[i]) paths[i].emplace_back(convert(point.x), convert(point.y));
  }
  return paths;
}

std::vector<Polygon> FromClipper(const ClipperLib::Paths& paths) {
  std::vector<Polygon> polygons(paths.size());
  for (std::size_t i = 0; i < paths.size(); ++i) {
    polygons[i].reserve(paths[i].size());
    for (const ClipperLib::IntPoint& point : paths[i]) {
      polygons[i].push_back(
          {static_cast<double>(point.X) / s_clip_grid, static_cast<double>(point.Y) / s_clip_grid});
    }
  }
  return polygons;
}

std::size_t CountPointsOf(const std::vector<Polygon>& polygons) {
  std::size_t count = 0;
  for (const Polygon& polygon : polygons) count += polygon.size();
  return count;
}

std::vector<Polygon> CombineRegions(ClipperLib::ClipType operation, const std::vector<Polygon>& first,
                                    bool is_winding, const std::vector<Polygon>& second, ClipBudget& budget) {
  // The input is charged before the clipper runs, so that an oversized one costs no work. The
  // result is charged as well, because crossing edges can add points that neither operand had.
  budget.Take(CountPointsOf(first) + CountPointsOf(second));
  const auto result =
      CombinePolygons(operation, ToClipper(first),
                      is_winding ? ClipperLib::pftNonZero : ClipperLib::pftEvenOdd, ToClipper(second));
  FLX_CHECK(result, "A clip region can't be combined");
  std::vector<Polygon> polygons = FromClipper(*result);
  budget.Take(CountPointsOf(polygons));
  return polygons;
}

// The rectangle that a polygon is, if it is one.
bool FindRect(const std::vector<Polygon>& polygons, Rect& rect) {
  // The corners must run around the rectangle, with a first edge that is either level or upright.
  // Comparisons are exact. For (0,0), (4,0), (4,3), (0,3) the opposite corners p[0] and p[2] give
  // 0, 0, 4, 3. A rectangle without width or height is accepted too.
  if (polygons.size() != 1 || polygons[0].size() != 4) return false;
  const Polygon& p = polygons[0];
  const bool starts_level = p[0].y == p[1].y && p[1].x == p[2].x && p[2].y == p[3].y && p[3].x == p[0].x;
  const bool starts_upright = p[0].x == p[1].x && p[1].y == p[2].y && p[2].x == p[3].x && p[3].y == p[0].y;
  if (!starts_level && !starts_upright) return false;
  rect = Rect(p[0].x, p[0].y, p[2].x, p[2].y);
  rect.Normalize();
  return true;
}

}  // namespace

void ClipBudget::Take(std::size_t point_count) {
  // Compared before subtracting, because m_left is unsigned and would wrap around.
  FLX_CHECK_AS(LimitException, point_count <= m_left, "The picture clips too much");
  m_left -= point_count;
}

ClipRegion::ClipRegion(const Rect& rect) {
  SetPolygons({{{rect.x1, rect.y1}, {rect.x2, rect.y1}, {rect.x2, rect.y2}, {rect.x1, rect.y2}}});
}

ClipRegion::ClipRegion(std::vector<Polygon> polygons, bool is_winding, ClipBudget& budget) {
  Rect rect;
  // The union turns either fill rule into outlines that can be read as even-odd, so the rule
  // needn't be stored. A lone rectangle covers the same area under both rules and skips the
  // clipper and its cost.
  if (!polygons.empty() && !FindRect(polygons, rect))
    polygons = CombineRegions(ClipperLib::ctUnion, polygons, is_winding, {}, budget);
  SetPolygons(std::move(polygons));
}

void ClipRegion::SetPolygons(std::vector<Polygon> polygons) {
  mp_polygons.reset();
  m_kind = Kind::e_rect;
  // FindRect writes straight into m_rect. A rectangle without area falls through with its polygons
  // cleared, so it ends up as the empty region, which clips everything, and not as none, which
  // clips nothing.
  if (FindRect(polygons, m_rect)) {
    if (m_rect.x1 < m_rect.x2 && m_rect.y1 < m_rect.y2) return;
    polygons.clear();
  }
  m_kind = Kind::e_polygons;
  mp_polygons = std::make_shared<const std::vector<Polygon>>(std::move(polygons));
}

std::vector<Polygon> ClipRegion::GetPolygons() const {
  if (m_kind == Kind::e_polygons) return *mp_polygons;
  return {{{m_rect.x1, m_rect.y1}, {m_rect.x2, m_rect.y1}, {m_rect.x2, m_rect.y2}, {m_rect.x1, m_rect.y2}}};
}

bool ClipRegion::operator==(const ClipRegion& other) const {
  if (m_kind != other.m_kind) return false;
  if (m_kind == Kind::e_rect) return m_rect.IsEqual(other.m_rect);
  // Copies share a pointer, which spares comparing their points. Otherwise the points are compared
  // in order, so equal areas whose outlines start at different corners count as different.
  return m_kind == Kind::e_none || mp_polygons == other.mp_polygons || *mp_polygons == *other.mp_polygons;
}

void ClipRegion::Combine(const ClipRegion& other, RegionMode mode, const Rect& everything,
                         ClipBudget& budget) {
  // Intersecting none with a region gives just that region, so no edges of `everything` get into
  // it.
  if (mode == RegionMode::e_copy || (mode == RegionMode::e_and && IsNone())) {
    *this = other;
    return;
  }
  if (mode == RegionMode::e_and) {
    if (other.IsNone()) return;
    // Two rectangles intersect without the clipper, which costs no budget and keeps their exact
    // coordinates.
    if (m_kind == Kind::e_rect && other.m_kind == Kind::e_rect) {
      Rect overlap;
      if (overlap.IntersectRect(m_rect, other.m_rect)) {
        m_rect = overlap;
      } else {
        SetPolygons({});
      }
      return;
    }
  }
  const ClipRegion whole(everything);
  // None has no outline, so `everything` stands in for it. Subtracting a region from none thus
  // leaves `everything` with a hole.
  const ClipRegion& first = IsNone() ? whole : *this;
  const ClipRegion& second = other.IsNone() ? whole : other;
  // The clipper makes nothing of an empty first operand.
  if (first.IsEmpty()) {
    // Nothing joined with a region, by "or" or "xor", is that region. The other modes have nothing
    // to add.
    if (mode == RegionMode::e_or || mode == RegionMode::e_xor) *this = second;
    return;
  }
  if (second.IsEmpty()) {
    // Only an intersection is changed by an empty second operand; joining or subtracting nothing
    // leaves the first as it was.
    if (mode == RegionMode::e_and) SetPolygons({});
    return;
  }
  const ClipperLib::ClipType operation = mode == RegionMode::e_and   ? ClipperLib::ctIntersection
                                         : mode == RegionMode::e_or  ? ClipperLib::ctUnion
                                         : mode == RegionMode::e_xor ? ClipperLib::ctXor
                                                                     : ClipperLib::ctDifference;
  // Both operands are already in even-odd form, hence the false for winding.
  SetPolygons(CombineRegions(operation, first.GetPolygons(), false, second.GetPolygons(), budget));
}

void ClipRegion::Move(Point offset, ClipBudget& budget) {
  if (IsNone()) return;
  budget.Take(CountPoints());
  std::vector<Polygon> polygons = GetPolygons();
  for (Polygon& polygon : polygons) {
    for (Point& point : polygon) point = point + offset;
  }
  // Corners that shared a coordinate still share it after the shift, so SetPolygons recognises a
  // moved rectangle again.
  SetPolygons(std::move(polygons));
}

// Needs a region that isn't none, since mp_polygons is null there. An empty region appends
// nothing.
void ClipRegion::AppendPath(std::vector<double>& points, std::vector<std::uint8_t>& types) const {
  if (m_kind == Kind::e_rect) {
    types.push_back(e_rect);
    // A rectangle takes a corner and a size, not two corners: 10, 20 to 30, 50 is written as 10,
    // 20, 20, 30.
    points.insert(points.end(), {m_rect.x1, m_rect.y1, m_rect.x2 - m_rect.x1, m_rect.y2 - m_rect.y1});
    return;
  }
  for (const Polygon& polygon : *mp_polygons) {
    for (std::size_t i = 0; i < polygon.size(); ++i) {
      types.push_back(i == 0 ? e_moveto : e_lineto);
      points.insert(points.end(), {polygon[i].x, polygon[i].y});
    }
    types.push_back(e_closepath);
  }
}

std::size_t ClipRegion::CountPoints() const {
  return m_kind == Kind::e_polygons ? CountPointsOf(*mp_polygons) : m_kind == Kind::e_rect ? 4 : 0;
}

}  // namespace flx::PDF::EMF
