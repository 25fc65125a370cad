#pragma once

namespace flx::SDF {
class Obj;
}
namespace flx::XML {
class XMLWriter;
}

namespace flx::FDF {

// An element "Action" for the action, and one for each that follows it. Takes null.
void WriteAction(XML::XMLWriter& writer, SDF::Obj* action, const char* trigger);

}  // namespace flx::FDF
