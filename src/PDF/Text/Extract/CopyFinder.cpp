/*
 * Finds text that is drawn more than once in nearly the same place, and moves the repeats out of
 * the page's blocks. SeparateCopies sweeps the lines from top to bottom and passes pairs that
 * share a baseline to MarkCopy, which sets `is_copy` on runs by comparing letters. Once all pairs
 * are done, TakeApart splits the blocks by these flags and clears them. The letter lists are
 * members that the next comparison overwrites, and a spent budget makes the comparisons report no
 * copy.
 */
#include "PDF/Text/Extract/CopyFinder.h"

#include <cmath>

#include "Common/Geometry/PointMath.h"
#include "Common/Text/Uni.h"

namespace flx::PDF {

namespace {

// Runs already marked don't count, so a line is weighed by what is left of it.
std::size_t CountGlyphs(const TLine& line) {
  std::size_t count = 0;
  for (const TRun& run : line.runs) count += run.is_copy ? 0 : run.glyph_count;
  return count;
}

// The larger shift of the two ends, so a letter of another width is distant even if it starts at
// the same x.
template <class Glyph>
double GetDistance(const Glyph& a, const Glyph& b) {
  return std::max(std::fabs(a.x1 - b.x1), std::fabs(a.x2 - b.x2));
}

}  // namespace

// Tests the whole text, where MarkCopiedPart tests the area of some runs. A match can swap content
// offsets here, too.
bool CopyFinder::IsCopy(const TLine& text, const TLine& line) { return FindLetters(text, line, text.box); }

// Pairs each letter of `text` inside the area with the nearest equal letter of `line` that is
// still free. One letter without a partner ends the search, and nothing has been changed by then.
bool CopyFinder::FindLetters(const TLine& text, const TLine& line, const Rect& area) {
  Rect shared;
  if (m_budget.IsSpent() || !shared.IntersectRect(area, line.box)) return false;
  CollectLetters(text, shared, m_text);
  CollectLetters(line, shared, m_line);
  if (m_text.empty()) return false;
  // One letter more or less may be a correction that someone printed over the old text.
  if (!m_budget.Spend(m_text.size() + m_line.size()) || m_text.size() != m_line.size()) return false;

  m_matches.clear();
  auto first = m_line.begin();
  // The letters are sorted by x1, so `first` moves forward only and the inner loop sees just those
  // within one text size.
  for (const PlacedLetter& copied : m_text) {
    while (first != m_line.end() && first->x1 < copied.x1 - text.size) ++first;
    PlacedLetter* nearest = nullptr;
    for (auto other = first; other != m_line.end() && other->x1 < copied.x1 + text.size; ++other) {
      // A null glyph marks a letter that is already paired, so a doubled letter can't match the
      // same one twice.
      if (other->glyph && other->letter == copied.letter &&
          std::fabs(other->baseline - copied.baseline) < 0.2 * text.size &&
          (!nearest || GetDistance(*other, copied) < GetDistance(*nearest, copied)))
        nearest = &*other;
    }
    if (!nearest) return false;
    // The letters of a ligature all carry its full extent, so they need more room than single
    // ones: at size 10, 5 units instead of 1.
    const double tolerance = copied.is_in_ligature || nearest->is_in_ligature ? 0.5 : 0.1;
    if (GetDistance(*nearest, copied) > tolerance * text.size) return false;
    m_matches.emplace_back(copied.glyph, std::exchange(nearest->glyph, nullptr));
  }
  // Runs after all letters have matched. The glyph in `text` ends up with the smaller offset of
  // the two.
  for (const auto& [copied, original] : m_matches)
    if (copied->content_offset > original->content_offset)
      std::swap(copied->content_offset, original->content_offset);
  return true;
}

// Accepts the same letters moved by one common offset. At size 12 the shift and the rise must stay
// below about 3, and single letters may stray from them by less than 0.24.
bool CopyFinder::IsShadow(const TLine& text, const TLine& line) {
  const double shift = line.box.x1 - text.box.x1, reach = 0.25 * text.size, tolerance = 0.02 * text.size;
  if (std::fabs(shift) > reach || std::fabs(line.box.x2 - text.box.x2 - shift) > tolerance) return false;
  CollectLetters(text, text.box, m_text);
  CollectLetters(line, line.box, m_line);
  // With fewer letters, equal ones could easily stand close together by chance.
  constexpr std::size_t fewest_letters = 3;
  if (m_text.size() < fewest_letters || !m_budget.Spend(m_text.size())) return false;
  // `m_text` has letters at this point but `m_line` may have none. In that case the lengths differ
  // and std::equal fails.
  const double rise = m_line.empty() ? 0 : m_line.front().baseline - m_text.front().baseline;
  const auto is_moved = [&](const PlacedLetter& a, const PlacedLetter& b) {
    return a.letter == b.letter && std::fabs(b.x1 - a.x1 - shift) < tolerance &&
           std::fabs(b.baseline - a.baseline - rise) < tolerance;
  };
  return std::fabs(rise) < reach &&
         std::equal(m_text.begin(), m_text.end(), m_line.begin(), m_line.end(), is_moved);
}

void CopyFinder::CollectLetters(const TLine& line, const Rect& area, std::vector<PlacedLetter>& glyphs) {
  glyphs.clear();
  for (const TRun& run : line.runs) {
    if (run.is_copy || !run.box.Meets(area)) continue;
    const Common::Matrix2D& to_page = run.setting->to_page;
    const double scale = Common::Length({to_page.m_a, to_page.m_b});
    // Glyph extents are in run space. With scale 2, an extent that starts at 5 and a pen start of
    // 100, the origin is 90, and a glyph at 7 lands at 104.
    const double origin = run.start_x - scale * run.extent.x1;
    for (GlyphRec& glyph : m_pool.GetGlyphs(run)) {
      const double x1 = origin + scale * glyph.x1, x2 = origin + scale * glyph.x2, middle = (x1 + x2) / 2;
      // The middle decides, so a glyph that straddles the border counts as wholly in or wholly
      // out.
      if (middle <= area.x1 || middle >= area.x2) continue;
      for (const char16_t letter : Uni::DecomposeLigature(&glyph.unit)) {
        // Letters of one ligature have identical ends. The first is pushed before this shows, so
        // it is flagged when the second arrives.
        const bool shares_room = !glyphs.empty() && glyphs.back().x1 == x1 && glyphs.back().x2 == x2;
        if (shares_room) glyphs.back().is_in_ligature = true;
        glyphs.push_back({x1, x2, run.baseline, letter, shares_room, &glyph});
      }
    }
  }
  const auto stands_before = [](const PlacedLetter& a, const PlacedLetter& b) { return a.x1 < b.x1; };
  // FindLetters needs the order for its moving start, and IsShadow compares by position. A stable
  // sort keeps the letters of a ligature in sequence.
  if (!std::is_sorted(glyphs.begin(), glyphs.end(), stands_before))
    std::stable_sort(glyphs.begin(), glyphs.end(), stands_before);
}

// Prefers to keep the line with more unmarked glyphs or, if they have equally many, the one whose
// glyphs come first in the pool. The reverse test covers a longer line of which one part repeats
// the shorter. At most one of the two lines gets new marks.
void CopyFinder::MarkCopy(const TLine& one, const TLine& other) {
  const std::size_t one_count = CountGlyphs(one), other_count = CountGlyphs(other);
  const bool is_one_first = one.runs.front().first_glyph < other.runs.front().first_glyph;
  const bool keeps_one = one_count > other_count || (one_count == other_count && is_one_first);
  const TLine &longer = keeps_one ? one : other, &shorter = keeps_one ? other : one;
  if (MarkCopiedPart(shorter, longer) || MarkCopiedPart(longer, shorter) || !IsShadow(shorter, longer))
    return;
  for (TRun& run : shorter.runs) run.is_copy = true;
}

bool CopyFinder::MarkCopiedPart(const TLine& text, const TLine& line) {
  const double tolerance = 0.1 * text.size;
  const auto lies_on_line = [&](const TRun& run) {
    return !run.is_copy && run.box.x1 > line.box.x1 - tolerance && run.box.x2 < line.box.x2 + tolerance;
  };
  std::size_t glyph_count = 0;
  bool is_drawn_apart = true;
  Rect area;
  const TRun* left = nullptr;
  for (const TRun& run : text.runs) {
    const bool is_part = lies_on_line(run);
    if (is_part) {
      glyph_count > 0 ? area.Unite(run.box) : void(area = run.box);
      glyph_count += run.glyph_count;
    }
    // Turns false when two neighbouring runs were drawn one after the other, but just one of them
    // lies on the line: the part is then cut out of continuous text.
    is_drawn_apart = is_drawn_apart && !(left && run.previous == left && is_part != lies_on_line(*left));
    left = &run;
  }
  // A few letters of a text can happen to lie on equal ones.
  if (!is_drawn_apart && 2 * glyph_count <= CountGlyphs(text)) return false;
  if (glyph_count == 0 || !FindLetters(text, line, area)) return false;
  // The test refuses runs that are already copies, and the |= keeps their mark.
  for (TRun& run : text.runs) run.is_copy |= lies_on_line(run);
  return true;
}

void CopyFinder::SeparateCopies(std::vector<Block>& blocks, std::vector<Block>& copies) {
  std::vector<const TLine*> lines, window;
  for (const Block& block : blocks)
    for (const TLine& line : block.lines) lines.push_back(&line);
  std::stable_sort(lines.begin(), lines.end(),
                   [](const TLine* a, const TLine* b) { return a->box.y2 > b->box.y2; });
  for (const TLine* line : lines) {
    // The tops descend, so a line whose bottom is above this top can't meet later lines either.
    std::erase_if(window, [line](const TLine* higher) { return higher->box.y1 > line->box.y2; });
    // Marks made before the budget ran out still take effect below.
    if (!m_budget.Spend(window.size())) break;
    for (const TLine* higher : window) {
      const double rise = higher->runs.front().baseline - line->runs.front().baseline;
      if (GetSignedGap(higher->box, line->box) < 0 && std::fabs(rise) < 0.5 * line->size)
        MarkCopy(*higher, *line);
    }
    window.push_back(line);
  }

  std::vector<Block> rest;
  // Has to wait until all pairs are compared, because it relinks the lines and runs that `lines`
  // and `window` point to.
  for (const Block& block : blocks) TakeApart(block, rest, copies);
  blocks = std::move(rest);
}

void CopyFinder::TakeApart(const Block& block, std::vector<Block>& rest, std::vector<Block>& copies) {
  const auto has_copy = [](const TLine& line) {
    for (const TRun& run : line.runs)
      if (run.is_copy) return true;
    return false;
  };
  bool is_whole = true;
  for (const TLine& line : block.lines) is_whole = is_whole && !has_copy(line);
  if (is_whole) return rest.push_back(block);
  // One copy dissolves the whole block: its other lines go on as blocks of their own. The chain's
  // iterator has already noted the next line when Block resets the link.
  for (TLine& line : block.lines) {
    if (!has_copy(line)) {
      rest.emplace_back(line);
      continue;
    }
    TLine* piece = nullptr;
    bool is_copy = false;
    const auto end_piece = [&] {
      if (piece) (is_copy ? copies : rest).emplace_back(*piece);
    };
    // Neighbouring runs of one kind form a piece. Kept, kept, copy, kept gives two pieces for
    // `rest` and one for `copies`.
    for (TRun& run : line.runs) {
      if (piece && run.is_copy == is_copy) {
        piece->Absorb(TLine(run));
      } else {
        end_piece();
        piece = &m_pool.Make<TLine>(run);
        is_copy = run.is_copy;
      }
      // Cleared after the comparison above has read it, so the new lines start without marks.
      run.is_copy = false;
    }
    end_piece();
  }
}

}  // namespace flx::PDF
