#pragma once
#include <cstddef>
#include <cstdint>
#include <span>

// Decoding of image rows whose bytes are differences to their neighbours.
namespace flx::Filters {

// Adds to each byte, or big-endian 16-bit sample, the decoded one that lies this many places to the left.
void AddLeftBytes(std::span<std::uint8_t> row, std::size_t distance);
void AddLeftShorts(std::span<std::uint8_t> row, std::size_t distance);

// Undoes the PNG filter of the type: 1 Sub, 2 Up, 3 Average, 4 Paeth. Any other leaves the row as it is.
void UndoPNGFilter(int type, std::span<std::uint8_t> row, const std::uint8_t* row_above,
                   std::size_t bytes_per_pixel);

}  // namespace flx::Filters
