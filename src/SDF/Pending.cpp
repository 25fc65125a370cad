/*
 * Refuses each of the three ways to save a document: the calls throw "pending" before they write
 * anything or look at their arguments.
 */
#include "Common/Exception.h"
#include "SDF/DocImpl.h"
namespace flx::SDF {
void DocImpl::Save(const UString&, std::uint32_t, ProgressMonitor*, const char*) {
  FLX_CHECK(false, "pending");
}
std::span<const std::uint8_t> DocImpl::Save(std::uint32_t, ProgressMonitor*, const char*) {
  FLX_CHECK(false, "pending");
}
void DocImpl::Save2(std::unique_ptr<Filters::Filter>, std::uint32_t, ProgressMonitor*, const char*) {
  FLX_CHECK(false, "pending");
}
}  // namespace flx::SDF
