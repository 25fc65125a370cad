/*
 * Builds the text of a page as parallel arrays, with the content offset and quad of each UTF-16
 * unit beside it, and records glyphs, words, lines and style runs as positions in them. After
 * Reset, each line goes through BeginLine, then SetStyle and AddChar for its characters, with
 * EndWord between words, and then EndLine. A word is whatever glyphs have come since m_open_glyph.
 * ExportTransformed flattens the finished lines into one list of numbers.
 */
#include "PDF/Text/TextExtractorData.h"

#include <algorithm>
#include <cmath>

#include "Common/PointMath.h"
#include "Common/Uni.h"
#include "PDF/Text/CharClasses.h"
#include "PDF/Text/Quads.h"

namespace flx::PDF {

namespace {

// Sizes 12 and 12.005 are one style, 12 and 12.02 are two.
constexpr double s_size_tolerance = 0.01;

bool IsSameStyle(const TextExtractorData::StyleRec& a, const TextExtractorData::StyleRec& b) {
  return a.font == b.font && a.color == b.color && std::fabs(a.size - b.size) <= s_size_tolerance;
}

// Replaces unit by unit, so the length and the positions held elsewhere don't change. A high
// surrogate followed by a low one is stepped over as a pair.
void ReplaceLoneSurrogates(std::span<char16_t> text) {
  for (std::size_t i = 0; i < text.size(); ++i) {
    if (IsHighSurrogate(text[i]) && i + 1 < text.size() && IsLowSurrogate(text[i + 1])) {
      ++i;
    } else if (IsHighSurrogate(text[i]) || IsLowSurrogate(text[i])) {
      text[i] = u'\uFFFD';
    }
  }
}

template <class Container>
std::uint32_t Count(const Container& items) {
  return static_cast<std::uint32_t>(items.size());
}

}  // namespace

const TextExtractorData::StyleRec* TextExtractorData::FindStyle(std::size_t char_index) const {
  if (char_index >= m_text.size()) return nullptr;
  // Runs are in text order, so the one wanted is the last that starts at or before the character:
  // with runs from 0, 5 and 9, character 7 has the run from 5. Where two start at the same place,
  // the later counts.
  const auto next = std::partition_point(m_style_runs.begin(), m_style_runs.end(),
                                         [&](const StyleRun& run) { return run.first_char <= char_index; });
  return next == m_style_runs.begin() ? nullptr : &m_styles[std::prev(next)->style];
}

void TextExtractorData::ExportTransformed(std::vector<double>& out, const Common::Matrix2D& matrix) const {
  out.clear();
  if (m_lines.empty()) return;
  const auto append_points = [&](std::span<const Common::Point> points) {
    for (const Common::Point point : points) out.insert(out.end(), {(matrix * point).x, (matrix * point).y});
  };
  out.push_back(Count(m_lines));
  for (const LineRec& line : m_lines) {
    const std::size_t start = out.size();
    // Readers tell the two forms apart by whether this count is positive.
    const bool is_short = line.is_axis_aligned && line.word_count > 0;
    // The count is made signed before it is negated, for an unsigned one would wrap round. An
    // empty line gives 0, which readers take for the long form.
    out.push_back(static_cast<double>(is_short ? line.word_count : -std::int64_t{line.word_count}));
    // Holds the place of the line's length in numbers, which is known only after its words.
    out.push_back(0);
    const Common::Point corners[] = {{line.bbox.x1, line.bbox.y1}, {line.bbox.x2, line.bbox.y2}};
    append_points(is_short ? std::span<const Common::Point>(corners) : line.quad);
    for (const WordRec& word : GetWords().subspan(line.first_word, line.word_count)) {
      out.insert(out.end(), {word.glyph_count * 1.0, word.first_char * 1.0, word.char_count * 1.0});
      if (is_short) {
        // The two x values are enough here, since GetOpenWordQuad gives the words of an
        // axis-aligned line the height of the line.
        out.insert(out.end(), {(matrix * word.quad[0]).x, (matrix * word.quad[1]).x});
      } else {
        append_points(word.quad);
      }
    }
    // Counts from the word count on, this number included. A short line of two words has 2 + 4 + 2
    // * 5 = 16.
    out[start + 1] = static_cast<double>(out.size() - start);
  }
}

void TextExtractorData::Reset(const ExtractionOptions& options) {
  m_options = options;
  m_text.clear();
  m_content_offsets.clear();
  m_char_quads.clear();
  m_glyph_starts.clear();
  m_words.clear();
  m_lines.clear();
  m_styles.clear();
  m_style_runs.clear();
  m_style_index.clear();
  m_open_glyph = 0;
}

void TextExtractorData::Reserve(std::size_t char_count) {
  m_content_offsets.reserve(char_count);
  m_char_quads.reserve(char_count);
  m_glyph_starts.reserve(char_count);
}

void TextExtractorData::BeginLine(const QuadPoint& quad, bool is_axis_aligned, std::uint32_t flow,
                                  std::uint32_t paragraph) {
  // The word count stays 0 until EndLine fills it in.
  m_lines.push_back({Count(m_words), 0, flow, paragraph, is_axis_aligned, false, quad, GetQuadBBox(quad)});
}

void TextExtractorData::SetStyle(const StyleRec& style) {
  if (m_style_runs.empty() || !IsSameStyle(m_styles[m_style_runs.back().style], style))
    m_style_runs.push_back({Count(m_text), FindOrAddStyle(style)});
}

std::uint32_t TextExtractorData::FindOrAddStyle(const StyleRec& style) {
  // The index is sorted by font, color and size, so this finds the smallest size that could still
  // match. With 12 stored, a request for 12.005 searches from 11.995 and finds it. IsSameStyle
  // then turns down another font or color, or a size too large.
  const auto found = m_style_index.lower_bound({style.font, style.color, style.size - s_size_tolerance});
  if (found != m_style_index.end() && IsSameStyle(m_styles[found->second], style)) return found->second;
  m_style_index.emplace(std::tuple(style.font, style.color, style.size), Count(m_styles));
  m_styles.push_back(style);
  return Count(m_styles) - 1;
}

void TextExtractorData::AddChar(char16_t unit, std::uint32_t content_offset, const QuadPoint& quad) {
  const bool stands_alone = m_options.split_punctuation && IsPunctuation(unit);
  // Must come before the glyph's start is noted, since the space that EndWord adds moves the end
  // of the text. With the call below, a mark between two letters makes three words.
  if (stands_alone) EndWord();
  m_glyph_starts.push_back(Count(m_text));
  if (unit >= 0xFB00 && m_options.expand_ligatures) {
    // The letters share the offset and quad of the ligature and count as one glyph, for only one
    // start was noted.
    for (const char16_t letter : Uni::DecomposeLigature(&unit)) AppendChar(letter, content_offset, quad);
  } else {
    AppendChar(unit, content_offset, quad);
  }
  if (stands_alone) EndWord();
}

// The text grows only here, which keeps the three arrays equally long, so that one index serves
// them all.
inline void TextExtractorData::AppendChar(char16_t unit, std::uint32_t content_offset,
                                          const QuadPoint& quad) {
  m_text.push_back(unit);
  m_content_offsets.push_back(content_offset);
  m_char_quads.push_back(quad);
}

// Needs an open line and at least one open glyph; EndWord sees to the latter.
QuadPoint TextExtractorData::GetOpenWordQuad() const {
  const std::span<const QuadPoint> quads = GetCharQuads().subspan(m_glyph_starts[m_open_glyph]);
  const LineRec& line = m_lines.back();
  if (!line.is_axis_aligned) {
    QuadPoint quad = quads.front();
    MergeQuads(quad, quads.subspan(1));
    return quad;
  }
  // Starts with no width at the first character and widens over the rest. The height is that of
  // the line, so the words of a line are equally high.
  Rect box(quads[0][0].x, line.bbox.y1, quads[0][0].x, line.bbox.y2);
  for (const QuadPoint& quad : quads) {
    box.x1 = std::min(box.x1, std::min(quad[0].x, quad[1].x));
    box.x2 = std::max(box.x2, std::max(quad[0].x, quad[1].x));
  }
  return ToQuad(box);
}

void TextExtractorData::EndWord() {
  // With no open glyph there is no word, so repeated calls add neither empty words nor second
  // spaces.
  if (m_open_glyph == m_glyph_starts.size()) return;
  const std::uint32_t first_char = m_glyph_starts[m_open_glyph];
  m_words.push_back({first_char, Count(m_text) - first_char, m_open_glyph,
                     Count(m_glyph_starts) - m_open_glyph, GetOpenWordQuad()});
  m_open_glyph = Count(m_glyph_starts);
  // Comes after the word is recorded, so the space isn't part of it. It has a quad and an offset
  // of its own only to keep the arrays in step.
  AppendChar(u' ', s_inserted_space, m_char_quads.back());
}

void TextExtractorData::EndLine() {
  EndWord();
  LineRec& line = m_lines.back();
  line.word_count = Count(m_words) - line.first_word;
  // An empty line must leave here, or the last unit of the line before would be overwritten.
  if (line.word_count == 0) return;
  // Turns the space that EndWord put after the last word into the line end.
  m_text.back() = u'\n';
  m_content_offsets.back() = s_inserted_line_end;
  // Waits for the end of the line because the halves of a pair arrive in separate calls of
  // AddChar.
  ReplaceLoneSurrogates(std::span(m_text).subspan(m_words[line.first_word].first_char));
  // The last unit is now the line end, so the hyphen would be the one before: in "ab-" and its
  // line end, 4 units, that is index 2.
  line.ends_with_hyphen = m_text.size() >= 4 && IsLineEndHyphen(m_text, m_text.size() - 2);
}

}  // namespace flx::PDF
