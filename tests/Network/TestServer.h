#pragma once
#include <cstdlib>
#include <memory>
#include <string>
#include <thread>

#include <httplib.h>

namespace flx::NetLib {

// A server on a free port of this machine. It waits for its clients, so it must outlive them.
class TestServer {
public:
  using Handler = httplib::Server::Handler;

  explicit TestServer(const Handler& handler)
      : TestServer(handler, std::make_unique<httplib::Server>(), "http") {}
  TestServer(const Handler& handler, X509* certificate, EVP_PKEY* key)
      : TestServer(handler, std::make_unique<httplib::SSLServer>(certificate, key), "https") {}
  ~TestServer() {
    mp_server->stop();
    m_thread.join();
  }

  std::string GetURL(const std::string& path = "/", const std::string& host = "127.0.0.1") const {
    return m_scheme + "://" + host + ":" + std::to_string(m_port) + path;
  }
  // Keeps the server from cutting the answer to the range that was asked for.
  static void IgnoreRange(const httplib::Request& request) {
    const_cast<httplib::Request&>(request).ranges.clear();
  }

private:
  TestServer(const Handler& handler, std::unique_ptr<httplib::Server> server, std::string scheme)
      : mp_server(std::move(server)), m_scheme(std::move(scheme)) {
    [[maybe_unused]] static const int without_proxy = setenv("no_proxy", "*", 1);
    // A busy machine must not look like a client that has gone.
    mp_server->set_keep_alive_timeout(600).set_read_timeout(600).set_write_timeout(600).set_tcp_nodelay(true);
    mp_server->Get(".*", handler).Post(".*", handler);
    m_port = mp_server->bind_to_any_port("127.0.0.1");
    m_thread = std::thread([this] { mp_server->listen_after_bind(); });
    while (m_port > 0 && !mp_server->is_running()) std::this_thread::yield();
  }

  std::unique_ptr<httplib::Server> mp_server;
  std::string m_scheme;
  int m_port = 0;
  std::thread m_thread;
};

}  // namespace flx::NetLib
