#pragma once
#include <cstdint>
#include <string>
#include <vector>

#include "PDF/Base/Rect.h"
#include "PDF/Edit/Redact/Search/ActualTexts.h"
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
  void AddGraphics(const Element& element) { m_actual_texts.AddGraphics(element); }
  void BeginActualText(const UString& text) { m_actual_texts.Begin(text, m_position.Get()); }
  void EndActualText() { m_actual_texts.End(m_position.Get()); }

  // Once, after the last text.
  void Search(const LetterMatcher& matcher, ContentHits& hits);

private:
  void AddFlat(const Element& text, const Common::Matrix2D& matrix);
  void NoteBlanks(const Element& text, std::uint32_t offset);
  std::vector<std::uint8_t> FindGaps(const TextExtractorData& text) const;
  void SearchFlat(const LetterMatcher& matcher, ContentHits& hits) const;

  TextPool m_pool;
  // Where text is drawn over itself, each copy must go.
  TextExtractorImpl m_engine{{.remove_duplicates = false}, m_pool, nullptr};
  TextByteCounter m_position;
  // The glyphs next to a blank, by their places in the content.
  std::vector<std::uint32_t> m_before_blanks, m_after_blanks;
  std::uint32_t m_last_glyph = 0;
  bool m_is_after_blank = false;

  ActualTexts m_actual_texts;

  // Text without an extent, for which no layout has room.
  std::u16string m_flat_text;
  std::vector<Common::Point> m_flat_places;
};

}  // namespace flx::PDF
