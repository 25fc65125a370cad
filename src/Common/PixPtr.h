#pragma once
#include <memory>

struct Pix;

namespace flx::Common {

struct PixDeleter {
  void operator()(Pix* pix) const;
};
// Owns an image of Leptonica.
using PixPtr = std::unique_ptr<Pix, PixDeleter>;

}  // namespace flx::Common
