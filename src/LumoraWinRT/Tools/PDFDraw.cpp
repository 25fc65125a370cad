/*
 * Draws pages to bitmaps, streams and files. The setters only record values in a DrawOptions, and
 * each drawing takes a copy of them in a DrawJob, so later changes don't reach drawings that were
 * already asked for. The job then runs in a DrawEngine, whose mutex lets one drawing at a time
 * apply its options and context to the shared core object. The asynchronous methods hand the job
 * to CallAsync, while Export runs it before it returns. A result must copy its pixels or own their
 * memory, because the next drawing may use the engine's memory again.
 */
#include "PDF/Render/PDFDraw.h"

#include <cstring>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <utility>

#include <folivex/Filters/Filters.h>
#include <folivex/PDF/OCG/Group.h>
#include <folivex/PDF/Page.h>
#include <folivex/PDF/Tools/PDFDraw.h>
#include <folivex/Runtime/Dispatcher.h>
#include <folivex/Runtime/Streams.h>
#include <folivex/SDF/Obj.h>
#include <folivex/Xaml/WriteableBitmap.h>

#include "Filters/FilterWriter.h"
#include "Filters/IO/MemoryFilter.h"
#include "LumoraWinRT/Base/Holder.h"
#include "LumoraWinRT/Base/NamedFile.h"
#include "LumoraWinRT/SDF/StoredValue.h"
#include "PDF/OCG/Context.h"
#include "Platform/Memory.h"
#include "SDF/Obj.h"

namespace folivex::Internal {

namespace {

// The rows of such pixels have no padding.
std::size_t GetByteCount(const core::PDFDraw::Bitmap& bitmap) {
  // The cast comes before the product, so that it is computed in std::size_t. A stride of 400 and
  // a height of 300 give 120000 bytes.
  return static_cast<std::size_t>(bitmap.stride) * bitmap.height;
}
template <class Pixel>
std::vector<Pixel> CopyPixels(const core::PDFDraw::Bitmap& bitmap) {
  const std::size_t byte_count = GetByteCount(bitmap);
  std::vector<Pixel> pixels;
  // The count is in elements: 120000 bytes make 30000 pixels of 32 bits, or 120000 elements of one
  // byte.
  pixels.reserve(byte_count / sizeof(Pixel));
  // This has to stand between reserve, which gives the memory its address, and resize, which is
  // the first to write to it.
  flx::Platform::ExpectDenseUse(pixels.data(), byte_count);
  pixels.resize(byte_count / sizeof(Pixel));
  // An empty bitmap may have a null pixel pointer, which memcpy must not get even for zero bytes.
  if (byte_count > 0) std::memcpy(pixels.data(), bitmap.pixels, byte_count);
  return pixels;
}

// A picture with the memory that its pixels lie in.
struct BitmapData {
  // Its pixel pointer leads into the buffer below, so the two have to travel together.
  core::PDFDraw::Bitmap bitmap;
  // Copies of this struct share the buffer. When the last one goes, the deleter from
  // PictureMemory::Draw takes the buffer back as the spare.
  std::shared_ptr<const core::SurfaceBuffer> buffer;
};

// Memory for pictures. To get it anew can take longer than to draw a page, so that of a picture which has
// gone serves the next one.
class PictureMemory : public std::enable_shared_from_this<PictureMemory> {
public:
  // Lends a buffer to the core for one drawing and returns the picture together with the buffer
  // that then holds it.
  BitmapData Draw(core::PDFDraw& draw, const core::Page& page) {
    // Takes the spare out of its place, so that no two pictures can get the same buffer.
    BufferPtr buffer = ExchangeSpare(nullptr);
    if (!buffer) buffer = MakeBuffer();
    // The first swap gives the core this buffer to draw into. The second takes it back with the
    // pixels in it and returns the core's own, so the next drawing can't overwrite this picture.
    draw.SwapBuffer(*buffer);
    core::PDFDraw::Bitmap bitmap = draw.GetBitmap(page);
    draw.SwapBuffer(*buffer);
    const std::size_t byte_count = GetByteCount(bitmap);
    // A capacity of 10 MB with a picture of 4 MB leads to a copy, as 5 > 4. With a picture of 5 MB
    // the buffer is kept, since at least half of it is in use.
    if (buffer->GetCapacity() / 2 > byte_count) {
      // Small pictures must not keep the memory of large ones.
      BufferPtr small_buffer = MakeBuffer();
      std::uint8_t* const pixels = small_buffer->Reserve(byte_count);
      // The copy has to be done before the small buffer replaces the large one, because that
      // assignment frees the memory bitmap.pixels still points into.
      std::memcpy(pixels, bitmap.pixels, byte_count);
      bitmap.pixels = pixels;
      buffer = std::move(small_buffer);
    }
    // The deleter holds a share of the memory object, so a picture may outlive the PDFDraw that
    // made it.
    const auto keep = [memory = shared_from_this()](core::SurfaceBuffer* gone) {
      // The former spare, if there was one, is freed at the end of this line, after ExchangeSpare
      // has released its lock. So there is one spare at most.
      const BufferPtr old_spare = memory->ExchangeSpare(BufferPtr(gone));
    };
    // If the shared pointer can't be set up, its constructor calls the deleter, so the released
    // buffer isn't lost.
    return {bitmap, {buffer.release(), keep}};
  }

private:
  using BufferPtr = std::unique_ptr<core::SurfaceBuffer>;
  static BufferPtr MakeBuffer() {
    return std::make_unique<core::SurfaceBuffer>(core::SurfaceBuffer::e_filled_whole);
  }
  // Given null, it only takes the spare out. Given a buffer, it stores that one and returns the
  // former spare, which the caller then owns.
  BufferPtr ExchangeSpare(BufferPtr buffer) {
    const std::lock_guard lock(m_mutex);
    return std::exchange(m_spare, std::move(buffer));
  }

