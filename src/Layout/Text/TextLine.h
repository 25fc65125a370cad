#pragma once
#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "FontSupport/TextShaper.h"
#include "Layout/Engine/ResultBox.h"
#include "Layout/Text/TextSpans.h"

namespace flx::Layout {
class LayoutFonts;
class PaginationContextCore;
class PaginationCtx;
class SimpleTextStyle;
struct LineMetrics;
struct ShapedText;

// How many of the glyphs, which aren't none, show the first character. A ligature's further characters, and
// the marks on a letter, can't be parted from it.
std::size_t GetClusterSize(std::span<const ShapedGlyph> glyphs);

// What stands in one line. Nothing is drawn before it is known whether the line fits its page.
//
// Places are distances from the paragraph's left edge.
class TextLine {
public:
  // The direction is that of the text before it, if that is known.
  void Clear(TextDirection direction = TextDirection::e_unknown);
  // The first letter decides.
  TextDirection GetDirection() const { return m_direction; }

  // The first glyphs of a shaped text.
  void AddText(std::int32_t x, const ShapedText& shaped, std::size_t glyph_count, std::int32_t width,
               const SimpleTextStyle& style, const LineMetrics& metrics);
  // Room that has the underline and so on of the style. The text in it, such as a dot, is repeated.
  void AddGap(std::int32_t x, std::int32_t width, const SimpleTextStyle& style, std::string_view fill);
  // With its origin at this place. One that waits for its final height gets that of the line.
  void AddBox(std::int32_t x, ResultBox box);

  std::size_t GetItemCount() const { return m_items.size(); }
  // Moves the item and all behind it to the right.
  void MoveItems(std::size_t first_item, std::int32_t distance);
  void SetGapWidth(std::size_t item, std::int32_t width) { m_items[item].width = width; }
  std::int32_t GetRightEdge() const;

  // Draws the line, whose baseline is so far below the pen, into a paragraph. The pen returns to its place.
  void Draw(const PaginationCtx& context, const Shape& shape, std::int32_t baseline, ResultBox& paragraph);

private:
  // Glyphs of one style and face, a gap, or a box.
  struct Item {
    std::int32_t x = 0, width = 0;
    const SimpleTextStyle* style = nullptr;
    const LineMetrics* metrics = nullptr;
    FT::FreeTypeFace* face = nullptr;
    std::size_t first_glyph = 0, glyph_count = 0;
    std::string fill;
    ResultBox box;
  };
  // The glyphs of one character, or of several that share them.
  struct Cluster {
    const Item* item = nullptr;
    std::span<const ShapedGlyph> glyphs;
    std::int32_t x = 0, width = 0;
    // On the Hebrew or Arabic letter before it, whose place it shares.
    bool is_mark = false;
  };
  // Neighbours that are decorated in the same way.
  struct DecorationSpan {
    std::int32_t x = 0, length = 0;
    const SimpleTextStyle* style = nullptr;
  };

  // The last one, if the text goes on there, or a new one.
  Item& GetTextItem(std::int32_t x, const SimpleTextStyle& style, FT::FreeTypeFace* face);
  void OrderRightToLeftText();
  void FillGap(Item& gap, LayoutFonts& fonts);
  // Appends text without gaps again, in the order in which it stands on the page.
  void AppendInVisualOrder(std::span<const Item> items, std::span<const ShapedGlyph> glyphs);
  void AppendCluster(const Cluster& cluster, char32_t character, char32_t mirrored, std::int32_t x);
  std::vector<DecorationSpan> GetDecorationSpans() const;
  void DrawText(const Item& item, const Shape& line, PaginationContextCore& core, ContentBlock& block) const;
  static void DrawElement(const PaginationCtx& context, const Shape& line, ResultBox& box,
                          ResultBox& paragraph);

  std::vector<Item> m_items;
  // From the x of their item.
  std::vector<ShapedGlyph> m_glyphs;
  TextDirection m_direction = TextDirection::e_unknown;
  bool m_has_right_to_left_text = false;
};

}  // namespace flx::Layout
