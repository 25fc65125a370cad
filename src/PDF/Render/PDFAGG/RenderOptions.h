#pragma once
#include <array>
#include <cstdint>

namespace flx::PDF {

// Gets the full text of what went wrong, in UTF-8, and the data that it was registered with.
using ErrorReportProc = void (*)(const char* message, void* data);

// How the engine draws. Child engines start from a copy.
struct RenderOptions {
  bool antialias = true;
  // Of the coverage at edges; none when below 1e-8.
  double gamma = -1;
  // Snap thin strokes to pixels, and give those thinner than a pixel enough weight to be seen.
  bool grid_fit = false, thin_stroke = true;
  bool hinting = true;
  bool smooth_images = true, hq_resampling = false;
  bool caching = true;
  bool overprint_active = false;
  bool no_groups = false, no_blend_modes = false;
  // The output is a part of a larger picture, so its size must not matter.
  bool draws_parts = false;

  // What lies under a page that is drawn on transparency first: red, green, blue and alpha, or a
  // checkerboard.
  std::array<std::uint8_t, 4> page_color = {255, 255, 255, 255};
  bool transparency_grid = false;
  int grid_x = 0, grid_y = 0;

  // Set by name. With either of the first two, no image is drawn.
  bool legacy_images = false, no_parallel = false;
  bool black_images = false;

  // Finds the elements that interact through transparency, in place of drawing a picture.
  bool flattening = false;
  double flatten_clip_ratio = 0.2, flatten_overlap_ratio = 0.1, flatten_overlap_count = 150;
  bool flatten_pattern_text = false, flatten_type3_text = false, flatten_stroked_text = false;

  ErrorReportProc error_proc = nullptr;
  void* error_data = nullptr;
};

}  // namespace flx::PDF
