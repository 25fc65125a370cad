/*
 * Turns a page's content into text in reading order, in two stages. First the walker hands
 * elements to `Visit`, where strings become glyphs in the pool and glyphs become runs, which
 * `FinishRun` passes to the line builder or holds back while a sequence with an /ActualText is
 * open. Then `FillStore` takes the builder's layouts, sets copies apart, orders the blocks and
 * writes the store, so it has to come after the last text. Both stages share the pool, where the
 * runs find their glyphs by index, and the list of opaque images.
 */
#include "PDF/Text/Extract/TextExtractorImpl.h"

#include <cmath>

#include "Common/Exception.h"
#include "Common/Geometry/PointMath.h"
#include "Common/Text/Uni.h"
#include "FontSupport/TextShaper.h"
#include "PDF/Content/Read/ElementReader.h"
#include "PDF/Pages/Page.h"
#include "PDF/Text/CharClasses.h"
#include "PDF/Text/Extract/Emission.h"
#include "PDF/Text/Extract/LogicalOrder.h"
#include "PDF/Text/Extract/ReadingOrder.h"
#include "PDF/Text/Extract/VerticalLines.h"
#include "SDF/Values.h"

namespace flx::PDF {

namespace {

// A ligature counts with all its letters, an /ActualText with its length. Exactly 1048576 still
// passes.
constexpr std::size_t s_max_glyphs = 1 << 20;
constexpr std::uint64_t s_max_form_elements = 1 << 23;

// Whether the mapped box comes within one unit of the clip. False for numbers that aren't finite.
bool TouchesClip(const Rect& box, const Common::Matrix2D& matrix, const Rect& clip) {
  // Only the centre is mapped; the half sides then tell how far the box reaches along each page
  // axis. A box 10 wide and 4 high, turned by 90 degrees, reaches 0 * 5 + 1 * 2 + 1 = 3 along x.
  double x = (box.x1 + box.x2) / 2, y = (box.y1 + box.y2) / 2;
  const double half_width = box.x2 - x, half_height = box.y2 - y;
  matrix.Map(x, y);
  const double reach_x = std::fabs(matrix.m_a) * half_width + std::fabs(matrix.m_c) * half_height + 1;
  const double reach_y = std::fabs(matrix.m_b) * half_width + std::fabs(matrix.m_d) * half_height + 1;
  return x + reach_x >= clip.x1 && x - reach_x <= clip.x2 && y + reach_y >= clip.y1 &&
         y - reach_y <= clip.y2 && reach_x + reach_y < 1e100;
}

// Doubt counts as transparent, because an image recorded as opaque can hide text. A soft mask
// entry of the image decides alone: a stream makes it transparent, anything else leaves it opaque,
// and the other mask isn't looked at.
bool IsOpaque(const Element& image) {
  const GState& state = *image.GetGState();
  if (state.GetFillOpacity() < 1 || state.GetSoftMask() || image.IsImageMask()) return false;
  if (const SDF::Obj* const soft_mask = image.GetSoftMask()) return !soft_mask->IsStream();
  const SDF::Obj* const mask = image.GetMask();
  return !mask || !(mask->IsStream() || mask->IsArray());
}

// Whether the character spacing parts words. PostScript converters set a space as that of the two letters
// around it, and the distance between a table's columns as that of their digits.
bool SpacingPartsWords(const Element& text, const PageFont& font) {
  const GState& state = *text.GetGState();
  if (state.GetCharSpacing() == 0) return false;
  // Positive when letters move apart. In vertical writing the pen goes down, so a negative spacing
  // does that. The size isn't 0 here, as `Update` has refused such text.
  const double spacing =
      state.GetCharSpacing() / (state.GetFontSize() * font.size_factor) * (font.is_horizontal ? 1 : -1);
  // A spacing of 3 at size 10 gives 0.3, which is undecided: it parts words if the adjustment
  // exceeds 225 thousandths, or if the string has just two characters.
  if (spacing <= 0.15) return false;
  // Inside words, they take it back before each letter.
  if (spacing > 1 || text.GetPosAdjustment() / 1000 > 0.75 * spacing) return true;
  // True for exactly two characters: the first step must find a second, the next no third. The
  // caller has checked that there is a first.
  CharIterator character = text.GetCharIterator();
  return (++character).HasNext() && !(++character).HasNext();
}

// A page without an area is shown at some default size, so nothing is outside it.
Rect GetTextArea(const Page& page) {
  Rect area = IMPL_FLX_PageGetCropBox(page.GetSDFObj());
  area.Normalize();
  return area.x1 < area.x2 && area.y1 < area.y2 ? area : Rect(-1e9, -1e9, 1e9, 1e9);
}

// Joiners, marks of direction and the like, which may stand inside a word. Some fonts give one the width of a
// space.
bool IsZeroWidth(const GlyphInfo& glyph) {
  // The smaller side of the cell decides, as the advance may lie along either axis. A wider one
  // goes on to `IsBlank`.
  return glyph.text.front() >= 0x00AD && IsIgnorable(glyph.text.front()) && !glyph.has_outline &&
         std::min(glyph.cell.x2 - glyph.cell.x1, glyph.cell.y2 - glyph.cell.y1) < 0.05;
}

}  // namespace

// The finder and the builder are given the pool and the budget, so those have to stay before them
// in the class, whose order is the order of construction.
TextExtractorImpl::TextExtractorImpl(const ExtractionOptions& options, TextPool& pool,
                                     const std::atomic<bool>* cancel)
    : m_options(options),
      m_pool(pool),
      m_budget(cancel),
      m_copies(m_pool, m_budget),
      m_builder(options, m_pool, m_budget, m_copies),
      m_state(options.right_to_left) {
  pool.Clear();
}

// With a width of 612, x = 100 goes to 512, and 512 back to 100. The box may have its corners
// swapped, hence the absolute value.
Common::Matrix2D TextExtractorImpl::GetMirror(const Page& page) {
  const Rect box = IMPL_FLX_PageGetCropBox(page.GetSDFObj());
  return {-1, 0, 0, 1, std::fabs(box.x2 - box.x1), 0};
}

// --- The content

void TextExtractorImpl::ProcessPage(const Page& page, const Rect* clip) {
  Rect area = GetTextArea(page);
  if (clip && !area.IntersectRect(area, *clip)) return;
  ElementReader reader;
  reader.SetCancelFlag(m_budget.GetCancelFlag());
  reader.Begin(page);
  const bool is_read = Walk(reader, area, s_max_form_elements);
  // Content may end inside a sequence with an /ActualText. Without this, the runs that wait for
  // its end would reach no line.
  EndSequences(0);
  FLX_CHECK(is_read && !IsOverfull(), "The page has too much content for text extraction");
}

bool TextExtractorImpl::IsOverfull() const { return m_glyph_count > s_max_glyphs; }

// Images and clipping paths matter only for finding hidden text. A path narrows the clip by its
// bounding box, so text beside a round path but within its box is kept.
void TextExtractorImpl::Visit(const Element& element) {
  const Element::Type type = element.GetType();
  if (type == Element::e_text) return CollectText(element, GetClip());
  if (type == Element::e_marked_content_begin) return BeginSequence(element);
  if (type == Element::e_marked_content_end) return EndSequences(m_open_sequences - 1);
  if (!m_options.drop_hidden) return;
  if (type == Element::e_image || type == Element::e_inline_image) return RecordImage(element);
  if (Rect box; type == Element::e_path && element.IsClippingPath() && element.GetBBox(box)) NarrowClip(box);
}

void TextExtractorImpl::VisitForm(const Element& form) {
  const SDF::Obj* const stream = form.GetXObject();
  if (m_forms_without_text.contains(stream)) return;
  // The position advances even for strings that are dropped later, so if it stays the same, the
  // form has shown no text.
  const auto before = std::pair(m_position.Get(), CountLoops());
  const int open_sequences = m_open_sequences;
  WalkForm(form);
  // Sequences that the form left open end with it, and if it ended too many, the count is put back
  // for the content around it.
  EndSequences(open_sequences);
  // Its images matter wherever it is drawn, and so may a form that was open this time.
  if (!m_options.drop_hidden && before == std::pair(m_position.Get(), CountLoops()))
    m_forms_without_text.insert(stream);
}

void TextExtractorImpl::RecordImage(const Element& image) {
  if (Rect box; image.GetBBox(box) && box.IntersectRect(box, GetClip()) && IsOpaque(image))
    m_images.push_back(box);
}

void TextExtractorImpl::BeginSequence(const Element& sequence) {
  // Counted before the returns, because the end of any sequence takes one off, whatever its
  // properties were.
  ++m_open_sequences;
  const SDF::Obj* const properties = sequence.GetMCPropertyDict();
  if (m_told || !properties) return;
  const SDF::Obj* const text = properties->FindObj(SDF::e_ActualText);
  if (!text || !text->IsString()) return;
  const UString told = SDF::GetText(text);
  m_glyph_count += told.Length();
  m_told.emplace(told.Units());
  // If this is the third open sequence, the runs wait until the count falls to 2.
  m_told_from = m_open_sequences;
}

void TextExtractorImpl::EndSequences(int remaining) {
  // An end without a beginning asks for -1 and is taken as 0.
  m_open_sequences = std::max(remaining, 0);
  if (!m_told || m_open_sequences >= m_told_from) return;
  // This comes before the runs go on, while their glyphs are still in the order of the content:
  // `AddToLines` reverses them for right-to-left text.
  if (m_told->IsNeeded()) {
    std::vector<TRun*> runs;
    for (const FinishedRun& finished : m_waiting) runs.push_back(finished.run);
    m_told->Tell(runs, m_pool);
  }
  m_told.reset();
  for (const FinishedRun& finished : m_waiting) AddToLines(finished);
  m_waiting.clear();
}

// --- Glyphs and runs

void TextExtractorImpl::CollectText(const Element& text, const Rect& clip) {
  // Comes before the returns, so that dropped strings still count in the offsets of those that
  // follow.
  std::uint32_t next_offset = m_position.Advance(text);
  CharIterator character = text.GetCharIterator();
  if (!character.HasNext() || !m_state.Update(text)) return;
  const bool is_invisible = text.GetGState()->GetTextRenderMode() == GState::e_invisible_text;
  // The render mode has no effect on Type 3 glyphs, which are painted all the same.
  if (is_invisible && m_options.drop_invisible && !m_state.GetFont().is_type3) return;

  const bool is_spaced = SpacingPartsWords(text, m_state.GetFont());
  m_adjustment = text.GetPosAdjustment();
  // A failure may have left one open.
  mp_run = nullptr;
  for (; character.HasNext() && !IsOverfull(); ++character) {
    // Moves on before the glyph can be skipped. Two-byte codes from 40 on get 40, 42 and 44; the
    // letters of a ligature share one offset.
    const std::uint32_t offset = std::exchange(next_offset, next_offset + character->bytes);
    const GlyphInfo& glyph = m_state.GetGlyph(character->char_code);
    m_glyph_count += glyph.text.size();
    const Rect box = m_state.PlaceGlyph(*character, glyph);
    // A glyph outside the clip neither ends the run nor counts as a blank.
    if (!TouchesClip(box, m_state.GetRunToPage(), clip)) continue;
    if (IsZeroWidth(glyph)) {
      // Between words it would look like one.
      if (mp_run && !m_is_after_blank) AddGlyph(*character, glyph, box, offset);
    } else if (IsBlank(glyph, is_invisible)) {
      AddBlank(*character, glyph, box, offset);
    } else {
      AddGlyph(*character, glyph, box, offset);
    }
    // Each glyph then has a run of its own, instead of joining the next one in a word.
    if (is_spaced) FinishRun();
  }
  FinishRun();
}

bool TextExtractorImpl::IsBlank(const GlyphInfo& glyph, bool is_invisible) const {
  const char16_t unit = glyph.text.front();
  // Some programs leave it to the /ActualText to say that their code 32 is a letter.
  if (glyph.has_outline && m_told) return false;
  if ((unit == u' ' || unit == 0x00A0) && glyph.text.size() == 1) return true;
  if (glyph.has_outline) return false;
  // A damaged program or a poor substitute mustn't lose the text.
  const bool is_white =
      unit == 0 || unit == 0x00AD || unit == 0x3000 || unit == 0xFEFF || IsUnicodeSpace(unit);
  // Here the glyph has no outline. If it is mapped to a visible character, that is believed. The
  // rest is blank, except in invisible text that is kept, as long as its font has shown no outline
  // on this page.
  if (glyph.is_mapped && !is_white) return false;
  // Text over scans often has a font without any outlines.
  return !is_invisible || m_options.drop_invisible || m_state.GetFont().has_outlines;
}

void TextExtractorImpl::AddBlank(const CharData& character, const GlyphInfo& glyph, const Rect& box,
                                 std::uint32_t offset) {
  if (m_options.right_to_left) {
    // Words come against the reading order, so each is a run, and the blanks between them hold the line
    // together.
    FinishRun();
    AddGlyph(character, glyph, box, offset);
    return FinishRun();
  }
  // Holds only if no glyph follows in this run; `AddGlyph` takes it back.
  if (mp_run) mp_run->has_blank_after = true;
  // Two blanks may part the cells of a table.
  if (m_is_after_blank) FinishRun();
  // The blank itself adds no glyph. In "a b" the run goes on and b gets `starts_word`; after two
  // blanks b opens a new run, which gets `has_blank_before`. The flag outlasts the string, so a
  // blank at its end counts for the next one.
  m_is_after_blank = true;
}

inline void TextExtractorImpl::AddGlyph(const CharData& character, const GlyphInfo& glyph, const Rect& box,
                                        std::uint32_t offset) {
  // Read before the flag is cleared below. A run's first glyph doesn't get it, as `StartRun` notes
  // the blank in the run.
  const bool starts_word = mp_run && m_is_after_blank;
  if (!mp_run) StartRun(character, glyph, box);
  Rect& extent = mp_run->extent;
  extent = Rect(std::min(extent.x1, box.x1), std::min(extent.y1, box.y1), std::max(extent.x2, box.x2),
                std::max(extent.y2, box.y2));
  mp_run->has_blank_after = m_is_after_blank = false;
  m_state.GetFont().NoteGlyph(glyph);
  if (m_told) m_told->NoteGlyph(glyph);
  m_overhang = glyph.overhang;

  std::vector<GlyphRec>& glyphs = m_pool.glyphs;
  const std::size_t first = glyphs.size();
  // Each letter of a ligature gets the extent of the whole glyph.
  for (const char16_t unit : glyph.text) glyphs.push_back({box.x1, box.x2, offset, unit, false});
  // The letters of a ligature stand in the order of the other glyphs: as they are seen, from the left.
  if (glyph.text.size() > 1 && std::any_of(glyph.text.begin(), glyph.text.end(), Common::IsRightToLeftChar))
    ReverseKeepingPairs(std::span(glyphs).subspan(first));
  // Set after the reversal, which would otherwise carry the mark away from the first place.
  glyphs[first].starts_word = starts_word;
}

void TextExtractorImpl::StartRun(const CharData& character, const GlyphInfo& glyph, const Rect& box) {
  // The image count tells what was painted when: images from that index on were drawn after this
  // run and may cover it.
  const RunSetting setting{.to_page = m_state.GetRunToPage(),
                           .pen_y = m_state.GetPenY(character, glyph),
                           .height_scale = m_state.GetHeightScale(),
                           .font = &m_state.GetFont(),
                           .font_size = m_state.GetEffectiveSize(),
                           .image_count = m_images.size(),
                           .color = m_state.GetColor(),
                           .is_upright = m_state.IsUpright()};
  // Runs in a row with equal settings share one record in the pool.
  if (!mp_setting || setting != *mp_setting) mp_setting = &m_pool.Make<RunSetting>(setting);
  mp_run = &m_pool.Make<TRun>();
  mp_run->setting = mp_setting;
  mp_run->size = setting.font_size * setting.font->size_factor;
  mp_run->first_glyph = static_cast<std::uint32_t>(m_pool.glyphs.size());
  mp_run->has_blank_before = m_is_after_blank;
  mp_run->extent = box;
}

void TextExtractorImpl::FinishRun() {
  if (!mp_run) return;
  TRun& run = *std::exchange(mp_run, nullptr);
  const Common::Matrix2D& to_layout = m_state.GetRunToLayout();
  run.box = GetQuadBBox(ToQuad(run.extent, to_layout));
  const Common::Point start = to_layout * Common::Point{run.extent.x1, run.setting->pen_y};
  run.baseline = start.y;
  run.start_x = start.x;
  // The layout matrix adds nothing to y along a line, so the length of its x axis is all that the
  // width needs.
  run.end_x = start.x + (run.extent.x2 - run.extent.x1) * to_layout.m_a;
  // More than this is no slant, but a font whose widths are too small.
  const double overhang = m_overhang * run.setting->font_size;
  // With size 12, a size factor of 1 and an overhang of 0.1, the end moves back by 1.2, which is
  // less than the limit of 3.
  if (overhang <= 0.25 * run.size && !m_options.right_to_left) run.end_x -= overhang;
  // One NaN or infinity spoils the whole sum. Such a run goes to no line, and its glyphs stay
  // unused in the pool.
  if (!std::isfinite(run.box.x1 + run.box.y1 + run.box.x2 + run.box.y2 + run.baseline + run.size)) return;
  // Relies on the glyphs of a run being adjacent: while it is open, nothing else may be added to
  // the pool's glyphs.
  run.glyph_count = static_cast<std::uint32_t>(m_pool.glyphs.size()) - run.first_glyph;
  const FinishedRun finished{&run, FollowCurve(run), m_adjustment};
  if (m_told) {
    m_waiting.push_back(finished);
  } else {
    AddToLines(finished);
  }
}

int TextExtractorImpl::FollowCurve(TRun& run) {
  constexpr double least_cosine = 0.86;  // of the angle between two letters
  const RunSetting& setting = *run.setting;
  const Common::Point direction = m_state.GetDirection();
  int rotation_class = m_state.GetRotationClass();
  // Each direction has its own layout frame, so the letters of a curve would get unrelated
  // baselines. A run that turns by less than about 30 degrees and starts close to the last one's
  // end is moved into that one's frame.
  if (m_pen_stop && !(direction == m_pen_stop->direction) && !m_options.right_to_left &&
      Dot(direction, m_pen_stop->direction) > least_cosine) {
    const Common::Point step =
        setting.to_page * Common::Point{run.extent.x1, setting.pen_y} - m_pen_stop->on_page;
    const double gap = Dot(m_pen_stop->direction, step);
    if (gap > -0.3 * run.size && gap < run.size &&
        std::fabs(Cross(m_pen_stop->direction, step)) < 0.3 * run.size) {
      // If the last run ended at (200, 500) and this one starts at 190 on baseline 530 after a gap
      // of 1, it moves by 11 and -30, to 201 and 500.
      const double x = m_pen_stop->in_layout.x + gap - run.start_x,
                   y = m_pen_stop->in_layout.y - run.baseline;
      run.box = {run.box.x1 + x, run.box.y1 + y, run.box.x2 + x, run.box.y2 + y};
      run.start_x += x;
      run.end_x += x;
      run.baseline += y;
      rotation_class = m_pen_stop->rotation_class;
    }
  }
  // Keeps the true direction but the moved layout position. So each letter is compared with its
  // neighbour, and a line can follow a bend far beyond 30 degrees.
  const Common::Point end = setting.to_page * Common::Point{run.extent.x2, setting.pen_y};
  m_pen_stop = {end, direction, {run.end_x, run.baseline}, rotation_class};
  return rotation_class;
}

inline void TextExtractorImpl::AddToLines(const FinishedRun& finished) {
  // In the mirrored frame the pen moves towards smaller x; reversed, the glyphs go along x. A
  // second pass would undo this, so a run may come here only once.
  if (m_options.right_to_left) ReverseKeepingPairs(m_pool.GetGlyphs(*finished.run));
  m_builder.AddRun(*finished.run, finished.rotation_class, finished.adjustment);
}

// --- The layout

void TextExtractorImpl::FillStore(TextExtractorData& store, const Common::Matrix2D& to_store) {
  std::vector<Block> ordered;
  std::vector<Layout> layouts = m_builder.Finish();
  if (!m_options.right_to_left) TurnVerticalLines(layouts, m_pool);
  const std::vector<GlyphRec>& glyphs = m_pool.glyphs;
  const auto count = [&](bool (*is_counted)(char16_t unit)) {
    return std::count_if(glyphs.begin(), glyphs.end(),
                         [&](const GlyphRec& glyph) { return is_counted(glyph.unit); });
  };
  // Stays 0 without logical order, which also turns off the mirrored columns below.
  const auto letters_from_right = m_options.logical_order ? count(IsReadFromRight) : 0;
  const bool has_columns_from_right = letters_from_right > 0 && letters_from_right > count(IsReadFromLeft);
  for (bool has_more = true; has_more;) {
    has_more = false;
    for (Layout& layout : layouts) {
      m_copies.SeparateCopies(layout.blocks, layout.copies);
      MergeBlocks(layout.blocks, m_pool, m_budget);
      // Negated, the rightmost column comes first: 50 to 250 and 300 to 500 become -250 to -50 and
      // -500 to -300. Swapping the sides keeps x1 the smaller.
      if (has_columns_from_right)
        for (Block& block : layout.blocks)
          block.box = Rect(-block.box.x2, block.box.y1, -block.box.x1, block.box.y2);
      BuildFlows(layout.blocks, m_budget, ordered);
      // The copies become the blocks of the next round, which may find copies among them in turn.
      // When duplicates are to be removed, there is no next round and they are left out.
      layout.blocks = std::exchange(layout.copies, {});
      // Copies are laid out on their own: over each other, they would be read letter by letter in turns.
      has_more = has_more || (!m_options.remove_duplicates && !layout.blocks.empty());
    }
  }
  FillFromBlocks(ordered,
                 {m_pool, m_images, m_budget, m_options.right_to_left, letters_from_right > 0, to_store},
                 store);
}

}  // namespace flx::PDF
