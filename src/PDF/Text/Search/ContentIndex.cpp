/*
 * Sorts the indexes of a page's characters by content offset once, so that two binary searches
 * find the characters of an offset range.
 */
#include "PDF/Text/Search/ContentIndex.h"

#include <algorithm>

namespace flx::PDF {

ContentIndex::ContentIndex(std::shared_ptr<const TextExtractorData> text, int page_number)
    : mp_text(std::move(text)), m_page_number(page_number) {
  const std::span<const std::uint32_t> offsets = mp_text->GetContentOffsets();
  for (std::uint32_t i = 0; i < offsets.size(); ++i) {
    if (!IsSeparatorOffset(offsets[i])) m_chars.push_back(i);
  }
  // Characters that share an offset keep their order in the text, since the sort is stable.
  std::stable_sort(m_chars.begin(), m_chars.end(),
                   [&](std::uint32_t a, std::uint32_t b) { return offsets[a] < offsets[b]; });
}

std::span<const std::uint32_t> ContentIndex::FindChars(std::int64_t first, std::int64_t end) const {
  const std::span<const std::uint32_t> offsets = mp_text->GetContentOffsets();
  const auto is_before = [&](std::uint32_t index, std::int64_t offset) { return offsets[index] < offset; };
  const auto begin = std::lower_bound(m_chars.begin(), m_chars.end(), first, is_before);
  // The search starts at `begin`, so an `end` below `first` gives an empty span.
  return {begin, std::lower_bound(begin, m_chars.end(), end, is_before)};
}

}  // namespace flx::PDF
