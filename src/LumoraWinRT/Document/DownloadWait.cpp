/*
 * Waits for a document's remaining bytes in two steps: under a short lock it picks up the shared
 * state of the download, then it waits on that state with the lock given back.
 */
#include "LumoraWinRT/Document/DownloadWait.h"

#include <memory>

#include "PDF/Base/DocLock.h"
#include "PDF/Download/LinearDownloader.h"
#include "SDF/DocImpl.h"

namespace folivex::Internal {

bool WaitForDownload(flx::SDF::SDFDoc& doc, const std::atomic<bool>* cancel) {
  std::shared_ptr<flx::PDF::Download::DownloadContext> file;
  {
    const flx::PDF::DocLock lock(&doc, false, cancel);
    if (!lock.IsHeld()) return false;
    const auto* const download =
        dynamic_cast<const flx::PDF::Download::LinearDownloader*>(doc.GetImpl().GetDownload());
    // The document may get another input meanwhile.
    if (download) file = download->ShareContext().lock();
  }
  // Without a download, or when its context has already gone, there is nothing to wait for.
  return !file || file->WaitForFile(cancel);
}

}  // namespace folivex::Internal
