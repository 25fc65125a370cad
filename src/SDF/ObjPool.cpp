#include <algorithm>
#include <array>
#include <bit>
#include <mutex>
#include <new>
#include <utility>
#include <vector>

#include "Platform/Memory.h"
#include "SDF/Obj.h"
#include "SDF/ObjWatch.h"

// Small blocks in size classes of 8 bytes. Each thread serves itself from lists of its own and exchanges
// whole lists with the other threads. Memory stays in the pool for the next document.
namespace flx::SDF {

namespace {

// The address sanitizer sees mistakes only in blocks of the general allocator. Each compiler has its own way
// to tell that it is there.
#ifndef __has_feature
#define __has_feature(feature) 0
#endif
#if defined(__SANITIZE_ADDRESS__) || __has_feature(address_sanitizer)
constexpr std::size_t s_largest_block = 0;
#else
constexpr std::size_t s_largest_block = 128;
#endif
constexpr std::size_t s_granule = 8;
constexpr std::size_t s_class_count = s_largest_block / s_granule + 1;
constexpr std::size_t s_blocks_per_list = 256;
// Small documents need few blocks of each size.
constexpr std::size_t s_blocks_in_first_list = 32;

struct FreeBlock {
  FreeBlock* next;
};

std::size_t GetClass(std::size_t size) { return (size + s_granule - 1) / s_granule; }

// Memory that is never given back. Pages cost less when the system hands over many at once, so the slabs grow
// with the pool.
class Slabs {
public:
  std::byte* Take(std::size_t size) {
    if (size > m_room) AddSlab();
    m_room -= size;
    return std::exchange(mp_next, mp_next + size);
  }

private:
  void AddSlab() {
    constexpr std::size_t smallest = 64 << 10, largest = 2 << 20;
    static_assert(s_largest_block * s_blocks_per_list <= smallest);
    const std::size_t size = std::clamp(std::bit_floor(m_total_size / 8), smallest, largest);
    void* const slab = Platform::MapDenseMemory(size);
    if (!slab) throw std::bad_alloc();
    mp_next = static_cast<std::byte*>(slab);
    m_room = size;
    m_total_size += size;
  }

  std::byte* mp_next = nullptr;
  std::size_t m_room = 0, m_total_size = 0;
};

// Full lists that no thread holds.
class SharedLists {
public:
  void Put(std::size_t size_class, FreeBlock* list) {
    const std::lock_guard lock(m_mutex);
    m_lists[size_class].push_back(list);
  }

  FreeBlock* Take(std::size_t size_class) {
    std::unique_lock lock(m_mutex);
    if (std::vector<FreeBlock*>& lists = m_lists[size_class]; !lists.empty()) {
      FreeBlock* const list = lists.back();
      lists.pop_back();
      return list;
    }
    const std::size_t block_size = size_class * s_granule,
                      block_count =
                          std::min(s_blocks_in_first_list << m_list_counts[size_class], s_blocks_per_list);
    if (block_count < s_blocks_per_list) ++m_list_counts[size_class];
    std::byte* const memory = m_slabs.Take(block_size * block_count);
    lock.unlock();
    FreeBlock* list = nullptr;
    for (std::size_t i = block_count; i-- > 0;) list = ::new (memory + i * block_size) FreeBlock{list};
    return list;
  }

private:
  std::mutex m_mutex;
  Slabs m_slabs;
  std::array<std::vector<FreeBlock*>, s_class_count> m_lists;
  // Of the short ones.
  std::array<unsigned, s_class_count> m_list_counts = {};
};

SharedLists& GetSharedLists() {
  // Never destroyed: objects with static lifetime may still be deleted at the very end.
  static auto* const lists = new SharedLists;
  return *lists;
}

// Plain data, so that it still works for objects that are deleted while the thread ends.
struct ThreadLists {
  struct Class {
    FreeBlock* blocks;
    // At least as many as there are blocks: lists of ended threads may be short.
    std::size_t count;
    // A full list kept back, so that a thread at the edge doesn't exchange lists all the time.
    FreeBlock* spare;
  };
  Class classes[s_class_count];
  bool is_returning;
};
thread_local constinit ThreadLists s_thread_lists{};

struct ReturnLists {
  ~ReturnLists() {
    for (std::size_t i = 0; i < s_class_count; ++i) {
      ThreadLists::Class& own = s_thread_lists.classes[i];
      if (own.blocks) GetSharedLists().Put(i, own.blocks);
      if (own.spare) GetSharedLists().Put(i, own.spare);
      own = {};
    }
  }
};

void ReturnListsAtThreadEnd() {
  thread_local const ReturnLists return_lists;
  s_thread_lists.is_returning = true;
}

void* Allocate(ThreadLists::Class& own, std::size_t size_class) {
  if (!own.blocks) {
    if (!s_thread_lists.is_returning) ReturnListsAtThreadEnd();
    own.blocks = own.spare ? own.spare : GetSharedLists().Take(size_class);
    own.spare = nullptr;
    own.count = s_blocks_per_list;
  }
  FreeBlock* const block = own.blocks;
  own.blocks = block->next;
  --own.count;
  return block;
}

void Free(ThreadLists::Class& own, std::size_t size_class, void* memory) {
  if (own.count == s_blocks_per_list) {
    if (!s_thread_lists.is_returning) ReturnListsAtThreadEnd();
    if (own.spare) GetSharedLists().Put(size_class, own.spare);
    own.spare = own.blocks;
    own.blocks = nullptr;
    own.count = 0;
  }
  own.blocks = ::new (memory) FreeBlock{own.blocks};
  ++own.count;
}

}  // namespace

void* Obj::operator new(std::size_t size) {
  if (size > s_largest_block) return ::operator new(size);
  const std::size_t size_class = GetClass(size);
  return Allocate(s_thread_lists.classes[size_class], size_class);
}

void Obj::operator delete(void* memory, std::size_t size) {
  if (!memory) return;
  ObjWatch::MarkGone(memory);
  if (size > s_largest_block) return ::operator delete(memory);
  const std::size_t size_class = GetClass(size);
  Free(s_thread_lists.classes[size_class], size_class, memory);
}

}  // namespace flx::SDF
