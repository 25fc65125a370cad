/*
 * Opens a PDF from a URL, either piece by piece through range requests or as one whole fetch. Open
 * asks for the length and for the first five bytes, and chooses the progressive way when exactly
 * five bytes come back and the length is known. There a LinearDownloader becomes the document's
 * input, or is kept beside a document that it fills. Both ways end in Authorize, whose false
 * becomes a null result. The download's context is held weakly, so that Halt and IsIncomplete can
 * reach it without the document's lock.
 */
#include "PDF/View/Remote/RemoteDoc.h"

#include <algorithm>
#include <charconv>

#include "Common/Exception.h"
#include "PDF/Base/DocLock.h"
#include "PDF/Download/HTTPRangeFetcher.h"
#include "PDF/Download/LinearDownloader.h"
#include "PDF/PDFDoc.h"
#include "SDF/Security/PasswordText.h"
#include "SDF/WrongPassword.h"

namespace flx::PDF {

using Download::LinearDownloader;
using NetLib::HTTPMethod;
using NetLib::HTTPResponse;

namespace {

// Asks a server about one file, over one connection.
class Probe {
public:
  Probe(const URLRequest& request, const std::stop_token& cancel)
      : m_request(request), m_cancel(cancel), m_client(request.options.transport) {}

  // 0 when the server doesn't tell.
  std::uint64_t GetLength() {
    const HTTPResponse response = Send(MakeRequest(HTTPMethod::e_head));
    const std::string_view text = response.FindHeader("Content-Length").value_or("");
    std::uint64_t length = 0;
    // A missing header gives an empty text, and from_chars leaves the 0 in place for that, for
    // text without leading digits and for a number too large for 64 bits.
    std::from_chars(text.data(), text.data() + text.size(), length);
    return length;
  }
  // A server that knows no ranges answers with the whole file.
  HTTPResponse GetFirstBytes(std::uint64_t count) {
    NetLib::HTTPRequest request(m_request.url, 0, count, &m_request.options.headers, "", {}, s_content_type);
    // The answer may be the whole file instead of the few bytes asked for, and Open then uses that
    // body as the document, so its size must not be limited to count.
    request.body_limit.reset();
    return Send(request);
  }
  HTTPResponse GetAll() { return Send(MakeRequest(HTTPMethod::e_get)); }

private:
  static constexpr const char* s_content_type = "application/xml";

  NetLib::HTTPRequest MakeRequest(HTTPMethod method) const {
    return {method, m_request.url, &m_request.options.headers, "", {}, s_content_type};
  }
  HTTPResponse Send(const NetLib::HTTPRequest& request) {
    HTTPResponse response = m_client.Request(request, m_cancel);
    Download::CheckHTTPResponseData(response);
    return response;
  }

