#pragma once
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "PDF/Text/Extract/TextExtractorData.h"

namespace flx::PDF {

// The characters of a page's text in the order of their content offsets, without the separators.
class ContentIndex {
public:
  ContentIndex(std::shared_ptr<const TextExtractorData> text, int page_number);

  const TextExtractorData& GetText() const { return *mp_text; }
  int GetPageNumber() const { return m_page_number; }
  // The indexes of those whose offsets lie from `first` up to `end`.
  std::span<const std::uint32_t> FindChars(std::int64_t first, std::int64_t end) const;

private:
  std::shared_ptr<const TextExtractorData> mp_text;
  int m_page_number;
  std::vector<std::uint32_t> m_chars;
};

inline bool IsSeparatorOffset(std::uint32_t offset) {
  return offset >= TextExtractorData::s_inserted_line_end;
}

}  // namespace flx::PDF
