// A document that is still being downloaded.
#include "LumoraWinRT/View/PDFViewCtrlImpl.h"
#include "PDF/PDFDoc.h"

namespace folivex::Internal {

using flx::PDF::Download::DownloadEvent;

// The order of the cases matters. A failure is passed on whichever document it concerns, and an
// opened document can't be compared with the view's yet, as it is only attached here. Later
// reports count only if they are about the document in view.
void PDFViewCtrlImpl::Take(const EngineInbox::DownloadReport& report) {
  ViewEngine& engine = *m_context.engine;
  const auto tell = [&](int code, const std::string& message = {}) {
    const bool is_thumbnail = code == DownloadEvent::e_thumbnail;
    Notify(OnDownload, code, is_thumbnail ? static_cast<int>(report.page) : 0,
           is_thumbnail ? static_cast<int>(report.obj_num) : 0, String(message));
  };
  if (report.type == DownloadEvent::e_failed) return tell(e_download_failed, report.message);
  if (report.type == DownloadEvent::e_opened) {
    try {
      AttachDownload(report.doc);
    } catch (const std::exception& failure) {
      CloseDoc();
      tell(e_download_failed, failure.what());
    }
    return;
  }
  if (!engine.IsViewDocument(report.doc)) return;
  if (report.type == DownloadEvent::e_page) {
    // When Add returns true the gathered pages are handled at once; otherwise they wait for the
    // timer.
    if (m_download.Add({static_cast<int>(report.page), report.obj_num})) OnDownloadTimer();
    return;
  }
  if (report.type == DownloadEvent::e_finished) {
    // Pages still waiting are handled first, so that the app hears of them before the end.
    OnDownloadTimer();
    // Has to be read before the engine changes its layout, as FollowLayoutFrom starts from it.
    const double old_zoom = engine.GetZoom();
    engine.OnDownloadFinished(report.doc);
    FollowLayoutFrom(old_zoom);
  }
  tell(report.type);
}

void PDFViewCtrlImpl::AttachDownload(flx::PDF::PDFDoc* doc) {
  ViewEngine& engine = *m_context.engine;
  std::unique_ptr<flx::PDF::PDFDoc> owned = engine.AttachDownloadedDocument(doc);
  if (!owned) return;
  PrepareContentForDocument();
  // This way RebuildContent refreshes at once and loading the content doesn't raise OnSetDoc.
  m_is_set_doc_pending = false;
  BindDocument(Wrap(std::move(owned)));
  LayOutDocument();
}

void PDFViewCtrlImpl::OnDownloadTimer() {
  const std::vector<DownloadNotices::Page> pages = m_download.Take();
  ViewEngine& engine = *m_context.engine;
  if (pages.empty() || !engine.GetDoc()) return;
  // One event stands for all the pages gathered, so it names none.
  Notify(OnDownload, std::int32_t{e_download_page}, 0, 0, String());
  const double old_zoom = engine.GetZoom();
  // The loop calls the engine for each page, even after one has moved the layout, since the
  // operator doesn't skip its right side.
  bool have_moved = false;
  for (const auto& [page, obj_num] : pages)
    have_moved |= engine.OnPageDownloaded(engine.GetDoc(), page, obj_num);
  if (have_moved) {
    FollowLayoutFrom(old_zoom);
  } else {
    RefreshView();
  }
}

}  // namespace folivex::Internal
