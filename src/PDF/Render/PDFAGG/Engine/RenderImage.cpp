#include <cmath>

#include "Common/Exception.h"
#include "Common/Geometry/PointMath.h"
#include "Common/ScopeExit.h"
#include "PDF/Content/Element.h"
#include "PDF/Render/PDFAGG/Engine/ImageRenderer.h"
#include "PDF/Render/PDFAGG/Engine/RenderScopes.h"
#include "PDF/Render/PDFAGG/Engine/RenderState.h"
#include "PDF/Render/PDFAGG/Hinting/PathHinter.h"

namespace flx::PDF {
namespace {

using Common::Matrix2D;

// Right angles come with rounding noise.
Matrix2D Straighten(Matrix2D m) {
  const auto is_noise = [](double a, double b) { return std::fabs(a) < 0x1p-16 && std::fabs(b) < 0x1p-16; };
  if (is_noise(m.m_a, m.m_d)) {
    m.m_a = m.m_d = 0;
  } else if (is_noise(m.m_b, m.m_c)) {
    m.m_b = m.m_c = 0;
  }
  return m;
}

// The whole image is stretched to its snapped outline, so that no side is cut off or smeared.
Matrix2D SnapToPixels(const Matrix2D& matrix, PathHinter& hinter) {
  std::array<Common::Point, 4> quad = GetImageQuad(matrix);
  hinter.HintRect(quad);
  const Common::Point origin = quad[3], right = quad[2] - origin, up = quad[0] - origin;
  const Matrix2D snapped(right.x, right.y, up.x, up.y, origin.x, origin.y);
  return ImageSliceRenderers::SimpleScaledRenderer::CanDraw(snapped) ? snapped : matrix;
}

}  // namespace

Matrix2D RenderPage::PlaceImage(const Matrix2D& device, const Element& element) {
  // Snapping narrows the hinter's clip.
  const ClipScope clip(*this);
  return SnapToPixels(Straighten(device * element.GetCTM()), *mp_hinter);
}

void RenderPage::DrawImage(const Matrix2D& device, Element& element) {
  if (m_options.legacy_images || m_options.no_parallel) return;
  if (!mp_images)
    mp_images = std::make_unique<ImageRenderer>(m_pixfmt, m_clip_stack, m_painter, mp_shared->images,
                                                mp_shared->image_allowance);
  const ImageRenderJob job = {element, *mp_reader, m_options, mp_cancel, PlaceImage(device, element)};
  MaskBitmap stencil;
  try {
    if (!element.IsImageMask()) return mp_images->Render(job);
    stencil = mp_images->RenderStencil(job);
  } catch (const Common::Exception& error) {
    // Also for sizes that no memory holds: the page needn't end for them.
    return ReportError(error.ToString().c_str());
  }
  if (stencil.GetBox().IsEmpty()) return;
  // The grays of a reduced stencil are its picture, not the smoothing of an edge.
  m_painter.SetAntiAliasing(true);
  const Common::ScopeExit restore([this] { m_painter.SetAntiAliasing(m_options.antialias); });
  PaintShape(stencil, *element.GetGState(), GState::e_fill, device);
}

}  // namespace flx::PDF
