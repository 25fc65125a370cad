#pragma once
#include "OOXML/Shapes/VMLShapeType.h"

namespace flx::OOXML {

// Draws an outline in coordinates of its own. All points are absolute, and y grows downwards.
class OutlinePen {
public:
  // A coordinate is what it lies from the origin, times the scale, in twips.
  explicit OutlinePen(ShapeCommands& commands, Common::Point origin = {}, Common::Point scale = {1, 1})
      : m_commands(commands), m_origin(origin), m_scale(scale) {}

  Common::Point GetPosition() const { return m_position; }

  void MoveTo(Common::Point point);
  void LineTo(Common::Point point);
  void CurveTo(Common::Point control1, Common::Point control2, Common::Point end);
  void QuadraticTo(Common::Point control, Common::Point end);
  // A quarter of an ellipse, which starts along the x or the y axis.
  void QuadrantTo(Common::Point end, bool starts_along_x);
  // Back to where the pen moved last.
  void Close();
  void Add(ShapeCommands::Kind kind) { m_commands.kinds.push_back(kind); }

  enum Joint { e_move, e_line };
  // Both angles are directions from the centre, in radians, clockwise from the right. A sweep of 0 is a full
  // turn.
  void Arc(Common::Point center, Common::Point radii, double start, double sweep, Joint joint);

private:
  void StartSegment(ShapeCommands::Kind kind);
  void AddPoint(Common::Point point);

  ShapeCommands& m_commands;
  const Common::Point m_origin, m_scale;
  Common::Point m_position, m_start;
  bool m_has_moved = false;
};

}  // namespace flx::OOXML
