/*
 * Trips once large reads, each counted once, add up to over 32 times the furthest end.
 */
#include "SDF/Read/OverlapGuard.h"

#include <algorithm>

namespace flx::SDF {

void OverlapGuard::Add(std::uint32_t obj_num, std::uint64_t begin, std::uint64_t end) {
  constexpr std::uint64_t harmless_size = 1024, max_file_reads = 32;
  if (end <= begin + harmless_size) return;
  const std::lock_guard lock(m_mutex);
  if (!m_begins.emplace(obj_num, begin).second) return;
  m_total_size += end - begin;
  m_last_end = std::max(m_last_end, end);
  // With m_last_end at 1000 this takes 32032 bytes; multiplying instead could overflow.
  if (m_total_size / max_file_reads > m_last_end) m_has_tripped = true;
}

}  // namespace flx::SDF
