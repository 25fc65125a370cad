#pragma once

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

// The amounts of the four inks needn't lie in 0 to 1.
inline void MixInks(const double* inks, double* rgb) {
  rgb[0] = rgb[1] = rgb[2] = 0;
  for (int corner = 0; corner < 16; ++corner) {
    double weight = 1;
    for (int ink = 0; ink < 4; ++ink) weight *= corner & (8 >> ink) ? inks[ink] : 1 - inks[ink];
    for (int channel = 0; channel < 3; ++channel) rgb[channel] += weight * s_corner_colors[corner][channel];
  }
}

}  // namespace flx::PDF::Color
