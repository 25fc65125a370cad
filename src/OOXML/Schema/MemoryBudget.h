#pragma once
#include <cstdint>

#include "OOXML/OOXMLException.h"

namespace flx::OOXML {

// What the parts of one package may take in memory, unpacked and parsed: an archive of some kilobytes can
// hold gigabytes.
class MemoryBudget {
public:
  void Charge(std::uint64_t size) {
    FLX_CHECK_AS(OOXMLBadDocxException, size <= m_left, "The document is too large");
    m_left -= size;
  }

private:
  std::uint64_t m_left = std::uint64_t{1} << 30;
};

}  // namespace flx::OOXML
