#pragma once
#include <compare>
#include <optional>
#include <utility>
#include <vector>

#include "PDF/Text/Extract/TextExtractor.h"

namespace flx::PDF {

// A place between two characters. All three count from 0; the character may be the one behind the word.
struct TextPosition {
  auto operator<=>(const TextPosition&) const = default;
  int line = 0, word = 0, character = 0;
};

// The text of a page with one glyph for each character, and what a point of the page means in it. Points are
// those of the store, which for right-to-left text is the mirror image of the page.
class SelectableText {
public:
  using Line = TextExtractor::Line;
  using Word = TextExtractor::Word;

  SelectableText(const Page& page, bool right_to_left);

  // False when no line has a length, and so the page no direction.
  bool IsUsable() const { return m_angle.has_value(); }
  const TextExtractorData& GetData() const { return m_data; }
  bool IsRightToLeft() const { return m_right_to_left; }
  // From the page to the store, and back.
  const Common::Matrix2D& GetMirror() const { return m_mirror; }
  Line GetLine(int index) const { return Line(m_data, index); }
  Word GetWord(const TextPosition& position) const { return GetLine(position.line).WordAt(position.word); }

  // The lines that a drag between the points starts and ends in; none when it is far from all text.
  std::optional<std::pair<int, int>> FindStructurualBounds(Common::Point p1, Common::Point p2) const;
  // None for a line without words.
  std::optional<TextPosition> FindPosition(int line, const Common::Point& point) const;
  // Behind the last character of the line.
  TextPosition GetLineEnd(int line) const;

private:
  // Lines of about one size, below each other. Like all boxes here, its own is in the frame in which the text
  // runs from left to right.
  struct SelBlock {
    Rect rect;
    int first_line, last_line;
  };

  bool IsHorizontal() const;
  Rect GetLineBox(int line) const;
  void BuildTextBlocks();
  std::optional<std::size_t> FindBlockAt(const Common::Point& point) const;
  std::size_t ChooseBlock(const Common::Point& point, std::size_t anchor, std::size_t first,
                          std::size_t last) const;
  int ClosestLineInBlock(const SelBlock& block, const Common::Point& point) const;

  TextExtractorData m_data;
  bool m_right_to_left;
  Common::Matrix2D m_mirror, m_to_frame;
  // Of the longest line, in degrees from 0 up to 360.
  std::optional<double> m_angle;
  std::vector<SelBlock> m_blocks;
};

}  // namespace flx::PDF
