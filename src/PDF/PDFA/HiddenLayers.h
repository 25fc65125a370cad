#pragma once

namespace flx::SDF {
class SDFDoc;
}

namespace flx::PDF::PDFA {

// Takes out of the pages and their annotations what the document's default hides, so that it stays hidden
// without layers. True when there was any.
bool RemoveHiddenLayers(SDF::SDFDoc& doc);

}  // namespace flx::PDF::PDFA
