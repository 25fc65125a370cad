#pragma once
#include <cstdint>
#include <string>
#include <vector>

#include <folivex/Runtime/String.h>

namespace folivex::PDF {

// Tells users what is wrong with the pages that they named. Not for apps.
class InvalidPageException {
public:
  explicit InvalidPageException(String message) : m_message(std::move(message)) {}
  const String& GetMessage() const { return m_message; }

private:
  String m_message;
};

// A part of "1-3, 7". Of a single page, both are the same.
struct PageSpan {
  std::int32_t first, last;
  bool is_range;
};

// Empty when the text is no list of pages.
std::vector<PageSpan> ParsePageRange(const String& text);
// The pages in ascending order, each once. Throws InvalidPageException for the first part that is wrong.
std::vector<std::uint32_t> ListPages(const std::vector<PageSpan>& spans, std::uint32_t page_count);

}  // namespace folivex::PDF
