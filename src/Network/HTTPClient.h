#pragma once
#include <chrono>
#include <memory>
#include <stop_token>
#include <string>

#include "Network/HTTPRequest.h"

namespace flx::NetLib {

// Sends requests one after the other, and keeps its connections open between them. For one thread at a time.
class HTTPClient {
public:
  struct Options {
    // A request may take any time, but fails when no byte comes for so long.
    std::chrono::milliseconds max_silence = std::chrono::seconds(120);
    // The authorities to trust in place of the system's, as a PEM file.
    std::string ca_file = {};
    // For requests without a limit of their own. None stands for half the machine's memory.
    std::optional<std::uint64_t> body_limit = {};
  };

  HTTPClient() : HTTPClient(Options()) {}
  // Throws when the system has no HTTP library.
  explicit HTTPClient(Options options);
  ~HTTPClient();

  // Waits for the whole answer. Throws unless the method is known and the URL is one of http or https. All
  // later failures are the status 400 with a reason: no connection, a bad certificate, a refused redirect,
  // silence, a body above the limit, and a cancel.
  //
  // Follows ten redirects, but none from https to http. Other servers than the first get none of the caller's
  // headers.
  HTTPResponse Request(const HTTPRequest& request, const std::stop_token& cancel = {});

private:
  class Impl;
  std::unique_ptr<Impl> mp_impl;
};

// One request on a connection of its own. Safe to call from any thread.
HTTPResponse Request(const HTTPRequest& request, const std::stop_token& cancel = {});

}  // namespace flx::NetLib
