/*
 * Overlays changes on a graphics state without copying it whole. Setters mark their attribute in
 * m_held and store the value in m_values; getters go through From(), which picks m_values for a
 * held attribute and the source for the rest. The matrices and the paints are copied from the
 * source before their first change, since a change to one part builds on the others. The CTM has a
 * flag of its own. Attach() must come first, as the source pointers start out null.
 */
#pragma once
#include "PDF/Content/State/GStateImpl.h"

namespace flx::PDF {

// Lies over another graphics state: answers what was set here, and asks the other for the rest. The other is
// never changed, and must outlive the use of this one.
class GStateShadow final : public GState {
public:
  using GState::Concat;
  using GState::GetDashes;
  using GState::SetTransform;

  // Forgets all that was set. The CTM is the source's, and is referred to, not copied.
  void Attach(const GState& source, const Common::Matrix2D& source_ctm);

  // Has its own flag, since ResetTransform() gives back only the transform, and a CTM set here
  // stays.
  const Common::Matrix2D& GetCTM() const { return m_holds_ctm ? m_values.GetCTM() : *mp_source_ctm; }
  const Common::Matrix2D& GetTransform() const override { return From(e_transform).GetTransform(); }
  bool IsTransformGiven() const override { return From(e_transform).IsTransformGiven(); }
  // The colour attribute decides for the space and the pattern too, so the three don't come from
  // different states.
  const ColorSpace& GetColorSpace(Side side) const override { return PaintFrom(side).GetColorSpace(side); }
  const ColorPt& GetColor(Side side) const override { return PaintFrom(side).GetColor(side); }
  const PatternColor& GetPattern(Side side) const override { return PaintFrom(side).GetPattern(side); }
  std::span<const double> GetDashes() const override { return From(e_dash_pattern).GetDashes(); }
  double GetPhase() const override { return From(e_dash_pattern).GetPhase(); }
  const Font& GetFont() const override { return From(e_font).GetFont(); }
  // Font and size share one attribute, as SetFont() sets both.
  double GetFontSize() const override { return From(e_font).GetFontSize(); }
  const SoftMask* GetSoftMask() const override { return From(e_soft_mask).GetSoftMask(); }
  const Common::Matrix2D& GetSoftMaskTransform() const override { return mp_source->GetSoftMaskTransform(); }
  double GetFlatness() const override { return From(e_flatness).GetFlatness(); }
  LineCap GetLineCap() const override { return From(e_line_cap).GetLineCap(); }
  LineJoin GetLineJoin() const override { return From(e_line_join).GetLineJoin(); }
  double GetLineWidth() const override { return From(e_line_width).GetLineWidth(); }
  double GetMiterLimit() const override { return From(e_miter_limit).GetMiterLimit(); }
  double GetCharSpacing() const override { return From(e_char_spacing).GetCharSpacing(); }
  double GetWordSpacing() const override { return From(e_word_spacing).GetWordSpacing(); }
  double GetHorizontalScale() const override { return From(e_horizontal_scale).GetHorizontalScale(); }
  double GetLeading() const override { return From(e_leading).GetLeading(); }
  TextRenderingMode GetTextRenderMode() const override {
    return From(e_text_render_mode).GetTextRenderMode();
  }
  double GetTextRise() const override { return From(e_text_rise).GetTextRise(); }
  bool IsTextKnockout() const override { return From(e_text_knockout).IsTextKnockout(); }
  RenderingIntent GetRenderingIntent() const override {
    return From(e_rendering_intent).GetRenderingIntent();
  }
  BlendMode GetBlendMode() const override { return From(e_blend_mode).GetBlendMode(); }
  double GetFillOpacity() const override { return From(e_opacity_fill).GetFillOpacity(); }
  double GetStrokeOpacity() const override { return From(e_opacity_stroke).GetStrokeOpacity(); }
  bool GetAISFlag() const override { return From(e_alpha_is_shape).GetAISFlag(); }
  bool GetStrokeOverprint() const override { return From(e_stroke_overprint).GetStrokeOverprint(); }
  bool GetFillOverprint() const override { return From(e_fill_overprint).GetFillOverprint(); }
  int GetOverprintMode() const override { return From(e_overprint_mode).GetOverprintMode(); }
  bool GetStrokeAdjust() const override { return From(e_stroke_adjust).GetStrokeAdjust(); }
  double GetSmoothnessTolerance() const override { return From(e_smoothness).GetSmoothnessTolerance(); }
  SDF::Obj* GetTransferFunct() const override { return From(e_transfer_funct).GetTransferFunct(); }
  SDF::Obj* GetBlackGenFunct() const override { return From(e_black_gen_funct).GetBlackGenFunct(); }
  SDF::Obj* GetUCRFunct() const override { return From(e_ucr_funct).GetUCRFunct(); }
  SDF::Obj* GetHalftone() const override { return From(e_halftone).GetHalftone(); }
  bool IsSet(Attribute attribute) const override {
    // What the source has set counts as set here too, so after ResetTransform() the source
    // decides.
    return m_held.Contains(attribute) || mp_source->IsSet(attribute);
  }
  // With an attribute held, no single GStateImpl has all the values, so callers get null and have
  // to use the getters.
  const GStateImpl* GetImpl() const override { return m_held.IsEmpty() ? mp_source->GetImpl() : nullptr; }

