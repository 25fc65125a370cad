#pragma once

namespace flx::SDF {
class Obj;
}
namespace flx::XML {
class XMLWriter;
}

namespace flx::FDF {

// Writes the element of an annotation of an FDF document, if XFDF has one for it. A pop-up is written with
// its parent. Entries of the wrong kind are left out.
void ExportAnnotation(XML::XMLWriter& writer, SDF::Obj& annot, bool include_file_data);

}  // namespace flx::FDF
