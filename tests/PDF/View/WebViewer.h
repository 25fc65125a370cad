#pragma once
#include <algorithm>
#include <string>
#include <vector>

#include "Network/TestServer.h"
#include "PDF/Download/ServedFile.h"
#include "PDF/PDFDoc.h"
#include "PDF/View/PDFViewImplTiled.h"
#include "SDF/DocImpl.h"

namespace flx::PDF {

inline std::string SaveToString(const PDFDoc& doc, std::uint32_t flags) {
  const DocLock lock(&doc.GetSDFDoc(), true);
  const auto bytes = doc.GetSDFDoc().Save(flags, nullptr, "%PDF-1.7");
  return {bytes.begin(), bytes.end()};
}

inline std::span<const std::uint8_t> AsBytes(const std::string& text) {
  return {reinterpret_cast<const std::uint8_t*>(text.data()), text.size()};
}

// Makes each page take so many bytes more in the file.
inline void PadPages(const PDFDoc& doc, std::size_t size) {
  for (std::uint32_t page = 1; page <= doc.GetPageCount(); ++page) {
    doc.GetPage(page).GetSDFObj()->Put(
        "Padding", doc.GetSDFDoc().CreateIndirectStream(AsBytes(Download::MakeNoise(size, page))));
  }
}

// Without a copy of the whole file for each range.
inline void ServeBytes(const std::string& file, httplib::Response& response) {
  response.set_content_provider(file.size(), "application/pdf",
                                [&file](std::size_t offset, std::size_t length, httplib::DataSink& sink) {
                                  return sink.write(file.data() + offset, length);
                                });
}

// Does what a control does: brings the events of a download to the thread that drives the view.
template <class View>
class WebViewer {
public:
  using Type = Download::DownloadEvent::Type;
  struct Event {
    Type type;
    PDFDoc* doc;
    std::uint32_t page, obj_num;
    std::string message;
  };
  using Events = std::vector<Event>;

  WebViewer() { view.SetDownloadEventCallback(OnEvent, this); }

  // Passes on the events that have come.
  void Dispatch() {
    for (const Events all = events.Get(); m_dispatched < all.size();) Dispatch(all[m_dispatched++]);
  }
  // Passes on the events up to this one, or up to a failure. Gives the failure's message.
  std::string RunUntil(Type type, std::uint32_t page = 0) {
    for (std::size_t i = 0;; ++i) {
      const Event event = events.Await([&](const Events& all) { return all.size() > i; })[i];
      if (i == m_dispatched) Dispatch(event), ++m_dispatched;
      if (event.type == Type::e_failed || (event.type == type && event.page == page)) return event.message;
    }
  }
  std::size_t Count(Type type) {
    const Events all = events.Get();
    return std::count_if(all.begin(), all.end(), [&](const Event& event) { return event.type == type; });
  }

  // On the event's own thread, before it is noted.
  std::function<void(const Event&)> on_event;
  Download::Watched<Events> events;
  // The pages whose arrival changed the layout.
  std::vector<int> resized_pages;
  std::unique_ptr<PDFDoc> handed_over;

private:
  static void OnEvent(Type type, PDFDoc* doc, std::uint32_t page, std::uint32_t obj_num, const char* message,
                      void* data) {
    WebViewer& self = *static_cast<WebViewer*>(data);
    const Event event{type, doc, page, obj_num, message ? message : ""};
    if (self.on_event) self.on_event(event);
    self.events.Update([&](Events& all) { all.push_back(event); });
  }
  void Dispatch(const Event& event) {
    const int page = static_cast<int>(event.page);
    if (event.type == Type::e_opened) {
      if (auto doc = view.AttachDownloadedDocument(event.doc)) handed_over = std::move(doc);
    } else if (event.type == Type::e_page) {
      if (view.OnPageDownloaded(event.doc, page, event.obj_num)) resized_pages.push_back(page);
    } else if (event.type == Type::e_finished) {
      view.OnDownloadFinished(event.doc);
    }
  }

  std::size_t m_dispatched = 0;

public:
  // Last, so that it is closed first.
  View view;
};

}  // namespace flx::PDF
