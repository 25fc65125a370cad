/*
 * Reads how a VML shape is filled and stroked, and paints outlines with it. ApplyPaint lays the
 * values of a shape over those already in a ShapePaint, so what isn't given keeps its earlier
 * value. DrawShape sends an outline through DrawOutline, which splits the commands into parts that
 * are painted together and passes them on as relative steps by way of an OutlineWriter. If the
 * line has arrows, the drawing goes into a buffer first, since they are attached to a finished
 * outline.
 */
#include "OOXML/Shapes/ShapePaint.h"

#include <algorithm>
#include <string>
#include <string_view>
#include <utility>

#include "Common/Geometry/Matrix2D.h"
#include "Common/Numbers.h"
#include "Layout/Stream/BasicContentBuffer.h"
#include "OOXML/Schema/Schema.h"
#include "OOXML/Schema/ValueParsers.h"
#include "OOXML/Shapes/VMLParser.h"
#include "OOXML/Shapes/VMLShapeType.h"

namespace flx::OOXML {
namespace {
using Layout::LineEnd;

// The present colour goes in as the fallback for a text that gives none.
void ReadColor(std::uint32_t& color, std::string_view text) { color = VMLParser::ParseColor(text, color); }

void ReadOpacity(double& opacity, std::string_view text) {
  opacity = Common::Clip(VMLParser::ParseFraction(text, opacity), 0, 1);
}

void ReadToken(Token& value, Token given) {
  if (given != Token::e_unset) value = given;
}

bool IsPicture(const CT::Fill& fill) {
  // The type alone isn't enough: without a reference to an image there is nothing to fill with.
  const bool has_type =
      fill.type == Token::e_frame || fill.type == Token::e_tile || fill.type == Token::e_pattern;
  return has_type && !(fill.id.empty() && fill.src.empty() && fill.href.empty());
}

// Lengths are multiples of the line width, dash and gap in turn. An empty list is a solid line.
std::vector<double> ReadDashes(std::string_view text) {
  static const std::pair<std::string_view, std::vector<double>> patterns[] = {
      {"solid", {}},
      {"dash", {4, 3}},
      {"dashdot", {4, 3, 1, 3}},
      {"longdash", {8, 3}},
      {"longdashdot", {8, 3, 1, 3}},
      {"longdashdotdot", {8, 3, 1, 3, 1, 3}}};
  std::string name(text);
  for (char& c : name)
    if (c >= 'A' && c <= 'Z') c = static_cast<char>(c - 'A' + 'a');
  for (const auto& [known, pattern] : patterns)
    if (known == name) return pattern;

  std::vector<double> dashes;
  // Not a known name, so it may be a list of numbers: "4 2" gives a dash of 4 and a gap of 2.
  while (!(text = Trim(text)).empty()) {
    const std::string_view word = text.substr(0, text.find_first_of(" \t\r\n"));
    text.remove_prefix(word.size());
    const std::optional<double> length = ParseDouble(word);
    // A name that isn't known stands for dots.
    if (!length) return {1, 1};
    dashes.push_back(*length);
  }
  // A pattern with a negative length, or with nothing but zeros, would never get along the line
  // and is drawn solid.
  const bool is_drawable = std::all_of(dashes.begin(), dashes.end(), [](double d) { return d >= 0; }) &&
                           std::any_of(dashes.begin(), dashes.end(), [](double d) { return d > 0; });
  return is_drawable ? dashes : std::vector<double>();
}

Layout::ARGB ToColor(bool is_on, std::uint32_t color, double opacity) {
  // The opacity goes into the top byte, above the three of the colour. A plain 0 is fully
  // transparent and stands for no painting.
  return is_on ? Common::ToByte(opacity) * 0x1000000u | color : 0;
}

std::uint32_t ToLineJoin(Token join) {
  return join == Token::e_miter   ? Layout::eJoinMiter
         : join == Token::e_bevel ? Layout::eJoinBevel
                                  : Layout::eJoinRound;
}

std::uint32_t ToLineCap(Token cap) {
  return cap == Token::e_round    ? Layout::eCapRound
         : cap == Token::e_square ? Layout::eCapSquare
                                  : Layout::eCapButt;
}

LineEnd::Kind ToLineEnd(Token arrow) {
  switch (arrow) {
    case Token::e_open:
      return LineEnd::eOpen;
    case Token::e_block:
      return LineEnd::eTriangle;
    case Token::e_classic:
      return LineEnd::eStealth;
    case Token::e_diamond:
      return LineEnd::eDiamond;
    case Token::e_oval:
      return LineEnd::eOval;
    default:
      return LineEnd::eNone;
  }
}

// What is painted together.
struct PaintedPart {
  bool is_filled = true, is_stroked = true;
  // Behind the last command, and that of the last subpath that is closed.
  std::size_t end = 0, last_close = 0;
};

// Looks ahead to the end of the part, because a command that turns off fill or stroke holds for
// the whole part, even if it comes after the segments. For move, line, close, move, line, close,
// end, the end is 6 and the last close 5.
PaintedPart FindPart(const std::vector<ShapeCommands::Kind>& kinds, std::size_t begin) {
  PaintedPart part;
  for (part.end = begin; part.end < kinds.size() && kinds[part.end] != ShapeCommands::e_end; ++part.end) {
    if (kinds[part.end] == ShapeCommands::e_no_fill) part.is_filled = false;
    if (kinds[part.end] == ShapeCommands::e_no_stroke) part.is_stroked = false;
    if (kinds[part.end] == ShapeCommands::e_close) part.last_close = part.end;
  }
  return part;
}

// Hands a drawing over in whole layout units. Only positions are rounded, never the steps between them, so
// that outlines stay closed.
class OutlineWriter {
public:
  OutlineWriter(Layout::iBasicContentHandler& handler, const Common::Matrix2D& placement)
      : m_handler(handler), m_placement(placement) {}

