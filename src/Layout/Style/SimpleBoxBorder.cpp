/*
 * Turns box decorations into relative moves, lines and rectangles on a content handler. The box
 * finds its upper left corner from extents and offsets, fills the background there, then strokes
 * one closed outline or lets the sides draw themselves clockwise. Each handler's pen ends at the
 * box's origin again, so what follows isn't displaced.
 */
#include "Layout/Style/SimpleBoxBorder.h"

#include <algorithm>
#include <cstdlib>

#include "Common/Numbers.h"
#include "Layout/Stream/ContentHandler.h"

namespace flx::Layout {
namespace {

void Move(iContentHandler& handler, Point way) {
  if (way != Point()) handler.MoveBy(way.x, way.y);
}

std::int32_t RoundLength(double length) { return CutLength(Common::Round(length)); }

// From its upper left corner, where the pen ends too.
void AddRectangle(iContentHandler& handler, std::int32_t width, std::int32_t height) {
  handler.LineBy(width, 0);
  handler.LineBy(0, height);
  handler.LineBy(-width, 0);
  handler.LineBy(0, -height);
  handler.ClosePath();
}

}  // namespace

void SimpleBorder::Draw(Direction d, std::int32_t length, double start_extension, double end_extension,
                        iContentHandler& handler) const {
  const Point way = UnitVector(d);
  // Without a line the pen still travels the length, since the next side starts where this one
  // ends.
  if (m_thickness <= 0) return Move(handler, way * length);

  // Halves of odd thicknesses are rounded, and the pen must arrive all the same.
  const std::int32_t before = RoundLength(start_extension);
  // Rounded as a sum. With a length of 100 and extensions of 10 and 5, the pen goes back 10, draws
  // 115 and goes back 5, which makes 100.
  const std::int32_t line = RoundLength(start_extension + length + end_extension);
  handler.SetLineWidth(m_thickness);
  handler.SetStrokeColor(m_color);
  Move(handler, way * -before);
  handler.LineBy(way.x * line, way.y * line);
  Move(handler, way * (length + before - line));
}

void SimpleBoxBorder::Draw(const PerSide<std::int32_t>& extents, iContentHandler& borders,
                           iContentHandler& background) const {
  const auto& [left, up, right, down] = m_borders;
  // To the centre lines of the borders.
  const Point corner = {-(extents.left + left.GetOffset()), -(extents.up + up.GetOffset())};
  // With 100 to the left, 300 to the right and offsets of 5, the corner is at -105 and the width
  // 410.
  const std::int32_t width = std::abs(extents.right + right.GetOffset() - corner.x);
  const std::int32_t height = std::abs(extents.down + down.GetOffset() - corner.y);

  if (IsVisible(m_background)) {
    Move(background, corner);
    background.SetStrokeColor(0);
    background.SetFillColor(m_background);
    AddRectangle(background, width, height);
    Move(background, -corner);
  }

  const bool has_lines =
      left.GetThickness() > 0 || up.GetThickness() > 0 || right.GetThickness() > 0 || down.GetThickness() > 0;
  if (!has_lines) return;
  Move(borders, corner);
  // The comparison leaves out offsets, but corner, width and height contain them already.
  if (left == up && up == right && right == down && IsVisible(up.GetColor())) {
    borders.SetLineJoin(eJoinMiter);
    borders.SetMiterLimit(95);
    borders.SetLineWidth(up.GetThickness());
    borders.SetStrokeColor(up.GetColor());
    borders.SetFillColor(0);
    AddRectangle(borders, width, height);
  } else {
    // The corners belong to the horizontal lines.
    const auto half_of = [](const SimpleBorder& border) { return std::max(border.GetThickness(), 0) / 2.; };
    const PerSide<double> half = {half_of(left), half_of(up), half_of(right), half_of(down)};
    borders.SetFillColor(0);
    borders.SetLineCap(eCapButt);
    up.Draw(eRightDir, width, half.left, half.right, borders);
    // Negative extensions keep the upright lines off the horizontal ones: with thicknesses of 20
    // above and 10 below and a height of 200, the line starts 10 down and is 185 long.
    right.Draw(eDownDir, height, -half.up, -half.down, borders);
    down.Draw(eLeftDir, width, half.right, half.left, borders);
    left.Draw(eUpDir, height, -half.down, -half.up, borders);
  }
  Move(borders, -corner);
}

}  // namespace flx::Layout
