#pragma once
#include <atomic>
#include <functional>
#include <optional>
#include <span>
#include <vector>

#include "Common/Geometry/Matrix2D.h"
#include "PDF/Base/Rect.h"
#include "PDF/Render/PDFAGG/Pixels/Surface.h"

namespace flx::PDF {

// After a scroll only the edges of a buffer need drawing: how many pixels at each.
struct EdgeStrips {
  double left = 0, top = 0, right = 0, bottom = 0;

  // They don't overlap.
  std::vector<IntBox> GetBoxes(int width, int height) const;
};

// How the border of a link is drawn, in the units of the page.
struct RectBorder {
  double width = 1;
  bool is_underline = false;
  std::span<const double> dashes;
};

enum class OutputMode {
  // Over what the output holds.
  e_direct,
  // The same, for drawing that follows a job which another thread may be watching.
  e_direct_locked,
  // On transparency in a buffer of the engine's own, which is laid over the page colour at the end.
  e_composited
};

// What the engine is to draw, and where.
struct RenderRequest {
  // Gray, BGR or inks, with alpha; premultiplied.
  Surface output;
  OutputMode mode = OutputMode::e_direct;
  // Of the engine's own buffer: 4 or 5.
  int internal_pix_bytes = 4;
  // From the content's space to pixels.
  Common::Matrix2D device_matrix = {};
  // In the content's space.
  Rect area = {};
  std::optional<EdgeStrips> strips = {};
  std::optional<IntBox> pixel_clip = {};
  // Any thread may set it. May be null.
  const std::atomic<bool>* cancel = nullptr;
  // Called again and again on the drawing thread, at moments when the output can be read. May be null.
  const std::function<void()>* between_elements = nullptr;
  // The last job's picture will do, if it was composited, finished, and went to the same output.
  bool reuse = false;
  // False promises that the content uses no blend mode, which spares most groups their buffers.
  bool may_blend = true;
  // One of many jobs for a page, which share what its functions may take.
  bool continues_page = false;

  // The pixels that the job may change.
  IntBox GetPixelBox() const;
};

}  // namespace flx::PDF
