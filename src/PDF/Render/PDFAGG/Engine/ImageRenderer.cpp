/*
 * Draws images and stencil masks onto the surface, and keeps pooled memory and a lookup of colours
 * between them. Each job starts with Begin, which finds the visible box that the later steps
 * share. GetImage then finds or makes the record of the samples, and Draw sends it slice by slice
 * through an upright or a general renderer. The target is either the painter or a MaskBitmap, so
 * an image's own mask takes the same path as its colours and is drawn first.
 */
#include "PDF/Render/PDFAGG/Engine/ImageRenderer.h"

#include <cstring>

#include "PDF/Content/Element.h"
#include "PDF/Content/Read/ContentAllowance.h"
#include "PDF/Content/Read/IElementReader.h"
#include "PDF/Render/PDFAGG/Caches/ImageStore.h"
#include "PDF/Render/PDFAGG/Coverage/ClipStack.h"
#include "PDF/Render/PDFAGG/DrawingPrices.h"
#include "PDF/Render/PDFAGG/Engine/Painter.h"
#include "PDF/Render/PDFAGG/Pixels/PixFmt.h"
#include "PDF/Render/PDFAGG/Pixels/RowKernels.h"
#include "PDF/Render/PDFAGG/Pixels/ScreenInks.h"
#include "PDF/Render/PDFAGG/RenderOptions.h"
#include "PDF/Render/PDFAGG/Slices/GenericAGGRenderer.h"
#include "PDF/Render/PDFAGG/Slices/ImagePipeline.h"

