/*
 * Writes the XML tags that the parts of a package share. Start tags and empty elements differ only
 * in the ending they hand to one helper.
 */
#include "WebPackage/PartText.h"

#include "Filters/FilterWriter.h"
#include "XPS/Namespaces.h"
#include "XPS/Values.h"

namespace flx::webpackage {
namespace {

void WriteTag(Filters::FilterWriter& output, std::string_view name,
              std::initializer_list<XMLAttribute> attributes, std::string_view end) {
  output.WriteString("<");
  output.WriteString(name);
  // Attributes appear in the order of the list, each through the common attribute writer.
  for (const auto& [key, value] : attributes) xps::WriteAttribute(output, key, value);
  output.WriteString(end);
}

}  // namespace

void WriteStartTag(Filters::FilterWriter& output, std::string_view name,
                   std::initializer_list<XMLAttribute> attributes) {
  WriteTag(output, name, attributes, ">\n");
}

void WriteEmptyElement(Filters::FilterWriter& output, std::string_view name,
                       std::initializer_list<XMLAttribute> attributes) {
  WriteTag(output, name, attributes, "/>\n");
}

// The root stays open: the caller adds the entries and then the closing tag.
void BeginRelationships(Filters::FilterWriter& output) {
  output.WriteString(s_declaration);
  WriteStartTag(output, "Relationships", {{"xmlns", xps::s_relationships_namespace}});
}

}  // namespace flx::webpackage
