#pragma once
#include <cstdint>

namespace flx::Filters {

// A decoder of data that tell their own size, which may not be what the file says of them. It delivers rows
// with a byte for each component. Ask before reading.
class IRasterDecoder {
public:
  struct Layout {
    std::uint32_t width, height, components;
  };

  // Of the whole picture. Throws when the data are damaged.
  virtual Layout GetLayout() = 0;
  // Decodes at half the width and height, rounded up, at most this many times over, which saves most of the
  // work. Returns how many times it will.
  virtual int Reduce(int halvings) = 0;

protected:
  ~IRasterDecoder() = default;
};

}  // namespace flx::Filters
