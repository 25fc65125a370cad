#include "PDF/Download/LinearDownloader.h"

#include <algorithm>
#include <utility>

#include "Common/Exception.h"
#include "Common/ScopeExit.h"
#include "PDF/Base/DocLock.h"
#include "PDF/Download/LinearParser.h"
#include "PDF/Download/PDFLinearHandler.h"
#include "PDF/PDFDoc.h"
#include "SDF/DocImpl.h"
#include "SDF/Values.h"

namespace flx::PDF::Download {

namespace {

// Enough for the cross-reference data of most files.
constexpr std::uint64_t s_min_tail = 25600;
// Whoever holds the lock may be waiting for the report thread to end.
constexpr std::int32_t s_lock_attempt_ms = 30;

// A damaged part must not cost the others their turn.
template <class Step>
void IgnoringDamage(Step step) {
  try {
    step();
  } catch (const Common::Exception&) {
  }
}

// Stands in for a download that ended early: the pages that are missing mustn't be saved as blank ones.
class AbandonedDownload final : public SDF::IDownload {
public:
  bool IsFinished() const override { return false; }
  void CompleteDocument() override {
    FLX_CHECK(false, "The download ended before the whole document had arrived");
  }
  SDF::Obj* GetPageThumbnail(std::uint32_t) override { return nullptr; }
  void Close() override {}
};

}  // namespace

LinearDownloader::LinearDownloader(DownloadListener& listener, std::uint64_t file_length,
                                   std::unique_ptr<IRangeFetcher> fetcher, const std::string& cache_path)
    : Downloader(file_length, std::move(fetcher), cache_path,
                 {[this](std::uint64_t chunk) { DataArrived(chunk); },
                  [this](const std::string& message) { RangeFailed(message); }}),
      m_listener(listener),
      m_reports([this] { Work(); },
                [&listener](const DownloadEvent& event) { listener.OnDownloadEvent(event); }) {}

// After a save that completed the document, the listener still hears of its pages.
LinearDownloader::~LinearDownloader() { mp_context->Close(); }

LinearDownloader* LinearDownloader::Of(const SDF::SDFDoc& doc) {
  return dynamic_cast<LinearDownloader*>(doc.GetImpl().GetInput());
}

// --- Opening and closing

void LinearDownloader::Open() {
  const std::uint64_t length = BufSize();
  mp_context->VerifyCache();
  mp_context->RequestSpan(0, ChunkStore::s_chunk_size);
  mp_context->RequestSpan(length - std::min(length, s_min_tail), length - 1);
  mp_context->WaitForChunk(length - 1);
  mp_context->WaitForChunk(0);
  mp_handler = LinearParser(*this, *CreateInputIterator()).CreateHandler(length);
}

void LinearDownloader::Attach(SDF::SDFDoc& doc) {
  FLX_CHECK(mp_handler && !mp_doc, "The download isn't open, or has a document already");
  const DocLock lock(&doc, true);
  if (auto* const handler = dynamic_cast<PDFLinearHandler*>(mp_handler.get()))
    LinearParser(*this, *CreateInputIterator())
        .ReadHintStreams(*handler, doc.GetImpl().GetFileSecurityHandler());
  mp_doc = &doc;
  m_placeholders.emplace(doc, *mp_handler).InitPlaceholderPages(mp_context->IsComplete());
  if (!mp_handler->IsReadFromFile()) {
    m_fills_doc = true;
    doc.GetImpl().SetFillingDownload(this);
  }
  m_is_attached = true;
  m_reports.Wake();
}

void LinearDownloader::SetReady() {
  const std::lock_guard lock(m_inbox_mutex);
  if (m_is_ready.exchange(true)) return;
  if (m_early_failure) m_reports.Post(*m_early_failure);
  m_reports.Wake();
}

void LinearDownloader::Stop() {
  m_reports.Stop();
  mp_context->Halt();
}

void LinearDownloader::Close() {
  Stop();
  m_reports.Join();
  mp_context->Close();
  static AbandonedDownload abandoned;
  if (std::exchange(m_fills_doc, false))
    mp_doc->GetImpl().SetFillingDownload(m_is_finished ? nullptr : &abandoned);
}

// --- Calls from other threads

void LinearDownloader::DataArrived(std::uint64_t chunk) {
  if (m_is_attached && !LoadsPageWise()) mp_context->RequestNext();
  const std::lock_guard lock(m_inbox_mutex);
  m_inbox.chunks.push_back(chunk);
  m_reports.Wake();
}

void LinearDownloader::RangeFailed(const std::string& message) {
  DownloadEvent event{.type = DownloadEvent::e_failed, .message = message};
  const std::lock_guard lock(m_inbox_mutex);
  if (m_is_ready) return m_reports.Post(std::move(event));
  m_early_failure = std::move(event);
}

void LinearDownloader::RequestVisiblePages(const std::vector<std::uint32_t>& pages, bool with_thumbnails) {
  if (!LoadsPageWise()) return;
  std::vector<DocumentPart> parts;
  for (const DownloadEvent::Type type : {DownloadEvent::e_thumbnail, DownloadEvent::e_page}) {
    if (type == DownloadEvent::e_thumbnail && !with_thumbnails) continue;
    for (const std::uint32_t page : pages)
      if (page > 0 && page <= mp_handler->GetPageCount()) parts.push_back({type, page});
  }
  const std::lock_guard lock(m_inbox_mutex);
  m_inbox.visible = std::move(parts);
  m_reports.Wake();
}

SDF::Obj* LinearDownloader::GetPageThumbnail(std::uint32_t page) {
  const std::uint32_t obj_num = LoadsPageWise() ? mp_handler->GetThumbnailObjNum(page) : 0;
  if (obj_num == 0) return nullptr;
  const DocumentPart part{DownloadEvent::e_thumbnail, page};
  if (m_reported.contains(part)) {
    SDF::Obj* const image = mp_doc->GetObj(obj_num);
    return image->IsStream() && image->FindObj(SDF::e_Width) ? image : nullptr;
  }
  const std::lock_guard lock(m_inbox_mutex);
  m_inbox.wanted.insert(part);
  m_reports.Wake();
  return nullptr;
}

void LinearDownloader::CompleteDocument() {
  mp_context->RequestSpan(0, BufSize() - 1);
  for (std::uint64_t offset = 0; offset < BufSize(); offset += ChunkStore::s_chunk_size)
    mp_context->WaitForChunk(offset);
  if (!m_is_attached) return;
  const DocLock lock(mp_doc, true);
  DownloadFinished();
}

// --- The report thread

// One step at a time, so that its events go out and the plan keeps up with the view.
void LinearDownloader::Work() {
  if (!m_is_attached) return;
  do {
    if (m_is_finished || mp_context->IsHalted()) return;
    Plan();
    if (!m_is_ready || !(mp_context->IsComplete() || (m_plan && m_plan->HasWholePart()))) return;
  } while (!mp_doc->TryLock(s_lock_attempt_ms));
  const Common::ScopeExit unlock([&] { mp_doc->Unlock(); });
  if (m_is_finished || mp_context->IsComplete()) return DownloadFinished();
  m_reports.Wake();
  Install(m_plan->TakeWholePart());
}

void LinearDownloader::Plan() {
  std::unique_lock lock(m_inbox_mutex);
  const Inbox inbox = std::exchange(m_inbox, {});
  lock.unlock();
  if (!LoadsPageWise()) return mp_context->RequestNext();

  const std::lock_guard handler_lock(m_handler_mutex);
  if (!m_plan) m_plan.emplace(*mp_handler, *mp_context);
  if (inbox.visible) {
    mp_context->CancelPending();
    m_plan->Restart();
    for (const DocumentPart& part : *inbox.visible) m_plan->Request(part);
  }
  for (const DocumentPart& part : inbox.wanted) m_plan->Request(part);
  for (const std::uint64_t chunk : inbox.chunks) m_plan->DataArrived(chunk);
  m_plan->RequestNext(m_listener.GetCurrentPage());
}

// --- Changing the document

void LinearDownloader::Install(DocumentPart part) {
  if (m_reported.contains(part)) return;
  switch (part.type) {
    case DownloadEvent::e_page:
      return mp_handler->OnPageDownloaded(part.page);
    case DownloadEvent::e_thumbnail:
      mp_handler->OnThumbnailDownloaded(part.page);
      if (const std::uint32_t obj_num = mp_handler->GetThumbnailObjNum(part.page)) Report(part, obj_num);
      return;
    case DownloadEvent::e_outline:
      mp_handler->OnOutlineDownloaded();
      m_placeholders->OnOutlinesDownloaded();
      return Report(part);
    default:
      m_placeholders->OnNamesDownloaded();
      return Report(part);
  }
}

void LinearDownloader::NotifyPageDownloaded(std::uint32_t page) {
  const std::uint32_t obj_num = mp_handler->GetPageObjNum(page);
  if (obj_num != 0 && m_placeholders->OnPageDownloaded(page, obj_num))
    Report({DownloadEvent::e_page, page}, obj_num);
}

void LinearDownloader::DownloadFinished() {
  if (m_is_finished.exchange(true)) return;
  const std::lock_guard handler_lock(m_handler_mutex);
  if (!mp_handler->IsReadFromFile()) {
    for (std::uint32_t page = 1; page <= mp_handler->GetPageCount(); ++page)
      IgnoringDamage([&] { Install({DownloadEvent::e_page, page}); });
    IgnoringDamage([&] {
      if (mp_handler->GetOutlineRange().length > 0) Install({DownloadEvent::e_outline});
    });
  }
  IgnoringDamage([&] { mp_handler->OnDocumentDownloaded(); });
  m_placeholders->OnDownloadComplete();
  Report({DownloadEvent::e_finished});
  IgnoringDamage([&] { ReportRest(); });
}

void LinearDownloader::ReportRest() {
  // A small tree whose nodes share their kids can claim billions of pages.
  const std::size_t obj_count = mp_doc->GetImpl().GetXRefTable().Size();
  for (PageIterator itr = IMPL_FLX_PDFDocPageBegin(*mp_doc);
       itr.GetPageNumber() != 0 && itr.GetPageNumber() < obj_count; ++itr) {
    Report({DownloadEvent::e_page, itr.GetPageNumber()}, itr->GetSDFObj()->GetObjNum());
    if (LoadsPageWise()) Install({DownloadEvent::e_thumbnail, itr.GetPageNumber()});
  }
  const SDF::Obj* const catalog = mp_doc->GetRoot();
  if (catalog->FindObj(SDF::e_Outlines)) Report({DownloadEvent::e_outline});
  if (SDF::FindDict(SDF::FindDict(catalog, SDF::e_Names), SDF::e_Dests) || catalog->FindObj(SDF::e_Dests))
    Report({DownloadEvent::e_named_dests});
}

void LinearDownloader::Report(DocumentPart part, std::uint32_t obj_num) {
  if (m_reported.insert(part).second && m_is_ready) m_reports.Post({part.type, part.page, obj_num});
}

}  // namespace flx::PDF::Download
