/*
 * Sends HTTP requests through libcurl, which is loaded at run time, and follows redirects itself
 * instead of leaving them to the library. For each hop, Request works out the origin, chooses the
 * headers and calls Impl::Send, which sets up a new transfer and drives it in Perform. Meanwhile
 * libcurl hands header lines and body blocks to Reply, which enforces the size limits and notes
 * when bytes last came. An empty location in the Reply ends the loop, after a failure as well as
 * after a final answer. The connections belong to the Impl, so later hops and requests can use
 * them again.
 */
#include "Network/HTTPClient.h"

#include <algorithm>
#include <new>

#include <curl/curl.h>

#include "Common/Exception.h"
#include "Common/ScopeExit.h"
#include "Platform/Machine.h"
#include "Platform/SharedLibrary.h"

namespace flx::NetLib {

namespace {

using Clock = std::chrono::steady_clock;

constexpr int s_max_redirects = 10;
// This is 262144 bytes for the header lines of one request, those of interim answers included.
constexpr std::uint64_t s_max_header_bytes = 1 << 18;
// The page that explains an error or a redirect may be longer than the range that was asked for.
constexpr std::uint64_t s_error_page_bytes = 1 << 20;

// The line and file given are those of this function, so callers are told apart by the condition
// and the message alone.
[[noreturn]] void Fail(const char* condition, const char* message) {
  throw Common::Exception(condition, __LINE__, __FILE__, "flx::NetLib::Request", message);
}

struct CurlLibrary {
  // Members are initialised before this body runs and in the order they are declared, so the
  // library must stay above its functions.
  CurlLibrary() {
    FLX_CHECK(curl_global_init(CURL_GLOBAL_DEFAULT) == CURLE_OK, "The library failed to start");
  }

