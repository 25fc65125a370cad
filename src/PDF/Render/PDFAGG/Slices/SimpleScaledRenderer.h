#pragma once
#include "PDF/Render/PDFAGG/Slices/AxisScaler.h"
#include "PDF/Render/PDFAGG/Slices/ImageColors.h"
#include "PDF/Render/PDFAGG/Spans/ISpanGenerator.h"

namespace flx::PDF::ImageSliceRenderers {

// Draws images whose sides run along those of the device: upright, mirrored or turned by right angles. It
// paints all visible pixels of the plan fully, and keeps its memory from image to image.
class SimpleScaledRenderer final : public ImageSliceRenderer, private ISpanGenerator {
public:
  static bool CanDraw(const Common::Matrix2D& matrix);
  void Reset(const parallel_pipeline::SlicePlan& plan, const ImageColors& colors, Target target);
  void RenderSlice(const SliceScratch& slice) override;

private:
  void generate(std::uint8_t* pixels, int x, int y, int n) override;
  const std::uint8_t* SampleLine(int line);
  void RenderColumns(int first, int end);

  ImageColors m_colors;
  Target m_target;
  // The image's rows are columns of the device.
  bool m_is_transposed = false;
  Axis m_columns, m_rows;
  int m_weight = 256;
  std::size_t m_sample_size = 0, m_line_size = 0;
  AxisScaler m_scalers[2];

  const SliceScratch* mp_slice = nullptr;
  // The line that was sampled last.
  std::optional<int> m_line;
  const std::uint8_t* mp_samples = nullptr;
  std::vector<std::uint8_t> m_mixed_levels;
  // Of a transposed image: some lines, as rows of the device.
  std::vector<std::uint8_t> m_band;
  int m_band_start = 0;
};

}  // namespace flx::PDF::ImageSliceRenderers
