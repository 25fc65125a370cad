/*
 * Keeps a view's picture between passes and reuses what a scroll leaves visible. BeginPass shifts
 * the finished pixels, limits the job to the rest and paints its backdrops; the render thread then
 * draws, and EndPass must follow to put the marks on the new pixels. Marks are inverted pixels, so
 * each must be applied exactly once and removed with the same quads and transforms.
 */
#include "PDF/View/Drawing/ViewBuffer.h"

#include <cstring>

#include "PDF/View/Drawing/CanvasPainter.h"

namespace flx::PDF {

namespace {

// Keeping fewer rows or columns than this isn't worth drawing in strips.
constexpr int s_min_kept_pixels = 20;

EdgeStrips GetStripsAround(const IntBox& inner, const IntBox& outer) {
  return {.left = 1.0 * inner.x1 - outer.x1,
          .top = 1.0 * inner.y1 - outer.y1,
          .right = 1.0 * outer.x2 - inner.x2,
          .bottom = 1.0 * outer.y2 - inner.y2};
}

}  // namespace

void ViewBuffer::Release() {
  const std::lock_guard lock(m_mutex);
  Resize(0, 0);
  m_pages.clear();
  m_shown_marks.clear();
  m_wanted_marks.reset();
}

void ViewBuffer::Resize(int width, int height) {
  // Cleared before allocating, so that nothing points to the old memory if that throws.
  mp_painted = nullptr;
  m_surface = {};
  m_finished = {};
  // Multiplied in 64 bits, as 30000 by 30000 pixels already take 3.6 billion bytes.
  m_memory.Allocate(std::uint64_t{4} * width * height);
  m_surface = {m_memory.Data(), std::ptrdiff_t{4} * width, width, height, 4};
}

void ViewBuffer::MoveTo(const IntBox& area) {
  const IntBox old_area = std::exchange(m_area, area);
  m_finished = Intersection(m_finished, area);
  if (area == old_area) return;
  if (m_finished.Width() <= s_min_kept_pixels || m_finished.Height() <= s_min_kept_pixels)
    return Invalidate();
  // When the view moves from rows 0-100 to 10-110, rows 10-100 are kept and go from buffer row 10
  // to row 0.
  const IntBox from = m_finished.Shifted(-old_area.x1, -old_area.y1),
               to = m_finished.Shifted(-area.x1, -area.y1);
  for (int i = 0; i < to.Height(); ++i) {
    // Moving up copies the top row first, moving down the bottom row, so no row is overwritten
    // before it is read.
    const int row = to.y1 <= from.y1 ? i : to.Height() - 1 - i;
    std::memmove(m_surface.Pixel(to.x1, to.y1 + row), m_surface.Pixel(from.x1, from.y1 + row),
                 std::size_t{4} * to.Width());
  }
}

void ViewBuffer::BeginPass(RenderJob& job, const std::optional<IntBox>& changed) {
  const std::lock_guard lock(m_mutex);
  if (job.area.Width() != m_surface.width || job.area.Height() != m_surface.height)
    Resize(job.area.Width(), job.area.Height());
  // A bare page is stretched to the area, so its old pixels can't be shifted into place.
  if (job.is_bare_page) Invalidate();
  MoveTo(job.area);
  if (changed) {
    // An unfinished picture is drawn whole instead. Either way nothing counts as finished until
    // the pass succeeds.
    if (m_finished == m_area) job.clip = changed;
    Invalidate();
  } else if (!m_finished.IsEmpty()) {
    job.strips = GetStripsAround(m_finished, m_area);
  }
  job.target = m_surface;
  job.paints_backdrops = false;
  PaintPageBackdrops(job);
  mp_painted = m_surface.row0;
  m_pages = job.pages;
  m_open_clips = job.GetClips();
}

void ViewBuffer::EndPass(bool cancelled) {
  const std::lock_guard lock(m_mutex);
  if (!cancelled) m_finished = m_area;
  // Kept pixels still carry their marks, so only the drawn clips get them. This comes before
  // ShowWantedMarks, which takes the old marks off the whole surface.
  Invert(m_shown_marks, *std::exchange(m_open_clips, std::nullopt));
  ShowWantedMarks();
}

void ViewBuffer::SetMarks(PageMarks marks) {
  const std::lock_guard lock(m_mutex);
  m_wanted_marks = std::move(marks);
  if (!m_open_clips) ShowWantedMarks();
}

void ViewBuffer::ShowWantedMarks() {
  if (!m_wanted_marks) return;
  // Inverting the old marks a second time removes them.
  Invert(m_shown_marks, {m_surface.Box()});
  m_shown_marks = *std::exchange(m_wanted_marks, std::nullopt);
  Invert(m_shown_marks, {m_surface.Box()});
}

void ViewBuffer::Invert(const PageMarks& marks, const std::vector<IntBox>& clips) const {
  for (const JobPage& page : m_pages) {
    const auto quads = marks.find(page.number);
    if (quads != marks.end()) InvertQuads(m_surface, clips, quads->second, page.to_pixels);
  }
}

}  // namespace flx::PDF
