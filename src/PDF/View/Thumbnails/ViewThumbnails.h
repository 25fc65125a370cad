#pragma once
#include <atomic>
#include <cstdint>
#include <mutex>

#include "PDF/View/Thumbnails/HeldThumbs.h"
#include "PDF/View/Thumbnails/ThumbViewMgr.h"

namespace flx::PDF {

// The thumbnails of a tiled view: their settings, the app's requests, and the previews that are made unasked,
// one at a time. For the thread that drives the view; requests and cancels may come from any.
class ViewThumbnails {
public:
  struct Settings {
    bool uses_embedded = false;
    bool generates = true;
    bool uses_disk_cache = false;
    int size = 250;
    std::uint64_t max_disk_bytes = 200 << 20;
    // Of the free space.
    double max_disk_fraction = 0.4;
  };

  // A size or limit that isn't positive stays as it was.
  void Setup(const Settings& settings);
  const Settings& GetSettings() const { return m_settings; }
  void SetCallbacks(const TileCallbacks& callbacks) { m_held.SetCallbacks(callbacks); }
  // A change costs all thumbnails.
  void SetPostProcessMode(RasterizerBase::ColorPostProcessMode mode);
  void ClearDiskCache();

  void SetDoc(const PDFDoc& doc);
  // Afterwards nothing refers to the document.
  void CloseDoc();
  bool HasDoc() const { return mp_doc != nullptr; }
  // No callback of the app's begins after this.
  void Silence();

  void Request(int page, ThumbAsyncProc proc, void* data) { m_manager.RequestThumb(page, proc, data); }
  // Also ends the making of previews.
  void CancelAllRequests();

  // Makes the previews that are missing around the page. Without `may_evict`, only while there is room.
  void MakePreviews(int current_page, int page_count, bool may_evict);
  // After changes to the document.
  void ValidatePreviews();
  void RemovePreviews() { m_held.RemoveAllThumbs(); }

private:
  struct Surroundings {
    int current_page = 0, page_count = 0;
    bool may_evict = false;
  };

  void ConfigureManager();
  // Callers of these two hold the mutex.
  int NextThumbnailToCache();
  void RequestNextPreview();
  static void OnThumbnailReady(int page, bool found, const std::uint8_t* pixels, std::uint32_t width,
                               std::uint32_t height, void* self);

  Settings m_settings;
  RasterizerBase::ColorPostProcessMode m_colors = RasterizerBase::e_postprocess_none;
  // The disk cache is opened for the first document.
  bool m_is_configured = false;
  std::atomic<const PDFDoc*> mp_doc = nullptr;
  HeldThumbs m_held;

  // The thumbnail mutex. It guards the next two.
  std::mutex m_mutex;
  Surroundings m_surroundings;
  // Whose preview has been asked for; 0 for none.
  int m_pending_page = 0;

  // Last, since its threads use the others.
  ThumbViewMgr m_manager;
};

}  // namespace flx::PDF
