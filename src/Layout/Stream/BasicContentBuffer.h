#pragma once
#include "Layout/Stream/ContentBufferSink.h"

namespace flx::Common {
class Matrix2D;
}

namespace flx::Layout {

// A drawing that is recorded once, changed as a whole, and replayed. Widths of lines and text keep their
// size.
class BasicContentBuffer : public ContentBufferSink {
public:
  // Starts with a move by (0, 0), which Translate changes.
  BasicContentBuffer();

  void Replay(iBasicContentHandler& handler) const;
  // Of all that is drawn, from where the pen is at the start.
  Rect GetBoundingBox() const;

  void Translate(std::int32_t dx, std::int32_t dy);
  // About a horizontal line, then about a vertical one.
  void MirrorVertically(std::int32_t y);
  void MirrorHorizontally(std::int32_t x);
  // In radians, clockwise on the page.
  void Rotate(double angle, Point center);
  void ScaleX(double factor, std::int32_t x);
  void ScaleY(double factor, std::int32_t y);
  void Scale(double factor, Point center);
  // By a matrix in layout units.
  void Transform(const Common::Matrix2D& matrix);

  // Draws the other buffer from where the first segment begins, and from where the last one ends. The rest
  // keeps its place and its looks.
  void InsertBeforeFirstDraw(const BasicContentBuffer& other);
  void InsertAfterLastDraw(const BasicContentBuffer& other);
};

// The marker at the end of a line: its tip is at the origin and points to the right.
class LineEnd : public BasicContentBuffer {
public:
  enum Kind { eNone, eOpen, eTriangle, eStealth, eDiamond, eOval, eRectangle };

  // Lengths are layout units. The line width serves the open arrow; the others are filled.
  LineEnd(Kind kind, std::int32_t width, std::int32_t length, std::int32_t line_width, ARGB color);

  // Draws the marker at the end of a recorded path, turned so that it points away from the path.
  void AttachToStart(BasicContentBuffer& path) const;
  void AttachToEnd(BasicContentBuffer& path) const;
};

}  // namespace flx::Layout
