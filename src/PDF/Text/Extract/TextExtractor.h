#pragma once
#include <array>
#include <atomic>
#include <cstdint>
#include <memory>
#include <string_view>

#include "Common/Text/UString.h"
#include "PDF/Font/Font.h"
#include "PDF/Pages/Page.h"
#include "PDF/Text/Extract/TextExtractorData.h"

namespace flx::PDF {
class TextPool;
class Annot;

// Finds the words, lines and paragraphs of a page, and puts them in reading order:
//
//   TextExtractor extractor;
//   extractor.Begin(page);
//   for (auto line = extractor.GetFirstLine(); line.IsValid(); line = line.NextLine())
//     for (auto word = line.FirstWord(); word.IsValid(); word = word.NextWord()) Use(word.GetText());
//
// Lines, words and styles are views that last until the next `Begin`. Coordinates are those of the page's
// content. An extractor serves one thread at a time; several may work on one document at once.
class TextExtractor {
public:
  class Line;
  class Word;
  class Style;

  // They combine with |.
  enum ProcessingFlags : std::uint32_t {
    // A ligature stays one character.
    e_keep_ligatures = 1,
    // Text that is printed twice in one place, as for a bold look, comes twice: the copies follow the rest of
    // the page.
    e_keep_duplicates = 2,
    // Each punctuation mark is a word.
    e_split_punctuation = 4,
    // Leaves out what is clipped away, or covered by an opaque image.
    e_drop_hidden = 8,
    // Leaves out text in rendering mode 3, such as that over a scan.
    e_drop_invisible = 16,
    // Hebrew and Arabic come as they are read and typed. Otherwise each line comes as it stands from left to
    // right.
    e_logical_order = 32
  };
  enum XMLFlags : std::uint32_t {
    // An element for each word.
    XMLWords = 1,
    XMLBoxes = 2,
    XMLStyles = 4,
    // Declares UTF-16, and writes references for all characters but those of ASCII.
    XMLUTF16 = 8
  };

  // For the pages that follow: lines and columns are read from the right.
  void SetRightToLeft(bool right_to_left) { m_right_to_left = right_to_left; }
  // Extracts the text within the crop box and the clip. Damaged content is passed over, and a page that isn't
  // valid has no text. When another thread sets the flag, the result is what was read until then. Throws for
  // pages with millions of glyphs.
  void Begin(const Page& page, const Rect* clip = nullptr, std::uint32_t flags = 0,
             const std::atomic<bool>* cancel = nullptr);

  int CountWords() const;
  // Throws `std::out_of_range` before the first `Begin`.
  int CountLines() const;
  // Not valid when the page has no text.
  Line GetFirstLine() const;
  // All of the result; null before the first `Begin`. While it is shared, a later `Begin` leaves it as it is.
  std::shared_ptr<const TextExtractorData> GetData() const { return mp_data; }

  // A line feed ends each line. With `dehyphen`, a word that a hyphen breaks at a line's end is joined.
  void GetAsText(UString& text, bool dehyphen = true) const;
  // Flows, paragraphs, lines and words. Throws unless the last `Begin` had a valid page.
  void GetAsXML(UString& xml, std::uint32_t flags = 0) const;
  // The words that an annotation of the page lies on, each with a space behind it.
  UString GetAnnotationText(const Annot& annot) const;

private:
  std::shared_ptr<TextExtractorData> mp_data;
  // Memory to work in, which would otherwise go back to the system after each page.
  std::shared_ptr<TextPool> mp_pool;
  Page m_page;
  bool m_right_to_left = false;
};

// The font, size and colour of some characters. An empty one throws "Style is empty".
class TextExtractor::Style {
public:
  explicit Style(const TextExtractorData::StyleRec* record = nullptr) : mp_imp(record) {}
  bool IsValid() const { return mp_imp != nullptr; }
  bool IsSame(const Style& other) const { return mp_imp == other.mp_imp; }

  Font GetFont() const;
  // Without the tag of a subset, and without a style after a comma.
  UString GetFontName() const;
  // On the page.
  double GetFontSize() const;
  // Red, green, blue.
  std::array<std::uint8_t, 3> GetColor() const;
  // 400 is normal, 700 bold.
  int GetWeight() const;
  bool IsItalic() const;
  bool IsSerif() const;
  // Null for an empty style.
  const TextExtractorData::StyleRec* GetRecord() const { return mp_imp; }

private:
  const TextExtractorData::StyleRec* mp_imp;
};

// All but `IsValid` and `IsSame` throw for a word that isn't valid, and for indexes beyond it.
class TextExtractor::Word {
public:
  Word() = default;
  bool IsValid() const { return mp_data != nullptr; }
  bool IsSame(const Word& other) const { return mp_data == other.mp_data && m_index == other.m_index; }
  // Within its line, from 1.
  int GetNumber() const;
  // Not valid after the line's last.
  Word NextWord() const;

  std::u16string_view GetText() const;
  int GetTextLength() const;
  // Fewer than characters where a ligature was expanded.
  int CountGlyphs() const;
  std::u16string_view GetGlyphText(int glyph) const;
  // On an axis-aligned line these have the line's height.
  Rect GetBBox() const;
  QuadPoint GetQuad() const;
  QuadPoint GetGlyphQuad(int glyph) const;
  Style StyleOfChar(int character) const;
  // That of most characters.
  Style GetStyle() const;
  const TextExtractorData::WordRec& GetRecord() const;

private:
  friend class Line;
  Word(const TextExtractorData& data, const TextExtractorData::LineRec& line, std::int64_t index_in_line);
  std::uint32_t GetGlyphStart(int glyph) const;

  const TextExtractorData* mp_data = nullptr;
  const TextExtractorData::LineRec* mp_line = nullptr;
  // Among the words of the page.
  std::uint32_t m_index = 0;
};

// All but `IsValid` and `IsSame` throw for a line that isn't valid.
class TextExtractor::Line {
public:
  Line() = default;
  // The index counts from 0; beyond the last line the result isn't valid.
  Line(const TextExtractorData& data, std::size_t index);
  bool IsValid() const { return mp_data != nullptr; }
  bool IsSame(const Line& other) const { return mp_data == other.mp_data && m_index == other.m_index; }
  // Within the page, from 1.
  int GetNumber() const;
  // Not valid after the page's last.
  Line NextLine() const;

  int CountWords() const;
  Word FirstWord() const { return WordAt(0); }
  // From 0; beyond the last word the result isn't valid.
  Word WordAt(int index) const;

  bool IsAxisAligned() const { return GetRecord().is_axis_aligned; }
  Rect GetBBox() const { return GetRecord().bbox; }
  QuadPoint GetQuad() const { return GetRecord().quad; }
  // From its first glyph to its last, in degrees anticlockwise; 0 when they are in one place.
  double GetAngle() const;
  // That of most words.
  Style GetStyle() const;
  // A flow is a column, or what else is read from top to bottom. Both count from 1; a line outside all
  // paragraphs has paragraph 0.
  int GetFlowId() const;
  int GetParaId() const;
  bool HasHyphenEnd() const { return GetRecord().ends_with_hyphen; }
  const TextExtractorData::LineRec& GetRecord() const;

private:
  const TextExtractorData* mp_data = nullptr;
  std::size_t m_index = 0;
};

}  // namespace flx::PDF
