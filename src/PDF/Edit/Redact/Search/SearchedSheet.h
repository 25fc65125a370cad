#pragma once
#include <cstdint>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "PDF/Base/Rect.h"
#include "PDF/Text/Extract/TextByteCounter.h"
#include "PDF/Text/Extract/TextExtractorImpl.h"
#include "PDF/Text/Search/LetterMatcher.h"

namespace flx::PDF {

// What content shows, hides or says of itself, on a page or in a stream.
struct ContentHits {
  std::size_t count = 0;
  // Where the hits lie, in the space of the content. The pieces of a hit are about as large as its glyphs
  // where it is slanted.
  std::vector<Rect> regions;
};

// Texts that belong together, such as those of a page or of a pattern's cell.
class SearchedSheet {
public:
  void Add(const Element& text);
  // Other programs read this in place of the texts up to its end. What is inside another one doesn't count.
  void BeginActualText(const UString& text);
  void EndActualText() { --m_actual_text_depth; }

  // Once, after the last text.
  void Search(const LetterMatcher& matcher, ContentHits& hits);

private:
  // A string that an /ActualText stands for, by its place in the content.
  struct Replaced {
    std::uint32_t start, end;
    std::size_t actual_text;
  };

  void AddFlat(const Element& text, const Common::Matrix2D& matrix);
  void NoteBlanks(const Element& text, std::uint32_t offset);
  std::vector<std::uint8_t> FindGaps(const TextExtractorData& text) const;
  std::vector<std::optional<std::size_t>> FindActualTexts(const TextExtractorData& text) const;
  void SearchActualTexts(const TextExtractorData& text, const std::vector<std::uint8_t>& gaps,
                         const std::set<std::uint32_t>& known, const LetterMatcher& matcher,
                         ContentHits& hits) const;
  void SearchFlat(const LetterMatcher& matcher, ContentHits& hits) const;

  TextPool m_pool;
  TextExtractorImpl m_engine{{}, m_pool, nullptr};
  TextByteCounter m_position;
  // The glyphs next to a blank, by their places in the content.
  std::vector<std::uint32_t> m_before_blanks, m_after_blanks;
  std::uint32_t m_last_glyph = 0;
  bool m_is_after_blank = false;

  std::vector<std::u16string> m_actual_texts;
  int m_actual_text_depth = 0;
  std::vector<Replaced> m_replaced;

  // Text without an extent, for which no layout has room.
  std::u16string m_flat_text;
  std::vector<Common::Point> m_flat_places;
};

}  // namespace flx::PDF
