#pragma once
#include <cstdint>

#include "Common/Memory/FlexVector.h"

namespace flx {

// A set of numbers in a hash table that is at most half full.
class UInt32Set {
public:
  explicit UInt32Set(std::uint32_t expected_count = 0);

  void Insert(std::uint32_t key);
  // Appends the keys in no particular order and returns how many there are.
  std::uint32_t GetKeys(FlexVector<std::uint32_t>& keys) const;

private:
  struct Slot {
    std::uint32_t key;
    bool is_used;
  };

  // The slot that holds the key or has room for it.
  Slot& FindSlot(std::uint32_t key);
  void Rebuild();

  FlexVector<Slot> m_slots;  // None, or a power of two.
  std::uint32_t m_count = 0;
};

}  // namespace flx
