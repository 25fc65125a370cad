// Transparency groups: drawn into buffers of their own, which are then composited as one paint.
#include "Common/Exception.h"
#include "Common/Numbers.h"
#include "PDF/Content/Element.h"
#include "PDF/Render/PDFAGG/Coverage/BoxCoverage.h"
#include "PDF/Render/PDFAGG/Engine/GroupBuffers.h"
#include "PDF/Render/PDFAGG/Engine/RenderScopes.h"
#include "PDF/Render/PDFAGG/Engine/RenderState.h"
#include "PDF/Render/PDFAGG/Pixels/FlattenTracker.h"
#include "PDF/Render/PDFAGG/Pixels/ScreenInks.h"
#include "PDF/Render/PDFAGG/Spans/BitmapSpans.h"

namespace flx::PDF {

namespace {

// True when the state itself adds nothing to a group: no transparency, no mask and no blending
// other than the normal one.
bool IsPlainPaint(const GState& gs) {
  return gs.GetFillOpacity() >= 1 && !gs.GetSoftMask() &&
         (gs.GetBlendMode() == GState::e_bl_normal || gs.GetBlendMode() == GState::e_bl_compatible);
}

// A damaged colour space shouldn't cost the group's content.
int GetPixelSize(const FormXObj& group, int page_bytes) {
  try {
    const int pix_bytes = group.GetGroupColorSpaceType(page_bytes);
    // A five-byte group on a page with another pixel size gets the size for screen inks instead.
    return pix_bytes == 5 && page_bytes != 5 ? s_screen_ink_bytes : pix_bytes;
  } catch (const Common::Exception&) {
    return page_bytes;
  }
}

}  // namespace

void RenderPage::DrawTransparencyGroup(Element& element, bool isolated, bool knockout,
                                       const Common::Matrix2D& device) {
  const PaintState& page = m_pixfmt.State();
  const int page_bytes = page.surface.pix_bytes;
  // Only an isolated group may differ from the page in its pixel size. The others keep the page's.
  const int group_bytes = isolated ? GetPixelSize(*element.GetFormXObj(), page_bytes) : page_bytes;
  // Only blend modes and overprint let the backdrop take part in a group.
  const bool sees_backdrop = mp_shared->may_blend || page.overprint_sim;

  // Many files wrap every object in a group as large as the page, to no effect.
  const bool has_effect = !IsPlainPaint(*element.GetGState()) || knockout || (isolated && sees_backdrop) ||
                          group_bytes != page_bytes || page.group_shape || page.overprint_sim ||
                          page.flatten_tracker;
  // The content is drawn straight onto the page, under the clip and paint state that ContentScope
  // puts back. Its destructor also ends the level that GroupFormBegin opens, so the two belong
  // together.
  if (!has_effect) {
    mp_reader->GroupFormBegin();
    const ContentScope content(*this);
    return ProcessElements(device, true);
  }

  const GroupBuffers::Layout layout = {.box = m_clip_stack.pixel_box(),
                                       .pix_bytes = group_bytes,
                                       .isolated = isolated || !sees_backdrop,
                                       .knockout = knockout};
  if (!layout.box.IsEmpty()) {
    // Reserving memory may throw, so it comes before GroupFormBegin: the reader is then not left
    // inside the form. From there on, DrawOffscreen ends the level, even when drawing fails.
    GroupBuffers buffers(layout, page,
                         ReserveOffscreen(m_offscreen_memory, GroupBuffers::SizeOf(layout, page)), mp_cancel);
    mp_reader->GroupFormBegin();
    DrawOffscreen({buffers.GetPaintState(), layout.box.x1, layout.box.y1, true}, device, nullptr);
    CompositeGroup(buffers, *element.GetGState(), device);
  }
  if (mp_flatten_tracker) mp_flatten_tracker->SetClass(m_z_id, FlattenTracker::e_not_candidate);
}

void RenderPage::CompositeGroup(GroupBuffers& buffers, const GState& gs, const Common::Matrix2D& device) {
  const IntBox painted = buffers.GetPaintedBox();
  // Leaving here spares the soft mask, which PreparePaint would otherwise draw for a group that
  // shows nothing.
  if (painted.IsEmpty() || IsCancelled()) return;
  const PaintStateGuard guard(m_pixfmt);
  if (!PreparePaint(gs, device, painted)) return;
  BufferCopySpanGenerator source = buffers.Finish();
  m_pixfmt.ResetColorData();
  // The group's opacity goes into the state's own field below, so the constant alpha stays at 1
  // and doesn't apply it a second time.
  m_pixfmt.SetConstantAlpha(false, 1, false);
  m_pixfmt.State().opacity = Common::ToRoundedByte(gs.GetFillOpacity());
  m_pixfmt.State().source_shape = buffers.GetShape();
  // The box covers all painted pixels fully. What the group left open within it comes from its
  // buffers, not from this shape.
  BoxCoverage shape(painted);
  m_painter.Fill(shape, source);
}

}  // namespace flx::PDF
