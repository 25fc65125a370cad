#include "PDF/Edit/Redact/Search/HiddenWords.h"

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <optional>
#include <string_view>

#include "Common/Geometry/PointMath.h"
#include "PDF/Content/Element.h"
#include "PDF/Content/Read/FontInfoCache.h"
#include "PDF/Font/Encoding/GlyphNames.h"
#include "PDF/Font/Substitutes/StandardFonts.h"
#include "PDF/Font/Substitutes/StdGlyphWidthTable.h"

namespace flx::PDF {

using Common::Matrix2D;
using Common::Point;

namespace {

// How much larger than the letter its printed form may be.
constexpr double s_reserve = 0.08;

double GetHeight(const QuadPoint& quad) { return Length(quad[3] - quad[0]); }
double GetWidth(const QuadPoint& quad) { return Length(quad[1] - quad[0]); }

// How far the second letter starts behind the end of the first, along the line of that. Negative infinity for
// one on another line.
double GetDistance(const QuadPoint& before, const QuadPoint& after) {
  const Point up = before[3] - before[0], way = after[0] - before[1];
  const double height = Length(up), width = GetWidth(before);
  if (height == 0 || width == 0 || std::fabs(Dot(way, up)) > 0.5 * height * height) return -INFINITY;
  return Dot(way, before[1] - before[0]) / width;
}

// Nothing tells in which font a scan was printed. In most, the letters of a word share its width about as
// they do in the mean of these two.
double GetUsualWidth(char16_t letter) {
  constexpr char16_t first_wide_letter = 0x2E80;
  const std::uint16_t width_of_others = letter < first_wide_letter ? 500 : 1000;
  const char* const name = Fnt::UnicodeToGlyphName(letter);
  double sum = 0;
  for (const Font::StandardType1Font font : {Font::e_helvetica, Font::e_times_roman})
    sum +=
        name ? Fnt::GetBase14Font(font)->widths->FindWidth(name).value_or(width_of_others) : width_of_others;
  return sum / 2000;
}

void Include(std::optional<Rect>& all, const Rect& box) {
  all ? all->Unite(box) : static_cast<void>(all = box);
}

}  // namespace

void HiddenWords::Add(const Element& text) {
  const GState& state = *text.GetGState();
  const Font& font = state.GetFont();
  const auto glyphs = FontInfoCache::Get(font);
  const Matrix2D to_page = text.GetCTM() * text.GetTextMatrix();
  const double size = state.GetFontSize();
  const bool is_vertical = !font.IsHorizontalMode();
  for (auto character = text.GetCharIterator(); character.HasNext(); ++character) {
    const GlyphInfo& glyph = glyphs->GetGlyphMetrics(font, character->char_code);
    Rect box = GetNominalGlyphBox(font, glyph);
    if (!is_vertical && box.y2 > 0) box.y1 = 0;
    const Matrix2D place(size * state.GetHorizontalScale() / 100, 0, 0, size, character->x, character->y);
    m_letters.push_back({ToQuad(box, to_page * place), GetUsualWidth(glyph.text[0]),
                         glyph.text == u" " || glyph.text == u"\u00A0", is_vertical});
  }
}

void HiddenWords::Cover(const Rect& image) {
  for (Letter& letter : m_letters) {
    const Point center = GetQuadCenter(letter.quad);
    letter.is_covered |= image.Contains(center.x, center.y);
  }
}

void HiddenWords::RemoveUncovered() {
  std::erase_if(m_letters, [](const Letter& letter) { return !letter.is_covered; });
}

bool HiddenWords::IsNextInWord(std::size_t before, std::size_t after) const {
  constexpr double least_gap = 0.2;
  if (after >= m_letters.size() || m_letters[before].is_blank || m_letters[after].is_blank) return false;
  const QuadPoint& quad = m_letters[before].quad;
  return std::fabs(GetDistance(quad, m_letters[after].quad)) < least_gap * GetHeight(quad);
}

// How much room there is up to the next word, or at the end of a line up to that of the blank.
double HiddenWords::FindRoomBehind(std::size_t last) const {
  const QuadPoint& quad = m_letters[last].quad;
  const double height = GetHeight(quad);
  // Words whose letters are spaced out end late. Farther off, there may be another column.
  constexpr double farthest = 2, narrowest_blank = 0.25;
  double room = 0;
  for (std::size_t i = last + 1; i < m_letters.size(); ++i) {
    const double start = GetDistance(quad, m_letters[i].quad);
    if (start < -s_reserve * height) break;
    if (!m_letters[i].is_blank) {
      room = std::max(start - narrowest_blank * height, start / 2);
      break;
    }
    room = start + GetWidth(m_letters[i].quad);
  }
  return std::clamp(room, 0.0, farthest * height);
}

void HiddenWords::FindWords() {
  m_words.clear();
  for (std::size_t i = 0; i < m_letters.size(); ++i) {
    if (i == 0 || !IsNextInWord(i - 1, i)) m_words.push_back({i, i, 0, 0});
    Word& word = m_words.back();
    word.last = i;
    m_letters[i].word = m_words.size() - 1;
    m_letters[i].width_before = word.usual_width;
    word.usual_width += m_letters[i].usual_width;
  }
  for (Word& word : m_words)
    if (!m_letters[word.last].is_blank) word.room_behind = FindRoomBehind(word.last);
}

// The unseen letters of a word are often all equally wide, and those of the print aren't: before a comma they
// end much later. So the box holds the letter both ways.
HiddenWords::Extent HiddenWords::FindPrintedExtent(const Letter& letter) const {
  const Word& word = m_words[letter.word];
  const QuadPoint &quad = letter.quad, &end = m_letters[word.last].quad;
  const Point along = (quad[1] - quad[0]) * (1 / GetWidth(quad));
  const double word_start = Dot(m_letters[word.first].quad[0] - quad[0], along);
  const double word_width = Dot(end[1] - quad[0], along) + word.room_behind - word_start;
  const double after = letter.width_before + letter.usual_width;
  return {std::min(0.0, word_start + word_width * letter.width_before / word.usual_width),
          std::max(GetWidth(quad), word_start + word_width * after / word.usual_width)};
}

// Between the letter's line and the one above it, in parts of the letter's height. 1 when that is far away.
double HiddenWords::FindLineDistance(const QuadPoint& letter, const PlaceIndex& starts) const {
  constexpr double nearest = 0.5, reach = 2;
  const Point up = letter[3] - letter[0];
  const double square = Dot(up, up);
  double distance = 1;
  Rect around(letter[0].x, letter[0].y, letter[0].x, letter[0].y);
  around.Inflate((1 + reach) * std::sqrt(square));
  starts.ForEachNear(around, [&](std::size_t other) {
    const Point way = m_letters[other].quad[0] - letter[0];
    const double height = Dot(way, up) / square;
    if (height > nearest && height < distance && std::fabs(Cross(way, up)) < reach * square)
      distance = height;
  });
  return distance;
}

// Some programs take the height of the capitals for the size of their font, and stretch it over the word.
// Then the width tells how high the other letters are.
QuadPoint HiddenWords::GetPrintedQuad(const Letter& letter) const {
  constexpr double ascent = 0.72, least_stretch = 1.25, most_stretch = 2.5;
  const Word& word = m_words[letter.word];
  QuadPoint quad = letter.quad;
  const Point along = (quad[1] - quad[0]) * (1 / GetWidth(quad));
  const double width = Dot(m_letters[word.last].quad[1] - m_letters[word.first].quad[0], along);
  const double stretch = ascent * width / word.usual_width / GetHeight(quad);
  if (letter.is_vertical || !(stretch >= least_stretch)) return quad;
  const Point up = (quad[3] - quad[0]) * std::min(stretch, most_stretch);
  quad[2] = quad[1] + up;
  quad[3] = quad[0] + up;
  return quad;
}

Rect HiddenWords::GetPrintedBox(const Letter& letter, const PlaceIndex& starts) const {
  const QuadPoint quad = GetPrintedQuad(letter);
  const double height = GetHeight(quad), width = GetWidth(quad);
  if (height == 0 || width == 0) return GetQuadBBox(quad);
  Rect printed(-s_reserve * height / width, -s_reserve, 1 + s_reserve, 1 + s_reserve);
  if (!letter.is_vertical) {
    // So far letters such as g reach below the line, and those of the next line don't reach this one.
    constexpr double tail = 0.3, line_part = 0.8;
    const double line = FindLineDistance(quad, starts);
    const Extent extent = FindPrintedExtent(letter);
    printed.x1 += extent.start / width;
    printed.x2 = extent.end / width;
    printed.y1 = -tail * line;
    printed.y2 = line < 1 ? std::max(line_part * line, 0.6) : 1 + s_reserve;
  }
  const Point along = quad[1] - quad[0], up = quad[3] - quad[0];
  return GetQuadBBox(ToQuad(printed, {along.x, along.y, up.x, up.y, quad[0].x, quad[0].y}));
}

void HiddenWords::Fit(std::span<Rect> regions) {
  if (m_letters.empty()) return;
  FindWords();
  const PlaceIndex centers(m_letters.size(), [&](std::size_t i) { return GetQuadCenter(m_letters[i].quad); });
  const PlaceIndex starts(m_letters.size(), [&](std::size_t i) { return m_letters[i].quad[0]; });
  // A box around slanted letters would take others along.
  constexpr double largest_slant = 0.1, tail = 0.5;
  for (Rect& region : regions) {
    std::optional<Rect> letters, printed;
    centers.ForEachNear(region, [&](std::size_t index) {
      const Letter& letter = m_letters[index];
      const QuadPoint& quad = letter.quad;
      const Point center = GetQuadCenter(quad), along = quad[1] - quad[0];
      if (letter.is_blank || !region.Contains(center.x, center.y)) return;
      const auto [least, largest] = std::minmax({std::fabs(along.x), std::fabs(along.y)});
      if (least >= largest_slant * largest) return;
      Rect box = GetQuadBBox(quad);
      box.Inflate(tail * GetHeight(quad));
      Include(letters, box);
      Include(printed, GetPrintedBox(letter, starts));
    });
    if (!printed) continue;
    // Others are those of pictures, for example.
    if (!letters->ContainsRect(region)) printed->Unite(region);
    region = *printed;
  }
}

}  // namespace flx::PDF
