#pragma once
#include <functional>
#include <limits>
#include <utility>

#include "PDF/Render/PDFAGG/Pixels/Surface.h"

namespace flx::PDF {
class ICoverage;
class ISpanGenerator;

// The samples of a mip level that are in memory. Rows start at multiples of 16 bytes and are padded to them.
struct SliceLevel {
  const std::uint8_t* Row(int y) const { return data + (y - box.y1) * stride; }

  // In the level's columns and rows.
  IntBox box;
  const std::uint8_t* data = nullptr;
  std::ptrdiff_t stride = 0;
};

// A band of rows of an image. It is drawn into the pixels whose centres lie in it, and its levels hold all
// the samples around those, so neither seams nor the height of the bands can show.
struct SliceScratch {
  static constexpr double s_unbounded = std::numeric_limits<double>::infinity();

  // Of the pixels from `first` to `end`, with the centre of pixel i in row origin + (i + 0.5) * step: the
  // range of those that belong to the slice.
  std::pair<int, int> FindPixels(double origin, double step, int first, int end) const;

  // The plan's reduction, and the coarser level if it has one.
  SliceLevel levels[2];
  // In rows of the first level. The outer slices reach beyond the image.
  double top = -s_unbounded, bottom = s_unbounded;
};

// Draws the slices of one image, from its top down.
class ImageSliceRenderer {
public:
  // Paints a shape with the colours of a generator.
  using Target = std::function<void(ICoverage& shape, ISpanGenerator& source)>;

  virtual void RenderSlice(const SliceScratch& slice) = 0;

protected:
  ~ImageSliceRenderer() = default;
};

}  // namespace flx::PDF
