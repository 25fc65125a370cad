#include "PDF/Content/State/GStateShadow.h"

namespace flx::PDF {

void GStateShadow::Attach(const GState& source, const Common::Matrix2D& source_ctm) {
  mp_source = &source;
  mp_source_ctm = &source_ctm;
  // Resources that were set may be another document's, which can go before the next change.
  if (!m_held.IsEmpty()) m_values.ReleaseResources();
  m_held.Clear();
  m_holds_ctm = false;
}

void GStateShadow::SetCTM(const Common::Matrix2D& matrix) {
  m_values.SetCTM(matrix);
  m_holds_ctm = true;
  Hold(e_transform).ResetTransform();
}

void GStateShadow::SetColorSpace(Side side, const ColorSpace& space) {
  GStateImpl& values = HoldPaint(side);
  values.SetColor(side, space, values.GetColor(side));
}

// A change starts from the two matrices that are answered now.
GStateImpl& GStateShadow::HoldMatrices() {
  const Common::Matrix2D ctm = GetCTM();
  if (!m_held.Contains(e_transform)) {
    m_values.ClearTransform();
    m_values.Concat(mp_source->GetTransform());
  }
  m_values.SetCTM(ctm);
  m_holds_ctm = true;
  return Hold(e_transform);
}

GStateImpl& GStateShadow::HoldPaint(Side side) {
  if (!m_held.Contains(ColorAttribute(side))) {
    m_values.SetColor(side, mp_source->GetColorSpace(side), mp_source->GetColor(side));
    m_values.SetPattern(side, mp_source->GetPattern(side));
  }
  m_held.Add(ColorSpaceAttribute(side));
  return Hold(ColorAttribute(side));
}

}  // namespace flx::PDF
