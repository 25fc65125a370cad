/*
 * Draws an image, slice by slice, whose rows run along the rows or the columns of the device.
 * Reset maps both axes for one image, and RenderSlice then finds the lines that belong to a slice
 * and passes a box to the target, which calls back generate for the colours. SampleLine scales one
 * line of the image and may blend two levels. For a transposed image RenderColumns first turns
 * some lines into m_band, from which generate reads.
 */
#include "PDF/Render/PDFAGG/Slices/SimpleScaledRenderer.h"

#include "Common/Pixels/PixelKernels.h"
#include "PDF/Render/PDFAGG/Coverage/BoxCoverage.h"

namespace flx::PDF::ImageSliceRenderers {
namespace {

// Not a power of two, whose rows would fight for the same places in the processor's cache.
constexpr int s_band_width = 60;

}  // namespace

bool SimpleScaledRenderer::CanDraw(const Common::Matrix2D& matrix) {
  return (matrix.m_b == 0 && matrix.m_c == 0) || (matrix.m_a == 0 && matrix.m_d == 0);
}

void SimpleScaledRenderer::Reset(const parallel_pipeline::SlicePlan& plan, const ImageColors& colors,
                                 Target target) {
  m_colors = colors;
  m_target = std::move(target);
  const Common::Matrix2D& m = plan.to_samples;
  const IntBox& box = plan.visible;
  m_is_transposed = m.m_b != 0;
  // The image's columns now follow the device's y, so their step is m_c, and its rows follow x
  // with m_b. The test on m_b alone relies on a matrix that CanDraw accepts.
  if (m_is_transposed) {
    m_columns = {box.y1, box.y2, m.m_h, m.m_c, plan.footprint_x};
    m_rows = {box.x1, box.x2, m.m_v, m.m_b, plan.footprint_y};
  } else {
    m_columns = {box.x1, box.x2, m.m_h, m.m_a, plan.footprint_x};
    m_rows = {box.y1, box.y2, m.m_v, m.m_d, plan.footprint_y};
  }
  m_weight = plan.weight;
  m_sample_size = GetSampleSize(colors.GetChannels());
  m_line_size = (m_columns.end - m_columns.first) * m_sample_size;
  m_scalers[0].Reset(m_columns, m_rows, colors.GetChannels());
  m_scalers[1].Reset(m_columns.Halved(), m_rows.Halved(), colors.GetChannels());
  // Otherwise a line with the same number in the previous image would be taken for this one's.
  m_line.reset();
}

void SimpleScaledRenderer::RenderSlice(const SliceScratch& slice) {
  mp_slice = &slice;
  const auto [first, end] = slice.FindPixels(m_rows.origin, m_rows.step, m_rows.first, m_rows.end);
  if (m_is_transposed) {
    // A slice of 150 lines is drawn in bands of 60, 60 and 30.
    for (int x = first; x < end; x += s_band_width) RenderColumns(x, std::min(x + s_band_width, end));
  } else {
    BoxCoverage shape({m_columns.first, first, m_columns.end, end});
    m_target(shape, *this);
  }
}

void SimpleScaledRenderer::RenderColumns(int first, int end) {
  // The stride is that of a full band even for a narrower one, as generate counts on it.
  const std::size_t stride = s_band_width * m_sample_size, height = m_columns.end - m_columns.first;
  m_band.resize(stride * height);
  m_band_start = first;
  for (int x = first; x < end; ++x) {
    const std::uint8_t* const line = SampleLine(x);
    std::uint8_t* const column = &m_band[(x - first) * m_sample_size];
    ForEachChannelGroup(static_cast<int>(m_sample_size),
                        [=, size = m_sample_size]<int count>(Lanes<count>, int channel) {
                          for (std::size_t y = 0; y < height; ++y)
                            std::memcpy(column + y * stride + channel, line + y * size + channel, count);
                        });
  }
  BoxCoverage shape({first, m_columns.first, end, m_columns.end});
  m_target(shape, *this);
}

const std::uint8_t* SimpleScaledRenderer::SampleLine(int line) {
  // The target may ask for a line in several spans, which are then scaled just once.
  if (line == m_line) return mp_samples;
  m_line = line;
  mp_samples = m_scalers[0].Scale(mp_slice->levels[0], line);
  // The first level alone; the second may not exist.
  if (m_weight == 256) return mp_samples;
  const std::uint32_t blocks = CountBlocks(m_line_size);
  // The kernel writes whole blocks: a line of 100 bytes needs 7, or 112 bytes.
  m_mixed_levels.resize(std::size_t{16} * blocks);
  Common::SSE2BlendBytes(mp_samples, m_weight, m_scalers[1].Scale(mp_slice->levels[1], line), 256 - m_weight,
                         m_mixed_levels.data(), blocks);
  return mp_samples = m_mixed_levels.data();
}

void SimpleScaledRenderer::generate(std::uint8_t* pixels, int x, int y, int n) {
  if (!m_is_transposed)
    return m_colors.Convert(SampleLine(y) + (x - m_columns.first) * m_sample_size, n, pixels);
  // In the band, row 2 and column 5 are pixel 2 * 60 + 5 = 125.
  const std::size_t index = std::size_t{s_band_width} * (y - m_columns.first) + (x - m_band_start);
  m_colors.Convert(&m_band[index * m_sample_size], n, pixels);
}

}  // namespace flx::PDF::ImageSliceRenderers
