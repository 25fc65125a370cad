#pragma once
#include <vector>

#include "PDF/Text/Extract/Blocks.h"
#include "PDF/Text/Extract/ExtractionOptions.h"

namespace flx::PDF {

// The blocks of one rotation class.
struct Layout {
  int rotation_class;
  std::vector<Block> blocks;
};

// Makes lines and paragraphs of the runs that follow each other in the content. Most text is written in
// reading order, which leaves little for the search over the whole page.
class LineBuilder {
public:
  LineBuilder(const ExtractionOptions& options, TextPool& pool, DuplicateFinder& duplicates)
      : m_options(options), m_pool(pool), m_duplicates(duplicates) {}

  // The adjustment is the number before the run's string in a "TJ" array.
  void AddRun(TRun& run, int rotation_class, double adjustment);
  // In the order in which the classes first came.
  std::vector<Layout> Finish();

private:
  enum Continuation { e_continues, e_too_close, e_apart };
  bool JoinsLine(const TRun& a, const TRun& b, double adjustment) const;
  Continuation ContinuesParagraph(const TRun& run) const;
  void AddLine(TRun& run, bool is_same_class);
  void FlushParagraph();

  const ExtractionOptions m_options;
  TextPool& m_pool;
  DuplicateFinder& m_duplicates;
  std::vector<Layout> m_layouts;
  const TRun* mp_last_run = nullptr;

  // The open paragraph, with the means of its lines' sizes and distances. The latter is 0 before the second
  // line.
  std::vector<TLine*> m_lines;
  int m_rotation_class = -1;
  double m_mean_size = 0, m_mean_spacing = 0;
};

}  // namespace flx::PDF
