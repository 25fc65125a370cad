#pragma once
#include <cstdint>
#include <span>
#include <vector>

#include <folivex/PDF/Content/ColorSpace.h>
#include <folivex/Runtime/Activation.h>
#include <folivex/Runtime/String.h>

namespace folivex::Common {
class Matrix2D;
}
namespace folivex::SDF {
class Obj;
}

namespace folivex::PDF {
class ColorPt;
class Font;
class PatternColor;

enum class LineCap { e_cap_butt, e_cap_round, e_cap_square };
enum class LineJoin { e_join_miter, e_join_round, e_join_bevel };
enum class TextRenderingMode {
  e_mode_fill,
  e_mode_stroke,
  e_mode_fill_stroke,
  e_mode_invisible,
  e_mode_fill_clip,
  e_mode_stroke_clip,
  e_mode_fill_stroke_clip,
  e_mode_clip
};
enum class BlendMode {
  e_blend_compatible,
  e_blend_normal,
  e_blend_multiply,
  e_blend_screen,
  e_blend_difference,
  e_blend_darken,
  e_blend_lighten,
  e_blend_color_dodge,
  e_blend_color_burn,
  e_blend_exclusion,
  e_blend_hard_light,
  e_blend_overlay,
  e_blend_soft_light,
  e_blend_luminosity,
  e_blend_hue,
  e_blend_saturation,
  e_blend_color
};
enum class GStateAttribute {
  e_transform,
  e_rendering_intent,
  e_stroke_color_space,
  // The colours stand for patterns too.
  e_stroke_color,
  e_fill_color_space,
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
  // Stands for the size too.
  e_font,
  e_text_render_mode = 18,
  e_text_rise,
  e_text_knockout,
  // A number between the strings of a TJ operator.
  e_pos_adjustment,
  e_blend_mode,
  e_fill_opacity,
  e_stroke_opacity,
  e_ais_flag,
  e_soft_mask,
  e_smoothness_tolerance,
  e_auto_stroke_adjust,
  e_stroke_overprint,
  e_fill_overprint,
  e_overprint_mode,
  e_transfer_funct,
  e_black_gen_funct,
  e_ucr_funct,
  e_halftone,
  // Where a GSChangesIterator has no further attribute.
  e_end
};

// The graphics state that an element is drawn in: always that of the newest element of the reader or builder.
// Setters change what a writer writes next. On an element that was read, they last until the reader's next
// one. No setter checks the range of its value.
class GState : public virtual IClosable {
public:
  struct Statics : IActivationFactory {
    static constexpr auto s_name = "folivex.PDF.GState";
    virtual RenderingIntent GetRenderingIntentType(const String& name) = 0;
  };
  // By its name in a PDF file, such as "Perceptual". Other names give e_intent_unknown.
  static RenderingIntent GetRenderingIntentType(const String& name) {
    return Factory<Statics>().GetRenderingIntentType(name);
  }

  // The part of the element's transformation that came since the element before.
  virtual Ref<Common::Matrix2D> GetTransform() = 0;
  virtual Ref<ColorSpace> GetStrokeColorSpace() = 0;
  virtual Ref<ColorSpace> GetFillColorSpace() = 0;
  virtual Ref<ColorPt> GetStrokeColor() = 0;
  // Null unless a pattern is in use. So is GetFillPattern.
  virtual Ref<PatternColor> GetStrokePattern() = 0;
  virtual Ref<ColorPt> GetFillColor() = 0;
  virtual Ref<PatternColor> GetFillPattern() = 0;
  virtual double GetFlatness() = 0;
  virtual LineCap GetLineCap() = 0;
  virtual LineJoin GetLineJoin() = 0;
  virtual double GetLineWidth() = 0;
  virtual double GetMiterLimit() = 0;
  // Empty for a solid line.
  virtual std::vector<double> GetDashes() = 0;
  virtual double GetPhase() = 0;
  virtual double GetCharSpacing() = 0;
  virtual double GetWordSpacing() = 0;
  // In percent.
  virtual double GetHorizontalScale() = 0;
  virtual double GetLeading() = 0;
  // Never null: without a font it is one that has no object.
  virtual Ref<Font> GetFont() = 0;
  virtual double GetFontSize() = 0;
  virtual TextRenderingMode GetTextRenderMode() = 0;
  virtual double GetTextRise() = 0;
  virtual bool IsTextKnockout() = 0;
  virtual RenderingIntent GetRenderingIntent() = 0;
  virtual BlendMode GetBlendMode() = 0;
  virtual double GetFillOpacity() = 0;
  virtual double GetStrokeOpacity() = 0;
  // Whether the soft mask and the opacities stand for a shape.
  virtual bool GetAISFlag() = 0;
  // A dictionary, or null.
  virtual Ref<SDF::Obj> GetSoftMask() = 0;
  // The transformation at the place where the content set the soft mask. All zero after SetSoftMask.
  virtual Ref<Common::Matrix2D> GetSoftMaskTransform() = 0;
  virtual bool GetStrokeOverprint() = 0;
  virtual bool GetFillOverprint() = 0;
  virtual std::int32_t GetOverprintMode() = 0;
  virtual bool GetAutoStrokeAdjust() = 0;
  virtual double GetSmoothnessTolerance() = 0;
  // Null for these four stands for the device's default, also in the setters.
  virtual Ref<SDF::Obj> GetTransferFunct() = 0;
  virtual Ref<SDF::Obj> GetBlackGenFunct() = 0;
  virtual Ref<SDF::Obj> GetUCRFunct() = 0;
  virtual Ref<SDF::Obj> GetHalftone() = 0;

