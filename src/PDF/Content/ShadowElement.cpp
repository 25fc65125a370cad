/*
 * Answers from the values held here and falls back on the source, which Attach must have supplied
 * first. Text is edited in two stages: the setters change bytes, matrix or state, and
 * UpdateTextLength then lays the run out. Until it has run, length, end point and character
 * positions are still those of the source or of the layout before.
 */
#include "PDF/Content/ShadowElement.h"

#include "Filters/Filter.h"

namespace flx::PDF {

namespace {

// The items may be the held ones, so the copy is made before those go.
template <class Item>
std::vector<Item> Copy(std::span<const Item> items) {
  return {items.begin(), items.end()};
}

}  // namespace

void ShadowElement::Attach(Element& source) {
  mp_source = &source;
  m_held = {};
  // The graphics state gets an overlay as well, bound to the source's state and CTM, so both
  // layers always belong to the same element.
  m_state.Attach(*source.GetGState(), source.GetCTM());
}

std::unique_ptr<Filters::Filter> ShadowElement::GetImageData() const { return mp_source->GetImageData(); }

PathView ShadowElement::GetPath() const {
  PathView path = mp_source->GetPath();
  // Types and points are replaced independently. An edit that changes the number of segments has
  // to set both, or the view pairs new types with old points.
  if (m_held.types) path.types = *m_held.types;
  if (m_held.points) path.points = *m_held.points;
  return path;
}

void ShadowElement::SetPathPoints(std::span<const double> points) { m_held.points = Copy(points); }
void ShadowElement::SetPathTypes(std::span<const std::uint8_t> types) { m_held.types = Copy(types); }

bool ShadowElement::SetXObject(SDF::Obj* xobject) {
  m_held.xobject = xobject;
  return true;
}

std::span<const std::uint8_t> ShadowElement::GetTextBytes() const {
  return m_held.text ? *m_held.text : mp_source->GetTextBytes();
}

void ShadowElement::SetTextData(std::span<const std::uint8_t> codes) { m_held.text = Copy(codes); }

const Common::Matrix2D& ShadowElement::GetTextMatrix() const {
  return m_held.text_matrix ? *m_held.text_matrix : mp_source->GetTextMatrix();
}

CharIterator ShadowElement::GetCharIterator() const {
  return m_held.layout ? m_held.layout->GetCharIterator(GetTextBytes()) : mp_source->GetCharIterator();
}

double ShadowElement::GetTextLength() const {
  return m_held.layout ? m_held.layout->length : mp_source->GetTextLength();
}

void ShadowElement::GetNewTextLineOffset(double& dx, double& dy) const {
  if (!m_held.line_offset) return mp_source->GetNewTextLineOffset(dx, dy);
  dx = m_held.line_offset->x;
  dy = m_held.line_offset->y;
}

void ShadowElement::GetCurrentPoint(double& x, double& y) const {
  if (!m_held.layout) return mp_source->GetCurrentPoint(x, y);
  x = m_held.layout->end.x;
  y = m_held.layout->end.y;
}

void ShadowElement::UpdateTextLength() {
  Common::Point start;
  // The start comes from the source, as no value for it is ever held.
  GetStartPoint(start.x, start.y);
  TextLayout layout;
  // The run is laid out for this overlay rather than for the source, so that edits count. The
  // result goes to a local first, and the layout held so far is replaced only once the new one is
  // complete.
  LayoutTextRun(*this, start, layout);
  m_held.layout = std::move(layout);
}

}  // namespace flx::PDF
