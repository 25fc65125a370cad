/*
 * Makes previews in a chain: MakePreviews notes the surroundings and asks the manager for one
 * page, and a successful answer, on a worker thread, stores the picture and asks for the next
 * until no page qualifies. The mutex guards the surroundings and the pending page, by which an
 * answer knows whether it is still wanted. Settings are only stored until the first document, and
 * from then on passed to the manager and its disk cache.
 */
#include "PDF/View/Thumbnails/ViewThumbnails.h"

#include <utility>

#include "PDF/PDFDoc.h"
#include "PDF/ThumbCache/ThumbDiskCache.h"

namespace flx::PDF {

// --- Settings

void ViewThumbnails::Setup(const Settings& settings) {
  // Everything is taken over first, then unusable values fall back: a size of 0 after 250 leaves
  // 250. The negated comparison of the fraction catches NaN as well.
  const Settings old = std::exchange(m_settings, settings);
  if (settings.size <= 0) m_settings.size = old.size;
  if (settings.max_disk_bytes == 0) m_settings.max_disk_bytes = old.max_disk_bytes;
  if (!(settings.max_disk_fraction > 0)) m_settings.max_disk_fraction = old.max_disk_fraction;
  if (m_is_configured) ConfigureManager();
  if (!settings.uses_embedded && !settings.generates) RemovePreviews();
}

void ViewThumbnails::ConfigureManager() {
  m_is_configured = true;
  m_manager.Configure({.size = m_settings.size,
                       .uses_embedded = m_settings.uses_embedded,
                       .draws = m_settings.generates,
                       .colors = m_colors});
  m_manager.GetDiskCache().Configure(m_settings.uses_disk_cache, m_settings.max_disk_bytes,
                                     m_settings.max_disk_fraction, m_settings.size);
}

void ViewThumbnails::SetPostProcessMode(RasterizerBase::ColorPostProcessMode mode) {
  if (std::exchange(m_colors, mode) == mode) return;
  // Once configured, this also hands the new mode, already in m_colors, to the manager, so that
  // later requests are drawn with it.
  ClearDiskCache();
  CancelAllRequests();
  RemovePreviews();
}

void ViewThumbnails::ClearDiskCache() {
  m_manager.GetDiskCache().Reset();
  if (m_is_configured) ConfigureManager();
}

// --- The document

void ViewThumbnails::SetDoc(const PDFDoc& doc) {
  CloseDoc();
  if (!m_is_configured) ConfigureManager();
  mp_doc = &doc;
  m_manager.SetDoc(doc);
}

void ViewThumbnails::CloseDoc() {
  CancelAllRequests();
  m_manager.CloseDoc();
  RemovePreviews();
  // Cleared last, because an answer that is still under way loads the page through it.
  mp_doc = nullptr;
}

void ViewThumbnails::Silence() {
  m_manager.Silence();
  m_held.SetCallbacks({});
}

void ViewThumbnails::CancelAllRequests() {
  {
    // The lock must end before the manager is called, which waits for answers under way:
    // OnThumbnailReady takes the same mutex, and both would wait forever.
    const std::lock_guard lock(m_mutex);
    m_pending_page = 0;
  }
  m_manager.CancelAllRequests();
}

// --- Previews

void ViewThumbnails::ValidatePreviews() {
  if (mp_doc) m_held.ValidateThumbs(*mp_doc);
}

void ViewThumbnails::MakePreviews(int current_page, int page_count, bool may_evict) {
  if (!m_settings.uses_embedded && !m_settings.generates) return;
  const std::lock_guard lock(m_mutex);
  m_surroundings = {current_page, page_count, may_evict};
  // While a request is open, its answer carries on with the new surroundings.
  if (m_pending_page == 0) RequestNextPreview();
}

int ViewThumbnails::NextThumbnailToCache() {
  const auto [current_page, page_count, may_evict] = m_surroundings;
  if (!may_evict && m_held.IsFull()) return 0;
  const int page = m_held.GetNextPageToRender(current_page, page_count);
  return page > 0 && m_held.MakeRoomFor(page, current_page) ? page : 0;
}

void ViewThumbnails::RequestNextPreview() {
  m_pending_page = NextThumbnailToCache();
  if (m_pending_page > 0) Request(m_pending_page, OnThumbnailReady, this);
}

void ViewThumbnails::OnThumbnailReady(int page, bool found, const std::uint8_t* pixels, std::uint32_t width,
                                      std::uint32_t height, void* self) {
  ViewThumbnails& thumbnails = *static_cast<ViewThumbnails*>(self);
  const std::lock_guard lock(thumbnails.m_mutex);
  // It was cancelled.
  if (page != thumbnails.m_pending_page) return;
  thumbnails.m_pending_page = 0;
  // A failure ends the chain, and the next MakePreviews starts it again.
  if (!found) return thumbnails.m_held.OnThumbFailed(page);
  thumbnails.m_held.OnThumbRendered(page, thumbnails.mp_doc.load()->GetPage(page).GetSDFObj(), pixels,
                                    static_cast<int>(width), static_cast<int>(height));
  thumbnails.RequestNextPreview();
}

}  // namespace flx::PDF
