/*
 * Draws a page straight into a byte buffer that the caller supplies. Most setters pass their value
 * at once to the options inside the core rasterizer, where it holds for later drawings; the
 * context is instead kept here and copied for each drawing. Rasterize builds a request, measures
 * it against the buffer, lends the context to the rasterizer and draws before it returns.
 */
#include "PDF/Render/PDFRasterizer.h"

#include <cstdlib>
#include <optional>

#include <folivex/Common/Boxes.h>
#include <folivex/Common/Matrix2D.h>
#include <folivex/PDF/OCG/Group.h>
#include <folivex/PDF/Page.h>
#include <folivex/PDF/Rect.h>
#include <folivex/PDF/Tools/PDFRasterizer.h>

#include "Common/ScopeExit.h"
#include "LumoraWinRT/Base/Holder.h"
#include "PDF/OCG/Context.h"

namespace folivex::Internal {

namespace {

// The core fills what it is told to, and refuses all other sizes and components itself.
void CheckBuffer(const core::RasterRequest& request, std::size_t buffer_size) {
  // Testing the signs first means that the products below have positive factors, and that the cast
  // to unsigned can't turn a negative size into a huge one.
  const bool is_drawn =
      request.width > 0 && request.height > 0 && (request.num_comps == 4 || request.num_comps == 5);
  if (!is_drawn) return;
  // A width of 100 with 4 components needs 400 bytes a row. A stride of 0 stands for packed rows,
  // so it becomes 400 too, and -512 counts as 512. The values are widened first because the lowest
  // 32-bit number has no positive counterpart in 32 bits.
  const std::int64_t row_size = std::int64_t{request.width} * request.num_comps;
  const std::int64_t stride = request.stride == 0 ? row_size : std::abs(std::int64_t{request.stride});
  // Rows of 400 bytes with a stride of 300 would overlap and are refused whatever the buffer's
  // size. The last row counts with its full stride as well: 50 rows of 400 need 20000 bytes, and
  // 19999 are refused.
  if (stride < row_size || static_cast<std::uint64_t>(stride) * request.height > buffer_size)
    throw Exception(E_INVALIDARG, "The buffer is too small for the picture");
}

class PDFRasterizerImpl final : public Holder<PDF::PDFRasterizer, core::PDFRasterizer*> {
  // The options belong to the rasterizer inside.
  template <class F, class... Args>
  auto CallOptions(F function, const Args&... args) {
    return Call([&](core::PDFRasterizer& rasterizer) {
      return Invoke(function, rasterizer.GetRasterizer(), Use(args)...);
    });
  }
  using Options = core::RasterizerBase;

public:
  using Holder::Holder;

  void SetRasterizerType(std::int32_t type) override {
    Call([&](core::PDFRasterizer& rasterizer) {
      rasterizer.SetRasterizerType(static_cast<core::PDFRasterizer::Type>(type));
    });
  }
  std::int32_t GetRasterizerType() override { return CallOptions(&Options::GetRasterizerType); }
  void SetDrawAnnotations(bool on) override { CallOptions(&Options::SetDrawAnnotations, on); }
  void SetHighlightFields(bool on) override { CallOptions(&Options::SetHighlightFields, on); }
  void SetGamma(double gamma) override {
    // Values below this bound, and NaN, leave the present gamma as it is.
    if (gamma >= 1e-8) CallOptions(&Options::SetGamma, gamma);
  }
  void SetOCGContext(const Ref<PDF::OCG::Context>& context) override {
    Call([&](core::PDFRasterizer&) { m_context = context; });
  }
  void SetPrintMode(bool on) override { CallOptions(&Options::SetPrintMode, on); }
  void SetAntiAliasing(bool on) override { CallOptions(&Options::SetAntiAliasing, on); }
  void SetPathHinting(bool on) override { CallOptions(&Options::SetPathHinting, on); }
  void SetThinLineAdjustment(bool grid_fit, bool stroke_adjust) override {
    CallOptions(&Options::SetThinLineRules, grid_fit, stroke_adjust);
  }
  void SetImageSmoothing(bool smoothing, bool forced_resampling) override {
    CallOptions(&Options::SetImageSmoothing, smoothing, forced_resampling);
  }
  void SetOverprint(std::int32_t mode) override {
    // A lambda is needed here for the cast from the public integer to the core's enum.
    CallOptions([&](Options& options) { options.SetOverprint(static_cast<Options::OverprintMode>(mode)); });
  }
  void SetCaching(bool on) override { CallOptions(&Options::SetCaching, on); }
  void SetPostProcessMode(std::int32_t mode) override {
    CallOptions([&](Options& options) {
      options.SetColorPostProcessMode(static_cast<Options::ColorPostProcessMode>(mode));
    });
  }
  std::int32_t GetPostProcessMode() override {
    return CallOptions(
        [](const Options& options) { return static_cast<std::int32_t>(options.GetColorPostProcessMode()); });
  }

  void Rasterize(const Ref<PDF::Page>& page, const Ref<Common::ByteArrayRef>& buffer, std::int32_t width,
                 std::int32_t height, std::int32_t stride, std::int32_t components, bool demultiply,
                 const Ref<Common::Matrix2D>& device_matrix, const Ref<PDF::Rect>& clip) override {
    Call([&](core::PDFRasterizer& rasterizer) {
      const std::span<std::uint8_t> pixels = Use(buffer);
      core::RasterRequest request = {.buffer = pixels.data(),
                                     .width = width,
                                     .height = height,
                                     .stride = stride,
                                     .num_comps = components,
                                     .demultiply = demultiply};
      // This must come before the drawing, because the request carries a bare pointer and the core
      // can't see where the buffer ends.
      CheckBuffer(request, pixels.size());
      // Without a matrix or a clip, the request keeps its own defaults for them.
      if (device_matrix) request.device_matrix = Use(device_matrix);
      if (clip) request.clip = Use(clip);
      // Drawing changes a context.
      std::optional<core::OCG::Context> context;
      // The copy leaves the caller's context as it was, so the next drawing starts from the same
      // state.
      if (m_context) context = Use(m_context);
      rasterizer.GetRasterizer().SetOCGContext(context ? &*context : nullptr);
      // The rasterizer outlives the local context and must not keep its address. Being declared
      // after the context, this guard runs before the context is destroyed, also when Rasterize
      // throws.
      const flx::Common::ScopeExit forget([&] { rasterizer.GetRasterizer().SetOCGContext(nullptr); });
      rasterizer.Rasterize(Use(page), request);
    });
  }

private:
  Ref<PDF::OCG::Context> m_context;
};

struct PDFRasterizerStatics final : PDF::PDFRasterizer::Statics {
  Ref<PDF::PDFRasterizer> New(std::int32_t type) override {
    return Guard([&] {
      return Make<PDFRasterizerImpl>(
          std::make_unique<core::PDFRasterizer>(static_cast<core::PDFRasterizer::Type>(type)));
    });
  }
};
Registration<PDFRasterizerStatics> pdf_rasterizer_registration;

}  // namespace

}  // namespace folivex::Internal
