/*
 * Edits recorded drawings as data. A stream is a row of elements, each a leading unit with its
 * payload, and positions are steps from the pen, so AccumulatePositions walks the elements and
 * adds up where the pen is. A transform records the mapped elements into a fresh sink and swaps
 * the streams, while an insertion splices units in and sets the line and fill properties again
 * behind them. Line ends are small drawings that return the pen to where it began, which lets them
 * be inserted into a path without shifting the rest.
 */
#include "Layout/Stream/BasicContentBuffer.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <iterator>

#include "Common/Geometry/Geometry.h"
#include "Common/Geometry/Matrix2D.h"
#include "Layout/Base/LayoutException.h"
#include "Layout/Stream/BBoxFindingStream.h"

namespace flx::Layout {
namespace {
using Common::Matrix2D;

// A range test: the segment types have to stay next to each other in the enum, from eLineRelative
// to eArcRelative.
bool IsSegment(StreamElementType type) { return type >= eLineRelative && type <= eArcRelative; }

// The payload holds the radii, the end and the rotation, in this order. The curve type sits in the
// leading unit.
Arc ArcAt(const StreamUnit* element) {
  return {element[1].m_point, element[2].m_point, element[3].m_number,
          static_cast<EllipticCurveType>(element->m_op_and_int.m_int)};
}

// How far the pen goes.
Point EndOf(const StreamUnit* element) {
  switch (element->m_element_type) {
    case eMoveRelative:
    case eLineRelative:
      return element[1].m_point;
    case eCubicRelative:
      return element[3].m_point;
    case eQuadraticRelative:
    case eArcRelative:
      return element[2].m_point;
    default:
      // What isn't a move or a segment leaves the pen alone. This includes eClosePath: the pen
      // isn't taken back to the start of the outline.
      return {};
  }
}

// Calls visit(element, pen) for each element.
template <class Visitor>
void AccumulatePositions(std::span<const StreamUnit> units, Visitor visit) {
  // The visitor is taken by value, so its results have to leave through references. It sees the
  // pen as it was before the element.
  Point pen;
  while (!units.empty()) {
    const std::size_t num_els = ElementLength(units.front());
    // The length comes from the stream itself: 0 would loop forever, and more than what is left
    // would read past the end.
    FLX_LAYOUT_CHECK(num_els > 0 && num_els <= units.size());
    visit(units.first(num_els), pen);
    pen += EndOf(units.data());
    units = units.subspan(num_els);
  }
}

// Maps a recorded stream into another one. Only whole positions are rounded, never the steps between them, so
// closed outlines stay closed.
class TransformElement {
public:
  // Shapes are kept when the matrix only turns, moves, mirrors or scales evenly. Then its second
  // column is the first one turned by a quarter, with the sign flipped for a mirror.
  // MirrorVertically has a = 1 and d = -1, so flip is -1 and both differences are 0; ScaleX by 2
  // has a = 2 and d = 1 and fails. The tolerance grows with the scale, so that large and small
  // factors are judged alike.
  TransformElement(const Matrix2D& matrix, ContentBufferSink& output)
      : m_matrix(matrix),
        m_scale(std::hypot(matrix.m_a, matrix.m_b)),
        m_is_mirrored(matrix.m_a * matrix.m_d < matrix.m_b * matrix.m_c),
        m_output(output) {
    const double flip = m_is_mirrored ? -1 : 1;
    const double tolerance = 1e-9 * m_scale;
    m_keeps_shapes = std::fabs(matrix.m_a - flip * matrix.m_d) <= tolerance &&
                     std::fabs(matrix.m_b + flip * matrix.m_c) <= tolerance;
  }

