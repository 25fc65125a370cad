#pragma once
#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>

namespace flx::Filters {

// Not filled with zeros first, since fresh memory costs more than packing does.
struct PackedBytes {
  std::span<const std::uint8_t> View() const { return {data.get(), size}; }

  std::unique_ptr<std::uint8_t[]> data;
  std::size_t size = 0;
};

// What FlateEncode makes, for data that are whole in memory: about as small, and much sooner done. Levels go
// from 0 to 12.
PackedBytes PackFlate(std::span<const std::uint8_t> bytes, int level);

// Fills the output, and returns how many bytes that took. 0 when the data are damaged, or hold less or more.
std::size_t UnpackFlate(std::span<const std::uint8_t> packed, std::span<std::uint8_t> output);

}  // namespace flx::Filters
