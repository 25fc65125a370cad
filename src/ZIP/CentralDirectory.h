#pragma once
#include <cstdint>

namespace flx::Filters {
class Filter;
}

namespace flx::Filters::zip {

// Where an archive keeps its directory.
struct CentralDirectory {
  std::uint64_t offset = 0;
  std::uint64_t entry_count = 0;
  bool is_zip64 = false;
};

CentralDirectory FindCentralDirectory(Filter& archive);

}  // namespace flx::Filters::zip