  Platform::SharedLibrary library{"libcurl.so.4"};
  FLX_LIBRARY_FUNCTION(library, curl_global_init);
  FLX_LIBRARY_FUNCTION(library, curl_free);
  FLX_LIBRARY_FUNCTION(library, curl_easy_init);
  FLX_LIBRARY_FUNCTION(library, curl_easy_cleanup);
  FLX_LIBRARY_FUNCTION(library, curl_easy_setopt);
  FLX_LIBRARY_FUNCTION(library, curl_easy_getinfo);
  FLX_LIBRARY_FUNCTION(library, curl_multi_init);
  FLX_LIBRARY_FUNCTION(library, curl_multi_cleanup);
  FLX_LIBRARY_FUNCTION(library, curl_multi_add_handle);
  FLX_LIBRARY_FUNCTION(library, curl_multi_remove_handle);
  FLX_LIBRARY_FUNCTION(library, curl_multi_perform);
  FLX_LIBRARY_FUNCTION(library, curl_multi_poll);
  FLX_LIBRARY_FUNCTION(library, curl_multi_wakeup);
  FLX_LIBRARY_FUNCTION(library, curl_multi_info_read);
  FLX_LIBRARY_FUNCTION(library, curl_slist_append);
  FLX_LIBRARY_FUNCTION(library, curl_slist_free_all);
  FLX_LIBRARY_FUNCTION(library, curl_url);
  FLX_LIBRARY_FUNCTION(library, curl_url_cleanup);
  FLX_LIBRARY_FUNCTION(library, curl_url_set);
  FLX_LIBRARY_FUNCTION(library, curl_url_get);
};

// The library is loaded at the first call and shared from then on. If loading throws, the static
// stays uninitialised and the next call tries again.
const CurlLibrary& Curl() {
  try {
    static const CurlLibrary library;
    return library;
  } catch (const Common::Exception&) {
    Fail("false", "REGDB_E_CLASSNOTREG");
  }
}

template <class Handle, class Result>
auto Own(Handle* handle, Result (*free)(Handle*)) {
  // The creating functions of libcurl report failure as null. The result type of the freeing
  // function is a parameter because curl_multi_cleanup returns a code while curl_easy_cleanup
  // returns nothing.
  if (!handle) throw std::bad_alloc();
  return std::unique_ptr<Handle, Result (*)(Handle*)>(handle, free);
}

// Turns spaces, control characters and bytes from 127 up into percent escapes: "a b" becomes
// "a%20b", and the byte 0xC3 becomes "%C3". A percent sign passes unchanged, so a URL that is
// already escaped isn't escaped twice.
std::string EscapeURL(std::string_view url) {
  std::string escaped;
  for (const char c : url) {
    // Where char is signed, a byte above 127 would be negative and make a wrong index below.
    const auto byte = static_cast<std::uint8_t>(c);
    if (byte > ' ' && byte < 127) {
      escaped += c;
    } else {
      escaped += {'%', "0123456789ABCDEF"[byte >> 4], "0123456789ABCDEF"[byte & 15]};
    }
  }
  return escaped;
}

struct Origin {
  bool operator==(const Origin&) const = default;
  std::string scheme, host, port;
};

// None unless it is a URL of http or https.
std::optional<Origin> FindOrigin(const std::string& url) {
  const auto parts = Own(Curl().curl_url(), Curl().curl_url_cleanup);
  // Without flags, libcurl guesses no scheme, so a URL that lacks one gives no origin.
  if (Curl().curl_url_set(parts.get(), CURLUPART_URL, url.c_str(), 0) != CURLUE_OK) return std::nullopt;
  const auto get = [&](CURLUPart part) {
    char* text = nullptr;
    if (Curl().curl_url_get(parts.get(), part, &text, CURLU_DEFAULT_PORT) != CURLUE_OK) return std::string();
    // The text was allocated by libcurl and has to go back through curl_free. Handle is given as
    // void because that is what curl_free takes.
    const auto owner = Own<void>(text, Curl().curl_free);
    return std::string(text);
  };
  Origin origin{get(CURLUPART_SCHEME), get(CURLUPART_HOST), get(CURLUPART_PORT)};
  if (origin.scheme != "http" && origin.scheme != "https") return std::nullopt;
  return origin;
}

// The headers that say what is wanted, and nothing about who wants it.
HeaderList WithoutSecrets(HeaderList headers) {
  std::erase_if(headers, [](const auto& header) {
    return !IsSameHeader(header.first, "Range") && !IsSameHeader(header.first, "Content-Type");
  });
  return headers;
}

constexpr const char* s_no_answer = "The server doesn't answer";
constexpr const char* s_broken_off = "The connection to the server broke off";

// Silence and cancelling don't come through here, since Perform reports them itself. The default
// covers failures such as an unknown host or a refused connection.
const char* DescribeFailure(CURLcode result) {
  switch (result) {
    case CURLE_PEER_FAILED_VERIFICATION:
    case CURLE_SSL_ISSUER_ERROR:
      return "The server's certificate isn't trusted";
    case CURLE_SSL_CONNECT_ERROR:
      return "No secure connection to the server is possible";
    // It is this side that refuses more.
    case CURLE_WRITE_ERROR:
      return "The server sends more than was asked for";
    case CURLE_PARTIAL_FILE:
    case CURLE_RECV_ERROR:
    case CURLE_SEND_ERROR:
      return s_broken_off;
    default:
      return s_no_answer;
  }
}

HTTPResponse MakeFailure(const char* reason) {
  HTTPResponse response;
  response.failure = reason;
  return response;
}

// Owns the list of header lines. A transfer refers to this list without copying it, so the object
// must outlive the transfer.
class HeaderLines {
public:
  HeaderLines() = default;
  HeaderLines(const HeaderLines&) = delete;
  HeaderLines& operator=(const HeaderLines&) = delete;
  ~HeaderLines() { Curl().curl_slist_free_all(mp_list); }

