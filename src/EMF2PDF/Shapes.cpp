// The records that draw lines and areas.
#include <algorithm>
#include <cmath>
#include <numbers>

#include "Common/Exception.h"
#include "EMF2PDF/Player.h"
#include "PDF/Content/PathWalker.h"
#include "PDF/Render/PDFAGG/Coverage/Polylines.h"

namespace flx::PDF::EMF {

using Common::Point;

namespace {

constexpr double s_whole_turn = 2 * std::numbers::pi;
// Limits how long the path that LineTo collects can grow before it is painted.
constexpr std::size_t s_max_joined_lines = 4000;

Point ReadPolyPoint(RecordReader& reader, bool is_short) {
  return is_short ? reader.ReadShortPoint() : reader.ReadPoint();
}

// Of a path that has only rectangles.
std::vector<Polygon> ToPolygons(const FormPath& rects) {
  // Coordinates lie in one flat array. Four corners take eight numbers, so a new polygon starts at
  // index 0, 8, 16 and so on.
  std::vector<Polygon> polygons;
  const std::span<const double> points = rects.View().points;
  for (std::size_t i = 0; i < points.size(); i += 2) {
    if (i % 8 == 0) polygons.emplace_back();
    polygons.back().push_back({points[i], points[i + 1]});
  }
  return polygons;
}

// Bounds a count before a loop relies on it. Dividing the bytes left avoids an overflow: 80 bytes
// hold 20 short points or 10 long ones.
bool HoldsPoints(const RecordReader& reader, std::uint64_t count, bool is_short) {
  return reader.IsSound() && count <= reader.GetSizeLeft() / (is_short ? 4 : 8);
}

}  // namespace

// False means that a record couldn't be read or painted; a type that isn't handled here counts as
// played.
bool Player::PlayPathRecord(std::uint32_t type, RecordReader& reader) {
  switch (type) {
    case e_emr_polybezier ... e_emr_polylineto:
      return PlayPoly(type, reader, false);
    case e_emr_polybezier16 ... e_emr_polylineto16:
      // Shifts the type to its 32-bit counterpart, so that PlayPoly compares against one set of
      // types. This needs both ranges to list the records in the same order.
      return PlayPoly(type - (e_emr_polybezier16 - e_emr_polybezier), reader, true);
    case e_emr_polypolyline:
    case e_emr_polypolygon:
      return PlayPolyPoly(reader, type == e_emr_polypolygon, false);
    case e_emr_polypolyline16:
    case e_emr_polypolygon16:
      return PlayPolyPoly(reader, type == e_emr_polypolygon16, true);
    case e_emr_anglearc:
      return PlayAngleArc(reader);
    case e_emr_ellipse ... e_emr_roundrect: {
      Rect box = reader.ReadRect();
      const Point corner = type == e_emr_roundrect ? reader.ReadPoint() : Point();
      if (!reader.IsSound()) return false;
      box.Normalize();
      FormPath figure = StartPath();
      if (type == e_emr_ellipse) figure.AddEllipse(box);
      if (type == e_emr_rectangle) figure.AddRect(box);
      if (type == e_emr_roundrect) figure.AddRoundRect(box, corner);
      return Finish(figure, true);
    }
    case e_emr_arc:
      return PlayArc(reader, ArcKind::e_arc);
    case e_emr_chord:
      return PlayArc(reader, ArcKind::e_chord);
    case e_emr_pie:
      return PlayArc(reader, ArcKind::e_pie);
    case e_emr_lineto: {
      const Point point = reader.ReadPoint();
      return reader.IsSound() && LineTo(point);
    }
    case e_emr_arcto:
      return PlayArc(reader, ArcKind::e_arc_to);
    case e_emr_polydraw:
    case e_emr_polydraw16:
      return PlayPolyDraw(reader, type == e_emr_polydraw16);
    case e_emr_beginpath:
      // A second begin within an open bracket keeps what was collected so far.
      if (!m_bracket) m_bracket.emplace(m_dc.mapping.GetToForm());
      return true;
    case e_emr_endpath:
      EndBracket();
      return true;
    case e_emr_closefigure:
      if (m_bracket && !m_bracket->IsEmpty()) m_bracket->Close();
      return true;
    case e_emr_fillpath:
      return PaintSavedPath(false, true);
    case e_emr_strokeandfillpath:
      return PaintSavedPath(true, true);
    case e_emr_strokepath:
      return PaintSavedPath(true, false);
    case e_emr_selectclippath: {
      const std::uint32_t mode = reader.ReadUInt32();
      return reader.IsSound() && ClipToPath(mode);
    }
    case e_emr_abortpath:
      // Drops the open path as well as one that was already ended.
      m_bracket.reset();
      m_saved_path.Clear();
      return true;
    default:
      return true;
  }
}

// Outside a bracket the figure is painted at once, with the pen and, if filled, the brush. Inside
// one it is merely collected, and the fill flag has no effect: the record that later paints the
// saved path decides about pen and brush.
bool Player::Finish(const FormPath& figure, bool is_filled) {
  if (!m_bracket) return m_painter.Paint(m_dc, figure, true, is_filled);
  if (!figure.IsSound()) return false;
  m_bracket->Append(figure);
  return true;
}

// Outside a bracket, successive lines gather in m_lines, so that they are stroked as one path and
// meet in joins rather than in separate ends. That holds for the copying pen mode alone; in
// another mode each line is flushed at once and mixes with the picture by itself. A count of 4000
// segments forces a flush too.
bool Player::LineTo(Point point) {
  constexpr std::uint32_t copy_pen = 13;
  FormPath& path = m_bracket ? *m_bracket : m_lines;
  path.SetTransform(m_dc.mapping.GetToForm());
  path.ContinueFrom(m_dc.position);
  path.LineTo(point);
  m_dc.position = point;
  if (m_bracket || (m_dc.rop2 == copy_pen && m_lines.CountSegments() < s_max_joined_lines)) return true;
  return FlushLines();
}

// The lines are stroked with the context as it is at this call, so it has to come before a change
// of pen, clip or mode that must not reach them. They are dropped even if painting fails, and so
// aren't painted twice.
bool Player::FlushLines() {
  if (m_lines.IsEmpty()) return true;
  const bool is_sound = m_painter.Paint(m_dc, m_lines, true, false);
  m_lines.Clear();
  return is_sound;
}

// Without an open bracket the path saved earlier stays as it is. That lets PaintSavedPath and
// ClipToPath call this first, whether or not an end record came before them.
void Player::EndBracket() {
  if (!m_bracket) return;
  m_saved_path = std::move(*m_bracket);
  m_bracket.reset();
}

// Painting uses the saved path up: a second fill right after the first finds nothing.
bool Player::PaintSavedPath(bool with_pen, bool with_brush) {
  EndBracket();
  const bool is_sound = m_painter.Paint(m_dc, m_saved_path, with_pen, with_brush);
  m_saved_path.Clear();
  return is_sound;
}

bool Player::PlayPoly(std::uint32_t type, RecordReader& reader, bool is_short) {
  reader.Skip(16);
  const std::uint32_t count = reader.ReadUInt32();
  if (!HoldsPoints(reader, count, is_short)) return false;
  if (count == 0) return true;
  // These two start at the current position and move it, so that each of their points is a target.
  // The others take their first point as the start. One curve thus needs three points here, but
  // four in a plain Bézier record.
  const bool goes_on = type == e_emr_polybezierto || type == e_emr_polylineto;
  const bool is_bezier = type == e_emr_polybezier || type == e_emr_polybezierto;
  FormPath figure = StartPath();
  // A continuing record writes straight into the bracket, so that it extends the figure that is
  // open there instead of starting a new one.
  FormPath& path = m_bracket && goes_on ? *m_bracket : figure;
  path.SetTransform(m_dc.mapping.GetToForm());
  std::uint32_t read_count = 0;
  const auto read = [&] {
    ++read_count;
    return ReadPolyPoint(reader, is_short);
  };
  const Point start = goes_on ? m_dc.position : read();
  if (goes_on) {
    path.ContinueFrom(start);
  } else {
    path.MoveTo(start);
  }
  Point last = start;
  while (read_count < count) {
    if (!is_bezier) {
      last = read();
      path.LineTo(last);
      continue;
    }
    // One or two points left over don't make a curve and are ignored.
    if (count - read_count < 3) break;
    const Point one = read(), other = read();
    last = read();
    path.CurveTo(one, other, last);
  }
  // A Bézier line that comes back exactly to its start is closed, which gives it a join there
  // instead of two line ends.
  if (type == e_emr_polygon || (type == e_emr_polybezier && last == start)) path.Close();
  if (goes_on) m_dc.position = last;
  // What went straight into the bracket is already in place; there is no separate figure to
  // finish.
  return &path == &figure ? Finish(figure, type == e_emr_polygon) : true;
}

bool Player::PlayPolyPoly(RecordReader& reader, bool is_closed, bool is_short) {
  reader.Skip(16);
  const std::uint32_t polygon_count = reader.ReadUInt32();
  const std::uint32_t point_count = reader.ReadUInt32();
  // The counts stand before the points. A reader of their own lets both arrays be walked in step,
  // and if they don't fit, the outer reader turns unsound and the next check fails.
  RecordReader counts(reader.ReadBytes(std::uint64_t{4} * polygon_count), 0);
  if (!HoldsPoints(reader, point_count, is_short)) return false;
  FormPath figure = StartPath();
  std::vector<Point> points;
  for (std::uint64_t left = point_count; counts.GetSizeLeft() > 0;) {
    const std::uint32_t count = counts.ReadUInt32();
    // Counts of 3 and 4 with 7 points leave 4, then 0. A count of 5 after the 3 would exceed what
    // is left and fails before its points are read.
    if (count > left) return false;
    left -= count;
    for (std::uint32_t i = 0; i < count; ++i) {
      const Point point = ReadPolyPoint(reader, is_short);
      if (i == 0) {
        figure.MoveTo(point);
      } else {
        figure.LineTo(point);
      }
    }
    if (is_closed && count > 0) figure.Close();
  }
  return Finish(figure, is_closed);
}

bool Player::PlayPolyDraw(RecordReader& reader, bool is_short) {
  constexpr std::uint8_t close = 1, line = 2, curve = 4, move = 6;
  reader.Skip(16);
  const std::uint32_t count = reader.ReadUInt32();
  // Each point takes its coordinates, 4 or 8 bytes, and one byte of type. The types follow after
  // all points, hence 5 or 9.
  if (!reader.IsSound() || count > reader.GetSizeLeft() / (is_short ? 5 : 9)) return false;
  RecordReader points(reader.ReadBytes(std::uint64_t{count} * (is_short ? 4 : 8)), 0);
  const std::span<const std::uint8_t> types = reader.ReadBytes(count);
  FormPath figure = StartPath();
  Point position = m_dc.position;
  for (std::uint32_t i = 0; i < count; ++i) {
    const Point point = ReadPolyPoint(points, is_short);
    // Closing is a flag on top of the type: 3 is a line that closes its figure, 5 a curve that
    // does.
    const std::uint8_t type = types[i] & ~close;
    bool closes = (types[i] & close) != 0;
    if (type == move) {
      figure.MoveTo(point);
      position = point;
    } else if (type == line) {
      figure.ContinueFrom(position);
      figure.LineTo(point);
      position = point;
    } else if (type == curve) {
      FLX_CHECK(count - i >= 3, "Not enough data provided to complete bezier curve");
      // A curve takes three entries, of which the current one is the first control point. The
      // index skips the other two, and the flag of the last one decides about closing.
      const Point other = ReadPolyPoint(points, is_short), end = ReadPolyPoint(points, is_short);
      figure.ContinueFrom(position);
      figure.CurveTo(point, other, end);
      position = end;
      i += 2;
      closes = (types[i] & close) != 0;
    } else {
      // The point was already read, so points and types stay in step although nothing is drawn.
      continue;
    }
    if (closes && type != move) figure.Close();
  }
  // Stored after the loop, so that the context keeps its old position if a curve is cut short.
  m_dc.position = position;
  return Finish(figure, false);
}

bool Player::PlayArc(RecordReader& reader, ArcKind kind) {
  Rect box = reader.ReadRect();
  const Point from = reader.ReadPoint(), to = reader.ReadPoint();
  if (!reader.IsSound()) return false;
  box.Normalize();
  const Point radii{(box.x2 - box.x1) / 2, (box.y2 - box.y1) / 2};
  const Point center{box.x1 + radii.x, box.y1 + radii.y};
  // The radials are lines in the picture. On the circle that the ellipse is made from, their angles differ.
  const auto get_angle = [&](Point point) {
    // Equals atan2(dy / radii.y, dx / radii.x) without dividing by a radius that may be 0. With
    // radii 100 and 50, a point 100 right and 50 down gives 45 degrees, though its line in the
    // picture falls at about 27.
    return std::atan2((point.y - center.y) * radii.x, (point.x - center.x) * radii.y);
  };
  const double start = get_angle(from), end = get_angle(to);
  double sweep = end - start;
  // Both angles lie within half a turn of 0, so one whole turn is enough to correct the sign. As y
  // grows downwards, clockwise is positive: from 170 to -170 degrees the difference of -340
  // becomes 20. Equal angles give the whole ellipse.
  if (m_dc.is_clockwise && sweep <= 0) sweep += s_whole_turn;
  if (!m_dc.is_clockwise && sweep >= 0) sweep -= s_whole_turn;

  if (kind == ArcKind::e_arc_to) {
    FormPath figure = StartPath();
    FormPath& path = m_bracket ? *m_bracket : figure;
    path.SetTransform(m_dc.mapping.GetToForm());
    path.ContinueFrom(m_dc.position);
    path.AddArc(center, radii, start, sweep, e_lineto);
    // The new position is the end of the arc on the ellipse, not the point of the record, which
    // merely gives a direction.
    m_dc.position = {center.x + radii.x * std::cos(end), center.y + radii.y * std::sin(end)};
    return m_bracket ? true : Finish(figure, false);
  }
  FormPath figure = StartPath();
  // Starting at the center makes the arc begin with a line to it, and closing adds the second
  // radius. A chord has no such start, so closing joins the two ends of the arc.
  if (kind == ArcKind::e_pie) figure.MoveTo(center);
  figure.AddArc(center, radii, start, sweep, kind == ArcKind::e_pie ? e_lineto : e_moveto);
  if (kind != ArcKind::e_arc) figure.Close();
  return Finish(figure, kind != ArcKind::e_arc);
}

bool Player::PlayAngleArc(RecordReader& reader) {
  const Point center = reader.ReadPoint();
  const double radius = reader.ReadUInt32();
  // Degrees against the clock, while y grows downwards.
  const double start = -reader.ReadFloat() * std::numbers::pi / 180;
  const double sweep = -reader.ReadFloat() * std::numbers::pi / 180;
  // Floats of a record may be infinite or not a number; either one in start or sweep makes the sum
  // not finite.
  if (!reader.IsSound() || !std::isfinite(start + sweep)) return false;
  FormPath figure = StartPath();
  FormPath& path = m_bracket ? *m_bracket : figure;
  path.SetTransform(m_dc.mapping.GetToForm());
  path.ContinueFrom(m_dc.position);
  // A line leads from the current position to the start of the arc. A start of 90 degrees was
  // negated, so it lies at center.y - radius, above the center.
  path.LineTo({center.x + radius * std::cos(start), center.y + radius * std::sin(start)});
  path.AddArc(center, {radius, radius}, start, sweep, e_lineto);
  m_dc.position = {center.x + radius * std::cos(start + sweep), center.y + radius * std::sin(start + sweep)};
  return m_bracket ? true : Finish(figure, false);
}

// A pixel is a square of one logical unit. Within a bracket it joins the path as a rectangle, and
// its color isn't used.
bool Player::SetPixel(RecordReader& reader) {
  const Point pixel = reader.ReadPoint();
  const ColorPt color = reader.ReadColor();
  if (!reader.IsSound()) return false;
  FormPath figure = StartPath();
  figure.AddRect({pixel.x, pixel.y, pixel.x + 1, pixel.y + 1});
  return m_bracket ? Finish(figure, true) : m_painter.Fill(m_dc, figure, MixColor(color, m_dc.rop2));
}

// --- Regions

bool Player::ClipToRect(RecordReader& reader, RegionMode mode) {
  const Rect rect = reader.ReadRect();
  if (!reader.IsSound()) return false;
  const auto& to_form = m_dc.mapping.GetToForm();
  // The corners are mapped one by one because the mapping may rotate or skew, after which the area
  // is no longer an upright rectangle.
  const Polygon corners = {to_form * Point{rect.x1, rect.y1}, to_form * Point{rect.x2, rect.y1},
                           to_form * Point{rect.x2, rect.y2}, to_form * Point{rect.x1, rect.y2}};
  m_dc.clip.Combine(ClipRegion({corners}, true, m_budget), mode, m_target, m_budget);
  return true;
}

bool Player::ClipToPath(std::uint32_t mode) {
  EndBracket();
  // The mode is cast to RegionMode below, so anything outside 1 to 5 must be turned away first.
  // Unlike painting, clipping leaves the saved path in place.
  if (mode < 1 || mode > 5 || !m_saved_path.IsSound()) return false;
  // Fine enough for a page at four times its size.
  CurveView view{Common::Matrix2D(4, 0, 0, 4, 0, 0), {}};
  GetPathBBox(m_saved_path.View(), view.box);
  // The box of the whole path goes to the same scale as the view: a width of 100 becomes 400.
  view.box = TransformRectBBox(view.to_device, view.box);
  Polylines lines;
  lines.Assign(m_saved_path.View(), view);
  std::vector<Polygon> polygons;
  lines.ForEach(
      [&](std::span<const Point> points, bool) { polygons.emplace_back(points.begin(), points.end()); });
  m_dc.clip.Combine(ClipRegion(std::move(polygons), m_dc.is_winding, m_budget), static_cast<RegionMode>(mode),
                    m_target, m_budget);
  return true;
}

// Appends the rectangles of a region to the path. The inner reader covers just the given size, so
// they can't run into the data behind it, while the outer one moves past the whole block. The
// count stands at byte 8 of the 32-byte header; a size of 64 leaves room for two rectangles.
bool Player::ReadRegion(RecordReader& reader, std::uint32_t size, const Common::Matrix2D& to_form,
                        FormPath& path) {
  constexpr std::size_t header_size = 32, rect_size = 16;
  RecordReader region(reader.ReadBytes(size), 0);
  region.Skip(8);
  const std::uint32_t count = region.ReadUInt32();
  region.Skip(header_size - 12);
  if (!reader.IsSound() || !region.IsSound() || count > region.GetSizeLeft() / rect_size) return false;
  path.SetTransform(to_form);
  for (std::uint32_t i = 0; i < count; ++i) {
    // All turn the same way, so that overlaps don't become holes.
    Rect rect = region.ReadRect();
    rect.Normalize();
    path.AddRect(rect);
  }
  return true;
}

bool Player::ClipToRegion(RecordReader& reader) {
  const std::uint32_t size = reader.ReadUInt32(), mode = reader.ReadUInt32();
  if (!reader.IsSound() || mode < 1 || mode > 5) return false;
  if (size == 0) {
    // Copying no region removes the clip. With the other modes an absent region changes nothing.
    if (mode == static_cast<std::uint32_t>(RegionMode::e_copy)) m_dc.clip = ClipRegion();
    return true;
  }
  FormPath path;
  // The region for clipping is in device units and so bypasses the logical mapping that painting
  // and framing use.
  if (!ReadRegion(reader, size, m_device.to_form, path)) return false;
  m_dc.clip.Combine(ClipRegion(ToPolygons(path), true, m_budget), static_cast<RegionMode>(mode), m_target,
                    m_budget);
  return true;
}

bool Player::PaintRegion(RecordReader& reader, std::uint32_t size, std::shared_ptr<const Brush> brush) {
  FormPath path;
  if (!ReadRegion(reader, size, m_dc.mapping.GetToForm(), path)) return false;
  // A copy takes the brush and the winding rule, so that the player's own context keeps its
  // settings.
  DeviceContext dc = m_dc;
  dc.brush = std::move(brush);
  dc.is_winding = true;
  return m_painter.Paint(dc, path, false, true);
}

bool Player::FrameRegion(RecordReader& reader) {
  reader.Skip(16);
  const std::uint32_t size = reader.ReadUInt32();
  const GdiObject object = m_objects.Find(reader.ReadUInt32());
  const Point frame = reader.ReadPoint();
  FormPath path;
  const auto* const brush = std::get_if<std::shared_ptr<const Brush>>(&object);
  // The handle may name something other than a brush; the pointer is then null and the record
  // fails. The pointer leads into the local object, which has to outlive its use below.
  if (!brush || !ReadRegion(reader, size, m_dc.mapping.GetToForm(), path)) return false;
  if ((*brush)->kind == Brush::Kind::e_null) return true;
  // The outer half of the line is clipped away.
  const ClipRegion region(ToPolygons(path), true, m_budget);
  std::vector<double> outline_points;
  std::vector<std::uint8_t> outline_types;
  region.AppendPath(outline_points, outline_types);
  DeviceContext dc = m_dc;
  // Narrows the clip of the copy, so the clip of the player stays as it was.
  dc.clip.Combine(region, RegionMode::e_and, m_target, m_budget);
  const auto& to_form = m_dc.mapping.GetToForm();
  // The logical width is scaled by the length of a mapped horizontal unit. A frame of 2 at a scale
  // of 0.75 gives 1.5, and the stroke is 3 wide because half of it is clipped.
  const double width = std::fabs(frame.x) * std::hypot(to_form.m_a, to_form.m_b);
  FormPath outline;
  outline.Append(PathView{outline_types, outline_points}, {});
  return m_painter.Stroke(dc, outline, Mix{(*brush)->color}, 2 * width);
}

}  // namespace flx::PDF::EMF
