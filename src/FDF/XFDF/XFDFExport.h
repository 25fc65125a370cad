#pragma once

namespace flx::Filters {
class FilterWriter;
}
namespace flx::SDF {
class Obj;
}
namespace flx::XML {
class XMLWriter;
}

namespace flx::FDF {
class FDFDoc;

// Writes nothing for a document without /FDF.
void WriteXFDF(Filters::FilterWriter& output, const FDFDoc& doc, bool include_file_data);
// An element of this name for the value, or one for each choice in a list. Takes null.
void WriteFieldValue(XML::XMLWriter& writer, const char* name, const SDF::Obj* value);

}  // namespace flx::FDF
