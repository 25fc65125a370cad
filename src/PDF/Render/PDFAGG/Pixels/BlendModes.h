#pragma once
#include <cstdint>

namespace flx::PDF {

enum class BlendCode : std::uint8_t {
  e_normal = 3,
  e_multiply = 14,
  e_screen = 15,
  e_overlay = 16,
  e_darken = 17,
  e_lighten = 18,
  e_color_dodge = 19,
  e_color_burn = 20,
  e_hard_light = 21,
  e_soft_light = 22,
  e_difference = 23,
  e_exclusion = 24,
  e_luminosity = 28,
  e_hue = 29,
  e_saturation = 30,
  e_color = 31
};

// Blends n premultiplied pixels into as many others, alpha included. A transparent source pixel changes
// nothing, and any other replaces a transparent destination.
using BlendRoutine = void (*)(std::uint8_t* pixels, const std::uint8_t* source, int n);

// For pixels of 1, 3, 4 or 5 colour channels and alpha.
BlendRoutine FindBlendRoutine(BlendCode code, int colors);
// A routine that composites the alpha and leaves the colours of painted pixels alone.
BlendRoutine FindAlphaOnlyRoutine(int colors);

}  // namespace flx::PDF
