// What the tiled view does about thumbnails, and about pages that are still being downloaded.
#include "Common/Exception.h"
#include "PDF/View/PDFViewImplTiled.h"
#include "SDF/DocImpl.h"

namespace flx::PDF {

void PDFViewImplTiled::SetupThumbnails(bool use_embedded, bool generate, bool use_disk_cache, int size,
                                       std::uint64_t max_disk_bytes, double max_disk_fraction) {
  // The check comes before both assignments, so a refused combination leaves the earlier settings
  // in force.
  FLX_CHECK(!use_disk_cache || SDF::DocImpl::IsDiskCachingEnabledByDefault(),
            "Cannot enabled Thumbnail Disk Cache, since you have disabled disk caching in Lumora. Make a "
            "decision!");
  m_uses_embedded_thumbs = use_embedded;
  m_thumbnails.Setup({use_embedded, generate, use_disk_cache, size, max_disk_bytes, max_disk_fraction});
}

void PDFViewImplTiled::GetThumbAsync(int page, ThumbAsyncProc proc, void* data) {
  // Without a document the call ends here, before the callback is checked, so even a null callback
  // passes quietly and no answer comes.
  if (!m_thumbnails.HasDoc()) return;
  FLX_CHECK(NULL != proc, "GetThumbAsync callback must not be NULL.");
  m_thumbnails.Request(page, proc, data);
}

void PDFViewImplTiled::SetPostProcessMode(RasterizerBase::ColorPostProcessMode mode) {
  PDFViewImpl::SetPostProcessMode(mode);
  m_thumbnails.SetPostProcessMode(mode);
}

void PDFViewImplTiled::MakePreviews() {
  if (m_download.AwaitsPages()) return;
  std::unique_lock lock(m_tile_mutex);
  // True only while a job exists for a spread other than the current one. Without a job it is
  // false, so the last argument below is then true.
  const bool draws_other_spread = m_job && m_job->key != GetSpreadEndPage();
  // The mutex covers only the look at m_job and is free again before the thumbnails are called.
  lock.unlock();
  m_thumbnails.MakePreviews(GetCurrentPage(), GetPageCount(), !draws_other_spread);
}

void PDFViewImplTiled::OnDocChanged() {
  PDFViewImpl::OnDocChanged();
  m_thumbnails.ValidatePreviews();
}

void PDFViewImplTiled::StopWork() {
  m_thumbnails.CancelAllRequests();
  PDFViewImpl::StopWork();
}

void PDFViewImplTiled::ForgetDoc() {
  m_thumbnails.CloseDoc();
  PDFViewImpl::ForgetDoc();
}

// --- Downloads

void PDFViewImplTiled::OpenURLAsync(const char* url, const char* password, bool hand_over,
                                    const UString& cache_path, const HTTPRequestOptions* options) {
  // This replaces what SetupThumbnails stored: after a setup with both use_embedded and generate
  // true, opening a URL turns the flag to false.
  m_uses_embedded_thumbs = !m_thumbnails.GetSettings().generates;
  PDFViewImpl::OpenURLAsync(url, password, hand_over, cache_path, options);
}

// The next update replaces the tiles of the placeholder.
void PDFViewImplTiled::OnPageArrived(int page, bool have_pages_moved) {
  // This stands before the test for awaited pages, because moved pages make the spread outdated
  // even if nobody waits for this one.
  if (have_pages_moved) RemoveSpread(GetSpreadEndPage(page));
  if (!m_awaited_pages.contains(page)) return;
  // One arrival settles the whole set, just as the invalidation below names no single page.
  m_awaited_pages.clear();
  const std::lock_guard lock(m_tile_mutex);
  m_store.InvalidateAwaiting();
  // The job keeps its outcome apart from the store, so it has to be turned stale here as well.
  // Other outcomes stay as they are.
  if (m_job && m_job->outcome == TileState::e_awaits_page) m_job->outcome = TileState::e_stale;
}

}  // namespace flx::PDF
