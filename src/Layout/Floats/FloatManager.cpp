/*
 * Lays out text around the floats of a page by repeated attempts. Text reports its rectangles
 * through the filter while floats register as obstacles; when an obstacle lands on text already
 * set, or leaves rows that have text, m_must_retry asks for another attempt on a fresh clone.
 * Obstacles outlive the attempt, so the next one minds them from its start. StartPage has to come
 * before anything is placed on a page, and drawings reach the result only from the attempt that is
 * kept.
 */
#include "Layout/Floats/FloatManager.h"

#include <algorithm>
#include <optional>
#include <utility>

#include "Layout/Engine/MutableElement.h"
#include "Layout/Engine/ResultBox.h"
#include "Layout/Floats/BoundingPolyFinder.h"
#include "Layout/Floats/FloatFilteringBuffer.h"

namespace flx::Layout {

namespace {

// The block of the source is still open.
void CopyOutcome(ResultBox& source, ResultBox& result) {
  result.Flags() = source.Flags();
  result.SetPlaced(source.Prev(), source.Next());
  result.GetShape() = source.GetShape();
  // The result is used again for each attempt, so an overstack from the last one has to go first.
  if (result.HasOverstackNext()) result.TakeOverstackNext();
  if (source.HasOverstackNext()) result.SetOverstackNext(*source.TakeOverstackNext());
}

}  // namespace

struct FloatManager::Obstacle {
  enum class State {
    // It was foretold, or came in an earlier attempt. Text minds it, but it goes missing unless it comes.
    e_awaited,
    // In the present attempt.
    e_come,
    // In a column that is done.
    e_settled,
    // It didn't come, and isn't there.
    e_missing
  };

  BoundingPolyFinder outline;
  PerSide<std::int32_t> distances;
  Point position;
  // What it covers there, with the distances.
  Rect area;

