#pragma once
#include <cstdint>

#include "Common/Geometry/Matrix2D.h"
#include "PDF/Render/PDFAGG/Pixels/IntBox.h"

namespace flx::PDF {
class CachedImage;
}

namespace flx::PDF::parallel_pipeline {

// How often an image is halved in width and in height.
struct Reduction {
  // The mip level that is no coarser.
  int Level() const { return std::min(x, y); }
  // Sizes round up.
  IntBox Apply(const IntBox& box) const;

  int x = 0, y = 0;
};

struct SamplingOptions {
  // Without, magnified images aren't interpolated and mip levels aren't mixed.
  bool smoothing = true;
  // A reduced image is averaged over each pixel.
  bool high_quality = false;
};

// Which samples of an image one draw needs, and how they are filtered.
struct SlicePlan {
  // The widest filter, in samples of the reduced image.
  static constexpr int s_max_footprint = 8;
  // A pixel reads no sample further than this from its centre, at either level.
  static constexpr int s_margin = s_max_footprint / 2 + 2;

  // The matrix maps the unit square to the device, and has an inverse. The image has pixels.
  SlicePlan(const CachedImage& image, const Common::Matrix2D& matrix, const IntBox& visible_pixels,
            const SamplingOptions& options);

  // Of the image, halved once more.
  bool HasCoarserLevel() const { return weight < 256; }

  IntBox visible;
  Reduction reduction;
  // The reduced image's share in 256ths. The coarser level has the rest.
  int weight = 256;
  // A pixel is the mean over this many samples: 0 takes the nearest, and 1 interpolates between two.
  double footprint_x = 1, footprint_y = 1;
  // From the device to columns and rows of the reduced image.
  Common::Matrix2D to_samples;
  // The part of the image that is needed, before reduction. It starts on whole bytes and whole coarser
  // samples.
  IntBox source;
  // Of the reduced image. The picture doesn't depend on it.
  int rows_per_slice = 0;

private:
  void ChooseFilter(const CachedImage& image, const Common::Matrix2D& matrix, const SamplingOptions& options);
  void FindSource(const CachedImage& image);
};

}  // namespace flx::PDF::parallel_pipeline
