#pragma once
#include <array>
#include <cstdint>
#include <functional>
#include <optional>
#include <vector>

#include "PDF/OCG/Context.h"
#include "PDF/Render/PDFAGG/RenderRequest.h"

namespace flx::PDF {
class PDFDoc;
class Viewport;

// What lies around and under the pages.
struct CanvasStyle {
  // Red, green, blue and alpha, premultiplied.
  using Color = std::array<std::uint8_t, 4>;

  Color background = {190, 190, 190, 255};
  Color paper = {255, 255, 255, 255};
  Color frame = {0, 0, 0, 255};
  Color shadow = {70, 70, 70, 255};
  // With a shadow.
  bool has_frames = true;
  // A checkerboard in place of the paper.
  bool is_transparent = false;
};

// A page in the pixels of a job.
struct JobPage {
  int number = 0;
  Common::Matrix2D to_pixels;
  // May reach beyond the job's pixels.
  IntBox paper;
};

// All that the render thread needs for one pass. It is a value: the view may change while it is drawn.
struct RenderJob {
  // The pages that show in a box of canvas pixels. The caller holds the document's lock.
  RenderJob(const Viewport& viewport, const IntBox& canvas_pixels, const CanvasStyle& canvas_style);

  // The boxes of the target that are drawn. They don't overlap.
  std::vector<IntBox> GetClips() const;

  PDFDoc* doc;
  // What the target shows of the canvas.
  IntBox area;
  CanvasStyle style;
  // The page fills the target, without annotations.
  bool is_bare_page;
  std::vector<JobPage> pages;
  // None for the document's default.
  std::optional<OCG::Context> layers;

  // BGRA, of the area's size, with its first row first. It must last until on_end.
  Surface target;
  // Each narrows what is drawn of the target.
  std::optional<EdgeStrips> strips;
  std::optional<IntBox> clip;
  // False when the maker of the job has called PaintPageBackdrops.
  bool paints_backdrops = true;

  // These run on the render thread, with no mutex held; any may be empty. What they throw is dropped.
  // First of all, also in a job that was cancelled already.
  std::function<void()> on_start;
  // Before the first page, if there is one; the document is locked for reading.
  std::function<void()> on_begin;
  // After RenderThread::RequestPartial: the target shows what has been drawn, and rests meanwhile.
  std::function<void()> on_partial;
  // Last of all; the document is unlocked.
  std::function<void(bool cancelled)> on_end;
};

}  // namespace flx::PDF
