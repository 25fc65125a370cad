/*
 * Turns finished blocks into calls on the store: each line is opened with its quad, filled with
 * characters and word ends, and closed. A line that has letters read from the right is first
 * gathered as a list of characters and blanks, reordered, and then written; other lines are
 * written run by run. Both ways share the tests for hidden runs and for gaps between words, and
 * announce style and track before the characters of another setting. One emitter serves all
 * blocks, so paragraph numbers and the last setting carry over from line to line.
 */
#include "PDF/Text/Extract/Emission.h"

#include "FontSupport/TextShaper.h"
#include "PDF/Text/CharClasses.h"
#include "PDF/Text/Extract/LogicalOrder.h"
#include "PDF/Text/Extract/TextExtractorData.h"
#include "PDF/Text/Extract/TextFontState.h"
#include "PDF/Text/Quads.h"

namespace flx::PDF {

namespace {

class Emitter {
public:
  Emitter(const EmissionContext& context, TextExtractorData& store) : m_context(context), m_store(store) {}

  void EmitBlock(const Block& block) {
    // Paragraphs are numbered from 1 through all blocks; 0 marks lines that belong to none.
    const std::uint32_t paragraph = block.IsParagraph() ? ++m_paragraph_count : 0;
    for (const TLine& line : block.lines) {
      const bool is_upright = IsUpright(line);
      // In a paragraph the first run decides alone, so a line may count as aligned although a
      // later run is turned and the quad is merged from all of them.
      const bool is_axis_aligned =
          is_upright || (block.IsParagraph() && line.runs.front().setting->is_upright);
      QuadPoint quad = is_upright ? GetUprightQuad(line) : GetTurnedQuad(line);
      Common::TransformQuad(quad, m_context.to_store);
      m_store.BeginLine(quad, is_axis_aligned, block.flow, paragraph);
      const LetterCounts letters = m_context.has_logical_order ? CountLetters(line) : LetterCounts();
      if (letters.from_right > 0) {
        // Runs stand from left to right here, so a left run whose glyphs come later in the pool
        // shows a line drawn from the right. With 40 on the left and 10 on the right it starts on
        // the right, even if most letters are Latin. A single run leaves it to the counts, where a
        // tie starts on the left.
        const bool is_drawn_from_right = line.runs.front().first_glyph > line.runs.back().first_glyph;
        EmitInLogicalOrder(line, is_drawn_from_right || letters.from_right > letters.from_left);
      } else {
        EmitRuns(line);
      }
      m_store.EndLine();
    }
  }

private:
  struct LetterCounts {
    std::size_t from_left = 0, from_right = 0;
  };

  static bool IsUpright(const TLine& line) {
    for (const TRun& run : line.runs)
      if (!run.setting->is_upright) return false;
    return true;
  }

  // The layout frame of upright text is page space, or its mirror image.
  QuadPoint GetUprightQuad(const TLine& line) const {
    // A mirrored box from -200 to -100 becomes 100 to 200 on the page.
    return ToQuad(line.box, {m_context.right_to_left ? -1.0 : 1.0, 0, 0, 1, 0, 0});
  }

  QuadPoint GetTurnedQuad(const TLine& line) {
    m_run_quads.clear();
    for (const TRun& run : line.runs) m_run_quads.push_back(run.GetPageQuad());
    // The first quad takes in the others, so the line must have at least one run.
    MergeQuads(m_run_quads.front(), std::span(m_run_quads).subspan(1));
    return m_run_quads.front();
  }

  // Letters that are drawn from right to left have the blank before them on their right.
  static bool HasBlankBetween(const TRun& left, const TRun& right) {
    // Runs that follow each other in the content know of the blank between them, whichever of the
    // two was drawn first.
    if (left.previous == &right) return left.has_blank_before || right.has_blank_after;
    if (right.previous == &left) return right.has_blank_before || left.has_blank_after;
    const TRun* const previous = right.previous;
    // Then the blank lies on the other side of the right run, between it and the run drawn before
    // it.
    const bool comes_from_right =
        previous && previous->box.x1 > right.box.x1 && previous->baseline == right.baseline;
    // It may have stood elsewhere.
    const bool has_room = right.start_x - left.end_x > 0.05 * right.size;
    return right.has_blank_before && !comes_from_right && has_room;
  }

  bool StartsWord(const TRun& left, const TRun& right) const {
    if (HasBlankBetween(left, right)) return true;
    if (m_context.right_to_left && (IsUnicodeSpace(m_context.pool.GetGlyphs(left).back().unit) ||
                                    IsUnicodeSpace(m_context.pool.GetGlyphs(right).front().unit)))
      return true;
    const double gap = right.start_x - left.end_x;
    const double char_width = (left.CharWidth() + right.CharWidth()) / 2;
    // Neighbours 5 and 7 wide have a mean of 6, so a gap above 4.5 parts words here.
    if (m_context.right_to_left) return gap > 0.75 * char_width;
    // Wide letters, such as capitals, don't have wider spaces between their words.
    const double widest = std::min(0.3 * char_width, 0.15 * std::max(left.size, right.size));
    // At size 10, letters 6 wide give the limit min(1.8, 1.5) = 1.5, and letters 4 wide give
    // min(1.2, 1.5) = 1.2.
    if (gap <= widest) return false;
    // A narrow mark may end far before its letter does, so the gap must also be too wide when
    // measured from the letter.
    const TRun* const letter = FindMarkedLetter(left);
    return !letter || right.start_x - letter->end_x > widest;
  }

