/*
 * Turns a picture into palette indices in two passes over its pixels. The first counts the colours
 * and chooses the palette: all of them if they fit, otherwise the frequent ones and the means of
 * boxes made by median cut. The second maps the rows from top to bottom, since the dithering of a
 * row passes errors to the one below. Pixels whose colour is in the palette skip the dithering.
 */
#include "PDF/Render/PalettizedImage.h"

#include <algorithm>
#include <array>
#include <climits>
#include <span>
#include <unordered_map>

#include "Common/Exception.h"

namespace flx::PDF {
namespace {

using Color = PalettizedImage::Color;
using Channels = std::array<int, 3>;
// Red, green and blue in one number.
using Key = std::uint32_t;

// An index has to fit into a byte.
constexpr std::size_t s_max_colors = 256;

Key KeyOf(const std::uint8_t* pixel) { return pixel[0] << 16 | pixel[1] << 8 | pixel[2]; }
std::uint8_t ChannelOf(Key key, int channel) { return static_cast<std::uint8_t>(key >> (16 - 8 * channel)); }
Color ColorOf(Key key) { return {ChannelOf(key, 0), ChannelOf(key, 1), ChannelOf(key, 2)}; }

struct Population {
  Key key;
  std::uint32_t count;
};

// Each colour once. Runs of equal pixels, which make up most of a page, are sorted as one.
std::vector<Population> CountColors(const std::uint8_t* pixels, std::size_t count) {
  std::vector<Population> runs;
  for (std::size_t i = 0; i < count; ++i) {
    const Key key = KeyOf(pixels + 4 * i);
    if (runs.empty() || runs.back().key != key) runs.push_back({key, 0});
    ++runs.back().count;
  }
  // Sorting brings the runs of a colour together, so that one pass can add them up: A A B A gives
  // the runs A2, B1, A1 and then A3, B1.
  std::sort(runs.begin(), runs.end(), [](const Population& a, const Population& b) { return a.key < b.key; });
  std::vector<Population> colors;
  for (const Population& run : runs) {
    if (colors.empty() || colors.back().key != run.key) colors.push_back({run.key, 0});
    colors.back().count += run.count;
  }
  return colors;
}

// Colours that will share a palette entry.
class ColorBox {
public:
  explicit ColorBox(std::span<Population> colors) : m_colors(colors) {
    double sums[3] = {}, squares[3] = {};
    for (const auto& [key, count] : colors) {
      m_pixels += count;
      for (int c = 0; c < 3; ++c) {
        const double value = ChannelOf(key, c);
        sums[c] += value * count;
        squares[c] += value * value * count;
      }
    }
    for (int c = 0; c < 3; ++c) {
      m_mean[c] = static_cast<std::uint8_t>(sums[c] / m_pixels + 0.5);
      // The sum of squared deviations from the mean, found without a second pass. For the values
      // 10 and 20 with a pixel each it is 500 - 30 * 30 / 2 = 50.
      const double error = squares[c] - sums[c] * sums[c] / m_pixels;
      // A box of one colour keeps the error 0, whatever rounding leaves in the formula, so it is
      // never chosen for a split.
      if (colors.size() < 2 || error <= m_error) continue;
      m_error = error;
      m_widest = c;
    }
  }

  Color GetMean() const { return {m_mean[0], m_mean[1], m_mean[2]}; }
  // 0 when there is nothing to split.
  double GetError() const { return m_error; }

  // At the median of the channel that varies most. Keeps the lower half.
  ColorBox Split() {
    // Needs at least two colours, which an error above 0 guarantees. Sorting reorders the caller's
    // array, but the boxes cover separate parts of it and don't disturb each other.
    std::sort(m_colors.begin(), m_colors.end(), [this](const Population& a, const Population& b) {
      return ChannelOf(a.key, m_widest) < ChannelOf(b.key, m_widest);
    });
    // Both halves get at least one colour, as `lower` starts at 1 and stops before the end. With
    // the counts 1, 1, 1, 5 it goes to 3, leaving 3 pixels below and 5 above; with 6, 1, 1 it
    // stays 1.
    std::size_t lower = 1;
    for (double pixels = m_colors[0].count; lower + 1 < m_colors.size() && 2 * pixels < m_pixels; ++lower) {
      pixels += m_colors[lower].count;
    }
    // Has to come before the assignment to `*this`, which shortens m_colors to the lower half.
    const ColorBox upper(m_colors.subspan(lower));
    *this = ColorBox(m_colors.first(lower));
    return upper;
  }

private:
  std::span<Population> m_colors;
  // The error is that of the channel that varies most, not the sum of the three.
  double m_pixels = 0, m_error = 0;
  std::uint8_t m_mean[3];
  int m_widest = 0;
};

void FillByMedianCut(std::span<Population> colors, std::vector<Color>& palette) {
  std::vector<ColorBox> boxes = {ColorBox(colors)};
  // Each split adds one box and so one palette entry; the entries already in the palette count
  // against the limit.
  while (palette.size() + boxes.size() < s_max_colors) {
    const auto worst = std::max_element(boxes.begin(), boxes.end(), [](const ColorBox& a, const ColorBox& b) {
      return a.GetError() < b.GetError();
    });
    if (worst->GetError() == 0) break;
    // Split shrinks the box in place and returns before push_back can move the vector's contents,
    // so `worst` is still valid when it is used.
    boxes.push_back(worst->Split());
  }
  for (const ColorBox& box : boxes) palette.push_back(box.GetMean());
}

std::vector<Color> ChoosePalette(const std::uint8_t* pixels, std::size_t count) {
  std::vector<Population> colors = CountColors(pixels, count);
  const bool all_fit = colors.size() <= s_max_colors;
  // Fewer than 100 colours can each cover more than a hundredth of the pixels, so at least 156
  // entries remain for the boxes, and `rest` isn't empty when there are more than 256 colours. Of
  // 1,000,000 pixels a colour needs 10,001 to be kept as it is.
  const auto rest = std::partition(colors.begin(), colors.end(), [&](const Population& color) {
    return all_fit || color.count > count / 100;
  });
  std::vector<Color> palette;
  for (const auto& color : std::span(colors.begin(), rest)) palette.push_back(ColorOf(color.key));
  if (!all_fit) FillByMedianCut({rest, colors.end()}, palette);
  return palette;
}

// Finds the palette entries of pixels, row by row, with Floyd and Steinberg's dithering.
class Remapper {
public:
  Remapper(const std::vector<Color>& palette, int width)
      : m_palette(palette), m_errors(width + 2), m_next_errors(width + 2) {
    for (std::size_t i = 0; i < palette.size(); ++i) {
      const std::uint8_t pixel[] = {palette[i].red, palette[i].green, palette[i].blue};
      m_exact.emplace(KeyOf(pixel), static_cast<std::uint8_t>(i));
    }
  }

