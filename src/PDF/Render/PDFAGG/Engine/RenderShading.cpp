/*
 * Paints a shading into the current clip or into a shape given by the caller. RenderShading first
 * settles the colorants and the covered area, then picks a source of colours by the shading's type
 * and lets the painter fill the area from it. Meshes go through RenderMeshes, which also decides
 * whose meshes are kept for a repeat and which errors end there.
 */
#include "Common/Exception.h"
#include "Common/ScopeExit.h"
#include "PDF/Base/QuadPoint.h"
#include "PDF/Render/PDFAGG/Coverage/BoxCoverage.h"
#include "PDF/Render/PDFAGG/Engine/RenderState.h"
#include "PDF/Render/PDFAGG/Spans/GouraudSpanGenerator.h"
#include "PDF/Render/PDFAGG/Spans/ShadingSpans.h"
#include "PDF/Shading/ShadingImpl.h"

namespace flx::PDF {

namespace {

// Function-based shadings and meshes often come as tiles. With this, pixels that two of them share show no
// seam.
const CoverTable& GetSeamlessGamma() {
  static const CoverTable gamma = CoverTable::Linear(0.35);
  return gamma;
}

std::vector<Shd::GouraudMeshPtr> GetMeshes(const ShadingPaint& paint, const IntBox& box) {
  const Shd::ShadingImpl& shading = paint.shading.Impl();
  // Relies on the order of the types: those below e_coons_shading that get here are triangle
  // meshes already, while patches are turned into meshes for this transform and clip.
  if (shading.GetType() < Shading::e_coons_shading) return {shading.GetGouraudMesh()};
  // Patches are drawn a little larger than they are.
  Rect clip = ToRect(box);
  clip.Inflate(1);
  return shading.GetGouraudMeshes(paint.to_device, clip, 2.0, true);
}

}  // namespace

void RenderPage::RenderShading(const Shading& shading, const Common::Matrix2D& to_device,
                               const ColorPt* background, const Overprint& overprint, ICoverage* shape) {
  const Shading::Type type = shading.GetType();
  const ColorSpace space = shading.GetColorSpace();
  m_pixfmt.PrepareColorants(space, overprint, ColorUsage::e_varying);
  const ShadingPaint paint{shading, to_device, m_pixfmt,
                           background ? m_pixfmt.ToDeviceColor(space, *background, 1) : SpanColor()};

  // It fills the shape or the clip, and of that what lies within its /BBox.
  const bool is_gradient = type == Shading::e_axial_shading || type == Shading::e_radial_shading;
  const bool has_bbox = shading.HasBBox();
  m_shading_outline.SetGamma(is_gradient || shape ? m_ras.gamma() : GetSeamlessGamma());
  m_shading_outline.Reset(m_clip_stack.box());
  m_shading_outline.AddPolygon(has_bbox ? ToQuad(shading.GetBBox(), to_device) : ToQuad(m_clip_stack.box()));
  Combination shape_in_bbox;
  // Without a shape the outline alone is the area, and a shape without a /BBox is used as it is.
  // The combination is declared outside the branch because `coverage` may refer to it until the
  // fill is done.
  if (shape && has_bbox) shape_in_bbox.Reset(sbool_and, *shape, m_shading_outline);
  ICoverage& coverage = !shape ? m_shading_outline : has_bbox ? shape_in_bbox : *shape;
  const IntBox box = Intersection(coverage.Rewind(), m_clip_stack.pixel_box());
  if (box.IsEmpty()) return;

  if (type == Shading::e_function_shading) {
    // Holds a copy of the gamma from before the next line changes it, and puts it back even when
    // the fill throws.
    const Common::ScopeExit restore_gamma([this, gamma = m_ras.gamma()] { m_ras.SetGamma(gamma); });
    m_ras.SetGamma(GetSeamlessGamma());
    FunctionSpanGenerator source(paint, box, mp_shared->functions);
    m_painter.Fill(coverage, source);
  } else if (type == Shading::e_axial_shading) {
    AxialSpanGenerator source(paint, m_shading_colors);
    m_painter.Fill(coverage, source);
  } else if (type == Shading::e_radial_shading) {
    RadialSpanGenerator source(paint, m_shading_colors);
    if (!source.IsEmpty()) m_painter.Fill(coverage, source);
  } else {
    RenderMeshes(paint, coverage, box);
  }
}

void RenderPage::RenderMeshes(const ShadingPaint& paint, ICoverage& coverage, const IntBox& box) {
  // For shadings A, A, B in a row, the second A trims nothing, so its meshes can be used again,
  // and B trims those of A.
  const Shading before = std::exchange(mp_shared->last_mesh_shading, paint.shading);
  if (before && &before.Impl() != &paint.shading.Impl()) before.Impl().TrimMeshes();
  try {
    GouraudSpanGenerator source(paint, GetMeshes(paint, box), box, mp_cancel);
    BoxCoverage painted_box(source.box());
    Combination painted(sbool_and, coverage, painted_box);
    m_painter.Fill(painted, source);
  } catch (const Common::BadAllocException&) {
    // A failed allocation goes on to the caller; other exceptions of this family end below as a
    // report, so that the rest of the page is still drawn.
    throw;
  } catch (const Common::Exception&) {
    const bool has_patches = paint.shading.GetType() >= Shading::e_coons_shading;
    ReportError(has_patches ? "shading error" : "Error: Rendering Gouraud Shading");
  }
}

}  // namespace flx::PDF
