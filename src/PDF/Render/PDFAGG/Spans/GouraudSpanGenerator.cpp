/*
 * Paints a triangle mesh by drawing it into a cached band of rows, from which spans are copied.
 * Construction turns the meshes into shared lists of device points, colour values and triangles,
 * and drops triangles outside the box. A request for a row outside the current band draws a new
 * band that starts at that row, so going down the page is cheap and going back up is not.
 * Triangles are visited from last to first, and a hit level per pixel decides whether one may
 * still write there. As spans replace the band, threads can't share a generator without a lock.
 */
#include "PDF/Render/PDFAGG/Spans/GouraudSpanGenerator.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "Common/Geometry/PointMath.h"
#include "Common/Numbers.h"
#include "PDF/Shading/MeshReader.h"

namespace flx::PDF {

using Common::Point;
using Shd::GouraudMesh;

namespace {

// A pixel that no triangle covers takes one that comes this close to its centre. That closes cracks, keeps
// thin triangles visible, and leaves no gap within a clip that follows the mesh's outline.
constexpr double s_reach = 0.35;
constexpr int s_band_pixels = 1 << 18;

// Hostile meshes pile up millions of large triangles. Drawing goes from the top down, and ends when each
// pixel was looked at this often; small triangles are free.
constexpr std::int64_t s_max_layers = 256, s_free_work = 512, s_row_work = 32;

// The first pixel whose centre isn't before the position, within the limits.
int FirstPixelFrom(double position, int low, int high) {
  // Limiting comes first, so that the cast can't overflow. Adding one for a cut-off fraction makes
  // this a ceiling: position 2.5 gives pixel 2, and 2.6 gives 3. As an end it is exclusive, so
  // spans that share an edge neither overlap nor leave a gap.
  const double limited = Common::Clip(position - 0.5, low, high);
  const int pixel = static_cast<int>(limited);
  return pixel + (pixel < limited);
}

// The unit vector away from the edge's triangle; zero when the edge is too short to tell.
Point GetOutwardNormal(const Shd::MeshEdge& edge, const std::vector<Point>& points) {
  const Point along = points[edge.b] - points[edge.a];
  const double length = Length(along);
  // Written as a negation so that a length that is no number also ends up here.
  if (!(length > 0.1)) return {};
  const Point right = Point{along.y, -along.x} * (1 / length);
  // The sign of the cross product tells on which side the third corner lies. An edge from (0, 0)
  // to (1, 0) with that corner at (0, 1) gets (0, -1).
  return Cross(along, points[edge.opposite] - points[edge.a]) > 0 ? right : -right;
}

// Neighbouring patches are cut up each on its own, so their common edge comes out a little apart. Pushing the
// boundaries outwards closes the gaps.
void DilatePatch(const GouraudMesh& patch, std::vector<Point>& points) {
  Rect box(points[0].x, points[0].y, points[0].x, points[0].y);
  for (const Point point : points) box.ExpandToPoint(point.x, point.y);
  const double extent = std::max(box.x2 - box.x1, box.y2 - box.y1);
  // Patches up to 0.45 pixels across stay as they are, and from 3.5 on they grow by the full 0.75.
  // Halfway, at 1.975, it is 0.375.
  const double distance = Common::Clip((extent - 0.45) / 3.05, 0, 1) * 0.75;
  if (distance == 0) return;

  std::vector<Point> normals(patch.edges.size());
  // The normals must be complete before the first vertex moves, or later ones would come from
  // shifted points.
  for (std::size_t i = 0; i < normals.size(); ++i) normals[i] = GetOutwardNormal(patch.edges[i], points);
  for (std::size_t i = 0; i < normals.size(); ++i) {
    const std::uint32_t vertex = patch.edges[i].a;
    const std::int32_t in_edge = patch.vertices[vertex].in_edge;
    // A vertex stays put unless both of its boundary edges have a direction.
    if (in_edge < 0 || normals[i] == Point() || normals[in_edge] == Point()) continue;
    // A corner goes further, up to that of a right angle, or the boundary would have a notch there.
    const Point direction = normals[i] + normals[in_edge];
    // The sum of two unit normals has length 2 on a straight boundary, where the factor 2 / length
    // is 1, and sqrt(2) at a right angle, where the factor reaches its cap. So with a distance of
    // 0.75 a square corner moves by about 1.06. Opposite normals cancel out and move nothing.
    if (const double length = Length(direction); length > 0)
      points[vertex] =
          points[vertex] + direction * (distance * std::min(2 / length, std::numbers::sqrt2) / length);
  }
}

// Tells where the rows of pixels cross a triangle.
class TriangleRows {
public:
  struct Extent {
    double left, right;
  };

