#pragma once
#include <atomic>
#include <condition_variable>
#include <map>
#include <mutex>
#include <thread>
#include <vector>

#include "PDF/Text/Search/Linkifier.h"
#include "PDF/View/Drawing/RenderThread.h"
#include "PDF/View/Layout/PageStamp.h"

namespace flx::PDF {
class Page;

// Finds the web and e-mail addresses on the pages that a view has drawn, the latest first, and each page once
// unless it changes. Its thread starts with the first work, and rests while the view draws. Safe to call from
// any thread.
class LinkDetector final : public PassObserver {
public:
  using LinkInfo = Linkifier::LinkInfo;

  ~LinkDetector();

  // Off at first. Work starts after the next pass.
  void SetEnabled(bool is_enabled);
  // Until the next pass. Returns when the document is left alone.
  void Stop();
  // Stops, and drops all that belongs to the document.
  void Forget();

  // The point is in the page's space. The caller holds the document's lock.
  LinkInfo GetLinkAt(const Page& page, int x, int y) const;

  void OnDrawingBegin() override { Pause(); }
  void OnDrawingEnd(const RenderJob& job, bool cancelled) override;

private:
  struct PageLinks {
    PageStamp stamp;
    std::vector<LinkInfo> links;
  };

  // The page under way goes back to those that wait.
  void Pause();
  void Serve();
  void PutOnTop(int page_number);
  // False when it was interrupted.
  bool SearchPage(const PDFDoc& doc, int page_number);
  // Drops the links of a page that has changed.
  bool KeepLinks(const Page& page);

  mutable std::mutex m_mutex;
  std::condition_variable m_changed;
  const PDFDoc* mp_doc = nullptr;
  // The last is next.
  std::vector<int> m_waiting_pages;
  // By the page's object, which unlike its number stays when pages are moved.
  std::map<const SDF::Obj*, PageLinks> m_links;
  bool m_is_enabled = false;
  bool m_is_paused = true;
  bool m_is_busy = false;
  bool m_is_ending = false;
  // Cleared only between two pages, or a short pause could pass half a page off as a whole one.
  std::atomic<bool> m_interrupt = false;
  std::thread m_thread;
};

}  // namespace flx::PDF
