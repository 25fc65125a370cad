#pragma once
#include <cstdint>

#include "Common/Exception.h"

namespace flx::xps {

// A small archive can unfold to millions of elements, and what is made of each takes time. This bounds each
// page, and what all take together by the size of the archive. It counts in units of some ten nanoseconds.
//
// The densest honest pages take 15 to 30 million: a sheet full of codes with a path for each module, or a
// scan of 600 dpi whose samples have to be packed anew. Sheets of codes make eighty of each byte of the
// archive.
//
// What is beyond it has no right result: as when memory runs out, the whole work fails, not just an element.
class PackageAllowance {
public:
  explicit PackageAllowance(std::uint64_t archive_size)
      : m_left(s_least_room + archive_size * s_room_for_byte),
        m_page_room(s_least_room + archive_size * s_page_room_for_byte),
        m_kept_left(s_least_kept + archive_size * s_kept_for_byte) {}

  void BeginPage() { m_page_left = m_page_room; }

  // For an element with so many characters in its attributes.
  void SpendOnElement(std::uint64_t text_size) { Spend(s_element_size + text_size); }
  // For an element inside a visual, which stays in memory.
  void SpendOnKeptElement() { Spend(550); }
  // For a group, a mask or the like, which becomes an object of the document.
  void SpendOnForm() { Spend(2500); }
  // For pages that a document lists, and so has. Each stands for some elements of the result.
  void SpendOnPages(std::uint64_t count) { Spend(count * 4 * s_element_size); }
  // For images and the like, which are read whole.
  void SpendOnBytes(std::uint64_t size) { Spend(size); }
  // For fonts, which also stay in memory.
  void SpendOnKeptBytes(std::uint64_t size) { Take(m_kept_left, size); }
  // For the bytes of an image's samples, which only pass by.
  void SpendOnSamples(std::uint64_t size) { Spend(size / 4); }
  // For those that the document gets as the file packs them.
  void SpendOnPackedSamples(std::uint64_t size) { Spend(size / 64); }
  // For numbers, stops and elements of a resource that is written out once more.
  void SpendOnRepeated(std::uint64_t count) { Spend(count * 6); }
  bool IsUsedUp() const { return m_is_used_up; }
  bool HasRoomForElements(std::uint64_t count) const { return count <= m_left / s_element_size; }

private:
  static constexpr std::uint64_t s_least_room = 300'000'000, s_room_for_byte = 750, s_element_size = 200;
  // A page stays in memory until it is written.
  static constexpr std::uint64_t s_page_room_for_byte = 250;
  static constexpr std::uint64_t s_least_kept = 96'000'000, s_kept_for_byte = 64;

  void Spend(std::uint64_t size) {
    Take(m_page_left, size);
    Take(m_left, size);
  }
  void Take(std::uint64_t& left, std::uint64_t size) {
    m_is_used_up |= size > left;
    FLX_CHECK_AS(Common::BadAllocException, !m_is_used_up, "The package holds too much for its size");
    left -= size;
  }

  std::uint64_t m_left, m_page_room, m_page_left = m_page_room, m_kept_left;
  bool m_is_used_up = false;
};

}  // namespace flx::xps
