#include "PDF/Download/HTTPRangeFetcher.h"

#include "Common/Exception.h"
#include "SDF/Values.h"

namespace flx::PDF::Download {

using NetLib::HTTPResponse;

HTTPRangeFetcher::HTTPRangeFetcher(std::string url, std::uint64_t file_length,
                                   NetLib::HeaderList extra_headers, const HTTPResponse& probe,
                                   NetLib::HTTPClient::Options transport)
    : m_url(std::move(url)),
      m_file_length(file_length),
      m_extra_headers(std::move(extra_headers)),
      m_transport(std::move(transport)) {
  m_probe.headers = probe.headers;
}

std::string HTTPRangeFetcher::Fetch(ByteRange range, const std::stop_token& cancel) {
  HTTPResponse response =
      Send({m_url, range.offset, range.length, &m_extra_headers, "", {}, "application/xml"}, cancel);
  CheckHTTPResponseData(response);
  FLX_CHECK(HoldsRange(response, range) && IsSameVersion(response), s_missing_bytes);
  return std::move(response.body);
}

HTTPResponse HTTPRangeFetcher::Send(const NetLib::HTTPRequest& request, const std::stop_token& cancel) {
  std::unique_lock lock(m_mutex);
  if (m_idle_clients.empty()) m_idle_clients.push_back(std::make_unique<NetLib::HTTPClient>(m_transport));
  std::unique_ptr<NetLib::HTTPClient> client = std::move(m_idle_clients.back());
  m_idle_clients.pop_back();
  lock.unlock();
  HTTPResponse response = client->Request(request, cancel);
  lock.lock();
  m_idle_clients.push_back(std::move(client));
  return response;
}

bool HTTPRangeFetcher::HoldsRange(const HTTPResponse& response, ByteRange range) const {
  if (response.body.size() != range.length) return false;
  if (response.status == 200) return range.length == m_file_length;
  return response.FindHeader("Content-Range") == "bytes " + std::to_string(range.offset) + "-" +
                                                     std::to_string(range.offset + range.length - 1) + "/" +
                                                     std::to_string(m_file_length);
}

bool HTTPRangeFetcher::IsSameVersion(const HTTPResponse& response) const {
  for (const char* const name : {"ETag", "Last-Modified"}) {
    const auto first = m_probe.FindHeader(name), now = response.FindHeader(name);
    if (first && now) return first == now;
  }
  return true;
}

void CheckHTTPResponseData(const HTTPResponse& response) {
  if (response.status == 200 || response.status == 206) return;
  FLX_CHECK(response.failure.empty(), response.failure);
  FLX_CHECK(false, "Server returned an HTTP error code (" + std::to_string(response.status) + "): " + response.status_text + "\n");
}

NetLib::HeaderList HeadersFromDict(const SDF::Obj* dict) {
  NetLib::HeaderList headers;
  if (!dict || !dict->IsDict()) return headers;
  for (SDF::DictIterator entry = dict->DictBegin(); entry != dict->DictEnd(); ++entry) {
    if (entry.Value()->IsString())
      headers.emplace_back(entry.Key().GetName(), SDF::GetText(entry.Value()).ConvertToUtf8());
  }
  return headers;
}

}  // namespace flx::PDF::Download
