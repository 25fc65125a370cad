/*
 * Runs the extraction of a page and hands out its result as views of lines, words and styles.
 * `Begin` turns the flags into options, lets the engine process the page and fill the store, and
 * the views then read that store through a pointer and an index. Stepping past the end yields an
 * empty view instead of an error, which is what ends a loop over lines or words; the accessors
 * throw on such a view. The style of a word or line isn't stored but found by a vote when it is
 * asked for.
 */
#include "PDF/Text/Extract/TextExtractor.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <numbers>
#include <stdexcept>

#include "Common/Exception.h"
#include "Common/Numbers.h"
#include "PDF/Text/Extract/TextExtractorImpl.h"
#include "SDF/DocImpl.h"
#include "SDF/SDFDoc.h"
#include "SDF/Values.h"

namespace flx::PDF {

using Line = TextExtractor::Line;
using Style = TextExtractor::Style;
using Word = TextExtractor::Word;

namespace {

// Of equally frequent ones, the first to reach that count.
template <class GetStyleAt>
Style FindDominantStyle(int count, const GetStyleAt& get_style_at) {
  std::map<const TextExtractorData::StyleRec*, int> counts;
  const TextExtractorData::StyleRec* dominant = nullptr;
  int highest = 0;
  // Stops once a style has half of the votes, since no other can then exceed it: of A A B B, only
  // the first two are looked at. A count of 0 gives an empty style.
  for (int i = 0; i < count && 2 * highest < count; ++i) {
    const TextExtractorData::StyleRec* const style = get_style_at(i).GetRecord();
    // A count grows by one at a time, so one that passes the highest is exactly one more. That is
    // why `highest` is incremented and not assigned.
    if (++counts[style] <= highest) continue;
    dominant = style;
    ++highest;
  }
  return Style(dominant);
}

}  // namespace

void TextExtractor::Begin(const Page& page, const Rect* clip, std::uint32_t flags,
                          const std::atomic<bool>* cancel) {
  const ExtractionOptions options{.expand_ligatures = !(flags & e_keep_ligatures),
                                  .remove_duplicates = !(flags & e_keep_duplicates),
                                  .split_punctuation = (flags & e_split_punctuation) != 0,
                                  .drop_hidden = (flags & e_drop_hidden) != 0,
                                  .drop_invisible = (flags & e_drop_invisible) != 0,
                                  .right_to_left = m_right_to_left,
                                  .logical_order = (flags & e_logical_order) && !m_right_to_left};
  // A count of 0 means there is no store yet, and more than 1 that a caller still holds the last
  // result. Both get a new store, so that `Reset` never clears what somebody else reads.
  if (mp_data.use_count() != 1) mp_data = std::make_shared<TextExtractorData>();
  mp_data->Reset(options);
  // Set again only at the very end. When anything below throws, the extractor has no page, and
  // doesn't pair the former one with an emptied or half-filled store.
  m_page = Page();
  if (!page.IsValid()) return;
  if (const SDF::SDFDoc* const doc = page.GetSDFObj()->GetDoc()) doc->GetImpl().RequireUnlocked();
  if (mp_pool.use_count() != 1) mp_pool = std::make_shared<TextPool>();
  TextExtractorImpl engine(options, *mp_pool, cancel);
  engine.ProcessPage(page, clip);
  engine.FillStore(*mp_data);
  m_page = page;
}

int TextExtractor::CountWords() const { return mp_data ? static_cast<int>(mp_data->GetWords().size()) : 0; }

int TextExtractor::CountLines() const {
  if (!mp_data) throw std::out_of_range("invalid vector<T> subscript");
  return static_cast<int>(mp_data->GetLines().size());
}

// Asks for words, not lines, since a line without words can be in the store, and since
// `CountLines` throws before the first `Begin`.
Line TextExtractor::GetFirstLine() const { return CountWords() > 0 ? Line(*mp_data, 0) : Line(); }

// --- Styles

Font Style::GetFont() const {
  FLX_CHECK(mp_imp, "Style is empty");
  return Font(mp_imp->font);
}

UString Style::GetFontName() const {
  const Font font = GetFont();
  std::string_view name = font.GetName();
  // Without a plus sign, `find` gives `npos`, and adding 1 wraps to 0, so nothing is removed.
  // "ABCDEF+Arial,Bold" becomes "Arial,Bold" here and "Arial" below.
  if (font.IsSubsetted()) name.remove_prefix(name.find('+') + 1);
  return UString(std::string(name.substr(0, name.find(','))), UString::e_bytes);
}

double Style::GetFontSize() const {
  FLX_CHECK(mp_imp, "Style is empty");
  return mp_imp->size;
}

std::array<std::uint8_t, 3> Style::GetColor() const {
  FLX_CHECK(mp_imp, "Style is empty");
  return mp_imp->color;
}

int Style::GetWeight() const {
  const Font font = GetFont();
  // A number in the descriptor takes precedence; the name is only looked at without one.
  if (const SDF::Obj* const descriptor = font.GetDescriptor()) {
    if (const auto weight = SDF::AsNumber(descriptor->FindObj("FontWeight")))
      return Common::SaturatedInteger<int>(*weight);
  }
  const std::string_view name = font.GetName();
  // The minimum keeps `substr` from throwing when there is no comma; the suffix is then empty and
  // the weight 400. The suffix must match as a whole: "Arial,Bold" gives 700, "Arial-Bold" gives
  // 400.
  const std::string_view suffix = name.substr(std::min(name.find(','), name.size()));
  return suffix == ",Bold" || suffix == ",BoldItalic" ? 700 : 400;
}

bool Style::IsItalic() const { return GetFont().IsItalic(); }
bool Style::IsSerif() const { return GetFont().IsSerif(); }

// --- Words

Word::Word(const TextExtractorData& data, const TextExtractorData::LineRec& line,
           std::int64_t index_in_line) {
  // The index is signed and wide enough for each 32-bit count, so a negative one isn't turned into
  // a large positive one by the comparison. Returning here leaves the word empty.
  if (index_in_line < 0 || index_in_line >= line.word_count) return;
  mp_data = &data;
  mp_line = &line;
  m_index = line.first_word + static_cast<std::uint32_t>(index_in_line);
}

const TextExtractorData::WordRec& Word::GetRecord() const {
  FLX_CHECK(mp_data, "Word is empty");
  return mp_data->GetWords()[m_index];
}

int Word::GetNumber() const {
  FLX_CHECK(mp_data, "Word is empty");
  return static_cast<int>(m_index - mp_line->first_word) + 1;
}

Word Word::NextWord() const {
  // The number counts from 1, so it is also the index from 0 of the next word. For the last word
  // it equals the word count, and the constructor leaves the result empty.
  const int next_index = GetNumber();
  return {*mp_data, *mp_line, next_index};
}

std::u16string_view Word::GetText() const {
  const TextExtractorData::WordRec& word = GetRecord();
  return std::u16string_view(mp_data->GetText()).substr(word.first_char, word.char_count);
}

int Word::GetTextLength() const { return static_cast<int>(GetRecord().char_count); }
int Word::CountGlyphs() const { return static_cast<int>(GetRecord().glyph_count); }

// The position is one in the text of the page, not of the word.
std::uint32_t Word::GetGlyphStart(int glyph) const {
  FLX_CHECK(glyph >= 0 && glyph < CountGlyphs(), "Glyph index is out of range");
  return mp_data->GetGlyphStarts()[GetRecord().first_glyph + glyph];
}

std::u16string_view Word::GetGlyphText(int glyph) const {
  const std::uint32_t start = GetGlyphStart(glyph);
  // Glyphs are cut at their starts. If "office" begins at 10 and has one glyph for "ffi", the
  // starts are 10, 11, 14 and 15: glyph 1 is the 14 - 11 = 3 characters from offset 1. The last
  // glyph has no next start and takes the rest.
  const std::u16string_view rest = GetText().substr(start - GetRecord().first_char);
  return glyph + 1 < CountGlyphs() ? rest.substr(0, GetGlyphStart(glyph + 1) - start) : rest;
}

Rect Word::GetBBox() const { return GetQuadBBox(GetQuad()); }

QuadPoint Word::GetQuad() const {
  const TextExtractorData::WordRec& word = GetRecord();
  return mp_data->GetWordQuad(*mp_line, word);
}

QuadPoint Word::GetGlyphQuad(int glyph) const {
  // The first character will do, since the letters of an expanded ligature all have the extent of
  // their glyph.
  const std::uint32_t start = GetGlyphStart(glyph);
  const QuadPoint quad = mp_data->GetCharQuad(start);
  if (!mp_line->is_axis_aligned) return quad;
  const Rect box = GetQuadBBox(quad);
  return ToQuad(Rect(box.x1, mp_line->bbox.y1, box.x2, mp_line->bbox.y2));
}

Style Word::StyleOfChar(int character) const {
  FLX_CHECK(character >= 0 && character < GetTextLength(), "Character index is out of range");
  return Style(mp_data->FindStyle(GetRecord().first_char + character));
}

Style Word::GetStyle() const {
  // Each UTF-16 unit has a vote, so an expanded ligature counts once for each of its letters.
  return FindDominantStyle(GetTextLength(), [this](int i) { return StyleOfChar(i); });
}

// --- Lines

Line::Line(const TextExtractorData& data, std::size_t index) {
  if (index >= data.GetLines().size()) return;
  mp_data = &data;
  m_index = index;
}

const TextExtractorData::LineRec& Line::GetRecord() const {
  FLX_CHECK(mp_data, "Line is empty");
  return mp_data->GetLines()[m_index];
}

int Line::GetNumber() const {
  FLX_CHECK(mp_data, "Line is empty");
  return static_cast<int>(m_index) + 1;
}

Line Line::NextLine() const {
  const auto next_index = static_cast<std::size_t>(GetNumber());
  return {*mp_data, next_index};
}

int Line::CountWords() const { return static_cast<int>(GetRecord().word_count); }
int Line::GetFlowId() const { return static_cast<int>(GetRecord().flow); }
int Line::GetParaId() const { return static_cast<int>(GetRecord().paragraph); }

Word Line::WordAt(int index) const {
  // Has to come before the store is dereferenced, since it throws for an empty line.
  const TextExtractorData::LineRec& line = GetRecord();
  return {*mp_data, line, index};
}

double Line::GetAngle() const {
  if (CountWords() == 0) return 0;
  // `EndWord` stores no word without a glyph, so the last glyph's index can't be negative.
  const Word last_word = WordAt(CountWords() - 1);
  const Common::Point first = GetQuadCenter(FirstWord().GetGlyphQuad(0));
  const Common::Point last = GetQuadCenter(last_word.GetGlyphQuad(last_word.CountGlyphs() - 1));
  // On an axis-aligned line both glyph quads have the line's height, so dy is 0 and a raised last
  // glyph doesn't tilt the angle.
  const double dx = last.x - first.x, dy = last.y - first.y;
  if (std::fabs(dx) < 0.01 && std::fabs(dy) < 0.01) return 0;
  // `atan2` gives -180 to 180 degrees. Adding 360 and taking the remainder brings that to 0 up to
  // 360: straight down is -90, hence 270.
  return std::fmod(std::atan2(dy, dx) * 180 / std::numbers::pi + 360, 360);
}

Style Line::GetStyle() const {
  // Each word has one vote whatever its length, so two short bold words outweigh a long regular
  // one.
  return FindDominantStyle(CountWords(), [this](int i) { return WordAt(i).GetStyle(); });
}

}  // namespace flx::PDF
