#pragma once
#include <string>
#include <string_view>

namespace flx::xps {

// The part that a reference in another part's markup means. Part names begin with "/".
std::string ResolvePartName(std::string_view part_name, std::string_view reference);

// Whether a link leads out of the package.
bool HasScheme(std::string_view reference);

}  // namespace flx::xps
