#pragma once
#include <array>
#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "Layout/Base/Units.h"
#include "Layout/Floats/AreaQuadtree.h"
#include "Layout/Floats/FloatRaster.h"

namespace flx::Layout {
class BoundingPolyFinder;
class ContentBufferSink;
class FloatFilteringBuffer;
class PaginationContextCore;
class PaginationCtx;
class ResultBox;
class iContentHandler;
class iMutableElement;
union StreamUnit;

// The floating boxes of the page that is being filled: where they keep text away, and what they draw. One for
// a whole pagination.
class FloatManager {
public:
  enum Layer { eBehindText = 1, eInFrontOfText = 2 };
  static constexpr std::uint32_t s_no_float = ~0u;
  // For each column. What is in the way of a float then stays there.
  static constexpr int s_max_retries = 8;

  // A stretch of a line, on the page.
  struct Span {
    std::int32_t start = 0, length = 0;
  };

  explicit FloatManager(PaginationContextCore& core);
  FloatManager(const FloatManager&) = delete;
  FloatManager& operator=(const FloatManager&) = delete;
  ~FloatManager();

  // Forgets the floats of the page before. Once for each page.
  void StartPage(Point page_size);

  // Lays out one column, or a header or footer. The request has its place on the page, and as much of its
  // height as is to be used. The result is open at the page's origin. The text goes there, between the
  // layers.
  //
  // Floats can make more than one attempt necessary, each with a copy of the element. The result names the
  // copy that counts, and the caller goes on with that one or with the overstack element.
  void PlaceWithFloats(iMutableElement& element, const PaginationCtx& request, std::int32_t column_height,
                       const PerSide<std::int32_t>& page_margins, ResultBox& result);
  // Forgets all floats that come up meanwhile: for columns that are laid out only to see how long they get.
  void Rehearse(const std::function<void()>& layout);
  // The same, for floats that come up in one column and lie on the text of those before it. When the columns
  // are laid out once more, text minds these from the beginning. Returns whether there are any.
  bool FindLateFloats(const std::function<void()>& layout);
  // Whether the float and its text must go to the next page, since there is no place for both on this one.
  bool IsPostponed(std::uint32_t id) const { return m_page.postponed_floats.count(id) > 0; }

  // Tells in advance where a float will probably be, so that the lines to come mind it already.
  void ExpectFloat(std::uint32_t id, std::span<const StreamUnit> outline, Point position,
                   const PerSide<std::int32_t>& distances);
  // Keeps text away from the outline, widened by the distances. Returns the float's place: that of an earlier
  // attempt, but for the axes on which it may move.
  Point RegisterFloat(std::uint32_t id, std::span<const StreamUnit> outline, Point position,
                      const PerSide<std::int32_t>& distances, const PerAxis<bool>& may_move);
  // Where a float draws itself, from the page's origin, to which it must return. Within a layer the order is
  // by `z_order`; at 0 it goes with the one before.
  iContentHandler& GetSink(Layer layer, std::int32_t z_order, std::uint32_t id = s_no_float);
  // Whether the float is drawn already, on this page or an earlier one.
  bool HasFloat(std::uint32_t id) const {
    return m_page.drawn_floats.count(id) > 0 || m_earlier_floats.count(id) > 0;
  }
  // Remembers which floats have turned out to be too long for a page, since finding that out takes time.
  bool IsTooLong(std::uint32_t id) const { return m_long_floats.count(id) > 0; }
  void SetTooLong(std::uint32_t id) { m_long_floats.insert(id); }
  // How far down the page the floats reach that stand in the cell which is being filled. Whoever fills one
  // sets this to 0, and back to what it was.
  std::int32_t& BottomInCell() { return m_bottom_in_cell; }
  // How far down the page the present column is to be used.
  std::int32_t GetColumnBottom() const { return m_column_bottom; }
  // Tells that text covers the rectangle. If a float has come since that was laid out, there is another
  // attempt.
  void AddContentRect(const Rect& rect);

  // Whether anything on the page keeps text away.
  bool HasObstacles() const { return !m_page.raster.IsEmpty(); }
  // Whether floats cover any of the rectangle, or which parts of its width they leave free from top to
  // bottom.
  bool HasFloatRasterIntersection(const Rect& rect);
  std::vector<Span> GetFreeSpans(const Rect& rect);
  // How far below the rectangle's top there is room again, if floats leave none. 0 where that isn't known.
  std::int32_t GetBlockedHeight(const Rect& rect) {
    UpdateRaster();
    return m_page.raster.GetBlockedHeight(rect);
  }

private:
  struct Obstacle;
  struct Drawing {
    std::int32_t z_order;
    std::uint32_t id;
    std::unique_ptr<ContentBufferSink> content;
  };
  // What the attempts and columns so far have made of the page. A rehearsal gives it back as it was.
  struct PageState {
    std::unordered_map<std::uint32_t, Obstacle> obstacles;
    // Where they keep text away, and the rectangles around that. Stale once a float has moved: before the
    // next look at them, both are drawn anew.
    FloatRaster raster;
    AreaQuadtree obstacle_areas;
    bool is_raster_stale = false;
    // The second ones go to the next page with their text.
    std::unordered_set<std::uint32_t> drawn_floats, postponed_floats;
  };

  void SetRefPositions(const PaginationCtx& request, std::int32_t column_height,
                       const PerSide<std::int32_t>& page_margins);
  std::uint64_t PlaceOnce(iMutableElement& element, const PaginationCtx& request, ResultBox& result);
  void BeginAttempt();
  void AddObstacle(Obstacle& obstacle, std::span<const StreamUnit> outline, Point position,
                   const PerSide<std::int32_t>& distances);
  void MoveObstacle(Obstacle& obstacle, Point position);
  void LeavePlace(const Obstacle& obstacle);
  void UpdateRaster();
  void DropMissingObstacles();
  void PinReturningObstacles();
  void DrawPoly(Obstacle& obstacle);
  void FlushLayer(Layer layer, iContentHandler& handler);

  PaginationContextCore& m_core;
  std::array<std::vector<Drawing>, 2> m_layers;
  // Those drawn on the pages before, and those too long for any page.
  std::unordered_set<std::uint32_t> m_earlier_floats, m_long_floats;
  PageState m_page;
  // The text of the columns that are done, also in a rehearsal.
  AreaQuadtree m_text_areas;
  std::int32_t m_bottom_in_cell = 0, m_column_bottom = 0;

  // Of the present attempt.
  std::unique_ptr<ContentBufferSink> mp_text;
  std::unique_ptr<FloatFilteringBuffer> mp_filter;
  AreaQuadtree m_content_areas;
  // Whether a float has come or moved, so that further text can be in its way.
  bool m_has_new_obstacles = false;
  // Whether text stands where a float is, or has made room for one that has left.
  bool m_must_retry = false;
};

}  // namespace flx::Layout
