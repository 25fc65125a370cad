#pragma once
#include <atomic>
#include <mutex>

#include "PDF/Content/Read/ContentAllowance.h"
#include "PDF/Render/PDFAGG/Caches/GlyphCache.h"
#include "PDF/Render/PDFAGG/Caches/ImageStore.h"
#include "PDF/Render/PDFAGG/Engine/RenderPage.h"
#include "PDF/Render/PDFAGG/Hinting/PathHinter.h"
#include "PDF/Render/PDFAGG/Pixels/SeparationPlane.h"
#include "PDF/Render/PDFAGG/Pixels/SurfaceBuffer.h"
#include "PDF/Render/PDFAGG/Spans/FunctionAllowance.h"
#include "PDF/Shading/Shading.h"

// The parts of the engine that only its own files look into.
namespace flx::PDF {

// Where the root engine's jobs go.
struct RenderPage::Output {
  // Guards `request`, `internal` and `is_finished` against UpdateOutput, and the caller's pixels.
  std::mutex mutex;
  // Makes a conversion that only shows progress give way.
  std::atomic<bool> lock_wanted = false;

  RenderRequest request;
  IntBox box;
  SurfaceBuffer internal_memory{SurfaceBuffer::e_filled_whole};
  // Empty unless the last job was composited.
  Surface internal;
  SeparationPlanes planes;
  bool is_open = false;
  // The internal surface holds the whole picture.
  bool is_finished = false;
};

// What a root engine and its children have in common.
struct RenderPage::Shared {
  PathHinter hinter;
  GlyphCache glyphs;
  ImageStore images;
  // Pixels for a unit of the job's content.
  double device_scale = 1;
  // Of all offscreen buffers.
  std::uint64_t offscreen_bytes = 0, max_offscreen_bytes = 0;
  ContentAllowance allowance;
  // For what lies right on the page, which so is still seen when nested content is too much.
  ContentAllowance page_allowance;
  // For the samples of images, wherever they are drawn.
  ContentAllowance image_allowance;
  // In units of the allowances.
  double price_of_pixel = 0;
  FunctionAllowance functions;
  // The only one whose meshes are kept however large they are.
  Shading last_mesh_shading;
  bool may_blend = true;
};

// What a child engine draws into.
struct RenderPage::Offscreen {
  PaintState paint;
  // Where the surface lies on the parent's.
  int x = 0, y = 0;
  // A group is part of the page's picture; masks and cells are pictures of their own.
  bool is_group = false;
};

}  // namespace flx::PDF
