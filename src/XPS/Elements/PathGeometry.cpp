/*
 * Reads outlines from short path data or from figure elements into two lists, command letters and
 * their numbers, and writes them back in either form. The lists run in step: whoever goes through
 * the letters must take exactly the numbers that belong to each, or all later ones shift. The
 * short form is written straight from the lists. The verbose one goes through GeometryWalker,
 * which makes the points absolute and splits the commands into figures and segments, and from
 * there to FigureWriter, which turns these into elements.
 */
#include "XPS/Elements/PathGeometry.h"

#include <algorithm>

#include "Common/Exception.h"
#include "Filters/FilterWriter.h"
#include "XPS/Elements/MarkupContext.h"
#include "XPS/PackageWriterContext.h"
#include "XPS/XPSXMLParser.h"

namespace flx::xps {
namespace {

// No more fit in a path of a document.
constexpr std::size_t s_most_operations = 1 << 21;

constexpr bool IsLetter(char c) { return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z'); }
// Clears the bit in which small and capital ASCII letters differ, so it is right for letters only:
// 'c' (0x63) becomes 'C' (0x43).
constexpr char ToUpper(char letter) { return static_cast<char>(letter & ~0x20); }
constexpr bool IsRelative(char letter) { return letter >= 'a'; }

// How many numbers each repetition of a command has.
constexpr std::size_t CountNumbers(char letter) {
  switch (ToUpper(letter)) {
    case 'H':
    case 'V':
      return 1;
    case 'M':
    case 'L':
      return 2;
    case 'Q':
    case 'S':
      return 4;
    case 'C':
      return 6;
    case 'A':
      return 7;
    default:
      // For an unknown letter the 0 makes ReadNumbers pass over its numbers without storing a
      // command.
      return 0;
  }
}

// Each flag has one number in m_points, though CountNumbers gives 0 for it, so code that goes
// through the lists has to treat flags apart.
constexpr bool IsFlag(char operation) { return operation == 'x' || operation == 'y'; }

// False, standing on a letter or the end, when there is none before.
bool FindNumberBeforeLetter(NumberScanner& scanner, double& number) {
  while (!scanner.ReadNumber(number)) {
    if (scanner.AtEnd() || IsLetter(scanner.Peek())) return false;
    scanner.Skip();
  }
  return true;
}

// Absent is true, but only "true" is.
bool IsTrue(const char* value) { return !value || std::string_view(value) == "true"; }

}  // namespace

void Matrix2D::ParseProperty(XPSXMLParser& reader) {
  for (ChildElements children(reader); children.Next();) {
    const Matrix2D matrix(reader);
    Concat(matrix.m_a, matrix.m_b, matrix.m_c, matrix.m_d, matrix.m_h, matrix.m_v);
    // The key named the matrix as it was before this product, so it no longer fits.
    m_key.clear();
  }
}

void PathGeometry::ClearGeometry() {
  m_operations.clear();
  m_points.clear();
  m_is_non_zero = m_has_flags = false;
  // These must agree with the state in which a GeometryWalker starts, filled and stroked, because
  // AppendFlag stores only changes from it.
  m_is_filling = m_is_stroking = true;
  m_transform = Matrix2D();
  m_key.clear();
}

void PathGeometry::Rect(double x, double y, double width, double height) {
  // Rect(1, 2, 10, 5) is stored as M1,2 h10 v5 h-10 Z, where the closing draws the fourth side.
  MoveTo(x, y);
  Append('h', {width});
  Append('v', {height});
  Append('h', {-width});
  ClosePath();
}

void PathGeometry::AppendFlag(char operation, bool value, bool& current) {
  // An outline that is filled and stroked throughout thus stores no flags, and XPS output can use
  // the short form for it. After a 0, the return to 1 is stored too, since the walker keeps the
  // last value it met.
  if (value == current) return;
  current = value;
  m_has_flags = true;
  Append(operation, {value ? 1.0 : 0.0});
}

void PathGeometry::ParseFigures(std::string_view text) {
  ClearGeometry();
  ReadPathData(text);
}

void PathGeometry::ReadPathData(std::string_view text) {
  NumberScanner scanner(text);
  for (char letter = '\0';;) {
    // The first round has no letter yet, so numbers before the first command are dropped.
    // ReadNumbers returns only on a letter or at the end, so what Peek gives below is a letter.
    ReadNumbers(scanner, letter);
    if (scanner.AtEnd()) return;
    letter = scanner.Peek();
    scanner.Skip();
    if (letter == 'F' || letter == 'f') {
      double rule = 0;
      // "F1" means non-zero; "F0", or an F without a number, means EvenOdd. The letter stays F for
      // the next round, which drops any further numbers.
      m_is_non_zero = FindNumberBeforeLetter(scanner, rule) && rule == 1;
    } else if (letter == 'Z' || letter == 'z') {
      m_operations.push_back(letter);
    }
  }
}

// Up to the next letter. A command that isn't complete is left out: zeros would draw a line to the corner.
void PathGeometry::ReadNumbers(NumberScanner& scanner, char letter) {
  const std::size_t count = CountNumbers(letter);
  double numbers[7];
  for (;;) {
    std::size_t found = 0;
    // At least one number is read even for a command that has none. Otherwise the scanner would
    // stay in front of it, and ReadPathData would take its first character for a letter.
    while (found < std::max<std::size_t>(count, 1) && FindNumberBeforeLetter(scanner, numbers[found]))
      ++found;
    // For 'L' with "10,0 20,5 30" two rounds store a line each; the third finds one number of two
    // and drops it.
    if (found == 0 || found < count) return;
    if (count == 0) continue;
    FLX_CHECK(m_operations.size() < s_most_operations, "The path has too many segments");
    m_operations.push_back(letter);
    m_points.insert(m_points.end(), numbers, numbers + count);
  }
}

void PathGeometry::parse(XPSXMLParser& reader, MarkupContext& context) {
  ClearGeometry();
  if (!reader.IsElement(XPSXMLParser::e_markup, "PathGeometry")) return;
  // Figures are read first so that a FillRule attribute, when given, overrides an F in them.
  // Figures from child elements are appended after these.
  if (const char* const figures = reader.GetAttribute("Figures")) ReadPathData(figures);
  if (const char* const fill_rule = reader.GetAttribute("FillRule"))
    m_is_non_zero = std::string_view(fill_rule) == "NonZero";
  if (const char* const transform = reader.GetAttribute("Transform")) {
    if (*transform == '{') {
      const auto m_ret_transform = context.Find<Matrix2D>(GetStaticResourceKey(transform));
      FLX_CHECK(m_ret_transform,
                "PathGeometry: Transform with the given xKey was not found in the Resource Dictionary");
      // This is a copy, so a PathGeometry.Transform child can be multiplied in below without
      // changing the shared resource.
      m_transform = *m_ret_transform;
    } else {
      ParseMatrix(m_transform, transform);
    }
  }
  for (ChildElements children(reader); children.Next();) {
    if (reader.IsElement(XPSXMLParser::e_markup, "PathFigure")) {
      const char* const start = reader.GetAttribute("StartPoint");
      if (!start) FLX_CHECK(false, "PathFigure: StartPoint attribute is not defined");
      ParseFigure(reader, start);
    } else if (reader.IsElement(XPSXMLParser::e_markup, "PathGeometry.Transform")) {
      m_transform.ParseProperty(reader);
    }
  }
}

void PathGeometry::ParseFigure(XPSXMLParser& reader, const char* start) {
  // Stored ahead of the move, because the walker takes up the fill when a figure begins.
  AppendFlag('y', IsTrue(reader.GetAttribute("IsFilled")), m_is_filling);
  const char* const closed = reader.GetAttribute("IsClosed");
  // IsTrue takes an absent value for true, but a figure without IsClosed stays open, so null is
  // sorted out first. This is read before the loop, in which the reader stands on the children.
  const bool is_closed = closed && IsTrue(closed);
  Point point;
  ParsePoint(point, start);
  MoveTo(point.x, point.y);
  for (ChildElements children(reader); children.Next();) {
    if (reader.GetNamespace() != XPSXMLParser::e_markup) continue;
    const std::string_view name = reader.GetLocalName();
    if (name == "PolyLineSegment") parsePolyLineSegment(reader);
    if (name == "PolyBezierSegment") parsePolyBezierSegment(reader);
    if (name == "PolyQuadraticBezierSegment") parsePolyQuadraticBezierSegment(reader);
    if (name == "ArcSegment") parseArcSegment(reader);
  }
  if (is_closed) ClosePath();
}

void PathGeometry::parsePolyLineSegment(const XPSXMLParser& reader) {
  const char* const points = reader.GetAttribute("Points");
  if (!points) FLX_CHECK(false, "PolyLineSegment: Points attribute is not defined");
  AppendSegments(reader, 'L', points);
}

void PathGeometry::parsePolyBezierSegment(const XPSXMLParser& reader) {
  const char* const points = reader.GetAttribute("Points");
  if (!points) FLX_CHECK(false, "PolyBezierSegment: Points attribute is not defined");
  AppendSegments(reader, 'C', points);
}

void PathGeometry::parsePolyQuadraticBezierSegment(const XPSXMLParser& reader) {
  const char* const points = reader.GetAttribute("Points");
  if (!points) FLX_CHECK(false, "PolyQuadraticBezierSegment: Points attribute is not defined");
  AppendSegments(reader, 'Q', points);
}

void PathGeometry::AppendSegments(const XPSXMLParser& reader, char letter, const char* points) {
  AppendFlag('x', IsTrue(reader.GetAttribute("IsStroked")), m_is_stroking);
  NumberScanner scanner(points);
  // ReadNumbers stops at a letter, which means nothing in a list of points. It is skipped, and the
  // same command goes on behind it.
  for (;;) {
    ReadNumbers(scanner, letter);
    if (scanner.AtEnd()) return;
    scanner.Skip();
  }
}

void PathGeometry::parseArcSegment(const XPSXMLParser& reader) {
  // All five attributes are required before anything is appended, so a missing one leaves no part
  // of the arc in the lists.
  const char* const size = reader.GetAttribute("Size");
  if (!size) FLX_CHECK(false, "ArcSegment: Size attribute is not defined");
  const char* const angle = reader.GetAttribute("RotationAngle");
  if (!angle) FLX_CHECK(false, "ArcSegment: RotationAngle attribute is not defined");
  const char* const is_large = reader.GetAttribute("IsLargeArc");
  if (!is_large) FLX_CHECK(false, "ArcSegment: IsLargeArc attribute is not defined");
  const char* const direction = reader.GetAttribute("SweepDirection");
  if (!direction) FLX_CHECK(false, "ArcSegment: SweepDirection attribute is not defined");
  const char* const end_point = reader.GetAttribute("Point");
  if (!end_point) FLX_CHECK(false, "ArcSegment: Point attribute is not defined");

  AppendFlag('x', IsTrue(reader.GetAttribute("IsStroked")), m_is_stroking);
  Point radii, end;
  ParsePoint(radii, size);
  ParsePoint(end, end_point);
  const double is_clockwise = std::string_view(direction) == "Clockwise" ? 1 : 0;
  // ReadArc and the TakePoint after it rely on this order, and the seven numbers match what
  // CountNumbers gives for 'A'.
  Append('A',
         {radii.x, radii.y, ParseNumber(angle), IsTrue(is_large) ? 1.0 : 0.0, is_clockwise, end.x, end.y});
}

void PathGeometry::Write(PackageWriterContext& context, Filters::FilterWriter& output) const {
  const bool is_xps = context.IsXpsLayout();
  // The short form has no place for the flags, and web viewers know no transform beside it.
  if (is_xps ? m_has_flags : !m_transform.IsIdentity()) {
    WriteVerbose(context, output);
    return;
  }
  output.WriteString("<PathGeometry Figures=\"");
  WritePathData(output);
  output.WriteUChar('"');
  WriteGeometryAttributes(context, output);
  output.WriteString("/>\n");
}

void PathGeometry::WriteGeometryAttributes(PackageWriterContext& context,
                                           Filters::FilterWriter& output) const {
  if (m_is_non_zero) WriteAttribute(output, "FillRule", "NonZero");
  if (context.IsXpsLayout()) WriteAttribute(output, "x:Key", m_key);
  if (m_transform.IsIdentity()) return;
  output.WriteString(" Transform=");
  m_transform.WriteAsAttribute(context, output);
}

void PathGeometry::WriteAsResource(PackageWriterContext& context, Filters::FilterWriter& output) const {
  // Web packages have all geometries where they are used.
  if (context.IsXpsLayout()) Write(context, output);
}

void PathGeometry::WriteAsAttribute(PackageWriterContext& context, Filters::FilterWriter& output) const {
  if (!m_key.empty() && context.IsXpsLayout()) {
    // The reference stands for the whole resource with its flags and transform, neither of which
    // the path data below can hold.
    ResourceElement::WriteAsAttribute(context, output);
    return;
  }
  output.WriteUChar('"');
  // There is no FillRule attribute beside this value, so the rule goes in as the prefix that
  // ReadPathData understands.
  if (m_is_non_zero) output.WriteString("F1 ");
  WritePathData(output);
  output.WriteUChar('"');
}

// Ask this before WriteAsAttribute, which drops a transform, and in XPS also flags, when it can't
// use a reference. For the web flags don't matter here, as no form written there has them.
bool PathGeometry::CanWriteAsAttribute(const PackageWriterContext& context) const {
  if (!context.IsXpsLayout()) return m_transform.IsIdentity();
  return !m_key.empty() || (!m_has_flags && m_transform.IsIdentity());
}

void PathGeometry::WritePathData(Filters::FilterWriter& output) const {
  char last_letter = '\0';
  const double* number = m_points.data();
  for (const char letter : m_operations) {
    if (IsFlag(letter)) {
      // The flag's number is stepped over and last_letter stays as it was, so lines on both sides
      // of a flag still share one L.
      ++number;
      continue;
    }
    // A run of one command has its letter once, except for moves: two lines come out as "M0,0
    // L10,0 10,10 Z ".
    if (letter != last_letter || letter == 'M' || letter == 'm') output.WriteUChar(letter);
    last_letter = letter;
    const std::size_t count = CountNumbers(letter);
    // The numbers of an arc are two, three single ones, and two.
    const auto is_followed_by_comma = [=](std::size_t i) {
      // This gives "A5,5 0 0 1 10,0 " for an arc and "C1,2 3,4 5,6 " for a curve.
      return count == 7 ? i == 0 || i == 5 : count > 1 && i % 2 == 0;
    };
    for (std::size_t i = 0; i < count; ++i) {
      WriteNumber(output, *number++);
      output.WriteUChar(is_followed_by_comma(i) ? ',' : ' ');
    }
    if (count == 0) output.WriteUChar(' ');
  }
}

namespace {

// Writes figures with their segments as elements. Neighbours of one kind share an element.
class FigureWriter {
public:
  FigureWriter(bool has_flags, Filters::FilterWriter& output) : m_has_flags(has_flags), m_output(output) {}

