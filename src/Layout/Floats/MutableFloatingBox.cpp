#include "Layout/Floats/MutableFloatingBox.h"

#include <algorithm>
#include <vector>

#include "Common/Numbers.h"
#include "Layout/Base/RunInfo.h"
#include "Layout/Engine/MutableElementGroup.h"
#include "Layout/Engine/ResultBox.h"
#include "Layout/Floats/FloatFilteringBuffer.h"
#include "Layout/Floats/FloatManager.h"
#include "Layout/Model/SimpleFloatingBox.h"
#include "Layout/Stream/BBoxFindingStream.h"

namespace flx::Layout {
namespace {

// Margins are strips along the sides of the page, so what they mean depends on the axis.
InternalRefPos GetRangeRefPos(PageArea range, Direction d) {
  const bool is_horizontal = IsHorizontal(d);
  switch (range) {
    case PageArea::Page:
      return InternalRefPos::ePage;
    case PageArea::Content:
      return InternalRefPos::eContent;
    case PageArea::Column:
      return InternalRefPos::eColumn;
    case PageArea::Line:
    case PageArea::LastElement:
      return InternalRefPos::eCharacter;
    case PageArea::Paragraph:
      return InternalRefPos::eParagraph;
    case PageArea::LeadingMargin:
      return is_horizontal ? InternalRefPos::eLeftMargin : InternalRefPos::eTopMargin;
    case PageArea::TrailingMargin:
      return is_horizontal ? InternalRefPos::eRightMargin : InternalRefPos::eBottomMargin;
    case PageArea::InnerMargin:
      return is_horizontal ? InternalRefPos::eInnerMargin : InternalRefPos::eTopMargin;
    case PageArea::OuterMargin:
      return is_horizontal ? InternalRefPos::eOuterMargin : InternalRefPos::eBottomMargin;
    default:
      return InternalRefPos::ePage;
  }
}

// Whether its height on the page depends on where its paragraph stands.
bool MovesWithText(const SimpleFloatingBox& box) {
  const InternalRefPos anchor = GetRangeRefPos(box.GetVerticalRange(), eDownDir);
  return anchor == InternalRefPos::eParagraph || anchor == InternalRefPos::eCharacter;
}

// Content without a width of its own gets that of the text around it.
std::int32_t GetOfferedWidth(const SimpleFloatingBox& box, const PaginationContextCore& core) {
  const InternalRefPos area = GetRangeRefPos(box.GetHorizontalRange(), eRightDir);
  const bool is_text = area == InternalRefPos::eContent || area == InternalRefPos::eColumn ||
                       area == InternalRefPos::eParagraph;
  return core.RefPosition(is_text ? area : InternalRefPos::ePage).width;
}

// Where the origin of the content stands, along one axis. `start` and `size` are those of its bounds.
std::int32_t AlignOrigin(const Rect& area, Direction d, ContentAlignment alignment, std::int32_t start,
                         std::int32_t size) {
  const std::int32_t area_start = IsHorizontal(d) ? area.x : area.y;
  const std::int32_t area_size = IsHorizontal(d) ? area.width : area.height;
  if (alignment == AlignmentMiddle) return area_start + (area_size - size) / 2 - start;
  if (alignment == AlignmentEnd) return area_start + area_size - size - start;
  return area_start;
}

Point FindPlace(const SimpleFloatingBox& box, PaginationContextCore& core, const Rect& bounds) {
  const PaginationCtx context(core);
  const Rect& columns = core.RefPosition(GetRangeRefPos(box.GetHorizontalRange(), eRightDir));
  const Rect& rows = core.RefPosition(GetRangeRefPos(box.GetVerticalRange(), eDownDir));
  Point place = {AlignOrigin(columns, eRightDir, context.ResolveAlignment(box.GetHorizontalAlignment()),
                             bounds.x, bounds.width),
                 AlignOrigin(rows, eDownDir, context.ResolveAlignment(box.GetVerticalAlignment()), bounds.y,
                             bounds.height)};
  // What is too wide for its cell doesn't leave the paper.
  const bool is_in_cell = box.GetHorizontalRange() == PageArea::Paragraph;
  if (is_in_cell && place.x + bounds.x < 0) place.x = columns.x - bounds.x;
  return {CutLength(place.x + box.GetXPosition() + Common::Round(box.GetXRelativeOffset() * columns.width)),
          CutLength(place.y + box.GetYPosition() + Common::Round(box.GetYRelativeOffset() * rows.height))};
}

ContentBufferSink RecordPolygon(const SimplePolygon& polygon, Point origin) {
  ContentBufferSink outline;
  outline.SetFillColor(s_black);
  Point pen;
  for (const Point vertex : polygon.GetVertices()) {
    const Point step = origin + vertex - pen;
    if (pen == Point() && &vertex == polygon.GetVertices().data()) {
      outline.MoveBy(step.x, step.y);
    } else {
      outline.LineBy(step.x, step.y);
    }
    pen += step;
  }
  outline.ClosePath();
  return outline;
}

// Whether text runs closely round the drawing, and not round the rectangle that holds it.
bool FollowsOutline(const SimpleFloatingBox& box) {
  const SpaceFillingMode mode = box.GetSpaceFillingMode();
  return mode == eSpaceFillingThrough || mode == eSpaceFillingTight;
}

// What a float tells about itself before and when it gets its place.
class FloatOutline {
public:
  FloatOutline(const SimpleFloatingBox& box, PaginationContextCore& core, std::span<const StreamUnit> content)
      : m_box(box), m_core(core), m_units(content) {
    const Rect bounds = ComputeElementsBBox(content);
    m_place = FindPlace(box, core, bounds);
    m_area = bounds.MovedBy(m_place);
    if (!box.GetBoundingPolygon().GetVertices().empty()) {
      m_polygon = RecordPolygon(box.GetBoundingPolygon(), bounds.Origin());
      m_units = m_polygon.GetStream();
    } else if (!FollowsOutline(box)) {
      m_polygon.AddBoundingBox(bounds);
      m_units = m_polygon.GetStream();
    }
    for (const Direction side : s_all_sides) m_distances[side] = box.GetExtraOuterPadding(side);
    if (box.GetSpaceFillingMode() == eSpaceFillingTopAndBottom) ClearSides();
    if (box.GetVerticalRange() == PageArea::Paragraph) {
      // The text before its paragraph mustn't move, or the float would move with it.
      const std::int32_t gap = m_area.y - core.RefPosition(InternalRefPos::eParagraph).y;
      if (gap >= 0) m_distances.up = std::min(m_distances.up, gap);
      // What no text minds can go up, as far as it has to.
      const std::int32_t overhang = GetBottom() - core.GetPageSize().y;
      if (!IsObstacle() && overhang > 0) m_place.y -= std::min(overhang, std::max(m_area.y, 0));
    }
  }

