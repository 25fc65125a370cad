/*
 * Paints an image through any affine matrix, one slice of its levels at a time. RenderSlice notes
 * the slice and the rows it can touch, then hands this object to the target twice, as coverage and
 * as span generator. Rewind and NextRow give the parts of the outline's spans that fall within the
 * slice, and generate walks the levels in fixed point, blends two if the plan asks for it and
 * converts the colours last. They all read the slice that RenderSlice noted, so they have a
 * meaning only during its call.
 */
#include "PDF/Render/PDFAGG/Slices/GenericAGGRenderer.h"

#include "Common/Geometry/PointMath.h"
#include "Common/Pixels/PixelKernels.h"
#include "PDF/Render/PDFAGG/Slices/Sampling.h"

namespace flx::PDF::ImageSliceRenderers {
namespace {

constexpr int s_fraction_bits = 24;
constexpr std::int64_t s_one = std::int64_t{1} << s_fraction_bits;

// The place in a level of one pixel after the other, in fixed point.
struct Walk {
  // Far outside the image nothing depends on the numbers, and these limits keep any row of pixels in 64 bits.
  static std::int64_t ToPlace(double place) {
    return std::llrint(Common::Clip(place, -0x1p36, 0x1p36) * s_one);
  }
  // A place is at most 2^60 in these units and a step 2^30, so even 2^31 pixels add only 2^61 and
  // the sum stays below 2^63.
  static std::int64_t ToStep(double step) { return std::llrint(Common::Clip(step, -0x1p6, 0x1p6) * s_one); }

  void Advance(std::int64_t pixels = 1) {
    u += du * pixels;
    v += dv * pixels;
  }

  std::int64_t u, v, du, dv;
};

// Samples one group of channels along a span. Beyond the level's edges, its outer samples repeat.
template <class Group>
class Sampler {
public:
  Sampler(const SliceLevel& level, int channels, int first_channel)
      : m_box(level.box), mp_data(level.data + first_channel), m_stride(level.stride), m_size(channels) {}

  // The shift rounds down, for negative places too: 2.75 reads sample 2, and -0.25 gives -1, which
  // the clamp moves to the edge of a box that begins at 0.
  std::uint64_t Nearest(const Walk& at) const {
    return Group::Load(Row(at.v >> s_fraction_bits) + Column(at.u >> s_fraction_bits));
  }

  std::uint64_t Bilinear(const Walk& at) const {
    // Sample x has its centre at x + 0.5, so half a sample is taken off first. Place 3.25 becomes
    // 2.75, which mixes samples 2 and 3 with shares of 64 and 192 out of 256.
    const std::int64_t u = at.u - s_one / 2, v = at.v - s_one / 2;
    const std::int64_t x = u >> s_fraction_bits, y = v >> s_fraction_bits;
    const std::ptrdiff_t left = Column(x), right = Column(x + 1);
    const auto mix_columns = [&](const std::uint8_t* row) {
      return Mix(Group::Load(row + left), Group::Load(row + right), u);
    };
    return Mix(mix_columns(Row(y)), mix_columns(Row(y + 1)), v);
  }

  std::uint64_t Average(const Walk& at, double footprint_x, double footprint_y) const {
    const Taps columns(static_cast<double>(at.u) / s_one, footprint_x, m_box.x1, m_box.x2);
    const Taps rows(static_cast<double>(at.v) / s_one, footprint_y, m_box.y1, m_box.y2);
    std::uint64_t sum = 0;
    for (int j = 0; j < rows.count; ++j) {
      // Only the first column is clamped and the others are reached by stepping, so the taps must
      // stay within the edges that they were given.
      const std::uint8_t* sample = Row(rows.first + j) + Column(columns.first);
      std::uint64_t row_sum = 0;
      for (int i = 0; i < columns.count; ++i, sample += m_size)
        row_sum += Group::Load(sample) * columns.weights[i];
      sum += Round(row_sum) * rows.weights[j];
    }
    return Round(sum);
  }

private:
  static std::uint64_t Round(std::uint64_t sum) { return Group::Normalize(sum + Group::s_halves); }
  static std::uint64_t Mix(std::uint64_t first, std::uint64_t second, std::int64_t place) {
    const std::uint64_t share = place >> (s_fraction_bits - 8) & 255;
    return Round(first * (256 - share) + second * share);
  }

  const std::uint8_t* Row(std::int64_t y) const {
    // Rows count from the top of the box, since a slice's data begin there and not at the level's
    // first row. The box must not be empty, or the limits of the clamp would cross.
    return mp_data + std::clamp<std::int64_t>(y - m_box.y1, 0, m_box.Height() - 1) * m_stride;
  }
  std::ptrdiff_t Column(std::int64_t x) const {
    return std::clamp<std::int64_t>(x - m_box.x1, 0, m_box.Width() - 1) * m_size;
  }

