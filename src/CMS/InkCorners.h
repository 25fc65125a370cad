#pragma once
#include <cstddef>

namespace flx::PDF::Color {

// The sRGB colours of full inks on coated paper, which those of other inks are interpolated from. Bits 3 to 0
// of the index are cyan, magenta, yellow and black.
constexpr double s_corner_colors[16][3] = {{1, 1, 1},
                                           {0.1373, 0.1216, 0.1255},
                                           {1, 0.949, 0},
                                           {0.1098, 0.102, 0},
                                           {0.9255, 0, 0.549},
                                           {0.1412, 0, 0},
                                           {0.9294, 0.1098, 0.1412},
                                           {0.1333, 0, 0},
                                           {0, 0.6784, 0.9373},
                                           {0, 0.0588, 0.1412},
                                           {0, 0.651, 0.3137},
                                           {0, 0.0745, 0},
                                           {0.1804, 0.1922, 0.5725},
                                           {0, 0, 0.0078},
                                           {0.2118, 0.2119, 0.2235},
                                           {0, 0, 0}};

// The sum over all corners, in this order, since the last digits depend on it. Most corners lack a channel.
template <std::size_t channel, std::size_t corner = 0>
inline double SumCorners(const double* weights, double sum) {
  if constexpr (corner == 16) {
    return sum;
  } else {
    constexpr double color = s_corner_colors[corner][channel];
    if constexpr (color != 0) sum += weights[corner] * color;
    return SumCorners<channel, corner + 1>(weights, sum);
  }
}

// The amounts of the four inks needn't lie in 0 to 1.
inline void MixInks(const double* inks, double* rgb) {
  const double c = inks[0], m = inks[1], y = inks[2], k = inks[3];
  const double cm[4] = {(1 - c) * (1 - m), (1 - c) * m, c * (1 - m), c * m};
  double weights[16];
#pragma GCC unroll 4
  for (std::size_t i = 0; i < 4; ++i) {
    const double without_y = cm[i] * (1 - y), with_y = cm[i] * y;
    weights[4 * i] = without_y * (1 - k);
    weights[4 * i + 1] = without_y * k;
    weights[4 * i + 2] = with_y * (1 - k);
    weights[4 * i + 3] = with_y * k;
  }
  rgb[0] = SumCorners<0>(weights, 0);
  rgb[1] = SumCorners<1>(weights, 0);
  rgb[2] = SumCorners<2>(weights, 0);
}

}  // namespace flx::PDF::Color
