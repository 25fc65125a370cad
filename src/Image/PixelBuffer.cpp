/*
 * Allocates memory for samples and makes filters that share it. Both kinds of allocation first let
 * go of the old memory, and on failure leave the buffer empty.
 */
#include "Image/PixelBuffer.h"

#include "Common/Memory/ZeroedArray.h"
#include "Platform/IsolatedCall.h"
#include "Platform/Memory.h"

namespace flx::Img {

namespace {

constexpr std::uint64_t s_largest_size = 0x7FFFFFFF;

}  // namespace

bool PixelBuffer::Allocate(std::uint64_t size) {
  *this = {};
  if (size > s_largest_size) return false;
  m_bytes = MakeZeroedArray<std::uint8_t>(size);
  m_size = m_bytes ? size : 0;
  if (m_bytes) Platform::ExpectDenseUse(m_bytes.get(), size);
  return m_bytes != nullptr;
}

bool PixelBuffer::AllocateShared(std::uint64_t size) {
  *this = {};
  if (size > s_largest_size) return false;
  m_bytes = Platform::AllocateShared(size);
  m_size = m_bytes ? size : 0;
  return m_bytes != nullptr;
}

std::unique_ptr<Filters::Filter> PixelBuffer::CreateFilter() const {
  // The span is made with the current size, so a later Truncate doesn't reach this filter.
  return std::make_unique<SharedBytesFilter>(m_bytes, std::span<const std::uint8_t>(m_bytes.get(), m_size));
}

}  // namespace flx::Img
