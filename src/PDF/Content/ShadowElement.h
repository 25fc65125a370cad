/*
 * Overlays an element with optional values: a setter fills its slot in Held, and the matching
 * getter prefers that slot to the source. Changes to the graphics state take a second path,
 * through GStateShadow. What has no slot, such as image properties, marked content and shading, is
 * forwarded. Attach binds both layers and empties the slots; it must come before any getter that
 * forwards, since mp_source starts out null.
 */
#pragma once
#include <optional>
#include <vector>

#include "PDF/Content/Element.h"
#include "PDF/Content/ElementLayout.h"
#include "PDF/Content/State/GStateShadow.h"

namespace flx::PDF {

// Lies over another element, so that it can be edited while its reader's own stays as it was read: answers
// what was set here, and asks the other for the rest. Valid while the other and its graphics state are.
class ShadowElement final : public Element {
public:
  using Element::GetGState;
  using Element::SetTextData;
  using Element::SetTextMatrix;

  // Forgets all that was set.
  void Attach(Element& source);
  // The element beneath, without the values held here, so that an edit can be compared with what
  // was read.
  const Element& GetSource() const { return *mp_source; }

  // This and the other image getters have no slot. They describe the source's image even after
  // SetXObject has put another object in its place.
  std::unique_ptr<Filters::Filter> GetImageData() const override;
  std::uint32_t GetImageDataSize() const override { return mp_source->GetImageDataSize(); }
  ColorSpace GetImageColorSpace() const override { return mp_source->GetImageColorSpace(); }
  std::int32_t GetImageWidth() const override { return mp_source->GetImageWidth(); }
  std::int32_t GetImageHeight() const override { return mp_source->GetImageHeight(); }
  SDF::Obj* GetDecodeArray() const override { return mp_source->GetDecodeArray(); }
  std::int32_t GetBitsPerComponent() const override { return mp_source->GetBitsPerComponent(); }
  std::int32_t GetComponentNum() const override { return mp_source->GetComponentNum(); }
  bool IsImageMask() const override { return mp_source->IsImageMask(); }
  bool IsImageInterpolate() const override { return mp_source->IsImageInterpolate(); }
  std::int32_t GetImageRenderingIntent() const override { return mp_source->GetImageRenderingIntent(); }

  // The argument of value_or is evaluated first, so the source is asked even when a type is held.
  // The same goes for the other getters written this way.
  Type GetType() const override { return m_held.type.value_or(mp_source->GetType()); }
  void SetType(Type type) { m_held.type = type; }
  // Hands out the overlay's state, so what a caller sets through it goes to the shadow.
  GState* GetGState() override { return &m_state; }
  // Taken from the overlay's state and not from the source, so that it agrees with what GetGState
  // hands out.
  const Common::Matrix2D& GetCTM() const override { return m_state.GetCTM(); }
  Struct::SElement GetParentStructElement() const override { return mp_source->GetParentStructElement(); }
  int GetStructMCID() const override { return mp_source->GetStructMCID(); }
  bool IsOCVisible() const override { return mp_source->IsOCVisible(); }
  SDF::Obj* GetContainerObj() const override { return mp_source->GetContainerObj(); }
  SDF::Obj* GetMCPropertyDict() const override { return mp_source->GetMCPropertyDict(); }
  SDF::Obj* GetMCTag() const override { return mp_source->GetMCTag(); }

  // A held false is a value too: after SetPathClip(false) the answer is false even if the source
  // is a clipping path. The other flags work alike.
  bool IsClippingPath() const override { return m_held.clip.value_or(mp_source->IsClippingPath()); }
  bool IsStroked() const override { return m_held.stroke.value_or(mp_source->IsStroked()); }
  bool IsFilled() const override { return m_held.fill.value_or(mp_source->IsFilled()); }
  bool IsWindingFill() const override { return m_held.winding.value_or(mp_source->IsWindingFill()); }
  bool IsClipWindingFill() const override {
    return m_held.clip_winding.value_or(mp_source->IsClipWindingFill());
  }
  // The view refers to the held vectors or to the source's data. Setting points or types again, or
  // attaching anew, ends the validity of a view of held ones.
  PathView GetPath() const override;
  void SetPathClip(bool clip) override { m_held.clip = clip; }
  void SetPathStroke(bool stroke) override { m_held.stroke = stroke; }
  void SetPathFill(bool fill) override { m_held.fill = fill; }
  void SetWindingFill(bool winding) override { m_held.winding = winding; }
  void SetClipWindingFill(bool winding) override { m_held.clip_winding = winding; }
  void SetPathPoints(std::span<const double> points) override;
  void SetPathTypes(std::span<const std::uint8_t> types) override;

  // Null marks an empty slot, so SetXObject(nullptr) brings the source's object back instead of
  // leaving none.
  SDF::Obj* GetXObject() const override { return m_held.xobject ? m_held.xobject : mp_source->GetXObject(); }
  // Checks nothing, and the type stays.
  bool SetXObject(SDF::Obj* xobject) override;
  Shading GetShading() const override { return mp_source->GetShading(); }
  const FormXObj* GetFormXObj() const override { return mp_source->GetFormXObj(); }

  // The span may refer to the held bytes, which the next SetTextData or Attach replaces. It may
  // still be passed to SetTextData itself, which copies before it assigns.
  std::span<const std::uint8_t> GetTextBytes() const override;
  const Common::Matrix2D& GetTextMatrix() const override;
  // A held matrix counts even if the source has none of its own.
  bool HasTextMatrix() const override { return m_held.text_matrix || mp_source->HasTextMatrix(); }
  CharIterator GetCharIterator() const override;
  // Doesn't follow SetTextData, SetTextMatrix or a change of font until UpdateTextLength is
  // called.
  double GetTextLength() const override;
  double GetPosAdjustment() const override {
    return m_held.adjustment.value_or(mp_source->GetPosAdjustment());
  }
  void GetNewTextLineOffset(double& dx, double& dy) const override;
  void GetCurrentPoint(double& x, double& y) const override;
  // No edit moves the start; UpdateTextLength measures from this same point.
  void GetStartPoint(double& x, double& y) const override { mp_source->GetStartPoint(x, y); }
  void SetTextData(std::span<const std::uint8_t> codes) override;
  void SetTextMatrix(const Common::Matrix2D& matrix) override { m_held.text_matrix = matrix; }
  void SetPosAdjustment(double adjustment) override { m_held.adjustment = adjustment; }
  void SetNewTextLineOffset(double dx, double dy) override { m_held.line_offset = {dx, dy}; }
  void UpdateTextLength() override;

private:
  // Attach resets the whole struct by assigning an empty one, so a new field needs no reset of its
  // own as long as its default means "not set".
  struct Held {
    std::optional<Type> type;
    std::optional<bool> clip, stroke, fill, winding, clip_winding;
    std::optional<std::vector<double>> points;
    std::optional<std::vector<std::uint8_t>> types;
    SDF::Obj* xobject = nullptr;
    std::optional<std::vector<std::uint8_t>> text;
    std::optional<Common::Matrix2D> text_matrix;
    std::optional<double> adjustment;
    std::optional<Common::Point> line_offset;
    // Filled by UpdateTextLength alone. Length, end point and character positions are all read
    // from it, which keeps them consistent with each other.
    std::optional<TextLayout> layout;
  };

  // Not owned. The forwarding getters use it without a test for null.
  const Element* mp_source = nullptr;
  GStateShadow m_state;
  Held m_held;
};

}  // namespace flx::PDF
