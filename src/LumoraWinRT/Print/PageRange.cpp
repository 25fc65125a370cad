/*
 * Turns the text that a user types for a page range into page numbers, in two steps.
 * ParsePageRange checks only the form and yields spans; ListPages then checks these against the
 * length of the document. So a malformed text gives an empty result, while a page that doesn't
 * exist gives an exception with a message.
 */
#include "LumoraWinRT/Print/PageRange.h"

#include <limits>
#include <optional>
#include <string_view>

namespace folivex::PDF {

namespace {

class RangeScanner {
public:
  explicit RangeScanner(std::u16string_view text) : m_text(text) {}

  bool IsAtEnd() {
    SkipSpace();
    return m_text.empty();
  }
  // Leaves the text as it is, apart from leading space, when another character comes next.
  bool Take(char16_t unit) {
    SkipSpace();
    if (!m_text.starts_with(unit)) return false;
    m_text.remove_prefix(1);
    return true;
  }
  // The largest number stands for all that are larger.
  std::optional<std::int32_t> TakeNumber() {
    SkipSpace();
    constexpr std::int64_t largest = std::numeric_limits<std::int32_t>::max();
    std::int64_t number = 0;
    const std::size_t old_size = m_text.size();
    // The cap applies after each digit, so the 64-bit product can't overflow however many digits
    // follow: 99999999999 becomes 2147483647.
    for (; !m_text.empty() && m_text[0] >= u'0' && m_text[0] <= u'9'; m_text.remove_prefix(1))
      number = std::min(number * 10 + (m_text[0] - u'0'), largest);
    if (m_text.size() == old_size) return std::nullopt;
    return static_cast<std::int32_t>(number);
  }

private:
  void SkipSpace() {
    constexpr std::u16string_view space = u" \t\n\v\f\r\u00A0\u202F\u3000";
    // When only space is left, the search gives npos, and the minimum removes the rest.
    m_text.remove_prefix(std::min(m_text.find_first_not_of(space), m_text.size()));
  }

  std::u16string_view m_text;
};

}  // namespace

// "1-3, 7" gives {1, 3, true} and {7, 7, false}. "1-", "1,,2" and "1 2" give nothing.
std::vector<PageSpan> ParsePageRange(const String& text) {
  RangeScanner scanner(text.Units());
  std::vector<PageSpan> spans;
  do {
    const std::optional<std::int32_t> first = scanner.TakeNumber();
    if (!first) return {};
    const bool is_range = scanner.Take(u'-');
    const std::optional<std::int32_t> last = is_range ? scanner.TakeNumber() : first;
    if (!last) return {};
    spans.push_back({*first, *last, is_range});
  } while (scanner.Take(u','));
  if (!scanner.IsAtEnd()) return {};
  return spans;
}

std::vector<std::uint32_t> ListPages(const std::vector<PageSpan>& spans, std::uint32_t page_count) {
  // Compared in 64 bits, since the two types differ in sign.
  const auto is_beyond = [&](std::int32_t page) { return static_cast<std::int64_t>(page) > page_count; };
  // By their numbers, so that a page named a million times is still one.
  std::vector<bool> is_listed(std::size_t{page_count} + 1);
  for (const PageSpan& span : spans) {
    // A range has to ascend: "3-3" and "5-2" are refused, while a plain "3" is fine.
    const bool is_wrong =
        span.first < 1 || is_beyond(span.last) || (span.is_range && span.first >= span.last);
    if (is_wrong && span.is_range) {
      throw InvalidPageException("Invalid page(s) in range " + std::to_string(span.first) + " - " +
                                 std::to_string(span.last));
    }
    if (is_wrong) throw InvalidPageException("Invalid page " + std::to_string(span.first));
    for (std::int32_t page = span.first; page <= span.last; ++page) is_listed[page] = true;
  }
  std::vector<std::uint32_t> pages;
  for (std::uint32_t page = 1; page <= page_count; ++page)
    if (is_listed[page]) pages.push_back(page);
  return pages;
}

}  // namespace folivex::PDF
