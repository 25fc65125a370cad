/*
 * Draws a page into a buffer that the object keeps, and describes the result in m_bitmap.
 * DrawToBuffer leads the way: CalcDevMtx settles width, height and resolution, PrepareBuffer makes
 * a surface of that size, the rasterizer draws on it, and PackPixels brings it to the format asked
 * for. The order matters, since the later steps read what the earlier ones left in m_bitmap and
 * the surface.
 */
#include "PDF/Render/PDFDraw.h"

#include <cmath>
#include <limits>

#include "Common/Exception.h"
#include "Common/Numbers.h"
#include "PDF/Color/ColorSpace.h"
#include "PDF/DispCache/DispCache.h"
#include "PDF/Render/PixelPacking.h"
#include "SDF/DocImpl.h"

namespace flx::PDF {

using Common::Matrix2D;

namespace {

void RecordCurrentPage(SDF::Obj& page) {
  SDF::DocImpl& doc = page.GetDoc()->GetImpl();
  doc.CreateTempCache().SetCurrentPage(doc.GetPageNum(page));
}

}  // namespace

namespace {

// The page colour's alpha plays no part here: three components are converted and the fifth byte
// stays 255, so a CMYK page starts out opaque.
void FillWithInk(const Surface& surface, const std::array<std::uint8_t, 4>& color) {
  std::uint8_t pixel[5] = {0, 0, 0, 0, 255};
  // White is paper, whatever the press would need to print it.
  if (color[0] != 255 || color[1] != 255 || color[2] != 255)
    ColorSpace::CreateDeviceRGB().Convert2CMYK(std::span(color).first(3), pixel);
  FillPixels(surface, surface.Box(), pixel);
}

}  // namespace

void PDFDraw::SetImageSize(int width, int height, bool keep_aspect_ratio, bool shrink_to_page) {
  m_dpi = -1;
  m_requested_width = width;
  m_requested_height = height;
  m_keep_aspect_ratio = keep_aspect_ratio;
  m_shrink_to_page = shrink_to_page;
}

void PDFDraw::SetPageColor(std::uint8_t red, std::uint8_t green, std::uint8_t blue, std::uint8_t alpha) {
  m_page_color = {red, green, blue, alpha};
}

Matrix2D PDFDraw::CalcDevMtx(const Page& page) {
  FLX_CHECK(page.GetSDFObj(), "Page was not specified.");
  double pg_w = IMPL_FLX_PageGetPageWidth(page.GetSDFObj(), m_page_box);
  double pg_h = IMPL_FLX_PageGetPageHeight(page.GetSDFObj(), m_page_box);
  // A quarter turn exchanges the sides, so a page of 612 by 792 is measured as 792 by 612. The
  // base matrix gets the rotation itself.
  if (m_rotation == Page::e_90 || m_rotation == Page::e_270) std::swap(pg_w, pg_h);
  const Matrix2D base =
      IMPL_FLX_PageGetDefaultMatrixForBox(page.GetSDFObj(), m_flip_y, m_page_box, m_rotation);

  int &_width = m_bitmap.width, &_height = m_bitmap.height;
  if (m_dpi < 0) {
    // ScaleToSize may shrink the size in m_bitmap, so each page starts again from the requested
    // one.
    _width = m_requested_width;
    _height = m_requested_height;
    FLX_CHECK(_width>0 && _height>0 && pg_w>0 && pg_h>0, "Bad image dimensions");
    return ScaleToSize(pg_w, pg_h) * base;
  }
  const double _dpi = m_bitmap.dpi = m_dpi;
  // Zero and NaN also get this far, as neither is below 0, and are refused here.
  FLX_CHECK(_dpi>0, "DPI must be larger than 0.");
  // Dividing last keeps whole numbers whole.
  _width = m_requested_width = Common::SaturatedInteger<int>(_dpi * pg_w / 72);
  // At 150 DPI, 612 by 792 points become 1275 by 1650 pixels.
  _height = m_requested_height = Common::SaturatedInteger<int>(_dpi * pg_h / 72);
  FLX_CHECK(_width>0 && _height>0, "Bad image dimensions");
  return Matrix2D(_dpi / 72, 0, 0, _dpi / 72, 0, 0) * base;
}

// For 612 by 792 points in 1000 by 1000 pixels, sx is about 1.63 and sy 1.26. Keeping the
// proportions takes 1.26 for both and leaves a margin of about 114 pixels left and right;
// shrinking makes the width 772 instead.
Matrix2D PDFDraw::ScaleToSize(double pg_w, double pg_h) {
  int &width = m_bitmap.width, &height = m_bitmap.height;
  double sx = width / pg_w, sy = height / pg_h;
  if (m_keep_aspect_ratio) {
    // Both tests use the scales from before shrinking, so at most one side changes. The lower
    // limit of 1 keeps a very narrow page from losing its last pixel.
    if (m_shrink_to_page && sx > sy) width = std::max(1, static_cast<int>(sy * pg_w));
    if (m_shrink_to_page && sy > sx) height = std::max(1, static_cast<int>(sx * pg_h));
    sx = sy = std::min(sx, sy);
  }
  m_bitmap.dpi = 72 * std::max(sx, sy);
  return {sx, 0, 0, sy, (width - sx * pg_w) / 2, (height - sy * pg_h) / 2};
}

Surface PDFDraw::PrepareBuffer(int num_comps) {
  const std::int64_t stride = SurfaceBuffer::StrideOf(m_bitmap.width, num_comps);
  // The stride must fit the int in Bitmap. The product is formed in 64 bits, so it can't wrap
  // before it is compared.
  FLX_CHECK(stride <= std::numeric_limits<std::int32_t>::max() &&
                stride * m_bitmap.height <= std::numeric_limits<std::uint32_t>::max(),
            "Bad image dimensions");
  const Surface surface = m_buffer.MakeSurface(m_bitmap.width, m_bitmap.height, num_comps);
  m_bitmap.pixels = surface.row0;
  m_bitmap.stride = static_cast<int>(stride);
  return surface;
}

PDFDraw::Bitmap PDFDraw::GetBitmap(const Page& page, PixelFormat format) {
  return DrawToBuffer(page, format, false, !m_page_transparent);
}

PDFDraw::Bitmap PDFDraw::DrawToBuffer(const Page& page, PixelFormat format, bool demultiply, bool opaque) {
  const Matrix2D device_matrix = CalcDevMtx(page);
  // CalcDevMtx has already thrown if the page has no object, so the pointer can be dereferenced.
  if (m_record_current_page) RecordCurrentPage(*page.GetSDFObj());
  if (format < e_rgba || format > e_cmyk) return {};
  const bool has_alpha = format == e_rgba || format == e_bgra || format == e_gray_alpha;
  const std::uint8_t alpha = has_alpha && m_page_transparent && !opaque ? m_page_color[3] : 255;
  GetRasterizer().SetPageColor(m_page_color[0], m_page_color[1], m_page_color[2], alpha);

  const Surface surface = PrepareBuffer(format == e_cmyk ? 5 : 4);
  if (format == e_cmyk) FillWithInk(surface, m_page_color);
  m_rasterizer.Rasterize(page, {.buffer = surface.row0,
                                .width = surface.width,
                                .height = surface.height,
                                .stride = m_bitmap.stride,
                                .num_comps = surface.pix_bytes,
                                .demultiply = demultiply && has_alpha,
                                .device_matrix = device_matrix,
                                .cancel = mp_cancel,
                                .page_box = m_page_box,
                                .is_blank = format != e_cmyk});
  // A failure has to surface before the pixels are packed and handed out.
  GetRasterizer().RethrowFailure();
  // After a cancel the surface stays unpacked, and the stride from PrepareBuffer still describes
  // it.
  if (!IsCancelled()) m_bitmap.stride = PackPixels(surface, format);
  return m_bitmap;
}

}  // namespace flx::PDF