  // The engine's mutex isn't enough here, because a picture's last owner may let it go on any
  // thread, even during a drawing.
  std::mutex m_mutex;
  BufferPtr m_spare;
};

class BitmapInfoImpl final : public Holder<PDF::BitmapInfo, BitmapData, Kind::e_value> {
  template <class F>
  auto Get(F get) {
    // std::invoke accepts both functions and pointers to members, so CopyPixels and the plain
    // fields can take the same way.
    return Call([=](const BitmapData& data) { return std::invoke(get, data.bitmap); });
  }

public:
  using Holder::Holder;
  // Each call makes a fresh copy, so what the caller does to it can't change the shared picture.
  std::vector<std::uint8_t> GetBuffer() override { return Get(CopyPixels<std::uint8_t>); }
  std::vector<std::uint32_t> GetBufferAsPixels() override { return Get(CopyPixels<std::uint32_t>); }
  std::int32_t GetWidth() override { return Get(&core::PDFDraw::Bitmap::width); }
  std::int32_t GetHeight() override { return Get(&core::PDFDraw::Bitmap::height); }
  std::int32_t GetStride() override { return Get(&core::PDFDraw::Bitmap::stride); }
  double GetDPI() override { return Get(&core::PDFDraw::Bitmap::dpi); }
};
struct BitmapInfoStatics final : PDF::BitmapInfo::Statics {
  Ref<PDF::BitmapInfo> New() override { return Make<BitmapInfoImpl>(BitmapData()); }
};
Registration<BitmapInfoStatics> bitmap_info_registration;

// What a drawing needs to know when it starts, whatever is set later.
struct DrawOptions {
  void ApplyTo(core::PDFDraw& draw) const {
    // Size and resolution exclude each other. After SetImageSize(800, 600) dpi is -1 and the size
    // counts; after SetDPI(150) the size is still stored but isn't read.
    if (dpi < 0) {
      draw.SetImageSize(width, height, preserves_aspect_ratio, shrinks_to_page);
    } else {
      draw.SetDPI(dpi);
    }
    // The values are written even if nobody changed them, because the core object still has those
    // of the drawing before.
    draw.SetPageBox(Use(page_box));
    draw.SetFlipYAxis(flips_y);
    draw.SetRotate(Use(rotation));
    draw.SetPageTransparent(is_page_transparent);
    draw.SetPageColor(page_color.r, page_color.g, page_color.b);

    core::RasterizerBase& rasterizer = draw.GetRasterizer();
    rasterizer.SetDrawAnnotations(draws_annotations);
    rasterizer.SetHighlightFields(highlights_fields);
    if (gamma) rasterizer.SetGamma(*gamma);
    rasterizer.SetPrintMode(is_for_print);
    rasterizer.SetAntiAliasing(antialiases);
    rasterizer.SetPathHinting(hints_paths);
    rasterizer.SetThinLineRules(fits_lines, widens_lines);
    rasterizer.SetImageSmoothing(smooths_images, resamples_images);
    rasterizer.SetCaching(caches);
    rasterizer.SetColorPostProcessMode(post_process_mode);
  }

