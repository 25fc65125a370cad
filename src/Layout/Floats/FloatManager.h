#pragma once
#include <array>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "Layout/Base/Units.h"

namespace flx::Layout {
class ContentBufferSink;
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

  // Lays out one column, or a header or footer. The request has the column's place and size on the page, and
  // the result is open at the page's origin. The text goes there, between the layers.
  //
  // Floats can make more than one attempt necessary, each with a copy of the element. The result names the
  // copy that counts, and the caller goes on with that one or with the overstack element.
  void PlaceWithFloats(iMutableElement& element, const PaginationCtx& request,
                       const PerSide<std::int32_t>& page_margins, ResultBox& result);

  // Keeps text away from the outline, widened by the distances. Returns the float's place: that of an earlier
  // attempt, but for the axes on which it may move.
  Point RegisterFloat(std::uint32_t id, std::span<const StreamUnit> outline, Point position,
                      const PerSide<std::int32_t>& distances, const PerAxis<bool>& may_move);
  // Where a float draws itself, from the page's origin, to which it must return. Within a layer the order is
  // by `z_order`; at 0 it goes with the one before.
  iContentHandler& GetSink(Layer layer, std::int32_t z_order, std::uint32_t id = s_no_float);
  // Whether the float is on a page that is finished.
  bool HasFloat(std::uint32_t id) const;

  // Whether floats cover any of the rectangle, or which parts of its width they leave free from top to
  // bottom.
  bool HasFloatRasterIntersection(const Rect& rect) const;
  std::vector<Span> GetFreeSpans(const Rect& rect) const;

private:
  struct Drawing {
    std::int32_t z_order;
    std::unique_ptr<ContentBufferSink> content;
  };

  void SetRefPositions(const PaginationCtx& request, const PerSide<std::int32_t>& page_margins);
  void FlushLayer(Layer layer, iContentHandler& handler);

  PaginationContextCore& m_core;
  std::array<std::vector<Drawing>, 2> m_layers;
};

}  // namespace flx::Layout
