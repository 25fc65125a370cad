#pragma once
#include <atomic>
#include <map>
#include <mutex>
#include <optional>
#include <vector>

#include "Common/Memory/AlignedBuffer.h"
#include "PDF/Base/QuadPoint.h"
#include "PDF/View/Drawing/RenderJob.h"

namespace flx::PDF {

// By page number, in each page's space.
using PageMarks = std::map<int, std::vector<QuadPoint>>;

// The picture of a view that isn't tiled. It knows which of its pixels are finished, so that after a scroll
// only the others are drawn, and it keeps the marks of the selection on them.
//
// All but SetMarks, EndPass and GetPixels are for the view's thread, while the render thread is idle.
class ViewBuffer {
public:
  // Null before the first pass.
  const std::uint8_t* GetPixels() const { return mp_painted; }
  // The next pass draws everything.
  void Invalidate() { m_finished = {}; }
  // Drops the pixels and the marks.
  void Release();

  // Becomes the job's target, narrows the job to what has to be drawn, and paints the backdrops of that. When
  // only a box of the view has changed, the rest is kept if it is finished.
  void BeginPass(RenderJob& job, const std::optional<IntBox>& changed);
  void EndPass(bool cancelled);

  // Shows these in place of the last: at once, or at the end of a pass that is running. From any thread.
  void SetMarks(PageMarks marks);

private:
  void Resize(int width, int height);
  void MoveTo(const IntBox& area);
  void ShowWantedMarks();
  void Invert(const PageMarks& marks, const std::vector<IntBox>& clips) const;

  AlignedBuffer<16> m_memory;
  std::atomic<const std::uint8_t*> mp_painted = nullptr;
  // Both in canvas pixels.
  IntBox m_area, m_finished;

  // The selection display mutex. It guards what follows, and the pixels between passes.
  std::mutex m_mutex;
  Surface m_surface;
  std::vector<JobPage> m_pages;
  // What the running pass draws, and so has no marks yet.
  std::optional<std::vector<IntBox>> m_open_clips;
  PageMarks m_shown_marks;
  std::optional<PageMarks> m_wanted_marks;
};

}  // namespace flx::PDF
