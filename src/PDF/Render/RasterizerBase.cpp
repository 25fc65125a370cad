/*
 * Runs a page request in three steps: RastBegin checks it, chooses how to composite and opens the
 * page in the reader, RenderContent has the engine draw the elements, and RastFinish adds
 * annotations and converts the finished pixels. RunStep catches what each step throws, tells the
 * error callback and keeps the first failure for RethrowFailure. Without a job from the first step
 * the other two are left out, but a failure while drawing content doesn't stop the last. The
 * engine reads m_options, while m_page_options is used here and by the annotation pass.
 */
#include "PDF/Render/RasterizerBase.h"

#include <new>
#include <string>

#include "Common/Exception.h"
#include "Common/ScopeExit.h"
#include "PDF/Content/FormXObj.h"
#include "PDF/Content/Read/IElementReader.h"
#include "PDF/OCG/Context.h"
#include "PDF/PDFDocInfo.h"
#include "PDF/Render/AnnotationPass.h"
#include "PDF/Render/BitInverter.h"
#include "PDF/Render/GraphicsStateVisitor.h"
#include "PDF/Render/PDFAGG/Pixels/OutputConverter.h"
#include "PDF/Render/PDFAGG/Pixels/PixelMath.h"
#include "PDF/Render/PDFAGG/Pixels/ScreenInks.h"
#include "PDF/Render/PDFAGG/Pixels/SurfaceBuffer.h"
#include "PDF/Render/PDFRasterizer.h"
#include "SDF/Damage.h"
#include "SDF/DocImpl.h"
#include "SDF/Obj.h"
#include "SDF/SDFDoc.h"
#include "SDF/Values.h"

