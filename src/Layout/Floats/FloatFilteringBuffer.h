#pragma once
#include "Layout/Stream/PassThroughContentHandler.h"

namespace flx::Layout {
class PaginationContextCore;

// Stands between a layout and its recording, with the pen at the page's origin at first. Floats go from here
// to their layers, so none reaches the recording.
class FloatFilteringBuffer final : public PositionTrackingHandler {
public:
  // Text tells the float manager which parts of the page it covers, and the content of a float doesn't.
  enum Content { e_text, e_float };

  FloatFilteringBuffer(PaginationContextCore& core, Content content, iContentHandler& recording)
      : PositionTrackingHandler(recording), m_core(core), m_content(content) {}

  // Moves the pen back to the page's origin.
  void Finish();

  void AddBoundingBox(const Rect& box) override;
  // Keeps the rectangle's place on the page, for the floats that follow.
  void AddRefPosition(InternalRefPos reference_type, const Rect& rect) override;
  void AddObstructingElements(std::uint64_t id, std::span<const StreamUnit> units) override;

private:
  PaginationContextCore& m_core;
  const Content m_content;
};

}  // namespace flx::Layout