  // Keeps two pens: the old one comes from the walk, the new one adds up the rounded steps already
  // written. Points are mapped before the new pen moves, as Map subtracts it. Five lines of 1 unit
  // scaled by 0.4 end at 0, 1, 1, 2 and 2, so the steps are 0, 1, 0, 1 and 0; rounding each step
  // alone would give a total of 0.
  void operator()(std::span<const StreamUnit> element, Point pen) {
    m_old_pen = pen;
    const StreamUnit* const payload = &element.front() + 1;
    switch (element.front().m_element_type) {
      case eMoveRelative: {
        const Point end = Map(payload->m_point);
        m_output.MoveBy(end.x, end.y);
        m_new_pen += end;
        break;
      }
      case eLineRelative: {
        const Point end = Map(payload->m_point);
        m_output.LineBy(end.x, end.y);
        m_new_pen += end;
        break;
      }
      case eCubicRelative: {
        const Point end = Map(payload[2].m_point);
        m_output.CubicBy(Map(payload[0].m_point), Map(payload[1].m_point), end);
        m_new_pen += end;
        break;
      }
      case eQuadraticRelative: {
        const Point end = Map(payload[1].m_point);
        m_output.QuadraticBy(Map(payload[0].m_point), end);
        m_new_pen += end;
        break;
      }
      case eArcRelative:
        AddArc(ArcAt(&element.front()));
        break;
      case eBoundingBox:
        AddBox(payload[0].m_point, payload[1].m_point);
        break;
      case eImage:
        AddImage(element);
        break;
      default:
        // Everything else passes unchanged, such as line widths, colours and glyphs.
        m_output.AddElements(element);
    }
  }

private:
  // From a point relative to the old pen to one relative to the new pen.
  Point Map(Point point) const { return Map(m_old_pen.x + double(point.x), m_old_pen.y + double(point.y)); }
  Point Map(double x, double y) const {
    // Changes x and y in place.
    m_matrix.Map(x, y);
    return Point{Common::Round(x), Common::Round(y)} - m_new_pen;
  }
  // Of a direction.
  Common::Point MapVector(double x, double y) const {
    // Leaves out the translation, which would be wrong for something without a position.
    return {m_matrix.m_a * x + m_matrix.m_c * y, m_matrix.m_b * x + m_matrix.m_d * y};
  }

  void AddArc(Arc arc) {
    if (m_keeps_shapes) {
      // The angle is found by mapping the direction of the ellipse's axis, which also works for
      // mirrors: mirrored horizontally, 30 degrees become 150.
      const Common::Point axis = MapVector(std::cos(arc.rotation), std::sin(arc.rotation));
      arc.rotation = std::atan2(axis.y, axis.x);
      arc.radii = {Common::Round(arc.radii.x * m_scale), Common::Round(arc.radii.y * m_scale)};
      arc.end = Map(arc.end);
      // A mirror turns clockwise into counterclockwise, while large stays large and small stays
      // small. The table is indexed by the enum's values, so it has to follow their order.
      constexpr EllipticCurveType mirrored[] = {eEllipticCurveTypeInvalid, CCWLarge, CWLarge, CCWSmall,
                                                CWSmall};
      if (m_is_mirrored && arc.curve_type < std::size(mirrored)) arc.curve_type = mirrored[arc.curve_type];
      m_output.ArcBy(arc);
      m_new_pen += arc.end;
      return;
    }
    // Uneven scaling or skewing would need new radii and a new angle, but a cubic curve is mapped
    // exactly by mapping its points. These points are absolute, unlike those in a recorded
    // element, and the first is skipped because the pen is already there.
    const std::vector<Common::Point> curves = MakeArcCurves(m_old_pen, arc);
    for (std::size_t i = 1; i + 2 < curves.size(); i += 3) {
      const Point end = Map(curves[i + 2].x, curves[i + 2].y);
      m_output.CubicBy(Map(curves[i].x, curves[i].y), Map(curves[i + 1].x, curves[i + 1].y), end);
      m_new_pen += end;
    }
    // What has no radius is straight.
    if (curves.size() > 1 || arc.end == Point()) return;
    const Point end = Map(arc.end);
    m_output.LineBy(end.x, end.y);
    m_new_pen += end;
  }

  void AddBox(Point position, Point size) {
    // A box has to stay upright, so the result encloses all four mapped corners. A box of 10 by 10
    // turned by 45 degrees about its corner becomes 14 by 14.
    const Point corners[] = {Map(position), Map(position + Point{size.x, 0}), Map(position + size),
                             Map(position + Point{0, size.y})};
    const auto [left, right] = std::minmax({corners[0].x, corners[1].x, corners[2].x, corners[3].x});
    const auto [top, bottom] = std::minmax({corners[0].y, corners[1].y, corners[2].y, corners[3].y});
    m_output.AddBoundingBox({left, top, right - left, bottom - top});
  }

