#pragma once
#include <string_view>

// What the names of font families tell. Case doesn't count in them.
namespace flx::FontSupport {

bool IsSerifFamily(std::string_view family);
bool IsSansFamily(std::string_view family);
bool IsFixedWidthFamily(std::string_view family);

// The family that has the same letters, in another weight or with more signs: "Calibri" for "Calibri Light".
// All others stay.
std::string_view FindRootFamily(std::string_view family);

// The free family that stands in for a well-known one. Empty for all others.
std::string_view FindFreeFamily(std::string_view family);

}  // namespace flx::FontSupport
