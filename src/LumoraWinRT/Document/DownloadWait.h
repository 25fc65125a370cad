#pragma once
#include <atomic>
#include <memory>

namespace flx::PDF {
class DocLock;
}
namespace flx::SDF {
class SDFDoc;
}

namespace folivex::Internal {

// For those who need a whole document, which may still be on its way. Call it before you lock the document:
// then the others can go on using it, also the view that shows it. False when the flag, if any, was set
// first. Throws when the rest will never come.
bool WaitForDownload(flx::SDF::SDFDoc& doc, const std::atomic<bool>* cancel = nullptr);

// The document's lock, or null when the flag, if any, was set first.
std::unique_ptr<flx::PDF::DocLock> LockUnlessCancelled(flx::SDF::SDFDoc& doc, bool exclusive,
                                                       const std::atomic<bool>* cancel);

}  // namespace folivex::Internal
