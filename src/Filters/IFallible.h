#pragma once

namespace flx::Filters {
class Filter;

// A decoder whose data end where they are damaged, as if there were no more.
class IFallible {
public:
  virtual bool HasFailed() const = 0;

protected:
  ~IFallible() = default;
};

// Whether damage has ended the data of a filter down the chain, as far as they were read.
bool HasFailed(const Filter& chain);

}  // namespace flx::Filters