  virtual void SetBlendMode(BlendMode mode) = 0;
  virtual void SetFillOpacity(double opacity) = 0;
  virtual void SetStrokeOpacity(double opacity) = 0;
  virtual void SetAISFlag(bool alpha_is_shape) = 0;
  // Null for none.
  virtual void SetSoftMask(const Ref<SDF::Obj>& soft_mask) = 0;
  virtual void SetStrokeOverprint(bool overprint) = 0;
  virtual void SetFillOverprint(bool overprint) = 0;
  virtual void SetOverprintMode(std::int32_t mode) = 0;
  virtual void SetAutoStrokeAdjust(bool adjust) = 0;
  virtual void SetSmoothnessTolerance(double tolerance) = 0;
  virtual void SetBlackGenFunct(const Ref<SDF::Obj>& function) = 0;
  virtual void SetUCRFunct(const Ref<SDF::Obj>& function) = 0;
  virtual void SetTransferFunct(const Ref<SDF::Obj>& function) = 0;
  virtual void SetHalftone(const Ref<SDF::Obj>& halftone) = 0;
  virtual void SetTransform(const Ref<Common::Matrix2D>& matrix) = 0;
  virtual void SetTransform(double a, double b, double c, double d, double h, double v) = 0;
  // Points go through this matrix first.
  virtual void Concat(const Ref<Common::Matrix2D>& matrix) = 0;
  virtual void Concat(double a, double b, double c, double d, double h, double v) = 0;
  virtual void SetStrokeColorSpace(const Ref<ColorSpace>& space) = 0;
  virtual void SetFillColorSpace(const Ref<ColorSpace>& space) = 0;
  // The numbers count in the colour space, which is gray until another one is set.
  virtual void SetStrokeColor(const Ref<ColorPt>& color) = 0;
  // A pattern shows only in a pattern colour space. Null stands for none.
  virtual void SetStrokeColor(const Ref<PatternColor>& pattern) = 0;
  // The colour is that of a pattern without colours of its own.
  virtual void SetStrokeColor(const Ref<PatternColor>& pattern, const Ref<ColorPt>& color) = 0;
  virtual void SetFillColor(const Ref<ColorPt>& color) = 0;
  virtual void SetFillColor(const Ref<PatternColor>& pattern) = 0;
  virtual void SetFillColor(const Ref<PatternColor>& pattern, const Ref<ColorPt>& color) = 0;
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
  virtual void SetFont(const Ref<Font>& font, double font_size) = 0;
  virtual void SetTextRenderMode(TextRenderingMode mode) = 0;
  virtual void SetTextRise(double rise) = 0;
  virtual void SetTextKnockout(bool knockout) = 0;
  virtual void SetRenderingIntent(RenderingIntent intent) = 0;
};

// Walks through the attributes of the graphics state that changed, each once, in the order opposite to that
// in which they changed first. It is a copy: the reader may go on.
class GSChangesIterator : public virtual IClosable {
public:
  // Nothing happens at the end.
  virtual void Next() = 0;
  virtual bool HasNext() = 0;
  virtual GStateAttribute Current() = 0;
  // Whether the other is an iterator at the same attribute.
  virtual bool Equals(const Ref<GSChangesIterator>& other) = 0;
};

}  // namespace folivex::PDF
