#include "PDF/Edit/Redact/Search/SearchedSheet.h"

#include <algorithm>
#include <cmath>
#include <memory>
#include <numeric>
#include <set>
#include <tuple>
#include <utility>

#include "Common/Geometry/PointMath.h"
#include "Common/Text/Uni.h"
#include "PDF/Content/Element.h"
#include "PDF/Content/Read/FontInfoCache.h"
#include "PDF/Edit/Redact/Search/ColumnText.h"
#include "PDF/Edit/Redact/Search/LinePlace.h"
#include "PDF/Text/CharClasses.h"
#include "PDF/Text/Extract/LogicalOrder.h"
#include "PDF/Text/Extract/TextExtractorData.h"
#include "PDF/Text/Search/ContentIndex.h"
#include "PDF/Text/Search/LetterForms.h"
#include "SDF/Obj.h"
#include "SDF/Values.h"

namespace flx::PDF {

using Common::Matrix2D;
using Common::Point;

namespace {

const Rect s_everywhere(-1e9, -1e9, 1e9, 1e9);

bool IsSeparator(const TextExtractorData& text, std::size_t index) {
  return text.GetContentOffsets()[index] >= TextExtractorData::s_inserted_line_end;
}

// --- Regions

bool IsUpright(const QuadPoint& quad) {
  const auto is_straight = [](const Point& a, const Point& b) {
    return std::min(std::fabs(a.x - b.x), std::fabs(a.y - b.y)) <=
           1e-3 * std::max(std::fabs(a.x - b.x), std::fabs(a.y - b.y));
  };
  return is_straight(quad[0], quad[1]) && is_straight(quad[1], quad[2]);
}

// An upright box around a slanted glyph would take its neighbours along. The small ones cover what lies
// beneath it, and the one in the middle is large enough for the glyph itself.
void AddSlanted(const QuadPoint& quad, std::vector<Rect>& regions) {
  constexpr int piece_count = 4;
  constexpr double middle = 0.2;
  const Rect box = GetQuadBBox(quad);
  const double width = box.x2 - box.x1, height = box.y2 - box.y1;
  const Point center = GetQuadCenter(quad);
  regions.emplace_back(center.x - middle * width, center.y - middle * height, center.x + middle * width,
                       center.y + middle * height);
  const Matrix2D to_page(quad[1].x - quad[0].x, quad[1].y - quad[0].y, quad[3].x - quad[0].x,
                         quad[3].y - quad[0].y, quad[0].x, quad[0].y);
  constexpr double step = 1.0 / piece_count;
  for (double x = 0; x < 1; x += step) {
    for (double y = 0; y < 1; y += step)
      regions.push_back(GetQuadBBox(ToQuad(Rect(x, y, x + step, y + step), to_page)));
  }
}

void AddRegion(const QuadPoint& quad, std::vector<Rect>& regions) {
  IsUpright(quad) ? regions.push_back(GetQuadBBox(quad)) : AddSlanted(quad, regions);
}

// Whether the boxes are neighbours on one line, so that one region can be made of them. A letter below a
// whole word is the start of the next line.
bool IsNext(const Rect& one, const Rect& other) {
  const auto [height, largest_height] = std::minmax({one.y2 - one.y1, other.y2 - other.y1});
  const auto [width, largest_width] = std::minmax({one.x2 - one.x1, other.x2 - other.x1});
  const double common_height = std::min(one.y2, other.y2) - std::max(one.y1, other.y1);
  const double common_width = std::min(one.x2, other.x2) - std::max(one.x1, other.x1);
  const double reach = 0.6 * std::max(height, width);
  return (common_height > 0.9 * largest_height && common_width > -reach) ||
         (common_width > 0.9 * largest_width && common_height > -reach);
}

// Where hits begin, to tell those that are drawn over others, as for a bold look.
class HitPlaces {
public:
  // False for a copy.
  bool Add(const QuadPoint& quad) {
    // Equal heights share a grid.
    const int grid = std::ilogb(std::max(0.1 * Length(quad[3] - quad[0]), 1e-6));
    const Point center = GetQuadCenter(quad);
    const auto column = std::llround(std::ldexp(center.x, -grid)),
               row = std::llround(std::ldexp(center.y, -grid));
    for (const int x : {-1, 0, 1})
      for (const int y : {-1, 0, 1})
        if (m_cells.contains({grid, column + x, row + y})) return false;
    return m_cells.emplace(grid, column, row).second;
  }

private:
  std::set<std::tuple<int, long long, long long>> m_cells;
};

// --- Letters

// Some programs swap the bytes of a ligature's letters.
bool IsSwappedLetter(char16_t unit) { return (unit & 0xFF) == 0 && IsEnglishLetter(unit >> 8); }

std::u16string GetReadableText(const TextExtractorData& text) {
  std::u16string units = text.GetText();
  const auto is_odd = [](char16_t unit) { return (unit < u' ' && unit != u'\n') || IsSwappedLetter(unit); };
  if (std::none_of(units.begin(), units.end(), is_odd)) return units;
  const std::span<const std::uint32_t> offsets = text.GetContentOffsets();
  for (std::size_t start = 0, end = 0; start < units.size(); start = end) {
    while (end < units.size() && offsets[end] == offsets[start]) ++end;
    if (IsSeparator(text, start)) continue;
    const std::span<char16_t> glyph(units.data() + start, end - start);
    if (glyph.size() == 1) {
      if (glyph[0] < u' ') glyph[0] = s_unexplained_letter;
    } else if (std::all_of(glyph.begin(), glyph.end(), IsSwappedLetter)) {
      for (char16_t& unit : glyph) unit >>= 8;
    }
  }
  return units;
}

Matrix2D GetGlyphPlace(const GState& state, const CharData& character) {
  const double size = state.GetFontSize();
  return {size * state.GetHorizontalScale() / 100, 0, 0, size, character.x, character.y};
}

// Whether the font tells for each code what it means, and other programs can't read a letter in another way.
bool IsExplained(const Element& text) {
  const Font& font = text.GetGState()->GetFont();
  const bool has_texts = font.GetSDFObj() && SDF::FindStream(font.GetSDFObj(), SDF::e_ToUnicode);
  const auto glyphs = FontInfoCache::Get(font);
  for (auto character = text.GetCharIterator(); character.HasNext(); ++character) {
    const GlyphInfo& glyph = glyphs->GetGlyphMetrics(font, character->char_code);
    if (!glyph.is_mapped) return false;
    const auto is_other_letter = [&](char16_t unit) {
      return (IsDigit(unit) || IsEnglishLetter(unit)) && glyph.text != std::u16string_view(&unit, 1);
    };
    // Names of glyphs such as "g51" can be taken for codes. Some texts are wrong so that nobody can copy
    // them.
    if (is_other_letter(glyphs->FindShownCharacter(font, character->char_code)) ||
        (!has_texts && font.IsSimple() && is_other_letter(static_cast<char16_t>(character->char_code))))
      return false;
  }
  return true;
}

// --- Gaps

// How far apart two characters of a line stand, in parts of their height.
LetterDistance GetGap(const QuadPoint& before, const QuadPoint& after) {
  const Point up = before[3] - before[0];
  // The line may run either way.
  const double distance = std::max(Cross(after[0] - before[1], up), Cross(before[0] - after[1], up));
  return static_cast<LetterDistance>(distance / std::max({Dot(up, up), Dot(after[3] - after[0], up), 1e-12}));
}

bool AreOnOneLine(const QuadPoint& one, const QuadPoint& other) {
  const Point up = one[3] - one[0];
  return std::fabs(Dot(GetQuadCenter(other) - GetQuadCenter(one), up)) < 0.5 * Dot(up, up);
}

// Where lines run from the right, numbers still run from the left, so that characters which follow each other
// may stand at the far ends of their groups.
void CloseWordsFromRight(const TextExtractorData& text, const TextExtractorData::LineRec& line,
                         std::vector<LetterDistance>& distances) {
  const auto words = text.GetWords().subspan(line.first_word, line.word_count);
  if (words.empty()) return;
  const std::size_t start = words.front().first_char, end = words.back().first_char + words.back().char_count;
  if (std::none_of(text.GetText().begin() + start, text.GetText().begin() + end, IsReadFromRight)) return;
  std::fill(distances.begin() + start + 1, distances.begin() + end, 0);
  for (std::size_t i = 1; i < words.size(); ++i) {
    LetterDistance distance = INFINITY;
    for (const std::size_t before :
         {words[i - 1].first_char, words[i - 1].first_char + words[i - 1].char_count - 1})
      for (const std::size_t after : {words[i].first_char, words[i].first_char + words[i].char_count - 1})
        distance = std::min(distance, GetGap(text.GetCharQuad(before), text.GetCharQuad(after)));
    distances[words[i].first_char] = distance;
  }
}

// For each character, how far it stands from the one before it on its line.
std::vector<LetterDistance> GetDistances(const TextExtractorData& text) {
  const std::span<const std::uint32_t> offsets = text.GetContentOffsets();
  std::vector<LetterDistance> distances(offsets.size());
  QuadPoint last{};
  bool starts_line = true;
  for (std::size_t i = 0; i < offsets.size(); ++i) {
    if (IsSeparator(text, i)) {
      starts_line = starts_line || text.GetText()[i] == u'\n';
    } else if (i == 0 || offsets[i] != offsets[i - 1]) {
      const QuadPoint quad = text.GetCharQuad(i);
      if (!std::exchange(starts_line, false)) distances[i] = GetGap(last, quad);
      last = quad;
    }
  }
  for (const auto& line : text.GetLines()) CloseWordsFromRight(text, line, distances);
  return distances;
}

// --- Order

bool GoesBackOnALine(const TextExtractorData& text, std::span<const std::uint32_t> in_content) {
  for (std::size_t i = 1; i < in_content.size(); ++i) {
    const QuadPoint last = text.GetCharQuad(in_content[i - 1]), quad = text.GetCharQuad(in_content[i]);
    const Point along = quad[1] - quad[0];
    if (Dot(quad[0] - last[0], along) < -0.5 * Dot(along, along) && AreOnOneLine(last, quad)) return true;
  }
  return false;
}

// The characters in the order of their places, line by line. Empty where the content never goes back on a
// line, so that the places tell nothing new.
std::vector<std::uint32_t> SortShuffledLines(const TextExtractorData& text,
                                             std::span<const std::uint32_t> in_content) {
  if (!GoesBackOnALine(text, in_content)) return {};
  struct Place : LinePlace {
    std::uint32_t index;
  };
  std::vector<Place> places;
  for (const std::uint32_t index : in_content) places.push_back({LinePlace(text.GetCharQuad(index)), index});
  std::stable_sort(places.begin(), places.end(), [](const Place& a, const Place& b) {
    return std::tie(a.direction, b.level) < std::tie(b.direction, a.level);
  });
  for (auto line = places.begin(); line != places.end();) {
    const auto end = std::find_if(line, places.end(), [&](const Place& place) {
      return place.direction != line->direction ||
             !AreOnOneLine(text.GetCharQuad(line->index), text.GetCharQuad(place.index));
    });
    std::stable_sort(line, end, [](const Place& a, const Place& b) { return a.start < b.start; });
    line = end;
  }
  std::vector<std::uint32_t> order;
  for (const Place& place : places) order.push_back(place.index);
  return order;
}

// The lines as the content comes to them, each as it is read, but all that stands between two letters from
// the right in the order of its places. A number that goes on from the line before can't be told from one
// that begins there, and is read as if it ran from the right.
std::vector<std::uint32_t> SortLinesFromRight(const TextExtractorData& text,
                                              std::span<const std::uint32_t> in_content) {
  const std::u16string& units = text.GetText();
  if (std::none_of(units.begin(), units.end(), IsLetterFromRight)) return {};
  std::vector<std::size_t> lines;
  for (std::size_t line = 0; const char16_t unit : units) lines.push_back(line += unit == u'\n');
  std::vector<std::uint32_t> order(in_content.begin(), in_content.end());
  for (auto start = order.begin(), end = start; start != order.end(); start = end) {
    end = std::find_if(start, order.end(), [&](std::uint32_t i) { return lines[i] != lines[*start]; });
    std::sort(start, end);
    for (auto first = start, last = first; first != end; first = last) {
      last = std::find_if(first, end, [&](std::uint32_t i) { return IsLetterFromRight(units[i]); });
      std::stable_sort(first, last, [&](std::uint32_t a, std::uint32_t b) {
        return LinePlace(text.GetCharQuad(a)).start < LinePlace(text.GetCharQuad(b)).start;
      });
      if (last != end) ++last;
    }
  }
  return order;
}

// Whether the layout has made lines of what readers take for one: letters on a curve, or in the boxes of a
// form.
bool HasPartedLines(const TextExtractorData& text) {
  constexpr double least_turn = 0.001, most_distance = 5;
  const std::u16string& units = text.GetText();
  const auto is_alone = [&](std::size_t i) {
    return (i == 0 || IsSeparator(text, i - 1)) && IsSeparator(text, i + 1);
  };
  for (std::size_t i = 1; i + 1 < units.size(); ++i) {
    if (units[i] != u'\n') continue;
    const QuadPoint last = text.GetCharQuad(i - 1), quad = text.GetCharQuad(i + 1);
    const Point along = last[1] - last[0], next_along = quad[1] - quad[0];
    const bool is_turned =
        std::fabs(Cross(along, next_along)) > least_turn * Length(along) * Length(next_along);
    if ((is_turned || (is_alone(i - 1) && is_alone(i + 1))) && AreOnOneLine(last, quad) &&
        GetGap(last, quad) < most_distance)
      return true;
  }
  return false;
}

// Where Arabic letters follow each other from the left, so do those that share a glyph.
std::vector<std::uint32_t> TurnLigatures(const TextExtractorData& text,
                                         std::span<const std::uint32_t> order) {
  std::vector<std::uint32_t> turned(order.begin(), order.end());
  const std::span<const std::uint32_t> offsets = text.GetContentOffsets();
  for (std::size_t start = 0, end = 0; start < order.size(); start = end) {
    while (end < order.size() && offsets[order[end]] == offsets[order[start]]) ++end;
    if (end - start == 1 || !IsReadFromRight(text.GetText()[order[start]])) continue;
    const QuadPoint quad = text.GetCharQuad(order[start]);
    const auto is_after = [&](std::size_t before, std::size_t after) {
      const QuadPoint one = text.GetCharQuad(order[before]), other = text.GetCharQuad(order[after]);
      return AreOnOneLine(one, other) && Dot(other[0] - one[0], quad[1] - quad[0]) > 0;
    };
    if ((start > 0 && is_after(start - 1, start)) || (end < order.size() && is_after(start, end)))
      std::reverse(turned.begin() + start, turned.begin() + end);
  }
  return turned;
}

// Empty for the order that the text has itself.
OrderedText Order(const TextExtractorData& text, const std::u16string& units,
                  std::span<const std::uint32_t> in_content) {
  if (std::is_sorted(in_content.begin(), in_content.end()) && !HasPartedLines(text)) return {};
  const std::vector<std::uint32_t> order = TurnLigatures(text, in_content);
  // One that may be between words.
  constexpr LetterDistance least_gap = 0.1F;
  OrderedText ordered;
  QuadPoint last{};
  for (std::size_t i = 0; i < order.size(); ++i) {
    const std::uint32_t source = order[i];
    const QuadPoint quad = text.GetCharQuad(source);
    LetterDistance distance = 0;
    if (i > 0 && text.GetContentOffsets()[source] == text.GetContentOffsets()[order[i - 1]]) {
      // A glyph of several letters.
    } else if (i > 0 && !AreOnOneLine(last, quad)) {
      ordered.Add(u'\n', 0, source);
    } else if (i > 0) {
      distance = GetGap(last, quad);
      if (distance > least_gap) ordered.Add(u' ', 0, source);
    }
    ordered.Add(units[source], distance, source);
    last = quad;
  }
  return ordered;
}

}  // namespace

void AddRegions(const TextExtractorData& text, const LetterMatcher::Hit& hit, std::vector<Rect>& regions) {
  bool can_grow = false;
  for (const std::uint32_t index : hit) {
    if (IsSeparator(text, index)) continue;
    const QuadPoint quad = text.GetCharQuad(index);
    if (!IsUpright(quad)) {
      AddSlanted(quad, regions);
      can_grow = false;
      continue;
    }
    const Rect box = GetQuadBBox(quad);
    if (can_grow && IsNext(regions.back(), box)) {
      regions.back().Unite(box);
    } else {
      regions.push_back(box);
    }
    can_grow = true;
  }
}

void SearchedSheet::Add(const Element& text) {
  const GState& state = *text.GetGState();
  const Matrix2D matrix = text.GetCTM() * text.GetTextMatrix();
  const double extent =
      state.GetFontSize() * state.GetHorizontalScale() * (matrix.m_a * matrix.m_d - matrix.m_b * matrix.m_c);
  if (!std::isnormal(extent)) return AddFlat(text, matrix);
  AddCodes(text, matrix);
  const std::uint32_t start = m_position.Advance(text);
  if (state.GetTextRenderMode() == GState::e_invisible_text) m_unseen.emplace_back(start, m_position.Get());
  m_engine.CollectText(text, s_everywhere);
}

void SearchedSheet::AddGraphics(const Element& element) {
  for (ActualTexts& texts : m_actual_texts) texts.AddGraphics(element);
  const bool is_image = element.GetType() == Element::e_image || element.GetType() == Element::e_inline_image;
  if (Rect box; is_image && m_is_page && element.GetBBox(box)) m_images.emplace_back(m_position.Get(), box);
}

bool SearchedSheet::IsSeen(const TextExtractorData& text, std::size_t index) const {
  const std::uint32_t offset = text.GetContentOffsets()[index];
  const auto next = std::partition_point(m_unseen.begin(), m_unseen.end(),
                                         [&](const auto& range) { return range.second <= offset; });
  if (next != m_unseen.end() && next->first <= offset) return false;
  const Point center = GetQuadCenter(text.GetCharQuad(index));
  return std::none_of(m_images.begin(), m_images.end(), [&](const auto& image) {
    return image.first > offset && image.second.Contains(center.x, center.y);
  });
}

// Whether it is larger than a text that stands in its place, or slanted.
bool SearchedSheet::LiesAcrossText(const TextExtractorData& text, const LetterMatcher::Hit& hit,
                                   std::span<const Rect> regions) const {
  constexpr double largest_part = 0.7;
  // More would take too long, as each hit looks at all of them.
  constexpr std::size_t most_images = 1000, most_lines = 5000;
  if (!m_is_page || m_images.size() > most_images || text.GetLines().size() > most_lines) return false;
  const QuadPoint first = text.GetCharQuad(hit.front());
  const double largest_height = largest_part * Length(first[3] - first[0]);
  const bool is_slanted = !IsUpright(first);
  // Lines that are set close may touch, and so may words on one line.
  const auto is_below = [&](const Rect& line, const Rect& region) {
    const double middle = (line.y1 + line.y2) / 2, rim = (region.y2 - region.y1) / 4;
    Rect common;
    return common.IntersectRect(line, region) &&
           (is_slanted ||
            (common.x2 - common.x1 > largest_height && middle > region.y1 + rim && middle < region.y2 - rim));
  };
  const auto is_other_text = [&](const TextExtractorData::LineRec& line) {
    if (line.word_count == 0 || std::none_of(regions.begin(), regions.end(),
                                             [&](const Rect& region) { return is_below(line.bbox, region); }))
      return false;
    const std::uint32_t start = text.GetWords()[line.first_word].first_char;
    const auto& last_word = text.GetWords()[line.first_word + line.word_count - 1];
    const auto own = std::lower_bound(hit.begin(), hit.end(), start);
    if (own != hit.end() && *own < last_word.first_char + last_word.char_count) return false;
    const QuadPoint letter = text.GetCharQuad(start);
    return (Length(letter[3] - letter[0]) < largest_height || (is_slanted && IsUpright(letter))) &&
           IsSeen(text, start);
  };
  return std::any_of(text.GetLines().begin(), text.GetLines().end(), is_other_text) &&
         std::all_of(hit.begin(), hit.end(),
                     [&](std::uint32_t index) { return IsSeparator(text, index) || IsSeen(text, index); });
}

void SearchedSheet::AddFlat(const Element& text, const Matrix2D& matrix) {
  const GState& state = *text.GetGState();
  const Font& font = state.GetFont();
  const auto glyphs = FontInfoCache::Get(font);
  for (auto character = text.GetCharIterator(); character.HasNext(); ++character) {
    const GlyphInfo& glyph = glyphs->GetGlyphMetrics(font, character->char_code);
    Rect box =
        GetQuadBBox(ToQuad(GetNominalGlyphBox(font, glyph), matrix * GetGlyphPlace(state, *character)));
    box.Inflate(0.1);
    m_flat.units += glyph.text;
    m_flat.quads.resize(m_flat.units.size(), ToQuad(box));
  }
}

void SearchedSheet::AddCodes(const Element& text, const Matrix2D& matrix) {
  const GState& state = *text.GetGState();
  const Font& font = state.GetFont();
  if (IsExplained(text)) return;
  const auto glyphs = FontInfoCache::Get(font);
  for (LooseText* const loose : {&m_codes, &m_shown}) {
    loose->units += u'\n';
    loose->quads.emplace_back();
  }
  for (auto character = text.GetCharIterator(); character.HasNext(); ++character) {
    const std::uint32_t code = character->char_code;
    const GlyphInfo& glyph = glyphs->GetGlyphMetrics(font, code);
    // The font may claim the height of several lines.
    const QuadPoint quad = ToQuad(glyph.cell, matrix * GetGlyphPlace(state, *character));
    m_codes.units += code >= u' ' && code < 0xD800 ? static_cast<char16_t>(code) : char16_t{0xFFFD};
    m_codes.quads.push_back(quad);
    const char16_t shown = glyphs->FindShownCharacter(font, code);
    m_shown.units += shown ? std::u16string(1, shown) : glyph.text;
    m_shown.quads.resize(m_shown.units.size(), quad);
  }
}

std::vector<LetterMatcher::Hit> OrderedText::Find(const LetterMatcher& matcher) const {
  std::vector<LetterMatcher::Hit> hits = matcher.Find(units, distances);
  for (LetterMatcher::Hit& hit : hits) hit = ToSources(hit);
  return hits;
}

void OrderedText::Add(char16_t unit, LetterDistance distance, std::uint32_t source) {
  units += unit;
  distances.push_back(distance);
  sources.push_back(source);
}

LetterMatcher::Hit OrderedText::ToSources(const LetterMatcher::Hit& hit) const {
  std::set<std::uint32_t> characters;
  for (const std::uint32_t unit : hit) characters.insert(sources[unit]);
  return {characters.begin(), characters.end()};
}

SearchedText SearchedSheet::Search(LetterMatchers matchers, ContentHits& hits) {
  const auto text = std::make_shared<TextExtractorData>();
  m_engine.FillStore(*text);
  const ContentIndex index(text, 0);
  const std::span<const std::uint32_t> order = index.FindChars(0, TextExtractorData::s_inserted_line_end);
  // Nearly all hits are found as the layout has the text. But there are pages that it misleads, and one order
  // after the other is tried on those.
  OrderedText in_layout{GetReadableText(*text), GetDistances(*text), {}};
  in_layout.sources.resize(in_layout.units.size());
  std::iota(in_layout.sources.begin(), in_layout.sources.end(), 0);
  // That of the content: for lines that stand close or run from the top, and for letters on a curve or in
  // boxes, which the layout takes for lines of their own.
  OrderedText in_content = Order(*text, in_layout.units, order);
  // That of the places alone, where the content goes back on a line: for words whose letters come in any
  // order.
  const OrderedText in_place = Order(*text, in_layout.units, SortShuffledLines(*text, order));
  // As they are printed between Hebrew and Arabic letters: for numbers that go on there from the line before,
  // and for names that go on in the next column.
  const OrderedText from_right = Order(*text, in_layout.units, SortLinesFromRight(*text, order));
  // Column by column: for numbers that go on below, behind a date or an amount.
  const OrderedText in_columns =
      std::ranges::any_of(matchers, &LetterMatcher::IsNumber) ? ReadColumns(*text, in_layout) : OrderedText();

  std::map<const LetterMatcher*, std::set<std::uint32_t>> known_characters;
  for (const LetterMatcher& matcher : matchers) {
    std::set<std::uint32_t>& known = known_characters[&matcher];
    HitPlaces places;
    const auto add = [&](const LetterMatcher::Hit& hit) {
      std::vector<Rect> regions;
      AddRegions(*text, hit, regions);
      if (LiesAcrossText(*text, hit, regions)) {
        for (const std::uint32_t index : hit)
          if (!IsSeparator(*text, index)) hits.letters.push_back(text->GetCharQuad(index));
      } else {
        hits.regions.insert(hits.regions.end(), regions.begin(), regions.end());
      }
      hits.Count(matcher, places.Add(text->GetCharQuad(hit.front())));
      known.insert(hit.begin(), hit.end());
    };
    for (const LetterMatcher::Hit& hit : in_layout.Find(matcher)) add(hit);
    for (const OrderedText* const ordered :
         {&std::as_const(in_content), &in_place, &from_right, &in_columns}) {
      if (ordered == &in_columns && !matcher.IsNumber()) continue;
      for (const LetterMatcher::Hit& hit : ordered->Find(matcher)) {
        const auto is_known = [&](std::uint32_t character) { return known.contains(character); };
        // What another order has of the same place is a wrong reading of it.
        if (!(matcher.IsExpression() || matcher.IsNumber() ? std::any_of(hit.begin(), hit.end(), is_known)
                                                           : std::all_of(hit.begin(), hit.end(), is_known)))
          add(hit);
      }
    }
    for (const ActualTexts& actual_texts : m_actual_texts) {
      if (actual_texts.IsEmpty()) continue;
      for (const OrderedText* const ordered : {&std::as_const(in_layout), &std::as_const(in_content)}) {
        if (ordered->units.empty() && ordered != &in_layout) continue;
        for (const ActualTexts::Hit& hit : actual_texts.Find(index, *ordered, known, matcher)) {
          AddRegions(*text, hit.glyphs, hits.regions);
          hits.regions.insert(hits.regions.end(), hit.pictures.begin(), hit.pictures.end());
          hits.Count(matcher, hit.glyphs.empty() || places.Add(text->GetCharQuad(hit.glyphs.front())));
        }
      }
    }
    SearchLoose(m_flat, matcher, hits);
    SearchLoose(m_shown, matcher, hits);
    // By chance, codes have any short text.
    constexpr std::size_t least_length = 3;
    if (matcher.GetLength() >= least_length) SearchLoose(m_codes, matcher, hits);
  }
  return {text, std::move(in_layout), std::move(in_content), std::move(known_characters)};
}

void SearchedSheet::SearchLoose(const LooseText& text, const LetterMatcher& matcher, ContentHits& hits) {
  for (const LetterMatcher::Hit& hit : matcher.Find(text.units)) {
    const Point start = GetQuadCenter(text.quads[hit.front()]);
    hits.Count(matcher, std::none_of(hits.regions.begin(), hits.regions.end(),
                                     [&](const Rect& region) { return region.Contains(start.x, start.y); }));
    for (const std::uint32_t index : hit) AddRegion(text.quads[index], hits.regions);
  }
}

}  // namespace flx::PDF