  // Negative while the size is given.
  double dpi = 92;
  std::int32_t width = 0, height = 0;
  bool preserves_aspect_ratio = true, shrinks_to_page = false;
  PDF::PageBox page_box = PDF::PageBox::e_crop;
  PDF::PageRotate rotation = PDF::PageRotate::e_0;
  bool flips_y = true, is_page_transparent = false;
  // The alpha is stored but not passed on: ApplyTo hands over red, green and blue.
  Color page_color = {255, 255, 255, 255};

  bool draws_annotations = true, highlights_fields = false, is_for_print = false;
  // Empty until SetGamma stores a value. Until then ApplyTo leaves the rasterizer's own gamma
  // alone.
  std::optional<double> gamma;
  bool antialiases = true, hints_paths = true, fits_lines = false, widens_lines = true;
  bool smooths_images = true, resamples_images = false, caches = true;
  core::RasterizerBase::ColorPostProcessMode post_process_mode = core::RasterizerBase::e_postprocess_none;
};

// One drawing, as it was asked for.
struct DrawJob {
  explicit DrawJob(const DrawOptions& current) : options(current) {}

  DrawOptions options;
  core::Page page;
  // A copy rather than a reference to the caller's object, so changes made to that object later
  // don't reach a waiting drawing.
  std::optional<core::OCG::Context> context;
  // The exports pass on the bare pointer, so the job has to live until the export is done.
  std::shared_ptr<const flx::SDF::Obj> hints;
};

// Joins the core object with the lock that guards it. Setting the options and drawing must happen
// under the same lock, or one job could be drawn with the options of another.
struct DrawEngine {
  // The drawings come one after the other. The function must copy what it needs of the pixels.
  template <class F>
  auto Run(DrawJob& job, F function) {
    const std::lock_guard lock(mutex);
    job.options.ApplyTo(draw);
    // The rasterizer gets just a pointer, so the context moves to where it outlives the job. The
    // next line must follow at once, since it replaces the pointer from the last drawing, with
    // null if this job has no context.
    context = std::move(job.context);
    draw.GetRasterizer().SetOCGContext(context ? &*context : nullptr);
    // The return value is built while the lock is still held, so copies of the pixels are finished
    // before the next drawing can start.
    return function(draw, job);
  }

  std::mutex mutex;
  // The one that was drawn with last.
  std::optional<core::OCG::Context> context;
  core::PDFDraw draw;
};

// The comparison is exact, so the name must already be in lower case. Null means that the format
// isn't in the table. "png" and "png8" share a type, and the caller still needs the name itself to
// tell them apart.
const char* FindContentType(std::string_view format) {
  constexpr std::pair<std::string_view, const char*> types[] = {{"bmp", "image/bmp"},
                                                                {"jpeg", "image/jpeg"},
                                                                {"png", "image/png"},
                                                                {"png8", "image/png"},
                                                                {"tiff", "image/tiff"},
                                                                {"tiff8", "image/tiff"},
                                                                {"raw", "application/octet-stream"}};
  for (const auto& [name, type] : types)
    if (name == format) return type;
  return nullptr;
}

class PDFDrawImpl final : public Holder<PDF::PDFDraw, DrawEngine*> {
  template <class F>
  void Set(F set) {
    Call([&](DrawEngine&) { set(m_options); });
  }
  // type_identity_t keeps the value out of the deduction, so T comes from the field alone. That
  // lets SetGamma pass a double for a std::optional<double>.
  template <class T>
  void Set(T DrawOptions::*option, std::type_identity_t<T> value) {
    Call([&](DrawEngine&) { m_options.*option = value; });
  }