  void Write(const GeometryWalker& walker) {
    const auto step = walker.GetStep();
    // A change of stroke ends the element even when the kind stays the same, since IsStroked holds
    // for a whole element.
    if (step != m_segments || walker.IsStroked() != m_is_stroked) EndSegments();
    switch (step) {
      case GeometryWalker::e_figure:
        BeginFigure(walker);
        break;
      case GeometryWalker::e_line:
        WritePoints(walker, "PolyLineSegment", 1);
        break;
      case GeometryWalker::e_curve:
        WritePoints(walker, "PolyBezierSegment", 3);
        break;
      case GeometryWalker::e_quadratic:
        WritePoints(walker, "PolyQuadraticBezierSegment", 2);
        break;
      case GeometryWalker::e_arc:
        WriteArc(walker);
        break;
      // BeginFigure has already written IsClosed.
      case GeometryWalker::e_close:
        break;
    }
  }

  void EndFigure() {
    // The segments lie within the figure, so they have to end first. With nothing open, as before
    // the first figure, this writes nothing.
    EndSegments();
    if (m_is_in_figure) m_output.WriteString("</PathFigure>\n");
    m_is_in_figure = false;
  }

private:
  void BeginFigure(const GeometryWalker& walker) {
    EndFigure();
    m_is_in_figure = true;
    m_output.WriteString("<PathFigure StartPoint=");
    WritePoint(m_output, walker.GetPoint(0));
    if (m_has_flags && !walker.IsFilled()) WriteAttribute(m_output, "IsFilled", "false");
    // The attribute is due before any segment is written, which is why the walker has to know of
    // the closing in advance.
    if (walker.IsClosed()) WriteAttribute(m_output, "IsClosed", "true");
    m_output.WriteString(">\n");
  }

