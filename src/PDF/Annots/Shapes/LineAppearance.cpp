/*
 * Draws a line annotation with its caption, leaders and endings. RefreshAppearanceImpl turns away
 * what can't be drawn and gives the rest to a LineDrawing, which works in a space where the line
 * runs along x at the height of the leader length, and maps its points to the page just before
 * drawing. The caption comes first, because its width decides where the line is interrupted. Each
 * half of the line is then drawn outwards by DrawLineEnding, which PolyLine uses too, and the
 * boxes of what was drawn are passed to Cover before the appearance is installed.
 */
#include <algorithm>
#include <cmath>
#include <numbers>

#include "Common/Geometry/PointMath.h"
#include "Common/Numbers.h"
#include "FontSupport/Bidi.h"
#include "PDF/Annots/AnnotsUtil.h"
#include "PDF/Annots/Drawing/Appearance.h"
#include "PDF/Annots/Drawing/TextInBox.h"
#include "PDF/Annots/Shapes/Line.h"
#include "SDF/Values.h"

namespace flx::PDF::Annots {

using Common::Matrix2D;

namespace {

constexpr double s_caption_size = 12;
constexpr double s_cos30 = std::numbers::sqrt3 / 2;

// A space whose x axis runs from one point towards the other, with the origin at the first; y is to the left.
Matrix2D GetAxes(const Point& from, const Point& to) {
  // Two equal points get the page's x axis, which avoids a division by zero. Draw can ask for this
  // when a caption leaves no room for the line. From (0, 0) to (0, 5), x is (0, 1) and y is (-1,
  // 0).
  const double length = Length(to - from);
  const Point along = length > 0 ? (to - from) * (1 / length) : Point{1, 0};
  return {along.x, along.y, -along.y, along.x, from.x, from.y};
}

// In units of the ending's size, with the line's end at the origin and the line coming from the left.
struct EndingShape {
  // Goes on from the line. A second stroke may stand apart from it.
  std::vector<Point> outline, apart = {};
  bool is_closed = false;
};

EndingShape GetShape(Line::EndingStyle style) {
  // With base at -cos 30°, the sides of an arrow have length 1 and stand at 30° to the line. The
  // butt and the slash are both 4/3 long.
  constexpr double diagonal = std::numbers::sqrt2, bar = 1 / 1.5;
  constexpr Point end, base = {-s_cos30, 0};
  switch (style) {
    case Line::e_square:
      return {{{-1, 0}, {-1, -0.5}, {0, -0.5}, {0, 0.5}, {-1, 0.5}, {-1, 0}}, {}, true};
    case Line::e_diamond:
      return {{{-diagonal, 0},
               {-diagonal / 2, diagonal / 2},
               end,
               {-diagonal / 2, -diagonal / 2},
               {-diagonal, 0}},
              {},
              true};
    case Line::e_open_arrow:
      return {{end}, {{-s_cos30, -0.5}, end, {-s_cos30, 0.5}}};
    case Line::e_closed_arrow:
      return {{base, {-s_cos30, -0.5}, end, {-s_cos30, 0.5}, base}, {}, true};
    case Line::e_butt:
      return {{end}, {{0, -bar}, {0, bar}}};
    // The line stops at the base and goes on into one barb; the other barb is a stroke of its own
    // from the same base.
    case Line::e_r_open_arrow:
      return {{base, {0, 0.5}}, {base, {0, -0.5}}};
    case Line::e_r_closed_arrow:
      return {{base, {0, 0.5}, {0, -0.5}, base}, {}, true};
    case Line::e_slash:
      return {{end}, {{bar / 2, -bar * s_cos30}, {-bar / 2, bar * s_cos30}}};
    default:
      return {{end}};
  }
}

// Draws one refresh of a line, in a space that runs along it from its start.
class LineDrawing {
public:
  LineDrawing(Line& line, const Point& start, const Point& end)
      : m_line(line), m_appearance(line), m_axes(GetAxes(start, end)), m_length(Length(end - start)) {}
  void Draw();

private:
  // Returns how much of the line the caption takes the place of.
  double DrawCaption(double line_y);
  void DrawLeaders(double line_y);