  // An image stays a rectangle. Its upper edge is mapped exactly.
  void AddImage(std::span<const StreamUnit> element) {
    // The array has to be as long as a recorded image, since the copy isn't bounded and the whole
    // array is written out below. Only the size and the rotation are replaced.
    std::array<StreamUnit, 7> image;
    std::copy(element.begin(), element.end(), image.begin());
    const double cosine = std::cos(image[3].m_number), sine = std::sin(image[3].m_number);
    const Point size = image[2].m_point;
    // The edges are mapped as directions: the image hangs on the pen, which the moves before it
    // have already mapped.
    const Common::Point right = MapVector(size.x * cosine, size.x * sine);
    const Common::Point down = MapVector(-size.y * sine, size.y * cosine);
    double width = std::hypot(right.x, right.y);
    // Without an upper edge there is no direction to divide by, so the image is left out.
    if (width == 0) return;
    // Where the image can stand upright, a negative size does it without a rotation.
    if (right.x < -1e-9 * width) width = -width;
    const Common::Point axis{right.x / width, right.y / width};
    // The height is the part of the mapped side edge at right angles to the upper edge, so any
    // skew is lost. Mirrored horizontally, an upright image of 10 by 4 has right = (-10, 0) and
    // down = (0, 4): the width is -10, the axis (1, 0), the height 4 and the rotation 0.
    image[2].m_point = {Common::Round(width), Common::Round(down.y * axis.x - down.x * axis.y)};
    image[3].m_number = std::fabs(axis.y) < 1e-9 ? 0 : std::atan2(axis.y, axis.x);
    m_output.AddElements(image);
  }

