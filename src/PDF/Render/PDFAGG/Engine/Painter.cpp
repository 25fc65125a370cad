/*
 * Turns a shape's rows of coverage into blended pixels. Both fills narrow the shape by the clip
 * region, if there is one, then walk its rows and pass each visible piece of a span to a callback
 * that blends it. The price of these pieces adds up in m_work until TakeWork collects it.
 */
#include "PDF/Render/PDFAGG/Engine/Painter.h"

#include <algorithm>

#include "PDF/Render/PDFAGG/Coverage/ClipRegion.h"
#include "PDF/Render/PDFAGG/Coverage/ClipStack.h"
#include "PDF/Render/PDFAGG/Pixels/PixFmt.h"
#include "PDF/Render/PDFAGG/Spans/ISpanGenerator.h"

namespace flx::PDF {

void Painter::Fill(ICoverage& shape, const SpanColor& color) {
  FillClipped(shape, 0, [&](int y, const Span& span) {
    if (span.covers) {
      m_pixels.blend_solid_hspan(span.x, y, span.len, color, span.covers);
    } else {
      m_pixels.blend_hline(span.x, y, span.len, color, span.cover);
    }
  });
}

void Painter::Fill(ICoverage& shape, ISpanGenerator& source) {
  // One row of the surface is enough, since spans are cut to the surface before the source is
  // asked. The buffer only grows, so later fills can reuse it.
  const std::size_t row_size = std::size_t{1} * m_pixels.GetSurface().width * m_pixels.GetSourcePixBytes();
  if (m_source_pixels.size() < row_size) m_source_pixels.resize(row_size);
  FillClipped(shape, source.GetPriceOfPixel(), [&](int y, const Span& span) {
    source.generate(m_source_pixels.data(), span.x, y, span.len);
    m_pixels.blend_color_hspan(span.x, y, span.len, m_source_pixels.data(), span.covers, span.cover);
  });
}

template <class Blend>
void Painter::FillClipped(ICoverage& shape, int price_of_source, Blend blend) {
  if (!m_clip.region()) return FillRows(shape, price_of_source, blend);
  RegionReader region(*m_clip.region());
  m_clipped_shape.Reset(sbool_and, region, shape);
  FillRows(m_clipped_shape, price_of_source, blend);
}

template <class Blend>
void Painter::FillRows(ICoverage& shape, int price_of_source, Blend blend) {
  const IntBox visible = Intersection(m_clip.pixel_box(), m_pixels.GetSurface().Box());
  const IntBox box = Intersection(shape.Rewind(), visible);
  if (box.IsEmpty()) return;
  m_pixels.BeginPaint(box);
  const std::uint64_t price_of_pixel = m_pixels.GetPriceOfPixel() + price_of_source;

  const auto blend_within = [&](const CoverRow& row, const IntBox& area) {
    for (const Span& whole : row.spans) {
      const Span span = CutToColumns(whole, area);
      if (span.len <= 0) continue;
      // The check above also keeps a negative length from wrapping round in this unsigned product.
      // Ten pixels at a price of 3 cost s_span + 30.
      m_work += Prices::s_span + span.len * price_of_pixel;
      blend(row.y, m_anti_aliasing ? span : WithoutAntiAliasing(span));
    }
  };
  for (CoverRow row; shape.NextRow(box.y1, row) && row.y < box.y2;) {
    if (mp_cancel && mp_cancel->load(std::memory_order_relaxed)) return;
    if (m_strips.empty()) blend_within(row, box);
    // Strips may lie side by side, so one row can be blended in several of them. As they don't
    // overlap, no pixel is blended twice.
    for (const IntBox& strip : m_strips) {
      if (row.y >= strip.y1 && row.y < strip.y2) blend_within(row, Intersection(box, strip));
    }
  }
}

// A cover of 1 becomes 255 and 0 stays 0. The result may point into m_covers, so it holds only
// until the next call.
Span Painter::WithoutAntiAliasing(const Span& span) {
  const auto all_or_nothing = [](std::uint8_t cover) -> std::uint8_t { return cover != 0 ? 255 : 0; };
  if (!span.covers) return {span.x, span.len, nullptr, all_or_nothing(span.cover)};
  m_covers.resize(span.len);
  std::transform(span.covers, span.covers + span.len, m_covers.begin(), all_or_nothing);
  return {span.x, span.len, m_covers.data(), 0};
}

}  // namespace flx::PDF
