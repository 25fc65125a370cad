#pragma once
#include <algorithm>
#include <cstdint>

#include "Common/Exception.h"

namespace flx::xps {

// A small archive can unfold to millions of elements, and what is made of each takes memory and time. This
// bounds what is read of a package, by the size of its file. Honest markup becomes 25 times smaller at most.
class PackageAllowance {
public:
  explicit PackageAllowance(std::uint64_t archive_size)
      : m_room(std::max(s_least_room, archive_size * s_room_for_byte)) {}

  // For an element with so many characters in its attributes. Throws when that is too much.
  void SpendOnElement(std::uint64_t text_size) { Spend(s_element_size + text_size); }
  // For pages that a document lists, and so has. Each stands for some elements of the result.
  void SpendOnPages(std::uint64_t count) { Spend(count * 4 * s_element_size); }
  // For fonts, images and the like, which are read whole.
  void SpendOnBytes(std::uint64_t size) { Spend(size); }
  // For the bytes of an image's samples, which only pass by.
  void SpendOnSamples(std::uint64_t size) { Spend(size / 10); }
  bool IsUsedUp() const { return m_is_used_up; }

private:
  static constexpr std::uint64_t s_least_room = 96'000'000, s_room_for_byte = 64, s_element_size = 300;

  void Spend(std::uint64_t size) {
    m_is_used_up |= size > m_room;
    FLX_CHECK(!m_is_used_up, "The package holds too much for its size");
    m_room -= size;
  }

  std::uint64_t m_room;
  bool m_is_used_up = false;
};

}  // namespace flx::xps
