#include "LumoraWinRT/Document/DownloadWait.h"

#include "Common/ScopeExit.h"
#include "PDF/Base/DocLock.h"
#include "PDF/Download/LinearDownloader.h"
#include "SDF/DocImpl.h"

namespace folivex::Internal {

bool WaitForDownload(flx::SDF::SDFDoc& doc, const std::atomic<bool>* cancel) {
  std::shared_ptr<flx::PDF::Download::DownloadContext> file;
  {
    const auto lock = LockUnlessCancelled(doc, false, cancel);
    if (!lock) return false;
    const auto* const download =
        dynamic_cast<const flx::PDF::Download::LinearDownloader*>(doc.GetImpl().GetDownload());
    // The document may get another input meanwhile.
    if (download) file = download->ShareContext().lock();
  }
  return !file || file->WaitForFile(cancel);
}

std::unique_ptr<flx::PDF::DocLock> LockUnlessCancelled(flx::SDF::SDFDoc& doc, bool exclusive,
                                                       const std::atomic<bool>* cancel) {
  if (!cancel) return std::make_unique<flx::PDF::DocLock>(&doc, exclusive);
  constexpr std::int32_t turn = 100;  // milliseconds, after which it looks at the flag
  flx::SDF::DocImpl& impl = doc.GetImpl();
  while (!(exclusive ? impl.TryLock(turn) : impl.TryLockRead(turn)))
    if (*cancel) return nullptr;
  const flx::Common::ScopeExit unlock([&] { exclusive ? impl.Unlock() : impl.UnlockRead(); });
  return std::make_unique<flx::PDF::DocLock>(&doc, exclusive);
}

}  // namespace folivex::Internal
