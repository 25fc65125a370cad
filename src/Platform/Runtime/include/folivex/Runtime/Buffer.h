#pragma once
#include <cstddef>
#include <cstdint>
#include <span>
#include <utility>
#include <vector>

#include <folivex/Runtime/Object.h>

namespace folivex {

// Bytes that several objects can share without copies. Made by Make<Buffer>(...).
class Buffer final : public Object {
public:
  Buffer() = default;
  explicit Buffer(std::size_t size) : m_bytes(size) {}
  explicit Buffer(std::vector<std::uint8_t> bytes) noexcept : m_bytes(std::move(bytes)) {}
  explicit Buffer(std::span<const std::uint8_t> bytes) : m_bytes(bytes.begin(), bytes.end()) {}

  std::size_t GetSize() const noexcept { return m_bytes.size(); }
  // Keep a Ref to the buffer while you use them.
  std::span<std::uint8_t> GetBytes() noexcept { return m_bytes; }
  // Leaves the buffer empty.
  std::vector<std::uint8_t> Take() noexcept { return std::exchange(m_bytes, {}); }

private:
  std::vector<std::uint8_t> m_bytes;
};

}  // namespace folivex
