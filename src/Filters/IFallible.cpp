#include "Filters/IFallible.h"

#include "Filters/Filter.h"

namespace flx::Filters {

bool HasFailed(const Filter& chain) {
  for (const Filter* filter = &chain; filter; filter = filter->GetAttachedFilter()) {
    const auto* const fallible = dynamic_cast<const IFallible*>(filter);
    if (fallible && fallible->HasFailed()) return true;
  }
  return false;
}

}  // namespace flx::Filters
