/*
 * Groups runs, in the order of the content, into lines, lines into paragraphs, and these into one
 * layout for each rotation class. Runs that land on the last line are held back until it is clear
 * whether they copy it; the others extend that line or open a new piece of the row. A finished row
 * hands its pieces on as lines, which continue the open paragraph or close it. Each stage reads
 * what the one before it left, so they must be finished in this order, and before the rotation
 * class changes.
 */
#include "PDF/Text/Extract/LineBuilder.h"

#include <cmath>

#include "Common/Numbers.h"

namespace flx::PDF {

namespace {

// Whether the line reaches from end to end of the run.
bool LiesOn(const TRun& run, const TLine& line) {
  // At size 10 the run may stick out by less than 1 at each end, and its baseline may differ by
  // less than 2.
  const double tolerance = 0.1 * run.size;
  return run.box.x1 > line.box.x1 - tolerance && run.box.x2 < line.box.x2 + tolerance &&
         std::fabs(run.baseline - line.runs.back().baseline) < 2 * tolerance;
}

}  // namespace

// The class must not be -1, which stands for no line yet and keeps the empty row from being read.
void LineBuilder::AddRun(TRun& run, int rotation_class, double adjustment) {
  const auto lies_on_last = [&] { return rotation_class == m_rotation_class && LiesOn(run, GetLastLine()); };
  if (!m_overprint.empty() && !(lies_on_last() && ContinuesOverprint(run))) FinishOverprint();
  // Asked anew, since finishing the overprint may have put another line last.
  if (lies_on_last()) {
    m_overprint.push_back({&run, adjustment});
  } else {
    PlaceRun(run, rotation_class, adjustment);
  }
}

// A run over the last held one is a further print of the same place and starts a group of its own.
// One beside it, on either side, continues the group if the gap is below 1.5 sizes.
bool LineBuilder::ContinuesOverprint(const TRun& run) const {
  const Rect& last = m_overprint.back().run->box;
  const double middle = (run.box.x1 + run.box.x2) / 2;
  return (middle < last.x1 || middle > last.x2) && GetSignedGap(last, run.box) < 1.5 * run.size;
}

void LineBuilder::FinishOverprint() {
  if (m_overprint.empty()) return;
  const std::vector<AdjustedRun> runs = std::exchange(m_overprint, {});
  TLine& text = m_pool.Make<TLine>(*runs.front().run);
  for (std::size_t i = 1; i < runs.size(); ++i) {
    // Held runs haven't passed through PlaceRun, which otherwise sets this link.
    runs[i].run->previous = runs[i - 1].run;
    text.Absorb(TLine(*runs[i].run));
  }
  // A copy leaves the row and the last run as they were, so the next run goes on as if it had not
  // come.
  if (m_copies.IsCopy(text, GetLastLine())) {
    GetLayout().copies.emplace_back(text);
  } else {
    // Tested before the loop, as placing a run may change the last line. Only the first run can be
    // barred from joining; the others may follow it onto its new line.
    bool may_join = !GetLastLine().IsCrossedBy(text);
    for (const AdjustedRun& next : runs)
      PlaceRun(*next.run, m_rotation_class, next.adjustment, std::exchange(may_join, true));
  }
}

void LineBuilder::PlaceRun(TRun& run, int rotation_class, double adjustment, bool may_join) {
  run.previous = mp_last_run;
  const bool is_same_class = rotation_class == m_rotation_class;
  // ExtendLine needs a line in the row, which the same class guarantees.
  if (!(may_join && is_same_class && ExtendLine(run, adjustment))) {
    JoinPieces();
    // At size 10, a run 4 higher opens a piece in the same row, and one 6 higher ends the row.
    if (!is_same_class || std::fabs(m_row.back().first_run->baseline - run.baseline) > 0.5 * run.size)
      FinishRow();
    // The paragraph goes to the layout of the class that is still set, so this must come before
    // the new class is stored.
    if (!is_same_class) FlushParagraph();
    m_row.push_back({&m_pool.Make<TLine>(run), &run});
  }
  m_rotation_class = rotation_class;
  mp_last_run = &run;
}

bool LineBuilder::ExtendLine(TRun& run, double adjustment) {
  TLine& line = GetLastLine();
  if (line.IsCrossedBy(TLine(run))) return false;
  const TRun& last = line.runs.back();
  // The run lies left of the line, or at or beyond the start of its last run, so it can only join
  // at an end.
  if (run.box.x1 <= line.box.x1 || run.box.x1 >= last.box.x1 || run.box.x2 >= last.box.x1 + 0.1 * run.size) {
    if (!JoinsLine(line.GetEndFacing(run.box), run, adjustment)) return false;
    line.Absorb(TLine(run));
    return true;
  }
  // It stands before the line's last run.
  if (!m_budget.Spend(line.runs.size())) return false;
  // The run starts right of the first run and left of the last one, so there are at least two, and
  // the loop stops before it runs out of them.
  TRun* left = &line.runs.front();
  while (left->next->box.x1 <= run.box.x1) left = left->next;
  const bool has_room = GetSignedGap(left->box, run.box) > -0.1 * run.size &&
                        GetSignedGap(run.box, left->next->box) > -0.1 * run.size;
  // One fitting neighbour is enough, but on both sides the overlap must stay below a tenth of the
  // size.
  if (!has_room || !(JoinsLine(*left, run, adjustment) || JoinsLine(*left->next, run, adjustment)))
    return false;
  // The mean needs the number of runs before the insertion.
  line.size = ExtendMean(line.size, line.runs.size(), run.size);
  line.runs.InsertAfter(*left, Chain(run));
  return true;
}

void LineBuilder::JoinPieces() {
  while (m_row.size() > 1) {
    TLine& before = *m_row[m_row.size() - 2].line;
    // Merges from the back, and stops at the first pair that doesn't fit or when the budget is
    // spent. The pieces then stay apart.
    if (!m_budget.Spend(before.runs.size()) || !before.MergeHorizontal(GetLastLine())) return;
    m_row.pop_back();
  }
}

bool LineBuilder::IsStretchedLine() const {
  const double tolerance = 0.1 * m_row.front().line->size;
  if (std::fabs(m_row.front().line->box.x1 - m_last_whole_line.x1) > tolerance ||
      std::fabs(GetLastLine().box.x2 - m_last_whole_line.x2) > tolerance)
    return false;
  for (std::size_t i = 1; i < m_row.size(); ++i) {
    const TRun &left = m_row[i - 1].line->runs.back(), &right = *m_row[i].first_run;
    // Each piece must follow the one on its left in the content too, with a blank between; columns
    // drawn in another order stay apart.
    if (!right.has_blank_before || right.previous != &left || right.box.x1 < left.box.x2) return false;
  }
  return true;
}

void LineBuilder::FinishRow() {
  if (m_row.size() > 1 && IsStretchedLine()) {
    for (std::size_t i = 1; i < m_row.size(); ++i) m_row.front().line->Absorb(*m_row[i].line);
    m_row.resize(1);
  }
  // Rows that stay in several pieces leave the old box, so later rows are still measured against
  // the last whole line.
  if (m_row.size() == 1) m_last_whole_line = GetLastLine().box;
  for (const Piece& piece : m_row) AddLine(piece);
  m_row.clear();
}

bool LineBuilder::JoinsLine(const TRun& a, const TRun& b, double adjustment) const {
  // The text behind a small raised number goes on as the text before it does.
  const double larger_size = std::max(a.size, b.size);
  // Sizes 10 and 6 may join with baselines up to 5.5 apart; sizes 10 and 3 differ by more than 6
  // and never do.
  if (std::fabs(a.baseline - b.baseline) > 0.55 * larger_size) return false;
  if (std::fabs(a.size - b.size) > 0.6 * larger_size) return false;
  const double gap = GetSignedGap(a.box, b.box);
  if (gap < 0.03 * a.size) {
    // A single glyph that overlaps is mostly an accent.
    const bool reaches_further = (a.box.x1 + a.box.x2) / 2 < b.box.x1 && b.box.x2 > a.box.x2;
    return m_options.right_to_left || -gap <= 0.3 * a.size || reaches_further || a.glyph_count < 2 ||
           b.glyph_count < 2;
  }

  const double wider = std::max(a.CharWidth(), b.CharWidth());
  // A "TJ" array that moves the pen on may stretch the spaces of a justified line far.
  const double max_widths = adjustment == 0 ? 3 : adjustment < 0 ? 5 : 1.5;
  // With characters 5 and 6 wide, the gap may reach 18 without an adjustment, 30 after a negative
  // one and 9 after a positive one, but 3.75 when read from the right.
  if (gap > (m_options.right_to_left ? 0.75 * std::min(a.CharWidth(), b.CharWidth()) : max_widths * wider))
    return false;
  if (gap <= wider || Common::AlmostEqual(a.baseline, b.baseline)) return true;
  // A wide gap between different baselines needs boxes that share a fifth of their joint height: 0
  // to 10 and 6 to 15 share 4 of 15, which is enough.
  const double shared_height = std::min(a.box.y2, b.box.y2) - std::max(a.box.y1, b.box.y1);
  return shared_height >= 0.2 * (std::max(a.box.y2, b.box.y2) - std::min(a.box.y1, b.box.y1));
}

LineBuilder::Continuation LineBuilder::ContinuesParagraph(const TRun& run) const {
  const TLine& last = *m_lines.back();
  if (std::fabs(m_mean_size - run.size) > 0.6 * last.size) return e_apart;
  // Only the width of the new run counts: one 30 wide needs 21 of it below or above the last line,
  // however long that is.
  if (-GetSignedGap(run.box, last.box) < 0.7 * (run.box.x2 - run.box.x1)) return e_apart;
  const double distance = last.box.y1 - run.box.y1;
  // What stands higher was drawn later, and is read first.
  if (distance > 4 * last.size || distance < 0.5 * last.size) return e_apart;
  if (m_mean_spacing == 0) return e_continues;
  const double ratio = distance / m_mean_spacing;
  // With a mean spacing of 12, a distance up to 17.4 continues the paragraph, but one below 8.4 is
  // too close.
  if (ratio > 1.45) return e_apart;
  return ratio < 0.7 ? e_too_close : e_continues;
}

void LineBuilder::AddLine(const Piece& piece) {
  const TRun& run = *piece.first_run;
  const Continuation continuation = m_lines.empty() ? e_apart : ContinuesParagraph(run);
  if (continuation == e_continues) {
    const double distance = m_lines.back()->box.y1 - run.box.y1;
    m_mean_spacing = m_mean_spacing == 0 ? distance : ExtendMean(m_mean_spacing, m_lines.size(), distance);
    m_mean_size = ExtendMean(m_mean_size, m_lines.size(), run.size);
  } else {
    // A line that is followed so closely was the first of the new paragraph.
    TLine* const moved = continuation == e_too_close ? m_lines.back() : nullptr;
    // Taken out before the flush, so that it opens the new paragraph instead of ending the old
    // one. That keeps at least one line, since a spacing is known only from the second line on.
    if (moved) m_lines.pop_back();
    FlushParagraph();
    if (moved) m_lines.push_back(moved);
    m_mean_size = run.size;
    m_mean_spacing = 0;
  }
  // The first run alone may have an unusual size, so the mean of the whole line replaces it.
  if (piece.line->runs.size() > 1) m_mean_size = piece.line->size;
  m_lines.push_back(piece.line);
}

void LineBuilder::FlushParagraph() {
  if (m_lines.empty()) return;
  Block& block = GetLayout().blocks.emplace_back(*m_lines.front());
  for (TLine* line : std::span(m_lines).subspan(1)) block.AddLine(*line);
  m_lines.clear();
}

// The reference holds only until another layout is added, which may move them all.
Layout& LineBuilder::GetLayout() {
  const auto layout = std::find_if(m_layouts.begin(), m_layouts.end(), [this](const Layout& known) {
    return known.rotation_class == m_rotation_class;
  });
  return layout != m_layouts.end() ? *layout : m_layouts.emplace_back(Layout{m_rotation_class, {}, {}});
}

std::vector<Layout> LineBuilder::Finish() {
  FinishOverprint();
  JoinPieces();
  FinishRow();
  FlushParagraph();
  // The row is empty now, and no run may be compared with it.
  m_rotation_class = -1;
  return std::move(m_layouts);
}

}  // namespace flx::PDF
