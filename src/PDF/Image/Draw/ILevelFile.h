#pragma once
#include <cstdint>
#include <span>

namespace flx::PDF {

// Holds the levels of a CachedImage in the place of memory. They are copied a band at a time: a mapping would
// take a fault for each page, which costs more than decoding most images.
class ILevelFile {
public:
  // Stays in the processor's cache, and is worth a call of the system.
  static constexpr std::uint64_t s_band_size = 64 << 10;

  virtual ~ILevelFile() = default;

  // Both are false when they fail.
  virtual bool Write(std::uint64_t offset, std::span<const std::uint8_t> bytes) = 0;
  virtual bool Read(std::uint64_t offset, std::span<std::uint8_t> bytes) = 0;
};

}  // namespace flx::PDF
