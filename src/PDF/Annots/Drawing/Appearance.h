#pragma once
#include <optional>
#include <span>

#include "PDF/Annots/Annot.h"
#include "PDF/Content/Build/ElementBuilder.h"
#include "PDF/Content/Write/ElementWriter.h"

namespace flx::PDF::Annots {
class Markup;
class TextEncoder;

// The normal appearance of an annotation while it is drawn, in the page's coordinates. The annotation changes
// only at Install, so a drawing that fails halfway leaves it as it was.
class Appearance {
public:
  // The first rewrites the stream that the annotation shows, if there is one.
  enum Target { e_same_stream, e_new_stream };

  explicit Appearance(Annot& annot, Target target = e_same_stream);

  ElementBuilder& GetBuilder() { return m_builder; }
  ElementWriter& GetWriter() { return m_writer; }

  // --- The graphics state, which holds until it is set again

  GState& GetState();
  // Gray, RGB or CMYK by the number of components.
  void SetColor(GState::Side side, const ColorPt& color, int comp_num = 3);
  // Of strokes and fills.
  void SetOpacity(double opacity);
  // The width and the dashes of the annotation's border. Returns the width, which is never negative.
  double UseBorderStyle();
  // That, and the annotation's colour for strokes.
  double UsePen();
  // For fills. False when it has none.
  bool UseInteriorColor(const Markup& annot);
  // In place of the even-odd rule.
  void UseWindingRule();

  // --- Paths: add subpaths, then paint them

  void MoveTo(const Point& point);
  void LineTo(const Point& point);
  void CurveTo(const Point& control1, const Point& control2, const Point& end);
  // A line to, and an arc of, the ellipse in the box. Angles are in degrees, counterclockwise.
  void ArcTo(const Rect& box, double start, double sweep);
  void ClosePath();
  // Both need at least one point.
  void AddPolyline(std::span<const Point> points);
  void AddPolygon(std::span<const Point> points);
  // Boxes are normalised. The radii of the corners are cut to half the sides.
  void AddRect(const Rect& box, double hr = 0, double vr = 0);
  void AddEllipse(const Rect& box);
  // These return the box around what they drew.
  Rect Paint(bool stroke, bool fill);
  Rect Stroke() { return Paint(true, false); }
  Rect Fill() { return Paint(false, true); }
  // With a thin outline, and a fill through which the page shows at least half. Both are RGB.
  void PaintTinted(const ColorPt& outline, const ColorPt& tint, double opacity);

  // A text object in the fill colour. The matrix places the start of the first line; the others follow below.
  Rect DrawText(const TextEncoder& encoder, double size, const UString& text, const Common::Matrix2D& matrix);

  // --- The end

  // Install lets the annotation's rectangle grow around this normalised box, unless it isn't finite.
  void Cover(const Rect& box);
  const std::optional<Rect>& GetCovered() const { return m_covered; }
  bool OutgrowsRect() const;
  // Makes the drawing the normal appearance, or that of a named state, with the rectangle as its box.
  void Install(const char* state_name = nullptr);

private:
  ElementBuilder& GetPath();

  Annot& m_annot;
  ElementBuilder m_builder;
  ElementWriter m_writer;
  bool m_is_in_path = false;
  std::optional<Rect> m_covered;
};

}  // namespace flx::PDF::Annots
