#pragma once
#include <cstdint>
#include <optional>

#include "PDF/Edit/Optimize/ImageUsage.h"
#include "PDF/Edit/Optimize/OptimizerSettings.h"

namespace flx::PDF::optimizer {

struct ImagePolicy {
  ImageSettings color, gray;
  MonoImageSettings mono;
};

// What is to be done to one image.
struct ImagePlan {
  enum class Encoding { creators_choice, none, flate, jpeg, jpeg2000, jbig2, lossless_jbig2 };

  Encoding encoding = Encoding::creators_choice;
  double jpeg_quality = 0, jbig2_threshold = 0;
  // Below 1, or none when the image keeps its pixels.
  std::optional<double> scale;
  // Indexes can't be averaged, so they become colours first.
  bool expands_palette = false;
  bool is_gray = false;
  std::uint64_t max_pixels = UINT64_MAX;
  // Also if the result is no smaller.
  bool always_replaces = false;
};

// None for an image that stays as it is.
std::optional<ImagePlan> PlanImage(const ImageUse& use, const ImagePolicy& policy);

}  // namespace flx::PDF::optimizer