  // Collects the page, the context and the hints before the work is handed on. Setters called
  // afterwards affect only later jobs.
  DrawJob MakeJob(const Ref<PDF::Page>& page, const Ref<SDF::Obj>& encoder_hints = nullptr) {
    DrawJob job(m_options);
    Guard(this, [&] {
      job.page = Use(page);
      if (m_context) job.context = Use(m_context);
      job.hints = KeepCopy(encoder_hints);
    });
    return job;
  }
  template <class F, class... Needed>
  auto Start(DrawJob job, F function, const Ref<Needed>&... needed) {
    // The lambda owns the job and the function, as Start returns before the drawing need be done.
    // It is mutable because Run moves the context out of the job.
    return CallAsync([job = std::move(job), function = std::move(function)](
                         DrawEngine& engine) mutable { return engine.Run(job, function); },
                     needed...);
  }

public:
  PDFDrawImpl(std::unique_ptr<DrawEngine> engine, double dpi) : Holder(std::move(engine)) {
    m_options.dpi = dpi;
  }

  void SetDPI(double dpi) override { Set(&DrawOptions::dpi, dpi); }
  void SetImageSize(std::int32_t width, std::int32_t height, bool preserve_aspect_ratio,
                    bool shrink_to_page) override {
    // This overload sets preserves_aspect_ratio to true, so it has to come first. Otherwise it
    // would overwrite the caller's choice.
    SetImageSize(width, height);
    Set(&DrawOptions::preserves_aspect_ratio, preserve_aspect_ratio);
    Set(&DrawOptions::shrinks_to_page, shrink_to_page);
  }
  void SetImageSize(std::int32_t width, std::int32_t height) override {
    Set([&](DrawOptions& options) {
      options.dpi = -1;
      options.width = width;
      options.height = height;
      options.preserves_aspect_ratio = true;
    });
  }
  void SetPageBox(PDF::PageBox box) override { Set(&DrawOptions::page_box, box); }
  void SetFlipYAxis(bool flip) override { Set(&DrawOptions::flips_y, flip); }
  void SetRotate(PDF::PageRotate rotation) override { Set(&DrawOptions::rotation, rotation); }
  void SetDrawAnnotations(bool on) override { Set(&DrawOptions::draws_annotations, on); }
  void SetUnsignedSignatureHighlight(bool on) override { Set(&DrawOptions::highlights_fields, on); }
  void SetGamma(double exponent) override {
    // Zero, negative and tiny exponents are ignored and leave the earlier value in place. So is
    // NaN, for which the comparison is false.
    if (exponent >= 1e-8) Set(&DrawOptions::gamma, exponent);
  }
  void SetOCGContext(const Ref<PDF::OCG::Context>& context) override {
    // Keeps a reference only. MakeJob copies the context, so changes made to it between this call
    // and the next drawing still count.
    Call([&](DrawEngine&) { m_context = context; });
  }
  void SetPrintMode(bool on) override { Set(&DrawOptions::is_for_print, on); }
  void SetPageTransparent(bool transparent) override { Set(&DrawOptions::is_page_transparent, transparent); }
  void SetDefaultPageColor(Color color) override { Set(&DrawOptions::page_color, color); }
  void SetAntiAliasing(bool on) override { Set(&DrawOptions::antialiases, on); }
  void SetPathHinting(bool on) override { Set(&DrawOptions::hints_paths, on); }
  void SetThinLineOptions(bool grid_fit, bool stroke_adjust) override {
    Set(&DrawOptions::fits_lines, grid_fit);
    Set(&DrawOptions::widens_lines, stroke_adjust);
  }
  void SetImageRenderingOptions(bool smoothing, bool high_quality) override {
    Set(&DrawOptions::smooths_images, smoothing);
    Set(&DrawOptions::resamples_images, high_quality);
  }
  void SetCaching(bool on) override { Set(&DrawOptions::caches, on); }
  void SetPostProcessMode(std::int32_t mode) override {
    Set(&DrawOptions::post_process_mode, static_cast<core::RasterizerBase::ColorPostProcessMode>(mode));
  }

