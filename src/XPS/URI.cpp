/*
 * Resolves references between parts and tells links that have a scheme from references within the
 * package.
 */
#include "XPS/URI.h"

#include <algorithm>

#include "ZIP/OPC.h"

namespace flx::xps {

std::string ResolvePartName(std::string_view part_name, std::string_view reference) {
  return "/" + opc::ResolvePartName(opc::GetPartDirectory(part_name), reference);
}

bool HasScheme(std::string_view reference) {
  const auto is_letter = [](char c) { return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z'); };
  const auto end = std::find_if_not(reference.begin(), reference.end(), [&](char c) {
    return is_letter(c) || (c >= '0' && c <= '9') || c == '+' || c == '-' || c == '.';
  });
  // "mailto:a" has a scheme. "Pages/a:b" has none, since the slash stops the search before the
  // colon, and neither has "1a:b", since a letter must come first.
  return end != reference.begin() && end != reference.end() && *end == ':' && is_letter(reference.front());
}

}  // namespace flx::xps
