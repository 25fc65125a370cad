#pragma once
#include <functional>

namespace flx {
class UString;
}

namespace flx::Filters {
class FilterWriter;

// Lets `write` fill a new version of the file. The old one stays whole unless all data could be written; only
// devices are written as it comes.
void WriteWholeFile(const UString& path, const std::function<void(FilterWriter&)>& write);

}  // namespace flx::Filters
