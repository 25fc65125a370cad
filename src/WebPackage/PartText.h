#pragma once
#include <initializer_list>
#include <string_view>
#include <utility>

namespace flx::Filters {
class FilterWriter;
}

// What the XML parts of a package have in common.
namespace flx::webpackage {

inline constexpr std::string_view s_declaration = "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n";

using XMLAttribute = std::pair<std::string_view, std::string_view>;

// `<name key="value">`, with a line feed behind it.
void WriteStartTag(Filters::FilterWriter& output, std::string_view name,
                   std::initializer_list<XMLAttribute> attributes);
void WriteEmptyElement(Filters::FilterWriter& output, std::string_view name,
                       std::initializer_list<XMLAttribute> attributes);
// The declaration and the start of the root.
void BeginRelationships(Filters::FilterWriter& output);

}  // namespace flx::webpackage
