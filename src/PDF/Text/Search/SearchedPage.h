#pragma once
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "PDF/Text/Extract/TextExtractorData.h"
#include "PDF/Text/Search/SearchText.h"
#include "PDF/Text/Search/ShownText.h"

namespace flx::PDF {
class ContentIndex;
class Highlights;

// The text of a page as a search shows it. Ranges are those of this text.
class SearchedPage {
public:
  // Null stands for a page without text.
  SearchedPage(std::shared_ptr<const TextExtractorData> text, int page_number);

  std::u16string_view GetText() const { return m_shown.units; }
  // Valid until another form is asked for.
  const SearchText& GetSearchText(const SearchText::Form& form);

  // So that it splits no surrogate pair.
  TextRange Widen(TextRange range) const;
  // The range, with a word before it and some after.
  TextRange FindContext(const TextRange& range, bool stops_at_sentences) const;
  // An entry for each part of the range that the content shows in one go.
  void AddHighlights(const TextRange& range, bool right_to_left, Highlights& highlights);

private:
  std::uint32_t GetContentOffset(std::size_t index) const {
    return mp_text->GetContentOffsets()[m_shown.sources[index]];
  }
  std::size_t FindContextStart(std::size_t begin, bool stops_at_sentences) const;
  std::size_t FindContextEnd(std::size_t end) const;

  std::shared_ptr<const TextExtractorData> mp_text;
  int m_page_number;
  ShownText m_shown;
  std::optional<SearchText> m_search_text;
  // Only pages with a hit need it.
  std::shared_ptr<const ContentIndex> mp_index;
};

}  // namespace flx::PDF
