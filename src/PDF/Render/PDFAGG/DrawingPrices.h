#pragma once
#include <algorithm>

// What drawing takes from the ContentAllowances of a page. They have room for 30 million units, and for more
// the longer its content is. So nested content may fill a page of 150 dpi as often as this:
//
//   in a plain colour, opaque or not   10,000     with patterns              200
//   with images                           800     in most blend modes        400
//   with shadings, or radial ones  700 or 240     in the slowest             100
//
// or half of it twice as often. Whoever changes a price changes these figures, and tries dense pages.
namespace flx::PDF::Prices {

// --- In units of the allowances, which are some tenth of a microsecond

inline constexpr double s_element = 4;
inline constexpr double s_edge = 0.3;     // of a shape
inline constexpr double s_sample = 0.04;  // of an image, for each component that is decoded

// Of a pixel in a plain colour. Thumbnails and prints may show as much as a screen does. Larger pictures take
// too long for that.
inline double GetPriceOfPixel(double page_width, double page_height) {
  constexpr double price_of_page = 2'500, least_pixels = 2'000'000, most_pixels = 40'000'000;
  return price_of_page / std::clamp(page_width * page_height, least_pixels, most_pixels);
}

// --- In pixels of a plain colour

inline constexpr int s_span = 200;  // a piece of a row

// To blend a pixel.
inline constexpr int s_plain = 1;
inline constexpr int s_masked = 4;  // or in some kinds of groups
inline constexpr int s_blend_mode = 30;
inline constexpr int s_slow_blend_mode = 120;
inline constexpr int s_inks = 160;  // spot colours, overprint and the like

// To find its colour before that, where that isn't plain.
inline constexpr int s_bitmap = 4;
inline constexpr int s_shading = 16;
inline constexpr int s_radial_shading = 48;
inline constexpr int s_pattern = 60;

// For the box of an image or soft mask, on top of all that.
inline constexpr int s_image = 10;
inline constexpr int s_reduced_image = 40;
inline constexpr int s_soft_mask = 10;

}  // namespace flx::PDF::Prices
