#pragma once
#include <vector>

#include "PDF/Base/QuadPoint.h"

namespace flx::SDF {
class SDFDoc;
}

namespace flx::PDF {
class ImageBase;

// What is to go of an image, in the space in which it is the unit square.
struct ImageAreas {
  bool operator==(const ImageAreas&) const = default;
  void Add(const ImageAreas& others);

  std::vector<QuadPoint> quads;
  // How large the image is on the page.
  double width = 0, height = 0;
};

// A new image like the given one, but white and opaque wherever the areas touch it, or for a stencil
// unpainted. It has new masks too, and more pixels if they are so large that much else would go with the
// areas.
SDF::Obj& RedactImage(const ImageBase& image, const ImageAreas& areas, SDF::SDFDoc& doc);

}  // namespace flx::PDF
