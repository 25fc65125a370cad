/*
 * Lays out a paragraph one page at a time. PlaceContent asks the line builder for line after line,
 * PlaceLine checks each against the room that is left and adds it to the result's shape, and
 * SetContinuation and FinishParagraphBox then settle what follows and what is drawn around the
 * lines. The line builder and m_begins_page carry the progress from one page to the next, while
 * m_line_count and m_placed_extent start again with every call of PlaceContent.
 */
#include "Layout/Text/MutableParagraph.h"

#include <algorithm>
#include <optional>
#include <utility>

#include "Layout/Base/LayoutException.h"
#include "Layout/Engine/PaginationCtx.h"
#include "Layout/Engine/ResultBox.h"
#include "Layout/Model/SimpleParagraph.h"

namespace flx::Layout {
namespace {

bool HasLine(LineBuilder::Outcome outcome) {
  using Outcome = LineBuilder::Outcome;
  return outcome == Outcome::e_line || outcome == Outcome::e_filler || outcome == Outcome::e_last_in_column ||
         outcome == Outcome::e_last_on_page;
}

}  // namespace

iMutableElement* SimpleParagraph::AsMutable(iMutableElement* prev, const PaginationCtx& context) const {
  return &MakeWorkingCopy<MutableParagraph>(*this, prev, context, *this);
}

MutableParagraph::MutableParagraph(PoolSlot& slot, const SimpleParagraph& paragraph)
    : MutableParagraph(slot, paragraph, LineBuilder(paragraph.GetParagraphStyle(), paragraph.Children()),
                       paragraph.GetParagraphStyle().BeginsPage()) {}

MutableParagraph::MutableParagraph(PoolSlot& slot, const SimpleParagraph& paragraph, LineBuilder line_builder,
                                   bool begins_page)
    : iMutableElement(slot),
      m_paragraph(paragraph),
      m_line_builder(std::move(line_builder)),
      m_begins_page(begins_page) {}

// The copy takes over the progress in the text and a page break that is still due. The line count
// and the extent are left out, as PlaceContent sets them anew.
MutableParagraph& MutableParagraph::Clone(const PaginationCtx& context) const {
  return context.Make<MutableParagraph>(m_paragraph, m_line_builder.Clone(context), m_begins_page);
}

void MutableParagraph::PlaceContent(const PaginationCtx& request, ResultBox& result) {
  const SimpleParagraphStyle& style = m_paragraph.GetParagraphStyle();
  FLX_LAYOUT_CHECK(style.GetFlowDirection() == eRightDir);
  FLX_LAYOUT_CHECK(style.GetStackingDirection() == eDownDir);
  result.Block().SetReferenceEnum(InternalRefPos::eParagraph);
  result.SetPlaced(this, ConstNext());
  m_line_count = 0;
  m_placed_extent = 0;
  // The break is due once: the first call returns an empty box with the paragraph itself as the
  // rest, and the next call finds false here and places lines. The exchange comes first in the
  // condition, so eForceFirst uses the break up as well.
  if (std::exchange(m_begins_page, false) && !request.flags_along.vertical.Has(eForceFirst)) {
    result.SetOverstackNext(*this);
    result.Flags().Set(ResultFlags(ePageBreak) | eNoContent);
    return;
  }

  // Floats can make the paragraph go to the next page whole.
  std::optional<LineBuilder> untouched;
  const RequestFlags staying = RequestFlags(eForce) | eForceFirst | eCutOverflow | eRepeatFloats;
  // The copy has to be made before the first line, since the builder moves on through the text. A
  // request with one of these flags keeps what it gets and needs none.
  if (request.core->HasFloats() && !request.flags_along.vertical.HasAny(staying)) {
    untouched = m_line_builder.Clone(request);
  }
  PaginationCtx context = request.GetNested();
  context.room.extents.right -= ToLayoutUnits(style.GetEndIndent());
  Outcome last = Outcome::e_line;
  while (last == Outcome::e_line || last == Outcome::e_filler) last = PlaceLine(context, result);
  // Back to the copy, as if no line had been made. With no lines and e_takes_paragraph,
  // SetContinuation hands on the whole paragraph without a page break, and FinishParagraphBox
  // marks the box as empty.
  if (untouched && (last == Outcome::e_takes_paragraph || m_line_builder.IsAtFirstLine())) {
    last = Outcome::e_takes_paragraph;
    m_line_builder = std::move(*untouched);
    m_line_count = 0;
    result.ResetTaken();
    result.GetShape() = {};
  }
  SetContinuation(request, last, result);
  FinishParagraphBox(request, result);
}

LineBuilder::Outcome MutableParagraph::PlaceLine(PaginationCtx& context, ResultBox& result) {
  const std::int32_t space_before = GetSpaceBeforeLine(context);
  Shape& room = context.room;
  const std::int32_t distance = Collapse(space_before, room.margins.up);
  const bool places_floats = m_line_count == 0 && context.core->HasFloats();
  const std::int32_t end_indent = ToLayoutUnits(m_paragraph.GetParagraphStyle().GetEndIndent());
  const Rect area = {0, 0, room.extents.left + room.extents.right + end_indent, 0};
  // Floats refer to the paragraph with the space before it, but for what it shares with the one above.
  const std::int32_t own_space = std::max(distance - std::max(room.margins.up, 0), 0);
  if (places_floats) {
    context.core->SetRefPosition(InternalRefPos::eParagraph,
                                 area.MovedBy(context.position + Point{0, distance - own_space}));
  }
  const Outcome outcome = m_line_builder.MakeNextLine(context, distance, result);
  if (!HasLine(outcome)) return outcome;

  Shape line = m_line_builder.GetShape();
  line.margins.up += space_before;
  // From the context's position down to the new baseline: a collapsed margin of 100, 0 in
  // room.extents.up and 240 above the line's baseline make 340.
  const std::int32_t to_baseline =
      Collapse(line.margins.up, room.margins.up) - room.extents.up + line.extents.up;
  const RequestFlags flags = context.flags_along.vertical;
  const bool is_forced = flags.Has(eForceFirst) || (flags.Has(eForce) && flags.Has(eCutOverflow));
  // What is cut off can still be read where half of the line is there.
  const std::int32_t dispensable = flags.Has(eCutOverflow) ? line.Height() / 2 : 0;
  if (!is_forced && room.extents.down - room.margins.down < to_baseline + line.extents.down - dispensable) {
    m_line_builder.OnLineAddFailed();
    return Outcome::e_too_tall;
  }

  Shape& shape = result.GetShape();
  // The first line's baseline is the origin, so m_placed_extent is still 0 there and the distance
  // goes into the margin. For a later line, an extent of 60 and 300 to the baseline make 360,
  // which FinalizeLine gets; what AdvancePast returns then leads to the bottom of the line.
  if (m_line_count++ == 0) {
    shape.extents.up = line.extents.up;
    shape.margins.up = line.margins.up;
  } else {
    m_placed_extent += to_baseline;
  }
  if (places_floats) {
    result.Block().AddRefPosition(InternalRefPos::eParagraph,
                                  area.MovedBy({0, -line.extents.up - own_space}));
  }
  m_line_builder.FinalizeLine(m_placed_extent);
  m_placed_extent += context.AdvancePast(eDownDir, line, to_baseline);
  shape.extents.right = std::max(shape.extents.right, line.extents.right);
  shape.extents.down = m_placed_extent;
  shape.margins.down = line.margins.down;
  // Forcing holds for one line, or every later one would be placed however little room there is.
  context.flags_along.vertical.Clear(eForceFirst);
  return outcome;
}

// Only the first line of all has some.
std::int32_t MutableParagraph::GetSpaceBeforeLine(const PaginationCtx& context) const {
  if (m_line_builder.GetLineCount() > 0) return 0;
  const SimpleParagraphStyle& style = m_paragraph.GetParagraphStyle();
  const SimpleBorder& border = style.GetBorders().GetBorder(eUpDir);
  const double space = context.flags_along.vertical.Has(eGoesOn) ? 0 : style.GetSpaceBefore();
  return ToLayoutUnits(space) + border.GetThickness() / 2 + border.GetOffset();
}

void MutableParagraph::SetContinuation(const PaginationCtx& request, Outcome last, ResultBox& result) {
  const bool is_finished = m_line_builder.IsFinished();
  const bool leaves_page = last == Outcome::e_last_on_page || last == Outcome::e_page_break;
  const bool leaves_column =
      leaves_page || last == Outcome::e_last_in_column || last == Outcome::e_column_break;
  if (is_finished && !leaves_column) return;
  // A request that cuts off its overflow gets no rest, so what is left of the text is dropped,
  // with a warning.
  if (request.flags_along.horizontal.Has(eCutOverflow) || request.flags_along.vertical.Has(eCutOverflow)) {
    if (m_line_builder.HasRest()) request.core->WarnOnce("Text is cut off where a box is too small for it");
    return;
  }
  // A paragraph can be finished and still end the page or column with its last line. There is
  // nothing to hand on then, so a flag takes the place of the rest.
  if (is_finished) {
    result.Flags().Set(eContinues);
  } else {
    result.SetOverstackNext(*this);
  }
  result.Flags().Set(ePageBreak, leaves_page);
}

void MutableParagraph::FinishParagraphBox(const PaginationCtx& request, ResultBox& result) {
  if (m_line_count == 0) {
    result.Flags().Set(eNoContent);
    return;
  }
  result.Flags().Set(eNoBoundingBox);
  // Has to come before the space after is added, as the frame ends at shape.extents.down and could
  // otherwise take in that space.
  SetDecoration(request, result);
  Shape& shape = result.GetShape();
  if (m_line_builder.IsFinished()) {
    // A line that sticks out can make the room negative, and the space after must not pull the box
    // back up. With 150 left, a space of 200 shrinks to 150.
    const std::int32_t room = std::max(RoomLeft(request.room, shape).y, 0);
    const bool adds_up = m_paragraph.GetParagraphStyle().AddsUpSpaces();
    (adds_up ? shape.extents.down : shape.margins.down) += std::min(GetSpaceAfter(), room);
  }
  // Lines have the whole width, so neighbours and containers see theirs only as a margin.
  shape.margins.right += std::exchange(shape.extents.right, 0);
}

void MutableParagraph::SetDecoration(const PaginationCtx& request, ResultBox& result) {
  const SimpleParagraphStyle& style = m_paragraph.GetParagraphStyle();
  static_cast<SimpleBoxBorder&>(m_decoration) = style.GetBorders();
  m_decoration.SetBackground(style.GetBackgroundColor());
  const bool has_sides = IsVisible(style.GetBackgroundColor()) ||
                         IsVisible(m_decoration.GetColor(eLeftDir)) ||
                         IsVisible(m_decoration.GetColor(eRightDir));
  if (!has_sides && !IsVisible(m_decoration.GetColor(eUpDir)) &&
      !IsVisible(m_decoration.GetColor(eDownDir))) {
    return;
  }
  if (has_sides && request.core->IsCompatible()) {
    for (const Direction side : {eLeftDir, eRightDir}) {
      m_decoration.SetOffset(side, m_decoration.GetOffset(side) + 60);
    }
  }

  const Shape& shape = result.GetShape();
  const std::int32_t start_indent = ToLayoutUnits(style.GetStartIndent());
  // A negative text indent sets the first line out, and the box follows: with a start indent of
  // 500 and a text indent of -300 the left extent is -500 + 300 = -200, so the box begins 200
  // right of the origin. In right-to-left text the overhang widens the right side instead.
  const std::int32_t overhang = -std::min(ToLayoutUnits(style.GetTextIndent()), 0);
  const bool is_right_to_left = style.IsRightToLeft();
  PerSide<std::int32_t> extents = {.left = -start_indent + (is_right_to_left ? 0 : overhang),
                                   .up = shape.extents.up,
                                   .right = request.room.extents.left + request.room.extents.right -
                                            ToLayoutUnits(style.GetEndIndent()) +
                                            (is_right_to_left ? overhang : 0),
                                   .down = shape.extents.down};
  // The shading of neighbours has no gap between them, and neither have the sides of one frame around both.
  const iConstElement* const next = m_paragraph.ConstNext();
  const SimpleParagraph* const next_paragraph = next ? next->As<SimpleParagraph>() : nullptr;
  // An unfinished paragraph goes on elsewhere, so the next one doesn't stand right below this box.
  if (next_paragraph && m_line_builder.IsFinished()) {
    const SimpleParagraphStyle& next_style = next_paragraph->GetParagraphStyle();
    const SimpleBorder& side = style.GetBorders().GetBorder(eLeftDir);
    const bool is_one_frame = IsVisible(side.GetColor()) && !IsVisible(m_decoration.GetColor(eDownDir)) &&
                              side == next_style.GetBorders().GetBorder(eLeftDir);
    if ((IsVisible(next_style.GetBackgroundColor()) || is_one_frame) &&
        ToLayoutUnits(next_style.GetStartIndent()) == start_indent) {
      const double after = style.GetSpaceAfter(), before = next_style.GetSpaceBefore();
      extents.down += ToLayoutUnits(style.AddsUpSpaces() ? after + before : std::max(after, before));
    }
  }
  m_decoration.SetExtents(extents);
  // The result gets a pointer, which is why the decoration is a member and not a local.
  result.SetDecoration(&m_decoration);
}

// A border needs its room where there is less space.
std::int32_t MutableParagraph::GetSpaceAfter() const {
  const SimpleParagraphStyle& style = m_paragraph.GetParagraphStyle();
  const SimpleBorder& border = style.GetBorders().GetBorder(eDownDir);
  const std::int32_t space = ToLayoutUnits(style.GetSpaceAfter());
  // Without shading or a visible lower border the style's space stands. Otherwise a space of 50
  // grows to 90 for a thickness of 20 and an offset of 80.
  if (!IsVisible(style.GetBackgroundColor()) && !IsVisible(border.GetColor())) return space;
  return std::max(space, border.GetThickness() / 2 + border.GetOffset());
}

}  // namespace flx::Layout
