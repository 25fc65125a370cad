#pragma once
#include <cstdint>
#include <map>
#include <optional>
#include <set>
#include <span>
#include <string>
#include <vector>

#include "PDF/Base/Rect.h"
#include "PDF/Text/Search/LetterMatcher.h"

namespace flx::SDF {
class Obj;
}

namespace flx::PDF {
class ContentIndex;
class Element;
class TextExtractorData;
struct OrderedText;

// Each /ActualText of a sheet, or each other text that is told of content: other programs read it in place of
// glyphs or pictures. Positions are those of the strings in the content.
class ActualTexts {
public:
  // What is inside another one doesn't count. Several parts of the content may have one text in common, which
  // the first of them stands for: then `owner` is the same.
  void Begin(const UString& text, std::uint32_t position, const SDF::Obj* owner = nullptr);
  void End(std::uint32_t position);
  // A picture that the open one stands for, if there is one.
  void AddGraphics(const Element& element);
  bool IsEmpty() const { return m_entries.empty(); }

  struct Hit {
    // Their indexes in the text.
    LetterMatcher::Hit glyphs;
    std::vector<Rect> pictures;
  };
  // The hits that an /ActualText has a part in, but not those within one. `known` has the indexes of the
  // characters that belong to others.
  std::vector<Hit> Find(const ContentIndex& index, const OrderedText& ordered,
                        const std::set<std::uint32_t>& known, const LetterMatcher& matcher) const;

private:
  struct Entry {
    std::u16string text;
    // There may be no string between them.
    std::uint32_t start, end;
    std::vector<Rect> pictures;
    // The entry that has the text.
    std::size_t first;
  };
  using EntryIndex = std::optional<std::size_t>;
  class Reading;

  std::vector<EntryIndex> FindOwners(const TextExtractorData& text) const;

  std::vector<Entry> m_entries;
  int m_depth = 0;
  // The first entry of each.
  std::map<const SDF::Obj*, std::size_t> m_owners;
};

}  // namespace flx::PDF