namespace flx::PDF {

namespace {

Surface ToSurface(const RasterRequest& request) {
  const std::ptrdiff_t stride =
      request.stride ? request.stride : std::ptrdiff_t{request.width} * request.num_comps;
  // With a negative stride the top row is the last in memory: for 3 rows and a stride of -100 it
  // starts at buffer + 200, and row 2 at the buffer's start.
  std::uint8_t* const row0 = stride < 0 ? request.buffer - (request.height - 1) * stride : request.buffer;
  return {row0, stride, request.width, request.height, request.num_comps};
}

// Relaxed is enough, as the flag only asks for a stop and doesn't publish other data.
bool IsSet(const std::atomic<bool>* flag) { return flag && flag->load(std::memory_order_relaxed); }

// The page's group has the same entries as a form's. One that is damaged has no say.
int GetInternalPixBytes(const Page& page, int default_bytes) {
  try {
    return FormXObj(page.GetSDFObj()).GetGroupColorSpaceType(default_bytes);
  } catch (const Common::Exception&) {
    return default_bytes;
  }
}

// Only the first version of PDF/X writes its conformance into the Info dictionary. All ask for an output
// intent.
bool IsPDFX(const SDF::SDFDoc& doc) {
  if (!PDFDocInfo(doc.GetTrailer()).GetPDFXConformance().IsEmpty()) return true;
  const SDF::Obj* const intents = SDF::FindArray(doc.GetRoot(), "OutputIntents");
  for (std::size_t i = 0; intents && i < intents->Size(); ++i) {
    const SDF::Obj* const intent = intents->GetAt(i);
    if (intent->IsDict() && SDF::IsNamed(intent->FindObj("S"), "GTS_PDFX")) return true;
  }
  return false;
}

// What the page's picture covers, which a clip narrows.
IntBox GetPostProcessBox(RenderRequest job, const RasterRequest& request) {
  if (!request.clip) return Intersection(job.output.Box(), request.pixel_clip.value_or(job.output.Box()));
  // The job was passed by value, so the caller's area stays as it is.
  job.area = *request.clip;
  return job.GetPixelBox();
}

}  // namespace

RasterizerBase::RasterizerBase() = default;
RasterizerBase::~RasterizerBase() = default;

// Keeps the first failure, since later ones may only follow from it, but reports each of them.
template <class Step>
void RasterizerBase::RunStep(Step step) {
  try {
    step();
  } catch (...) {
    if (!m_failure) m_failure = std::current_exception();
    ReportFailure(std::current_exception());
  }
}

void RasterizerBase::ReportError(const Common::Exception& error) const {
  if (!m_options.error_proc) return;
  std::string text;
  try {
    text = error.ToString();
  } catch (const std::bad_alloc&) {
    // Then the message alone has to do.
  }
  m_options.error_proc(text.empty() ? error.what() : text.c_str(), m_options.error_data);
}

// Rethrows to find the type. Errors of the library's own have a fuller text than what() gives, and
// something that isn't a std::exception still gets a message.
void RasterizerBase::ReportFailure(const std::exception_ptr& failure) const {
  try {
    std::rethrow_exception(failure);
  } catch (const Common::Exception& error) {
    ReportError(error);
  } catch (const std::exception& error) {
    if (m_options.error_proc) m_options.error_proc(error.what(), m_options.error_data);
  } catch (...) {
    if (m_options.error_proc) m_options.error_proc("Unknown error", m_options.error_data);
  }
}

void RasterizerBase::Rasterize(IPDFElementReader& reader, const Page& page, const RasterRequest& request) {
  // Stands outside the steps, so what it throws reaches the caller instead of the error callback.
  if (const SDF::SDFDoc* const doc = page.GetSDFObj()->GetDoc()) doc->GetImpl().RequireUnlocked();
  m_failure = nullptr;
  std::optional<RenderRequest> job;
  RunStep([&] { job = RastBegin(reader, page, request); });
  // Empty both when there is nothing to draw and when RastBegin has failed.
  if (!job) return;
  RunStep([&] {
    // Closes the page that RastBegin opened, also when drawing throws, before RastFinish uses the
    // same reader for annotations.
    const Common::ScopeExit end_page([&] {
      if (IsSet(request.cancel)) reader.EndAll();
      reader.End();
    });
    RenderContent(reader, *job, request.is_blank);
  });
  RunStep([&] { RastFinish(reader, page, *job, request); });
}

void RasterizerBase::RethrowFailure() const {
  if (m_failure) std::rethrow_exception(m_failure);
}

std::optional<RenderRequest> RasterizerBase::RastBegin(IPDFElementReader& reader, const Page& page,
                                                       const RasterRequest& request) {
  const int width = request.width, height = request.height, num_comps = request.num_comps;
  const std::uint8_t* const in_out_image_buffer = request.buffer;
  const ColorPostProcessMode m_post_process_mode = m_page_options.post_process_mode;
  FLX_CHECK(m_post_process_mode == PDFRasterizer::e_postprocess_none || num_comps == 4,
            "Rasterizer post process modes only supported for BGRA format");
  FLX_CHECK(num_comps == 4 || num_comps == 5, "The rasterizer supports only BGRA and CMYKA format.");
  FLX_CHECK_WITH_TEXT(
      Common::Exception, !in_out_image_buffer || (width > 0 && height > 0),
      "!in_out_image_buffer || width > 0 && height > 0",
      "Both the width and the height of the rasterizer's output image have to be greater than zero.");
  // A null buffer is no error: its size isn't checked and nothing is drawn.
  if (!in_out_image_buffer) return std::nullopt;
  RenderRequest job = {.output = ToSurface(request),
                       .device_matrix = request.device_matrix,
                       .area = page.GetBox(request.page_box),
                       .strips = request.strips,
                       .pixel_clip = request.pixel_clip,
                       .cancel = request.cancel,
                       .between_elements = request.between_elements,
                       .reuse = request.reuse};
  // Computed in 64 bits so that a large width can't overflow, and with the absolute value because
  // rows may run upwards. A width of 100 with 4 components needs at least 400 bytes.
  FLX_CHECK(std::abs(job.output.stride) >= std::int64_t{width} * num_comps,
            "The stride of the rasterizer's output image is less than the length of a row.");
  // The area is copied for the call because it also receives the result. If the clip misses the
  // page there is no job, but a blank buffer still has to get its colour.
  if (request.clip && !job.area.IntersectRect(Rect(job.area), *request.clip)) {
    if (request.is_blank) FillWithPageColor(job.output);
    return std::nullopt;
  }
  job.area.Normalize();

  ChooseContext(page);
  // Must be known before the pixel size is chosen, as overprint makes five bytes the default.
  m_options.overprint_active = SimulatesOverprint(m_page_options.overprint, page.GetSDFObj()->GetDoc());
  job.internal_pix_bytes = m_options.overprint_active ? 5 : num_comps;
  // The page's group takes precedence over that default unless the request ignores it. Five bytes
  // that end in a BGRA buffer are then replaced by the format for screen inks.
  if (!request.ignores_group_space)
    job.internal_pix_bytes = GetInternalPixBytes(page, job.internal_pix_bytes);
  if (job.internal_pix_bytes == 5 && num_comps == 4) job.internal_pix_bytes = s_screen_ink_bytes;
  job.may_blend =
      GraphicsStateVisitor::MayBlend(IMPL_FLX_PageFindInheritedAttribute(page.GetSDFObj(), SDF::e_Resources));
  // Drawing straight into the buffer will do only if none of these holds; otherwise the page is
  // composited at its end.
  if (m_options.overprint_active || request.demultiply || job.may_blend ||
      job.internal_pix_bytes != num_comps)
    job.mode = OutputMode::e_composited;

  // Set for each request, even to null, so that the flag of an earlier one isn't used after its
  // owner has gone.
  reader.SetInterruptFlag(request.cancel);
  reader.Begin(page, mp_context);
  return job;
}

void RasterizerBase::RenderContent(IElementReader& reader, RenderRequest job, bool is_blank) {
  // A blank buffer can serve as the page's own transparent layer: it is cleared, drawn into
  // directly, and the page colour is put behind the result. That needs pixels of the same four
  // bytes on both sides, and neither overprint nor the transparency grid.
  const bool composites_in_place = is_blank && job.mode == OutputMode::e_composited &&
                                   job.internal_pix_bytes == 4 && !m_options.overprint_active &&
                                   !m_options.transparency_grid;
  if (!composites_in_place) {
    if (is_blank) FillWithPageColor(job.output);
    return Render(reader, job);
  }
  // Changes a copy; the job that RastFinish gets keeps its composited mode.
  job.mode = OutputMode::e_direct;
  ClearPixels(job.output, job.output.Box());
  // Runs also when Render throws, so that what was drawn until then doesn't stay on a transparent
  // ground.
  const Common::ScopeExit composite([&] { FillBehind(job.output, job.output.Box(), m_options.page_color); });
  Render(reader, job);
}

void RasterizerBase::RastFinish(IPDFElementReader& reader, const Page& page, const RenderRequest& job,
                                const RasterRequest& request) {
  // They aren't numbered, and a job of theirs would replace the flattener's tables.
  if (m_page_options.draw_annotations && !request.skips_annotations && !m_options.flattening)
    AnnotationPass(*this, reader, page, job).Run();
  // After a cancel the pixels stay premultiplied and aren't inverted.
  if (IsSet(request.cancel)) return;
  // Comes after the annotations, which are drawn with premultiplied colours too, and before the
  // inversion, which so works on the final colours.
  if (request.demultiply) Unpremultiply(job.output);
  if (m_page_options.post_process_mode != e_postprocess_invert) return;
  const BitInverter inverter(job.output);
  // Limited to what this request covers, since inverting a pixel twice would restore it.
  const IntBox box = GetPostProcessBox(job, request);
  if (!job.strips) return inverter.Invert(box);
  for (const IntBox& strip : job.strips->GetBoxes(request.width, request.height))
    inverter.Invert(Intersection(strip, box));
}

// The caller's context comes first, then one made from the document's default configuration.
// Without either mp_context stays null. The default is built anew for each page and owned by
// mp_default_context, so mp_context must be set again whenever that is replaced.
void RasterizerBase::ChooseContext(const Page& page) {
  mp_context = m_page_options.context;
  const SDF::SDFDoc* const doc = page.GetSDFObj()->GetDoc();
  if (mp_context || !doc) return;
  SDF::Obj* const config = SDF::FindDict(SDF::FindDict(doc->GetRoot(), SDF::e_OCProperties), SDF::e_D);
  if (!config) return;
  mp_default_context = std::make_unique<OCG::Context>(OCG::Config(config));
  mp_context = mp_default_context.get();
}

bool RasterizerBase::SimulatesOverprint(OverprintMode mode, const SDF::SDFDoc* doc) {
  // On and off hold without a document; the third mode counts as off without one. If the search
  // for PDF/X meets damage, is_pdfx stays false.
  if (mode != e_op_pdfx_on || !doc) return mode == e_op_on;
  bool is_pdfx = false;
  SDF::SkipDamage([&] { is_pdfx = IsPDFX(*doc); });
  return is_pdfx;
}

void RasterizerBase::FillWithPageColor(const Surface& output) const {
  const auto [red, green, blue, alpha] = m_options.page_color;
  // Surfaces hold blue first and premultiplied colours, so an alpha of 0 gives four zeros whatever
  // the colour.
  const std::uint8_t pixel[] = {MulBytes(blue, alpha), MulBytes(green, alpha), MulBytes(red, alpha), alpha};
  FillPixels(output, output.Box(), pixel);
}

void RasterizerBase::SetThinLineRules(bool grid_fit, bool thin_stroke) {
  m_options.grid_fit = grid_fit;
  m_options.thin_stroke = thin_stroke;
}

void RasterizerBase::GetThinLineRules(bool& grid_fit, bool& thin_stroke) const {
  grid_fit = m_options.grid_fit;
  thin_stroke = m_options.thin_stroke;
}

void RasterizerBase::SetImageSmoothing(bool smooth, bool high_quality) {
  m_options.smooth_images = smooth;
  m_options.hq_resampling = high_quality;
}

void RasterizerBase::SetCaching(bool on) {
  // Frees the caches only on the change from on to off; repeated calls do nothing.
  if (std::exchange(m_options.caching, on) && !on) ReleaseResources();
}

void RasterizerBase::SetErrorCallback(ErrorReportProc callback, void* data) {
  m_options.error_proc = callback;
  m_options.error_data = data;
}

void RasterizerBase::SetOverprint(OverprintMode mode) {
  // A value beyond the last mode leaves the present one in force.
  if (mode <= e_op_pdfx_on) m_page_options.overprint = mode;
}

void RasterizerBase::SetPageColor(std::uint8_t red, std::uint8_t green, std::uint8_t blue,
                                  std::uint8_t alpha) {
  m_options.page_color = {red, green, blue, alpha};
}

void RasterizerBase::SetCheckerboardOrigin(int x, int y) {
  m_options.grid_x = x;
  m_options.grid_y = y;
}

// Images are drawn on the calling thread, so "threads" changes nothing.
void RasterizerBase::SetEngineOption(std::string_view name, int value) {
  // The test for an empty name comes first because substr(1) would throw for it. The first letter
  // isn't compared, so "Legacy" works as well.
  if (!name.empty() && name.substr(1) == "egacy") m_options.legacy_images = value != 0;
  // Stored the other way round: 0 sets no_parallel.
  if (name == "parallel render") m_options.no_parallel = value == 0;
  if (name == "black images") m_options.black_images = value != 0;
}

void RasterizerBase::CopySettings(RasterizerBase& target, const RasterizerBase& source) {
  // Must precede the copying of m_options. Afterwards the target's flag would already equal the
  // source's, and switching off would no longer free its caches.
  target.SetCaching(source.m_options.caching);
  target.m_options = source.m_options;
  target.m_page_options = source.m_page_options;
}

// For engines that don't track elements: no pixel has one.
std::uint32_t RasterizerBase::GetZId(int, int) const { return 0xFFFFFFFF; }

}  // namespace flx::PDF
