#pragma once
#include <cstdint>
#include <memory>
#include <span>

#include "Filters/IO/ExtBufInputFilter.h"

namespace flx::Img {

// Reads bytes that it keeps alive.
class SharedBytesFilter final : public Filters::ExtBufInputFilter {
public:
  SharedBytesFilter(std::shared_ptr<const void> owner, std::span<const std::uint8_t> bytes)
      : ExtBufInputFilter(bytes), m_owner(std::move(owner)) {}

private:
  std::shared_ptr<const void> m_owner;
};

// The decoded samples of an image. Its filters share the memory, so nobody may change it once there is one.
class PixelBuffer {
public:
  // Zeros. Sizes come from file headers: pages that are never written take no memory, and false means that
  // there is none or that no image may be so large.
  [[nodiscard]] bool Allocate(std::uint64_t size);
  // The same for a decoder in a process of its own.
  [[nodiscard]] bool AllocateShared(std::uint64_t size);
  // Drops the end.
  void Truncate(std::size_t size) { m_size = size; }

  std::span<std::uint8_t> Bytes() { return {m_bytes.get(), m_size}; }
  std::unique_ptr<Filters::Filter> CreateFilter() const;

private:
  std::shared_ptr<std::uint8_t[]> m_bytes;
  std::size_t m_size = 0;
};

}  // namespace flx::Img
