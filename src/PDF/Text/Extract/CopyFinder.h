#pragma once
#include <vector>

#include "PDF/Text/Extract/Blocks.h"

namespace flx::PDF {

// Finds text that is printed over itself, as for a bold look or by a flattened highlight.
class CopyFinder {
public:
  CopyFinder(TextPool& pool, PairBudget& budget) : m_pool(pool), m_budget(budget) {}

  // Whether the line has this text, which lies on it, in the same place. If so, its glyphs take the higher of
  // the two content offsets each.
  bool IsCopy(const TLine& text, const TLine& line);
  // Moves the lines out that repeat longer ones, or earlier ones of the same length. What they have beside
  // those stays. Blocks that lose something fall apart into their lines.
  void SeparateCopies(std::vector<Block>& blocks, std::vector<Block>& copies);

private:
  struct PlacedLetter {
    double x1, x2, baseline;
    char16_t letter;
    // Its letters take the whole room each, but the other text may draw them one by one.
    bool is_in_ligature;
    GlyphRec* glyph;
  };
  void CollectLetters(const TLine& line, const Rect& area, std::vector<PlacedLetter>& glyphs);
  bool FindLetters(const TLine& text, const TLine& line, const Rect& area);
  // Whether both are the same, with each letter moved by the same little way.
  bool IsShadow(const TLine& text, const TLine& line);
  void MarkCopy(const TLine& one, const TLine& other);
  // Marks the runs of the text that the line repeats, if they are most of it or were drawn apart from the
  // rest.
  bool MarkCopiedPart(const TLine& text, const TLine& line);
  void TakeApart(const Block& block, std::vector<Block>& rest, std::vector<Block>& copies);

  TextPool& m_pool;
  PairBudget& m_budget;
  std::vector<PlacedLetter> m_text, m_line;
  std::vector<std::pair<GlyphRec*, GlyphRec*>> m_matches;
};

}  // namespace flx::PDF