  void WritePoints(const GeometryWalker& walker, std::string_view element_name, int count) {
    // The element stays open behind its points so that the next segment of its kind can add more:
    // two lines give Points="10,0 10,10 ". EndSegments completes it.
    if (m_segments != walker.GetStep()) {
      m_segments = walker.GetStep();
      m_is_stroked = walker.IsStroked();
      m_output.WriteUChar('<');
      m_output.WriteString(element_name);
      m_output.WriteString(" Points=\"");
    }
    for (int i = 0; i < count; ++i) {
      WriteNumber(m_output, walker.GetPoint(i).x);
      m_output.WriteUChar(',');
      WriteNumber(m_output, walker.GetPoint(i).y);
      m_output.WriteUChar(' ');
    }
  }

  void EndSegments() {
    if (m_segments == GeometryWalker::e_figure) return;
    m_segments = GeometryWalker::e_figure;
    m_output.WriteUChar('"');
    // The walker has already moved on by now, so the stroke kept when the element was opened is
    // used instead of the walker's.
    EndSegment(m_is_stroked);
  }

  void EndSegment(bool is_stroked) {
    if (m_has_flags && !is_stroked) WriteAttribute(m_output, "IsStroked", "false");
    m_output.WriteString("/>\n");
  }

  // This leaves m_segments alone, so each arc is an element of its own. Write has ended any open
  // one before.
  void WriteArc(const GeometryWalker& walker) {
    const GeometryWalker::Arc& arc = walker.GetArc();
    m_output.WriteString("<ArcSegment Size=");
    WritePoint(m_output, {arc.radius_x, arc.radius_y});
    WriteNumberAttribute(m_output, "RotationAngle", arc.angle);
    WriteAttribute(m_output, "IsLargeArc", arc.is_large ? "true" : "false");
    WriteAttribute(m_output, "SweepDirection", arc.is_clockwise ? "Clockwise" : "Counterclockwise");
    m_output.WriteString(" Point=");
    WritePoint(m_output, walker.GetPoint(0));
    EndSegment(walker.IsStroked());
  }

