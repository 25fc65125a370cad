#include "Network/HTTPClient.h"

#include <future>

#include <gmock/gmock.h>

#include "Common/Exception.h"
#include "Network/Certificate.h"
#include "Network/TestServer.h"

namespace flx::NetLib {
namespace {

using In = const httplib::Request&;
using Out = httplib::Response&;
using testing::HasSubstr;
using testing::Not;

HTTPRequest Get(const std::string& url, const HeaderList& headers = {}) {
  return {HTTPMethod::e_get, url, &headers};
}

void Echo(In in, Out out) {
  TestServer::IgnoreRange(in);
  out.body = in.method + " " + in.path + "\n";
  for (const auto& [name, value] : in.headers) out.body += name + "=" + value + "\n";
}

void Redirect(In in, Out out) {
  TestServer::IgnoreRange(in);
  if (!in.has_param("to")) return Echo(in, out);
  out.set_redirect(in.get_param_value("to"));
  out.set_header("X-Redirect", "1");
}

TEST(HTTPRequest, OrdersItsHeaders) {
  const HeaderList extra = {{"B", "2"}};
  HTTPRequest request("server/file.pdf", 0, 102400, &extra, "", {{"A", "1"}}, "text/xml");
  request.user_name = "Aladdin";
  request.AddBasicAuthorization();
  request.password = "open sesame";
  request.AddBasicAuthorization();
  EXPECT_EQ(request.url, "http://server/file.pdf");
  EXPECT_EQ(request.headers, (HeaderList{{"A", "1"},
                                         {"Content-Type", "text/xml"},
                                         {"Range", "bytes=0-102399"},
                                         {"B", "2"},
                                         {"Authorization", "Basic QWxhZGRpbjpvcGVuIHNlc2FtZQ=="}}));
}

TEST(HTTPClient, GetsFilesRangesAndErrors) {
  const TestServer server([](In in, Out out) {
    out.body = "0123456789";
    if (in.path == "/") return;
    TestServer::IgnoreRange(in);
    out.status = in.path == "/whole" ? 200 : 404;
  });
  HTTPClient client;
  const HTTPResponse head = client.Request({HTTPMethod::e_head, server.GetURL()});
  EXPECT_THAT(head.headers, testing::Contains(testing::Pair("Content-Length", "10\r")));
  EXPECT_EQ(head.FindHeader("content-length"), "10");
  EXPECT_EQ(head.body, "");
  const struct {
    HTTPRequest request;
    int status;
    const char* body;
  } cases[] = {
      {Get(server.GetURL()), 200, "0123456789"},
      {{server.GetURL(), 2, 3}, 206, "234"},
      {{server.GetURL("/missing"), 2, 3}, 404, "0123456789"},
      {{server.GetURL("/whole"), 2, 3}, 400, ""},
      {Get("127.0.0.1:1/nobody"), 400, ""},
  };
  for (const auto& c : cases) {
    const HTTPResponse response = client.Request(c.request);
    EXPECT_EQ(response.status, c.status) << c.request.url;
    EXPECT_EQ(response.body, c.body) << c.request.url;
  }
}

TEST(HTTPClientHostile, OpensOnlyHTTP) {
  for (const HTTPRequest& request : {Get("file:///etc/passwd"), Get("ftp://server/file"), Get("http://"),
                                     HTTPRequest(HTTPMethod{5}, "server")}) {
    EXPECT_THAT([&] { Request(request); },
                testing::ThrowsMessage<Common::Exception>(testing::StrEq("XMLHttpRequest2::Open failed")));
  }
}

TEST(HTTPClientHostile, SendsNoForgedHeaders) {
  const TestServer server(Echo);
  const HeaderList headers = {{"A", "1\r\nForged: 1"}, {"B\nForged", "1"}, {"Good", "1"}};
  EXPECT_THAT(Request({HTTPMethod::e_post, server.GetURL("/a b\xC3\xA4"), &headers}).body,
              AllOf(HasSubstr("POST /a b\xC3\xA4\n"), HasSubstr("Good=1"), Not(HasSubstr("Forged"))));
}

TEST(HTTPClientHostile, KeepsSecretsFromOtherServers) {
  const TestServer first(Redirect), other(Echo);
  const HeaderList headers = {{"X-Api-Key", "secret"}, {"Range", "bytes=0-4"}};
  const auto follow = [&](const std::string& to) {
    return Request(Get(first.GetURL("/?to=" + to, "user:password@127.0.0.1"), headers));
  };
  EXPECT_THAT(follow("/here").body,
              AllOf(HasSubstr("/here"), HasSubstr("secret"), HasSubstr("Authorization")));
  for (const std::string& to : {other.GetURL(), other.GetURL().substr(5), first.GetURL("/", "localhost")}) {
    const HTTPResponse response = follow(to);
    EXPECT_THAT(response.body,
                AllOf(HasSubstr("bytes=0-4"), Not(HasSubstr("secret")), Not(HasSubstr("Authorization"))));
    EXPECT_FALSE(response.FindHeader("X-Redirect"));
  }
  EXPECT_THAT(follow("file:///etc/passwd").failure, HasSubstr("isn't safe to follow"));
}

TEST(HTTPClientHostile, FollowsTenRedirects) {
  const TestServer server([](In in, Out out) {
    if (const int left = std::stoi(in.path.substr(1))) out.set_redirect(std::to_string(left - 1));
  });
  EXPECT_EQ(Request(Get(server.GetURL("/10"))).status, 200);
  EXPECT_EQ(Request(Get(server.GetURL("/11"))).status, 400);
}

TEST(HTTPClientHostile, ChecksCertificates) {
  const Certificate certificate;
  const TestServer secure(Redirect, certificate.x509, certificate.key), plain(Echo);
  HTTPClient trusting({.ca_file = certificate.path});
  EXPECT_EQ(trusting.Request(Get(secure.GetURL())).status, 200);
  EXPECT_EQ(trusting.Request(Get(secure.GetURL("/", "localhost"))).status, 400);
  EXPECT_EQ(trusting.Request(Get(secure.GetURL("/?to=" + plain.GetURL()))).status, 400);
  const HTTPResponse refused = Request(Get(secure.GetURL()));
  EXPECT_EQ(refused.status, 400);
  EXPECT_EQ(refused.failure, "The server's certificate isn't trusted");
}

TEST(HTTPClientHostile, EndsEndlessAndBrokenAnswers) {
  const TestServer server([](In in, Out out) {
    const auto repeat = [](std::size_t, httplib::DataSink& sink) { return sink.write("0123456789", 10); };
    const auto break_off = [](std::size_t, std::size_t, httplib::DataSink& sink) {
      return !sink.write("01", 2);
    };
    if (in.path == "/endless") out.set_chunked_content_provider("a/b", repeat);
    if (in.path == "/short") out.set_content_provider(100, "a/b", break_off);
    for (int i = 0; in.path == "/headers" && i < 1000; ++i) out.set_header("A", std::string(1000, 'a'));
  });
  const std::pair<const char*, const char*> cases[] = {
      {"/endless", "The server sends more than was asked for"},
      {"/short", "The connection to the server broke off"},
      {"/headers", "The server sends more than was asked for"},
  };
  for (const auto& [path, failure] : cases) {
    HTTPRequest request = Get(server.GetURL(path));
    request.body_limit = 1000;
    const HTTPResponse response = Request(request);
    EXPECT_EQ(response.status, 400) << path;
    EXPECT_EQ(response.failure, failure) << path;
    EXPECT_EQ(response.body, "") << path;
  }
}

TEST(HTTPClientThreads, LeavesASilentServer) {
  std::stop_source cancel;
  std::promise<void> end;
  const TestServer server([&, ended = end.get_future().share()](In in, Out) {
    if (in.path == "/cancel") cancel.request_stop();
    ended.wait();
  });
  HTTPClient impatient({.max_silence = std::chrono::milliseconds(20), .ca_file = ""});
  EXPECT_EQ(impatient.Request(Get(server.GetURL())).failure, "The server doesn't answer");
  HTTPClient patient({.max_silence = std::chrono::hours(24), .ca_file = ""});
  EXPECT_EQ(patient.Request(Get(server.GetURL("/cancel")), cancel.get_token()).status, 400);
  end.set_value();
}

}  // namespace
}  // namespace flx::NetLib
