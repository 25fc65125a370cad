#pragma once
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

// Leptonica's picture.
struct Pix;

namespace flx::Common {

struct PixDeleter {
  void operator()(Pix* pix) const;
};
using PixPtr = std::unique_ptr<Pix, PixDeleter>;

// From and to rows that each start with a new byte. Rows that are missing are 0. Throws when there is no
// memory for the picture.
PixPtr CreatePix(std::span<const std::uint8_t> rows, int width, int height, int depth);
std::vector<std::uint8_t> GetPixRows(Pix& pix);

// Turns bytes into bits by error diffusion: 1 for the low values.
std::vector<std::uint8_t> DitherToBits(std::span<const std::uint8_t> rows, int width, int height);

}  // namespace flx::Common
