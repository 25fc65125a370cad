/*
 * Paints the surroundings of a job's pages and inverts the pixels under marks. The background goes
 * down first, then each page's frame, shadow and paper, every box cut to the job's clips, so that
 * pixels outside them keep what they show. Marks are mapped to pixels, rasterized as polygons and
 * inverted clip by clip, so the old colours need not be stored to take a mark away.
 */
#include "PDF/View/Drawing/CanvasPainter.h"

#include "PDF/Render/BitInverter.h"
#include "PDF/Render/PDFAGG/Coverage/ClipStack.h"
#include "PDF/Render/PDFAGG/Coverage/Rasterizer.h"
#include "PDF/Render/PDFAGG/Pixels/CheckerboardPixFmt.h"
#include "PDF/Render/PDFAGG/Pixels/SurfaceBuffer.h"
#include "PDF/View/Drawing/RenderJob.h"

namespace flx::PDF {

namespace {

class BackdropPainter {
public:
  explicit BackdropPainter(const RenderJob& job) : m_job(job), m_style(job.style), m_clips(job.GetClips()) {}

  void Paint() const {
    if (!m_job.is_bare_page) Fill(m_job.target.Box(), m_style.background);
    for (const JobPage& page : m_job.pages) {
      if (m_style.has_frames && !m_job.is_bare_page) PaintFrame(page.paper);
      m_style.is_transparent ? FillWithCheckerboard(page.paper) : Fill(page.paper, m_style.paper);
    }
  }

private:
  // Paper from 10 to 20 on both axes gets frame lines in columns and rows 9 and 20, and the shadow
  // in column and row 21. All of it lies outside the paper, which is filled afterwards.
  void PaintFrame(const IntBox& paper) const {
    const int left = paper.x1 - 1, top = paper.y1 - 1, right = paper.x2 + 1, bottom = paper.y2 + 1;
    Fill({left, top, right, paper.y1}, m_style.frame);
    Fill({left, paper.y2, right, bottom}, m_style.frame);
    Fill({left, top, paper.x1, bottom}, m_style.frame);
    Fill({paper.x2, top, right, bottom}, m_style.frame);
    Fill({left, bottom, right + 1, bottom + 1}, m_style.shadow);
    Fill({right, top, right + 1, bottom}, m_style.shadow);
  }

  void Fill(const IntBox& box, const CanvasStyle::Color& color) const {
    // The style's colours start with red, the target's pixels with blue.
    const std::uint8_t pixel[] = {color[2], color[1], color[0], color[3]};
    for (const IntBox& clip : m_clips) {
      const IntBox visible = Intersection(box, clip);
      if (!visible.IsEmpty()) FillPixels(m_job.target, visible, pixel);
    }
  }

  // The squares are fixed to the canvas, so that they move with the pages.
  void FillWithCheckerboard(const IntBox& box) const {
    const CheckerboardPixFmt squares(m_job.target, true, -m_job.area.x1, -m_job.area.y1);
    for (const IntBox& clip : m_clips) {
      const IntBox visible = Intersection(box, clip);
      for (int y = visible.y1; y < visible.y2; ++y) squares.copy_hline(visible.x1, y, visible.Width(), {});
    }
  }

  const RenderJob& m_job;
  const CanvasStyle& m_style;
  const std::vector<IntBox> m_clips;
};

void InvertShape(const BitInverter& inverter, ICoverage& shape, const IntBox& clip) {
  // The same shape is walked once for each clip.
  shape.Rewind();
  for (CoverRow row; shape.NextRow(clip.y1, row) && row.y < clip.y2;) {
    for (const Span& whole : row.spans) {
      const Span span = CutToColumns(whole, clip);
      for (int i = 0; i < span.len; ++i) {
        // A span has a cover for each pixel or one for them all. Any cover but zero inverts the
        // whole pixel, because a partial blend could not be undone by repeating it.
        if (span.covers ? span.covers[i] : span.cover)
          inverter.Invert({span.x + i, row.y, span.x + i + 1, row.y + 1});
      }
    }
  }
}

}  // namespace

void PaintPageBackdrops(const RenderJob& job) { BackdropPainter(job).Paint(); }

void InvertQuads(const Surface& canvas, std::span<const IntBox> clips, std::span<const QuadPoint> quads,
                 const Common::Matrix2D& to_pixels) {
  // Cutting a slanted edge moves it a little, and a mark must cover the same pixels after a scroll.
  Rect reach = ToRect(canvas.Box());
  reach.Inflate(4096);
  const BitInverter inverter(canvas);
  Rasterizer shape;
  // A copy, since its corners are mapped in place.
  for (QuadPoint quad : quads) {
    for (Common::Point& corner : quad) to_pixels.Map(corner.x, corner.y);
    if (!GetQuadBBox(quad).Meets(ToRect(canvas.Box()))) continue;
    shape.Reset(reach);
    shape.AddPolygon(quad);
    for (const IntBox& clip : clips) InvertShape(inverter, shape, clip);
  }
}

}  // namespace flx::PDF
