/*
 * Puts lines together again that were drawn in pieces. One way gathers single letters that stand
 * at even distances in a row and makes new lines of them; the other gives stray lines back to the
 * paragraph lines beside them. Both first collect pointers to lines, note in a set which of these
 * are used up, and leave it to RemoveLines to rebuild the blocks at the end. The lines must
 * therefore keep their addresses until then. A budget shared with the caller limits the work.
 */
#include "PDF/Text/Extract/TornLines.h"

#include <algorithm>
#include <cmath>

namespace flx::PDF {

namespace {

// Of a line's own blanks, those of justified text included.
double GetWidestBlank(const TLine& line, TextPool& pool) {
  double widest = 0;
  for (const TRun& run : line.runs) {
    // The last run has no next one and adds nothing. Gaps of 1.5 letter widths or more don't count
    // as blanks, since they may part columns.
    const double gap = run.next ? run.next->start_x - run.end_x : 0;
    if (gap < 1.5 * run.CharWidth()) widest = std::max(widest, gap);
    const std::span<const GlyphRec> glyphs = pool.GetGlyphs(run);
    // Glyph positions are in the units of the extent, and this brings their distances to those of
    // the box.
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
    // From the top down, which lets JoinPieces forget the lines that end above the current one.
    std::stable_sort(m_pieces.begin(), m_pieces.end(),
                     [](const Piece& a, const Piece& b) { return a.line->box.y2 > b.line->box.y2; });
    bool has_joined = false;
    // What stands closest belongs together most, such as a raised number and the word before it.
    for (const double max_widths : {0.1, 0.6, s_blank_widths})
      while (JoinPieces(max_widths)) has_joined = true;
    if (!has_joined) return false;
    LineSet gone_lines;
    for (const Piece& piece : m_pieces)
      if (piece.is_gone) gone_lines.insert(piece.line);
    RemoveLines(m_blocks, gone_lines);
    return true;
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
      // Keeps the lines that still share some height with this piece; one whose bottom is above
      // the piece's top can't stand beside it.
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
    // The paragraph's line survives, so that the text keeps its place in the paragraph. Between
    // two paragraph lines it is the higher one.
    Piece &kept = is_one_alone ? other : one, &taken = is_one_alone ? one : other;
    // Tried on a copy, as a merge may fail in one direction and succeed in the other.
    TLine line = *kept.line;
    if (!line.MergeHorizontal(*taken.line)) {
      line = *taken.line;
      if (!line.MergeHorizontal(*kept.line)) return false;
    }
    // The copy may come from the taken line, whose successor belongs to another block.
    line.next = kept.line->next;
    *kept.line = line;
    return kept.has_grown = taken.is_gone = true;
  }

  bool AreClose(const TLine& a, const TLine& b, double max_widths) {
    const double gap = GetSignedGap(a.box, b.box);
    const double char_width = std::max(a.GetEndFacing(b.box).CharWidth(), b.GetEndFacing(a.box).CharWidth());
    // With letters 5 wide, size 10 and the last limit, a gap up to 5.1 is close. The second test
    // allows one of 7 if either line has a blank of 6 itself, since 7 is below both 7.5 and 7.2.
    if (gap <= std::min(max_widths * char_width, 0.62 * a.size)) return true;
    return max_widths == s_blank_widths && gap <= 1.5 * char_width &&
           gap <= 1.2 * std::max(GetWidestBlank(a, m_pool), GetWidestBlank(b, m_pool));
  }

  std::vector<Block>& m_blocks;
  TextPool& m_pool;
  PairBudget& m_budget;
  std::vector<Piece> m_pieces;
};

// True if each run is a single glyph and all stand on nearly one baseline.
bool IsSpelled(const TLine& line) {
  const TRun& first = line.runs.front();
  for (const TRun& run : line.runs)
    if (run.glyph_count != 1 || std::fabs(run.baseline - first.baseline) > 0.05 * first.size) return false;
  return true;
}

struct Letter {
  TRun* run;
  const TLine* line;
  // The baseline of the line's first run, not of the letter's own. So the letters of one line
  // always sort into the same row, which matters because lines are removed whole.
  double GetBaseline() const { return line->runs.front().baseline; }
};

// How far the letters, which stand side by side, are apart nearly everywhere. Those of a text are, but for
// its blanks; in a form with a box for each letter it is their starts or middles. 0 when that isn't so, or
// when they aren't spaced out.
double GetUsualGap(std::span<const Letter> row) {
  constexpr std::size_t fewest_letters = 4;
  if (row.size() < fewest_letters) return 0;
  const double size = row.front().run->size;
  // Where some touch, they are set as usual, or two texts cross each other.
  for (std::size_t i = 1; i < row.size(); ++i)
    if (row[i].run->start_x - row[i - 1].run->end_x < 0.1 * size) return 0;
  const auto find_usual = [&](double max_distance, const auto& get_distance) {
    std::vector<double> distances;
    for (std::size_t i = 1; i < row.size(); ++i)
      distances.push_back(get_distance(*row[i - 1].run, *row[i].run));
    // The median isn't moved by a few wide blanks. More than half of the distances must lie within
    // 0.05 of the size around it.
    const auto median = distances.begin() + std::ssize(distances) / 2;
    std::nth_element(distances.begin(), median, distances.end());
    const double usual = *median;
    const auto is_usual = [&](double distance) { return std::fabs(distance - usual) < 0.05 * size; };
    const bool is_even =
        2 * std::count_if(distances.begin(), distances.end(), is_usual) > std::ssize(distances);
    return is_even && usual < max_distance * size ? usual : 0;
  };
  const double gap = find_usual(1.5, [](const TRun& a, const TRun& b) { return b.start_x - a.end_x; });
  if (gap != 0) return gap;
  // With size 10, starts at 0, 15, 30 and 45 and widths 3, 6, 4 and 8, the gaps are 12, 9 and 11
  // and thus uneven, but the starts are 15 apart each time.
  const double pitch = find_usual(2, [](const TRun& a, const TRun& b) { return b.start_x - a.start_x; });
  if (pitch != 0) return pitch;
  return find_usual(
      2, [](const TRun& a, const TRun& b) { return (b.start_x + b.end_x - a.start_x - a.end_x) / 2; });
}

}  // namespace

void RemoveLines(std::vector<Block>& blocks, const LineSet& gone_lines) {
  // A block begins anew with its first line that stays, and one that loses all its lines
  // disappears.
  std::vector<Block> rest;
  for (const Block& block : blocks) {
    bool is_first = true;
    for (TLine& line : block.lines) {
      if (gone_lines.contains(&line)) continue;
      if (std::exchange(is_first, false)) {
        rest.emplace_back(line);
      } else {
        rest.back().AddLine(line);
      }
    }
  }
  blocks = std::move(rest);
}

void JoinSpacedLetters(std::vector<Block>& blocks, TextPool& pool, PairBudget& budget) {
  std::vector<Letter> letters;
  for (const Block& block : blocks) {
    for (TLine& line : block.lines) {
      if (!IsSpelled(line)) continue;
      for (TRun& run : line.runs) letters.push_back({&run, &line});
    }
  }
  if (!budget.Spend(letters.size())) return;
  std::stable_sort(letters.begin(), letters.end(),
                   [](const Letter& a, const Letter& b) { return a.GetBaseline() > b.GetBaseline(); });
  LineSet gone_lines;
  std::vector<Block> joined;
  for (auto start = letters.begin(); start != letters.end();) {
    const double baseline = start->GetBaseline();
    // A row reaches down as far as 0.05 of the size of its first letter, measured from that letter
    // and not from neighbour to neighbour, so a row can't drift downwards.
    const auto end = std::find_if(start, letters.end(), [&](const Letter& letter) {
      return baseline - letter.GetBaseline() > 0.05 * start->run->size;
    });
    const std::span<Letter> row(start, end);
    start = end;
    const auto is_in_one_line = [&](const Letter& letter) { return letter.line == row.front().line; };
    // These letters already form a line of their own.
    if (std::all_of(row.begin(), row.end(), is_in_one_line)) continue;
    std::stable_sort(row.begin(), row.end(),
                     [](const Letter& a, const Letter& b) { return a.run->box.x1 < b.run->box.x1; });
    const double usual_gap = GetUsualGap(row);
    if (usual_gap == 0) continue;
    TLine* line = nullptr;
    for (const Letter& letter : row) {
      // The letter's old line goes even if the row is cut in several parts below, as each letter
      // comes back in one of the new lines.
      gone_lines.insert(letter.line);
      TRun& run = *letter.run;
      // As far as letters may stand apart that are drawn in their order.
      const double max_gap = line ? 3 * std::max(line->runs.back().CharWidth(), run.CharWidth()) : 0;
      // The usual distance may be one between starts or middles, which is wider than the gap
      // itself. It serves as an upper limit here.
      if (line && GetSignedGap(line->box, run.box) < std::max(max_gap, usual_gap + 0.1 * run.size)) {
        line->Absorb(TLine(run));
      } else {
        if (line) joined.emplace_back(*line);
        line = &pool.Make<TLine>(run);
      }
    }
    joined.emplace_back(*line);
  }
  if (joined.empty()) return;
  RemoveLines(blocks, gone_lines);
  blocks.insert(blocks.end(), joined.begin(), joined.end());
}

bool MendTornLines(std::vector<Block>& blocks, TextPool& pool, PairBudget& budget) {
  const auto is_paragraph = [](const Block& block) { return block.IsParagraph(); };
  const auto paragraph_count = std::count_if(blocks.begin(), blocks.end(), is_paragraph);
  // A first join needs a paragraph's line and another one, so with blocks of one kind there is
  // nothing to do.
  if (paragraph_count == 0 || paragraph_count == std::ssize(blocks)) return false;
  return TornLineMender(blocks, pool, budget).Mend();
}

}  // namespace flx::PDF
