/*
 * Checks that recorded drawings can be moved, mirrored, scaled and turned as a whole, and that
 * line ends are put where a line starts and ends. A drawing goes into a buffer, is changed there,
 * and is then replayed into a Describer, which writes absolute coordinates as text to compare. The
 * Describer leaves the tracking of the pen to its base class, so the order of its own work and the
 * base call matters in each override that needs a position.
 */
#include "Layout/Stream/BasicContentBuffer.h"

#include <gmock/gmock.h>

#include <numbers>

#include "Common/Exception.h"
#include "Layout/Stream/BBoxFindingStream.h"

namespace flx::Layout {
namespace {

// Writes the drawing down, each point where it lies, and each segment with its looks.
class Describer : public BBoxFindingStream {
public:
  std::string text;

  void SetStrokeColor(ARGB color) override { m_stroke = IsVisible(color) ? "stroked " : ""; }
  void SetFillColor(ARGB color) override { m_fill = IsVisible(color) ? "filled " : ""; }
  void MoveBy(std::int32_t dx, std::int32_t dy) override {
    BBoxFindingStream::MoveBy(dx, dy);
    // Read after the base has moved the pen, so this is the start of the outline, with which
    // ClosePath compares.
    m_from = GetPosition();
  }
  void LineBy(std::int32_t dx, std::int32_t dy) override {
    // Written before the base call, while GetPosition still gives the start of the segment.
    text +=
        m_stroke + m_fill + Describe(GetPosition()) + "-" + Describe(GetPosition() + Point{dx, dy}) + "; ";
    BBoxFindingStream::LineBy(dx, dy);
  }
  void CubicBy(Point control1, Point control2, Point end) override {
    text += "curve to " + Describe(GetPosition() + end) + "; ";
    BBoxFindingStream::CubicBy(control1, control2, end);
  }
  void ArcBy(const Arc& arc) override {
    text += "arc " + std::to_string(arc.curve_type) + " " + Describe(arc.radii) + " to " +
            Describe(GetPosition() + arc.end) + "; ";
    BBoxFindingStream::ArcBy(arc);
  }
  void AddBoundingBox(const Rect& box) override {
    text += "box " + Describe(GetPosition() + Point{box.x, box.y}) + " " + Describe({box.width, box.height});
    BBoxFindingStream::AddBoundingBox(box);
  }
  void AddImage(const ImageRecord& image) override {
    text += "image " + Describe({static_cast<int>(image.width), static_cast<int>(image.height)}) +
            (image.rotation == 0 ? "" : " turned");
  }
  void ClosePath() override { text += GetPosition() == m_from ? "closed" : "open"; }

private:
  static std::string Describe(Point point) { return std::to_string(point.x) + "," + std::to_string(point.y); }
  std::string m_stroke, m_fill;
  Point m_from;
};

std::string Describe(const BasicContentBuffer& buffer) {
  Describer describer;
  buffer.Replay(describer);
  return describer.text;
}

void DrawLine(BasicContentBuffer& buffer) { buffer.MoveBy(10, 20), buffer.LineBy(5, 5); }
void DrawArc(BasicContentBuffer& buffer) { buffer.ArcBy({{10, 10}, {20, 0}, 0, CWLarge}); }
void DrawBox(BasicContentBuffer& buffer) { buffer.AddBoundingBox({1, 2, 10, 20}); }
void DrawImage(BasicContentBuffer& buffer) { buffer.AddImage({{}, 10, 20, 0}); }

TEST(BasicContentBuffer, ChangesDrawingsAsAWhole) {
  constexpr double quarter = std::numbers::pi / 2;
  // Mirroring at 10 takes x = 15 to 2 * 10 - 15 = 5, and scaling y = 25 by 1.5 about 20 gives
  // 27.5, rounded to 28. Mirroring turns the arc type 1 into 2, because the sense of rotation
  // flips. A circle stretched along one axis is no longer a circle, and comes out as curves.
  const struct {
    const char* name;
    void (*draw)(BasicContentBuffer&);
    void (*change)(BasicContentBuffer&);
    const char* expected;
  } cases[] = {
      {"move", DrawLine, [](BasicContentBuffer& b) { b.Translate(5, 7); }, "15,27-20,32; "},
      {"mirror vertically", DrawLine, [](BasicContentBuffer& b) { b.MirrorVertically(0); },
       "10,-20-15,-25; "},
      {"mirror horizontally", DrawLine, [](BasicContentBuffer& b) { b.MirrorHorizontally(10); },
       "10,20-5,25; "},
      {"scale", DrawLine,
       [](BasicContentBuffer& b) {
         b.Scale(2, {10, 20});
       },
       "10,20-20,30; "},
      {"scale along y", DrawLine, [](BasicContentBuffer& b) { b.ScaleY(1.5, 20); }, "10,20-15,28; "},
      {"turn", DrawLine,
       [](BasicContentBuffer& b) {
         // The start is the centre and stays. The offset of the end, (5, 5), turns into (-5, 5),
         // which gives 5,25.
         b.Rotate(quarter, {10, 20});
       },
       "10,20-5,25; "},
      {"mirrored arc", DrawArc, [](BasicContentBuffer& b) { b.MirrorVertically(0); },
       "arc 2 10,10 to 20,0; "},
      {"scaled arc", DrawArc, [](BasicContentBuffer& b) { b.Scale(2, {}); }, "arc 1 20,20 to 40,0; "},
      {"stretched arc", DrawArc, [](BasicContentBuffer& b) { b.ScaleX(2, 0); },
       "curve to 20,10; curve to 40,0; "},
      {"turned box", DrawBox, [](BasicContentBuffer& b) { b.Rotate(quarter, {}); }, "box -22,1 20,10"},
      {"mirrored image", DrawImage, [](BasicContentBuffer& b) { b.MirrorHorizontally(0); }, "image -10,20"},
      {"turned image", DrawImage, [](BasicContentBuffer& b) { b.Rotate(quarter, {}); }, "image 10,20 turned"},
  };
  for (const auto& c : cases) {
    BasicContentBuffer buffer;
    c.draw(buffer);
    c.change(buffer);
    EXPECT_EQ(Describe(buffer), c.expected) << c.name;
  }
}

TEST(BasicContentBuffer, KeepsOutlinesClosed) {
  BasicContentBuffer buffer;
  for (int i = 0; i < 10; ++i) buffer.LineBy(3, i % 2 ? 1 : 2);
  // The ten lines above add up to (30, 15) and these five to (-30, -15), so the pen is back at its
  // start. It must still meet it exactly after both changes, though coordinates are rounded to
  // whole numbers.
  for (int i = 0; i < 5; ++i) buffer.LineBy(-6, -3);
  buffer.ClosePath();
  buffer.Rotate(0.3, {50, 50});
  buffer.Scale(0.37, {7, 3});
  EXPECT_THAT(Describe(buffer), testing::EndsWith("closed"));
}

TEST(BasicContentBuffer, MovesOnlyWhatStartsWithAMove) {
  BasicContentBuffer buffer;
  buffer.GetStream().clear();
  EXPECT_THROW(buffer.Translate(1, 1), Common::Exception);
}

TEST(LineEnd, PointsAwayFromTheLine) {
  BasicContentBuffer line;
  line.SetLineWidth(40);
  line.SetStrokeColor(s_black);
  line.SetFillColor(0);
  line.MoveBy(1000, 1000);
  line.LineBy(0, 500);
  // A move with nothing drawn after it. The marker must still sit at the end of the line,
  // 1000,1500, and not at 1007,1507.
  line.MoveBy(7, 7);
  // Points along positive x with its tip at the origin: 400 is the length and 320 the full width,
  // thus 160 to each side.
  const LineEnd open(LineEnd::eOpen, 320, 400, 40, s_black);
  EXPECT_EQ(Describe(open), "stroked -400,-160-0,0; stroked 0,0--400,160; ");

  const LineEnd diamond(LineEnd::eDiamond, 200, 200, 40, s_black);
  diamond.AttachToStart(line);
  // The line runs along positive y, so the marker makes a quarter turn: (-400, -160) becomes (160,
  // -400), which from the tip at 1000,1500 is 1160,1100.
  open.AttachToEnd(line);
  EXPECT_EQ(Describe(line),
            "filled 900,1000-1000,900; filled 1000,900-1100,1000; filled 1100,1000-1000,1100; "
            "filled 1000,1100-900,1000; closed"
            "stroked 1000,1000-1000,1500; "
            "stroked 1160,1100-1000,1500; stroked 1000,1500-840,1100; ");
}

TEST(LineEnd, LeavesThePenAtTheTip) {
  // Goes one past the last kind, since a value out of range must draw nothing, just like eNone.
  for (int kind = LineEnd::eNone; kind <= LineEnd::eRectangle + 1; ++kind) {
    const LineEnd marker(static_cast<LineEnd::Kind>(kind), 101, 333, 10, s_black);
    BBoxFindingStream finder;
    marker.Replay(finder);
    EXPECT_EQ(finder.GetPosition(), Point()) << kind;
    EXPECT_EQ(finder.GetBox().width > 0, kind >= LineEnd::eOpen && kind <= LineEnd::eRectangle) << kind;
  }
}

}  // namespace
}  // namespace flx::Layout