  TriangleRows(Point a, Point b, Point c) : m_top(a), m_middle(b), m_bottom(c) {
    if (m_top.y > m_bottom.y) std::swap(m_top, m_bottom);
    if (m_top.y > m_middle.y) std::swap(m_top, m_middle);
    if (m_middle.y > m_bottom.y) std::swap(m_middle, m_bottom);
    m_long_slope = GetSlope(m_top, m_bottom);
    m_upper_slope = GetSlope(m_top, m_middle);
    m_lower_slope = GetSlope(m_middle, m_bottom);
  }

  // Half open, so that a row through the common border of two triangles, one above the other,
  // counts for one of them.
  bool Crosses(double y) const { return y >= m_top.y && y < m_bottom.y; }
  // At the nearest y that the triangle has.
  Extent At(double y) const {
    y = std::min(std::max(y, m_top.y), m_bottom.y);
    const double on_long = m_top.x + (y - m_top.y) * m_long_slope;
    // The middle corner can lie on either side of the long edge, which is why the two positions
    // are sorted afterwards.
    const double on_short = m_middle.x + (y - m_middle.y) * (y < m_middle.y ? m_upper_slope : m_lower_slope);
    return {std::min(on_long, on_short), std::max(on_long, on_short)};
  }
  // Of all that lies within the distance from the line, widened by that distance.
  Extent Around(double y, double distance) const {
    const Extent above = At(y - distance), below = At(y + distance);
    const double corner = std::fabs(m_middle.y - y) <= distance ? m_middle.x : above.left;
    return {std::min({above.left, below.left, corner}) - distance,
            std::max({above.right, below.right, corner}) + distance};
  }

private:
  static double GetSlope(Point from, Point to) {
    return to.y > from.y ? (to.x - from.x) / (to.y - from.y) : 0;
  }

  Point m_top, m_middle, m_bottom;
  double m_long_slope, m_upper_slope, m_lower_slope;
};

// A value that changes evenly over a triangle, and beside it stays within that of the corners.
struct Plane {
  int At(Point offset) const {
    // Pixels that are merely near the triangle would extrapolate, perhaps beyond a byte or the
    // colour table. With the half included, the upper limit for a byte is 255.5, which truncates
    // to 255.
    return static_cast<int>(Common::Clip(origin + Dot(slope, offset), low, high));
  }

