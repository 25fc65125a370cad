#pragma once
#include <cstddef>
#include <cstdint>
#include <span>

#include "Filters/Codecs/FlatePacking.h"

namespace flx::Filters::PNG {

// Packs the pixels of a whole picture, rows of row_size bytes behind one unused byte each, as the data of a
// PNG file. The rows are filtered where that makes the picture smaller: it does for photographs, but not for
// text.
PackedBytes PackRows(std::span<std::uint8_t> rows, std::size_t row_size, std::size_t bytes_per_pixel);

}  // namespace flx::Filters::PNG
