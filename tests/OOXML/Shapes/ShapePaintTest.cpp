/*
 * Checks how a shape's paint and outline end up as drawing calls. Draw parses a shape type and a
 * shape, lays the shape's paint over the type's, and runs DrawShape into a PathRecorder. The
 * recorder gathers points as lines are drawn and turns them into text when the path is closed or a
 * colour or dash pattern is set. The tests compare that text, the dashes or the bounding box.
 */
#include "OOXML/Shapes/ShapePaint.h"

#include <gtest/gtest.h>

#include "Common/Geometry/Matrix2D.h"
#include "Layout/Stream/BBoxFindingStream.h"
#include "OOXML/Shapes/VMLShapeType.h"
#include "OOXML/Shapes/VMLTestTools.h"

namespace flx::OOXML {
namespace {

// Writes down each path when it is painted: its colours, then its points where they lie.
class PathRecorder : public Layout::BBoxFindingStream {
public:
  std::string text;
  std::int32_t line_width = 0;
  std::vector<std::int32_t> dashes;
  std::uint32_t cap = 0, join = 0;

  void SetLineWidth(std::int32_t width) override { line_width = width; }
  // Paint has to come first, so that the waiting path is written with the colours it was drawn
  // under.
  void SetStrokeColor(Layout::ARGB color) override { Paint(), m_stroke = color; }
  void SetFillColor(Layout::ARGB color) override { Paint(), m_fill = color; }
  void SetLineCap(std::uint32_t value) override { cap = value; }
  void SetLineJoin(std::uint32_t value) override { join = value; }
  void SetDashArray(std::span<const std::int32_t> value) override {
    Paint();
    // An empty array is not stored, so dashes keeps the last real pattern.
    if (!value.empty()) dashes.assign(value.begin(), value.end());
  }
  void LineBy(std::int32_t dx, std::int32_t dy) override {
    // The start is written for an empty path or when the pen has moved since the last line, so
    // joined lines share a point.
    if (m_path.empty() || m_end != GetPosition()) AddPoint();
    BBoxFindingStream::LineBy(dx, dy);
    AddPoint();
  }
  void ClosePath() override {
    m_path += " x";
    Paint();
  }

private:
  void AddPoint() {
    m_end = GetPosition();
    m_path += " " + std::to_string(m_end.x) + "," + std::to_string(m_end.y);
  }
  void Paint() {
    if (m_path.empty()) return;
    char colors[32];
    std::snprintf(colors, sizeof(colors), "%08X/%08X", m_stroke, m_fill);
    text += (text.empty() ? "" : "; ") + std::string(colors) + m_path;
    m_path.clear();
  }

  Layout::ARGB m_stroke = 0, m_fill = 0;
  std::string m_path;
  Layout::Point m_end;
};

// At the size of 100 by 100 twips, and moved by 10 to the right.
PathRecorder Draw(const std::string& type_xml, const std::string& shape_xml) {
  const VMLTree tree("<shapetype coordsize='100,100' " + type_xml + "</shapetype><shape " + shape_xml +
                     "</shape>");
  const VMLShapeType type(tree.Get<CT::Shapetype>());
  ShapePaint paint = type.GetPaint();
  const auto& shape = tree.Get<CT::Shape>(1);
  ApplyPaint(paint, shape);
  PathRecorder recorder;
  // Recorded numbers are half twips: the shift by 10 becomes 20, so x = 50 is written as 120.
  DrawShape(recorder, type.GetShapeCommands(shape, {100, 100}, paint), paint, {1, 0, 0, 1, 10, 0});
  // Drawing must leave the pen where it found it.
  EXPECT_EQ(recorder.GetPosition(), Layout::Point());
  EXPECT_EQ(recorder.cap, paint.stroke.is_on ? Layout::eCapButt : 0u);
  return recorder;
}

TEST(ShapePaint, PaintsWhatBelongsTogetherAtOnce) {
  // The hole comes out in one entry with its surrounding outline, because a single fill must see
  // both to leave it open. Opacity .5 gives alpha 7F, as 0.5 * 255 is cut to 127.
  const struct {
    const char* name;
    const char *type, *shape;
    const char* painted;
  } cases[] = {
      {"black on white", "path='m,l50,e'>", ">", "FF000000/FFFFFFFF 20,0 120,0"},
      {"a hole", "path='m,l90,,90,90xm10,10l20,10,20,20xe'>", ">",
       "FF000000/FFFFFFFF 20,0 200,0 200,180 20,0 40,20 60,20 60,40 40,20 x"},
      {"parts with paints of their own", "path='m,l9,nsem,l8,nfe'>", ">",
       "00000000/FFFFFFFF 20,0 38,0; FF000000/00000000 20,0 36,0"},
      {"the type's paint", "filled='f' strokecolor='red' path='m,l9,e'><stroke opacity='.5'/>", ">",
       "7FFF0000/00000000 20,0 38,0"},
      {"the shape's over the type's", "filled='f' stroked='f' path='m,l9,e'><fill color='lime'/>",
       "opacity='50%'><fill on='t'/>", "00000000/7F00FF00 20,0 38,0"},
  };
  for (const auto& c : cases) EXPECT_EQ(Draw(c.type, c.shape).text, c.painted) << c.name;
}

TEST(ShapePaint, DashesLines) {
  // Dashes count in line widths: 2pt is 80 recorded units, so Dash, 4 and 3 widths, gives 320 and
  // 240.
  const struct {
    const char* style;
    std::vector<std::int32_t> dashes;
  } cases[] = {
      {"solid", {}},        {"Dash", {320, 240}},   {"dashDot", {320, 240, 80, 240}},
      {"1 2.5", {80, 200}}, {"shortDot", {80, 80}}, {"0 0", {}},
      {"4 -1", {}},
  };
  for (const auto& c : cases) {
    const std::string shape = "strokeweight='2pt'><stroke dashstyle='" + std::string(c.style) + "'/>";
    EXPECT_EQ(Draw("path='m,l9,e'>", shape).dashes, c.dashes) << c.style;
  }
}

TEST(ShapePaint, PutsArrowsOnOpenEnds) {
  const std::string stroke = "><stroke startarrow='block' endarrow='block'/>";
  // Their tips reach beyond the line.
  const Layout::Rect line = Draw("path='m50,50l100,50e'>", stroke).GetBox();
  EXPECT_EQ(line.height, 240);
  // The line itself is 100 units long, so the tips must add more than 200.
  EXPECT_GT(line.width, 100 + 200);
  // A closed path has no ends for arrows, so the box is just that of the triangle.
  EXPECT_EQ(Draw("path='m,l100,,100,100xe'>", stroke).GetBox(), (Layout::Rect{20, 0, 200, 200}));
}

}  // namespace
}  // namespace flx::OOXML
