#pragma once
#include <memory>
#include <string>
#include <string_view>
#include <vector>

namespace flx::Filters {
class Filter;
}

namespace flx::xps {
class PackageAllowance;

struct PackageRelationship {
  std::string id;
  std::string type;
  // A part's name or, when it is external, the text as it stands.
  std::string target;
  bool is_external = false;
};

// The relationships of a part, or of the package when that is "/". None without a stream.
std::vector<PackageRelationship> ReadRelationships(std::unique_ptr<Filters::Filter> stream,
                                                   const std::string& part_name, PackageAllowance& allowance);
// The types of both versions of the format may be given.
std::vector<PackageRelationship> FilterByType(const std::vector<PackageRelationship>& relationships,
                                              std::string_view type, std::string_view other_type = {});

}  // namespace flx::xps