  // An empty value is written as "Name;", which libcurl sends as a header without a value. A
  // header with an empty name, or with a CR, LF or NUL in it, is dropped silently.
  void Add(const std::string& name, const std::string& value) {
    // The library takes "Name:" for the wish to leave that header out.
    const std::string line = value.empty() ? name + ";" : name + ": " + value;
    // A line end would start a header, or a request, of somebody else's choice.
    if (name.empty() || line.find_first_of(std::string_view("\r\n\0", 3)) != std::string::npos) return;
    // When this fails, the old list is still intact. It is therefore replaced only after the
    // check, and the destructor can free it.
    curl_slist* const list = Curl().curl_slist_append(mp_list, line.c_str());
    if (!list) throw std::bad_alloc();
    mp_list = list;
  }
  curl_slist* Get() const { return mp_list; }

private:
  curl_slist* mp_list = nullptr;
};

// Collects the answer to one request, within its limits.
struct Reply {
  bool AddHeaderLine(std::string_view line) {
    header_bytes += line.size();
    // Interim answers, and that of a proxy, come before the real one.
    if (line.starts_with("HTTP/")) {
      response.headers.clear();
      // In "HTTP/1.1 206 Partial Content", the text behind the first space starts with 2. Without
      // a space, npos + 1 is 0 and the whole line is tested, which starts with H and so gives
      // false.
      is_success = line.substr(line.find(' ') + 1).starts_with('2');
    } else if (const std::size_t colon = line.find(':'); colon != std::string_view::npos) {
      // Cuts blanks and the line end from both sides: "Content-Length: 5\r\n" gives "5", stored as
      // "5\r". For a blank value both searches find nothing, and the arithmetic with npos still
      // yields an empty string.
      std::string_view value = line.substr(colon + 1);
      value = value.substr(0, value.find_last_not_of(" \t\r\n") + 1);
      value.remove_prefix(std::min(value.find_first_not_of(" \t"), value.size()));
      response.headers.emplace_back(line.substr(0, colon), std::string(value) + '\r');
    }
    return header_bytes <= s_max_header_bytes;
  }

  bool AddBody(std::string_view bytes) {
    // With a limit of 100 bytes, a 404 page may still have 1048576, while a 206 answer may have
    // only the 100.
    const std::uint64_t limit = is_success ? body_limit : s_error_page_bytes;
    const std::uint64_t size = response.body.size() + bytes.size();
    // The test comes before anything is appended, so the body can reach the limit exactly but not
    // pass it.
    if (size > limit) return false;
    // Growing copies the body. Done near the limit, that would take twice the memory that is allowed.
    if (size > limit / 2) response.body.reserve(limit);
    response.body += bytes;
    return true;
  }

  // The library ends the transfer when fewer bytes are taken than it offers.
  template <bool (Reply::*add)(std::string_view)>
  static std::size_t Receive(char* bytes, std::size_t, std::size_t size, void* self) noexcept {
    // This is the Reply that Configure passed as CURLOPT_HEADERDATA and CURLOPT_WRITEDATA.
    // Exceptions must not travel through the C library, which is why running out of memory becomes
    // a return value.
    Reply& reply = *static_cast<Reply*>(self);
    reply.last_byte_time = Clock::now();
    try {
      // An empty block returns 0 either way, which equals its size and so doesn't end the
      // transfer.
      return (reply.*add)({bytes, size}) ? size : 0;
    } catch (const std::bad_alloc&) {
      return 0;
    }
  }

  std::uint64_t body_limit = 0;
  std::uint64_t header_bytes = 0;
  bool is_success = false;
  // Starts with the creation of the Reply, so the time spent connecting counts as silence too.
  Clock::time_point last_byte_time = Clock::now();
  HTTPResponse response;
  // Where a redirect leads; otherwise empty.
  std::string location;
};

// Other statuses of the 300s, such as 304, go to the caller as they are.
bool IsRedirect(long status) { return (status >= 301 && status <= 303) || status == 307 || status == 308; }

// After 303 everything but HEAD becomes GET. After 301 and 302 only POST does, so a PUT stays a
// PUT. 307 and 308 keep the method.
HTTPMethod GetMethodAfterRedirect(HTTPMethod method, std::int32_t status) {
  const bool becomes_get =
      status == 303 ? method != HTTPMethod::e_head : status < 303 && method == HTTPMethod::e_post;
  return becomes_get ? HTTPMethod::e_get : method;
}

}  // namespace

class HTTPClient::Impl {
public:
  explicit Impl(Options options) : m_options(std::move(options)) {}

