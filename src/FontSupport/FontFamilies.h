#pragma once
#include <optional>
#include <string_view>

// What the names of font families tell. Case doesn't count in them.
namespace flx::FontSupport {

bool IsSerifFamily(std::string_view family);
// Whether text in Chinese, Japanese or Korean has serifs when the family is named for it.
bool HasEastAsianSerifs(std::string_view family);
bool IsSansFamily(std::string_view family);
bool IsFixedWidthFamily(std::string_view family);

// The family that has the same letters, in another weight or with more signs: "Calibri" for "Calibri Light".
// All others stay.
std::string_view FindRootFamily(std::string_view family);

// The free family that stands in for a well-known one. Empty for all others.
std::string_view FindFreeFamily(std::string_view family);

// Above and below the baseline, in font sizes.
struct LineHeights {
  double above = 0, below = 0;
};
// Of a family whose usual substitutes have higher lines than itself. None for all others.
std::optional<LineHeights> FindLineHeights(std::string_view family);

}  // namespace flx::FontSupport