  Ref<IAsyncOperation<Ref<Xaml::WriteableBitmap>>> GetWriteableBitmapAsync(
      const Ref<PDF::Page>& page) override {
    // Tested before a job is made, so the error comes from the call itself and not from the
    // operation it would return.
    if (!Dispatcher::GetForCurrentThread())
      throw Exception(RPC_E_WRONG_THREAD, "This method can only be called from the UI thread.");
    return Start(
        MakeJob(page),
        [](core::PDFDraw& draw, const DrawJob& job) {
          const core::PDFDraw::Bitmap bitmap = draw.GetBitmap(job.page);
          return Xaml::WriteableBitmap::New(bitmap.width, bitmap.height, CopyPixels<std::uint8_t>(bitmap));
        },
        page);
  }
  Ref<IAsyncOperation<Ref<PDF::BitmapInfo>>> GetBitmapAsync(const Ref<PDF::Page>& page) override {
    return Start(
        MakeJob(page),
        [memory = m_memory](core::PDFDraw& draw, const DrawJob& job) {
          // The picture takes its buffer along instead of copying the pixels, which is why it can
          // leave the engine's lock.
          return Ref<PDF::BitmapInfo>(Make<BitmapInfoImpl>(memory->Draw(draw, job.page)));
        },
        page);
  }

  Ref<IAsyncOperation<Ref<IRandomAccessStream>>> ExportAsStreamAsync(const Ref<PDF::Page>& page,
                                                                     const String& format) override {
    // FindContentType needs lower case, so "PNG" becomes "png" first. An unknown format fails
    // here, before any drawing starts.
    flx::UString lower_format(format.Units());
    lower_format.ToLower();
    std::string name = lower_format.ConvertToAscii();
    const char* const content_type = FindContentType(name);
    if (!content_type) throw Exception(E_INVALIDARG, "The format " + format.ToUtf8() + " is not supported.");
    return Start(
        MakeJob(page),
        [name = std::move(name), content_type](core::PDFDraw& draw, const DrawJob& job) {
          flx::Filters::MemoryFilter file(0, false);
          flx::Filters::FilterWriter writer(file);
          draw.Export(job.page, writer, name);
          const Ref<IRandomAccessStream> stream = InMemoryRandomAccessStream::New(content_type);
          stream->WriteAt(0, file.GetData());
          return stream;
        },
        page);
  }
  Ref<IAsyncAction> ExportAsync(const Ref<PDF::Page>& page, const Ref<Filters::IFilter>& filter,
                                const String& format, const Ref<SDF::Obj>& encoder_hints) override {
    const Ref<Filters::FilterWriter> writer = Filters::FilterWriter::New(filter);
    return Start(
        MakeJob(page, encoder_hints),
        [writer, format](core::PDFDraw& draw, const DrawJob& job) {
          flx::Filters::FilterWriter& output = Use(writer);
          // Unlike in ExportAsStreamAsync, the format is neither put in lower case nor looked up,
          // and goes to the core as the caller wrote it.
          draw.Export(job.page, output, ToAscii(format), job.hints.get());
          output.ConsumeWindow();
        },
        page, writer);
  }
  void Export(const Ref<PDF::Page>& page, const String& path, const String& format,
              const Ref<SDF::Obj>& encoder_hints) override {
    DrawJob job = MakeJob(page, encoder_hints);
    // Runs on the calling thread and waits at the engine's mutex while another drawing is under
    // way. The lambdas can capture by reference because Run is done before this method returns.
    Call([&](DrawEngine& engine) {
      // The result is dropped, as the drawing uses job.page. The call is made for its effect
      // alone.
      static_cast<void>(Use(page));
      engine.Run(job, [&](core::PDFDraw& draw, const DrawJob&) {
        NamingFile(path, [&] { draw.Export(job.page, Use(path), ToUtf8(format), job.hints.get()); });
      });
    });
  }

private:
  DrawOptions m_options;
  Ref<PDF::OCG::Context> m_context;
  const std::shared_ptr<PictureMemory> m_memory = std::make_shared<PictureMemory>();
};

struct PDFDrawStatics final : PDF::PDFDraw::Statics {
  Ref<PDF::PDFDraw> New(double dpi) override {
    return Guard([&] { return Make<PDFDrawImpl>(std::make_unique<DrawEngine>(), dpi); });
  }
};
Registration<PDFDrawStatics> pdf_draw_registration;

}  // namespace

}  // namespace folivex::Internal
