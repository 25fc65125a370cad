#pragma once

namespace flx::Filters {
class Filter;

// A decoder whose data end where they are damaged, as if there were no more.
class IFallible {
public:
  virtual bool HasFailed() const = 0;
  // Whether the data stopped before their end, though all of them were sound.
  virtual bool IsCutOff() const { return false; }

protected:
  ~IFallible() = default;
};

// Whether damage has ended the data of a filter down the chain, as far as they were read.
bool HasFailed(const Filter& chain);
// Whether the data of one stopped before their end. That only a checksum is missing doesn't count.
bool IsCutOff(const Filter& chain);

}  // namespace flx::Filters
