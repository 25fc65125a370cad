#pragma once

namespace flx::SDF {
class SDFDoc;
}

namespace flx::PDF::optimizer {

// Makes all references to streams with equal dictionaries and encoded data lead to the first of them.
// Appearances stay apart, since they are redrawn in place, and so does content that borrows its resources.
void MergeDuplicateStreams(SDF::SDFDoc& doc);

}  // namespace flx::PDF::optimizer
