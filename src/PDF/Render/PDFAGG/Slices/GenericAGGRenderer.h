#pragma once
#include <vector>

#include "PDF/Render/PDFAGG/Coverage/ClipRegion.h"
#include "PDF/Render/PDFAGG/Slices/ImageColors.h"
#include "PDF/Render/PDFAGG/Slices/ImageSliceRenderer.h"
#include "PDF/Render/PDFAGG/Slices/SlicePlan.h"
#include "PDF/Render/PDFAGG/Spans/ISpanGenerator.h"

namespace flx::PDF::ImageSliceRenderers {

// Draws a turned or skewed image. Each slice paints its share of the whole image's outline, so only the
// image's own edges are anti-aliased.
class GenericAGGRenderer final : public ImageSliceRenderer, private ICoverage, private ISpanGenerator {
public:
  GenericAGGRenderer(const parallel_pipeline::SlicePlan& plan, ICoverage& outline, const ImageColors& colors,
                     Target target);
  void RenderSlice(const SliceScratch& slice) override;

private:
  IntBox Rewind() override;
  bool NextRow(int min_y, CoverRow& row) override;
  void generate(std::uint8_t* pixels, int x, int y, int n) override;
  IntBox FindSliceBox() const;
  void SampleLevel(int level, int x, int y, int n);

  const parallel_pipeline::SlicePlan& m_plan;
  const ClipRegion m_outline;
  const ImageColors m_colors;
  const Target m_target;

  const SliceScratch* mp_slice = nullptr;
  IntBox m_slice_box;
  int m_next_row = 0;
  std::vector<Span> m_spans;
  // For each level.
  std::vector<std::uint8_t> m_samples[2];
};

}  // namespace flx::PDF::ImageSliceRenderers
