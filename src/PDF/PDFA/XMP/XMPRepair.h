#pragma once
#include "PDF/PDFA/Conformance.h"
#include "PDF/PDFA/DocumentFacts.h"

namespace flx::SDF {
class SDFDoc;
}

namespace flx::PDF::PDFA {

// Gives the document a new packet that holds only these facts and claims the level, and writes the same facts
// into its Info dictionary.
void RepairXMPMetadata(SDF::SDFDoc& doc, Conformance level, DocumentFacts facts);

}  // namespace flx::PDF::PDFA
