#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace flx::NetLib {

enum class HTTPMethod : std::uint32_t { e_post, e_get, e_put, e_delete, e_head };

// Names and values, in order. A name may occur several times.
using HeaderList = std::vector<std::pair<std::string, std::string>>;

// Names of headers are the same in upper and lower case.
bool IsSameHeader(std::string_view first, std::string_view second);

// What to ask a server for.
struct HTTPRequest {
  // The headers are sent in this order: `first_headers`, Content-Type, Range, `extra_headers`.
  HTTPRequest(HTTPMethod request_method, std::string request_url, const HeaderList* extra_headers = nullptr,
              std::string request_body = {}, HeaderList first_headers = {}, std::string type = {});
  // A GET for a part of the file.
  HTTPRequest(std::string request_url, std::uint64_t offset, std::uint64_t length,
              const HeaderList* extra_headers = nullptr, std::string request_body = {},
              HeaderList first_headers = {}, std::string type = {});

  void AddRange(std::uint64_t offset, std::uint64_t length);
  // Null adds nothing.
  void AddHeaders(const HeaderList* list);
  // Does nothing unless there are both a user name and a password.
  void AddBasicAuthorization();
  // Empty for an unknown method.
  static const char* MethodName(HTTPMethod method);

  HTTPMethod method;
  std::string url;
  std::string content_type;
  HeaderList headers;
  // Kept, but never sent.
  std::string body;
  std::string password;
  std::string user_name;
  // A longer answer fails. AddRange sets it to the range's length; none stands for the client's limit.
  std::optional<std::uint64_t> body_limit;

private:
  void Prepare();
  void NormalizeURL();
};

struct HTTPResponse {
  // The status when no complete answer came.
  static constexpr std::int32_t s_failed = 400;

  // The value of the first header of that name, without its line end.
  std::optional<std::string_view> FindHeader(std::string_view name) const;

  std::int32_t status = s_failed;
  // Each value ends in a carriage return.
  HeaderList headers;
  std::string body;
  // Always empty.
  std::string status_text;
  // Why no complete answer came, as a sentence for users. Empty when one did, whatever it says.
  std::string failure;
};

}  // namespace flx::NetLib
