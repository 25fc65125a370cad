#include "Filters/Raster/PNGRows.h"

#include <algorithm>
#include <cstdlib>
#include <limits>
#include <utility>
#include <vector>

namespace flx::Filters::PNG {
namespace {

using Row = std::span<const std::uint8_t>;

// What stands before a row tells how it was filtered.
enum RowFilter : std::uint8_t { e_none, e_sub, e_up, e_average, e_paeth };

std::uint8_t PredictByPaeth(int left, int up, int up_left) {
  const int to_left = std::abs(up - up_left), to_up = std::abs(left - up_left);
  const int to_up_left = std::abs(left + up - 2 * up_left);
  const int nearer = to_left <= to_up ? left : up;
  return static_cast<std::uint8_t>(std::min(to_left, to_up) <= to_up_left ? nearer : up_left);
}

// Fills `out` with the differences of the row from what `predict` makes of the bytes to the left, above, and
// above to the left. Returns the sum of their sizes, by which such rows are compared.
template <class Predict>
std::uint32_t Filter(Row row, Row above, std::size_t bytes_per_pixel, std::uint8_t* out, Predict predict) {
  const auto subtract = [&](std::size_t i, int left, int up_left) {
    out[i] = static_cast<std::uint8_t>(row[i] - predict(left, above[i], up_left));
  };
  const std::size_t first = std::min(bytes_per_pixel, row.size());
  for (std::size_t i = 0; i < first; ++i) subtract(i, 0, 0);
  for (std::size_t i = first; i < row.size(); ++i)
    subtract(i, row[i - bytes_per_pixel], above[i - bytes_per_pixel]);
  std::uint32_t sum = 0;
  for (std::size_t i = 0; i < row.size(); ++i) sum += std::min<unsigned>(out[i], 256U - out[i]);
  return sum;
}

class RowFilterer {
public:
  RowFilterer(std::size_t row_size, std::size_t bytes_per_pixel)
      : m_bytes_per_pixel(bytes_per_pixel), m_best(row_size), m_next(row_size) {}

  // Writes the row with the filter that leaves the smallest differences.
  void Write(Row row, Row above, std::uint8_t* out) {
    m_least = std::numeric_limits<std::uint32_t>::max();
    Try(e_sub, row, above, [](int left, int, int) { return left; });
    Try(e_up, row, above, [](int, int up, int) { return up; });
    Try(e_average, row, above, [](int left, int up, int) { return (left + up) / 2; });
    Try(e_paeth, row, above, PredictByPaeth);
    *out = m_chosen;
    std::copy(m_best.begin(), m_best.end(), out + 1);
  }

private:
  template <class Predict>
  void Try(RowFilter filter, Row row, Row above, Predict predict) {
    const std::uint32_t sum = Filter(row, above, m_bytes_per_pixel, m_next.data(), predict);
    if (sum >= m_least) return;
    m_least = sum;
    m_chosen = filter;
    std::swap(m_best, m_next);
  }

  std::size_t m_bytes_per_pixel;
  std::vector<std::uint8_t> m_best, m_next;
  std::uint32_t m_least = 0;
  RowFilter m_chosen = e_none;
};

// Whether filtering makes the picture smaller, judged by some rows that are spread over it.
bool IsSmallerFiltered(Row rows, std::size_t stride, std::size_t bytes_per_pixel) {
  constexpr std::size_t sample_count = 8, sample_height = 8;
  const std::size_t height = rows.size() / stride;
  if (height < 2) return false;
  RowFilterer filterer(stride - 1, bytes_per_pixel);
  std::vector<std::uint8_t> plain, filtered;
  const std::size_t step = std::max(height / sample_count, sample_height);
  for (std::size_t start = 1; start < height; start += step) {
    for (std::size_t y = start; y < std::min(start + sample_height, height); ++y) {
      const Row row = rows.subspan(y * stride, stride);
      plain.insert(plain.end(), row.begin(), row.end());
      filtered.resize(plain.size());
      filterer.Write(row.subspan(1), rows.subspan((y - 1) * stride + 1, stride - 1),
                     &filtered[filtered.size() - stride]);
    }
  }
  return PackFlate(filtered, 1).size < PackFlate(plain, 1).size;
}

}  // namespace

PackedBytes PackRows(std::span<std::uint8_t> rows, std::size_t row_size, std::size_t bytes_per_pixel) {
  constexpr int level = 6;
  const std::size_t stride = row_size + 1;
  for (std::size_t start = 0; start < rows.size(); start += stride) rows[start] = e_none;
  if (IsSmallerFiltered(rows, stride, bytes_per_pixel)) {
    RowFilterer filterer(row_size, bytes_per_pixel);
    const std::vector<std::uint8_t> black(row_size);
    // From below, since each row is filtered by the one above as it was.
    for (std::size_t start = rows.size(); start > 0;) {
      start -= stride;
      const Row above = start ? Row(rows).subspan(start - row_size, row_size) : Row(black);
      filterer.Write(Row(rows).subspan(start + 1, row_size), above, &rows[start]);
    }
  }
  return PackFlate(rows, level);
}

}  // namespace flx::Filters::PNG
