/*
 * Fills pages with the text of a section. The constructor settles page size, numbers and columns,
 * and takes over the last page of the previous section where it can. Each call of PlaceContent
 * then handles one page: header and footer may narrow the space between m_top and m_bottom, and
 * FillColumns sends mp_content through the columns. If something remains, the same object counts
 * one page on and offers itself again. Alignment, balancing and late floats are settled beforehand
 * by trial runs, which restore the members they change.
 */
#include "Layout/Boxes/MutableSection.h"

#include <algorithm>
#include <tuple>
#include <utility>

#include "Layout/Base/LayoutException.h"
#include "Layout/Boxes/TempSimpleBox.h"
#include "Layout/Engine/MutableElementGroup.h"
#include "Layout/Engine/ResultBox.h"
#include "Layout/Floats/FloatManager.h"
#include "Layout/Fonts/LayoutFonts.h"
#include "Layout/Model/SimpleFlowDocument.h"

namespace flx::Layout {
namespace {

constexpr std::size_t s_max_columns = 64;
// Headers and footers leave so much to the text, whatever they hold.
constexpr std::int32_t s_min_text_height = 36 * 40;

// How many pages behind the last one, which shows this number, a section begins.
std::uint32_t CountPagesTo(PageBreakType type, std::uint32_t last_number) {
  // After number 3 the next odd page is 2 pages on, as 5, and the next even one 1 page on, as 4.
  // After 4 it is 1 page to 5 and 2 pages to 6.
  switch (type) {
    case eBreakNewPage:
      return 1;
    case eBreakOddPage:
      return 1 + last_number % 2;
    case eBreakEvenPage:
      return 2 - last_number % 2;
    case eBreakContinuous:
      return 0;
  }
  FLX_LAYOUT_CHECK(!"Unexpected unhandled case");
  return 0;
}

// Some documents give no size, and others an absurd one.
std::int32_t GetPageSide(double points, double letter_side) {
  return ToLayoutUnits(points < 1 ? letter_side : std::min(points, 14400.));
}

InternalRefPos GetBorderedRefPos(PageArea area) {
  switch (area) {
    case PageArea::Page:
      return InternalRefPos::ePage;
    case PageArea::Column:
      return InternalRefPos::eColumn;
    case PageArea::LeadingMargin:
      return InternalRefPos::eLeftMargin;
    case PageArea::TrailingMargin:
      return InternalRefPos::eRightMargin;
    case PageArea::InnerMargin:
      return InternalRefPos::eInnerMargin;
    case PageArea::OuterMargin:
      return InternalRefPos::eOuterMargin;
    // Areas that depend on a place in the text, such as a line or a paragraph, mean nothing for a
    // whole page, so the content area serves for them.
    default:
      return InternalRefPos::eContent;
  }
}

iMutableElement& MakeContent(const iConstElement* first_child, const PaginationCtx& context) {
  return context.Make<MutableElementGroup>(MutableElementGroup::Series(), first_child);
}

iMutableElement& MakeBody(const DocumentSection& section, const PaginationCtx& context) {
  if (section.Children()) return MakeContent(section.Children(), context);
  // An empty section takes up a line too.
  const SimpleTextStyle& style = section.GetDocument().DefaultParagraphStyle().TextStyle();
  const LineMetrics& metrics = context.core->GetFonts().GetFont(style)->GetLineMetrics();
  BoxProperties line;
  line.size.up = metrics.ascent + metrics.descent + metrics.line_gap;
  return MakeContent(&context.Make<TempSimpleBox>(line, nullptr, nullptr), context);
}

}  // namespace

iMutableElement* DocumentSection::AsMutable(iMutableElement* prev, const PaginationCtx& context) const {
  // Without a previous element, or after one that isn't a section, the page count starts afresh
  // and the section begins a page of its own.
  const auto* const previous = prev ? prev->As<MutableSection>() : nullptr;
  return &MakeWorkingCopy<MutableSection>(*this, prev, context, *this, previous, context);
}

// The previous section must already stand on its last page, since its numbers and text end are
// read here just once. The order below matters: GetMargins needs the displayed page number, and
// BuildColumns needs the page size and the margins.
MutableSection::MutableSection(PoolSlot& slot, const DocumentSection& section, const MutableSection* previous,
                               const PaginationCtx& context)
    : iPageSection(slot), m_section(section), mp_content(&MakeBody(section, context)) {
  const SimpleSectionDescription& pages = context.core->GetDescription()->GetSectionDescription(&section);
  m_page_size = {GetPageSide(pages.GetPageWidth(), 612), GetPageSide(pages.GetPageHeight(), 792)};

  PageBreakType type = section.GetPageBreakType();
  if (type == eBreakContinuous && previous) {
    // A page has one size, and a page break at the end of the previous section closes its page. In
    // both cases a continuous section has to begin a new one.
    if (previous->m_is_page_full || previous->m_page_size != m_page_size) {
      type = eBreakNewPage;
    } else {
      m_has_started_page = true;
      m_top = m_text_end = previous->m_text_end;
      m_bottom = previous->m_bottom;
    }
  }
  const std::uint32_t last_displayed = previous ? previous->DisplayPageNum() : 0;
  // A continuous section at the very beginning would get the distance 0, which is raised to 1 so
  // that it stands on page 1.
  const std::uint32_t distance = std::max(CountPagesTo(type, last_displayed), previous ? 0u : 1u);
  m_first_actual_page = (previous ? previous->ActualPageNum() : 0) + distance;
  // A given number replaces only the displayed one, while the actual number still counts on by the
  // distance.
  m_first_displayed_page = pages.GetFirstPageNumber().value_or(last_displayed + distance);
  m_margins = GetMargins(pages);
  BuildColumns(section.GetColumns());
}

MutableSection& MutableSection::Clone(const PaginationCtx&) const {
  FLX_CHECK_AS(LayoutAssertException, false, "Sections can't be cloned");
}

void MutableSection::BuildColumns(std::span<const Column> columns) {
  const std::int32_t allowed_width = std::max(m_page_size.x - m_margins.left - m_margins.right, 0);
  std::vector<Column> taken;
  std::int32_t total_abs_space = 0;
  for (const Column& column : columns.first(std::min(columns.size(), s_max_columns))) {
    if (total_abs_space >= allowed_width) break;
    if (column.percentage_width != 0) total_abs_space += ToLayoutUnits(column.absolute_width);
    if (total_abs_space > allowed_width) break;
    taken.push_back(column);
    total_abs_space += std::max(ToLayoutUnits(column.space_after), 0);
  }
  if (taken.empty()) taken.push_back({1, 0, false, 0});
  // The space after the last column separates nothing, so it is given back before the widths are
  // shared out.
  total_abs_space -= std::max(ToLayoutUnits(taken.back().space_after), 0);
  FLX_LAYOUT_CHECK(allowed_width >= total_abs_space);

  double total_relative = 0;
  for (const Column& column : taken) total_relative += std::max(column.percentage_width, 0.);
  std::int32_t start = 0;
  for (const Column& column : taken) {
    // Percentages count relative to their sum, which needn't be 1 or 100. Two equal ones without
    // absolute widths, with a space of 720 between them and 18720 units allowed, get 9000 each and
    // start at 0 and 9720. With a sum of 0 nothing is divided.
    const double share = total_relative > 0 ? std::max(column.percentage_width, 0.) / total_relative : 0;
    const std::int32_t width = share > 0 ? Common::Round((allowed_width - total_abs_space) * share)
                                         : std::max(ToLayoutUnits(column.absolute_width), 0);
    m_columns.push_back({start, width});
    start = CutLength(start + width + std::max(ToLayoutUnits(column.space_after), 0));
  }
}

void MutableSection::PlaceContent(const PaginationCtx& request, ResultBox& result) {
  // Copied first, because StartPage sets the member, and the border below is due only if this call
  // began the page.
  const bool has_started_page = m_has_started_page;
  if (!has_started_page) {
    StartPage(request, result);
    AlignText(request, result);
  }
  const bool is_finished = PlaceColumns(request, result);
  if (!has_started_page) DrawPageBorder(request, result);

  result.Flags() = {};
  result.SetPlaced(this, ConstNext());
  if (is_finished) return;
  // From here on the page numbers are those of the next page, so everything that asks for them
  // must be done before. On the last page the count stays, and the next section goes on from
  // there.
  ++m_pages_done;
  m_has_started_page = false;
  result.SetOverstackNext(*this);
}

const DocumentSection* MutableSection::HeaderForPageNum() const {
  // A section that begins in the middle of a page doesn't start that page itself. When it starts
  // its first one, m_pages_done is already 1, and the header for odd or even pages is taken.
  const DocumentSection* const first = m_pages_done == 0 ? m_section.GetHeader(eFirstPage) : nullptr;
  return first ? first : m_section.GetHeader(DisplayPageNum() % 2 != 0 ? eOddPages : eEvenPages);
}

const DocumentSection* MutableSection::FooterForPageNum() const {
  const DocumentSection* const first = m_pages_done == 0 ? m_section.GetFooter(eFirstPage) : nullptr;
  return first ? first : m_section.GetFooter(DisplayPageNum() % 2 != 0 ? eOddPages : eEvenPages);
}

PerSide<std::int32_t> MutableSection::GetMargins(const SimpleSectionDescription& pages) const {
  std::int32_t left = ToLayoutUnits(pages.GetLeftMargin()), right = ToLayoutUnits(pages.GetRightMargin());
  // The swap keeps the sum of both margins, so the column widths from the constructor stay right
  // on odd and even pages alike.
  if (pages.HasMirroredMargins() && DisplayPageNum() % 2 == 0) std::swap(left, right);
  return {left, ToLayoutUnits(pages.GetTopMargin()), right, ToLayoutUnits(pages.GetBottomMargin())};
}

// Only whoever begins a page does this: a continuous section finds it done.
void MutableSection::StartPage(const PaginationCtx& request, ResultBox& result) {
  m_has_started_page = true;
  m_is_page_full = false;
  m_margins = GetMargins(request.core->GetDescription()->GetSectionDescription(&m_section));
  m_top = m_margins.up;
  m_bottom = m_page_size.y - m_margins.down;
  request.core->GetFloats().StartPage(m_page_size);
  // The header goes first, as it may lower m_top, from which the room of the footer is counted.
  // The text end is set after both, so that it starts from the final top.
  if (const DocumentSection* header = HeaderForPageNum()) PlaceHeader(*header, request, result);
  if (const DocumentSection* footer = FooterForPageNum()) PlaceFooter(*footer, request, result);
  m_text_end = m_top;
}

void MutableSection::AlignText(const PaginationCtx& request, ResultBox& result) {
  const ContentAlignment alignment = m_section.GetVerticalAlignment();
  if (alignment == AlignmentBegin || IsFollowedOnPage()) return;
  // A trial shows how far the text reaches. With the bottom at 28800 and the text ending at 20800
  // the room is 8000: the middle lowers the top by 4000, the remaining alignments by all 8000.
  const std::int32_t room = std::max(m_bottom - TryColumns(m_bottom, request, result).text_end, 0);
  m_top += alignment == AlignmentMiddle ? room / 2 : room;
  m_text_end = m_top;
}

void MutableSection::PlaceHeader(const DocumentSection& header, const PaginationCtx& request,
                                 ResultBox& result) {
  const PerSide<std::int32_t> margins =
      GetMargins(request.core->GetDescription()->GetSectionDescription(&header));
  PaginationCtx part = request;
  part.position = {margins.left, margins.up};
  part.room.extents = {0, 0, m_page_size.x - margins.left - margins.right,
                       m_bottom - s_min_text_height - margins.up};
  m_top = std::max(m_top, margins.up + PlaceAll(header, part, m_margins, result));
}

void MutableSection::PlaceFooter(const DocumentSection& footer, const PaginationCtx& request,
                                 ResultBox& result) {
  const PerSide<std::int32_t> margins =
      GetMargins(request.core->GetDescription()->GetSectionDescription(&footer));
  const std::int32_t bottom = m_page_size.y - margins.down;
  PaginationCtx part = request;
  part.position = {margins.left, m_top + s_min_text_height};
  part.room.extents = {0, 0, m_page_size.x - margins.left - margins.right, bottom - part.position.y};

  // It ends at its margin, so its height must be known first.
  ResultBox trial = result.OpenChild();
  // On a page 31680 high with a footer margin of 1440, a height of 2400 puts the footer at 27840,
  // and a text bottom of 28800 rises to that. PlaceAll builds its content anew from the model, so
  // the trial uses nothing up.
  const std::int32_t height = PlaceAll(footer, part, m_margins, trial);
  trial.DiscardContent();
  part.position.y = bottom - height;
  m_bottom = std::min(m_bottom, part.position.y);
  // A tall footer widens the margin that its floats stand in.
  PerSide<std::int32_t> widened = m_margins;
  widened.down = m_page_size.y - m_bottom;
  PlaceAll(footer, part, widened, result);
}

// Returns the height. Breaks do nothing here, and what doesn't fit is cut off.
std::int32_t MutableSection::PlaceAll(const DocumentSection& content, PaginationCtx request,
                                      const PerSide<std::int32_t>& page_margins, ResultBox& result) const {
  // The force flag holds for the first round alone. A round that takes nothing ends the loop,
  // which would otherwise offer the same rest forever.
  request.SetFlags(RequestFlags(eForceFirst) | eRepeatFloats);
  iMutableElement* rest = &MakeContent(content.Children(), request);
  std::int32_t height = 0;
  while (rest) {
    request.room.extents.down = std::max(request.room.extents.down, 0);
    request.core->GetFloats().PlaceWithFloats(*rest, request, request.room.Height(), page_margins, result);
    const Shape& shape = result.GetShape();
    const std::int32_t length = shape.Height() + shape.margins.up + shape.margins.down;
    rest = result.HasOverstackNext() ? result.TakeOverstackNext() : nullptr;
    // It is no part of the body, and doesn't count as progress there.
    if (result.ResetTaken() == 0) rest = nullptr;
    height += length;
    request.position.y += length;
    request.room.extents.down -= length;
    request.SetFlags(eForceFirst, false);
  }
  return height;
}

PaginationCtx MutableSection::GetColumnRequest(const PaginationCtx& request, const TextColumn& column,
                                               std::int32_t bottom) const {
  PaginationCtx column_request = request.GetNested();
  column_request.position = {m_margins.left + column.start, m_top};
  column_request.room = {{0, 0, column.width, std::max(bottom - m_top, 0)}, {}};
  return column_request;
}

// Returns whether all of the section is placed.
bool MutableSection::PlaceColumns(const PaginationCtx& request, ResultBox& result) {
  ColumnEnds ends = BalanceColumns(request, result);
  // Floats found late change where the text of earlier columns can stand. The lengths measured
  // before no longer hold, so the columns are balanced again before the real run.
  if (FindLateFloats(ends, request, result)) ends = BalanceColumns(request, result);
  if (FillColumns(request, ends, result) > 0) return true;
  // Floats that leave no room on a page of its own would do so on every page.
  const bool is_stuck = result.GetTaken() == 0 && request.flags_along.vertical.Has(eForceFirst) &&
                        request.core->GetFloats().HasObstacles();
  if (!is_stuck) return false;
  PaginationCtx anywhere = request;
  anywhere.SetFlags(eIgnoreFloats);
  return FillColumns(anywhere, {}, result) > 0;
}

// Where a section follows on the same page, the columns above it are equally long.
MutableSection::ColumnEnds MutableSection::BalanceColumns(const PaginationCtx& request, ResultBox& result) {
  const bool is_balanced = m_columns.size() > 1 && IsFollowedOnPage();
  // The first trial has the full height. If even that leaves something for the next page, the
  // count is 0 and the columns are simply filled to the bottom.
  std::size_t count = is_balanced ? TryColumns(m_bottom, request, result).column_count : 0;
  if (count == 0) return {};
  constexpr std::int32_t precision = 20;
  std::int32_t least = m_top, enough = m_bottom;
  // Halves the range while keeping two rules: at `enough` all the text fits and takes `count`
  // columns, and `least` is the top or a bottom where it didn't fit. It stops within 20 units,
  // half a point; a range of 25920 takes 11 trials.
  while (enough - least > precision) {
    const std::int32_t middle = least + (enough - least) / 2;
    const std::size_t needed = TryColumns(middle, request, result).column_count;
    (needed > 0 ? enough : least) = middle;
    if (needed > 0) count = needed;
  }
  // In the last one, the space below the text must fit too.
  return {count - 1, enough};
}

bool MutableSection::IsFollowedOnPage() const {
  const auto* const next = ConstNext() ? ConstNext()->As<DocumentSection>() : nullptr;
  return next && next->GetPageBreakType() == eBreakContinuous;
}

// What FillColumns would do if no column went further down.
MutableSection::Trial MutableSection::TryColumns(std::int32_t bottom, const PaginationCtx& request,
                                                 ResultBox& result) {
  Trial outcome;
  request.core->GetFloats().Rehearse([&] {
    outcome = FillForTrial({m_columns.size(), bottom}, request, result);
  });
  return outcome;
}

bool MutableSection::FindLateFloats(const ColumnEnds& ends, const PaginationCtx& request, ResultBox& result) {
  // A single column has none before it to reach into, and without floats the trial would find
  // nothing.
  if (m_columns.size() == 1 || !request.core->HasFloats()) return false;
  return request.core->GetFloats().FindLateFloats([&] { FillForTrial(ends, request, result); });
}

// Only the floats notice.
MutableSection::Trial MutableSection::FillForTrial(const ColumnEnds& ends, const PaginationCtx& request,
                                                   ResultBox& result) {
  // These are the four members that FillColumns changes; if it comes to change another, that one
  // must be saved and restored here too. The content is cloned so that the real run still finds
  // its own unplaced. The text end must be read before the old state returns.
  const auto state = std::tuple(mp_content, m_text_end, m_is_page_full, m_goes_on);
  mp_content = &mp_content->CloneMutablePart(request);
  ResultBox trial = result.OpenChild();
  Trial outcome;
  outcome.column_count = FillColumns(request, ends, trial);
  outcome.text_end = m_text_end;
  trial.DiscardContent();
  std::tie(mp_content, m_text_end, m_is_page_full, m_goes_on) = state;
  return outcome;
}

std::size_t MutableSection::FillColumns(const PaginationCtx& request, const ColumnEnds& ends,
                                        ResultBox& result) {
  for (std::size_t i = 0; i < m_columns.size(); ++i) {
    PaginationCtx column_request =
        GetColumnRequest(request, m_columns[i], i < ends.count ? ends.bottom : m_bottom);
    // This carries over from the column before, and also from the previous page, since StartPage
    // leaves m_goes_on alone.
    column_request.flags_along.vertical.Set(eGoesOn, m_goes_on);
    request.core->GetFloats().PlaceWithFloats(*mp_content, column_request, std::max(m_bottom - m_top, 0),
                                              m_margins, result);
    const Shape& shape = result.GetShape();
    // The longest column counts, because a continuous section that follows begins below all of
    // them.
    m_text_end = std::max(m_text_end, m_top + shape.Height() + shape.margins.up + shape.margins.down);

    const ResultFlags flags = result.Flags();
    // Set before the return, since a following continuous section reads m_is_page_full even when
    // all is placed here. After a page break the remaining columns stay empty; otherwise the rest
    // goes on in the next column.
    m_is_page_full = flags.Has(ePageBreak);
    m_goes_on = !m_is_page_full;
    if (!result.HasOverstackNext()) return i + 1;
    mp_content = result.TakeOverstackNext();
    if (m_is_page_full) return 0;
  }
  return 0;
}

// From the page's origin, in front of the text.
void MutableSection::DrawPageBorder(const PaginationCtx& request, ResultBox& result) const {
  const SimpleBoxBorder* const borders = m_section.GetBorders();
  if (!borders) return;
  const Rect& area = request.core->RefPosition(GetBorderedRefPos(m_section.GetBorderedArea()));
  ContentBlock& block = result.Block();
  // The border is drawn from the origin of its area, and the opposite move afterwards puts the
  // block back where it was.
  block.MoveBy(area.x, area.y);
  borders->Draw({0, 0, area.width, area.height}, block, block.GetBackground());
  block.MoveBy(-area.x, -area.y);
}

}  // namespace flx::Layout