namespace flx::PDF {
namespace {

using parallel_pipeline::SlicePlan;

bool IsCancelled(const ImageRenderJob& job) {
  return job.cancel && job.cancel->load(std::memory_order_relaxed);
}

bool HasPixels(const CachedImage& image) { return image.m_width > 0 && image.m_height > 0; }

// The source writes its values straight into the mask, and the shape's coverage then scales them
// in place. Pixels outside the spans keep what they had.
void WriteMask(ICoverage& shape, ISpanGenerator& source, const MaskBitmap& mask) {
  CoverRow row;
  for (const int top = shape.Rewind().y1; shape.NextRow(top, row);) {
    for (const Span& span : row.spans) {
      std::uint8_t* const values = mask.Pixel(span.x, row.y);
      source.generate(values, span.x, row.y, span.len);
      if (span.covers) {
        MultiplyRows(values, values, span.covers, span.len);
      } else if (span.cover != 255) {
        ScaleRow(values, values, span.cover, span.len);
      }
    }
  }
}

}  // namespace

// The unit square has y pointing up, so the image's top edge is at y = 1.
std::array<Common::Point, 4> GetImageQuad(const Common::Matrix2D& matrix) {
  std::array<Common::Point, 4> quad = {{{0, 1}, {1, 1}, {1, 0}, {0, 0}}};
  Common::TransformQuad(quad, matrix);
  return quad;
}

IntBox MaskBitmap::Rewind() {
  m_next_row = m_box.y1;
  return m_box;
}

bool MaskBitmap::NextRow(int min_y, CoverRow& row) {
  // The row refers to m_span, which is filled in below, so it holds only until the next call. Rows
  // above min_y are skipped: after row 5, a min_y of 9 goes on with row 9.
  row = {std::max(m_next_row, min_y), {&m_span, 1}};
  if (row.y >= m_box.y2) return false;
  m_span = {m_box.x1, m_box.Width(), Pixel(m_box.x1, row.y), 0};
  m_next_row = row.y + 1;
  return true;
}

bool ImageRenderer::Begin(const ImageRenderJob& job) {
  const Common::Matrix2D& m = job.matrix;
  // A determinant of 0, or one that is subnormal, infinite or NaN, gives no usable inverse. The
  // sum is finite only if both offsets are.
  if (!std::isnormal(m.m_a * m.m_d - m.m_b * m.m_c) || !std::isfinite(m.m_h + m.m_v)) return false;
  Rect box;
  if (!box.IntersectRect(Rect(0, 0, 1, 1).Transform(m), m_clip.box())) return false;
  if (!m_visible_area.IntersectRect(box, ToRect(m_pixfmt.GetSurface().Box()))) return false;
  m_visible = TouchedPixels(m_visible_area);
  // Ends the life of the previous image's masks. It happens only here, so a child mask lasts while
  // its base image is drawn.
  m_pool.RecycleAll();
  return !m_visible.IsEmpty();
}

void ImageRenderer::Render(const ImageRenderJob& job) {
  if (!Begin(job)) return;
  const PaintStateGuard guard(m_pixfmt);
  const GState& gs = *job.element.GetGState();
  m_pixfmt.SetConstantAlpha(gs.GetAISFlag(), gs.GetFillOpacity(), false);
  // The image's own mask replaces that of the graphics state (ISO 32000-1, 11.6.4.3).
  if (CachedImage::HasChildMask(job.element)) {
    const MaskBitmap mask = RenderMask(job, true);
    const IntBox& box = m_visible;
    // Points into the pool's memory, which outlives the local mask. The negative offsets turn
    // surface coordinates into those of the mask.
    m_pixfmt.State().soft_mask = {
        true, mask.Pixel(box.x1, box.y1), -box.x1, -box.y1, box.Width(), box.Height(), box.Width()};
  }
  m_pixfmt.ResetColorData();
  // The mask is in place by now, so it shapes the black box too.
  if (job.options.black_images || job.options.flattening) return RenderBlackBox(job);
  if (!IsCancelled(job)) RenderBaseImage(job);
}

MaskBitmap ImageRenderer::RenderStencil(const ImageRenderJob& job) {
  return Begin(job) ? RenderMask(job, false) : MaskBitmap();
}

MaskBitmap ImageRenderer::RenderMask(const ImageRenderJob& job, bool is_child_mask) {
  const CachedImageHandle image = GetImage(job, is_child_mask, 1, false);
  const std::span<std::uint8_t> memory =
      m_pool.Acquire(std::uint64_t(m_visible.Width()) * m_visible.Height());
  // Draw may return early or run out of rows. What it doesn't reach has to be 0, so that nothing
  // is painted there.
  std::memset(memory.data(), 0, memory.size());
  const MaskBitmap mask(m_visible, memory.data());
  Draw(job, *image.Get(), {},
       [&mask](ICoverage& shape, ISpanGenerator& source) { WriteMask(shape, source, mask); });
  return mask;
}

void ImageRenderer::RenderBaseImage(const ImageRenderJob& job) {
  const bool has_screen_inks = m_pixfmt.GetSurface().pix_bytes == s_screen_ink_bytes;
  // The colour space matters only for overprint and screen inks; otherwise it stays empty and no
  // spot colours are kept.
  const ColorSpace space =
      m_pixfmt.State().overprint_sim || has_screen_inks ? job.element.GetImageColorSpace() : ColorSpace();
  const bool keep_spots = space && m_pixfmt.GetSpotColorantCount(space) > 0;
  // Colours get to gray pixels through RGB.
  const int colors = has_screen_inks ? (IsInInks(space) ? 4 : 3) : std::max(m_pixfmt.GetColors(), 3);
  const CachedImageHandle image = GetImage(job, false, colors, keep_spots);
  if (image->HasFlag(CachedImage::e_paints_nothing)) return;
  if (keep_spots && image->m_spot_num > 0) {
    const GState& gs = *job.element.GetGState();
    m_pixfmt.PrepareColorants(space, {gs.GetFillOverprint(), gs.GetOverprintMode()}, ColorUsage::e_varying);
  }
  Paint(job, *image.Get());
}

void ImageRenderer::RenderBlackBox(const ImageRenderJob& job) {
  // Looks at the real image first, so that one that paints nothing doesn't become a black box.
  if (CachedImage(job.element, 3).HasFlag(CachedImage::e_paints_nothing)) return;
  Paint(job, *CachedImage::CreatePlaceholder(3).Get());
}

void ImageRenderer::Paint(const ImageRenderJob& job, CachedImage& image) {
  Draw(job, image, ImageColors(image, m_pixfmt.GetSurface().pix_bytes, m_grays),
       [this](ICoverage& shape, ISpanGenerator& source) { m_painter.Fill(shape, source); });
}

SlicePlan ImageRenderer::MakePlan(const ImageRenderJob& job, const CachedImage& image) const {
  const RenderOptions& options = job.options;
  // hq_resampling turns on both settings, smooth_images only the first.
  return {
      image, job.matrix, m_visible, {options.smooth_images || options.hq_resampling, options.hq_resampling}};
}

// A record that has memory for its levels only if they serve this draw.
CachedImageHandle ImageRenderer::GetImage(const ImageRenderJob& job, bool is_child_mask,
                                          std::uint32_t out_comp_num, bool keep_spots) {
  // Records are sought in m_store, then in the reader's cache, and made anew if neither has one
  // that can serve this draw at its scale.
  const auto can_serve = [&](const CachedImage* image) {
    return image && HasPixels(*image) && parallel_pipeline::CanServe(*image, MakePlan(job, *image));
  };
  // HasCoarserLevel counts as 0 or 1: at level 2 the range is 2 to 3 if there is a coarser level,
  // and otherwise 2 to 2.
  const auto choose_levels = [&](const CachedImage& image) {
    const SlicePlan plan = MakePlan(job, image);
    return CachedImage::LevelRange(plan.reduction.Level(), plan.reduction.Level() + plan.HasCoarserLevel());
  };
  const ImageStore::Key key = {job.element.GetXObject(),
                               {job.element, out_comp_num, is_child_mask, keep_spots}};
  if (CachedImage* const image = m_store.Find(key); can_serve(image)) return CachedImageHandle(*image);
  // An image without an XObject skips the reader's cache, and isn't added to the store either.
  if (key.image && job.reader.UseCachedImages()) {
    const auto get = is_child_mask ? &IElementReader::GetCachedChildMask : &IElementReader::GetCachedImage;
    CachedImageHandle image =
        (job.reader.*get)(job.element, {out_comp_num, keep_spots, std::ref(choose_levels)});
    if (can_serve(image.Get())) {
      if (m_store.IsRepeated(key)) m_store.Load(key, *image.Get());
      return image;
    }
  }

  auto image = std::make_unique<CachedImage>(job.element, out_comp_num, is_child_mask, keep_spots);
  if (key.image && HasPixels(*image) && m_store.IsRepeated(key)) {
    // The levels must be chosen before Add gets the record. If Add returns a stored one, the
    // handle refers to that and the local record is dropped; if it returns null, the handle takes
    // over the local record.
    std::tie(image->m_first_level, image->m_last_level) = choose_levels(*image);
    if (CachedImage* const stored = m_store.Add(key, *image)) return CachedImageHandle(*stored);
  }
  return CachedImageHandle(std::move(image));
}

void ImageRenderer::Draw(const ImageRenderJob& job, CachedImage& image, const ImageColors& colors,
                         ImageSliceRenderer::Target target) {
  // Read before drawing, which may complete the image. A complete one is drawn even when the
  // allowance is used up, and costs nothing below.
  const bool was_complete = image.HasFlag(CachedImage::e_complete);
  if (!HasPixels(image) || IsCancelled(job) || (!was_complete && m_allowance.IsUsedUp())) return;
  m_allowance.AddRoomFor(image.m_image_obj);
  const SlicePlan plan = MakePlan(job, image);
  // An image that this renderer can't place is drawn through the outline of its quad, which is
  // limited to the visible area.
  if (ImageSliceRenderers::SimpleScaledRenderer::CanDraw(job.matrix)) {
    m_upright_renderer.Reset(plan, colors, std::move(target));
    RenderSlices(image, plan, m_upright_renderer, m_pool, job.cancel);
  } else {
    m_outline.Reset(m_visible_area);
    m_outline.AddPolygon(GetImageQuad(job.matrix));
    ImageSliceRenderers::GenericAGGRenderer renderer(plan, m_outline, colors, std::move(target));
    RenderSlices(image, plan, renderer, m_pool, job.cancel);
  }
  // Otherwise the rows that are valid by now are paid for: 500 rows of 1,000 pixels with 3
  // components cost 0.04 * 1,500,000 = 60,000 units.
  if (was_complete) return;
  // A few bytes can stand for any number of equal samples.
  m_allowance.Spend(Prices::s_sample * image.m_comp_num * image.m_width * image.m_valid_rows);
  // A cancelled draw reports nothing, even if the image has a label by then.
  if (!IsCancelled(job) && !image.m_label.empty() && job.options.error_proc) {
    job.options.error_proc(image.m_label.c_str(), job.options.error_data);
  }
}

}  // namespace flx::PDF
