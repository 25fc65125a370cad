/*
 * Stores the text of a page, line by line, and answers where its characters lie and which style
 * they have. The text, content offsets and extents run in parallel, one entry for each UTF-16
 * unit, while glyphs, words and lines are index ranges over them. Styles and tracks are kept as
 * runs, with an entry only where the value changes. To fill it, `BeginLine` comes first, a track
 * and a style must be set before the first character, `EndWord` parts the words, and `EndLine`
 * completes the line's record.
 */
#include "PDF/Text/Extract/TextExtractorData.h"

#include <algorithm>
#include <cmath>

#include "Common/Geometry/PointMath.h"
#include "Common/Text/Uni.h"
#include "PDF/Text/CharClasses.h"
#include "PDF/Text/Quads.h"

namespace flx::PDF {

namespace {

constexpr double s_size_tolerance = 0.01;

bool IsSameStyle(const TextExtractorData::StyleRec& a, const TextExtractorData::StyleRec& b) {
  return a.font == b.font && a.color == b.color && std::fabs(a.size - b.size) <= s_size_tolerance;
}

void ReplaceLoneSurrogates(std::span<char16_t> text) {
  // Works in place, one unit for one, so that indexes into the text stay right. A high surrogate
  // before a whole pair is replaced alone, and the pair is kept.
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
  // Taken before an item is added, this is the index that the item will get.
  return static_cast<std::uint32_t>(items.size());
}

// The first run starts with the first character.
template <class Runs>
const auto& FindRunValue(const Runs& runs, std::size_t char_index) {
  const auto starts_before = [&](const auto& run) { return run.first_char <= char_index; };
  // The run sought is the last that starts at or before the character: with runs from 0 and 5,
  // character 3 is in the first and 7 in the second. Of runs with the same start, the last one set
  // counts. The list must not be empty.
  return std::prev(std::partition_point(runs.begin(), runs.end(), starts_before))->value;
}

}  // namespace

QuadPoint TextExtractorData::GetCharQuad(std::size_t char_index) const {
  // Throws for an index beyond the text, before the runs are searched.
  const Extent& extent = m_extents.at(char_index);
  const Track& track = FindRunValue(m_tracks, char_index);
  return ToQuad(Rect(extent.x1, track.bottom, extent.x2, track.top), track.to_page);
}

QuadPoint TextExtractorData::GetWordQuad(const LineRec& line, const WordRec& word) const {
  const QuadPoint first = GetCharQuad(word.first_char);
  // A word has at least one glyph, so the subtraction can't wrap. Glyph starts are enough, as the
  // letters of one glyph share its extent.
  const std::span<const std::uint32_t> rest =
      GetGlyphStarts().subspan(word.first_glyph + 1, word.glyph_count - 1);
  if (line.is_axis_aligned) {
    Rect box = GetQuadBBox(first);
    for (const std::uint32_t start : rest) box.Unite(GetQuadBBox(GetCharQuad(start)));
    return ToQuad(Rect(box.x1, line.bbox.y1, box.x2, line.bbox.y2));
  }
  std::vector<QuadPoint> others;
  others.reserve(rest.size());
  for (const std::uint32_t start : rest) others.push_back(GetCharQuad(start));
  QuadPoint quad = first;
  MergeQuads(quad, others);
  return quad;
}

const TextExtractorData::StyleRec* TextExtractorData::FindStyle(std::size_t char_index) const {
  return char_index < m_text.size() ? &m_styles[FindRunValue(m_style_runs, char_index)] : nullptr;
}

void TextExtractorData::ExportTransformed(std::vector<double>& out, const Common::Matrix2D& matrix) const {
  out.clear();
  // Without lines the output stays empty and doesn't even hold a count of 0.
  if (m_lines.empty()) return;
  const auto append_points = [&](std::span<const Common::Point> points) {
    for (const Common::Point point : points) out.insert(out.end(), {(matrix * point).x, (matrix * point).y});
  };
  out.push_back(Count(m_lines));
  for (const LineRec& line : m_lines) {
    const std::size_t start = out.size();
    // Readers tell the two forms apart by whether this count is positive.
    const bool is_short = line.is_axis_aligned && line.word_count > 0;
    // A line without words gets 0 and so the long form. The count is widened before it is negated,
    // as an unsigned one would wrap.
    out.push_back(static_cast<double>(is_short ? line.word_count : -std::int64_t{line.word_count}));
    // Holds the place of the record's length, which is known only after the words.
    out.push_back(0);
    const Common::Point corners[] = {{line.bbox.x1, line.bbox.y1}, {line.bbox.x2, line.bbox.y2}};
    append_points(is_short ? std::span<const Common::Point>(corners) : line.quad);
    for (const WordRec& word : GetWords().subspan(line.first_word, line.word_count)) {
      out.insert(out.end(), {word.glyph_count * 1.0, word.first_char * 1.0, word.char_count * 1.0});
      const QuadPoint quad = GetWordQuad(line, word);
      if (is_short) {
        // Two x values suffice, since the words of such a line share its height. A short record of
        // two words has 2 + 4 + 2 * 5 = 16 numbers.
        out.insert(out.end(), {(matrix * quad[0]).x, (matrix * quad[1]).x});
      } else {
        append_points(quad);
      }
    }
    // The length includes the count and itself, so that adding it to the record's start leads to
    // the next line.
    out[start + 1] = static_cast<double>(out.size() - start);
  }
}

void TextExtractorData::Reset(const ExtractionOptions& options) {
  // The vectors cleared below keep their capacity for the next page. The style index has to go
  // together with the styles, since it holds positions among them.
  m_options = options;
  m_text.clear();
  m_content_offsets.clear();
  m_extents.clear();
  m_tracks.clear();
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
  m_extents.reserve(char_count);
  m_glyph_starts.reserve(char_count);
}

void TextExtractorData::BeginLine(const QuadPoint& quad, bool is_axis_aligned, std::uint32_t flow,
                                  std::uint32_t paragraph) {
  // The word count and the hyphen flag are filled in by `EndLine`.
  m_lines.push_back({Count(m_words), 0, flow, paragraph, is_axis_aligned, false, quad, GetQuadBBox(quad)});
}

void TextExtractorData::SetStyle(const StyleRec& style) {
  // Compares with the stored style and not with the last one passed in, so sizes that creep up in
  // tiny steps still start a new run once they are beyond the tolerance.
  if (m_style_runs.empty() || !IsSameStyle(m_styles[m_style_runs.back().value], style))
    m_style_runs.push_back({Count(m_text), FindOrAddStyle(style)});
}

void TextExtractorData::SetTrack(const Track& track) {
  if (m_tracks.empty() || m_tracks.back().value != track) m_tracks.push_back({Count(m_text), track});
}

std::uint32_t TextExtractorData::FindOrAddStyle(const StyleRec& style) {
  // Finds the smallest stored size of this font and colour that isn't too small. With 12 stored,
  // 12.005 searches from 11.995 and reuses it; 12.02 searches from 12.01 and is added. Reuse
  // matters because styles are compared by the address of their record.
  const auto found = m_style_index.lower_bound({style.font, style.color, style.size - s_size_tolerance});
  if (found != m_style_index.end() && IsSameStyle(m_styles[found->second], style)) return found->second;
  m_style_index.emplace(std::tuple(style.font, style.color, style.size), Count(m_styles));
  m_styles.push_back(style);
  return Count(m_styles) - 1;
}

void TextExtractorData::AddChar(char16_t unit, std::uint32_t content_offset, Extent extent) {
  const bool stands_alone = m_options.split_punctuation && IsPunctuation(unit);
  // Has to precede the new glyph start, which would otherwise be counted to the word before. With
  // the call at the end, a mark between letters yields three words.
  if (stands_alone) EndWord();
  m_glyph_starts.push_back(Count(m_text));
  if (unit >= 0xFB00 && m_options.expand_ligatures) {
    // The letters get one glyph start between them, and each gets the offset and extent of the
    // whole glyph.
    for (const char16_t letter : Uni::DecomposeLigature(&unit)) AppendChar(letter, content_offset, extent);
  } else {
    AppendChar(unit, content_offset, extent);
  }
  if (stands_alone) EndWord();
}

inline void TextExtractorData::AppendChar(char16_t unit, std::uint32_t content_offset, Extent extent) {
  m_text.push_back(unit);
  m_content_offsets.push_back(content_offset);
  m_extents.push_back(extent);
}

void TextExtractorData::EndWord() {
  // No glyph since the last word, so repeated calls add neither empty words nor further spaces.
  if (m_open_glyph == m_glyph_starts.size()) return;
  const std::uint32_t first_char = m_glyph_starts[m_open_glyph];
  m_words.push_back(
      {first_char, Count(m_text) - first_char, m_open_glyph, Count(m_glyph_starts) - m_open_glyph});
  m_open_glyph = Count(m_glyph_starts);
  // The space keeps the lists parallel but has no glyph start, so it belongs to no word. After
  // "ab" at 0, the next word starts at character 3 and glyph 2.
  AppendChar(u' ', s_inserted_space, m_extents.back());
}

void TextExtractorData::EndLine() {
  EndWord();
  LineRec& line = m_lines.back();
  line.word_count = Count(m_words) - line.first_word;
  // The last character belongs to an earlier line here, if there is one, and must not be
  // overwritten.
  if (line.word_count == 0) return;
  // Replaces the space that `EndWord` put behind the last word.
  m_text.back() = u'\n';
  m_content_offsets.back() = s_inserted_line_end;
  // Waits for the end of the line because the halves of a pair arrive in separate calls, and a
  // high one can't be judged before its successor is there.
  ReplaceLoneSurrogates(std::span(m_text).subspan(m_words[line.first_word].first_char));
  // The line feed is last, so the possible hyphen is at size - 2: in "ab-" with its line feed,
  // size 4, that is index 2.
  line.ends_with_hyphen = m_text.size() >= 4 && IsLineEndHyphen(m_text, m_text.size() - 2);
}

}  // namespace flx::PDF
