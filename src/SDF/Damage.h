#pragma once
#include <cstdint>

#include "Common/Exception.h"
#include "Filters/IO/BlockInputFilter.h"

namespace flx::SDF {

// Does work that a damaged document may cut short, and goes on then. A lack of memory and a file that can't
// be read are no damage: those failures pass. The work must not write to files. False when it was cut short.
template <class Function>
bool SkipDamage(const Function& work) {
  const std::uint64_t failed_reads = Filters::BlockInputFilter::CountFailedReads();
  try {
    work();
    return true;
  } catch (const Common::BadAllocException&) {
    throw;
  } catch (const Common::Exception&) {
    if (Filters::BlockInputFilter::CountFailedReads() != failed_reads) throw;
    return false;
  }
}

}  // namespace flx::SDF
