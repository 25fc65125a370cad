#pragma once
#include <memory>

#include "PDF/Content/State/GStateChanges.h"

namespace flx::PDF {

// A graphics state that holds its values, and lists the attributes that were set. A new one has the defaults
// of a page. Copying takes no lock, and no memory for colours of up to four components.
class GStateImpl final : public GState {
public:
  using GState::Concat;
  using GState::GetDashes;
  using GState::SetTransform;

  const Common::Matrix2D& GetCTM() const { return m_ctm; }
  const Common::Matrix2D& GetTransform() const override { return m_transform; }
  bool IsTransformGiven() const override { return m_is_transform_given; }
  const ColorSpace& GetColorSpace(Side side) const override { return m_paints[side].space; }
  const ColorPt& GetColor(Side side) const override { return m_paints[side].color; }
  const PatternColor& GetPattern(Side side) const override { return m_paints[side].pattern; }
  std::span<const double> GetDashes() const override {
    return mp_dashes ? *mp_dashes : std::span<const double>();
  }
  double GetPhase() const override { return m_settings.phase; }
  const Font& GetFont() const override { return m_font; }
  double GetFontSize() const override { return m_settings.font_size; }
  const SoftMask* GetSoftMask() const override { return m_soft_mask.IsValid() ? &m_soft_mask : nullptr; }
  const Common::Matrix2D& GetSoftMaskTransform() const override { return m_soft_mask_transform; }
  double GetFlatness() const override { return m_settings.flatness; }
  LineCap GetLineCap() const override { return m_settings.line_cap; }
  LineJoin GetLineJoin() const override { return m_settings.line_join; }
  double GetLineWidth() const override { return m_settings.line_width; }
  double GetMiterLimit() const override { return m_settings.miter_limit; }
  double GetCharSpacing() const override { return m_settings.char_spacing; }
  double GetWordSpacing() const override { return m_settings.word_spacing; }
  double GetHorizontalScale() const override { return m_settings.horizontal_scale; }
  double GetLeading() const override { return m_settings.leading; }
  TextRenderingMode GetTextRenderMode() const override { return m_settings.render_mode; }
  double GetTextRise() const override { return m_settings.text_rise; }
  bool IsTextKnockout() const override { return m_settings.text_knockout; }
  RenderingIntent GetRenderingIntent() const override { return m_settings.intent; }
  BlendMode GetBlendMode() const override { return m_settings.blend_mode; }
  double GetFillOpacity() const override { return m_settings.fill_opacity; }
  double GetStrokeOpacity() const override { return m_settings.stroke_opacity; }
  bool GetAISFlag() const override { return m_settings.alpha_is_shape; }
  bool GetStrokeOverprint() const override { return m_settings.stroke_overprint; }
  bool GetFillOverprint() const override { return m_settings.fill_overprint; }
  int GetOverprintMode() const override { return m_settings.overprint_mode; }
  bool GetStrokeAdjust() const override { return m_settings.stroke_adjust; }
  double GetSmoothnessTolerance() const override { return m_settings.smoothness; }
  SDF::Obj* GetTransferFunct() const override { return m_settings.transfer; }
  SDF::Obj* GetBlackGenFunct() const override { return m_settings.black_gen; }
  SDF::Obj* GetUCRFunct() const override { return m_settings.ucr; }
  SDF::Obj* GetHalftone() const override { return m_settings.halftone; }

  void SetTransform(const Common::Matrix2D& matrix) override;
  void ResetTransform() override { Set(e_transform, m_transform, {}); }
  // Leaves the transform as it is, and counts as no change.
  void SetCTM(const Common::Matrix2D& matrix) override { m_ctm = matrix; }
  void Concat(const Common::Matrix2D& matrix) override;
  // An element is done with the transform. Counts as no change.
  void ClearTransform();
  // What those that elements are done with have come to since the content began.
  const Common::Matrix2D& GetFinishedTransform() const { return m_finished_transform; }

  // Sets the initial colour of the space too.
  void SetColorSpace(Side side, const ColorSpace& space) override;
  void SetColor(Side side, const ColorPt& color) override;
  void SetPattern(Side side, const PatternColor& pattern) override;
  // Both at once, as "g", "rg" and "k" do.
  void SetColor(Side side, const ColorSpace& space, const ColorPt& color);

