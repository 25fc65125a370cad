#pragma once
#include <array>
#include <cstdint>
#include <map>
#include <span>
#include <string>
#include <tuple>
#include <vector>

#include "PDF/Base/QuadPoint.h"
#include "PDF/Text/Extract/ExtractionOptions.h"

namespace flx::PDF {

// The text of one page in reading order, with its lines, words and styles. It is filled once, line by line,
// and then only read. `TextExtractor::Line` and `Word` are the convenient way to walk it.
//
// A character is a UTF-16 unit of the text. A glyph is one character, or the letters of an expanded ligature.
class TextExtractorData {
public:
  // The content offsets of the separators, which the page doesn't have.
  static constexpr std::uint32_t s_inserted_space = 0xFFFFFFFF, s_inserted_line_end = 0xFFFFFFFE;

  struct StyleRec {
    // The font's dictionary.
    SDF::Obj* font;
    // On the page.
    double size;
    // Red, green, blue.
    std::array<std::uint8_t, 3> color;
  };
  struct WordRec {
    // Without the separator that follows.
    std::uint32_t first_char, char_count;
    std::uint32_t first_glyph, glyph_count;
  };
  struct LineRec {
    // No words when images hide them all.
    std::uint32_t first_word, word_count;
    // Both count from 1. A line outside all paragraphs has paragraph 0.
    std::uint32_t flow, paragraph;
    bool is_axis_aligned;
    bool ends_with_hyphen;
    QuadPoint quad;
    Rect bbox;
  };

  // Each word is followed by a space or, when it ends its line, by a line feed. No surrogate lacks its other
  // half.
  const std::u16string& GetText() const { return m_text; }
  // For each character, the `TextByteCounter` of its code.
  std::span<const std::uint32_t> GetContentOffsets() const { return m_content_offsets; }
  // As high as the font's glyphs on this page. A separator repeats the quad before it.
  QuadPoint GetCharQuad(std::size_t char_index) const;
  // For each glyph, the index of its first character.
  std::span<const std::uint32_t> GetGlyphStarts() const { return m_glyph_starts; }
  std::span<const WordRec> GetWords() const { return m_words; }
  std::span<const LineRec> GetLines() const { return m_lines; }
  // On an axis-aligned line it has the line's height, and starts at the lower left.
  QuadPoint GetWordQuad(const LineRec& line, const WordRec& word) const;
  // Equal styles are one record.
  std::span<const StyleRec> GetStyles() const { return m_styles; }
  // Null beyond the text.
  const StyleRec* FindStyle(std::size_t char_index) const;

  // Lines and words as numbers, with their coordinates mapped: the form that web packages hold.
  void ExportTransformed(std::vector<double>& out, const Common::Matrix2D& matrix) const;

  // --- Filling

  // A strip that glyphs stand in, side by side along x, and the map from its space to the page.
  struct Track {
    bool operator==(const Track&) const = default;
    double bottom, top;
    Common::Matrix2D to_page;
  };
  struct Extent {
    double x1, x2;
  };

  // Keeps the memory.
  void Reset(const ExtractionOptions& options);
  void Reserve(std::size_t char_count);
  void BeginLine(const QuadPoint& quad, bool is_axis_aligned, std::uint32_t flow, std::uint32_t paragraph);
  // For the glyphs that follow.
  void SetStyle(const StyleRec& style);
  void SetTrack(const Track& track);
  // Adds a glyph to the open word, or opens one.
  void AddChar(char16_t unit, std::uint32_t content_offset, Extent extent);
  // Does nothing when no word is open.
  void EndWord();
  void EndLine();

private:
  // A value for the characters from this one on.
  template <class Value>
  struct Run {
    std::uint32_t first_char;
    Value value;
  };
  void AppendChar(char16_t unit, std::uint32_t content_offset, Extent extent);
  std::uint32_t FindOrAddStyle(const StyleRec& style);

  ExtractionOptions m_options;
  std::u16string m_text;
  std::vector<std::uint32_t> m_content_offsets;
  // Quads would take four times the memory, and most callers need few of them.
  std::vector<Extent> m_extents;
  std::vector<Run<Track>> m_tracks;
  std::vector<std::uint32_t> m_glyph_starts;
  std::vector<WordRec> m_words;
  std::vector<LineRec> m_lines;
  std::vector<StyleRec> m_styles;
  std::vector<Run<std::uint32_t>> m_style_runs;
  std::map<std::tuple<SDF::Obj*, std::array<std::uint8_t, 3>, double>, std::uint32_t> m_style_index;
  // The first glyph that no word has yet.
  std::uint32_t m_open_glyph = 0;
};

}  // namespace flx::PDF
