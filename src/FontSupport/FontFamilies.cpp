/*
 * Judges font families by their names alone, without looking at any font. Some functions search
 * the name for telling parts, others look it up in constant tables of substitutes and measures.
 * The kinds don't exclude each other: a name with both "arial" and "mono" in it is sans and
 * fixed-width, so the order in which a caller asks can matter.
 */
#include "FontSupport/FontFamilies.h"

#include <algorithm>
#include <initializer_list>
#include <utility>

#include "Common/Text/StringSlice.h"

namespace flx::FontSupport {

namespace {

bool Equals(std::string_view family, std::initializer_list<std::string_view> names) {
  return std::any_of(names.begin(), names.end(),
                     [&](std::string_view name) { return StringSlice::EqualsNoCase(family, name); });
}

bool Contains(std::string_view family, std::string_view part) {
  // Stops once the rest is shorter than the part, so each comparison is of equal lengths.
  for (; family.size() >= part.size(); family.remove_prefix(1)) {
    if (StringSlice::EqualsNoCase(family.substr(0, part.size()), part)) return true;
  }
  return false;
}

}  // namespace

bool IsSerifFamily(std::string_view family) {
  // "MS Sans Serif" contains "serif" but has none, hence the two exceptions. They don't apply to
  // names with "times" in them.
  return Contains(family, "times") || Equals(family, {"georgia", "garamond", "cambria"}) ||
         (Contains(family, "serif") && !Contains(family, "sans serif") && !Contains(family, "sans-serif"));
}

bool HasEastAsianSerifs(std::string_view family) {
  // The styles with serifs, as the names of most of their fonts have them.
  constexpr std::string_view styles[] = {"宋",    "明",    "楷",     "바탕",    "궁서",
                                         "명조",  "song",  "SimSun", "MingLi",  "Mincho",
                                         "KaiTi", "DFKai", "Batang", "Gungsuh", "Myeongjo"};
  return IsSerifFamily(family) ||
         std::any_of(std::begin(styles), std::end(styles),
                     [&](std::string_view style) { return Contains(family, style); });
}

bool IsSansFamily(std::string_view family) {
  constexpr std::string_view sans = " sans";
  // A bare "sans" counts only as the last word: "Open Sans" does, "Comic Sans MS" doesn't. The
  // size is compared first because the subtraction would wrap for a shorter name.
  return Contains(family, "helvetica") || Contains(family, "arial") || Equals(family, {"calibri"}) ||
         Contains(family, "sans serif") ||
         (family.size() >= sans.size() && Equals(family.substr(family.size() - sans.size()), {sans}));
}

bool IsFixedWidthFamily(std::string_view family) {
  // "DejaVu Sans Mono" counts, while "Monotype Corsiva" only starts alike.
  return Contains(family, "courier") || (Contains(family, "mono") && !Contains(family, "monotype")) ||
         Contains(family, "consolas");
}

std::string_view FindRootFamily(std::string_view family) {
  // The result is either a literal or a view of the caller's text, so it must not outlive that
  // text.
  for (const std::string_view root : {"Calibri", "Cambria"})
    if (StringSlice::EqualsNoCase(family.substr(0, root.size()), root)) return root;
  return family;
}

std::string_view FindFreeFamily(std::string_view family) {
  constexpr struct {
    std::string_view name;
    // Longer names that start so count too.
    bool is_start;
    std::string_view free_family;
  } substitutes[] = {{"Arial", true, "Liberation Sans"},    {"Calibri", false, "Open Sans"},
                     {"Verdana", false, "DejaVu Sans"},     {"Tahoma", false, "DejaVu Sans"},
                     {"Georgia", false, "TeXGyreTermes"},   {"Cambria", false, "Caladea"},
                     {"Garamond", false, "EB Garamond 12"}, {"Comic", true, "Comic Neue"},
                     {"WingDing", true, "OpenSymbol"}};
  for (const auto& substitute : substitutes) {
    // "Arial Black" is cut to "Arial" and matches, while "Verdana Pro" is compared whole and
    // doesn't. A name shorter than the entry stays as it is and differs.
    const std::string_view compared = substitute.is_start ? family.substr(0, substitute.name.size()) : family;
    if (StringSlice::EqualsNoCase(compared, substitute.name)) return substitute.free_family;
  }
  return {};
}

std::optional<LineHeights> FindLineHeights(std::string_view family) {
  constexpr std::pair<std::string_view, LineHeights> families[] = {
      {"Georgia", {0.917, 0.219}}, {"Times", {0.933, 0.216}}, {"Helvetica", {0.938, 0.212}}};
  // Web pages list several in one name.
  family = family.substr(0, family.find(';'));
  // The first name must match as a whole: "Times;serif" gets the heights of "Times", but "Times
  // New Roman" gets none.
  for (const auto& [name, heights] : families)
    if (StringSlice::EqualsNoCase(family, name)) return heights;
  return std::nullopt;
}

}  // namespace flx::FontSupport