  State state = State::e_awaited;
  // Where it was at the end of earlier attempts. None where it was missing.
  std::vector<std::optional<Point>> old_positions;
  // Whether it stays where it is, whatever becomes of its text.
  bool is_pinned = false;
  // What was told before the text around it had its place, and how far that was off.
  std::optional<Point> expected;
  // Added to later forecasts. Told at y 100 but placed at 120, it is 20, and a new forecast of 110
  // puts the float at 130.
  Point correction;
};

FloatManager::FloatManager(PaginationContextCore& core)
    : m_core(core),
      mp_text(std::make_unique<ContentBufferSink>()),
      mp_filter(std::make_unique<FloatFilteringBuffer>(core, FloatFilteringBuffer::e_text, *mp_text)) {}

FloatManager::~FloatManager() = default;

void FloatManager::StartPage(Point page_size) {
  m_core.SetPageSize(page_size);
  // Merging leaves behind ids that are already there, hence the clear.
  m_earlier_floats.merge(m_page.drawn_floats);
  m_page.drawn_floats.clear();
  m_page.postponed_floats.clear();
  m_page.obstacles.clear();
  m_page.is_raster_stale = false;
  m_page.raster.Reset(page_size);
  m_page.obstacle_areas.Reset(page_size);
  m_text_areas.Reset(page_size);
  BeginAttempt();
}

// Throws away the text and drawings of the last attempt but keeps its obstacles. Settled ones
// belong to finished columns and missing ones stay missing, so only those that came are awaited
// again.
void FloatManager::BeginAttempt() {
  for (auto& [id, obstacle] : m_page.obstacles) {
    if (obstacle.state == Obstacle::State::e_come) obstacle.state = Obstacle::State::e_awaited;
  }
  for (std::vector<Drawing>& layer : m_layers) layer.clear();
  mp_text->GetStream().clear();
  mp_filter->ResetPosition();
  m_content_areas.Reset(m_core.GetPageSize());
  m_has_new_obstacles = m_must_retry = false;
}

void FloatManager::PlaceWithFloats(iMutableElement& element, const PaginationCtx& request,
                                   std::int32_t column_height, const PerSide<std::int32_t>& page_margins,
                                   ResultBox& result) {
  SetRefPositions(request, column_height, page_margins);
  // Without floats one pass is enough, and the content goes straight into the result without the
  // filter.
  if (!m_core.HasFloats()) {
    ResultBox text = result.OpenChild();
    element.PlaceContent(request, text);
    for (const Direction d : {eRightDir, eDownDir}) {
      text.PlaceAt(d, request.position[d] + BeginOffset(d, request.room, text.GetShape()));
    }
    CopyOutcome(text, result);
    result.AddChild(text);
    return;
  }

  const bool minds_floats = !request.flags_along.vertical.Has(eIgnoreFloats);
  iMutableElement* attempt = &element;
  for (int retries = 0;; ++retries) {
    const bool can_retry = minds_floats && retries < s_max_retries;
    // Layout uses up the working copy, so the spare is cloned before the attempt. The last
    // permitted attempt needs none.
    iMutableElement* const spare = can_retry ? &attempt->CloneMutablePart(request) : nullptr;
    BeginAttempt();
    const std::uint64_t taken = PlaceOnce(*attempt, request, result);
    // The attempt after s_max_retries retries is kept even if it asks for one more, so the loop
    // always ends.
    if (!m_must_retry || !can_retry) {
      // Only the attempt that is kept counts as progress.
      result.CountTaken(taken);
      break;
    }
    PinReturningObstacles();
    attempt = spare;
  }
  for (auto& [id, obstacle] : m_page.obstacles) {
    if (obstacle.state == Obstacle::State::e_come) obstacle.state = Obstacle::State::e_settled;
  }
  // The content areas are emptied with each attempt; these gather the text of all columns for
  // FindLateFloats.
  for (const Rect& text : m_content_areas.GetAreas()) m_text_areas.Insert(text);
  // The order of these three is the order of painting.
  FlushLayer(eBehindText, result.Block());
  result.Block().AddElements(mp_text->GetStream());
  FlushLayer(eInFrontOfText, result.Block());
}

// The text goes to the filter as soon as its place is known, so what comes later minds its floats at once.
// Returns how much it took from the document.
std::uint64_t FloatManager::PlaceOnce(iMutableElement& element, const PaginationCtx& request,
                                      ResultBox& result) {
  ResultBox text = result.OpenChild();
  ContentBlock& block = text.Block();
  block.SetBaseStream(*mp_filter);
  block.SetMaxTarget(ContentBlock::eBaseStream);
  Point origin = request.position;
  // The shape isn't known before the layout, so the offset is worked out with an empty one.
  for (const Direction d : {eRightDir, eDownDir}) origin[d] += BeginOffset(d, request.room, {});
  text.SetPreMove(origin);
  block.SetPreMove(origin);

  element.PlaceContent(request, text);
  CopyOutcome(text, result);
  // Set after CopyOutcome, so the result doesn't get this flag.
  text.Flags().Set(eNoBoundingBox);
  text.FinalizeContent(true);
  text.Release();
  mp_filter->Finish();
  // Floats can still arrive until the text is released, so only now is it certain which ones
  // didn't come.
  DropMissingObstacles();
  return text.GetTaken();
}

// Only m_page is put back. The layers, the recorded text and m_text_areas keep what the rehearsal
// left in them.
void FloatManager::Rehearse(const std::function<void()>& layout) {
  PageState before = m_page;
  layout();
  m_page = std::move(before);
}

// Finds floats that end up under text of the page, such as that of a column already done. They are
// pinned as obstacles from the start, and a second rehearsal shows which of them still come; the
// others are postponed. True means that the page's state has changed.
bool FloatManager::FindLateFloats(const std::function<void()>& layout) {
  std::vector<std::pair<std::uint32_t, Obstacle>> late_floats;
  m_text_areas.Reset(m_core.GetPageSize());
  Rehearse([&] {
    layout();
    FloatRaster own_area;
    own_area.Reset(m_core.GetPageSize());
    for (const auto& [id, obstacle] : m_page.obstacles) {
      // Drawn without distances into a scratch raster, as only the bounds of the float itself
      // matter here.
      const Rect area = obstacle.outline.DrawPoly(obstacle.position, {}, own_area);
      if (obstacle.state != Obstacle::State::e_missing && m_text_areas.Intersects(area))
        late_floats.emplace_back(id, obstacle);
    }
  });
  if (late_floats.empty()) return false;
  for (auto& [id, obstacle] : late_floats) {
    obstacle.is_pinned = true;
    m_page.obstacles.insert_or_assign(id, std::move(obstacle));
  }
  // The obstacles were put in without being drawn.
  m_page.is_raster_stale = true;

  // The text that makes room for them can push their own to the next page.
  Rehearse([&] {
    layout();
    std::erase_if(late_floats, [&](const auto& late_float) { return HasFloat(late_float.first); });
  });
  for (const auto& [id, obstacle] : late_floats) {
    m_page.obstacles.erase(id);
    m_page.postponed_floats.insert(id);
  }
  m_page.is_raster_stale = true;
  return true;
}

void FloatManager::SetRefPositions(const PaginationCtx& request, std::int32_t column_height,
                                   const PerSide<std::int32_t>& page_margins) {
  const Point page = m_core.GetPageSize();
  const auto& [left, top, right, bottom] = page_margins;
  const Rect left_margin = {0, 0, left, page.y};
  const Rect right_margin = {page.x - right, 0, right, page.y};
  const bool is_odd = m_core.GetDisplayedPageNum() % 2 != 0;
  m_core.SetRefPosition(InternalRefPos::ePage, {0, 0, page.x, page.y});
  m_core.SetRefPosition(InternalRefPos::eColumn,
                        {request.position.x, request.position.y, request.room.Width(), column_height});
  // Taken from the room, which can differ from the column height used above.
  m_column_bottom = request.position.y + request.room.Height();
  m_core.SetRefPosition(InternalRefPos::eContent, {left, top, page.x - left - right, page.y - top - bottom});
  m_core.SetRefPosition(InternalRefPos::eLeftMargin, left_margin);
  m_core.SetRefPosition(InternalRefPos::eRightMargin, right_margin);
  m_core.SetRefPosition(InternalRefPos::eTopMargin, {0, 0, page.x, top});
  m_core.SetRefPosition(InternalRefPos::eBottomMargin, {0, page.y - bottom, page.x, bottom});
  // The inner margin is the left one on odd pages and the right one on even pages, going by the
  // displayed number.
  m_core.SetRefPosition(InternalRefPos::eInnerMargin, is_odd ? left_margin : right_margin);
  m_core.SetRefPosition(InternalRefPos::eOuterMargin, is_odd ? right_margin : left_margin);
}

void FloatManager::ExpectFloat(std::uint32_t id, std::span<const StreamUnit> outline, Point position,
                               const PerSide<std::int32_t>& distances) {
  const auto [entry, is_new] = m_page.obstacles.try_emplace(id);
  Obstacle& obstacle = entry->second;
  obstacle.expected = position;
  if (is_new) {
    // A new obstacle starts as awaited and is drawn at once, so text minds it before the float
    // itself comes.
    AddObstacle(obstacle, outline, position, distances);
  } else if (obstacle.state != Obstacle::State::e_missing) {
    MoveObstacle(obstacle, position + obstacle.correction);
  }
}

Point FloatManager::RegisterFloat(std::uint32_t id, std::span<const StreamUnit> outline, Point position,
                                  const PerSide<std::int32_t>& distances, const PerAxis<bool>& may_move) {
  const auto [entry, is_new] = m_page.obstacles.try_emplace(id);
  Obstacle& obstacle = entry->second;
  // Has to be read before the state changes below, which would hide that the float was missing.
  const bool is_there = !is_new && obstacle.state != Obstacle::State::e_missing;
  if (obstacle.state != Obstacle::State::e_settled) obstacle.state = Obstacle::State::e_come;
  if (!is_there) {
    AddObstacle(obstacle, outline, position, distances);
  } else {
    // On an axis where it may not move, the float keeps the place it already has.
    if (!may_move.horizontal) position.x = obstacle.position.x;
    if (!may_move.vertical) position.y = obstacle.position.y;
    if (obstacle.expected) obstacle.correction = position - *obstacle.expected;
    MoveObstacle(obstacle, position);
  }
  // Can differ from the position asked for, since a pinned obstacle doesn't move.
  return obstacle.position;
}

void FloatManager::AddObstacle(Obstacle& obstacle, std::span<const StreamUnit> outline, Point position,
                               const PerSide<std::int32_t>& distances) {
  obstacle.outline = BoundingPolyFinder(outline);
  obstacle.position = position;
  obstacle.distances = distances;
  // Lines may have been measured before this float was known, so from now on AddContentRect checks
  // each rectangle.
  m_has_new_obstacles = true;
  DrawPoly(obstacle);
}

void FloatManager::MoveObstacle(Obstacle& obstacle, Point position) {
  if (obstacle.is_pinned || position == obstacle.position) return;
  // Works on the area still stored from the old place, which the next redraw replaces.
  LeavePlace(obstacle);
  m_has_new_obstacles = true;
  obstacle.position = position;
  // Redrawing waits until the raster is needed, so several moves cost one redraw.
  m_page.is_raster_stale = true;
}

// Lines beside it may have made room for it.
void FloatManager::LeavePlace(const Obstacle& obstacle) {
  // Takes the full page width, since text beside a float doesn't overlap it. For an area from y
  // 300 to 400, any text in those rows asks for a retry.
  const Rect rows = {0, obstacle.area.y, m_core.GetPageSize().x, obstacle.area.height};
  m_must_retry = m_must_retry || m_content_areas.Intersects(rows);
}

void FloatManager::UpdateRaster() {
  // The flag is cleared first, because DrawPoly can get back here through
  // HasFloatRasterIntersection and would otherwise start over.
  if (!std::exchange(m_page.is_raster_stale, false)) return;
  m_page.raster.Reset(m_core.GetPageSize());
  m_page.obstacle_areas.Reset(m_core.GetPageSize());
  for (auto& [id, obstacle] : m_page.obstacles) {
    if (obstacle.state != Obstacle::State::e_missing) DrawPoly(obstacle);
  }
}

// A line that didn't fit the page has taken its floats along.
void FloatManager::DropMissingObstacles() {
  for (auto& [id, obstacle] : m_page.obstacles) {
    if (obstacle.state != Obstacle::State::e_awaited || obstacle.is_pinned) continue;
    LeavePlace(obstacle);
    // What it has kept off the page may fit now.
    m_must_retry = m_must_retry || !obstacle.old_positions.empty();
    obstacle.state = Obstacle::State::e_missing;
    m_page.is_raster_stale = true;
  }
  // Done now rather than later, since redrawing can itself ask for a retry and PlaceWithFloats
  // tests that next.
  UpdateRaster();
}

// Some floats push their own anchor away, and would come back to it for ever.
void FloatManager::PinReturningObstacles() {
  for (auto& [id, obstacle] : m_page.obstacles) {
    const bool is_missing = obstacle.state == Obstacle::State::e_missing;
    const auto place = is_missing ? std::nullopt : std::optional(obstacle.position);
    std::vector<std::optional<Point>>& places = obstacle.old_positions;
    // Staying where it was is no return, so only a real change is compared with the history.
    if (!places.empty() && places.back() == place) continue;
    // After y 100 and then 150, a return to 100 is found in the list and pins the float there.
    // Being missing counts as a place too.
    obstacle.is_pinned = std::find(places.begin(), places.end(), place) != places.end();
    places.push_back(place);
  }
}

void FloatManager::DrawPoly(Obstacle& obstacle) {
  const Rect area = obstacle.outline.DrawPoly(obstacle.position, obstacle.distances, m_page.raster);
  obstacle.area = area;
  m_page.obstacle_areas.Insert(area);
  // The bounding areas sort out most cases cheaply; the raster then decides, as text may stand
  // inside the bounds without touching the outline.
  if (m_must_retry || !m_content_areas.Intersects(area)) return;
  const std::span<const Rect> content = m_content_areas.GetAreas();
  m_must_retry = std::any_of(content.begin(), content.end(), [&](const Rect& rect) {
    return AreaQuadtree::Overlap(rect, area) && HasFloatRasterIntersection(rect);
  });
}

void FloatManager::AddContentRect(const Rect& rect) {
  if (rect.width <= 0 || rect.height <= 0) return;
  m_content_areas.Insert(rect);
  // Obstacles known since the start of the attempt need no check here, only those that came or
  // moved during it.
  if (m_has_new_obstacles && !m_must_retry) m_must_retry = HasFloatRasterIntersection(rect);
}

bool FloatManager::HasFloatRasterIntersection(const Rect& rect) {
  UpdateRaster();
  if (!m_page.obstacle_areas.Intersects(rect)) return false;
  const std::vector<FloatRaster::Run> free = m_page.raster.GetFreeRuns(rect);
  // The rectangle is clear only if one free run covers its whole width. For x 50 and width 100
  // that is {50, 150}; {50, 120}, two runs or none mean that a float is in the way.
  return free.size() != 1 || free.front() != FloatRaster::Run{rect.x, rect.x + rect.width};
}

std::vector<FloatManager::Span> FloatManager::GetFreeSpans(const Rect& rect) {
  UpdateRaster();
  std::vector<Span> spans;
  for (const FloatRaster::Run& run : m_page.raster.GetFreeRuns(rect)) {
    // Turns start and end into start and width, so the run {50, 120} becomes {50, 70}.
    spans.push_back({run.start, run.end - run.start});
  }
  return spans;
}

iContentHandler& FloatManager::GetSink(Layer layer, std::int32_t z_order, std::uint32_t id) {
  std::vector<Drawing>& drawings = m_layers[layer - eBehindText];
  // A drawing without an order of its own takes that of the one before, and so stays right behind
  // it after the stable sort.
  if (z_order == 0 && !drawings.empty()) z_order = drawings.back().z_order;
  drawings.push_back({z_order, id, std::make_unique<ContentBufferSink>()});
  // The sink is held by pointer, so this reference survives further drawings in the layer. It ends
  // when the layer is flushed or a new attempt begins.
  return *drawings.back().content;
}

void FloatManager::FlushLayer(Layer layer, iContentHandler& handler) {
  std::vector<Drawing>& drawings = m_layers[layer - eBehindText];
  std::stable_sort(drawings.begin(), drawings.end(),
                   [](const Drawing& a, const Drawing& b) { return a.z_order < b.z_order; });
  for (const Drawing& drawing : drawings) {
    handler.AddElements(drawing.content->GetStream());
    // Floats count as drawn only here, so those of a discarded attempt never do.
    if (drawing.id != s_no_float) m_page.drawn_floats.insert(drawing.id);
  }
  drawings.clear();
}

}  // namespace flx::Layout
