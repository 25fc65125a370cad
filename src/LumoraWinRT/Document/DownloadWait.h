#pragma once
#include <atomic>

namespace flx::SDF {
class SDFDoc;
}

namespace folivex::Internal {

// For those who need a whole document, which may still be on its way. Call it before you lock the document:
// then the others can go on using it, also the view that shows it. False when the flag, if any, was set
// first. Throws when the rest will never come.
bool WaitForDownload(flx::SDF::SDFDoc& doc, const std::atomic<bool>* cancel = nullptr);

}  // namespace folivex::Internal
