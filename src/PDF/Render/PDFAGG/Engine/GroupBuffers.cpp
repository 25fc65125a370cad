/*
 * Splits one block of memory into the buffers of a transparency group, and readies their pixels
 * only as painting reaches them. Content is drawn through the group's PaintState, whose listener
 * is this object: WillPaint grows m_painted and fills what is new from the backdrop or with zeros.
 * Finish then turns the result into the group's own colours, within m_painted. Coordinates inside
 * the group start at the corner of m_box, and those for the page are shifted by it.
 */
#include "PDF/Render/PDFAGG/Engine/GroupBuffers.h"

#include <cstring>
#include <utility>

#include "PDF/Render/PDFAGG/Pixels/OutputConverter.h"
#include "PDF/Render/PDFAGG/Pixels/PixelMath.h"
#include "PDF/Render/PDFAGG/Pixels/SurfaceBuffer.h"

namespace flx::PDF {

namespace {

// The sizes of a group's buffers in bytes; 0 for those that it doesn't need.
struct Sizes {
  // The 64-bit width and height keep the products from overflowing an int. A non-isolated group
  // needs its alpha to take the backdrop out again. A group of 100 x 50 pixels has 5,000 bytes
  // each for alpha and shape.
  Sizes(const GroupBuffers::Layout& layout, const PaintState& page) {
    const std::uint64_t width = layout.box.Width(), height = layout.box.Height();
    colors = SurfaceBuffer::StrideOf(width, layout.pix_bytes) * height;
    if (layout.knockout) knockout = colors;
    if (layout.pix_bytes != page.surface.pix_bytes)
      converted = SurfaceBuffer::StrideOf(width, page.surface.pix_bytes) * height;
    if (!layout.isolated || layout.knockout) alpha = width * height;
    if (layout.knockout || page.group_shape) shape = width * height;
  }

