#pragma once
#include <optional>
#include <span>
#include <string_view>
#include <vector>

#include "Common/Geometry/Matrix2D.h"
#include "PDF/Base/ColorPt.h"
#include "PDF/Color/ColorSpace.h"
#include "PDF/Color/RenderingIntent.h"
#include "PDF/Content/State/PatternColor.h"
#include "PDF/Content/State/SoftMask.h"
#include "PDF/Font/Font.h"

namespace flx::PDF {
class GStateImpl;

// The graphics state that an element is drawn in. What a getter refers to stays valid while the state is
// unchanged. No setter checks the range of its value.
class GState {
public:
  // What the list of changes is made of. Apps and display lists rely on the numbers.
  enum Attribute : int {
    e_transform,
    e_rendering_intent,
    e_stroke_cs,
    // The colours stand for the patterns too.
    e_stroke_color,
    e_fill_cs,
    e_fill_color,
    e_line_width,
    e_line_cap,
    e_line_join,
    e_flatness,
    e_miter_limit,
    e_dash_pattern,
    e_char_spacing,
    e_word_spacing,
    e_horizontal_scale,
    e_leading,
    e_font,
    // Never listed: a new size counts as a new font.
    e_font_size,
    e_text_render_mode,
    e_text_rise,
    e_text_knockout,
    e_text_pos_offset,
    e_blend_mode,
    e_opacity_fill,
    e_opacity_stroke,
    e_alpha_is_shape,
    e_soft_mask,
    e_smoothness,
    e_stroke_adjust,
    e_stroke_overprint,
    e_fill_overprint,
    e_overprint_mode,
    e_transfer_funct,
    e_black_gen_funct,
    e_ucr_funct,
    e_halftone,
    e_attribute_count
  };
  enum Side : int { e_stroke, e_fill };
  enum LineCap : int { e_butt_cap, e_round_cap, e_square_cap };
  enum LineJoin : int { e_miter_join, e_round_join, e_bevel_join };
  enum TextRenderingMode : int {
    e_fill_text,
    e_stroke_text,
    e_fill_stroke_text,
    e_invisible_text,
    e_fill_clip_text,
    e_stroke_clip_text,
    e_fill_stroke_clip_text,
    e_clip_text
  };
  enum BlendMode : int {
    e_bl_compatible,
    e_bl_normal,
    e_bl_multiply,
    e_bl_screen,
    e_bl_difference,
    e_bl_darken,
    e_bl_lighten,
    e_bl_color_dodge,
    e_bl_color_burn,
    e_bl_exclusion,
    e_bl_hard_light,
    e_bl_overlay,
    e_bl_soft_light,
    e_bl_luminosity,
    e_bl_hue,
    e_bl_saturation,
    e_bl_color
  };

  virtual ~GState() = default;

  // The part of the CTM that came since the element before: what a writer puts into one "cm".
  virtual const Common::Matrix2D& GetTransform() const = 0;
  // Whether SetTransform gave it: then it is written as it is, whatever elements were left out before.
  virtual bool IsTransformGiven() const = 0;

  virtual const ColorSpace& GetColorSpace(Side side) const = 0;
  // Has at least as many components as the colour space, or as the base of a pattern space.
  virtual const ColorPt& GetColor(Side side) const = 0;
  // Counts only while the colour space is a pattern space.
  virtual const PatternColor& GetPattern(Side side) const = 0;
  const ColorSpace& GetStrokeColorSpace() const { return GetColorSpace(e_stroke); }
  const ColorSpace& GetFillColorSpace() const { return GetColorSpace(e_fill); }
  const ColorPt& GetStrokeColor() const { return GetColor(e_stroke); }
  const PatternColor& GetStrokePattern() const { return GetPattern(e_stroke); }
  const ColorPt& GetFillColor() const { return GetColor(e_fill); }
  const PatternColor& GetFillPattern() const { return GetPattern(e_fill); }