  Point slope;
  double origin, low, high;
};

}  // namespace

GouraudSpanGenerator::GouraudSpanGenerator(const ShadingPaint& paint,
                                           std::span<const Shd::GouraudMeshPtr> meshes, const IntBox& box,
                                           const std::atomic<bool>* cancel)
    : m_paint(paint),
      mp_cancel(cancel),
      m_space(Shd::GetVertexColorSpace(paint.shading.GetColorSpace())),
      m_pix_bytes(paint.pixfmt.GetSourcePixBytes()),
      m_box(box),
      m_channels(m_pix_bytes) {
  // With a colour table, a vertex carries a position instead of a colour. The first mesh's table
  // colours the triangles of all meshes, so they have to share it. The channel count must be
  // settled before AddMesh() stores values.
  if (!meshes.empty() && meshes[0]->color_table) {
    m_channels = 1;
    for (const ColorPt& color : meshes[0]->color_table->colors) {
      const SpanColor device_color = paint.pixfmt.ToDeviceColor(m_space, color, 1);
      m_table.insert(m_table.end(), device_color.bytes, device_color.bytes + m_pix_bytes);
    }
  }
  std::size_t vertex_count = 0, triangle_count = 0;
  for (const Shd::GouraudMeshPtr& mesh : meshes) {
    vertex_count += mesh->vertices.size();
    triangle_count += mesh->triangles.size();
  }
  m_points.reserve(vertex_count);
  m_values.reserve(vertex_count * m_channels);
  m_triangles.reserve(triangle_count);
  const bool has_patches = paint.shading.GetType() >= Shading::e_coons_shading;
  for (const Shd::GouraudMeshPtr& mesh : meshes) AddMesh(*mesh, has_patches);
  // Without a background, pixels away from the triangles are clear, so the box can shrink. This
  // has to follow the loop, since AddMesh() still clips to the original box.
  if (!HasBackground()) m_box = m_bounds;
}

void GouraudSpanGenerator::AddMesh(const GouraudMesh& mesh, bool is_patch) {
  m_mesh_points.clear();
  m_mesh_points.reserve(mesh.vertices.size());
  for (const Shd::MeshVertex& vertex : mesh.vertices)
    m_mesh_points.push_back(m_paint.to_device * vertex.point);
  if (is_patch) DilatePatch(mesh, m_mesh_points);
  m_mesh_places.assign(mesh.vertices.size(), -1);

  for (const Shd::MeshTriangle& triangle : mesh.triangles) {
    const Point a = m_mesh_points[triangle.a], b = m_mesh_points[triangle.b], c = m_mesh_points[triangle.c];
    const auto [left, right] = std::minmax({a.x, b.x, c.x});
    const auto [top, bottom] = std::minmax({a.y, b.y, c.y});
    const IntBox box{FirstPixelFrom(left - s_reach, m_box.x1, m_box.x2),
                     FirstPixelFrom(top - s_reach, m_box.y1, m_box.y2),
                     FirstPixelFrom(right + s_reach, m_box.x1, m_box.x2),
                     FirstPixelFrom(bottom + s_reach, m_box.y1, m_box.y2)};
    // DrawTriangle() divides by this cross product, so triangles with an area of zero, or one that
    // is no finite number, must go. Leaving before AddVertex() also saves their colour
    // conversions.
    if (box.IsEmpty() || !std::isnormal(Cross(b - a, c - a))) continue;
    m_bounds = Union(m_bounds, box);
    m_triangles.push_back(
        {{AddVertex(mesh, triangle.a), AddVertex(mesh, triangle.b), AddVertex(mesh, triangle.c)},
         box.y1,
         box.y2});
  }
}

// Returns its place. Colours are converted once, and only for the vertices that are seen.
std::uint32_t GouraudSpanGenerator::AddVertex(const GouraudMesh& mesh, std::uint32_t index) {
  std::int32_t& place = m_mesh_places[index];
  // Triangles of a mesh that share a corner share its entry; -1 means that it has none yet.
  if (place >= 0) return place;
  place = static_cast<std::int32_t>(m_points.size());
  m_points.push_back(m_mesh_points[index]);
  const Shd::MeshVertex& vertex = mesh.vertices[index];
  if (mesh.color_table) {
    const double position = mesh.color_table->GetPosition(vertex.t);
    m_values.push_back(static_cast<float>(Common::Clip(position, 0, Shd::MeshColorTable::size - 1)));
  } else {
    const SpanColor color = m_paint.pixfmt.ToDeviceColor(m_space, vertex.color, 1);
    m_values.insert(m_values.end(), color.bytes, color.bytes + m_channels);
  }
  return place;
}

void GouraudSpanGenerator::generate(std::uint8_t* pixels, int x, int y, int n) {
  if (y < m_band.y1 || y >= m_band.y2) DrawBand(y);
  const std::size_t first = static_cast<std::size_t>(y - m_band.y1) * m_band.Width() + (x - m_band.x1);
  std::copy_n(&m_band_pixels[first * m_pix_bytes], static_cast<std::size_t>(n) * m_pix_bytes, pixels);
}

void GouraudSpanGenerator::DrawBand(int y) {
  // At a width of 1024 a band has 262144 / 1024 = 256 rows. Very wide boxes still get 16, unless
  // the box ends sooner.
  m_band = {m_box.x1, y, m_box.x2, std::min(m_box.y2, y + std::max(s_band_pixels / m_box.Width(), 16))};
  const std::size_t area = static_cast<std::size_t>(m_band.Width()) * m_band.Height();
  m_band_hits.assign(area, e_none);
  m_band_pixels.assign(area * m_pix_bytes, 0);
  if (HasBackground()) {
    for (std::size_t i = 0; i < area; ++i)
      std::copy_n(m_paint.outside.bytes, m_pix_bytes, &m_band_pixels[i * m_pix_bytes]);
  }

  // This pays for about 256 triangles that each fill the band. When it runs out, what is left
  // undrawn comes earlier in the list and so lies underneath.
  std::int64_t work_left = s_max_layers * (m_band.Width() + s_row_work) * m_band.Height();
  for (auto triangle = m_triangles.rbegin(); triangle != m_triangles.rend() && work_left > 0; ++triangle) {
    if (triangle->y2 <= m_band.y1 || triangle->y1 >= m_band.y2) continue;
    // The band already counts as drawn, so after a cancel later spans copy it unfinished.
    if (mp_cancel && mp_cancel->load(std::memory_order_relaxed)) return;
    // Four channels imply four bytes per pixel and no table, since a table sets the channel count
    // to 1. The fixed variant relies on that.
    const std::int64_t work = m_channels == 4 ? DrawTriangle<4>(*triangle) : DrawTriangle<0>(*triangle);
    work_left -= std::max<std::int64_t>(work - s_free_work, 0);
  }
}

template <int FixedChannels>
std::int64_t GouraudSpanGenerator::DrawTriangle(const Triangle& triangle) {
  const int channels = FixedChannels != 0 ? FixedChannels : m_channels;
  const auto [ia, ib, ic] = triangle.vertices;
  const Point a = m_points[ia], ab = m_points[ib] - a, ac = m_points[ic] - a;
  const double scale = 1 / Cross(ab, ac);
  Plane planes[FixedChannels != 0 ? FixedChannels : s_max_colorants + 1];
  for (int i = 0; i < channels; ++i) {
    // With a half, so that truncating rounds.
    const auto value = [&](std::size_t vertex) { return m_values[vertex * channels + i] + 0.5; };
    const double va = value(ia), vb = value(ib), vc = value(ic);
    // The first term is zero along ac and the second along ab, so the plane meets the values at
    // all three corners. With ab = (10, 0), ac = (0, 10) and values 0, 100 and 0, the slope is
    // (10, 0): the value rises by 10 per pixel to the right.
    const Point slope = Point{ac.y, -ac.x} * (vb - va) + Point{-ab.y, ab.x} * (vc - va);
    planes[i] = {slope * scale, va, std::min({va, vb, vc}), std::max({va, vb, vc})};
  }

  const TriangleRows rows(a, m_points[ib], m_points[ic]);
  const IntBox band = m_band;
  const int pix_bytes = FixedChannels != 0 ? FixedChannels : m_pix_bytes;
  const std::uint8_t* const table = FixedChannels != 0 || m_table.empty() ? nullptr : m_table.data();
  std::int64_t work = 0;
  for (int y = std::max(triangle.y1, band.y1); y < std::min(triangle.y2, band.y2); ++y) {
    const TriangleRows::Extent near = rows.Around(y + 0.5, s_reach), inside = rows.At(y + 0.5);
    const int x1 = FirstPixelFrom(near.left, band.x1, band.x2), x2 = FirstPixelFrom(near.right, x1, band.x2);
    const int inside_x1 = FirstPixelFrom(inside.left, x1, x2);
    // A row whose centre line misses the triangle gets an empty inner range, so its pixels count
    // as near.
    const int inside_x2 = rows.Crosses(y + 0.5) ? FirstPixelFrom(inside.right, x1, x2) : inside_x1;
    const std::size_t first = static_cast<std::size_t>(y - band.y1) * band.Width() + (x1 - band.x1);
    Hit* hits = m_band_hits.data() + first;
    std::uint8_t* pixel = m_band_pixels.data() + first * pix_bytes;
    for (int x = x1; x < x2; ++x, ++hits, pixel += pix_bytes) {
      const Hit hit = x >= inside_x1 && x < inside_x2 ? e_inside : e_near;
      // On equal hits the triangle drawn first wins, which is the one on top. A triangle below it
      // can still replace a near hit by covering the centre.
      if (*hits >= hit) continue;
      *hits = hit;
      const Point offset = Point{x + 0.5, y + 0.5} - a;
      if (table) {
        std::copy_n(table + std::ptrdiff_t{planes[0].At(offset)} * pix_bytes, pix_bytes, pixel);
      } else {
        for (int i = 0; i < channels; ++i) pixel[i] = static_cast<std::uint8_t>(planes[i].At(offset));
      }
    }
    // The fixed cost per row makes slivers count: 300 rows of one pixel come to 300 * 33 = 9900.
    work += s_row_work + x2 - x1;
  }
  return work;
}

}  // namespace flx::PDF
