#pragma once
#include <atomic>
#include <cstdint>
#include <span>
#include <utility>
#include <vector>

#include "PDF/Render/PDFAGG/Coverage/Combination.h"
#include "PDF/Render/PDFAGG/Coverage/ICoverage.h"
#include "PDF/Render/PDFAGG/DrawingPrices.h"

namespace flx::PDF {
class ClipStack;
class ISpanGenerator;
class PixFmt;
struct SpanColor;

// Paints shapes through the current clip, with the paint that the pixel format is set up for.
class Painter {
public:
  Painter(PixFmt& pixels, const ClipStack& clip) : m_pixels(pixels), m_clip(clip) {}

  // Without anti-aliasing, each pixel that a shape touches is painted fully.
  void SetAntiAliasing(bool on) { m_anti_aliasing = on; }
  // Once the flag is set, a fill ends after its current row. May be null.
  void SetCancelFlag(const std::atomic<bool>* cancel) { mp_cancel = cancel; }
  // Paints only within these boxes, which don't overlap; everywhere when there are none.
  void SetStrips(std::vector<IntBox> strips) { m_strips = std::move(strips); }
  const std::vector<IntBox>& strips() const { return m_strips; }

  void Fill(ICoverage& shape, const SpanColor& color);
  // The source is asked only for pixels within the clip.
  void Fill(ICoverage& shape, ISpanGenerator& source);

  // A measure of the work since the last call, in pixels of a plain colour.
  std::uint64_t TakeWork() { return std::exchange(m_work, 0); }
  // For what was drawn in other ways.
  void CountAsPainted(const IntBox& box, int price_of_pixel) {
    m_work += std::uint64_t{1} * price_of_pixel * box.Width() * box.Height();
  }
  // For shapes that were read for other ends than to paint them.
  void CountRows(int count) { m_work += std::uint64_t{Prices::s_span} * count; }

private:
  template <class Blend>
  void FillClipped(ICoverage& shape, int price_of_source, Blend blend);
  template <class Blend>
  void FillRows(ICoverage& shape, int price_of_source, Blend blend);
  Span WithoutAntiAliasing(const Span& span);

  PixFmt& m_pixels;
  const ClipStack& m_clip;
  bool m_anti_aliasing = true;
  const std::atomic<bool>* mp_cancel = nullptr;
  std::vector<IntBox> m_strips;
  std::uint64_t m_work = 0;

  Combination m_clipped_shape;
  std::vector<std::uint8_t> m_covers, m_source_pixels;
};

}  // namespace flx::PDF