  std::uint64_t GetBodyLimit() const {
    return m_options.body_limit.value_or(Platform::GetPhysicalMemory() / 2);
  }

  // One request, without following its redirect.
  Reply Send(HTTPMethod method, const std::string& url, const HeaderList& headers, std::uint64_t body_limit,
             const std::stop_token& cancel) {
    // The transfer holds pointers to the lines and the reply. Both are declared before it, so they
    // are destroyed after it.
    HeaderLines lines;
    for (const auto& [name, value] : headers) lines.Add(name, value);
    // No body is sent, and this tells the server not to wait for one.
    if (method == HTTPMethod::e_post || method == HTTPMethod::e_put) lines.Add("Content-Length", "0");
    Reply reply;
    reply.body_limit = body_limit;
    // A new handle for each request carries over no options from the last one. Open connections
    // survive because they belong to the multi handle.
    const auto transfer = Own(Curl().curl_easy_init(), Curl().curl_easy_cleanup);
    reply.response.failure = Configure(transfer.get(), method, url, lines, reply)
                                 ? Perform(transfer.get(), reply, cancel)
                                 : s_no_answer;
    // A partial body is thrown away. The status keeps its initial 400, and the location stays
    // empty.
    if (!reply.response.failure.empty()) {
      reply.response.body = std::string();
      return reply;
    }
    long status = 0;
    // libcurl resolves a relative Location against the URL. The text belongs to the transfer, so
    // it is copied before the handle goes.
    const char* location = nullptr;
    Curl().curl_easy_getinfo(transfer.get(), CURLINFO_RESPONSE_CODE, &status);
    Curl().curl_easy_getinfo(transfer.get(), CURLINFO_REDIRECT_URL, &location);
    reply.response.status = static_cast<std::int32_t>(status);
    if (location && IsRedirect(status)) reply.location = EscapeURL(location);
    return reply;
  }

private:
  bool Configure(CURL* transfer, HTTPMethod method, const std::string& url, const HeaderLines& lines,
                 Reply& reply) const {
    // curl_easy_setopt is variadic and converts nothing, so numbers must be passed as long: 1L,
    // not 1.
    const auto set = [&](CURLoption option, auto value) {
      return Curl().curl_easy_setopt(transfer, option, value) == CURLE_OK;
    };
    // The chain stops at the first option that is refused, and Send then reports a failure without
    // contacting the server. CURLOPT_CUSTOMREQUEST changes only the method's name; it takes
    // CURLOPT_NOBODY to stop libcurl from waiting for the body of a HEAD answer.
    return set(CURLOPT_URL, url.c_str()) && set(CURLOPT_PROTOCOLS_STR, "http,https") &&
           set(CURLOPT_NOSIGNAL, 1L) && set(CURLOPT_SSL_VERIFYPEER, 1L) && set(CURLOPT_SSL_VERIFYHOST, 2L) &&
           (m_options.ca_file.empty() || set(CURLOPT_CAINFO, m_options.ca_file.c_str())) &&
           set(CURLOPT_CUSTOMREQUEST, HTTPRequest::MethodName(method)) &&
           set(CURLOPT_NOBODY, long{method == HTTPMethod::e_head}) && set(CURLOPT_HTTPHEADER, lines.Get()) &&
           set(CURLOPT_HEADERFUNCTION, &Reply::Receive<&Reply::AddHeaderLine>) &&
           set(CURLOPT_HEADERDATA, &reply) && set(CURLOPT_WRITEFUNCTION, &Reply::Receive<&Reply::AddBody>) &&
           set(CURLOPT_WRITEDATA, &reply);
  }

