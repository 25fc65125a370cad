/*
 * Turns a stream of relationships into a list and picks entries from such a list by type. Entries
 * without a target or type are passed over. Internal targets come out as full part names, so a
 * caller can look them up without knowing which part they came from. Filtering copies the matches
 * and keeps their order.
 */
#include "XPS/PackageRelationship.h"

#include <algorithm>
#include <iterator>

#include "Filters/Filter.h"
#include "XPS/URI.h"
#include "XPS/XPSXMLParser.h"
#include "ZIP/FileEntry.h"

namespace flx::xps {

std::vector<PackageRelationship> ReadRelationships(std::unique_ptr<Filters::Filter> stream,
                                                   const std::string& part_name,
                                                   PackageAllowance& allowance) {
  std::vector<PackageRelationship> relationships;
  if (!stream) return relationships;
  XPSXMLParser reader(*stream, part_name, &allowance);
  if (!reader.Advance() || !reader.IsElement(XPSXMLParser::e_relationships, "Relationships"))
    return relationships;
  for (ChildElements children(reader); children.Next();) {
    const char* const target = reader.GetAttribute("Target");
    const char* const type = reader.GetAttribute("Type");
    if (!reader.IsElement(XPSXMLParser::e_relationships, "Relationship") || !target || !type) continue;
    const char* const id = reader.GetAttribute("Id");
    const char* const mode = reader.GetAttribute("TargetMode");
    // A missing mode means internal, and the case of the mode doesn't matter. Other text, even an
    // empty one, makes the target external, and then it isn't resolved as a part name.
    const bool is_external = mode && Filters::zip::ToLowerName(mode) != "internal";
    relationships.push_back(
        {id ? id : "", type, is_external ? target : ResolvePartName(part_name, target), is_external});
  }
  return relationships;
}

std::vector<PackageRelationship> FilterByType(const std::vector<PackageRelationship>& relationships,
                                              std::string_view type, std::string_view other_type) {
  std::vector<PackageRelationship> result;
  std::copy_if(relationships.begin(), relationships.end(), std::back_inserter(result),
               [=](const PackageRelationship& relationship) {
                 // An empty other type must match nothing, or entries whose own type is empty
                 // would be picked too.
                 return relationship.type == type || (!other_type.empty() && relationship.type == other_type);
               });
  return result;
}

}  // namespace flx::xps
