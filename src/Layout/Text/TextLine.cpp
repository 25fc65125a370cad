/*
 * Collects the text, gaps and boxes of one line and draws them. Clear starts a line, the Add
 * methods append items, and MoveItems can still shift them. Draw then puts right-to-left text in
 * its visual order, fills the gaps and paints the shading, the contents, and last the lines and
 * borders. The glyphs of all items lie in m_glyphs, where an item has its first index and its
 * count; their x counts from the item's start.
 */
#include "Layout/Text/TextLine.h"

#include <algorithm>
#include <string>
#include <utility>

#include <freetype/freetype.h>

#include "Common/Text/Uni.h"
#include "FontSupport/Bidi.h"
#include "FontSupport/FreeTypeFace.h"
#include "Layout/Engine/PaginationCtx.h"
#include "Layout/Fonts/LayoutFonts.h"
#include "Layout/Style/SimpleBoxBorder.h"
#include "Layout/Style/SimpleTextStyle.h"

namespace flx::Layout {

namespace {

// The cast keeps 16 bits, so larger characters have to be kept out: 0x105D0 would turn into 0x5D0.
bool IsRightToLeft(char32_t character) {
  return character >= 0x590 && character <= 0xFFFF &&
         Common::IsRightToLeftChar(static_cast<char16_t>(character));
}

bool IsDecorated(const SimpleTextStyle& style) {
  return style.HasDecoration() || style.GetUnderline() || style.GetStrikeThrough();
}

// Compares just what the drawn box and lines depend on, so a bold word and the plain one next to
// it can share one underline.
bool AreDecoratedAlike(const SimpleTextStyle& a, const SimpleTextStyle& b) {
  return &a == &b || (a.GetUnderline() == b.GetUnderline() && a.GetStrikeThrough() == b.GetStrikeThrough() &&
                      a.GetColor() == b.GetColor() && a.GetPointSize() == b.GetPointSize() &&
                      a.GetRise() == b.GetRise() && a.GetTextBorder() == b.GetTextBorder() &&
                      a.GetTextBackgroundColor() == b.GetTextBackgroundColor());
}

// The shading and the border go round the text in the height of its line.
void DrawBox(const SimpleTextStyle& style, const Shape& line, std::int32_t length, iContentHandler& borders,
             iContentHandler& background) {
  if (!style.HasDecoration()) return;
  SimpleBoxBorder box;
  for (const Direction side : s_all_sides) box.SetBorder(side, style.GetTextBorder());
  box.SetBackground(style.GetTextBackgroundColor());
  box.Draw({.left = 0, .up = line.extents.up, .right = length, .down = line.extents.down}, borders,
           background);
}

void DrawTextLine(const SimpleTextStyle& style, std::int32_t y, std::int32_t length,
                  iContentHandler& handler) {
  handler.MoveBy(0, y);
  handler.SetFillColor(0);
  handler.SetStrokeColor(style.GetColor());
  handler.SetLineWidth(ToLayoutUnits(style.GetPointSize()) / 16);
  handler.LineBy(length, 0);
  // Takes the pen back to where it was, since Draw reckons with an unchanged position.
  handler.MoveBy(-length, -y);
}

}  // namespace

// Byte counts of 0, 0 and 2 make one cluster of three glyphs. Glyphs right behind it without bytes
// and with index 0 belong to it too. The size is 0 just for an empty span, so loops that take off
// cluster after cluster come to an end.
std::size_t GetClusterSize(std::span<const ShapedGlyph> glyphs) {
  std::size_t size = 0;
  // Where several glyphs show a character, the last of them counts its bytes.
  while (size < glyphs.size() && glyphs[size].byte_count == 0) ++size;
  if (size < glyphs.size()) ++size;
  while (size < glyphs.size() && glyphs[size].byte_count == 0 && glyphs[size].glyph_index == 0) ++size;
  return size;
}

void TextLine::Clear(TextDirection direction) {
  m_items.clear();
  m_glyphs.clear();
  m_direction = direction;
  m_has_right_to_left_text = false;
}

void TextLine::AddText(std::int32_t x, const ShapedText& shaped, std::size_t glyph_count, std::int32_t width,
                       const SimpleTextStyle& style, const LineMetrics& metrics) {
  std::span<const ShapedGlyph> rest = shaped.glyphs.first(glyph_count);
  std::int32_t start = 0;
  for (const ShapedText::Piece& piece : shaped.pieces) {
    const std::span<const ShapedGlyph> glyphs = rest.first(std::min(piece.glyph_count, rest.size()));
    rest = rest.subspan(glyphs.size());
    if (glyphs.empty()) break;
    Item& item = GetTextItem(x + start, style, piece.face);
    item.metrics = &metrics;
    for (ShapedGlyph glyph : glyphs) {
      // A glyph counts from the start of the shaped text. With the text at 1000 and the item at
      // 1300, a glyph at 300 becomes 0.
      glyph.x += x - item.x;
      m_glyphs.push_back(glyph);
      if (m_direction == TextDirection::e_unknown) m_direction = GetTextDirection(glyph.code_point);
      m_has_right_to_left_text = m_has_right_to_left_text || IsRightToLeft(glyph.code_point);
    }
    item.glyph_count += glyphs.size();
    // A piece ends where the next one begins; the last one taken ends at the given width.
    start = rest.empty() ? width : rest.front().x;
    item.width = x + start - item.x;
  }
}

TextLine::Item& TextLine::GetTextItem(std::int32_t x, const SimpleTextStyle& style, FT::FreeTypeFace* face) {
  if (!m_items.empty()) {
    Item& last = m_items.back();
    // Only the last item can grow, which keeps its glyphs in one stretch of m_glyphs. The text
    // must also touch it, as a jump in x would otherwise be counted as part of the item.
    if (last.style == &style && last.face == face && last.x + last.width == x) return last;
  }
  Item& item = m_items.emplace_back();
  item.x = x;
  item.style = &style;
  item.face = face;
  item.first_glyph = m_glyphs.size();
  return item;
}

// The fill isn't shaped before Draw, since MoveItems can still change where the gap begins, and
// FillGap counts its units from the start of the line.
void TextLine::AddGap(std::int32_t x, std::int32_t width, const SimpleTextStyle& style,
                      std::string_view fill) {
  Item& item = m_items.emplace_back();
  item.x = x;
  item.width = width;
  item.style = &style;
  item.fill = fill;
}

// In lines below each other, dots stand below each other too. Those that would touch the text are left out.
void TextLine::FillGap(Item& gap, LayoutFonts& fonts) {
  constexpr std::int32_t most = 1000;
  LayoutFont& font = *fonts.GetFont(*gap.style);
  const ShapedText unit = font.ShapeText(gap.fill);
  if (unit.width <= 0) return;
  // A unit 50 wide in a gap from 120 to 620 gives 120 / 50 + 2 = 4 and 620 / 50 - 1 = 11. Units 4
  // to 10 are drawn, from 200 to 550.
  const std::int32_t first = gap.x > 0 ? gap.x / unit.width + 2 : 0;
  const std::int32_t end = (gap.x + gap.width) / unit.width - 1;
  if (end <= first || end - first > most) return;
  gap.metrics = &font.GetLineMetrics();
  gap.face = unit.pieces.front().face;
  gap.first_glyph = m_glyphs.size();
  for (std::int32_t i = first; i < end; ++i) {
    // An item has one face, so the glyphs of further pieces are left out.
    for (ShapedGlyph glyph : unit.glyphs.first(unit.pieces.front().glyph_count)) {
      glyph.x += i * unit.width - gap.x;
      m_glyphs.push_back(glyph);
    }
  }
  gap.glyph_count = m_glyphs.size() - gap.first_glyph;
}

void TextLine::AddBox(std::int32_t x, ResultBox box) {
  Item& item = m_items.emplace_back();
  item.x = x;
  item.width = box.GetShape().extents.right;
  item.box = std::move(box);
}

void TextLine::OrderRightToLeftText() {
  // The items are built again from the old ones. Text that touches is ordered together, while gaps
  // and boxes stay in place and part it. They have no glyphs yet, so moving them over leaves no
  // stale index.
  std::vector<Item> items = std::exchange(m_items, {});
  const std::vector<ShapedGlyph> glyphs = std::exchange(m_glyphs, {});
  for (std::size_t i = 0; i < items.size();) {
    std::size_t end = i;
    while (end < items.size() && items[end].glyph_count > 0 &&
           (end == i || items[end].x == items[end - 1].x + items[end - 1].width)) {
      ++end;
    }
    if (end == i) {
      m_items.push_back(std::move(items[i++]));
    } else {
      AppendInVisualOrder(std::span(items).subspan(i, end - i), glyphs);
      i = end;
    }
  }
}

// Cuts the text into clusters, has the order of their characters worked out, and sets the clusters
// side by side from the left edge of the first item. Marks are kept out of the ordering and are
// placed with their letter.
void TextLine::AppendInVisualOrder(std::span<const Item> items, std::span<const ShapedGlyph> glyphs) {
  std::vector<Cluster> clusters;
  std::size_t letter = 0;
  char32_t letter_character = 0;
  // Without the marks, which go where their letter goes.
  std::u32string text;
  std::vector<std::size_t> cluster_of_character;
  for (const Item& item : items) {
    std::span<const ShapedGlyph> rest = glyphs.subspan(item.first_glyph, item.glyph_count);
    while (!rest.empty()) {
      const std::span<const ShapedGlyph> cluster = rest.first(GetClusterSize(rest));
      rest = rest.subspan(cluster.size());
      const std::int32_t x = item.x + cluster.front().x;
      const char32_t character = cluster.front().code_point;
      const bool is_mark = cluster.front().glyph_index != 0 && IsCombiningMark(character) &&
                           FontSupport::IsRightToLeftLetter(letter_character);
      clusters.push_back({.item = &item, .glyphs = cluster, .x = x, .is_mark = is_mark});
      if (is_mark) continue;
      // A letter reaches to the next cluster that isn't a mark: letters at 0 and 500 with a mark
      // at 40 between them give the first a width of 500.
      if (clusters.size() > 1) clusters[letter].width = x - clusters[letter].x;
      letter = clusters.size() - 1;
      if (!IsIgnorable(character)) letter_character = character;
      for (const ShapedGlyph& glyph : cluster) {
        if (glyph.code_point == 0) continue;
        text += glyph.code_point;
        cluster_of_character.push_back(letter);
      }
    }
  }
  clusters[letter].width = items.back().x + items.back().width - clusters[letter].x;

  // Spaces at the end stay there, or the line would seem to be indented.
  const std::size_t end = text.find_last_not_of(U' ') + 1;
  std::vector<FontSupport::VisualCharacter> order = FontSupport::GetVisualOrder(
      std::u32string_view(text).substr(0, end), m_direction == TextDirection::e_right_to_left);
  for (std::size_t i = end; i < text.size(); ++i) order.push_back({i, text[i]});

  std::int32_t x = items.front().x;
  for (const FontSupport::VisualCharacter& character : order) {
    const std::size_t first = cluster_of_character[character.index];
    std::size_t last = first;
    while (last + 1 < clusters.size() && clusters[last + 1].is_mark) ++last;
    // Seen from the right, the marks come behind their letter.
    for (; last > first; --last) AppendCluster(std::exchange(clusters[last], {}), 0, 0, x);
    AppendCluster(clusters[first], text[character.index], character.character, x);
    // Empties the cluster, so that a second character of it draws nothing and takes no width.
    x += std::exchange(clusters[first].width, 0);
    clusters[first].glyphs = {};
  }
}

void TextLine::AppendCluster(const Cluster& cluster, char32_t character, char32_t mirrored, std::int32_t x) {
  if (cluster.glyphs.empty()) return;
  Item& item = GetTextItem(x, *cluster.item->style, cluster.item->face);
  item.metrics = cluster.item->metrics;
  for (ShapedGlyph glyph : cluster.glyphs) {
    // A bracket in right-to-left text has to open to the other side, so the glyph of the mirrored
    // character replaces it, from the same face.
    if (mirrored != character && glyph.code_point == character) {
      glyph.code_point = mirrored;
      glyph.glyph_index = FT_Get_Char_Index(item.face->Get(), mirrored);
    }
    // A glyph at 300 in an item at 1000, whose cluster begins at 1300, first becomes 0, its place
    // within the cluster, and then moves to where the cluster stands in the new item.
    glyph.x += cluster.item->x - cluster.x + x - item.x;
    m_glyphs.push_back(glyph);
  }
  item.glyph_count += cluster.glyphs.size();
  item.width = x + cluster.width - item.x;
}

void TextLine::MoveItems(std::size_t first_item, std::int32_t distance) {
  for (std::size_t i = first_item; i < m_items.size(); ++i) m_items[i].x += distance;
}

std::int32_t TextLine::GetRightEdge() const {
  std::int32_t edge = 0;
  for (const Item& item : m_items) edge = std::max(edge, item.x + item.width);
  return edge;
}

void TextLine::Draw(const PaginationCtx& context, const Shape& shape, std::int32_t baseline,
                    ResultBox& paragraph) {
  // Has to come before the gaps are filled: a filled gap has glyphs and would be ordered like
  // text.
  if (m_has_right_to_left_text || m_direction == TextDirection::e_right_to_left) OrderRightToLeftText();
  for (Item& item : m_items)
    if (!item.fill.empty()) FillGap(item, context.core->GetFonts());
  ContentBlock& block = paragraph.Block();
  Point pen;
  const auto move_to = [&](std::int32_t x, std::int32_t y) {
    if (x != pen.x || y != pen.y) block.MoveBy(x - pen.x, y - pen.y);
    pen = {x, y};
  };
  const std::vector<DecorationSpan> spans = GetDecorationSpans();
  for (const DecorationSpan& span : spans) {
    move_to(span.x, baseline);
    // The shading goes under the text, so the borders are sent to a null stream here. After the
    // text the same call is made with the two swapped.
    DrawBox(*span.style, shape, span.length, NullContentStream::Shared(), block);
  }
  bool has_text = false;
  for (Item& item : m_items) {
    move_to(item.x, baseline);
    if (item.glyph_count > 0) {
      DrawText(item, shape, *context.core, block);
      has_text = true;
    } else if (item.box.IsValid()) {
      // A float at the line's start has no text before it to refer to.
      if (!has_text && context.core->HasFloats()) {
        block.AddRefPosition(InternalRefPos::eCharacter, {0, -shape.extents.up, 0, 0});
      }
      DrawElement(context, shape, item.box, paragraph);
    }
  }
  for (const DecorationSpan& span : spans) {
    // A rise lifts the lines along with the text. At 10 points, the underline is 2 points below
    // the baseline and the strike-through 2 above it.
    move_to(span.x, baseline - span.style->GetRise());
    const std::int32_t distance = ToLayoutUnits(span.style->GetPointSize() / 5);
    if (span.style->GetUnderline()) DrawTextLine(*span.style, distance, span.length, block);
    if (span.style->GetStrikeThrough()) DrawTextLine(*span.style, -distance, span.length, block);
    move_to(span.x, baseline);
    DrawBox(*span.style, shape, span.length, block, NullContentStream::Shared());
  }
  // Leaves the block at the origin it started from, so that the next line's positions count from
  // there again.
  move_to(0, 0);
}

std::vector<TextLine::DecorationSpan> TextLine::GetDecorationSpans() const {
  std::vector<DecorationSpan> spans;
  for (const Item& item : m_items) {
    if (!item.style || !IsDecorated(*item.style)) continue;
    DecorationSpan* const last = spans.empty() ? nullptr : &spans.back();
    // Items that touch get one stroke: one from 0 to 300 and one from 300 to 500 make a single
    // span of 500.
    if (last && last->x + last->length == item.x && AreDecoratedAlike(*last->style, *item.style)) {
      last->length += item.width;
    } else {
      spans.push_back({item.x, item.width, item.style});
    }
  }
  return spans;
}

void TextLine::DrawText(const Item& item, const Shape& line, PaginationContextCore& core,
                        ContentBlock& block) const {
  const std::span<const ShapedGlyph> glyphs = std::span(m_glyphs).subspan(item.first_glyph, item.glyph_count);
  block.SetTextStyle(item.style);
  block.SetFontFace(item.face);
  // An initial is larger than its line, and must not push away the text above it.
  const std::int32_t ascent = std::min(item.metrics->face_ascent, line.extents.up);
  const std::int32_t descent = std::min(item.metrics->face_descent, line.extents.down);
  block.AddBoundingBox({.x = 0, .y = -ascent, .width = item.width, .height = ascent + descent});
  // Clear empties m_glyphs for the next line, so the block gets the glyphs that the core keeps.
  block.AddGlyphs(core.KeepGlyphs(glyphs));
  if (core.HasFloats()) {
    const ShapedGlyph& last = glyphs.back();
    block.AddRefPosition(
        InternalRefPos::eCharacter,
        {.x = last.x, .y = last.y - item.metrics->ascent, .width = last.advance, .height = 0});
  }
}

// What grows with its line stands at the bottom of it, and everything else on the baseline.
void TextLine::DrawElement(const PaginationCtx& context, const Shape& line, ResultBox& box,
                           ResultBox& paragraph) {
  std::int32_t y = 0;
  if (box.NeedsPostResize(eDownDir)) {
    PaginationCtx request = context;
    // The line's shape takes the place of the room, so that the element is resized to the line's
    // height.
    request.room = line;
    box.DoPostResize(eDownDir, request);
    y = line.extents.down;
  }
  box.PlaceAt(eRightDir, 0);
  box.PlaceAt(eDownDir, y);
  paragraph.AddChild(box);
}

}  // namespace flx::Layout