  std::uint64_t colors = 0, knockout = 0, converted = 0, alpha = 0, shape = 0;
};

// What the page contributed to a pixel is what the group's alpha lets through of it.
void RemoveBackdropFromRow(std::uint8_t* pixel, const std::uint8_t* backdrop, const std::uint8_t* alphas,
                           int n, int pix_bytes) {
  const int colors = pix_bytes - 1;
  for (int i = 0; i < n; ++i, pixel += pix_bytes, backdrop += pix_bytes) {
    const int alpha = alphas[i];
    if (alpha == 0) {
      std::fill_n(pixel, pix_bytes, 0);
    } else if (alpha < 255 && backdrop[colors] != 0) {
      // Colours are premultiplied, so the backdrop's share is its colour times 255 - alpha. A
      // pixel of 150 over a backdrop of 200 with alpha 128 loses about 100 and keeps 50. The clamp
      // stops rounding from leaving a colour below 0 or above its alpha.
      for (int c = 0; c < colors; ++c)
        pixel[c] =
            static_cast<std::uint8_t>(std::clamp(pixel[c] - MulBytes(backdrop[c], 255 - alpha), 0, alpha));
      pixel[colors] = static_cast<std::uint8_t>(alpha);
    }
  }
}

}  // namespace

std::uint64_t GroupBuffers::SizeOf(const Layout& layout, const PaintState& page) {
  const Sizes sizes(layout, page);
  return sizes.colors + sizes.knockout + sizes.converted + sizes.alpha + sizes.shape;
}

GroupBuffers::GroupBuffers(const Layout& layout, const PaintState& page, std::uint8_t* memory,
                           const std::atomic<bool>* cancel)
    : m_box(layout.box),
      m_isolated(layout.isolated),
      m_page(page.surface),
      mp_page_listener(page.listener),
      mp_cancel(cancel) {
  const Sizes sizes(layout, page);
  // Hands out the block piece by piece, in sizes from the same Sizes that SizeOf adds up. A buffer
  // that isn't needed is null, and the other methods test for that.
  const auto take = [&memory](std::uint64_t size) {
    return size ? std::exchange(memory, memory + size) : nullptr;
  };
  const auto surface = [this](std::uint8_t* bytes, int pix_bytes) {
    return Surface{bytes, SurfaceBuffer::StrideOf(m_box.Width(), pix_bytes), m_box.Width(), m_box.Height(),
                   pix_bytes};
  };
  m_paint.surface = surface(take(sizes.colors), layout.pix_bytes);
  m_paint.knockout = take(sizes.knockout);
  m_converted = surface(take(sizes.converted), m_page.pix_bytes);
  m_paint.group_alpha = take(sizes.alpha);
  m_paint.group_shape = take(sizes.shape);
  // This pointer and the one to m_planes tie the state to this object: a copy would still report
  // to the original.
  m_paint.listener = this;
  m_paint.overprint_sim = page.overprint_sim;
  m_paint.softmask_render = page.softmask_render;
  m_paint.planes = page.planes ? &m_planes : nullptr;
}

void GroupBuffers::WillPaint(const IntBox& box) {
  if (box.IsEmpty() || m_painted.Contains(box)) return;
  // Has to happen before the pixels are written, since preparing overwrites them. A non-isolated
  // group copies from the page, so the page's listener must hear of the box before Prepare runs.
  const IntBox old = std::exchange(m_painted, Union(m_painted, box));
  const IntBox& all = m_painted;
  // The page may be a group too, and as lazy.
  if (!m_isolated && mp_page_listener) mp_page_listener->WillPaint(GetPaintedBox());
  if (old.IsEmpty()) return Prepare(all);
  // Only the frame around the old box is prepared, as the old box may hold paint. If (10, 10, 20,
  // 20) grows to (10, 10, 30, 25), that leaves (20, 10, 30, 20) on the right and (10, 20, 30, 25)
  // below.
  Prepare({all.x1, all.y1, all.x2, old.y1});
  Prepare({all.x1, old.y1, old.x1, old.y2});
  Prepare({old.x2, old.y1, all.x2, old.y2});
  Prepare({all.x1, old.y2, all.x2, all.y2});
}

// Touching fresh memory is slow, and nested groups all do it for one paint.
void GroupBuffers::Prepare(const IntBox& box) {
  if (box.IsEmpty()) return;
  for (int y = box.y1; y < box.y2 && !(mp_cancel && *mp_cancel); ++y) PrepareRow({box.x1, y, box.x2, y + 1});
}

void GroupBuffers::PrepareRow(const IntBox& row) {
  // The copy takes the page's bytes as they are, so a non-isolated group must have the page's
  // pixel layout.
  const auto start_from_backdrop = [&](const Surface& surface) {
    if (m_isolated) return ClearPixels(surface, row);
    std::memcpy(surface.Pixel(row.x1, row.y1), m_page.Pixel(m_box.x1 + row.x1, m_box.y1 + row.y1),
                static_cast<std::size_t>(row.Width()) * surface.pix_bytes);
  };
  start_from_backdrop(m_paint.surface);
  if (m_paint.knockout) start_from_backdrop(GetResult());
  if (m_paint.group_alpha) ClearPixels(GetPlane(m_paint.group_alpha), row);
  if (m_paint.group_shape) ClearPixels(GetPlane(m_paint.group_shape), row);
}

BufferCopySpanGenerator GroupBuffers::Finish() {
  const Surface result = GetResult();
  // Spot planes go into the result while it still holds the backdrop. RemoveBackdrop subtracts in
  // place, so a second call would subtract twice.
  m_planes.CompositeSpotPlanes(result);
  if (!m_isolated) RemoveBackdrop(result);
  if (m_converted.row0)
    ConvertPixelBuffer(result, m_converted, m_painted,
                       {.keep_complemented = true, .stop_flags = {mp_cancel}});
  return {m_converted.row0 ? m_converted : result, m_box.x1, m_box.y1};
}

void GroupBuffers::RemoveBackdrop(const Surface& result) const {
  const Surface alphas = GetPlane(m_paint.group_alpha);
  const int x = m_painted.x1;
  for (int y = m_painted.y1; y < m_painted.y2 && !(mp_cancel && *mp_cancel); ++y) {
    RemoveBackdropFromRow(result.Pixel(x, y), m_page.Pixel(m_box.x1 + x, m_box.y1 + y), alphas.Pixel(x, y),
                          m_painted.Width(), result.pix_bytes);
  }
}

ShapeWindow GroupBuffers::GetShape() const {
  if (!m_paint.group_shape) return {};
  return {m_paint.group_shape, -m_box.x1, -m_box.y1, m_box.Width(), m_box.Height()};
}

Surface GroupBuffers::GetPlane(std::uint8_t* bytes) const {
  return {bytes, m_box.Width(), m_box.Width(), m_box.Height(), 1};
}

// The knockout buffer has the same size and stride as the surface, so only the first row differs.
Surface GroupBuffers::GetResult() const {
  Surface result = m_paint.surface;
  if (m_paint.knockout) result.row0 = m_paint.knockout;
  return result;
}

}  // namespace flx::PDF
