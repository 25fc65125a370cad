#pragma once
#include "PDF/Annots/Markup.h"

namespace flx::PDF::Annots {
class Appearance;

// A straight line, which may have arrows, a caption, and leaders to the points that it measures.
class Line : public Markup {
public:
  enum EndingStyle : int {
    e_square,
    e_circle,
    e_diamond,
    e_open_arrow,
    e_closed_arrow,
    e_butt,
    e_r_open_arrow,
    e_r_closed_arrow,
    e_slash,
    e_none,
    e_unknown
  };
  enum class IntentType : int { e_line_arrow, e_line_dimension, e_unknown };
  enum CapPos : int { e_inline, e_top };

  explicit Line(SDF::Obj* obj = nullptr) : Markup(obj) {}
  // Red, from the first corner to the second.
  static Line Create(SDF::SDFDoc& doc, const Rect& rect);

  // Without points, the start is (-1, -1) and the end throws. The rectangle grows to hold what is set.
  Point GetStartPoint() const;
  void SetStartPoint(const Point& point);
  Point GetEndPoint() const;
  void SetEndPoint(const Point& point);
  EndingStyle GetStartStyle() const;
  void SetStartStyle(EndingStyle style);
  EndingStyle GetEndStyle() const;
  void SetEndStyle(EndingStyle style);
  IntentType GetIntentType() const;
  // Ignores an unknown one.
  void SetIntentType(IntentType intent);

  // How far the line stands to the left of its points; how far the leaders go on beyond it; and the gap that
  // they leave at the points.
  double GetLeaderLineLength() const;
  void SetLeaderLineLength(double length);
  double GetLeaderLineExtensionLength() const;
  void SetLeaderLineExtensionLength(double length);
  double GetLeaderLineOffset() const;
  void SetLeaderLineOffset(double length);

  // The contents are the caption. Its offsets run along the line and across it.
  bool GetShowCaption() const;
  void SetShowCaption(bool shows);
  CapPos GetCaptionPosition() const;
  void SetCaptionPosition(CapPos position);
  double GetTextHOffset() const;
  void SetTextHOffset(double offset);
  double GetTextVOffset() const;
  void SetTextVOffset(double offset);

  // Draws nothing without a colour or a length.
  void RefreshAppearanceImpl() override;
  void ChangeRectImpl(const Rect& rect) override;

  // Strokes a line with the ending at `to`, sized by the line width, and returns the box around both. `fill`
  // is for the endings that enclose an area.
  static Rect DrawLineEnding(Appearance& appearance, const Point& from, const Point& to, EndingStyle style,
                             bool fill);
};

}  // namespace flx::PDF::Annots

template <>
std::span<const flx::EnumName> flx::EnumNames<flx::PDF::Annots::Line::EndingStyle>();
