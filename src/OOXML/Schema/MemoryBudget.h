#pragma once
#include <cstdint>

#include "OOXML/OOXMLException.h"

namespace flx::OOXML {

// What the parts of one package may take in memory, unpacked and parsed: an archive of some kilobytes can
// hold gigabytes. The densest honest documents, tables of hundreds of pages, take 370 bytes for each that is
// stored.
class MemoryBudget {
public:
  explicit MemoryBudget(std::uint64_t archive_size = 0) : m_left(s_least_room + archive_size * 1000) {}

  void Charge(std::uint64_t size) {
    FLX_CHECK_AS(OOXMLBadDocxException, size <= m_left, "The document is too large");
    m_left -= size;
  }

private:
  static constexpr std::uint64_t s_least_room = 500'000'000;

  std::uint64_t m_left;
};

}  // namespace flx::OOXML
