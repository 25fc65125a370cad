/*
 * Maps private anonymous memory, and asks for large pages where a range can hold them. Both dense
 * functions first find the next 2 MB boundary; MapDenseMemory maps enough to make its result start
 * at one, while ExpectDenseUse leaves the range where it is.
 */
#include "Platform/Memory.h"

#include <sys/mman.h>
#include <unistd.h>

namespace flx::Platform {

namespace {

constexpr std::uint64_t s_large_page = 2 << 20;

void* Map(std::uint64_t num_bytes, int flags) {
  void* address =
      mmap(nullptr, num_bytes, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS | flags, -1, 0);
  return address == MAP_FAILED ? nullptr : address;
}

}  // namespace

std::uint64_t GetPageSize() noexcept {
  static const auto size = static_cast<std::uint64_t>(sysconf(_SC_PAGESIZE));
  return size;
}

void* MapMemory(std::uint64_t num_bytes) noexcept { return Map(num_bytes, 0); }

void* MapDenseMemory(std::uint64_t num_bytes) noexcept {
  constexpr std::uint64_t page = 4096;
  if (num_bytes < s_large_page) return Map(num_bytes, MAP_POPULATE);
  // Large pages must be aligned: map too much, and give both ends back.
  const std::uint64_t size = (num_bytes + page - 1) / page * page;
  auto* const mapped = static_cast<std::uint8_t*>(MapMemory(size + s_large_page));
  if (!mapped) return nullptr;
  // The distance up to the next boundary: an address 4 KB below one gives 4096, an aligned one 0.
  const std::uint64_t head = -reinterpret_cast<std::uintptr_t>(mapped) % s_large_page;
  if (head > 0) munmap(mapped, head);
  // Never empty, since head is less than a large page.
  munmap(mapped + head + size, s_large_page - head);
  madvise(mapped + head, size, MADV_HUGEPAGE);
  return mapped + head;
}

void ExpectDenseUse(void* address, std::uint64_t num_bytes) noexcept {
  const std::uint64_t head = -reinterpret_cast<std::uintptr_t>(address) % s_large_page;
  // Needs one whole large page after the boundary: of 4 MB with a head of 1 MB, 2 MB are advised.
  if (num_bytes < head + s_large_page) return;
  madvise(static_cast<std::uint8_t*>(address) + head, (num_bytes - head) / s_large_page * s_large_page,
          MADV_HUGEPAGE);
}

void UnmapMemory(void* address, std::uint64_t num_bytes) noexcept { munmap(address, num_bytes); }

}  // namespace flx::Platform
