#pragma once
#include <cstdint>

#include "Common/Geometry/Geometry.h"
#include "Common/Geometry/Matrix2D.h"

namespace flx::PDF {

// Where an element stands in the content that it was read from. With this, a writer makes up for the
// transforms of elements that are left out.
struct ContentPlace {
  // Another number each time that content is read; 0 for a built element.
  std::uint64_t reading = 0;
  std::uint64_t element = 0;
  // What the transforms up to the element have come to, without and with its own.
  Common::Matrix2D before, after;
};

// The same for text, which the points place in the space of its matrix.
struct TextPlace {
  Common::Matrix2D matrix;
  // What the element goes on from: a string from the end of the one before it, a new line from the start of
  // the old one.
  Common::Point start;
  // Where it leaves the line and the pen.
  Common::Point line, end;
};

}  // namespace flx::PDF
