/*
 * Writes a resource either in full, through Write, or as a quoted reference to its key.
 * WriteAsAttribute doesn't check the key, so ask CanWriteAsAttribute first: without a key there is
 * nothing to refer to.
 */
#include "XPS/ResourceElement.h"

#include "Filters/FilterWriter.h"
#include "XPS/Values.h"

namespace flx::xps {

void ResourceElement::WriteAsResource(PackageWriterContext& context, Filters::FilterWriter& output) const {
  Write(context, output);
}

void ResourceElement::WriteAsAttribute(PackageWriterContext& /*context*/,
                                       Filters::FilterWriter& output) const {
  output.WriteString("\"{StaticResource ");
  WriteEscaped(output, GetKey());
  output.WriteString("}\"");
}

bool ResourceElement::CanWriteAsAttribute(const PackageWriterContext& /*context*/) const {
  return !GetKey().empty();
}

}  // namespace flx::xps