  // Both are references to what Open was given, so a probe must not outlive that call.
  const URLRequest& m_request;
  const std::stop_token& m_cancel;
  NetLib::HTTPClient m_client;
};

// The result is a view into the text, which must stay alive and unchanged while the bytes are in
// use.
std::span<const std::uint8_t> ToBytes(const std::string& text) {
  return {reinterpret_cast<const std::uint8_t*>(text.data()), text.size()};
}

// The bytes are tried first as they came, then in each encoding derived from reading them as
// UTF-8. The search stops at the first one that the document accepts.
bool TryPassword(PDFDoc& doc, const std::string& password) {
  if (doc.InitStdSecurityHandler(ToBytes(password))) return true;
  const auto encodings = SDF::ListPasswordEncodings(UString(password, UString::e_utf8));
  return std::any_of(encodings.begin(), encodings.end(),
                     [&](const auto& bytes) { return doc.InitStdSecurityHandler(bytes); });
}

// A password that is present but empty still counts as given and goes to TryPassword. Without one,
// only WrongPassword turns into false; other exceptions go on to the caller of Open.
bool Authorize(PDFDoc& doc, const std::optional<std::string>& password) {
  if (password) return TryPassword(doc, *password);
  try {
    return doc.InitSecurityHandler();
  } catch (const SDF::WrongPassword&) {
    // No password would help with the others, such as an unknown handler.
    return false;
  }
}

}  // namespace

RemoteDoc::RemoteDoc() = default;

RemoteDoc::~RemoteDoc() {
  // A whole document has no download to end. The flag is also still false when the opening threw
  // before there was a document, and mp_doc is null then.
  if (!m_is_progressive) return;
  // Halting comes before the lock: a reader that waits for bytes while holding the document would
  // otherwise keep this from getting it.
  Halt();
  const DocLock lock(&mp_doc->GetSDFDoc(), false);
  if (LinearDownloader* const downloader = FindDownloader()) downloader->Close();
}

std::unique_ptr<RemoteDoc> RemoteDoc::Open(const URLRequest& request, Download::DownloadListener& listener,
                                           const std::stop_token& cancel) {
  const std::string& surl = request.url;
  FLX_CHECK(surl.length(), "Invalid (empty) URL");
  constexpr std::uint64_t probe_size = 5;
  Probe probe(request, cancel);
  const std::uint64_t length = probe.GetLength();
  HTTPResponse response = probe.GetFirstBytes(probe_size);
  // A server that ignores the range sends, say, 80,000 bytes here instead of 5, and so counts as
  // one without ranges.
  const bool serves_ranges = response.body.size() == probe_size;

  std::unique_ptr<RemoteDoc> remote(new RemoteDoc);
  bool is_authorized = false;
  if (serves_ranges && length > 0) {
    auto fetcher = std::make_unique<Download::HTTPRangeFetcher>(surl, length, request.options.headers,
                                                                response, request.options.transport);
    is_authorized = remote->StartProgressiveDownload(
        std::make_unique<LinearDownloader>(listener, length, std::move(fetcher), request.cache_path), request,
        cancel);
  } else {
    // An answer with status 200 that isn't five bytes long is taken as the file itself and saves a
    // second fetch. Five bytes with an unknown length, or another status, lead to a full request.
    if (serves_ranges || response.status != 200) response = probe.GetAll();
    is_authorized = remote->OpenWhole(response.body, request);
  }
  return is_authorized ? std::move(remote) : nullptr;
}

bool RemoteDoc::OpenWhole(const std::string& file, const URLRequest& request) {
  Own(std::make_unique<PDFDoc>(ToBytes(file)));
  return Authorize(*mp_doc, request.password);
}

bool RemoteDoc::StartProgressiveDownload(std::unique_ptr<LinearDownloader> downloader,
                                         const URLRequest& request, const std::stop_token& cancel) {
  // Taken before the downloader is moved away and before the callback below, which needs the
  // context to have something to halt.
  mp_context = downloader->ShareContext();
  // Covers the fetching in Open and in Authorize. If the cancel came earlier, the callback runs at
  // once; on return it is unregistered, and later cancels must call Halt themselves.
  const std::stop_callback halt(cancel, [this] { Halt(); });
  downloader->Open();
  if (downloader->GetHandler().IsReadFromFile()) {
    Own(std::make_unique<PDFDoc>(std::move(downloader)));
  } else {
    Own(std::make_unique<PDFDoc>());
    mp_package_downloader = std::move(downloader);
  }
  // Set after Own, since the destructor uses mp_doc once this is true, and before Authorize, so
  // that a wrong password still gets the download closed.
  m_is_progressive = true;
  if (!Authorize(*mp_doc, request.password)) return false;
  FindDownloader()->Attach(mp_doc->GetSDFDoc());
  return true;
}

void RemoteDoc::Own(std::unique_ptr<PDFDoc> doc) {
  mp_owned_doc = std::move(doc);
  mp_doc = mp_owned_doc.get();
}

// Only the ownership leaves. mp_doc keeps pointing to the document, which the destructor of a
// progressive one still locks.
std::unique_ptr<PDFDoc> RemoteDoc::HandOver() { return std::move(mp_owned_doc); }

LinearDownloader* RemoteDoc::FindDownloader() const {
  return mp_package_downloader ? mp_package_downloader.get() : LinearDownloader::Of(mp_doc->GetSDFDoc());
}

bool RemoteDoc::IsIncomplete() const {
  // A context that no longer exists counts as complete.
  const auto context = mp_context.lock();
  return context && !context->IsComplete();
}

void RemoteDoc::Halt() const {
  if (const auto context = mp_context.lock()) context->Halt();
}

}  // namespace flx::PDF