  virtual double GetFlatness() const = 0;
  virtual LineCap GetLineCap() const = 0;
  virtual LineJoin GetLineJoin() const = 0;
  virtual double GetLineWidth() const = 0;
  virtual double GetMiterLimit() const = 0;
  // Empty for a solid line.
  virtual std::span<const double> GetDashes() const = 0;
  void GetDashes(std::vector<double>& dashes) const;
  virtual double GetPhase() const = 0;

  virtual double GetCharSpacing() const = 0;
  virtual double GetWordSpacing() const = 0;
  // In percent.
  virtual double GetHorizontalScale() const = 0;
  virtual double GetLeading() const = 0;
  // Empty until one is set.
  virtual const Font& GetFont() const = 0;
  virtual double GetFontSize() const = 0;
  virtual TextRenderingMode GetTextRenderMode() const = 0;
  virtual double GetTextRise() const = 0;
  virtual bool IsTextKnockout() const = 0;

  virtual RenderingIntent GetRenderingIntent() const = 0;
  virtual BlendMode GetBlendMode() const = 0;
  virtual double GetFillOpacity() const = 0;
  virtual double GetStrokeOpacity() const = 0;
  // Whether mask and opacity stand for a shape.
  virtual bool GetAISFlag() const = 0;
  // Null when there is no valid one.
  virtual const SoftMask* GetSoftMask() const = 0;
  // The CTM when content set the soft mask; all zero when it came from elsewhere.
  virtual const Common::Matrix2D& GetSoftMaskTransform() const = 0;

  virtual bool GetStrokeOverprint() const = 0;
  virtual bool GetFillOverprint() const = 0;
  virtual int GetOverprintMode() const = 0;
  virtual bool GetStrokeAdjust() const = 0;
  virtual double GetSmoothnessTolerance() const = 0;
  // Objects of the document; null for the device's default.
  virtual SDF::Obj* GetTransferFunct() const = 0;
  virtual SDF::Obj* GetBlackGenFunct() const = 0;
  virtual SDF::Obj* GetUCRFunct() const = 0;
  virtual SDF::Obj* GetHalftone() const = 0;

  // Whether the page, form, pattern or glyph that is being read has set the attribute itself. If not, the
  // value is the default or comes from whoever draws that content.
  virtual bool IsSet(Attribute attribute) const = 0;
  // The state that holds all these values, to compare them at once. Null for an overlay with values of its
  // own.
  virtual const GStateImpl* GetImpl() const = 0;

  // Takes the place of the transform, also within the CTM.
  virtual void SetTransform(const Common::Matrix2D& matrix) = 0;
  void SetTransform(double a, double b, double c, double d, double h, double v) {
    SetTransform({a, b, c, d, h, v});
  }
  // Leaves the CTM as it is.
  virtual void ResetTransform() = 0;
  virtual void SetCTM(const Common::Matrix2D& matrix) = 0;
  // As "cm" does: to both the transform and the CTM.
  virtual void Concat(const Common::Matrix2D& matrix) = 0;
  void Concat(double a, double b, double c, double d, double h, double v) { Concat({a, b, c, d, h, v}); }

  virtual void SetColorSpace(Side side, const ColorSpace& space) = 0;
  virtual void SetColor(Side side, const ColorPt& color) = 0;
  virtual void SetPattern(Side side, const PatternColor& pattern) = 0;
  void SetStrokeColorSpace(const ColorSpace& space) { SetColorSpace(e_stroke, space); }
  void SetFillColorSpace(const ColorSpace& space) { SetColorSpace(e_fill, space); }
  // The colour is that of an uncoloured pattern.
  void SetStrokeColor(const PatternColor& pattern, const ColorPt& color);
  void SetStrokeColor(const PatternColor& pattern) { SetPattern(e_stroke, pattern); }
  void SetStrokeColor(const ColorPt& color) { SetColor(e_stroke, color); }
  void SetFillColor(const PatternColor& pattern, const ColorPt& color);
  void SetFillColor(const PatternColor& pattern) { SetPattern(e_fill, pattern); }
  void SetFillColor(const ColorPt& color) { SetColor(e_fill, color); }

