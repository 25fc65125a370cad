#pragma once
#include <memory>
#include <optional>
#include <stop_token>
#include <string>

#include "Network/HTTPClient.h"

namespace flx::PDF {
class PDFDoc;
namespace Download {
class DownloadContext;
class DownloadListener;
class LinearDownloader;
}  // namespace Download

struct HTTPRequestOptions {
  // Sent with every request, after our own.
  NetLib::HeaderList headers = {};
  NetLib::HTTPClient::Options transport = {};
};

struct URLRequest {
  std::string url;
  std::optional<std::string> password = {};
  // Keeps what a progressive download has fetched for the next. May be empty.
  std::string cache_path;
  HTTPRequestOptions options = {};
};

// A document from a server. Where that serves ranges, the document is there after the head and the tail of
// its file, and the rest follows; otherwise the whole file is fetched first.
class RemoteDoc {
public:
  // Null when the password is wrong or missing. Throws for other failures, and soon after a cancel. The
  // listener must live as long as the result, and hears nothing before LinearDownloader::SetReady.
  static std::unique_ptr<RemoteDoc> Open(const URLRequest& request, Download::DownloadListener& listener,
                                         const std::stop_token& cancel);
  // Waits for the download's threads. It locks the document for that, so stop its other readers first.
  ~RemoteDoc();

  PDFDoc& GetDoc() const { return *mp_doc; }
  // The document must still outlive this object.
  std::unique_ptr<PDFDoc> HandOver();

  bool IsProgressive() const { return m_is_progressive; }
  // Null also after a save, which replaces the document's input. The caller holds the document's lock.
  Download::LinearDownloader* FindDownloader() const;
  // These two need no lock.
  bool IsIncomplete() const;
  // Ends the fetching, and makes all throw who wait for bytes.
  void Halt() const;

private:
  RemoteDoc();
  bool OpenWhole(const std::string& file, const URLRequest& request);
  bool StartProgressiveDownload(std::unique_ptr<Download::LinearDownloader> downloader,
                                const URLRequest& request, const std::stop_token& cancel);
  void Own(std::unique_ptr<PDFDoc> doc);

  std::unique_ptr<PDFDoc> mp_owned_doc;
  PDFDoc* mp_doc = nullptr;
  bool m_is_progressive = false;
  std::weak_ptr<Download::DownloadContext> mp_context;
  // That of a web package, which fills its document without being its input.
  std::unique_ptr<Download::LinearDownloader> mp_package_downloader;
};

}  // namespace flx::PDF
