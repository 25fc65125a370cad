#pragma once
#include <cstddef>
#include <cstdint>
#include <initializer_list>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "XPS/Elements/Matrix2D.h"
#include "XPS/Values.h"

namespace flx::xps {
class MarkupContext;
class XPSXMLParser;

// The outline of a Path or of a clip. Read it with a GeometryWalker.
class PathGeometry final : public ResourceElement {
public:
  PathGeometry() = default;
  // Replaces everything by the path that the text gives in short, as "M0,0 L10,0 Z". What can't be read is
  // left out.
  void ParseFigures(std::string_view text);
  // Reads the parser's current element, without its key.
  void parse(XPSXMLParser& reader, MarkupContext& context);

  // Keeps the memory for the next path.
  void ClearGeometry();
  // Of the whole geometry; else it is EvenOdd.
  void SetFillRule(bool is_non_zero) { m_is_non_zero = is_non_zero; }
  void MoveTo(double x, double y) { Append('M', {x, y}); }
  void LineTo(double x, double y) { Append('L', {x, y}); }
  void CurveTo(double x1, double y1, double x2, double y2, double x3, double y3) {
    Append('C', {x1, y1, x2, y2, x3, y3});
  }
  void ClosePath() { m_operations.push_back('Z'); }
  void Rect(double x, double y, double width, double height);

  bool IsEmpty() const { return m_operations.empty(); }
  bool IsNonZero() const { return m_is_non_zero; }
  const Matrix2D& GetTransform() const { return m_transform; }
  void SetTransform(Matrix2D transform) { m_transform = std::move(transform); }
  void SetKey(std::string key) {
    m_key = std::move(key);
    m_id = NewID();
  }
  // Tells those with a key apart. 0 without one.
  std::uint32_t GetID() const { return m_id; }

  ResourceType GetResourceType() const override { return e_path_geometry; }
  std::string GetKey() const override { return m_key; }
  std::unique_ptr<ResourceElement> Clone() const override { return std::make_unique<PathGeometry>(*this); }
  void Write(PackageWriterContext& context, Filters::FilterWriter& output) const override;
  void WriteAsResource(PackageWriterContext& context, Filters::FilterWriter& output) const override;
  void WriteAsAttribute(PackageWriterContext& context, Filters::FilterWriter& output) const override;
  bool CanWriteAsAttribute(const PackageWriterContext& context) const override;

private:
  friend class GeometryWalker;

  void Append(char operation, std::initializer_list<double> numbers) {
    m_operations.push_back(operation);
    m_points.insert(m_points.end(), numbers);
  }
  void AppendFlag(char operation, bool value, bool& current);
  void ReadPathData(std::string_view text);
  void ReadNumbers(NumberScanner& scanner, char letter);
  void ParseFigure(XPSXMLParser& reader, const char* start);
  void parsePolyLineSegment(const XPSXMLParser& reader);
  void parsePolyBezierSegment(const XPSXMLParser& reader);
  void parsePolyQuadraticBezierSegment(const XPSXMLParser& reader);
  void parseArcSegment(const XPSXMLParser& reader);
  void AppendSegments(const XPSXMLParser& reader, char letter, const char* points);
  void WritePathData(Filters::FilterWriter& output) const;
  void WriteGeometryAttributes(PackageWriterContext& context, Filters::FilterWriter& output) const;
  void WriteVerbose(PackageWriterContext& context, Filters::FilterWriter& output) const;

  // The letters of path data, small ones being relative, and all their numbers. Where something isn't filled
  // or stroked, two more commands with 0 or 1 say so: "y" for the figures that follow, "x" for the segments.
  std::vector<char> m_operations;
  std::vector<double> m_points;
  bool m_is_non_zero = false;
  bool m_is_filling = true;
  bool m_is_stroking = true;
  bool m_has_flags = false;
  Matrix2D m_transform;
  std::string m_key;
  std::uint32_t m_id = 0;
};

// Walks through a geometry, with all points absolute, but before its transform:
//   for (GeometryWalker walker(geometry); walker.Next();) switch (walker.GetStep()) ...
class GeometryWalker {
public:
  enum Step : int {
    e_figure,     // One begins at the point 0.
    e_line,       // To the point 0.
    e_curve,      // A cubic one, with the control points 0 and 1, to the point 2.
    e_quadratic,  // With the control point 0, to the point 1.
    e_arc,        // To the point 0.
    e_close       // The figure ends with a line to its start. An open one just ends.
  };
  struct Arc {
    double radius_x = 0, radius_y = 0;
    double angle = 0;  // in degrees
    bool is_large = false;
    bool is_clockwise = false;
  };

  explicit GeometryWalker(const PathGeometry& geometry) : m_geometry(geometry) {}
  // False at the end.
  bool Next();

  Step GetStep() const { return m_step; }
  const Point& GetPoint(int index) const { return m_points[index]; }
  const Arc& GetArc() const { return m_arc; }
  // Of the segment.
  bool IsStroked() const { return m_is_stroked; }
  // Of the whole figure, as soon as it begins.
  bool IsFilled() const { return m_is_filled; }
  bool IsClosed() const { return m_is_closed; }

private:
  double TakeNumber() { return m_geometry.m_points[m_number++]; }
  Point TakePoint(bool is_relative);
  void BeginFigure();
  bool WillClose() const;
  void ReadSegment(char letter);
  void ReadArc();

  const PathGeometry& m_geometry;
  std::size_t m_operation = 0;
  std::size_t m_number = 0;
  Step m_step = e_close;
  Point m_points[3];
  Arc m_arc;
  Point m_start;
  Point m_current;
  Point m_last_control;
  bool m_is_open = false;
  bool m_is_after_curve = false;
  bool m_fills_next = true;
  bool m_is_stroked = true;
  bool m_is_filled = true;
  bool m_is_closed = false;
};

}  // namespace flx::xps
