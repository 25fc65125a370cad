/*
 * Carries out the changes to a graphics state that take more than storing one value. The setters
 * record their attribute even when the new value equals the old. SetTransform() and Concat() keep
 * the CTM and the element's transform in step; ClearTransform() moves a transform that wasn't
 * given into m_finished_transform. The setters of space and colour end in the two-argument
 * SetColor(), which relies on the component count stored with the space.
 */
#include "PDF/Content/State/GStateImpl.h"

#include <algorithm>
#include <utility>

namespace flx::PDF {

void GStateImpl::SetTransform(const Common::Matrix2D& matrix) {
  // Takes the old transform out of the CTM and puts the new one in, so it must run before
  // m_transform is overwritten. With scales only, a CTM of 6 and a transform of 2 become 15 and 5
  // when 5 is set.
  m_ctm = m_ctm * m_transform.Inverse() * matrix;
  // The elements behind this one keep the place that they were read with.
  if (!std::exchange(m_is_transform_given, true)) m_finished_transform *= m_transform;
  Set(e_transform, m_transform, matrix);
}

void GStateImpl::Concat(const Common::Matrix2D& matrix) {
  // Both products come first, since the matrix may be one of the two.
  const Common::Matrix2D ctm = m_ctm * matrix;
  Set(e_transform, m_transform, m_transform * matrix);
  m_ctm = ctm;
}

void GStateImpl::ClearTransform() {
  // Reset before the early return, or a given identity would leave the flag set for the next
  // element.
  const bool was_given = std::exchange(m_is_transform_given, false);
  if (m_transform == Common::Matrix2D()) return;
  if (!was_given) m_finished_transform *= m_transform;
  m_transform = {};
}

void GStateImpl::SetColorSpace(Side side, const ColorSpace& space) {
  ColorPt initial;
  space.InitColor(initial);
  SetColor(side, space, initial);
}

void GStateImpl::SetColor(Side side, const ColorSpace& space, const ColorPt& color) {
  RecordChange(ColorSpaceAttribute(side));
  Paint& paint = m_paints[side];
  if (paint.space.Get() != space.Get()) {
    paint.space = space;
    paint.component_count = CountColorComponents(space);
    // Or it would seem to be in use, and come back with the next pattern space.
    if (paint.pattern.GetSDFObj() && space.GetType() != ColorSpace::e_pattern) paint.pattern = PatternColor();
  }
  // The count for the new space must be stored by now, since this call pads the colour to it.
  SetColor(side, color);
}

void GStateImpl::SetColor(Side side, const ColorPt& color) {
  Paint& paint = m_paints[side];
  Set(ColorAttribute(side), paint.color, color);
  // Content may give fewer numbers than the space has components, and conversions read them all.
  if (const int given = color.Count(); given < paint.component_count) {
    // With 1 number given for 3 components, the second and third become 0.
    paint.color.SetColorantNum(paint.component_count);
    std::fill(paint.color.Data() + given, paint.color.Data() + paint.component_count, 0.0);
  }
}

void GStateImpl::SetPattern(Side side, const PatternColor& pattern) {
  Set(ColorAttribute(side), m_paints[side].pattern, pattern);
}

void GStateImpl::SetDashPattern(std::span<const double> dashes, double phase) {
  Set(e_dash_pattern, m_settings.phase, phase);
  const std::span<const double> old = GetDashes();
  // An equal array stays shared with the copies of this state, and takes no new memory.
  if (std::equal(dashes.begin(), dashes.end(), old.begin(), old.end())) return;
  mp_dashes =
      dashes.empty() ? nullptr : std::make_shared<const std::vector<double>>(dashes.begin(), dashes.end());
}

void GStateImpl::SetFont(const Font& font, double size) {
  Set(e_font, m_font, font);
  m_settings.font_size = size;
}

void GStateImpl::SetSoftMask(const SoftMask* mask) {
  Set(e_soft_mask, m_soft_mask, mask ? *mask : SoftMask());
  m_soft_mask_transform = {0, 0, 0, 0, 0, 0};
}

bool GStateImpl::Paint::operator==(const Paint& other) const {
  return space.Get() == other.space.Get() && component_count == other.component_count &&
         pattern.GetSDFObj() == other.pattern.GetSDFObj() &&
         std::equal(color.Data(), color.Data() + component_count, other.color.Data());
}

bool GStateImpl::HasSameValues(const GStateImpl& other) const {
  // Dashes are compared by their numbers when both states have some; otherwise the pointers are
  // equal only if both are null.
  return m_paints[e_fill] == other.m_paints[e_fill] && m_paints[e_stroke] == other.m_paints[e_stroke] &&
         m_font.Get() == other.m_font.Get() && m_settings == other.m_settings &&
         (mp_dashes && other.mp_dashes ? *mp_dashes == *other.mp_dashes : mp_dashes == other.mp_dashes) &&
         m_soft_mask.GetSDFObj() == other.m_soft_mask.GetSDFObj() &&
         (!m_soft_mask.IsValid() || m_soft_mask_transform == other.m_soft_mask_transform);
}

void GStateImpl::ReleaseResources() {
  for (Paint& paint : m_paints) {
    paint.space = {};
    paint.pattern = {};
  }
  m_font = {};
  mp_dashes.reset();
}

}  // namespace flx::PDF
