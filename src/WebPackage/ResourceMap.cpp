/*
 * Turns the part names gathered for a page into the entries of its relationships part. The kind of
 * each part, which the context derives from its name, decides the type of the relationship.
 */
#include "WebPackage/ResourceMap.h"

#include "Filters/FilterWriter.h"
#include "WebPackage/PartText.h"
#include "XPS/Namespaces.h"

namespace flx::webpackage {
namespace {

using Context = xps::PackageWriterContext;

// Empty for parts that pages don't name.
std::string GetRelationshipType(Context::PartKind kind) {
  switch (kind) {
    case Context::e_font:
    case Context::e_dictionary:
    case Context::e_icc_profile:
    case Context::e_jpeg_image:
    case Context::e_png_image:
      return std::string(xps::xps_1_0.required_resource);
    case Context::e_tiff_image:
    case Context::e_thumbnail:
      return std::string(xps::s_relationships_namespace) + "/metadata/thumbnail";
    default:
      return {};
  }
}

}  // namespace

void ResourceMap::WriteRelationships(Filters::FilterWriter& output, std::uint32_t page_number) {
  BeginRelationships(output);
  int number = 0;
  // A page without parts gets a root without entries. The set is sorted, so the order doesn't
  // depend on when the parts were reported.
  for (const std::string& name : m_pages[page_number]) {
    const std::string type = GetRelationshipType(m_context.ClassifyPartName(name));
    if (!type.empty())
      WriteEmptyElement(output, "Relationship",
                        {{"Target", "/" + name}, {"Id", "R" + std::to_string(number)}, {"Type", type}});
    // Counts skipped names too. With three names of which the second has no type, the Ids are R0
    // and R2; they need to be unique, not consecutive.
    ++number;
  }
  output.WriteString("</Relationships>\n");
  ReleasePage(page_number);
}

}  // namespace flx::webpackage