  void MapRow(const std::uint8_t* pixels, std::span<std::uint8_t> indices) {
    auto exact = m_exact.end();
    for (std::size_t x = 0; x < indices.size(); ++x, pixels += 4) {
      // The last match is kept, so a run of one palette colour costs a single lookup.
      if (exact == m_exact.end() || exact->first != KeyOf(pixels)) exact = m_exact.find(KeyOf(pixels));
      // An exact pixel neither uses the errors that reach it nor passes them on, which keeps flat
      // areas free of specks.
      indices[x] = exact != m_exact.end() ? exact->second : Dither(pixels, x);
    }
    // What was gathered for the row below becomes current, and the old buffer is cleared for the
    // row after it.
    m_errors.swap(m_next_errors);
    std::fill(m_next_errors.begin(), m_next_errors.end(), Channels{});
  }

private:
  std::uint8_t Dither(const std::uint8_t* pixel, std::size_t x) {
    Channels wanted;
    // Pixel x has its errors in slot x + 1, so its left neighbour at x = 0 and its right one at
    // the end of the row still have slots. Clamping keeps the errors passed on from growing
    // without bound.
    for (int c = 0; c < 3; ++c) wanted[c] = std::clamp(pixel[c] + m_errors[x + 1][c] / 16, 0, 255);
    // The first colour met in a cell of 4 by 4 by 4 values decides the entry for the whole cell.
    // Later ones may get a slightly worse match but need no search.
    std::int16_t& index = m_nearest[wanted[0] >> 2 << 12 | wanted[1] >> 2 << 6 | wanted[2] >> 2];
    if (index < 0) index = FindNearest(wanted);
    const Channels errors = Difference(wanted, m_palette[index]);
    // The weights 7, 3, 5 and 1 add up to 16, hence the division by 16 above. An error of 8 leaves
    // 56 for the right neighbour, which reads it as 3.
    for (int c = 0; c < 3; ++c) {
      m_errors[x + 2][c] += 7 * errors[c];
      m_next_errors[x][c] += 3 * errors[c];
      m_next_errors[x + 1][c] += 5 * errors[c];
      m_next_errors[x + 2][c] += errors[c];
    }
    return static_cast<std::uint8_t>(index);
  }

  static Channels Difference(const Channels& a, Color b) {
    return {a[0] - b.red, a[1] - b.green, a[2] - b.blue};
  }

  std::int16_t FindNearest(const Channels& color) const {
    std::size_t nearest = 0;
    int least = INT_MAX;
    for (std::size_t i = 0; i < m_palette.size(); ++i) {
      const auto [red, green, blue] = Difference(color, m_palette[i]);
      const int distance = red * red + green * green + blue * blue;
      // Of equally near entries the first wins.
      if (distance >= least) continue;
      least = distance;
      nearest = i;
    }
    return static_cast<std::int16_t>(nearest);
  }

  // A reference: the palette must outlive the remapper and stay unchanged.
  const std::vector<Color>& m_palette;
  std::unordered_map<Key, std::uint8_t> m_exact;
  // By the upper six bits of each channel; -1 until needed.
  std::vector<std::int16_t> m_nearest = std::vector<std::int16_t>(1 << 18, -1);
  // In sixteenths, with a pixel to spare at each end.
  std::vector<Channels> m_errors, m_next_errors;
};

}  // namespace

void PalettizedImage::Quantize(const std::uint8_t* pixels, int width, int height) {
  // Keeps the number of pixels within an int, and throws before anything of the previous picture
  // is changed.
  FLX_CHECK(width > 0 && height > 0 && width <= INT_MAX / height, "Bad image dimensions");
  const auto row_size = static_cast<std::size_t>(width);
  m_indices.resize(row_size * height);
  m_palette = ChoosePalette(pixels, m_indices.size());
  m_width = width;
  m_height = height;
  Remapper remapper(m_palette, width);
  for (std::size_t first = 0; first < m_indices.size(); first += row_size) {
    remapper.MapRow(pixels + 4 * first, {&m_indices[first], row_size});
  }
}

}  // namespace flx::PDF
