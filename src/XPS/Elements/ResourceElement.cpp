/*
 * Gives resources their default output: in a dictionary as the plain element, in an attribute as a
 * reference to their key, which is possible only when the key isn't empty.
 */
#include "XPS/Elements/ResourceElement.h"

#include <atomic>

#include "Filters/FilterWriter.h"
#include "XPS/Values.h"

namespace flx::xps {

void ResourceElement::WriteAsResource(PackageWriterContext& context, Filters::FilterWriter& output) const {
  Write(context, output);
}

void ResourceElement::WriteAsAttribute(PackageWriterContext& /*context*/,
                                       Filters::FilterWriter& output) const {
  WriteReference(output, GetKey());
}

void ResourceElement::WriteReference(Filters::FilterWriter& output, std::string_view key) {
  output.WriteString("\"{StaticResource ");
  WriteEscaped(output, key);
  output.WriteString("}\"");
}

std::uint32_t ResourceElement::NewID() {
  static std::atomic<std::uint32_t> last_id{0};
  // Counting up before returning makes 1 the first ID and leaves 0 for "none".
  return ++last_id;
}

bool ResourceElement::CanWriteAsAttribute(const PackageWriterContext& /*context*/) const {
  return !GetKey().empty();
}

}  // namespace flx::xps
