// The engine's jobs: setting up the surface that they draw into, and handing the picture over.
#include <algorithm>

#include "Common/Exception.h"
#include "Common/Geometry/PointMath.h"
#include "Common/ScopeExit.h"
#include "PDF/Content/Element.h"
#include "PDF/Render/PDFAGG/DrawingPrices.h"
#include "PDF/Render/PDFAGG/Engine/RenderScopes.h"
#include "PDF/Render/PDFAGG/Engine/RenderState.h"
#include "PDF/Render/PDFAGG/Pixels/FlattenTracker.h"
#include "PDF/Render/PDFAGG/Pixels/OutputConverter.h"

namespace flx::PDF {

namespace {

// The floor of the limit that SetOutputBuffer sets: 268,435,456 bytes, however small the output
// is.
constexpr std::uint64_t s_min_offscreen_limit = 256 << 20;
// More than this isn't kept from one job to the next.
constexpr std::uint64_t s_kept_offscreen_bytes = 64 << 20;

// Compares where the pixels lie and how they are laid out, not what they hold.
bool IsSameSurface(const Surface& a, const Surface& b) {
  return a.row0 == b.row0 && a.stride == b.stride && a.Box() == b.Box() && a.pix_bytes == b.pix_bytes;
}

// The caller's CMYK pixels hold ink, the engine's its complement.
bool DrawsIntoInk(const RenderRequest& request) {
  return request.mode != OutputMode::e_composited && request.output.pix_bytes == 5;
}

}  // namespace

// Runs a whole job. EndRender must follow each successful BeginRender, also after an exception, as
// it closes the output and turns complemented ink back.
void RenderPage::Render(IElementReader& reader, const RenderRequest& request) {
  if (!BeginRender(reader, request)) return;
  try {
    while (RenderNext()) {
    }
  } catch (...) {
    EndRender();
    throw;
  }
  EndRender();
}

bool RenderPage::BeginRender(IElementReader& reader, const RenderRequest& request) {
  // Reuse is tried first, because opening the output would discard the finished picture. False
  // means that there is nothing to draw, and EndRender isn't needed then.
  if (ReuseOutput(request) || !SetOutputBuffer(request)) return false;
  mp_reader = &reader;
  return true;
}

// Draws one element of the page's own level. False means that the elements have run out, the job
// was cancelled or the page's allowance is used up.
bool RenderPage::RenderNext() {
  Element* const element = NextElement(false);
  if (!element) return false;
  ContentAllowance &allowance = mp_shared->allowance, &page_allowance = mp_shared->page_allowance;
  const auto is_whole = [&] {
    return !allowance.IsUsedUp() && !page_allowance.IsUsedUp() && !mp_shared->image_allowance.IsUsedUp();
  };
  const bool was_whole = is_whole();
  allowance.AddRoomFor(element->GetContainerObj());
  page_allowance.AddRoomFor(element->GetContainerObj());
  // Elements inside forms take their own work and charge it to the other allowance in
  // ProcessElements, so only what they left is charged here. When that other allowance is used up,
  // the page's own elements still go on.
  page_allowance.Spend(ProcessElement(*element, mp_output->request.device_matrix, false));
  // Comparing before and after makes the message appear once, at the element that used up an
  // allowance.
  if (was_whole && !is_whole()) ReportError("The page takes too long to draw, and a part of it is left out");
  return !page_allowance.IsUsedUp();
}

void RenderPage::EndRender() {
  Output& out = *mp_output;
  const auto lock = LockOutput();
  // A second call finds the output closed and does nothing, so the ink isn't complemented twice.
  if (!std::exchange(out.is_open, false)) return;
  if (out.request.mode == OutputMode::e_composited) {
    // Only a picture that was neither cancelled nor cut short in its conversion may be reused
    // later.
    out.is_finished = !IsCancelled() && ConvertOutput(true, true);
  } else {
    // The spot planes are composited while the pixels still hold the engine's complement. Turning
    // them into ink comes last.
    out.planes.CompositeSpotPlanes(out.request.output);
    if (DrawsIntoInk(out.request)) ComplementColors(out.request.output, out.box);
  }
  if (!m_options.caching) mp_shared->glyphs.Clear();
  mp_reader = nullptr;
  mp_cancel = nullptr;
}

// Converts the finished picture of the last job again, with the present options, when the request
// names the same output surface. No element is read for it.
bool RenderPage::ReuseOutput(const RenderRequest& request) {
  if (!request.reuse || request.mode != OutputMode::e_composited) return false;
  Output& out = *mp_output;
  const auto lock = LockOutput();
  if (!out.is_finished || !out.internal.row0 || !IsSameSurface(request.output, out.request.output))
    return false;
  // The conversion reads the flag from the stored request, which would otherwise still be the one
  // of the earlier job.
  out.request.cancel = request.cancel;
  ConvertOutput(true, true);
  return true;
}

bool RenderPage::UpdateOutput(bool composite) {
  // A plain lock, since LockOutput would raise lock_wanted and cut short an interim conversion on
  // another thread.
  const std::lock_guard lock(mp_output->mutex);
  return mp_output->is_open && ConvertOutput(composite, false);
}

// The caller holds the output's mutex.
bool RenderPage::ConvertOutput(bool composite, bool is_final) {
  const Output& out = *mp_output;
  // Without an internal surface the job draws into the caller's pixels directly, and there is
  // nothing to convert.
  if (!out.internal.row0) return false;
  const OutputConversion conversion = {
      .composite = composite,
      .background = m_options.page_color,
      .transparency_grid = m_options.transparency_grid,
      .grid_x = m_options.grid_x,
      .grid_y = m_options.grid_y,
      // Planes are added while the job runs.
      .planes = is_final ? &out.planes : nullptr,
      .stop_flags = {out.request.cancel, is_final ? nullptr : &out.lock_wanted}};
  return ConvertPixelBuffer(out.internal, out.request.output, out.box, conversion);
}

// The raised flag makes an interim conversion that holds the mutex stop early, so the engine
// needn't wait for the whole picture. It is lowered once the lock is held, or the next interim
// conversion would stop as well.
std::unique_lock<std::mutex> RenderPage::LockOutput() {
  mp_output->lock_wanted = true;
  std::unique_lock lock(mp_output->mutex);
  mp_output->lock_wanted = false;
  return lock;
}

// The mutex isn't recursive: a thread that holds it through here must call Unlock before anything
// else that locks the output, such as UpdateOutput or EndRender.
void RenderPage::Lock() { mp_output->mutex.lock(); }
void RenderPage::Unlock() { mp_output->mutex.unlock(); }

bool RenderPage::SetOutputBuffer(const RenderRequest& request) {
  if (mp_shared->offscreen_bytes > s_kept_offscreen_bytes) ReleaseOffscreenMemory();
  ResetJobState();
  const Surface& output = request.output;
  // Sixteen times the output's size, with the floor above. A stride of 8,000 bytes and 6,000 rows
  // allow 768,000,000 bytes; 3,200 bytes and 600 rows would give 30,720,000, so the floor holds.
  // The stride's sign doesn't matter.
  mp_shared->max_offscreen_bytes =
      std::max<std::uint64_t>(s_min_offscreen_limit, 16 * std::abs(output.stride) * output.height);
  mp_shared->allowance = {};
  mp_shared->page_allowance = {};
  mp_shared->image_allowance = {};
  mp_shared->price_of_pixel = Prices::GetPriceOfPixel(output.width, output.height);
  if (!request.continues_page) mp_shared->functions.Reset();
  mp_shared->may_blend = request.may_blend && !m_options.no_blend_modes;
  mp_cancel = request.cancel;
  mp_shared->device_scale = Common::MeanStretch(request.device_matrix);
  m_text = {};
  // The first element raises this to 0.
  m_z_id = -1;
  m_painter.SetCancelFlag(mp_cancel);
  m_painter.SetStrips(request.strips ? request.strips->GetBoxes(output.width, output.height)
                                     : std::vector<IntBox>());
  // To the painter an empty list means no limit at all, so strips that yield no box must end the
  // job here instead of painting everything.
  const bool has_no_strip = request.strips && m_painter.strips().empty();
  // The clip is set before OpenOutput, which takes the box of the output from it. A job that ends
  // here hasn't touched the output yet.
  if (!SetPageClip(request) || has_no_strip) return false;

  mp_flatten_tracker.reset();
  if (m_options.flattening) {
    mp_flatten_tracker = std::make_unique<FlattenTracker>(
        output.width, output.height,
        FlattenTracker::Thresholds{m_options.flatten_overlap_count, m_options.flatten_overlap_ratio});
  }
  // The whole state is assigned anew, so nothing of the last job's paint remains.
  m_pixfmt.State() = {.surface = OpenOutput(request),
                      .overprint_sim = m_options.overprint_active,
                      .planes = &mp_output->planes,
                      .flatten_tracker = mp_flatten_tracker.get()};
  m_pixfmt.ResetColorData();
  return true;
}

bool RenderPage::SetPageClip(const RenderRequest& request) {
  mp_hinter->Reset();
  m_clip_stack.Reset(ToRect(request.GetPixelBox()));
  if (m_options.flattening) {
    m_z_page_box = request.area.Transform(request.device_matrix);
    // Flattening has to begin before the page's area narrows the clip.
    m_clip_stack.BeginFlattening(m_z_page_box);
  }
  return ClipToRect(request.area, request.device_matrix);
}

// Returns the surface to draw into.
Surface RenderPage::OpenOutput(const RenderRequest& request) {
  Output& out = *mp_output;
  const auto lock = LockOutput();
  out.request = request;
  // Kept for the whole job: EndRender must complement the very pixels that were complemented here.
  out.box = m_clip_stack.pixel_box();
  out.planes.Clear();
  out.internal = {};
  out.is_finished = false;
  if (request.mode == OutputMode::e_composited) {
    out.internal = out.internal_memory.MakeSurface(request.output.width, request.output.height,
                                                   request.internal_pix_bytes);
    ClearUnlessCancelled(out.internal, out.box);
  }
  if (DrawsIntoInk(request)) ComplementColors(request.output, out.box);
  // Set last and under the lock, so that UpdateOutput can't convert a surface that isn't set up.
  out.is_open = true;
  return out.internal.row0 ? out.internal : request.output;
}

// Touching a screenful of fresh memory takes longer than a cancel may.
void RenderPage::ClearUnlessCancelled(const Surface& surface, const IntBox& box) const {
  // Going row by row lets a cancelled job leave between two rows, with the rest uncleared.
  for (int y = box.y1; y < box.y2 && !IsCancelled(); ++y) ClearPixels(surface, {box.x1, y, box.x2, y + 1});
}

// Grows the buffer within a limit that all nested engines share. With 200 MB in total, of which
// this buffer has 50, a request for 80 is checked as 150 + 80 = 230 MB.
std::uint8_t* RenderPage::ReserveOffscreen(SurfaceBuffer& buffer, std::uint64_t num_bytes) {
  std::uint64_t& total_bytes = mp_shared->offscreen_bytes;
  if (num_bytes > buffer.GetCapacity()) {
    const std::uint64_t other_bytes = total_bytes - buffer.GetCapacity();
    FLX_CHECK(other_bytes + num_bytes <= mp_shared->max_offscreen_bytes, "Too many nested groups, masks or patterns");
    // The total is lowered before the allocation and raised after it, so a failed one isn't
    // counted.
    total_bytes = other_bytes;
    buffer.Reserve(num_bytes);
    total_bytes += num_bytes;
  }
  return buffer.Reserve(num_bytes);
}

Surface RenderPage::MakeOffscreen(SurfaceBuffer& buffer, const IntBox& box, int pix_bytes) {
  ReserveOffscreen(buffer, SurfaceBuffer::StrideOf(box.Width(), pix_bytes) * box.Height());
  return buffer.MakeSurface(box.Width(), box.Height(), pix_bytes);
}

// Draws the content of the level that the caller has opened on the reader into a surface of its
// own, by means of a child engine. The child is kept for the next time, and deeper levels use the
// child's own child.
void RenderPage::DrawOffscreen(const Offscreen& target, const Common::Matrix2D& device, const Rect* area) {
  // Declared first and so run last: the level ends after the hinter and the child's clip are
  // restored, and also when an exception passes.
  const Common::ScopeExit leave_level([this] { mp_reader->End(); });
  if (!mp_child) mp_child.reset(new RenderPage(*this));
  RenderPage& child = *mp_child;
  RenderOptions options = m_options;
  // The child has no flatten tracker, so its elements get no ids.
  options.flattening = false;
  options.thin_stroke = options.thin_stroke && target.is_group;
  options.overprint_active = target.paint.overprint_sim;
  child.SetOptions(options);
  child.mp_reader = mp_reader;
  child.mp_cancel = mp_cancel;
  child.m_painter.SetCancelFlag(mp_cancel);
  child.m_text = {};
  child.m_pixfmt.State() = target.paint;
  child.m_pixfmt.ResetColorData();
  child.m_clip_stack.Reset(ToRect(target.paint.surface.Box()));

  // The hinter is shared with the child, which draws in the surface's coordinates, so it has to
  // know where the surface lies.
  mp_hinter->PushOffset(target.x, target.y);
  target.is_group ? mp_hinter->PushClip() : mp_hinter->PushUnboundedClip();
  const Common::ScopeExit restore_hinter([this] {
    mp_hinter->PopClip();
    mp_hinter->PopOffset();
  });
  const ClipScope clip(child);
  // Moves the surface's corner to the origin: with a target at (100, 50), the device point (130,
  // 70) lands on (30, 20).
  const Common::Matrix2D to_surface = Common::Matrix2D(1, 0, 0, 1, -target.x, -target.y) * device;
  if (!area || child.ClipToRect(*area, to_surface)) child.ProcessElements(to_surface, true);
}

}  // namespace flx::PDF