  const bool m_has_flags;
  Filters::FilterWriter& m_output;
  // What the open element holds; a figure when none is open.
  GeometryWalker::Step m_segments = GeometryWalker::e_figure;
  bool m_is_stroked = true;
  bool m_is_in_figure = false;
};

}  // namespace

void PathGeometry::WriteVerbose(PackageWriterContext& context, Filters::FilterWriter& output) const {
  output.WriteString("<PathGeometry");
  WriteGeometryAttributes(context, output);
  output.WriteString(">\n");
  // Flags go into XPS output only; the web's short form leaves them out as well.
  FigureWriter figures(context.IsXpsLayout(), output);
  for (GeometryWalker walker(*this); walker.Next();) figures.Write(walker);
  figures.EndFigure();
  output.WriteString("</PathGeometry>\n");
}

bool GeometryWalker::Next() {
  const std::vector<char>& operations = m_geometry.m_operations;
  while (m_operation < operations.size()) {
    const char letter = operations[m_operation];
    // A segment without an open figure begins one at the current point. The command isn't
    // consumed, so the next call reads it. In "M0,0 L10,0 Z L5,5" the last line first gives a
    // figure at (0,0), where the closing went back to, and then the line.
    if (CountNumbers(letter) > 0 && ToUpper(letter) != 'M' && !m_is_open) {
      BeginFigure();
      return true;
    }
    // Moved on before BeginFigure, so that WillClose searches behind a move and doesn't find that
    // move itself.
    ++m_operation;
    switch (letter) {
      case 'x':
        m_is_stroked = TakeNumber() != 0;
        break;
      case 'y':
        m_fills_next = TakeNumber() != 0;
        break;
      case 'M':
      case 'm':
        m_current = TakePoint(IsRelative(letter));
        BeginFigure();
        return true;
      case 'Z':
      case 'z':
        if (!m_is_open) break;
        m_is_open = m_is_after_curve = false;
        m_current = m_start;
        m_step = e_close;
        return true;
      default:
        ReadSegment(letter);
        return true;
    }
  }
  return false;
}

Point GeometryWalker::TakePoint(bool is_relative) {
  // m_current changes only when a segment is complete, so from (10,10) the curve "c1,0 2,0 3,0"
  // has the points (11,10), (12,10) and (13,10).
  Point point = is_relative ? m_current : Point();
  point.x += TakeNumber();
  point.y += TakeNumber();
  return point;
}

void GeometryWalker::BeginFigure() {
  m_step = e_figure;
  m_points[0] = m_start = m_current;
  m_is_open = true;
  m_is_after_curve = false;
  m_is_filled = m_fills_next;
  m_is_closed = WillClose();
}

bool GeometryWalker::WillClose() const {
  const auto& operations = m_geometry.m_operations;
  // The first move or closing ahead decides: in "M0,0 L5,0 M9,9 L9,5 Z" the first figure is open
  // and the second closed.
  const auto end =
      std::find_if(operations.begin() + static_cast<std::ptrdiff_t>(m_operation), operations.end(),
                   [](char letter) { return ToUpper(letter) == 'M' || ToUpper(letter) == 'Z'; });
  return end != operations.end() && ToUpper(*end) == 'Z';
}

void GeometryWalker::ReadSegment(char letter) {
  const bool is_relative = IsRelative(letter);
  // Reset by each segment and set again only by a cubic one, so that an S mirrors a control point
  // only when a curve comes directly before it.
  const bool is_after_curve = std::exchange(m_is_after_curve, false);
  int last = 0;
  switch (ToUpper(letter)) {
    case 'H':
      m_step = e_line;
      m_points[0] = {TakeNumber() + (is_relative ? m_current.x : 0), m_current.y};
      break;
    case 'V':
      m_step = e_line;
      m_points[0] = {m_current.x, TakeNumber() + (is_relative ? m_current.y : 0)};
      break;
    case 'L':
      m_step = e_line;
      m_points[0] = TakePoint(is_relative);
      break;
    case 'Q':
      m_step = e_quadratic;
      for (last = 0; last < 2; ++last) m_points[last] = TakePoint(is_relative);
      // The loop ends with 2, but the end point is at index 1.
      --last;
      break;
    case 'A':
      ReadArc();
      m_points[0] = TakePoint(is_relative);
      break;
    default:
      m_step = e_curve;
      last = 2;
      if (ToUpper(letter) == 'C') {
        m_points[0] = TakePoint(is_relative);
      } else if (is_after_curve) {
        // The last control point is mirrored at the current point: with (8,3) and a current point
        // of (10,0) this gives (12,-3).
        m_points[0] = {2 * m_current.x - m_last_control.x, 2 * m_current.y - m_last_control.y};
      } else {
        m_points[0] = m_current;
      }
      m_points[1] = m_last_control = TakePoint(is_relative);
      m_points[2] = TakePoint(is_relative);
      m_is_after_curve = true;
  }
  m_current = m_points[last];
}

void GeometryWalker::ReadArc() {
  m_step = e_arc;
  m_arc.radius_x = TakeNumber();
  m_arc.radius_y = TakeNumber();
  m_arc.angle = TakeNumber();
  m_arc.is_large = TakeNumber() != 0;
  m_arc.is_clockwise = TakeNumber() != 0;
}

}  // namespace flx::xps
