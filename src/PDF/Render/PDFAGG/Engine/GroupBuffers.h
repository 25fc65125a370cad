#pragma once
#include <atomic>
#include <cstdint>

#include "PDF/Render/PDFAGG/Pixels/PaintState.h"
#include "PDF/Render/PDFAGG/Pixels/SeparationPlane.h"
#include "PDF/Render/PDFAGG/Spans/BitmapSpans.h"

namespace flx::PDF {

// The buffers of one transparency group. They span the whole clip, but only the box around what is painted is
// ever cleared, copied or read: most groups hold one small object.
class GroupBuffers final : private IPaintListener {
public:
  struct Layout {
    // On the page, which here is whatever the group is composited onto.
    IntBox box;
    int pix_bytes = 4;
    bool isolated = false, knockout = false;
  };

  static std::uint64_t SizeOf(const Layout& layout, const PaintState& page);
  // The memory has that size, and may hold anything. So it may once the flag, which may be null, is set.
  GroupBuffers(const Layout& layout, const PaintState& page, std::uint8_t* memory,
               const std::atomic<bool>* cancel);

  // For drawing the group's content.
  const PaintState& GetPaintState() const { return m_paint; }

  // The rest is for compositing, in the page's coordinates.
  IntBox GetPaintedBox() const { return m_painted.Shifted(m_box.x1, m_box.y1); }
  // Leaves the group's own colours and alpha in the painted box, in the page's layout. Call it once.
  BufferCopySpanGenerator Finish();
  // Empty unless a knockout group needs it.
  ShapeWindow GetShape() const;

private:
  void WillPaint(const IntBox& box) override;
  void Prepare(const IntBox& box);
  void PrepareRow(const IntBox& row);
  void RemoveBackdrop(const Surface& result) const;
  Surface GetPlane(std::uint8_t* bytes) const;
  Surface GetResult() const;

  const IntBox m_box;
  const bool m_isolated;
  const Surface m_page;
  IPaintListener* const mp_page_listener;
  const std::atomic<bool>* const mp_cancel;
  PaintState m_paint;
  SeparationPlanes m_planes;
  // Only for a group whose pixels have another layout than the page's.
  Surface m_converted;
  IntBox m_painted;
};

}  // namespace flx::PDF