  // m_values needs the present matrices first, as it takes the old transform out of the CTM. With
  // scales only, a source CTM of 6 and transform of 2 are answered as 15 and 5 after 5 is set
  // here; the source keeps 6 and 2.
  void SetTransform(const Common::Matrix2D& matrix) override { HoldMatrices().SetTransform(matrix); }
  // The transform is the source's again.
  void ResetTransform() override { m_held.Remove(e_transform); }
  // Makes the transform the identity.
  void SetCTM(const Common::Matrix2D& matrix) override;
  // From the same 6 and 2, a scale of 3 gives a CTM of 18 and a transform of 6.
  void Concat(const Common::Matrix2D& matrix) override { HoldMatrices().Concat(matrix); }
  // Leaves the colour as it is.
  void SetColorSpace(Side side, const ColorSpace& space) override;
  // HoldPaint() brings the source's space along, whose component count decides how far a short
  // colour is padded with zeros.
  void SetColor(Side side, const ColorPt& color) override { HoldPaint(side).SetColor(side, color); }
  void SetPattern(Side side, const PatternColor& pattern) override {
    HoldPaint(side).SetPattern(side, pattern);
  }
  void SetDashPattern(std::span<const double> dashes, double phase) override {
    Hold(e_dash_pattern).SetDashPattern(dashes, phase);
  }
  void SetFont(const Font& font, double size) override { Hold(e_font).SetFont(font, size); }
  void SetSoftMask(const SoftMask* mask) override { Hold(e_soft_mask).SetSoftMask(mask); }
  // A single value is overwritten whole, so nothing has to be copied from the source first. It is
  // held even if it equals the source's, and later changes there no longer show.
  void SetFlatness(double flatness) override { Hold(e_flatness).SetFlatness(flatness); }
  void SetLineCap(LineCap cap) override { Hold(e_line_cap).SetLineCap(cap); }
  void SetLineJoin(LineJoin join) override { Hold(e_line_join).SetLineJoin(join); }
  void SetLineWidth(double width) override { Hold(e_line_width).SetLineWidth(width); }
  void SetMiterLimit(double limit) override { Hold(e_miter_limit).SetMiterLimit(limit); }
  void SetCharSpacing(double spacing) override { Hold(e_char_spacing).SetCharSpacing(spacing); }
  void SetWordSpacing(double spacing) override { Hold(e_word_spacing).SetWordSpacing(spacing); }
  void SetHorizontalScale(double percent) override { Hold(e_horizontal_scale).SetHorizontalScale(percent); }
  void SetLeading(double leading) override { Hold(e_leading).SetLeading(leading); }
  void SetTextRenderMode(TextRenderingMode mode) override {
    Hold(e_text_render_mode).SetTextRenderMode(mode);
  }
  void SetTextRise(double rise) override { Hold(e_text_rise).SetTextRise(rise); }
  void SetTextKnockout(bool knockout) override { Hold(e_text_knockout).SetTextKnockout(knockout); }
  void SetRenderingIntent(RenderingIntent intent) override {
    Hold(e_rendering_intent).SetRenderingIntent(intent);
  }
  void SetBlendMode(BlendMode mode) override { Hold(e_blend_mode).SetBlendMode(mode); }
  void SetFillOpacity(double opacity) override { Hold(e_opacity_fill).SetFillOpacity(opacity); }
  void SetStrokeOpacity(double opacity) override { Hold(e_opacity_stroke).SetStrokeOpacity(opacity); }
  void SetAISFlag(bool is_shape) override { Hold(e_alpha_is_shape).SetAISFlag(is_shape); }
  void SetStrokeOverprint(bool on) override { Hold(e_stroke_overprint).SetStrokeOverprint(on); }
  void SetFillOverprint(bool on) override { Hold(e_fill_overprint).SetFillOverprint(on); }
  void SetOverprintMode(int mode) override { Hold(e_overprint_mode).SetOverprintMode(mode); }
  void SetStrokeAdjust(bool adjust) override { Hold(e_stroke_adjust).SetStrokeAdjust(adjust); }
  void SetSmoothnessTolerance(double tolerance) override {
    Hold(e_smoothness).SetSmoothnessTolerance(tolerance);
  }
  void SetTransferFunct(SDF::Obj* function) override { Hold(e_transfer_funct).SetTransferFunct(function); }
  void SetBlackGenFunct(SDF::Obj* function) override { Hold(e_black_gen_funct).SetBlackGenFunct(function); }
  void SetUCRFunct(SDF::Obj* function) override { Hold(e_ucr_funct).SetUCRFunct(function); }
  void SetHalftone(SDF::Obj* halftone) override { Hold(e_halftone).SetHalftone(halftone); }
  // Only those that were set here.
  void ReleaseColorSpace(Side side) override { m_values.ReleaseColorSpace(side); }
  // The font stays held if it was set here, so GetFont() then answers an empty one and not the
  // source's.
  void ReleaseFont() override { m_values.ReleaseFont(); }

private:
  const GState& From(Attribute attribute) const { return m_held.Contains(attribute) ? m_values : *mp_source; }
  const GState& PaintFrom(Side side) const { return From(ColorAttribute(side)); }
  // Getters switch to m_values at once, so the caller has to overwrite, or have copied, all that
  // the attribute covers.
  GStateImpl& Hold(Attribute attribute) {
    m_held.Add(attribute);
    return m_values;
  }
  // Reads the CTM first and writes it back last, because the Concat() that loads the source's
  // transform also multiplies the CTM in m_values, which may be one set here before
  // ResetTransform().
  GStateImpl& HoldMatrices();
  // Copies space, colour and pattern on the first change only, as a later copy would undo what was
  // set here. The pattern goes last, since setting another space can drop it.
  GStateImpl& HoldPaint(Side side);

  const GState* mp_source = nullptr;
  // Changes to the source's matrix show through until a CTM is set here.
  const Common::Matrix2D* mp_source_ctm = nullptr;
  // Which of the values count. Space, colour and pattern of a side are held together.
  AttributeSet m_held;
  bool m_holds_ctm = false;
  // May have leftovers for attributes outside m_held, so read those through From().
  GStateImpl m_values;
};

}  // namespace flx::PDF