  // That of a mark which was drawn by itself. It may reach further.
  const TRun* FindMarkedLetter(const TRun& run) const {
    const bool is_mark = run.glyph_count == 1 && IsCombiningMark(m_context.pool.GetGlyphs(run).front().unit);
    // The letter must be the mark's neighbour in the line as well as the run drawn before it.
    return is_mark && run.previous && run.previous->next == &run ? run.previous : nullptr;
  }

  bool IsHidden(const TRun& run) const {
    // With 5 images and a count of 3, only the last two can cover the run. The count must not
    // exceed the number of images.
    const std::span<const Rect> later_images = m_context.opaque_images.subspan(run.setting->image_count);
    // When the budget refuses, the run counts as visible, so that no text is lost.
    if (later_images.empty() || !m_context.budget.Spend(later_images.size())) return false;
    const Rect box = GetQuadBBox(run.GetPageQuad());
    // One image must contain the whole box; two that cover it together don't hide it.
    return std::any_of(later_images.begin(), later_images.end(),
                       [&](const Rect& image) { return image.ContainsRect(box); });
  }

  void EmitRuns(const TLine& line) {
    for (const TRun& run : line.runs) {
      EmitRun(run);
      if (run.next && StartsWord(run, *run.next)) m_store.EndWord();
    }
  }

  LetterCounts CountLetters(const TLine& line) const {
    LetterCounts counts;
    for (const TRun& run : line.runs) {
      for (const GlyphRec& glyph : m_context.pool.GetGlyphs(run)) {
        if (glyph.is_silent) continue;
        // Arabic digits count as read from the right, while digits such as 7 count for neither
        // side.
        counts.from_right += IsReadFromRight(glyph.unit) ? 1 : 0;
        counts.from_left += IsReadFromLeft(glyph.unit) ? 1 : 0;
      }
    }
    return counts;
  }

  void EmitInLogicalOrder(const TLine& line, bool starts_on_right) {
    std::vector<PlacedCharacter> characters;
    for (const TRun& run : line.runs) {
      // A hidden run adds no characters, but the gap behind it is still tested below.
      const std::span<const GlyphRec> glyphs =
          IsHidden(run) ? std::span<const GlyphRec>() : m_context.pool.GetGlyphs(run);
      for (std::size_t i = 0; i < glyphs.size(); ++i) {
        if (glyphs[i].is_silent) continue;
        // An entry without a run stands for a blank, and becomes a word end after the reordering.
        if (glyphs[i].starts_word) characters.push_back({});
        const std::size_t first = i;
        while (i + 1 < glyphs.size() && glyphs[i + 1].content_offset == glyphs[first].content_offset) ++i;
        // Units with the same content offset come from one glyph, and are moved as one character.
        characters.push_back({&run, glyphs.subspan(first, i + 1 - first)});
      }
      if (run.next && StartsWord(run, *run.next)) characters.push_back({});
    }
    PutInLogicalOrder(characters, starts_on_right);
    for (const PlacedCharacter& character : characters) {
      if (!character.run) {
        m_store.EndWord();
        continue;
      }
      // Reordering can mix the characters of several runs, so the setting is compared for each of
      // them.
      if (character.run->setting != mp_setting) ApplySetting(*character.run->setting);
      // The glyphs in the pool are read-only here, so brackets and order are changed in a copy.
      std::vector<GlyphRec> units(character.units.begin(), character.units.end());
      if (character.mirrored) units.front().unit = character.mirrored;
      if (std::any_of(units.begin(), units.end(),
                      [](const GlyphRec& glyph) { return IsReadFromRight(glyph.unit); }))
        ReverseKeepingPairs(units);
      for (const GlyphRec& glyph : units)
        m_store.AddChar(glyph.unit, glyph.content_offset, {glyph.x1, glyph.x2});
    }
  }

  void EmitRun(const TRun& run) {
    // Ends the word, so that the texts on both sides of a hidden run don't grow together. The
    // store may get several word ends in a row.
    if (IsHidden(run)) return m_store.EndWord();
    if (run.setting != mp_setting) ApplySetting(*run.setting);
    for (const GlyphRec& glyph : m_context.pool.GetGlyphs(run)) {
      if (glyph.is_silent) continue;
      if (glyph.starts_word) m_store.EndWord();
      m_store.AddChar(glyph.unit, glyph.content_offset, {glyph.x1, glyph.x2});
    }
  }

  void ApplySetting(const RunSetting& setting) {
    mp_setting = &setting;
    m_store.SetStyle({setting.font->dict, setting.font_size, setting.color});
    // All characters of a font are equally high, so that highlights have straight edges.
    const double one = setting.pen_y + setting.font->low * setting.height_scale;
    const double other = setting.pen_y + setting.font->high * setting.height_scale;
    // A negative height scale swaps the two edges. With the pen at 100, low -0.2 and high 0.8, a
    // scale of 10 gives 98 to 108, and -10 gives 92 to 102.
    m_store.SetTrack({std::min(one, other), std::max(one, other), m_context.to_store * setting.to_page});
  }

  const EmissionContext& m_context;
  TextExtractorData& m_store;
  // Null until the first visible run, so that style and track are set before the first character.
  // Settings are compared by address.
  const RunSetting* mp_setting = nullptr;
  std::uint32_t m_paragraph_count = 0;
  // A member only to keep its memory from line to line.
  std::vector<QuadPoint> m_run_quads;
};

}  // namespace

void FillFromBlocks(std::span<const Block> blocks, const EmissionContext& context, TextExtractorData& store) {
  // With room for a separator after every third glyph.
  store.Reserve(context.pool.glyphs.size() * 4 / 3 + 1);
  Emitter emitter(context, store);
  for (const Block& block : blocks) emitter.EmitBlock(block);
}

}  // namespace flx::PDF