  Line& m_line;
  Appearance m_appearance;
  const Matrix2D m_axes;
  const double m_length;
};

void LineDrawing::Draw() {
  m_appearance.UsePen();
  m_appearance.SetOpacity(m_line.GetOpacity());
  const double y = m_line.GetLeaderLineLength();
  const double gap = m_line.GetShowCaption() ? DrawCaption(y) : 0;
  DrawLeaders(y);

  // Must follow the caption, which sets the fill colour to that of the line.
  const bool is_filled = m_appearance.UseInteriorColor(m_line);
  const auto draw_half = [&](double from, double to, Line::EndingStyle style) {
    m_appearance.Cover(
        Line::DrawLineEnding(m_appearance, m_axes * Point{from, y}, m_axes * Point{to, y}, style, is_filled));
  };
  // Each half runs from the gap to its own end, so that the ending points outwards. A length of
  // 100 with a gap of 40 gives strokes from 30 to 0 and from 70 to 100. A gap wider than the line
  // makes both halves empty rather than negative.
  const double half = std::max((m_length - gap) / 2, 0.0);
  draw_half(half, 0, m_line.GetStartStyle());
  draw_half(m_length - half, m_length, m_line.GetEndStyle());
  m_appearance.Install();
}

double LineDrawing::DrawCaption(double line_y) {
  const UString text(FontSupport::JoinArabicLetters(m_line.GetContents().Units()));
  if (text.IsEmpty()) return 0;
  const TextEncoder encoder = TextEncoder::ForCaption(GetDocOf(m_line), Font::e_helvetica, text);
  const Rect block = MeasureTextBlock(encoder, s_caption_size, text);
  const bool is_inline = m_line.GetCaptionPosition() == Line::e_inline;
  // An inline block is raised by half of its further lines to stay centred on the line; one on top
  // is raised by all of them, so that its last baseline is 4 above the line.
  const double pitch = s_caption_size * s_line_spacing, further_lines = block.y2 - pitch;
  const double first_baseline = is_inline ? further_lines / 2 - pitch / 3 : further_lines + 4;
  const Matrix2D offset(1, 0, 0, 1, (m_length - block.x2) / 2 + m_line.GetTextHOffset(),
                        line_y + first_baseline + m_line.GetTextVOffset());
  m_appearance.SetColor(GState::e_fill, m_line.GetColor(), m_line.GetColorCompNum());
  m_appearance.Cover(m_appearance.DrawText(encoder, s_caption_size, text, m_axes * offset));
  return is_inline ? block.x2 + 3 : 0;
}

void LineDrawing::DrawLeaders(double line_y) {
  // A negative leader length mirrors the offset and extension too: with a length of -20, an offset
  // of 5 and an extension of 3, the leaders run from -5 to -23.
  const double extension = m_line.GetLeaderLineExtensionLength(), side = line_y < 0 ? -1 : 1;
  if (std::fabs(line_y) <= 0.01 && std::fabs(extension) <= 0.01) return;
  for (const double x : {0.0, m_length}) {
    m_appearance.MoveTo(m_axes * Point{x, side * m_line.GetLeaderLineOffset()});
    m_appearance.LineTo(m_axes * Point{x, line_y + side * extension});
  }
  m_appearance.Cover(m_appearance.Stroke());
}

}  // namespace

Rect Line::DrawLineEnding(Appearance& appearance, const Point& from, const Point& to, EndingStyle style,
                          bool fill) {
  const double width = appearance.GetState().GetLineWidth();
  // For the circle this is the radius. With a width of 1 it is 4, and other endings get 7, or less
  // on a line shorter than 10, so that they don't outrun it.
  const double size = style == e_circle ? 3 * width + 1 : std::min(5 * width + 2, 0.7 * Length(to - from));
  const Matrix2D axes = GetAxes(from, to);
  const auto place = [&](const Point& point) {
    return to + Point{axes.m_a, axes.m_b} * (point.x * size) + Point{axes.m_c, axes.m_d} * (point.y * size);
  };
  appearance.MoveTo(from);
  if (style == e_circle) {
    // The line stops where it meets the circle, whose far side touches the end point.
    appearance.LineTo(place({-2, 0}));
    Rect drawn = appearance.Stroke();
    const Point center = place({-1, 0});
    appearance.AddEllipse({center.x - size, center.y - size, center.x + size, center.y + size});
    drawn.Unite(appearance.Paint(true, fill));
    return drawn;
  }
  EndingShape shape = GetShape(style);
  for (const Point& point : shape.outline) appearance.LineTo(place(point));
  std::transform(shape.apart.begin(), shape.apart.end(), shape.apart.begin(), place);
  if (!shape.apart.empty()) appearance.AddPolyline(shape.apart);
  // An open arrow must not be filled, since filling would close its path.
  return appearance.Paint(true, fill && shape.is_closed);
}

void Line::RefreshAppearanceImpl() {
  // L is looked for first because GetEndPoint throws without it.
  if (!IsValid() || GetColorCompNum() == 0 || !mp_obj->FindObj(SDF::e_L)) return;
  const Point start = GetStartPoint(), end = GetEndPoint();
  if (!Common::AlmostEqual(start.x, end.x) || !Common::AlmostEqual(start.y, end.y))
    LineDrawing(*this, start, end).Draw();
}

}  // namespace flx::PDF::Annots