  const Matrix2D& m_matrix;
  const double m_scale;
  const bool m_is_mirrored;
  bool m_keeps_shapes = false;
  ContentBufferSink& m_output;
  Point m_old_pen, m_new_pen;
};

// Where the first segment begins, and where the last one ends. Both are the end when there is none.
struct DrawingMarks {
  std::size_t begin, end;
};

DrawingMarks FindDrawing(const std::vector<StreamUnit>& stream) {
  DrawingMarks marks{stream.size(), stream.size()};
  AccumulatePositions(stream, [&](std::span<const StreamUnit> element, Point) {
    const auto type = static_cast<StreamElementType>(element.front().m_element_type);
    // Closing counts as drawing, so that nothing gets between the last segment and the eClosePath
    // behind it.
    if (!IsSegment(type) && type != eClosePath) return;
    const auto index = static_cast<std::size_t>(element.data() - stream.data());
    marks.begin = std::min(marks.begin, index);
    marks.end = index + element.size();
  });
  return marks;
}

// How lines and areas look after the units. Only the last value of each property counts.
std::vector<StreamUnit> CollectState(std::span<const StreamUnit> units) {
  // Slot 0 is free for the dashes because only properties above 0 are stored by their number. This
  // needs eMiterLimitProperty to be the highest one. Slots that were never set stay empty and add
  // nothing.
  std::array<std::span<const StreamUnit>, eMiterLimitProperty + 1> properties;
  std::span<const StreamUnit>& dashes = properties[0];
  AccumulatePositions(units, [&](std::span<const StreamUnit> element, Point) {
    const StreamUnit& first = element.front();
    if (first.m_element_type == eDashArray) dashes = element;
    if (first.m_element_type != eShapeProperty) return;
    const std::int32_t property = first.m_op_and_int.m_int;
    if (property > 0 && property <= eMiterLimitProperty)
      properties[static_cast<std::size_t>(property)] = element;
  });
  std::vector<StreamUnit> state;
  for (const auto& element : properties) state.insert(state.end(), element.begin(), element.end());
  return state;
}

// The other drawing sets the looks of its own, so those of this one are set again behind it.
void InsertAt(std::vector<StreamUnit>& stream, std::size_t index, const std::vector<StreamUnit>& other) {
  std::vector<StreamUnit> inserted = other;
  // Only what comes before the index counts, and it has to be copied before the insertion moves
  // the units.
  const std::vector<StreamUnit> state = CollectState(std::span(stream).first(index));
  inserted.insert(inserted.end(), state.begin(), state.end());
  stream.insert(stream.begin() + static_cast<std::ptrdiff_t>(index), inserted.begin(), inserted.end());
}

// The points of each segment, with the control points, since they give the direction.
std::vector<Point> PointsOf(const StreamUnit* segment, Point pen) {
  switch (segment->m_element_type) {
    case eLineRelative:
      return {pen, pen + segment[1].m_point};
    case eCubicRelative:
      return {pen, pen + segment[1].m_point, pen + segment[2].m_point, pen + segment[3].m_point};
    case eQuadraticRelative:
      return {pen, pen + segment[1].m_point, pen + segment[2].m_point};
    default: {
      std::vector<Point> points;
      // The last curve already ends near the arc's end, but its point is rounded. Adding the exact
      // end also gives an arc without curves two points. The repeated point does no harm, as
      // OutwardAngle skips equal ones.
      for (const Common::Point& point : MakeArcCurves(pen, ArcAt(segment)))
        points.push_back({Common::Round(point.x), Common::Round(point.y)});
      points.push_back(pen + EndOf(segment));
      return points;
    }
  }
}

// Out of the path at the first of the points, which lead into it.
template <class Iterator>
double OutwardAngle(Iterator first, Iterator last) {
  // Control points may lie on the end itself and give no direction, so the first different point
  // is used. For a line from (0, 0) to (10, 0), the start gives (-10, 0), half a turn, and the
  // end, read backwards, gives (10, 0), an angle of 0.
  const Iterator next = std::find_if(first, last, [&](Point point) { return point != *first; });
  if (next == last) return 0;
  const Point direction = *first - *next;
  return std::atan2(direction.y, direction.x);
}

}  // namespace

BasicContentBuffer::BasicContentBuffer() { MoveBy(0, 0); }

void BasicContentBuffer::Replay(iBasicContentHandler& handler) const {
  handler.AddBasicElements(GetStream());
}

Rect BasicContentBuffer::GetBoundingBox() const { return ComputeElementsBBox(GetStream()); }

void BasicContentBuffer::Translate(std::int32_t dx, std::int32_t dy) {
  StreamUnit* const stream = GetStream().data();
  constexpr const char* condition = "(m_impl->m_stream[0].m_element_type == eMoveRelative)";
  // GetStream lets callers change the stream freely, so the leading move is checked before its
  // payload is written.
  FLX_CHECK_WITH_TEXT(LayoutAssertException,
                      !GetStream().empty() && stream[0].m_element_type == eMoveRelative, condition,
                      condition);
  // All later positions follow from this one step, so the whole drawing shifts with it.
  stream[1].m_point += {dx, dy};
}

// Maps y to 2 * line - y: with the line at 100, 30 becomes 170.
void BasicContentBuffer::MirrorVertically(std::int32_t y) { Transform({1, 0, 0, -1, 0, 2.0 * y}); }
void BasicContentBuffer::MirrorHorizontally(std::int32_t x) { Transform({-1, 0, 0, 1, 2.0 * x, 0}); }

void BasicContentBuffer::Rotate(double angle, Point center) {
  const double cosine = std::cos(angle), sine = std::sin(angle);
  // The last two values are chosen so that the center is mapped to itself.
  Transform({cosine, sine, -sine, cosine, center.x - cosine * center.x + sine * center.y,
             center.y - sine * center.x - cosine * center.y});
}

void BasicContentBuffer::ScaleX(double factor, std::int32_t x) {
  // Keeps x in place: with a factor of 2 about 10, 15 becomes 30 - 10 = 20. Arcs turn into cubic
  // curves unless the factor is 1 or -1.
  Transform({factor, 0, 0, 1, x - factor * x, 0});
}
void BasicContentBuffer::ScaleY(double factor, std::int32_t y) {
  Transform({1, 0, 0, factor, 0, y - factor * y});
}
void BasicContentBuffer::Scale(double factor, Point center) {
  Transform({factor, 0, 0, factor, center.x - factor * center.x, center.y - factor * center.y});
}

void BasicContentBuffer::Transform(const Matrix2D& matrix) {
  ContentBufferSink output;
  // The old stream is read until the walk ends, so the output is separate. If a check throws, the
  // swap isn't reached and the buffer stays as it was. The leading move is recorded first again,
  // so Translate still works afterwards.
  AccumulatePositions(GetStream(), TransformElement(matrix, output));
  GetStream().swap(output.GetStream());
}

void BasicContentBuffer::InsertBeforeFirstDraw(const BasicContentBuffer& other) {
  InsertAt(GetStream(), FindDrawing(GetStream()).begin, other.GetStream());
}

void BasicContentBuffer::InsertAfterLastDraw(const BasicContentBuffer& other) {
  InsertAt(GetStream(), FindDrawing(GetStream()).end, other.GetStream());
}

LineEnd::LineEnd(Kind kind, std::int32_t width, std::int32_t length, std::int32_t line_width, ARGB color) {
  // eNone and values outside the enum leave just the move of the base constructor, so attaching
  // such a marker draws nothing.
  if (kind < eOpen || kind > eRectangle) return;
  const double l = length, h = width / 2.0;
  Point pen;
  const auto to_units = [](double x, double y) { return Point{Common::Round(x), Common::Round(y)}; };
  const auto move = [&](double x, double y) {
    // The pen adds up rounded steps, the same ones that are recorded, so that the way back at the
    // end is exact.
    const Point step = to_units(x, y);
    MoveBy(step.x, step.y);
    pen += step;
  };
  const auto line = [&](double x, double y) {
    const Point step = to_units(x, y);
    LineBy(step.x, step.y);
    pen += step;
  };

  // The path's own dashes are no matter of the marker.
  SetDashArray({});
  if (kind == eOpen) SetLineWidth(line_width);
  if (kind != eOval) SetLineJoin(eJoinMiter);
  // The open arrow is only a stroke in the given colour; the other kinds use that colour to fill.
  SetStrokeColor(kind == eOpen ? color : 0);
  SetFillColor(kind == eOpen ? 0 : color);
  switch (kind) {
    case eOpen:
      move(-l, -h);
      line(l, h);
      line(-l, h);
      break;
    case eTriangle:
      move(-l / 2, -h);
      line(l, h);
      line(-l, h);
      line(0, -2 * h);
      ClosePath();
      break;
    case eStealth: {
      // As fractions: how deep the notch is, how far the sides reach, and how wide they are.
      constexpr double notch = 0.115208764, side = 0.3847912353347, half_width = 0.464285714;
      // The tip lies h to the right of the origin. For a width of 10 and a length of 20, the
      // outline starts at the notch (-7, 0), goes to (-15, 5), the tip (5, 0) and (-15, -5), and
      // ends on the notch again.
      move(h, 0);
      move(-(0.5 + notch) * l, 0);
      line(-side * l, half_width * 2 * h);
      line(l, -half_width * 2 * h);
      line(-l, -half_width * 2 * h);
      line(side * l, half_width * 2 * h);
      break;
    }
    case eDiamond:
      move(0, -h);
      line(l / 2, h);
      line(-l / 2, h);
      line(-l / 2, -h);
      line(l / 2, -h);
      ClosePath();
      break;
    case eOval: {
      const Point radii = to_units(l / 2, h);
      move(-l / 2, 0);
      // Two halves, out by the length and back, so together they leave the pen where it was and
      // needn't be added to it.
      ArcBy({radii, {length, 0}, 0, CCWLarge});
      ArcBy({radii, {-length, 0}, 0, CCWLarge});
      ClosePath();
      break;
    }
    default:
      move(-l / 2, -h);
      line(l, 0);
      line(0, 2 * h);
      line(-l, 0);
      line(0, -2 * h);
      ClosePath();
  }
  // What follows an inserted marker is relative to the pen, which therefore has to be back at the
  // origin.
  MoveBy(-pen.x, -pen.y);
}

void LineEnd::AttachToStart(BasicContentBuffer& path) const {
  std::vector<Point> points;
  AccumulatePositions(path.GetStream(), [&](std::span<const StreamUnit> element, Point pen) {
    const auto type = static_cast<StreamElementType>(element.front().m_element_type);
    // PointsOf gives at least two points, so only the first segment gets here.
    if (points.empty() && IsSegment(type)) points = PointsOf(element.data(), pen);
  });
  LineEnd marker = *this;
  // Turns a copy about its origin, which will lie where the pen is when the first segment begins.
  // Without a segment the marker keeps its direction.
  if (!points.empty()) marker.Rotate(OutwardAngle(points.begin(), points.end()), {});
  path.InsertBeforeFirstDraw(marker);
}

void LineEnd::AttachToEnd(BasicContentBuffer& path) const {
  std::vector<Point> points;
  AccumulatePositions(path.GetStream(), [&](std::span<const StreamUnit> element, Point pen) {
    const auto type = static_cast<StreamElementType>(element.front().m_element_type);
    // Each segment replaces the points of the one before, so those of the last remain. They are
    // read backwards below, to lead from the end into the path.
    if (IsSegment(type)) points = PointsOf(element.data(), pen);
  });
  LineEnd marker = *this;
  if (!points.empty()) marker.Rotate(OutwardAngle(points.rbegin(), points.rend()), {});
  path.InsertAfterLastDraw(marker);
}

}  // namespace flx::Layout