  // Returns the failure, which is empty when there was none.
  std::string Perform(CURL* transfer, const Reply& reply, const std::stop_token& cancel) {
    CURLM* const connections = mp_connections.get();
    if (Curl().curl_multi_add_handle(connections, transfer) != CURLM_OK) return s_no_answer;
    // The transfer must leave the multi handle before Send cleans it up, on each way out of here.
    const Common::ScopeExit remove([&] { Curl().curl_multi_remove_handle(connections, transfer); });
    // curl_multi_wakeup may be called from another thread, so a cancel ends the poll below at
    // once. The callback is destroyed before the transfer is removed.
    const std::stop_callback wake(cancel, [connections] { Curl().curl_multi_wakeup(connections); });
    while (!cancel.stop_requested()) {
      int count = 0;
      if (Curl().curl_multi_perform(connections, &count) != CURLM_OK) return s_broken_off;
      // Only one transfer is added at a time, so a message means that this one has ended. It is
      // read before the silence test, so a finished answer isn't taken for a silent one.
      if (const CURLMsg* const done = Curl().curl_multi_info_read(connections, &count))
        return done->data.result == CURLE_OK ? "" : DescribeFailure(done->data.result);
      if (Clock::now() - reply.last_byte_time > m_options.max_silence)
        return reply.header_bytes > 0 ? s_broken_off : s_no_answer;
      // Waits 250 ms at most, so that silence is noticed even when nothing happens on the
      // connection.
      if (Curl().curl_multi_poll(connections, nullptr, 0, 250, nullptr) != CURLM_OK) return s_broken_off;
    }
    return "The request was cancelled";
  }

  const Options m_options;
  // Created with the Impl, so a missing library already shows when a client is constructed.
  const std::unique_ptr<CURLM, CURLMcode (*)(CURLM*)> mp_connections =
      Own(Curl().curl_multi_init(), Curl().curl_multi_cleanup);
};

HTTPClient::HTTPClient(Options options) : mp_impl(std::make_unique<Impl>(std::move(options))) {}
// Defined here because destroying the unique_ptr needs the complete Impl.
HTTPClient::~HTTPClient() = default;

HTTPResponse HTTPClient::Request(const HTTPRequest& request, const std::stop_token& cancel) {
  std::string url = EscapeURL(request.url);
  HTTPMethod method = request.method;
  const std::optional<Origin> first = FindOrigin(url);
  // An unknown method has an empty name, whose first character is the terminating zero. Both
  // checks come before anything is sent.
  if (!first || !*HTTPRequest::MethodName(method)) Fail("SUCCEEDED(hr)", "XMLHttpRequest2::Open failed");
  const std::uint64_t body_limit = request.body_limit.value_or(mp_impl->GetBodyLimit());

  Origin origin = *first;
  // Counts from 0 to 10, which makes up to eleven requests. A redirect in the eleventh answer ends
  // the loop with the failure below.
  for (int redirects = 0; redirects <= s_max_redirects; ++redirects) {
    // Compares with the first origin, not the previous one, and filters the original list anew. A
    // redirect that leads back to the first server therefore gets the full headers again.
    const HeaderList headers = origin == *first ? request.headers : WithoutSecrets(request.headers);
    Reply reply = mp_impl->Send(method, url, headers, body_limit, cancel);
    if (reply.location.empty()) return std::move(reply.response);
    const std::optional<Origin> next = FindOrigin(reply.location);
    // A step from http to https is allowed, but the way back isn't, even several hops later.
    if (!next || (origin.scheme == "https" && next->scheme != "https"))
      return MakeFailure("The server leads to an address that isn't safe to follow");
    origin = *next;
    url = std::move(reply.location);
    // Starts from the current method, so a POST that became a GET after 302 stays a GET after a
    // later 307.
    method = GetMethodAfterRedirect(method, reply.response.status);
  }
  return MakeFailure("The server leads from one address to the next, and so on");
}

HTTPResponse Request(const HTTPRequest& request, const std::stop_token& cancel) {
  return HTTPClient().Request(request, cancel);
}

}  // namespace flx::NetLib
