/*
 * Keeps the shown text of a page and answers in its indices, whatever form a search compares. The
 * search text is made on demand, and only the last form is kept. `sources` leads from a shown unit
 * to its content offset, by which the context finds line ends and the highlights find runs in the
 * content.
 */
#include "PDF/Text/Search/SearchedPage.h"

#include <algorithm>

#include "Common/Text/Uni.h"
#include "PDF/Text/CharClasses.h"
#include "PDF/Text/Search/ContentIndex.h"
#include "PDF/Text/Search/Highlights.h"

namespace flx::PDF {

namespace {

constexpr std::size_t s_max_context_before = 30;
constexpr int s_context_delimiters_after = 10;

}  // namespace

// `m_shown` is built from `mp_text`, which must therefore stay declared before it.
SearchedPage::SearchedPage(std::shared_ptr<const TextExtractorData> text, int page_number)
    : mp_text(std::move(text)),
      m_page_number(page_number),
      m_shown(mp_text ? std::u16string_view(mp_text->GetText()) : std::u16string_view()) {}

const SearchText& SearchedPage::GetSearchText(const SearchText::Form& form) {
  if (!m_search_text || m_search_text->form != form)
    m_search_text.emplace(m_shown.units, m_shown.line_end_hyphens, form);
  return *m_search_text;
}

TextRange SearchedPage::Widen(TextRange range) const {
  if (range.begin > 0 && IsLowSurrogate(m_shown.units[range.begin])) --range.begin;
  if (range.end < m_shown.units.size() && IsLowSurrogate(m_shown.units[range.end])) ++range.end;
  return range;
}

TextRange SearchedPage::FindContext(const TextRange& range, bool stops_at_sentences) const {
  return Widen({FindContextStart(range.begin, stops_at_sentences), FindContextEnd(range.end)});
}

// Goes back over the rest of the hit's own word and the delimiters to the start of the word
// before. In "the big cat", a hit at 8 gives 4. Without such a word it returns `begin`; after 30
// units it stops, even inside a word.
std::size_t SearchedPage::FindContextStart(std::size_t begin, bool stops_at_sentences) const {
  bool has_left_word = false, in_previous_word = false;
  std::size_t start = begin;
  for (; start > 1 && begin - start < s_max_context_before; --start) {
    const bool is_delimiter = IsDelimiter(m_shown.units[start - 1]);
    const bool begins_sentence = stops_at_sentences &&
                                 GetContentOffset(start - 1) == TextExtractorData::s_inserted_line_end &&
                                 m_shown.units[start] >= u'A' && m_shown.units[start] <= u'Z';
    // When a sentence begins before a previous word was reached, nothing is added in front of the
    // hit.
    if ((in_previous_word && is_delimiter) || begins_sentence) return in_previous_word ? start : begin;
    in_previous_word = has_left_word && !is_delimiter;
    has_left_word = has_left_word || is_delimiter;
  }
  if (!in_previous_word) return begin;
  return start > 1 ? start : 0;
}

std::size_t SearchedPage::FindContextEnd(std::size_t end) const {
  for (int delimiters = 0; end < m_shown.units.size(); ++end) {
    // The tenth delimiter is left out when a word follows it, and taken when another delimiter or
    // the end of the text does.
    if (IsDelimiter(m_shown.units[end]) && ++delimiters == s_context_delimiters_after)
      return end + 1 == m_shown.units.size() || IsDelimiter(m_shown.units[end + 1]) ? end + 1 : end;
  }
  return end;
}

// Gathers content offsets into a run from `low` to `high`, and begins another when the content has
// characters in between. Offsets 5, 6, 7 give one entry at 5 of length 3. Text from the right may
// also grow a run downwards: 9, 8, 7 give one at 7 of length 3.
void SearchedPage::AddHighlights(const TextRange& range, bool right_to_left, Highlights& highlights) {
  if (!mp_index) mp_index = std::make_shared<ContentIndex>(mp_text, m_page_number);
  highlights.SetPageText(mp_index);
  // Empty while `low` is above `high`.
  std::int64_t low = 1, high = 0;
  const auto end_run = [&] {
    if (low <= high)
      highlights.Add(
          {m_page_number, static_cast<std::int32_t>(low), static_cast<std::int32_t>(high - low + 1)});
    // Marks the run as empty, so that the next call doesn't add it again.
    high = low - 1;
  };
  for (std::size_t i = range.begin; i < range.end; ++i) {
    const std::int64_t offset = GetContentOffset(i);
    if (offset == TextExtractorData::s_inserted_line_end) end_run();
    if (IsSeparatorOffset(offset)) continue;
    const bool is_open = low <= high;
    if (is_open && offset >= high && mp_index->FindChars(high + 1, offset).empty()) {
      high = offset;
    } else if (is_open && (right_to_left || Common::IsRightToLeftChar(m_shown.units[i])) && offset <= low &&
               mp_index->FindChars(offset + 1, low).empty()) {
      low = offset;
    } else {
      end_run();
      low = high = offset;
    }
  }
  end_run();
}

}  // namespace flx::PDF
