/*
 * Checks the raw memory sources: allocators with a common interface, a buffer that switches its
 * source by size, and a pool that reuses buffers. Blocks are filled to their full size, so that a
 * block smaller than promised shows up, above all under a sanitizer.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>

#include "Common/Exception.h"
#include "Common/Memory/BasicAllocator.h"
#include "Common/Memory/LargeBuffer.h"
#include "Common/Memory/SlabAllocator.h"

namespace flx {
namespace {

// Takes one block from 8 to 2000 and down to 3 bytes. The caller passes the old size each time,
// and the smaller of both sizes must survive.
void ExpectKeepsWhatFits(BasicAllocator& allocator, const char* name) {
  auto* block = static_cast<char*>(allocator.Allocate(8));
  std::copy_n("abcdefgh", 8, block);
  block = static_cast<char*>(allocator.Reallocate(block, 8, 2000));
  ASSERT_NE(block, nullptr) << name;
  EXPECT_EQ(std::memcmp(block, "abcdefgh", 8), 0) << name;
  std::memset(block + 8, 'x', 1992);
#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)
  // Too large for any address space. The sanitizers end the program for that.
  EXPECT_EQ(allocator.Reallocate(block, 2000, SIZE_MAX / 2), nullptr) << name;
#endif
  // Where the oversized request above ran, it must have left the old block alive, as it is used
  // again here.
  block = static_cast<char*>(allocator.Reallocate(block, 2000, 3));
  ASSERT_NE(block, nullptr) << name;
  EXPECT_EQ(std::memcmp(block, "abc", 3), 0) << name;
  allocator.Free(block);
}

TEST(BasicAllocator, ReallocateKeepsWhatFits) {
  AlignedAllocator<16> aligned16;
  AlignedAllocator<64> aligned64;
  SlabAllocator slabs(64);
  ExpectKeepsWhatFits(GlobalAllocator(), "Mallocator");
  ExpectKeepsWhatFits(aligned16, "AlignedAllocator<16>");
  ExpectKeepsWhatFits(aligned64, "AlignedAllocator<64>");
  ExpectKeepsWhatFits(slabs, "SlabAllocator");
  void* block = aligned64.Allocate(1);
  EXPECT_EQ(reinterpret_cast<std::uintptr_t>(block) % 64, 0U);
  aligned64.Free(block);
}

TEST(SlabAllocator, PacksBlocksAndGrows) {
  SlabAllocator slabs(4096);
  auto* first = static_cast<char*>(slabs.Allocate(3));
  // Three bytes take up eight, so the next block starts 8 bytes on.
  EXPECT_EQ(static_cast<char*>(slabs.Allocate(3)), first + 8);
  for (std::size_t size : {4064UL, 1UL, 5000UL, 100UL}) std::memset(slabs.Allocate(size), 1, size);
  EXPECT_THROW(slabs.Allocate(0xFFFFFFF5), Common::BadAllocException);
  // Rounding this up to a multiple of 8 would wrap to 0 and seem to fit.
  EXPECT_THROW(slabs.Allocate(SIZE_MAX), Common::BadAllocException);
}

TEST(LargeBuffer, TakesPagesFromTheLimitOn) {
  Common::LargeBuffer buffer(5000);
  for (std::uint64_t size : {4999U, 5000U, 100000U, 10U}) {
    buffer.Allocate(size);
    EXPECT_EQ(buffer.Size(), size);
    std::memset(buffer.Data(), 1, size);
  }
  // A request for 0 bytes leaves the buffer as it was, still with size 10.
  buffer.Allocate(0);
  EXPECT_EQ(buffer.Size(), 10U);
  try {
    buffer.Allocate(1ULL << 60);
    ADD_FAILURE();
  } catch (const Common::BadAllocException& e) {
    EXPECT_EQ(e.GetCondition(), "failed to allocate");
    EXPECT_EQ(e.GetMessage(), "Bad Allocation");
    EXPECT_EQ(e.GetCode(), 0xFFFFFFFFU);
  }
  // The failed request has also given up the earlier memory.
  EXPECT_EQ(buffer.Data(), nullptr);
  EXPECT_EQ(buffer.Size(), 0U);
}

TEST(LargeBufferPool, HandsOutTheBestFit) {
  Common::LargeBufferPool pool;
  const std::uint8_t* small = pool.Acquire(8192).data();
  const std::uint8_t* large = pool.Acquire(16000).data();
  const std::uint8_t* larger = pool.Acquire(30000).data();
  pool.RecycleAll();
  // 9000 does not fit into 8192, and of the two free buffers that can hold it the smaller is
  // taken.
  const auto fit = pool.Acquire(9000);
  EXPECT_EQ(fit.data(), large);
  EXPECT_EQ(fit.size(), 9000U);
  EXPECT_EQ(pool.Acquire(100).data(), small);
  EXPECT_EQ(pool.Acquire(30001).data(), larger) << "the rounded size has room";
  pool.RecycleAll();
  const auto grown = pool.Acquire(100000);
  std::memset(grown.data(), 1, grown.size());
  // The request for 100000 must not have used up this buffer, whose 16000 bytes were rounded up to
  // at least 16384.
  EXPECT_EQ(pool.Acquire(16384).data(), large);
  pool.RecycleAll();
  pool.ReleaseAll();
  const auto again = pool.Acquire(50);
  std::memset(again.data(), 1, again.size());
  EXPECT_THROW(pool.Acquire(~0ULL), Common::BadAllocException);
  // The pool must still work after a refused request.
  pool.RecycleAll();
  EXPECT_EQ(pool.Acquire(5).size(), 5U);
}

}  // namespace
}  // namespace flx