  void Move(const Common::Point& point) {
    m_start = Map(point);
    MoveTo(m_start);
  }
  void Line(const Common::Point& point) { LineTo(Map(point)); }
  void Curve(const Common::Point* points) {
    const Layout::Point end = Map(points[2]);
    // All three points are measured from where the curve starts, so the pen may only move
    // afterwards.
    m_handler.CubicBy(Map(points[0]) - m_pen, Map(points[1]) - m_pen, end - m_pen);
    m_pen = end;
  }
  void ReturnToStart() {
    // A subpath that is back already gets no extra line of length 0.
    if (m_pen != m_start) LineTo(m_start);
  }
  void ReturnToOrigin() { MoveTo({}); }

private:
  Layout::Point Map(Common::Point point) const {
    m_placement.Map(point.x, point.y);
    // A twip becomes two layout units.
    return {Layout::CutLength(Common::Round(point.x * 2)), Layout::CutLength(Common::Round(point.y * 2))};
  }
  void MoveTo(Layout::Point point) {
    // With x at 0, 0.3 and 0.6, the positions are 0, 1 and 1 and the steps 1 and 0. Rounding each
    // doubled step of 0.6 by itself would end at 2.
    const Layout::Point step = point - m_pen;
    m_handler.MoveBy(step.x, step.y);
    m_pen = point;
  }
  void LineTo(Layout::Point point) {
    const Layout::Point step = point - m_pen;
    m_handler.LineBy(step.x, step.y);
    m_pen = point;
  }

