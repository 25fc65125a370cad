#pragma once
#include <vector>

#include "PDF/Text/Extract/CopyFinder.h"
#include "PDF/Text/Extract/ExtractionOptions.h"

namespace flx::PDF {

// The blocks of one rotation class.
struct Layout {
  int rotation_class;
  // The copies are lines that repeat others in the same place.
  std::vector<Block> blocks, copies;
};

// Makes lines and paragraphs of the runs that follow each other in the content. Most text is written in
// reading order, which leaves little for the search over the whole page.
class LineBuilder {
public:
  LineBuilder(const ExtractionOptions& options, TextPool& pool, PairBudget& budget, CopyFinder& copies)
      : m_options(options), m_pool(pool), m_budget(budget), m_copies(copies) {}

  // The adjustment is the number before the run's string in a "TJ" array.
  void AddRun(TRun& run, int rotation_class, double adjustment);
  // In the order in which the classes first came.
  std::vector<Layout> Finish();

private:
  enum Continuation { e_continues, e_too_close, e_apart };
  struct AdjustedRun {
    TRun* run;
    double adjustment;
  };
  // A line, or what follows a gap in it.
  struct Piece {
    TLine* line;
    const TRun* first_run;
  };
  TLine& GetLastLine() const { return *m_row.back().line; }
  bool ContinuesOverprint(const TRun& run) const;
  void FinishOverprint();
  void PlaceRun(TRun& run, int rotation_class, double adjustment, bool may_join = true);
  // Hebrew and Arabic come from the right, with numbers and foreign words in pieces of their own.
  void JoinPieces();
  // Whether the pieces are words with wide blanks between them, which fill the width of the line above.
  bool IsStretchedLine() const;
  void FinishRow();
  bool ExtendLine(TRun& run, double adjustment);
  bool JoinsLine(const TRun& a, const TRun& b, double adjustment) const;
  Continuation ContinuesParagraph(const TRun& run) const;
  void AddLine(const Piece& piece);
  void FlushParagraph();
  Layout& GetLayout();

  const ExtractionOptions m_options;
  TextPool& m_pool;
  PairBudget& m_budget;
  CopyFinder& m_copies;
  std::vector<Layout> m_layouts;
  const TRun* mp_last_run = nullptr;
  // What came since then, and stands side by side on the last line: its copy, unless the text is another.
  std::vector<AdjustedRun> m_overprint;

  // What stands side by side with the last run, in the order of the content.
  std::vector<Piece> m_row;
  // Of the last row that was in one piece.
  Rect m_last_whole_line;
  // The open paragraph, with the means of its lines' sizes and distances. The latter is 0 before the second
  // line.
  std::vector<TLine*> m_lines;
  int m_rotation_class = -1;
  double m_mean_size = 0, m_mean_spacing = 0;
};

}  // namespace flx::PDF