  virtual void SetFlatness(double flatness) = 0;
  virtual void SetLineCap(LineCap cap) = 0;
  virtual void SetLineJoin(LineJoin join) = 0;
  virtual void SetLineWidth(double width) = 0;
  virtual void SetMiterLimit(double limit) = 0;
  virtual void SetDashPattern(std::span<const double> dashes, double phase) = 0;

  virtual void SetCharSpacing(double spacing) = 0;
  virtual void SetWordSpacing(double spacing) = 0;
  virtual void SetHorizontalScale(double percent) = 0;
  virtual void SetLeading(double leading) = 0;
  virtual void SetFont(const Font& font, double size) = 0;
  virtual void SetTextRenderMode(TextRenderingMode mode) = 0;
  virtual void SetTextRise(double rise) = 0;
  virtual void SetTextKnockout(bool knockout) = 0;

  virtual void SetRenderingIntent(RenderingIntent intent) = 0;
  virtual void SetBlendMode(BlendMode mode) = 0;
  virtual void SetFillOpacity(double opacity) = 0;
  virtual void SetStrokeOpacity(double opacity) = 0;
  virtual void SetAISFlag(bool alpha_is_shape) = 0;
  // Keeps a copy. Null for none.
  virtual void SetSoftMask(const SoftMask* mask) = 0;

  virtual void SetStrokeOverprint(bool overprint) = 0;
  virtual void SetFillOverprint(bool overprint) = 0;
  virtual void SetOverprintMode(int mode) = 0;
  virtual void SetStrokeAdjust(bool adjust) = 0;
  virtual void SetSmoothnessTolerance(double tolerance) = 0;
  virtual void SetBlackGenFunct(SDF::Obj* function) = 0;
  virtual void SetUCRFunct(SDF::Obj* function) = 0;
  virtual void SetTransferFunct(SDF::Obj* function) = 0;
  virtual void SetHalftone(SDF::Obj* halftone) = 0;

  // These empty a handle, as a save of its document does, and leave the rest of the state. They ask nothing
  // of the handle: another thread may be destroying its document.
  virtual void ReleaseColorSpace(Side side) = 0;
  virtual void ReleaseFont() = 0;

  static constexpr Attribute ColorSpaceAttribute(Side side) {
    return side == e_fill ? e_fill_cs : e_stroke_cs;
  }
  static constexpr Attribute ColorAttribute(Side side) {
    return side == e_fill ? e_fill_color : e_stroke_color;
  }

protected:
  GState() = default;
  GState(const GState&) = default;
  GState& operator=(const GState&) = default;
};

// None for a name that is no blend mode.
std::optional<GState::BlendMode> BlendModeFromName(std::string_view name);
// An unknown mode is "Normal".
const char* GetBlendModeName(GState::BlendMode mode);

// What text in a rendering mode does. In an unknown mode it does nothing.
constexpr bool IsFillingMode(GState::TextRenderingMode mode) {
  return mode == GState::e_fill_text || mode == GState::e_fill_stroke_text ||
         mode == GState::e_fill_clip_text || mode == GState::e_fill_stroke_clip_text;
}
constexpr bool IsStrokingMode(GState::TextRenderingMode mode) {
  return mode == GState::e_stroke_text || mode == GState::e_fill_stroke_text ||
         mode == GState::e_stroke_clip_text || mode == GState::e_fill_stroke_clip_text;
}
constexpr bool IsClippingMode(GState::TextRenderingMode mode) {
  return mode >= GState::e_fill_clip_text && mode <= GState::e_clip_text;
}

// How many numbers a colour in this space has: for a pattern space as many as in its base, or none.
int CountColorComponents(const ColorSpace& space);

}  // namespace flx::PDF
