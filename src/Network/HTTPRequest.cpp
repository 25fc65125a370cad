/*
 * Builds the headers and URL of a request and looks up headers in an answer. The constructors
 * complete the URL, then append to one list, so the order of their calls is the order of sending.
 * Credentials aren't taken by the constructors: they have to be set before AddBasicAuthorization
 * is called.
 */
#include "Network/HTTPRequest.h"

#include <algorithm>

#include "Common/Text/Base64.h"

namespace flx::NetLib {

bool IsSameHeader(std::string_view first, std::string_view second) {
  // Folds only the letters A to Z, whatever the locale.
  const auto lower = [](char c) { return c >= 'A' && c <= 'Z' ? c - 'A' + 'a' : c; };
  return std::equal(first.begin(), first.end(), second.begin(), second.end(),
                    [&](char a, char b) { return lower(a) == lower(b); });
}

HTTPRequest::HTTPRequest(HTTPMethod request_method, std::string request_url, const HeaderList* extra_headers,
                         std::string request_body, HeaderList first_headers, std::string type)
    : method(request_method),
      url(std::move(request_url)),
      content_type(std::move(type)),
      headers(std::move(first_headers)),
      body(std::move(request_body)) {
  Prepare();
  AddHeaders(extra_headers);
}

HTTPRequest::HTTPRequest(std::string request_url, std::uint64_t offset, std::uint64_t length,
                         const HeaderList* extra_headers, std::string request_body, HeaderList first_headers,
                         std::string type)
    : HTTPRequest(HTTPMethod::e_get, std::move(request_url), nullptr, std::move(request_body),
                  std::move(first_headers), std::move(type)) {
  AddRange(offset, length);
  AddHeaders(extra_headers);
}

void HTTPRequest::Prepare() {
  NormalizeURL();
  if (!content_type.empty()) headers.emplace_back("Content-Type", content_type);
}

void HTTPRequest::NormalizeURL() {
  if (url.find("://") == std::string::npos) url = "http://" + url;
}

void HTTPRequest::AddRange(std::uint64_t offset, std::uint64_t length) {
  // Both ends of a range are inclusive: offset 100 and length 50 give "bytes=100-149".
  headers.emplace_back("Range",
                       "bytes=" + std::to_string(offset) + "-" + std::to_string(offset + length - 1));
  body_limit = length;
}

void HTTPRequest::AddHeaders(const HeaderList* list) {
  if (list) headers.insert(headers.end(), list->begin(), list->end());
}

void HTTPRequest::AddBasicAuthorization() {
  if (user_name.empty() || password.empty()) return;
  const std::string credentials = user_name + ":" + password;
  const std::span bytes(reinterpret_cast<const std::uint8_t*>(credentials.data()), credentials.size());
  headers.emplace_back("Authorization", "Basic " + Common::Base64Encode(bytes));
}

const char* HTTPRequest::MethodName(HTTPMethod method) {
  // The order must match that of HTTPMethod, whose values are the indices.
  constexpr const char* names[] = {"POST", "GET", "PUT", "DELETE", "HEAD"};
  const auto index = static_cast<std::size_t>(method);
  return index < std::size(names) ? names[index] : "";
}

// The view points into the headers and lasts only as long as they stay unchanged.
std::optional<std::string_view> HTTPResponse::FindHeader(std::string_view name) const {
  for (const auto& [key, value] : headers)
    if (IsSameHeader(key, name)) return std::string_view(value).substr(0, value.find('\r'));
  return std::nullopt;
}

}  // namespace flx::NetLib
