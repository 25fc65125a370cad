#pragma once
#include <algorithm>
#include <cstddef>
#include <cstdlib>
#include <memory>

namespace flx {

struct FreeMemory {
  void operator()(void* memory) const { std::free(memory); }
};

// Zeros, which take no memory until somebody writes there. For sizes that come from files.
template <class Number>
using ZeroedArray = std::unique_ptr<Number[], FreeMemory>;

// Null when there is no memory.
template <class Number>
ZeroedArray<Number> MakeZeroedArray(std::size_t count) {
  return ZeroedArray<Number>(
      static_cast<Number*>(std::calloc(std::max<std::size_t>(count, 1), sizeof(Number))));
}

}  // namespace flx
