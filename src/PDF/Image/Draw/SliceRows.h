#pragma once
#include <cstdint>

namespace flx::Common {
class Matrix2D;
}

namespace flx::PDF::parallel_pipeline {

// How many rows of an image to decode at a time: a multiple of 2^level, of about the unit in bytes, but
// enough for the rows that one device pixel covers. The matrix maps the unit square to the device; the factor
// limits what it demands.
std::uint64_t GetRowsPerSlice(std::uint64_t total_size, std::uint64_t height, unsigned level,
                              std::uint64_t unit, const Common::Matrix2D& matrix, double factor);

}  // namespace flx::PDF::parallel_pipeline