  Layout::iBasicContentHandler& m_handler;
  const Common::Matrix2D& m_placement;
  Layout::Point m_pen, m_start;
};

void DrawOutline(Layout::iBasicContentHandler& handler, const ShapeCommands& commands,
                 const ShapePaint& paint, const Common::Matrix2D& placement) {
  const StrokeProperties& stroke = paint.stroke;
  const Layout::ARGB stroke_color = ToColor(stroke.is_on, stroke.color, stroke.opacity);
  const Layout::ARGB fill_color = ToColor(paint.fill.is_on, paint.fill.color, paint.fill.opacity);
  std::vector<std::int32_t> dashes;
  if (stroke.is_on) {
    // A dash of 4 on a line of 2 points is 8 points long.
    for (const double dash : stroke.dashes) dashes.push_back(Layout::ToLayoutUnits(dash * stroke.weight));
    handler.SetLineWidth(Layout::ToLayoutUnits(stroke.weight));
    handler.SetLineJoin(ToLineJoin(stroke.join_style));
    handler.SetMiterLimit(stroke.miter_limit);
    handler.SetLineCap(ToLineCap(stroke.cap));
  }
  handler.SetDashArray(dashes);

  OutlineWriter writer(handler, placement);
  const Common::Point* point = commands.points.data();
  // The inner loop stops at the end command, and the increment here steps over it.
  for (std::size_t i = 0; i < commands.kinds.size(); ++i) {
    const PaintedPart part = FindPart(commands.kinds, i);
    // The colours hold for the whole part, so they are set before its first segment.
    handler.SetStrokeColor(part.is_stroked ? stroke_color : 0);
    handler.SetFillColor(part.is_filled ? fill_color : 0);
    for (; i < part.end; ++i) {
      switch (commands.kinds[i]) {
        case ShapeCommands::e_move:
          writer.Move(*point++);
          break;
        case ShapeCommands::e_line:
          writer.Line(*point++);
          break;
        case ShapeCommands::e_curve:
          writer.Curve(point);
          point += 3;
          break;
        case ShapeCommands::e_close:
          // Each closed subpath gets its last line here, also those that aren't painted until a
          // later close.
          writer.ReturnToStart();
          // This paints, and holes are only left out of what is painted at once.
          if (i == part.last_close) handler.ClosePath();
          break;
        default:
          break;
      }
    }
    // Paints what is still open.
    handler.SetDashArray(dashes);
  }
  // The steps are relative, so what is drawn next would be shifted if the pen stayed at the end of
  // the outline.
  writer.ReturnToOrigin();

  // The lines of tables set no more than they need.
  handler.SetDashArray({});
  handler.SetStrokeColor(0);
  handler.SetFillColor(0);
  // Cap and join were only changed for a stroke, so without one there is nothing to set back.
  if (!stroke.is_on) return;
  handler.SetLineCap(Layout::eCapButt);
  handler.SetLineJoin(Layout::eJoinMiter);
}

// Whether the first and the last subpath have ends.
bool StartsOpen(const std::vector<ShapeCommands::Kind>& kinds) {
  bool has_segment = false;
  for (const ShapeCommands::Kind kind : kinds) {
    if (kind == ShapeCommands::e_close) return false;
    // The first subpath with a segment decides: a new move or the end of the part before any close
    // leaves it open. Moves that draw nothing are passed over.
    if (has_segment && (kind == ShapeCommands::e_move || kind == ShapeCommands::e_end)) return true;
    has_segment |= kind == ShapeCommands::e_line || kind == ShapeCommands::e_curve;
  }
  return has_segment;
}

bool EndsOpen(const std::vector<ShapeCommands::Kind>& kinds) {
  // Searches from the back for the last command that draws, so trailing moves and end marks don't
  // count.
  const auto last = std::find_if(kinds.rbegin(), kinds.rend(), [](ShapeCommands::Kind kind) {
    return kind == ShapeCommands::e_line || kind == ShapeCommands::e_curve || kind == ShapeCommands::e_close;
  });
  return last != kinds.rend() && *last != ShapeCommands::e_close;
}

}  // namespace

void ApplyPaint(ShapePaint& paint, const CT::vmlShape& shape) {
  StrokeProperties& stroke = paint.stroke;
  FillProperties& fill = paint.fill;
  // The attributes of the shape come first and the child elements below after them, so an element
  // wins where both give a value. The order of the two must stay.
  stroke.is_on = IsOn(shape.stroked, stroke.is_on);
  ReadColor(stroke.color, shape.strokecolor);
  stroke.weight = VMLParser::ParseStrokeWeight(shape.strokeweight, stroke.weight);
  ReadOpacity(stroke.opacity, shape.opacity);
  fill.is_on = IsOn(shape.filled, fill.is_on);
  ReadColor(fill.color, shape.fillcolor);
  ReadOpacity(fill.opacity, shape.opacity);

  if (const CT::Stroke* const element = shape.Child_stroke()) {
    stroke.is_on = IsOn(element->on, stroke.is_on);
    ReadColor(stroke.color, element->color);
    stroke.weight = VMLParser::ParseStrokeWeight(element->weight, stroke.weight);
    ReadOpacity(stroke.opacity, element->opacity);
    ReadToken(stroke.join_style, element->joinstyle);
    ReadToken(stroke.cap, element->endcap);
    ReadToken(stroke.start_arrow, element->startarrow);
    ReadToken(stroke.end_arrow, element->endarrow);
    stroke.miter_limit = element->miterlimit.Or(stroke.miter_limit);
    // An empty style keeps the earlier dashes, whereas "solid" clears them.
    if (!element->dashstyle.empty()) stroke.dashes = ReadDashes(element->dashstyle);
  }
  if (const CT::Fill* const element = shape.Child_fill()) {
    fill.is_on = IsOn(element->on, fill.is_on);
    // Without a type, an earlier decision about the picture stays.
    if (element->type != Token::e_unset) fill.is_picture = IsPicture(*element);
    ReadColor(fill.color, element->color);
    ReadOpacity(fill.opacity, element->opacity);
  }
}

void DrawShape(Layout::iBasicContentHandler& handler, const ShapeCommands& commands, const ShapePaint& paint,
               const Common::Matrix2D& placement) {
  const StrokeProperties& stroke = paint.stroke;
  // Arrows need a visible line and a loose end; a closed outline such as an oval gets none.
  const LineEnd::Kind start_arrow =
      stroke.is_on && StartsOpen(commands.kinds) ? ToLineEnd(stroke.start_arrow) : LineEnd::eNone;
  const LineEnd::Kind end_arrow =
      stroke.is_on && EndsOpen(commands.kinds) ? ToLineEnd(stroke.end_arrow) : LineEnd::eNone;
  // Without arrows nothing has to be added later, so the outline goes straight to the handler.
  if (start_arrow == LineEnd::eNone && end_arrow == LineEnd::eNone)
    return DrawOutline(handler, commands, paint, placement);

  Layout::BasicContentBuffer buffer;
  DrawOutline(buffer, commands, paint, placement);
  // Thin lines have arrows that can be seen all the same.
  const std::int32_t size =
      2 * std::max(120, Layout::CutLength(Common::SaturatedInteger<std::int32_t>(stroke.weight * 60)));
  const std::int32_t line_width = Layout::ToLayoutUnits(stroke.weight);
  const Layout::ARGB color = Layout::s_black | stroke.color;
  if (start_arrow != LineEnd::eNone)
    LineEnd(start_arrow, size, size, line_width, color).AttachToStart(buffer);
  if (end_arrow != LineEnd::eNone) LineEnd(end_arrow, size, size, line_width, color).AttachToEnd(buffer);
  buffer.Replay(handler);
}

}  // namespace flx::OOXML