  const IntBox m_box;
  const std::uint8_t* const mp_data;
  const std::ptrdiff_t m_stride, m_size;
};

// Takes copies, which the compiler knows the stores not to change.
template <class Group>
void SampleSpan(const Sampler<Group> sampler, const parallel_pipeline::SlicePlan& plan, Walk walk, int n,
                std::uint8_t* out, int sample_size) {
  const double across = plan.footprint_x, down = plan.footprint_y;
  const auto fill = [&](auto sample) {
    for (; n > 0; --n, out += sample_size, walk.Advance()) Group::Store(sample(), out);
  };
  if (across == 0 && down == 0) return fill([&] { return sampler.Nearest(walk); });
  if (across == 1 && down == 1) return fill([&] { return sampler.Bilinear(walk); });
  fill([&] { return sampler.Average(walk, across, down); });
}

}  // namespace

// Keeps a reference to the plan, which must outlive the renderer.
GenericAGGRenderer::GenericAGGRenderer(const parallel_pipeline::SlicePlan& plan, ICoverage& outline,
                                       const ImageColors& colors, Target target)
    : m_plan(plan), m_outline(outline), m_colors(colors), m_target(std::move(target)) {
  const std::size_t row_size = std::size_t(m_outline.bounds().Width()) * GetSampleSize(colors.GetChannels());
  // Whole blocks of 16 bytes, because the blend in generate works on blocks and can write beyond
  // the last pixel. No span may be wider than the outline's box.
  for (auto& samples : m_samples) samples.resize(std::size_t{16} * CountBlocks(row_size));
}

void GenericAGGRenderer::RenderSlice(const SliceScratch& slice) {
  mp_slice = &slice;
  m_slice_box = FindSliceBox();
  if (!m_slice_box.IsEmpty()) m_target(*this, *this);
}

// The rows in which the middle of the outline's box lies near enough to the slice.
IntBox GenericAGGRenderer::FindSliceBox() const {
  IntBox box = m_outline.bounds();
  const Common::Matrix2D& m = m_plan.to_samples;
  // Along a row the place moves by m_b for each pixel, so the ends of the row are off from its
  // middle by m_b times half the width. With m_b at 0.5 and 200 pixels the reach is 51, and a
  // slice of rows 100 to 200 is searched as 49 to 251. NextRow then finds the columns of each row.
  const double reach = std::fabs(m.m_b) * box.Width() / 2 + 1, middle = box.x1 + box.Width() / 2.0;
  const SliceScratch widened = {
      .levels = {}, .top = mp_slice->top - reach, .bottom = mp_slice->bottom + reach};
  std::tie(box.y1, box.y2) = widened.FindPixels(m.m_v + m.m_b * middle, m.m_d, box.y1, box.y2);
  return box;
}

IntBox GenericAGGRenderer::Rewind() {
  m_next_row = m_slice_box.y1;
  return m_slice_box;
}

bool GenericAGGRenderer::NextRow(int min_y, CoverRow& row) {
  const Common::Matrix2D& m = m_plan.to_samples;
  m_spans.clear();
  for (m_next_row = std::max(m_next_row, min_y); m_spans.empty() && m_next_row < m_slice_box.y2;) {
    row.y = m_next_row++;
    const auto [first, end] =
        mp_slice->FindPixels(m.m_v + m.m_d * (row.y + 0.5), m.m_b, m_slice_box.x1, m_slice_box.x2);
    for (const Span& whole : m_outline.FindRow(row.y).spans) {
      // m_next_row is already one past this row, which makes the box one row high.
      const Span span = CutToColumns(whole, {first, row.y, end, m_next_row});
      if (span.len > 0) m_spans.push_back(span);
    }
  }
  row.spans = m_spans;
  return !m_spans.empty();
}

void GenericAGGRenderer::SampleLevel(int level, int x, int y, int n) {
  // From the same pixel for all spans of the row, so that where one begins changes nothing.
  const int start = m_outline.bounds().x1;
  const double scale = level == 0 ? 1 : 0.5;
  const Common::Matrix2D& m = m_plan.to_samples;
  const Common::Point place = m * Common::Point{start + 0.5, y + 0.5} * scale;
  Walk walk = {Walk::ToPlace(place.x), Walk::ToPlace(place.y), Walk::ToStep(m.m_a * scale),
               Walk::ToStep(m.m_b * scale)};
  walk.Advance(x - start);

  const int channels = m_colors.GetChannels();
  ForEachChannelGroup(channels, [&]<class Group>(Group, int first_channel) {
    SampleSpan(Sampler<Group>(mp_slice->levels[level], channels, first_channel), m_plan, walk, n,
               &m_samples[level][first_channel], GetSampleSize(channels));
  });
}

void GenericAGGRenderer::generate(std::uint8_t* pixels, int x, int y, int n) {
  std::uint8_t* const samples = m_samples[0].data();
  SampleLevel(0, x, y, n);
  if (m_plan.HasCoarserLevel()) {
    SampleLevel(1, x, y, n);
    const std::uint32_t blocks = CountBlocks(std::size_t(n) * GetSampleSize(m_colors.GetChannels()));
    // The two weights add up to 256: at 192 the finer level gives three quarters. Mixing before
    // Convert means that the colours are converted only once.
    Common::SSE2BlendBytes(samples, m_plan.weight, m_samples[1].data(), 256 - m_plan.weight, samples, blocks);
  }
  m_colors.Convert(samples, n, pixels);
}

}  // namespace flx::PDF::ImageSliceRenderers
