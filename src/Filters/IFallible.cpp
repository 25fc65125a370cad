/*
 * Walks from a filter down through those attached to it and questions the ones that implement
 * IFallible, stopping at the first that says yes; other filters are passed over.
 */
#include "Filters/IFallible.h"

#include "Filters/Filter.h"

namespace flx::Filters {
namespace {

bool HasAny(const Filter& chain, bool (IFallible::*fault)() const) {
  for (const Filter* filter = &chain; filter; filter = filter->GetAttachedFilter()) {
    const auto* const fallible = dynamic_cast<const IFallible*>(filter);
    if (fallible && (fallible->*fault)()) return true;
  }
  return false;
}

}  // namespace

bool HasFailed(const Filter& chain) { return HasAny(chain, &IFallible::HasFailed); }
bool IsCutOff(const Filter& chain) { return HasAny(chain, &IFallible::IsCutOff); }

}  // namespace flx::Filters
