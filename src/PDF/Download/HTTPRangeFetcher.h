#pragma once
#include <memory>
#include <mutex>
#include <vector>

#include "Network/HTTPClient.h"
#include "PDF/Download/RangeFetcher.h"

namespace flx::SDF {
class Obj;
}

namespace flx::PDF::Download {

// Fetches ranges of one version of a file from a server, and refuses all other bytes.
class HTTPRangeFetcher final : public IRangeFetcher {
public:
  // The probe is an earlier answer about the file, which tells its version.
  HTTPRangeFetcher(std::string url, std::uint64_t file_length, NetLib::HeaderList extra_headers,
                   const NetLib::HTTPResponse& probe, NetLib::HTTPClient::Options transport = {});

  std::string Fetch(ByteRange range, const std::stop_token& cancel) override;

private:
  NetLib::HTTPResponse Send(const NetLib::HTTPRequest& request, const std::stop_token& cancel);
  bool HoldsRange(const NetLib::HTTPResponse& response, ByteRange range) const;
  bool IsSameVersion(const NetLib::HTTPResponse& response) const;

  const std::string m_url;
  const std::uint64_t m_file_length;
  const NetLib::HeaderList m_extra_headers;
  const NetLib::HTTPClient::Options m_transport;
  NetLib::HTTPResponse m_probe;
  std::mutex m_mutex;
  // Kept for their connections: a handshake costs more than a chunk.
  std::vector<std::unique_ptr<NetLib::HTTPClient>> m_idle_clients;
};

// Throws unless the status is 200 or 206.
void CheckHTTPResponseData(const NetLib::HTTPResponse& response);
// The entries of a dictionary that are strings. Empty for anything else, and for null.
NetLib::HeaderList HeadersFromDict(const SDF::Obj* dict);

}  // namespace flx::PDF::Download
