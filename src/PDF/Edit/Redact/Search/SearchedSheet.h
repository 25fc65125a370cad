#pragma once
#include <array>
#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <span>
#include <string>
#include <utility>
#include <vector>

#include "PDF/Base/Rect.h"
#include "PDF/Edit/Redact/Search/ActualTexts.h"
#include "PDF/Text/Extract/TextByteCounter.h"
#include "PDF/Text/Extract/TextExtractorImpl.h"
#include "PDF/Text/Search/LetterMatcher.h"

namespace flx::PDF {

// The characters of a sheet in one of the orders in which they can be read.
struct OrderedText {
  // As indexes in the text of the sheet.
  std::vector<LetterMatcher::Hit> Find(const LetterMatcher& matcher) const;
  LetterMatcher::Hit ToSources(const LetterMatcher::Hit& hit) const;
  void Add(char16_t unit, LetterDistance distance, std::uint32_t source);

  std::u16string units;
  std::vector<LetterDistance> distances;
  // For each unit, its index in the text of the sheet.
  std::vector<std::uint32_t> sources;
};

// A sheet's text, for what may go on on the next page.
struct SearchedText {
  std::shared_ptr<const TextExtractorData> text;
  // The second one is empty where it is the same.
  OrderedText in_layout, in_content;
  // For each text that was sought, the indexes of the characters that belong to its hits.
  std::map<const LetterMatcher*, std::set<std::uint32_t>> known;
};

// What content shows, hides or says of itself, on a page or in a stream.
struct ContentHits {
  void Count(const LetterMatcher& text, std::size_t number) {
    count += number;
    found.insert(&text);
  }

  // Of all texts, and those that have any.
  std::size_t count = 0;
  std::set<const LetterMatcher*> found;
  // Where the hits lie, in the space of the content. The pieces of a hit are about as large as its glyphs
  // where it is slanted.
  std::vector<Rect> regions;
  // Of hits on the page that lie across other text, as watermarks do. Nothing else may go in their places.
  std::vector<QuadPoint> letters;
  // The code has the text in what draws nothing, or can't be read whole, and others might read more of it.
  // All that goes when the content is written anew.
  bool must_rewrite = false;
  // That is because data can't be decoded to their end.
  bool is_cut = false;
  // The box around the images that were drawn after some text.
  std::optional<Rect> late_images;
  // Whether images take most of the page, and no unseen text says what they show.
  bool is_picture = false;
  // Of the page itself, without that of patterns and glyphs.
  SearchedText text;
};

// Adds the boxes of the characters, in one piece where they are neighbours.
void AddRegions(const TextExtractorData& text, const LetterMatcher::Hit& hit, std::vector<Rect>& regions);

// Texts that belong together, such as those of a page or of a pattern's cell.
class SearchedSheet {
public:
  explicit SearchedSheet(bool is_page = false) : m_is_page(is_page) {}

  void Add(const Element& text);
  void AddGraphics(const Element& element);
  // Marked content may tell its text itself, or a structure element that has it.
  enum Teller { e_content, e_structure };
  void BeginActualText(Teller teller, const UString& text, const SDF::Obj* owner = nullptr) {
    m_actual_texts[teller].Begin(text, m_position.Get(), owner);
  }
  void EndActualText(Teller teller) { m_actual_texts[teller].End(m_position.Get()); }

  // Once, after the last text.
  SearchedText Search(LetterMatchers matchers, ContentHits& hits);

private:
  // Texts that no layout takes, in the order of the content, and where each character lies.
  struct LooseText {
    std::u16string units;
    std::vector<QuadPoint> quads;
  };

  bool IsSeen(const TextExtractorData& text, std::size_t index) const;
  bool LiesAcrossText(const TextExtractorData& text, const LetterMatcher::Hit& hit,
                      std::span<const Rect> regions) const;
  void AddFlat(const Element& text, const Common::Matrix2D& matrix);
  void AddCodes(const Element& text, const Common::Matrix2D& matrix);
  static void SearchLoose(const LooseText& text, const LetterMatcher& matcher, ContentHits& hits);

  const bool m_is_page;
  TextPool m_pool;
  // Where text is drawn over itself, each copy must go.
  TextExtractorImpl m_engine{{.remove_duplicates = false, .logical_order = true}, m_pool, nullptr};
  TextByteCounter m_position;

  // By their tellers.
  std::array<ActualTexts, 2> m_actual_texts;

  // From one position up to another, where text draws nothing.
  std::vector<std::pair<std::uint32_t, std::uint32_t>> m_unseen;
  // Each with its position: it hides the text before.
  std::vector<std::pair<std::uint32_t, Rect>> m_images;

  // Without an extent.
  LooseText m_flat;
  // Codes that a font doesn't explain. Other programs take them for characters.
  LooseText m_codes;
  // The same text as it shows, as far as the font's program tells.
  LooseText m_shown;
};

}  // namespace flx::PDF
