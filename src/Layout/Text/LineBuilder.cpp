/*
 * Turns a paragraph's text, boxes and floats into lines, one at a time. MakeNextLine saves m_place
 * in m_line_start, calls PlaceNext until m_outcome is set or the content ends, and lets FinishLine
 * settle height and outcome. Things are placed at m_pen within a segment, which is the whole line
 * or a span that floats leave free. What has no room there goes to NextSegment, which enters the
 * next span or ends the line. The result is only measured: the caller then draws it with
 * FinalizeLine or restores m_place with OnLineAddFailed, before it asks for another line.
 */
#include "Layout/Text/LineBuilder.h"

#include <algorithm>
#include <utility>

#include "Layout/Base/LayoutException.h"
#include "Layout/Engine/MutableElement.h"
#include "Layout/Engine/PaginationCtx.h"
#include "Layout/Fonts/LayoutFonts.h"
#include "Layout/Style/SimpleParagraphStyle.h"
#include "Layout/Text/TextSpans.h"

namespace flx::Layout {

namespace {

// As much of a shaped text as fits, in whole characters.
struct Cut {
  // Both count from the start of the shaped span, so a cut with no bytes means that nothing was
  // taken.
  std::size_t glyph_count = 0, byte_count = 0;
  std::int32_t width = 0;
};

// Extends the cut by one whole cluster, so that a character made of several glyphs isn't torn
// apart. There must be glyphs left behind the cut.
Cut AddCharacter(Cut cut, std::span<const ShapedGlyph> glyphs) {
  const std::span<const ShapedGlyph> rest = glyphs.subspan(cut.glyph_count);
  const std::size_t count = GetClusterSize(rest);
  cut.glyph_count += count;
  for (const ShapedGlyph& glyph : rest.first(count)) {
    cut.byte_count += glyph.byte_count;
    // The further characters of a ligature repeat its advance.
    if (glyph.glyph_index != 0 || glyph.byte_count != 0) cut.width += glyph.advance;
  }
  return cut;
}

// With advances of 5, 5 and 5 and a room of 12, two characters fit, 10 wide. In a room of 3
// nothing does, unless is_forced lets the first one through.
Cut CutToFit(std::span<const ShapedGlyph> glyphs, std::int32_t room, bool is_forced) {
  Cut cut;
  while (cut.glyph_count < glyphs.size()) {
    const Cut next = AddCharacter(cut, glyphs);
    if (next.width > room && !(is_forced && cut.glyph_count == 0)) break;
    cut = next;
  }
  return cut;
}

// The longest part that fits and ends where the word may be broken.
Cut CutAtBreak(std::span<const ShapedGlyph> glyphs, std::string_view text, std::int32_t room) {
  Cut longest;
  // `cut` runs ahead character by character, while `longest` stays at the last break that was
  // allowed. Without one it stays empty, which tells PlaceWord to try something else.
  for (Cut cut; cut.glyph_count < glyphs.size();) {
    cut = AddCharacter(cut, glyphs);
    // A cut behind the last byte would be the whole word, which isn't a break within it.
    if (cut.width > room || cut.byte_count >= text.size()) break;
    if (cut.byte_count > 0 && CanBreakBetween(text.substr(0, cut.byte_count), text.substr(cut.byte_count)))
      longest = cut;
  }
  return longest;
}

// The larger extent counts, and so does what reaches further with its margin. A negative margin stays.
void UniteSide(Direction side, const Shape& box, Shape& line) {
  // With an extent of 10 and a margin of 5 in the line, and 12 and 1 in the box, the reach is 15.
  // The extent becomes 12, and 3 are left as margin.
  std::int32_t& extent = line.extents[side];
  std::int32_t& margin = line.margins[side];
  const std::int32_t reach = std::max(extent + margin, box.extents[side] + box.margins[side]);
  const std::int32_t smaller_margin = std::min(margin, box.margins[side]);
  if (smaller_margin < 0) {
    extent = reach;
    margin = smaller_margin;
  } else {
    extent = std::max(extent, box.extents[side]);
    margin = reach - extent;
  }
}

}  // namespace

// Null content still gives one line, since a new place has needs_line set.
LineBuilder::LineBuilder(const SimpleParagraphStyle& style, const iConstElement* content) : mp_style(&style) {
  m_place.next = content;
}

// Takes over only what outlasts a line: the place, the count and the indent flag. The state of the
// present line and the cached font start afresh in the copy.
LineBuilder LineBuilder::Clone(const PaginationCtx& context) const {
  LineBuilder copy(*mp_style, nullptr);
  copy.m_place = m_place;
  // Boxes that go on are mutable and carry their own progress, so each builder needs its own.
  for (Overstack& overstack : copy.m_place.overstack) overstack.element = &overstack.element->Clone(context);
  copy.m_line_count = m_line_count;
  copy.m_is_first_line = m_is_first_line;
  return copy;
}

// Covers m_place alone. That is enough between lines, when FinalizeLine or OnLineAddFailed has
// emptied m_line_start.
void LineBuilder::KeepAlive() const {
  for (const Overstack& overstack : m_place.overstack) iMutableElement::KeepSingleAlive(overstack.element);
}

LineBuilder::Outcome LineBuilder::MakeNextLine(const PaginationCtx& context, std::int32_t distance,
                                               ResultBox& paragraph) {
  if (IsFinished()) return Outcome::e_none;
  ResetLine(context, distance, paragraph);
  while (!IsComplete() && !m_place.IsEnd()) PlaceNext();
  // The line is already taken back here, so the caller mustn't call OnLineAddFailed again after
  // these two outcomes.
  if (m_outcome == Outcome::e_too_tall || m_outcome == Outcome::e_takes_paragraph) {
    OnLineAddFailed();
    return m_outcome;
  }
  if (!m_overstack.empty()) {
    // The boxes of this line go before those that it didn't get to, which keeps their order. This
    // has to come before FinishLine, which looks at m_place.overstack to see whether the column
    // ends here.
    m_place.overstack.insert(m_place.overstack.begin(), m_overstack.begin(), m_overstack.end());
    m_place.overstack_end = m_pen;
  }
  m_outcome = FinishLine();
  return m_outcome;
}

LineBuilder::Outcome LineBuilder::FinishLine() {
  if (m_outcome == Outcome::e_column_break || m_outcome == Outcome::e_page_break) return m_outcome;
  // An empty paragraph is as high as a line, and so is the place beside a float where no word fits.
  const bool is_empty = !TakesRoom() && m_line_start.needs_line && m_place.IsEnd();
  // A filler has nothing visible because of floats. Either content is still waiting, or an empty
  // paragraph finds no span wide enough for its line.
  const bool is_filler = !TakesRoom() && m_is_narrowed && (!m_place.IsEnd() || (is_empty && m_is_blocked));
  if (!is_empty && !is_filler && m_content == Content::e_nothing) return Outcome::e_none;
  // The end of the paragraph stands beside what isn't text, and is as high as a letter.
  const bool is_without_text = !mp_run_style && m_place.IsEnd();
  if (is_empty || is_filler || is_without_text) RaiseLine(mp_style->TextStyle());
  if (is_filler) {
    // ResetLine has cleared the flag, but the empty line is still owed. Without this, an empty
    // paragraph beside a float would end with the filler.
    m_place.needs_line = m_line_start.needs_line;
    // The filler reaches only as far down as the floats block everything. If a line is 240 high
    // and there is room again after 100, it becomes 100 high, and the next try starts there.
    if (m_blocked_height > 0 && m_blocked_height < m_shape.Height()) {
      m_shape = {{0, 0, 0, m_blocked_height}, {}};
    }
  }
  // The tab comes first, since it moves m_text_end, from which the alignment takes the free room.
  ResolveTab();
  AlignSegment();
  if (!is_filler) SnapToGrid();
  // Keeps the line at least 1 high, so that each one moves down the page. Extents of 0 and 0
  // become 0 and 1.
  m_shape.extents.down = std::max(m_shape.extents.down, 1 - m_shape.extents.up);
  m_shape.extents.right = m_line.GetRightEdge();
  if (m_outcome == Outcome::e_last_in_column || m_outcome == Outcome::e_last_on_page) return m_outcome;
  // A box goes on at the top of the next column.
  if (!m_place.overstack.empty()) return Outcome::e_last_in_column;
  return is_filler ? Outcome::e_filler : Outcome::e_line;
}

void LineBuilder::ResetLine(const PaginationCtx& context, std::int32_t distance, ResultBox& paragraph) {
  mp_context = &context;
  m_top = context.position.y + distance;
  mp_paragraph = &paragraph;
  // The copy is what OnLineAddFailed returns to. Its boxes are cloned, because placing those in
  // m_place changes them.
  m_line_start = m_place;
  for (Overstack& overstack : m_line_start.overstack) {
    overstack.element = &overstack.element->Clone(context);
  }
  // Only a line break sets this again, so a paragraph that ends in ordinary text gets no empty
  // line behind it.
  m_place.needs_line = false;
  m_line.Clear(mp_style->IsRightToLeft() ? TextDirection::e_right_to_left : m_place.direction);
  m_shape = {};
  m_taken = 0;
  m_outcome = Outcome::e_none;
  m_content = Content::e_nothing;
  m_tab = {};
  m_overstack.clear();
  mp_run_style = nullptr;
  m_start = ToLayoutUnits(mp_style->GetStartIndent());
  // From here on, horizontal positions count from the context's position. With a width of 1000, a
  // start indent of 100 and a text indent of 50, the line runs from 150 to 1000, or from 100 to
  // 950 when written right to left.
  m_end = context.room.extents.left + context.room.extents.right;
  const std::int32_t text_indent = m_is_first_line ? ToLayoutUnits(mp_style->GetTextIndent()) : 0;
  if (mp_style->IsRightToLeft()) {
    m_end -= text_indent;
  } else {
    m_start += text_indent;
  }
  // The whole width is entered first, since leading floats are placed at m_pen. Only then are the
  // free spans looked up, so that these floats narrow their own line too.
  EnterSegment(m_start, m_end);
  if (context.core->HasFloats()) {
    context.core->SetRefPosition(InternalRefPos::eCharacter, {context.position.x + m_start, m_top, 0, 0});
    PlaceLeadingFloats();
    FindFreeSegments();
  }
}

// They may leave no room for a line themselves, and still belong to this one.
void LineBuilder::PlaceLeadingFloats() {
  while (!IsComplete() && m_place.overstack.empty() && m_place.text.GetText().empty() && m_place.next &&
         m_place.next->IsOutOfFlow()) {
    PlaceNext();
  }
}

void LineBuilder::FindFreeSegments() {
  m_is_narrowed = false;
  const PerAxis<RequestFlags>& flags = mp_context->flags_along;
  if (flags.horizontal.Has(eIgnoreFloats) || flags.vertical.Has(eIgnoreFloats)) return;
  // The content isn't known yet, so the floats are tested with the line height of the paragraph's
  // own text style. Taller runs don't change the spans afterwards.
  Shape line;
  SimpleTextStyle::GetLineHeight(*mp_style, GetFont(mp_style->TextStyle()).GetLineMetrics(), eDownDir, line);
  const Rect rect = {
      .x = mp_context->position.x + m_start, .y = m_top, .width = m_end - m_start, .height = line.Height()};
  FloatManager& floats = mp_context->core->GetFloats();
  if (rect.width <= 0 || !floats.HasFloatRasterIntersection(rect)) return;
  m_is_narrowed = true;
  m_segments = floats.GetFreeSpans(rect);
  m_blocked_height = floats.GetBlockedHeight(rect);
  // Beside a float that nearly fills the width there is hardly a letter's room.
  m_is_blocked = std::none_of(m_segments.begin(), m_segments.end(),
                              [&](const FloatManager::Span& span) { return span.length > rect.height; });
  m_next_segment = 0;
  // Moves the pen into the first free span. If there is none, this completes the line at once, and
  // FinishLine makes a filler of it.
  NextSegment();
}

void LineBuilder::EnterSegment(std::int32_t start, std::int32_t end) {
  m_pen = m_text_end = start;
  m_segment_end = end;
  m_segment_item = m_line.GetItemCount();
  // A word may be cut only while nothing visible stands in the line, in earlier segments either.
  // What was measured held for the old room, so it is forgotten.
  m_can_cut = !TakesRoom();
  m_measured_size = 0;
}

void LineBuilder::NextSegment() {
  // Tab and alignment belong to the segment that ends here, and need its m_segment_end and
  // m_text_end before EnterSegment replaces them.
  ResolveTab();
  AlignSegment();
  if (m_next_segment == m_segments.size()) {
    // An outcome that is already set, such as a box that is too tall, mustn't be overwritten.
    if (!IsComplete()) m_outcome = Outcome::e_line;
    return;
  }
  const FloatManager::Span segment = m_segments[m_next_segment++];
  const std::int32_t start = segment.start - mp_context->position.x;
  EnterSegment(start, start + segment.length);
}

void LineBuilder::AlignSegment() {
  // Counts from the end of the text, so spaces behind it don't push it inwards. With 200 left,
  // right alignment moves the items by 200 and centring by 100.
  const std::int32_t room = m_segment_end - m_text_end;
  const TextJustification mode = mp_style->GetJustificationMode();
  if (room > 0 && (mode == TextJustifyRight || mode == TextJustifyEnd)) {
    m_line.MoveItems(m_segment_item, room);
  } else if (room > 0 && mode == TextJustifyCenter) {
    m_line.MoveItems(m_segment_item, room / 2);
  }
  // Items up to here are done. A second call for the same segment, as from FinishLine, doesn't
  // shift them again.
  m_segment_item = m_line.GetItemCount();
}

// Uses the context and the result given to MakeNextLine, so both must still exist. The text taken
// is reported only here, so a line that is given back isn't counted.
void LineBuilder::FinalizeLine(std::int32_t baseline) {
  m_line.Draw(*mp_context, m_shape, baseline, *mp_paragraph);
  mp_paragraph->CountTaken(m_taken);
  ++m_line_count;
  // The indent is kept for the next line only as long as there were just fillers.
  m_is_first_line = m_is_first_line && m_outcome == Outcome::e_filler;
  m_line_start = {};
}

void LineBuilder::OnLineAddFailed() {
  m_line.Clear();
  // Works once for each line. m_line_start is empty afterwards, as it is after FinalizeLine, and
  // another call would lose the rest of the paragraph.
  m_place = std::exchange(m_line_start, {});
}

// Takes one step: boxes from the last page first, then the open text, then the next element. There
// must be something left. A step may also take nothing and only change the segment or the outcome.
void LineBuilder::PlaceNext() {
  if (!m_place.overstack.empty()) {
    PlaceOverstack();
  } else if (const std::string_view text = m_place.text.GetText(); !text.empty()) {
    PlaceText(text);
  } else if (m_place.next->IsTextRun()) {
    m_place.text = MutableTextRun(*m_place.next, *mp_context->core);
    m_place.next = m_place.text.GetNext();
  } else if (PlaceElement(*m_place.next->AsMutable(nullptr, *mp_context))) {
    // An element that was turned away stays next, and is tried again in the following segment or
    // line.
    m_place.next = m_place.next->ConstNext();
  }
}

void LineBuilder::PlaceText(std::string_view text) {
  if (const TextSignal signal = GetTextSignal(text); signal.id != SignalNone) {
    HandleSignal(signal);
    return;
  }
  BeginRun(m_place.text.GetStyle());
  const TextSpan span = GetFirstSpan(text);
  if (span.span_class == SpanClass::e_spaces) {
    PlaceSpaces(text.substr(0, span.size));
  } else {
    PlaceWord(text.substr(0, span.size), text.substr(span.size), span.span_class == SpanClass::e_hyphens);
  }
}

void LineBuilder::BeginRun(const SimpleTextStyle& style) {
  // Styles are compared by address. ResetLine clears the pointer, so a run that goes on in a new
  // line raises that one too.
  if (mp_run_style == &style) return;
  mp_run_style = &style;
  if (!style.HasDecoration() || !mp_context->core->IsCompatible()) {
    RaiseLine(style);
    return;
  }
  const SimpleBorder& border = style.GetTextBorder();
  const std::int32_t distance = IsVisible(border.GetColor()) ? border.GetOffset() : 40;
  Shape run;
  SimpleTextStyle::GetLineHeight(*mp_style, GetFont(style).GetLineMetrics(), eDownDir, run);
  run.extents.up += distance;
  run.extents.down += distance;
  UniteSide(eUpDir, run, m_shape);
  UniteSide(eDownDir, run, m_shape);
  // The border's room before the run. TakeText adds the same behind it when the run's text is used
  // up.
  m_pen += border.GetOffset();
}

// Spaces never begin a line that follows from the width: those that don't fit are left out.
void LineBuilder::PlaceSpaces(std::string_view spaces) {
  const ShapedText shaped = GetFont(*mp_run_style).ShapeText(spaces);
  const std::int32_t text_end = m_text_end;
  if (shaped.width <= m_segment_end - m_pen) {
    AddText(shaped, shaped.glyphs.size(), shaped.width);
  } else {
    const Cut cut = CutToFit(shaped.glyphs, m_segment_end - m_pen, false);
    AddText(shaped, cut.glyph_count, cut.width);
  }
  // Where not even one fits, the line is still free for the word behind them.
  m_can_cut = m_can_cut && m_text_end == text_end;
  // AddText has moved the end of the text behind the spaces. Putting it back lets them hang over
  // when the line is aligned, while m_pen still keeps the next word apart.
  m_text_end = text_end;
  // All of them are taken, even those left out. If two of three fit, the third is gone and doesn't
  // begin the next line.
  TakeText(spaces.size());
}

// Tries in this order: the whole word, a part up to an allowed break, a cut at any character if
// the word has the line to itself, and at last the next segment, with nothing taken.
void LineBuilder::PlaceWord(std::string_view span, std::string_view text_behind, bool is_end) {
  LayoutFont& font = GetFont(*mp_run_style);
  ShapedText shaped = font.ShapeText(span);
  WordWidth width = {shaped.width, shaped.width};
  if (!text_behind.empty() && (StartsWithGap(text_behind) || CanBreakBetween(span, text_behind)))
    is_end = true;
  if (!is_end) {
    // The word may go on in further runs. Its full width has to be known before its first part is
    // placed, or the line could break where two runs meet.
    WordRest rest(span, text_behind, *mp_run_style, m_place.next, *mp_context->core);
    is_end = !rest.Next();
    // A word that has the line to itself is cut where the line is full, so its length doesn't matter.
    if (!is_end && m_measured_size < span.size() && (!m_can_cut || m_is_narrowed)) {
      m_measured_size = span.size();
      MeasureWord(rest, width);
      // Measuring has shaped other texts, perhaps with the same font, so the span is shaped again
      // before its glyphs are used.
      shaped = font.ShapeText(span);
    }
  }
  const std::int32_t room = std::max(m_segment_end - m_pen, 0);
  // What no line can hold may also break between two runs.
  const bool is_too_long = width.total > m_end - m_start;
  // For a word in spans of 3, 4 and 5 bytes, 12 are measured at the first. Then 9 and 5 remain,
  // which covers the later spans without measuring. The minimum keeps the unsigned difference from
  // wrapping when nothing was measured.
  m_measured_size = width.total <= room ? m_measured_size - std::min(m_measured_size, span.size()) : 0;
  if (width.total <= room || (is_too_long && width.in_run <= room)) {
    AddText(shaped, shaped.glyphs.size(), shaped.width);
    TakeText(span.size());
    // While the word goes on, its next span may still be cut. Once it has ended, the line is no
    // longer free for a single word.
    m_can_cut = m_can_cut && !is_end;
  } else if (const Cut cut = CutAtBreak(shaped.glyphs, span, room); cut.byte_count > 0) {
    AddText(shaped, cut.glyph_count, cut.width);
    TakeText(cut.byte_count);
    NextSegment();
  } else if (m_can_cut && (!m_is_narrowed || is_too_long)) {
    PlaceCutWord(shaped, span.size(), room);
  } else {
    NextSegment();
  }
}

// `rest` must already stand on a span, and `width` must hold the first one. It stops once the sum
// exceeds the full line, as the word then counts as too long anyway.
void LineBuilder::MeasureWord(WordRest& rest, WordWidth& width) {
  do {
    const std::int32_t span_width = GetFont(rest.GetStyle()).ShapeText(rest.GetSpan()).width;
    width.total += span_width;
    m_measured_size += rest.GetSpan().size();
    if (rest.IsInFirstRun()) width.in_run += span_width;
  } while (width.total <= m_end - m_start && rest.Next());
}

void LineBuilder::PlaceCutWord(const ShapedText& shaped, std::size_t size, std::int32_t room) {
  // Without a character an empty line would never end.
  const bool is_forced = !m_is_narrowed && !TakesRoom();
  Cut cut = CutToFit(shaped.glyphs, room, is_forced);
  // Even a forced cut can hold no bytes, when the glyphs report none. Then the whole span is
  // taken, since the text would otherwise stay the same and the loop wouldn't end.
  if (cut.byte_count == 0 && is_forced) cut = {shaped.glyphs.size(), size, shaped.width};
  AddText(shaped, cut.glyph_count, cut.width);
  TakeText(cut.byte_count);
  if (cut.byte_count < size) NextSegment();
}

void LineBuilder::AddText(const ShapedText& shaped, std::size_t glyph_count, std::int32_t width) {
  // Without glyphs the line must go on counting as empty, so the content mark stays as it is.
  if (glyph_count == 0) return;
  m_line.AddText(m_pen, shaped, glyph_count, width, *mp_run_style, GetFont(*mp_run_style).GetLineMetrics());
  m_place.direction = m_line.GetDirection();
  m_pen += width;
  m_text_end = m_pen;
  m_content = Content::e_visible;
}

void LineBuilder::TakeText(std::size_t size) {
  m_place.text.Take(size);
  m_taken += size;
  if (mp_context->core->IsCompatible() && m_place.text.GetText().empty() && mp_run_style->HasDecoration()) {
    m_pen += mp_run_style->GetTextBorder().GetOffset();
  }
}

void LineBuilder::HandleSignal(TextSignal signal) {
  if (signal.id == SignalTab) {
    PlaceTab();
    return;
  }
  m_outcome = Outcome::e_line;
  // A column break in text from a file is treated as an ordinary line break.
  if (signal.id == SignalNewLine || (signal.id == SignalColumnBreak && m_place.text.IsFromFile())) {
    if (!TakesRoom()) RaiseLine(mp_style->TextStyle());
    // Marks that the line exists, so FinishLine doesn't drop it as nothing. This relies on the
    // order of the values in Content.
    m_content = std::max(m_content, Content::e_invisible);
    m_place.direction = TextDirection::e_unknown;
    // Files end their last line too.
    m_place.needs_line = !m_place.text.IsFromFile();
  } else if (m_content != Content::e_nothing) {
    // The next line begins with the break, and there it counts.
    return;
  } else {
    // A break at the start of a line leaves no line to finalise, so it is counted and reported
    // right here.
    m_outcome = signal.id == SignalPageBreak ? Outcome::e_page_break : Outcome::e_column_break;
    ++m_line_count;
    m_is_first_line = false;
    mp_paragraph->CountTaken(1);
  }
  m_place.text.Take(signal.size);
  m_taken += signal.size;
}

void LineBuilder::PlaceTab() {
  // The text behind an earlier tab is complete now and must be moved first, since this tab starts
  // where it ends.
  ResolveTab();
  BeginRun(m_place.text.GetStyle());
  const std::int32_t room = std::max(m_segment_end - m_pen, 0);
  const Tab stop = GetNextTabStop();
  const std::int32_t distance = std::max(stop.position - m_pen, 0);
  const bool is_centred = stop.alignment == eTabCenter;
  const bool is_moved = is_centred || stop.alignment == eTabRight || stop.alignment == eTabDecimal;
  // With the pen at 900, the end at 1000 and a stop at 1200, the tab goes to the next segment
  // untaken. In a line with nothing visible it is shortened to 100 instead, or it would be put off
  // forever.
  if (!is_moved && distance > room && TakesRoom()) {
    NextSegment();
    return;
  }
  const std::int32_t width = std::min(distance, room);
  if (is_moved) {
    m_tab = {.is_set = true,
             .is_centred = is_centred,
             .is_behind_text = TakesRoom(),
             .item = m_line.GetItemCount(),
             .start = m_pen,
             .distance = width};
  }
  // The gap of a moved tab stays at 0 until ResolveTab knows the width of the text behind it.
  // m_tab.item was read before this call, so it is the index of this gap.
  m_line.AddGap(m_pen, is_moved ? 0 : width, *mp_run_style, stop.fill_string);
  if (!is_moved) m_pen += width;
  m_text_end = m_pen;
  m_content = Content::e_visible;
  m_can_cut = false;
  TakeText(1);
}

Tab LineBuilder::GetNextTabStop() {
  const std::uint32_t spaces_per_tab = mp_style->GetSpacesPerTab();
  Tab stop = mp_style->NextTabStop(m_pen);
  if (spaces_per_tab == 0) return stop;
  const std::span<const Tab> stops = mp_style->GetTabStops();
  // Set stops win as long as one lies ahead. Only the last is looked at, so they must be in
  // ascending order.
  if (!stops.empty() && stops.back().position > m_pen) return stop;
  const std::string spaces(std::min(spaces_per_tab, 256u), ' ');
  const std::int32_t interval = std::max(GetFont(mp_style->TextStyle()).ShapeText(spaces).width, 1);
  // With an interval of 200, a pen at 450 goes to 600, and so does one at 400, as a stop already
  // reached doesn't count. The interval is at least 1, which rules out a division by zero.
  stop.position = (m_pen / interval + 1) * interval;
  return stop;
}

void LineBuilder::ResolveTab() {
  if (!std::exchange(m_tab.is_set, false)) return;
  const std::int32_t width = m_text_end - m_tab.start;
  // What the tab parts never touches.
  const std::int32_t gap = m_tab.is_behind_text ? GetFont(mp_style->TextStyle()).ShapeText(" ").width : 0;
  // With a distance of 500 and a text 200 wide, a right stop shifts by 300 and a centred one by
  // 400. Text too wide for the distance keeps only the gap.
  std::int32_t shift = std::max(m_tab.distance - (m_tab.is_centred ? width / 2 : width), gap);
  // The text mustn't be pushed past the end of the segment.
  shift = std::min(shift, m_segment_end - m_text_end);
  if (shift <= 0) return;
  m_line.SetGapWidth(m_tab.item, shift);
  m_line.MoveItems(m_tab.item + 1, shift);
  m_pen += shift;
  m_text_end += shift;
}

// What goes on from the last page keeps its place beside each other.
void LineBuilder::PlaceOverstack() {
  const Overstack overstack = m_place.overstack.front();
  m_pen = std::max(m_pen, overstack.x);
  if (!PlaceElement(*overstack.element)) return;
  m_place.overstack.erase(m_place.overstack.begin());
  // Behind the last box, the text goes on where the earlier line had ended, even if the boxes are
  // narrower now.
  if (m_place.overstack.empty()) m_pen = m_text_end = std::max(m_pen, m_place.overstack_end);
}

bool LineBuilder::PlaceElement(iMutableElement& element) {
  PaginationCtx request = mp_context->GetNested();
  request.position.x += m_pen;
  request.position.y = m_top;
  request.room = {};
  request.room.extents.right = m_segment_end - m_pen;
  // The full height of the paragraph's room is offered, without taking off the distance to this
  // line.
  request.room.extents.down = mp_context->room.extents.up + mp_context->room.extents.down;
  request.SetFlags(eInLine);
  request.flags_along.horizontal.Clear(eForce);
  // Only an empty line of full width forces its first box, as no other line would offer it more
  // room.
  request.flags_along.horizontal.Set(eForceFirst, !TakesRoom() && !m_is_narrowed);
  request.flags_along.vertical.Set(eSizeOpen);
  ResultBox box = mp_paragraph->OpenChild();
  element.PlaceContent(request, box);
  if (!box.Flags().Has(eCannotPlace)) {
    KeepElement(std::move(box));
    return true;
  }
  // Too little width can be cured by another segment or line. Anything else, or a box too wide for
  // an empty line, fails the line.
  if (box.GetShortfall().x > 0 && (TakesRoom() || m_is_narrowed)) {
    NextSegment();
  } else {
    m_outcome = box.Flags().Has(eTakesParagraph) ? Outcome::e_takes_paragraph : Outcome::e_too_tall;
  }
  return false;
}

void LineBuilder::KeepElement(ResultBox box) {
  m_content = std::max(m_content, Content::e_invisible);
  // An invisible box goes with the line but leaves pen, height and m_can_cut alone.
  if (box.Flags().Has(eInvisible)) {
    m_line.AddBox(m_pen, std::move(box));
    return;
  }
  const Shape shape = box.GetShape();
  const std::int32_t x = m_pen + shape.margins.left + shape.extents.left;
  // Whatever is needed of the box is taken out before it is moved into the line. m_pen is still
  // the place where the box began, and there it goes on.
  if (box.HasOverstackNext()) {
    m_overstack.push_back({box.TakeOverstackNext(), m_pen});
  } else if (box.Flags().Has(eContinues)) {
    m_outcome = box.Flags().Has(ePageBreak) ? Outcome::e_last_on_page : Outcome::e_last_in_column;
  }
  m_line.AddBox(x, std::move(box));
  UniteSide(eUpDir, shape, m_shape);
  UniteSide(eDownDir, shape, m_shape);
  m_pen = m_text_end = x + shape.extents.right + shape.margins.right;
  m_content = Content::e_visible;
  m_can_cut = false;
}

LayoutFont& LineBuilder::GetFont(const SimpleTextStyle& style) {
  // Remembers the last font by the address of its style, across lines too. It needs the context,
  // so a line must have been begun.
  if (mp_font_style != &style) {
    mp_font = mp_context->core->GetFonts().GetFont(style);
    mp_font_style = &style;
  }
  return *mp_font;
}

void LineBuilder::RaiseLine(const SimpleTextStyle& style) {
  SimpleTextStyle::GetLineHeight(*mp_style, GetFont(style).GetLineMetrics(), eDownDir, m_shape);
}

void LineBuilder::SnapToGrid() {
  const std::int32_t pitch = ToLayoutUnits(mp_style->GetLinePitch());
  const LineHeightMode mode = mp_style->GetLineHeightMode();
  if (pitch <= 0 || mode == eLineHeightExact) return;
  // The distance that the style adds comes on top.
  const double factor = mode == eLineHeightMultiplier ? std::max(mp_style->GetLineHeightMultiplier(), 1.) : 1;
  // With a pitch of 300, a height of 400 grows by 200 to 600. At a multiplier of 2, a height of
  // 800 is also measured as 400 and grows by 200 to 1000, which keeps the 400 of added distance.
  const std::int32_t height = Common::Round(m_shape.Height() / factor);
  if (mode == eLineHeightAtLeast && height >= pitch &&
      height <= ToLayoutUnits(mp_style->GetLineHeightValue()))
    return;
  // Lengths are rounded, and a line that fits mustn't take two.
  constexpr std::int32_t tolerance = 2;
  const std::int32_t rest = height % pitch;
  if (rest <= tolerance) return;
  // Half of the missing height goes above the line and the rest below, so an odd unit isn't lost.
  m_shape.extents.up += (pitch - rest) / 2;
  m_shape.extents.down += pitch - rest - (pitch - rest) / 2;
}

}  // namespace flx::Layout
