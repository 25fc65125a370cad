#include "PDF/Edit/Redact/Search/HiddenWords.h"

#include <algorithm>
#include <cmath>

#include "Common/Geometry/PointMath.h"
#include "PDF/Content/Element.h"
#include "PDF/Content/Read/FontInfoCache.h"

namespace flx::PDF {

using Common::Matrix2D;
using Common::Point;

namespace {

// How far letters such as g reach below the line, in parts of what lies above it, and what else the printed
// form may be larger.
constexpr double s_tail = 0.3, s_reserve = 0.08;

double GetHeight(const QuadPoint& quad) { return Length(quad[3] - quad[0]); }

// How far the second letter starts behind the end of the first, along the line of that. Negative infinity on
// another line.
double GetDistance(const QuadPoint& before, const QuadPoint& after) {
  const Point up = before[3] - before[0], along = before[1] - before[0], way = after[0] - before[1];
  const double height = Length(up), width = Length(along);
  if (height == 0 || width == 0 || std::fabs(Dot(way, up)) > 0.5 * height * height) return -INFINITY;
  return Dot(way, along) / width;
}

}  // namespace

void HiddenWords::Add(const Element& text) {
  const GState& state = *text.GetGState();
  const Font& font = state.GetFont();
  const auto glyphs = FontInfoCache::Get(font);
  const Matrix2D to_page = text.GetCTM() * text.GetTextMatrix();
  const double size = state.GetFontSize();
  for (auto character = text.GetCharIterator(); character.HasNext(); ++character) {
    const GlyphInfo& glyph = glyphs->GetGlyphMetrics(font, character->char_code);
    Rect box = GetNominalGlyphBox(font, glyph);
    if (font.IsHorizontalMode()) box.y1 = std::min(box.y1, -s_tail * box.y2);
    const Matrix2D place(size * state.GetHorizontalScale() / 100, 0, 0, size, character->x, character->y);
    m_letters.push_back({ToQuad(box, to_page * place), glyph.text == u" " || glyph.text == u"\u00A0"});
  }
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
  double gap = 0;
  for (std::size_t i = last + 1; i < m_letters.size(); ++i) {
    const double start = GetDistance(quad, m_letters[i].quad);
    if (start < 0) break;
    gap = start;
    if (!m_letters[i].is_blank)
      return std::min(gap - std::min(gap / 2, s_reserve * GetHeight(quad)), GetHeight(quad));
    gap += Length(m_letters[i].quad[1] - m_letters[i].quad[0]);
  }
  return std::min(gap, GetHeight(quad));
}

QuadPoint HiddenWords::GetPrintedQuad(std::size_t index) const {
  std::size_t first = index, last = index;
  while (first > 0 && IsNextInWord(first - 1, first)) --first;
  while (IsNextInWord(last, last + 1)) ++last;
  QuadPoint quad = m_letters[index].quad;
  const double width = Length(quad[1] - quad[0]);
  if (width == 0) return quad;
  // Within the word, the letters have moved by a part of the blank.
  double shift =
      FindRoomBehind(last) * static_cast<double>(index + 1 - first) / static_cast<double>(last + 1 - first);
  if (index < last) shift = std::min(shift, width / 2);
  const double reserve = s_reserve * GetHeight(quad) / width;
  return ToQuad(Rect(-reserve, 0, 1 + shift / width, 1 + s_reserve),
                {quad[1].x - quad[0].x, quad[1].y - quad[0].y, quad[3].x - quad[0].x, quad[3].y - quad[0].y,
                 quad[0].x, quad[0].y});
}

void HiddenWords::Widen(std::span<Rect> regions) const {
  // A box around slanted letters would take others along.
  constexpr double largest_slant = 0.1;
  for (Rect& region : regions) {
    const Rect hit = region;
    for (std::size_t i = 0; i < m_letters.size(); ++i) {
      const Point center = GetQuadCenter(m_letters[i].quad),
                  along = m_letters[i].quad[1] - m_letters[i].quad[0];
      const auto [least, largest] = std::minmax({std::fabs(along.x), std::fabs(along.y)});
      if (!m_letters[i].is_blank && hit.Contains(center.x, center.y) && least < largest_slant * largest)
        region.Unite(GetQuadBBox(GetPrintedQuad(i)));
    }
  }
}

}  // namespace flx::PDF
