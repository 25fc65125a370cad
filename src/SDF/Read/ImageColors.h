#pragma once
#include <optional>

namespace flx::SDF {
class Obj;

// What decoders need to know of an image's colour space.
struct ImageColors {
  int component_count;
  bool is_indexed;
};

// None when the colour space can't be read. Defined with the images.
std::optional<ImageColors> FindImageColors(const Obj& image);

}  // namespace flx::SDF