  void SetDashPattern(std::span<const double> dashes, double phase) override;
  void SetFont(const Font& font, double size) override;
  // Zeroes the mask's transform.
  void SetSoftMask(const SoftMask* mask) override;
  void SetSoftMaskTransform(const Common::Matrix2D& matrix) { m_soft_mask_transform = matrix; }
  void SetFlatness(double flatness) override { Set(e_flatness, m_settings.flatness, flatness); }
  void SetLineCap(LineCap cap) override { Set(e_line_cap, m_settings.line_cap, cap); }
  void SetLineJoin(LineJoin join) override { Set(e_line_join, m_settings.line_join, join); }
  void SetLineWidth(double width) override { Set(e_line_width, m_settings.line_width, width); }
  void SetMiterLimit(double limit) override { Set(e_miter_limit, m_settings.miter_limit, limit); }
  void SetCharSpacing(double spacing) override { Set(e_char_spacing, m_settings.char_spacing, spacing); }
  void SetWordSpacing(double spacing) override { Set(e_word_spacing, m_settings.word_spacing, spacing); }
  void SetHorizontalScale(double percent) override {
    Set(e_horizontal_scale, m_settings.horizontal_scale, percent);
  }
  void SetLeading(double leading) override { Set(e_leading, m_settings.leading, leading); }
  void SetTextRenderMode(TextRenderingMode mode) override {
    Set(e_text_render_mode, m_settings.render_mode, mode);
  }
  void SetTextRise(double rise) override { Set(e_text_rise, m_settings.text_rise, rise); }
  void SetTextKnockout(bool knockout) override { Set(e_text_knockout, m_settings.text_knockout, knockout); }
  void SetRenderingIntent(RenderingIntent intent) override {
    Set(e_rendering_intent, m_settings.intent, intent);
  }
  void SetBlendMode(BlendMode mode) override { Set(e_blend_mode, m_settings.blend_mode, mode); }
  void SetFillOpacity(double opacity) override { Set(e_opacity_fill, m_settings.fill_opacity, opacity); }
  void SetStrokeOpacity(double opacity) override {
    Set(e_opacity_stroke, m_settings.stroke_opacity, opacity);
  }
  void SetAISFlag(bool is_shape) override { Set(e_alpha_is_shape, m_settings.alpha_is_shape, is_shape); }
  void SetStrokeOverprint(bool on) override { Set(e_stroke_overprint, m_settings.stroke_overprint, on); }
  void SetFillOverprint(bool on) override { Set(e_fill_overprint, m_settings.fill_overprint, on); }
  void SetOverprintMode(int mode) override { Set(e_overprint_mode, m_settings.overprint_mode, mode); }
  void SetStrokeAdjust(bool adjust) override { Set(e_stroke_adjust, m_settings.stroke_adjust, adjust); }
  void SetSmoothnessTolerance(double tolerance) override {
    Set(e_smoothness, m_settings.smoothness, tolerance);
  }
  void SetTransferFunct(SDF::Obj* function) override { Set(e_transfer_funct, m_settings.transfer, function); }
  void SetBlackGenFunct(SDF::Obj* function) override {
    Set(e_black_gen_funct, m_settings.black_gen, function);
  }
  void SetUCRFunct(SDF::Obj* function) override { Set(e_ucr_funct, m_settings.ucr, function); }
  void SetHalftone(SDF::Obj* halftone) override { Set(e_halftone, m_settings.halftone, halftone); }
  void ReleaseColorSpace(Side side) override { m_paints[side].space = {}; }
  void ReleaseFont() override { m_font = {}; }

  const GStateChanges& GetChanges() const { return m_changes; }
  // For what no setter records.
  void RecordChange(Attribute attribute) {
    m_changes.Add(attribute);
    m_set.Add(attribute);
  }
  // The transform is one of the changes, and goes with them.
  void ClearChangeList() {
    m_changes.Clear();
    ClearTransform();
  }

  bool IsSet(Attribute attribute) const override { return m_set.Contains(attribute); }
  const AttributeSet& GetSetAttributes() const { return m_set; }
  // For the state that a form, pattern or glyph starts in: from now on all values count as inherited.
  void BeginContent() {
    m_set.Clear();
    m_transform = m_finished_transform = {};
    m_is_transform_given = false;
  }

  const GStateImpl* GetImpl() const override { return this; }
  // Whether all values but the CTM and the transform are equal, and all objects the very same.
  bool HasSameValues(const GStateImpl& other) const;

  // Lets go of all that a document shares. The state is then fit only to be assigned to.
  void ReleaseResources();

private:
  struct Paint {
    bool operator==(const Paint& other) const;

    ColorSpace space = ColorSpace::CreateDeviceGray();
    ColorPt color;
    PatternColor pattern;
    // Of a colour in that space.
    int component_count = 1;
  };

  // The attributes that are single values.
  struct Settings {
    bool operator==(const Settings&) const = default;

    SDF::Obj* transfer = nullptr;
    SDF::Obj* black_gen = nullptr;
    SDF::Obj* ucr = nullptr;
    SDF::Obj* halftone = nullptr;
    double flatness = 1;
    double line_width = 1;
    double miter_limit = 10;
    double phase = 0;
    double char_spacing = 0;
    double word_spacing = 0;
    double horizontal_scale = 100;
    double leading = 0;
    double font_size = 0;
    double text_rise = 0;
    double fill_opacity = 1;
    double stroke_opacity = 1;
    double smoothness = 0.1;
    LineCap line_cap = e_butt_cap;
    LineJoin line_join = e_miter_join;
    TextRenderingMode render_mode = e_fill_text;
    RenderingIntent intent = e_relative_colorimetric;
    BlendMode blend_mode = e_bl_normal;
    int overprint_mode = 0;
    bool text_knockout = true;
    bool alpha_is_shape = false;
    bool stroke_overprint = false;
    bool fill_overprint = false;
    bool stroke_adjust = false;
  };

  template <class Value>
  void Set(Attribute attribute, Value& member, const Value& value) {
    RecordChange(attribute);
    member = value;
  }

  // What owns something comes first, so that the rest is copied as one block.
  Paint m_paints[2];
  Font m_font;
  // Shared with the copies of this state, and so never changed. Null for a solid line.
  std::shared_ptr<const std::vector<double>> mp_dashes;

  Common::Matrix2D m_ctm;
  Common::Matrix2D m_transform, m_finished_transform;
  Common::Matrix2D m_soft_mask_transform{0, 0, 0, 0, 0, 0};
  SoftMask m_soft_mask;
  Settings m_settings;
  GStateChanges m_changes;
  AttributeSet m_set;
  bool m_is_transform_given = false;
};

}  // namespace flx::PDF