  // How far it reaches below the given height, if it wouldn't with its paragraph at the top of a column.
  std::int32_t GetOverhang(std::int32_t bottom) const {
    if (!IsObstacle() || !MovesWithText(m_box)) return 0;
    const InternalRefPos anchor = GetRangeRefPos(m_box.GetVerticalRange(), eDownDir);
    const std::int32_t length = GetBottom() - m_core.RefPosition(anchor).y;
    if (length > m_core.RefPosition(InternalRefPos::eColumn).height) return 0;
    return std::max(GetBottom() - bottom, 0);
  }
  // Whether no text can stand beside it.
  bool FillsColumn() const {
    if (m_box.GetSpaceFillingMode() == eSpaceFillingTopAndBottom) return true;
    const Rect& column = m_core.RefPosition(InternalRefPos::eColumn);
    return m_area.x - m_distances.left <= column.x &&
           m_area.x + m_area.width + m_distances.right >= column.x + column.width;
  }
  // Cells are as high as the floats that their text runs round.
  void ReachDown() const {
    std::int32_t& bottom = m_core.GetFloats().BottomInCell();
    if (IsObstacle() && MovesWithText(m_box)) bottom = std::max(bottom, GetBottom() + m_distances.down);
  }
  void Expect() const {
    if (!IsObstacle() || m_box.IsAnchoredToLastElement()) return;
    m_core.GetFloats().ExpectFloat(m_box.GetId(), m_units, m_place, m_distances);
  }
  // Returns the place of the content's origin.
  Point Register() const {
    if (!IsObstacle()) return m_place;
    const PerAxis<bool> may_move = {m_box.GetHorizontalRange() != PageArea::LastElement,
                                    m_box.GetVerticalRange() != PageArea::LastElement};
    return m_core.GetFloats().RegisterFloat(m_box.GetId(), m_units, m_place, m_distances, may_move);
  }

private:
  std::int32_t GetBottom() const { return m_area.y + m_area.height; }
  bool IsObstacle() const { return m_box.GetSpaceFillingMode() != eSpaceFillingNone; }
  // Keeps text away from both sides. That of other columns and cells can stay, unless the float reaches
  // there.
  void ClearSides() {
    constexpr std::int32_t column_gap = 360;
    const Rect& text = m_core.RefPosition(InternalRefPos::eParagraph);
    const std::int32_t left = m_area.x - text.x;
    const std::int32_t right = text.x + text.width - (m_area.x + m_area.width);
    const bool is_inside = std::min(left, right) >= -column_gap;
    const std::int32_t everything = m_core.GetPageSize().x;
    m_distances.left = is_inside ? std::max(left, 0) : everything;
    m_distances.right = is_inside ? std::max(right, 0) : everything;
  }

