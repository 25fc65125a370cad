#include "PDF/Text/Extract/TornLines.h"

#include <algorithm>
#include <unordered_set>

namespace flx::PDF {

namespace {

// Of a line's own blanks, those of justified text included.
double GetWidestBlank(const TLine& line, TextPool& pool) {
  double widest = 0;
  for (const TRun& run : line.runs) {
    const double gap = run.next ? run.next->start_x - run.end_x : 0;
    if (gap < 1.5 * run.CharWidth()) widest = std::max(widest, gap);
    const std::span<const GlyphRec> glyphs = pool.GetGlyphs(run);
    const double scale = (run.box.x2 - run.box.x1) / (run.extent.x2 - run.extent.x1);
    for (std::size_t i = 1; i < glyphs.size(); ++i)
      if (glyphs[i].starts_word) widest = std::max(widest, scale * (glyphs[i].x1 - glyphs[i - 1].x2));
  }
  return widest;
}

class TornLineMender {
public:
  TornLineMender(std::vector<Block>& blocks, TextPool& pool, PairBudget& budget)
      : m_blocks(blocks), m_pool(pool), m_budget(budget) {}

  bool Mend() {
    for (const Block& block : m_blocks)
      for (TLine& line : block.lines) m_pieces.push_back({&line, &block});
    std::stable_sort(m_pieces.begin(), m_pieces.end(),
                     [](const Piece& a, const Piece& b) { return a.line->box.y2 > b.line->box.y2; });
    bool has_joined = false;
    // What stands closest belongs together most, such as a raised number and the word before it.
    for (const double max_widths : {0.1, 0.6, s_blank_widths})
      while (JoinPieces(max_widths)) has_joined = true;
    if (has_joined) RebuildBlocks();
    return has_joined;
  }

private:
  // As wide as a blank between words. The columns of a table lie further apart.
  static constexpr double s_blank_widths = 1.02;

  struct Piece {
    TLine* line;
    const Block* block;
    bool has_grown = false, is_gone = false;
  };

  bool JoinPieces(double max_widths) {
    bool has_joined = false;
    std::vector<Piece*> window;
    for (Piece& piece : m_pieces) {
      if (piece.is_gone) continue;
      std::erase_if(window, [&](const Piece* higher) {
        return higher->is_gone || higher->line->box.y1 > piece.line->box.y2;
      });
      if (!m_budget.Spend(window.size())) return false;
      for (Piece* const higher : window) {
        if (piece.is_gone) break;
        has_joined |= !higher->is_gone && Join(*higher, piece, max_widths);
      }
      if (!piece.is_gone) window.push_back(&piece);
    }
    return has_joined;
  }

  bool Join(Piece& one, Piece& other, double max_widths) {
    const bool is_one_alone = !one.block->IsParagraph(), is_other_alone = !other.block->IsParagraph();
    // Whole paragraphs side by side are columns, however narrow the gap between them.
    const bool may_join = is_one_alone != is_other_alone || one.has_grown || other.has_grown;
    if (!may_join || one.block == other.block || !AreClose(*one.line, *other.line, max_widths)) return false;
    Piece &kept = is_one_alone ? other : one, &taken = is_one_alone ? one : other;
    TLine line = *kept.line;
    if (!line.MergeHorizontal(*taken.line)) {
      line = *taken.line;
      if (!line.MergeHorizontal(*kept.line)) return false;
    }
    line.next = kept.line->next;
    *kept.line = line;
    return kept.has_grown = taken.is_gone = true;
  }

  bool AreClose(const TLine& a, const TLine& b, double max_widths) {
    const double gap = GetSignedGap(a.box, b.box);
    const double char_width = std::max(a.GetEndFacing(b.box).CharWidth(), b.GetEndFacing(a.box).CharWidth());
    if (gap <= std::min(max_widths * char_width, 0.62 * a.size)) return true;
    return max_widths == s_blank_widths && gap <= 1.5 * char_width &&
           gap <= 1.2 * std::max(GetWidestBlank(a, m_pool), GetWidestBlank(b, m_pool));
  }

  void RebuildBlocks() {
    std::unordered_set<const TLine*> gone_lines;
    for (const Piece& piece : m_pieces)
      if (piece.is_gone) gone_lines.insert(piece.line);
    std::vector<Block> rebuilt;
    for (const Block& block : m_blocks) {
      bool is_first = true;
      for (TLine& line : block.lines) {
        if (gone_lines.contains(&line)) continue;
        if (std::exchange(is_first, false)) {
          rebuilt.emplace_back(line);
        } else {
          rebuilt.back().AddLine(line);
        }
      }
    }
    m_blocks = std::move(rebuilt);
  }

  std::vector<Block>& m_blocks;
  TextPool& m_pool;
  PairBudget& m_budget;
  std::vector<Piece> m_pieces;
};

}  // namespace

bool MendTornLines(std::vector<Block>& blocks, TextPool& pool, PairBudget& budget) {
  const auto is_paragraph = [](const Block& block) { return block.IsParagraph(); };
  const auto paragraph_count = std::count_if(blocks.begin(), blocks.end(), is_paragraph);
  if (paragraph_count == 0 || paragraph_count == std::ssize(blocks)) return false;
  return TornLineMender(blocks, pool, budget).Mend();
}

}  // namespace flx::PDF
