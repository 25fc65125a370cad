/*
 * Checks that a buffer starts at its alignment, passes its memory on when moved, and ends up empty
 * after a size it cannot allocate.
 */
#include "Common/Memory/AlignedBuffer.h"

#include <gtest/gtest.h>

#include <cstring>

#include "Common/Exception.h"

namespace flx {
namespace {

template <std::uint32_t alignment>
void ExpectAligned() {
  for (std::uint32_t size : {1U, 15U, 16U, 64U, 1000U, 1U << 20}) {
    AlignedBuffer<alignment> buffer(size);
    ASSERT_NE(buffer.Data(), nullptr);
    EXPECT_EQ(reinterpret_cast<std::uintptr_t>(buffer.Data()) % alignment, 0U) << size;
    EXPECT_EQ(buffer.Size(), size);
    // Writing the whole range lets a memory checker notice a block that is shorter than Size()
    // claims.
    std::memset(buffer.Data(), 7, size);
  }
}

TEST(AlignedBuffer, StartsAtAMultipleOfTheAlignment) {
  ExpectAligned<16>();
  ExpectAligned<64>();
}

TEST(AlignedBuffer, HandsItsMemoryOn) {
  AlignedBuffer<16> buffer(5);
  std::uint8_t* data = buffer.Data();
  AlignedBuffer<16> other(9);
  // The move hands over the pointer itself, so addresses taken before it stay valid.
  other = std::move(buffer);
  EXPECT_EQ(other.Data(), data);
  EXPECT_EQ(other.Size(), 5U);
  other.Allocate(0);
  EXPECT_EQ(other.Data(), nullptr);
  EXPECT_EQ(other.Size(), 0U);
}

TEST(AlignedBufferHostile, RefusesSizesAbove32Bits) {
  // 0xFFFFFFF1 fits in 32 bits, but adding 15 bytes for alignment wraps it to 0; 0x100000001 would
  // be cut to 1.
  for (std::uint64_t size : {0xFFFFFFF1ULL, 0x100000001ULL, ~0ULL}) {
    AlignedBuffer<16> buffer(5);
    try {
      buffer.Allocate(size);
      ADD_FAILURE() << size;
    } catch (const Common::BadAllocException& e) {
      EXPECT_EQ(e.GetMessage(), "Bad Allocation");
      EXPECT_EQ(e.GetCondition(), "allocated_array == 0");
      EXPECT_EQ(e.GetFunction(), "Allocate(UInt32 num_bytes)");
      EXPECT_EQ(e.GetCode(), 0xFFFFFFFFU);
    }
    // The earlier 5 bytes are gone too: a failed Allocate leaves the buffer empty, not as it was.
    EXPECT_EQ(buffer.Data(), nullptr);
    EXPECT_EQ(buffer.Size(), 0U);
  }
}

}  // namespace
}  // namespace flx
