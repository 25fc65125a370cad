#pragma once
#include <cstdint>

#include <folivex/PDF/Annots/Markup.h>

namespace folivex::PDF {
class Point;
}

namespace folivex::PDF::Annots {

// A rectangle that fills the inner rectangle. New ones are red.
class Square : public virtual IMarkup {
public:
  struct Statics : AnnotStatics<Square> {
    static constexpr auto s_name = "folivex.PDF.Annots.Square";
  };
  static Ref<Square> New(const auto&... args) { return Factory<Statics>().New(args...); }
  static Ref<Square> Create(const auto&... args) { return Factory<Statics>().Create(args...); }
};

// An ellipse that fills the inner rectangle. New ones are red.
class Circle : public virtual IMarkup {
public:
  struct Statics : AnnotStatics<Circle> {
    static constexpr auto s_name = "folivex.PDF.Annots.Circle";
  };
  static Ref<Circle> New(const auto&... args) { return Factory<Statics>().New(args...); }
  static Ref<Circle> Create(const auto&... args) { return Factory<Statics>().Create(args...); }
};

enum class LineEndingStyle {
  e_Square,
  e_Circle,
  e_Diamond,
  e_OpenArrow,
  e_ClosedArrow,
  e_Butt,
  e_ROpenArrow,
  e_RClosedArrow,
  e_Slash,
  e_None,
  e_Unknown
};
enum class LineIntentType { e_LineArrow, e_LineDimension, e_Unknown };
enum class LineCaptionPosition { e_Inline, e_Top };

// What lines have. Polylines and polygons only use the two endings.
class ILine : public virtual IMarkup {
public:
  // The rectangle grows to hold what is set. Without points, the start is (-1, -1) and the end fails.
  virtual Ref<Point> GetStartPoint() = 0;
  virtual void SetStartPoint(const Ref<Point>& point) = 0;
  virtual Ref<Point> GetEndPoint() = 0;
  virtual void SetEndPoint(const Ref<Point>& point) = 0;
  virtual LineEndingStyle GetStartStyle() = 0;
  virtual void SetStartStyle(LineEndingStyle style) = 0;
  virtual LineEndingStyle GetEndStyle() = 0;
  virtual void SetEndStyle(LineEndingStyle style) = 0;

  // Leaders lead from the points to the line. They have a length, go on beyond the line by the extension, and
  // leave a gap at the points, the offset.
  virtual double GetLeaderLineLength() = 0;
  virtual void SetLeaderLineLength(double length) = 0;
  virtual double GetLeaderLineExtensionLength() = 0;
  virtual void SetLeaderLineExtensionLength(double length) = 0;
  // Whether the contents stand at the line.
  virtual bool GetShowCaption() = 0;
  virtual void SetShowCaption(bool show) = 0;
  virtual LineIntentType GetIntentType() = 0;
  // Ignores e_Unknown.
  virtual void SetIntentType(LineIntentType intent) = 0;
  virtual double GetLeaderLineOffset() = 0;
  virtual void SetLeaderLineOffset(double offset) = 0;
  virtual LineCaptionPosition GetCaptionPosition() = 0;
  virtual void SetCaptionPosition(LineCaptionPosition position) = 0;
  // The caption's way from its normal place, along the line and across it.
  virtual double GetTextHOffset() = 0;
  virtual void SetTextHOffset(double offset) = 0;
  virtual double GetTextVOffset() = 0;
  virtual void SetTextVOffset(double offset) = 0;
};

// A straight line, which may have arrows, a caption, and leaders to the points that it measures. New ones are
// red, and run from the first corner to the second.
class Line : public virtual ILine {
public:
  struct Statics : AnnotStatics<Line> {
    static constexpr auto s_name = "folivex.PDF.Annots.Line";
  };
  static Ref<Line> New(const auto&... args) { return Factory<Statics>().New(args...); }
  static Ref<Line> Create(const auto&... args) { return Factory<Statics>().Create(args...); }
};

enum class PolyLineIntentType { e_PolygonCloud, e_PolyLineDimension, e_PolygonDimension, e_Unknown };

// What polylines and polygons have.
class IPolyLine : public virtual ILine {
public:
  virtual std::int32_t GetVertexCount() = 0;
  virtual Ref<Point> GetVertex(std::int32_t index) = 0;
  // The index may lie beyond the last vertex; those between become (0, 0). The rectangle grows to hold the
  // point.
  virtual void SetVertex(std::int32_t index, const Ref<Point>& point) = 0;
  virtual PolyLineIntentType GetIntentName() = 0;
  virtual void SetIntentName(PolyLineIntentType intent) = 0;
};

// A chain of straight lines. New ones are red, with the first corner as their only vertex.
class PolyLine : public virtual IPolyLine {
public:
  struct Statics : AnnotStatics<PolyLine> {
    static constexpr auto s_name = "folivex.PDF.Annots.PolyLine";
  };
  static Ref<PolyLine> New(const auto&... args) { return Factory<Statics>().New(args...); }
  static Ref<PolyLine> Create(const auto&... args) { return Factory<Statics>().Create(args...); }
};

// A closed chain of straight lines. New ones are red, with the centre as their only vertex.
class Polygon : public virtual IPolyLine {
public:
  struct Statics : AnnotStatics<Polygon> {
    static constexpr auto s_name = "folivex.PDF.Annots.Polygon";
  };
  static Ref<Polygon> New(const auto&... args) { return Factory<Statics>().New(args...); }
  static Ref<Polygon> Create(const auto&... args) { return Factory<Statics>().Create(args...); }
};

// Freehand strokes. New ones are red, and without paths.
class Ink : public virtual IMarkup {
public:
  struct Statics : AnnotStatics<Ink> {
    static constexpr auto s_name = "folivex.PDF.Annots.Ink";
  };
  static Ref<Ink> New(const auto&... args) { return Factory<Statics>().New(args...); }
  static Ref<Ink> Create(const auto&... args) { return Factory<Statics>().Create(args...); }

  // What isn't there reads as 0, or (0, 0).
  virtual std::int32_t GetPathCount() = 0;
  virtual std::int32_t GetPointCount(std::int32_t path) = 0;
  virtual Ref<Point> GetPoint(std::int32_t path, std::int32_t index) = 0;
  // Paths and points before it that are missing are added. The rectangle grows to hold the point.
  virtual void SetPoint(std::int32_t path, std::int32_t index, const Ref<Point>& point) = 0;
  // Whether curves are fitted to the points, which they are at first.
  virtual bool GetSmoothing() = 0;
  virtual void SetSmoothing(bool smooth) = 0;
  // Removes the ink within this distance of the stroke. False when the stroke is beside the rectangle.
  virtual bool Erase(const Ref<Point>& from, const Ref<Point>& to, double width) = 0;
};

}  // namespace folivex::PDF::Annots