  const SimpleFloatingBox& m_box;
  PaginationContextCore& m_core;
  std::span<const StreamUnit> m_units;
  ContentBufferSink m_polygon;
  Point m_place;
  // What the content covers there.
  Rect m_area;
  PerSide<std::int32_t> m_distances;
};

bool IsInLine(const PaginationCtx& request) { return request.flags_along.horizontal.Has(eInLine); }

// What follows a float in the flow is the paragraph that it belongs to.
void SetParagraphArea(const PaginationCtx& request, ResultBox& result) {
  const Rect area = {0, 0, request.room.extents.left + request.room.extents.right, 0};
  const Point origin = {BeginOffset(eRightDir, request.room, {}), BeginOffset(eDownDir, request.room, {})};
  request.core->SetRefPosition(InternalRefPos::eParagraph, area.MovedBy(request.position + origin));
  result.Block().AddRefPosition(InternalRefPos::eParagraph, area);
}

// How much too low the float would reach here, though not on the next page.
std::int32_t GetOverhang(const FloatOutline& outline, std::uint32_t id, const PaginationCtx& request) {
  if (request.flags_along.vertical.HasAny(RequestFlags(eForce) | eForceFirst | eRepeatFloats)) return 0;
  if (request.core->GetFloats().IsPostponed(id)) return 1;
  if (!IsInLine(request)) return outline.GetOverhang(request.position.y + request.room.extents.down);
  // What text runs beside may reach into the margin.
  if (!outline.FillsColumn()) return outline.GetOverhang(request.core->GetPageSize().y);
  return outline.GetOverhang(request.core->GetFloats().GetColumnBottom());
}

}  // namespace

iMutableElement* SimpleFloatingBox::AsMutable(iMutableElement* prev, const PaginationCtx& context) const {
  const iConstElement* const child = Children();
  iMutableElement* content = nullptr;
  if (child && child->GetType() == eFixedContentElement) {
    content = child->AsMutable(nullptr, context);  // a drawing is placed by its own origin
  } else if (child) {
    content = &context.Make<MutableElementGroup>(MutableElementGroup::Series(), child);
  }
  return &MakeWorkingCopy<MutableFloatingBox>(*this, prev, context, *this, content);
}

const SimpleFloatingBox& MutableFloatingBox::FromStreamId(std::uint64_t id) {
  return *reinterpret_cast<const SimpleFloatingBox*>(id);
}

MutableFloatingBox& MutableFloatingBox::Clone(const PaginationCtx& context) const {
  iMutableElement* const content = mp_content ? &mp_content->CloneMutablePart(context) : nullptr;
  return context.Make<MutableFloatingBox>(m_box, content, m_is_in_flow);
}

void MutableFloatingBox::PlaceContent(const PaginationCtx& request, ResultBox& result) {
  const FloatManager& floats = request.core->GetFloats();
  m_is_in_flow = m_is_in_flow || (!IsInLine(request) && floats.IsTooLong(m_box.GetId()));
  if (!m_is_in_flow) {
    result.SetPlaced(this, ConstNext());
    result.Flags() = eInvisible;
    result.CountTaken(1);
    const bool is_drawn = floats.HasFloat(m_box.GetId()) && !request.flags_along.vertical.Has(eRepeatFloats);
    if (mp_content && !is_drawn) PlaceFloat(request, result);
  }
  if (m_is_in_flow) PlaceInFlow(request, result);
}

// Changes to the flow if the content is too long for a page.
void MutableFloatingBox::PlaceFloat(const PaginationCtx& request, ResultBox& result) {
  PaginationContextCore& core = *request.core;
  const bool is_in_line = IsInLine(request);
  if (!is_in_line) SetParagraphArea(request, result);

  // Lines lay out a float anew when they have to.
  iMutableElement* const spare = is_in_line ? nullptr : &mp_content->CloneMutablePart(request);
  ResultBox content = result.OpenChild();
  const Rect paragraph_area = core.RefPosition(InternalRefPos::eParagraph);
  const Rect character_area = core.RefPosition(InternalRefPos::eCharacter);
  mp_content->PlaceContent(GetInnerRequest(request), content);
  core.SetRefPosition(InternalRefPos::eParagraph, paragraph_area);
  core.SetRefPosition(InternalRefPos::eCharacter, character_area);
  if (content.HasOverstackNext()) {
    const bool is_known = core.GetFloats().IsTooLong(m_box.GetId());
    core.GetFloats().SetTooLong(m_box.GetId());
    if (!is_in_line) {
      m_is_in_flow = true;
      mp_content = spare;
      return;
    }
    if (!is_known) {
      core.GetRunInfo().GetSink().AddMessage("A floating box is longer than a page and was cut", 3, __LINE__,
                                             __FILE__);
    }
  }
  if (FollowsOutline(m_box)) content.Flags().Set(eNoBoundingBox);
  for (const Direction d : {eRightDir, eDownDir}) content.PlaceAt(d, 0);
  content.FinalizeContent(true);
  std::vector<StreamUnit> units;
  CollectBlockUnits(core.GetStream(), content.Block().GetHandle(), units);

  if (!request.flags_along.vertical.Has(eIgnoreFloats)) {
    // Its place is mostly known already, and then the lines to come needn't be laid out again.
    const FloatOutline outline(m_box, core, units);
    if (const std::int32_t overhang = GetOverhang(outline, m_box.GetId(), request); overhang > 0) {
      mp_content = spare;
      result.SetCannotPlace({0, overhang});
      result.Flags().Set(eTakesParagraph, m_box.GetVerticalRange() == PageArea::Paragraph);
      result.SetPlaced(this, this);
      return;
    }
    outline.ReachDown();
    outline.Expect();
  }
  result.Block().AddObstructingElements(reinterpret_cast<std::uint64_t>(&m_box), units);
}

PaginationCtx MutableFloatingBox::GetInnerRequest(const PaginationCtx& request) const {
  PaginationCtx inner = request.GetNested();
  inner.position = {};
  // What no column can hold goes on in the next one, if it can.
  const bool is_in_column = !IsInLine(request) && MovesWithText(m_box);
  const std::int32_t height = is_in_column ? request.core->RefPosition(InternalRefPos::eColumn).height
                                           : request.core->GetPageSize().y;
  inner.room = {{0, 0, GetOfferedWidth(m_box, *request.core), height}, {}};
  inner.flags_along = {};
  inner.SetFlags(RequestFlags(eForce) | eIgnoreFloats);
  inner.SetFlags(eRepeatFloats, request.flags_along.vertical.Has(eRepeatFloats));
  return inner;
}

void MutableFloatingBox::PlaceInFlow(const PaginationCtx& request, ResultBox& result) {
  mp_content->PlaceContent(request.GetNested(), result);
  if (result.HasOverstackNext()) {
    mp_content = result.TakeOverstackNext();
    result.SetOverstackNext(*this);
  }
  const bool fits = !result.Flags().Has(eCannotPlace);
  result.SetPlaced(this, fits ? ConstNext() : this);
}

void InsertFloatingContent(const SimpleFloatingBox& box, PaginationContextCore& core,
                           std::span<const StreamUnit> content) {
  const Point place = FloatOutline(box, core, content).Register();
  const FloatManager::Layer layer =
      box.IsBehindText() ? FloatManager::eBehindText : FloatManager::eInFrontOfText;
  iContentHandler& sink = core.GetFloats().GetSink(layer, box.GetZHeight(), box.GetId());

  // The content can have floats of its own, and these refer to its paragraphs.
  constexpr InternalRefPos changing[] = {InternalRefPos::eParagraph, InternalRefPos::eCharacter,
                                         InternalRefPos::eParentBox};
  std::vector<Rect> outer;
  for (const InternalRefPos type : changing) outer.push_back(core.RefPosition(type));
  FloatFilteringBuffer drawing(core, FloatFilteringBuffer::e_float, sink);
  drawing.MoveBy(place.x, place.y);
  drawing.AddElements(content);
  drawing.Finish();
  for (std::size_t i = 0; i < outer.size(); ++i) core.SetRefPosition(changing[i], outer[i]);
}

}  // namespace flx::Layout
