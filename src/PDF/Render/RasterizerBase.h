#pragma once
#include <atomic>
#include <cstdint>
#include <exception>
#include <memory>
#include <optional>
#include <span>
#include <string_view>

#include "PDF/Pages/Page.h"
#include "PDF/Render/PDFAGG/RenderOptions.h"
#include "PDF/Render/PDFAGG/RenderRequest.h"

namespace flx::Common {
class Exception;
}
namespace flx::SDF {
class SDFDoc;
}

namespace flx::PDF {
class ColorPt;
class IElementReader;
class IPDFElementReader;
namespace OCG {
class Context;
}

// What of a page is to be drawn, and where.
struct RasterRequest {
  // Premultiplied pixels, which the page is drawn over. Nothing is drawn into null.
  std::uint8_t* buffer = nullptr;
  int width = 0, height = 0;
  // 0 for rows without padding; negative when the buffer holds the last row first.
  int stride = 0;
  // 4 for blue, green, red and alpha; 5 for the four inks and alpha.
  int num_comps = 4;
  // Divides the colours by their alpha at the end.
  bool demultiply = false;
  // From the page's space to pixels.
  Common::Matrix2D device_matrix = {};
  // In the page's space.
  std::optional<Rect> clip = {};
  std::optional<EdgeStrips> strips = {};
  std::optional<IntBox> pixel_clip = {};
  // Any thread may set it. May be null.
  const std::atomic<bool>* cancel = nullptr;
  // See RenderRequest.
  const std::function<void()>* between_elements = nullptr;
  // Whatever the options say.
  bool skips_annotations = false;
  // The last picture will do if the engine still has it: for a new page colour, say.
  bool reuse = false;
  Page::Box page_box = Page::e_crop;
  // Blends in the buffer's colours, whatever the page's group says. Colours that don't blend then stay as
  // they are.
  bool ignores_group_space = false;
  // The buffer, of 4 components, holds nothing yet and gets the page colour first. A page with blend modes
  // then needs no second buffer.
  bool is_blank = false;
};

// Draws pages with their annotations, and holds the options for that. It serves one thread at a time, but for
// UpdateBuffer, Lock and Unlock.
class RasterizerBase {
public:
  enum OverprintMode : std::uint32_t { e_op_off, e_op_on, e_op_pdfx_on };
  enum ColorPostProcessMode : std::uint32_t { e_postprocess_none, e_postprocess_invert };

  virtual ~RasterizerBase();
  virtual int GetRasterizerType() const = 0;

  // What goes wrong is told to the error callback. A damaged element or annotation costs only itself.
  void Rasterize(IPDFElementReader& reader, const Page& page, const RasterRequest& request);
  // Throws what kept the last Rasterize from drawing the page to its end, if anything did.
  void RethrowFailure() const;
  // The same, null for nothing.
  const std::exception_ptr& GetFailure() const { return m_failure; }
  // Tells the error callback, as Rasterize does.
  void ReportFailure(const std::exception_ptr& failure) const;

  // The content of the reader's innermost level, without annotations. Throws what ends the job.
  virtual void Render(IElementReader& reader, const RenderRequest& request) = 0;
  // The same an element at a time. After false from BeginRender there is nothing to draw or to end.
  virtual bool BeginRender(IElementReader& reader, const RenderRequest& request) = 0;
  virtual bool RenderNext() = 0;
  virtual void EndRender() = 0;

  // Shows in the buffer what has been drawn so far of a page that is composited at its end.
  virtual void UpdateBuffer(bool composite) = 0;
  // Keeps that from happening, and the final compositing too.
  virtual void Lock() = 0;
  virtual void Unlock() = 0;
  // Frees caches and buffers.
  virtual void ReleaseResources() = 0;

  // --- Options. They count from the next drawing on.

  void SetAntiAliasing(bool on) { m_options.antialias = on; }
  bool GetAntiAliasing() const { return m_options.antialias; }
  void SetThinLineRules(bool grid_fit, bool thin_stroke);
  void GetThinLineRules(bool& grid_fit, bool& thin_stroke) const;
  void SetPathHinting(bool on) { m_options.hinting = on; }
  bool GetPathHinting() const { return m_options.hinting; }
  void SetImageSmoothing(bool smooth, bool high_quality = false);
  bool GetImageSmoothing() const { return m_options.smooth_images; }
  // Switching it off frees the caches.
  void SetCaching(bool on);
  void SetErrorCallback(ErrorReportProc callback, void* data);
  // Of the coverage at edges: above 1 makes text lighter.
  void SetGamma(double gamma) { m_options.gamma = gamma; }
  // Anything but none needs 4 components.
  void SetColorPostProcessMode(ColorPostProcessMode mode) { m_page_options.post_process_mode = mode; }
  ColorPostProcessMode GetColorPostProcessMode() const { return m_page_options.post_process_mode; }
  // An unknown mode is ignored.
  void SetOverprint(OverprintMode mode);
  OverprintMode GetOverprint() const { return m_page_options.overprint; }
  // Whether pages of the document show overprint in that mode.
  static bool SimulatesOverprint(OverprintMode mode, const SDF::SDFDoc* doc);
  // Null stands for the document's default configuration. The context must last while pages are drawn.
  void SetOCGContext(OCG::Context* context) { m_page_options.context = context; }
  void SetDrawAnnotations(bool on) { m_page_options.draw_annotations = on; }
  bool GetDrawAnnotations() const { return m_page_options.draw_annotations; }
  void SetHighlightFields(bool on) { m_page_options.highlight_fields = on; }
  // Shows the annotations that are for printing, in place of those for the screen.
  void SetPrintMode(bool on) { m_page_options.print_mode = on; }
  bool GetPrintMode() const { return m_page_options.print_mode; }
  // For other kinds of rasterizers; the built-in one doesn't read them.
  void SetAuxFlags(bool first, bool second, bool third) { m_page_options.aux_flags = {first, second, third}; }
  const std::array<bool, 3>& GetAuxFlags() const { return m_page_options.aux_flags; }
  // What lies under a page that is composited at its end.
  void SetPageColor(std::uint8_t red, std::uint8_t green, std::uint8_t blue, std::uint8_t alpha);
  void SetTransparencyGrid(bool on) { m_options.transparency_grid = on; }
  void SetCheckerboardOrigin(int x, int y);
  // For outputs of any size that have to join into one picture.
  void SetDrawsParts(bool on) { m_options.draws_parts = on; }
  // Off, groups are neither isolated nor knockout.
  void SetGroupSupport(bool on) { m_options.no_groups = !on; }
  void SetBlendModeSupport(bool on) { m_options.no_blend_modes = !on; }
  // "legacy", "parallel render", "black images" or "threads". Other names are ignored.
  void SetEngineOption(std::string_view name, int value);
  static void CopySettings(RasterizerBase& target, const RasterizerBase& source);

  // --- Flattening: elements get ids in the order of reading, and classes as FlattenTracker describes.

  void SetFlattening(bool on) { m_options.flattening = on; }
  // The element that painted the pixel last; 0xFFFFFFFF for none.
  virtual std::uint32_t GetZId(int x, int y) const;
  // The classes of the last job's elements.
  virtual std::span<const std::int8_t> GetZIdTable() const { return {}; }

protected:
  RasterizerBase();
  virtual void DrawRectBorder(const Rect& rect, const RenderRequest& request, const ColorPt& color,
                              const RectBorder& border) = 0;
  virtual void FillRect(const Rect& rect, const RenderRequest& request, const ColorPt& color) = 0;

  RenderOptions m_options;

private:
  friend class AnnotationPass;
  // What the engine needn't know.
  struct PageOptions {
    OCG::Context* context = nullptr;
    ColorPostProcessMode post_process_mode = e_postprocess_none;
    OverprintMode overprint = e_op_pdfx_on;
    bool draw_annotations = true, highlight_fields = false, print_mode = false;
    std::array<bool, 3> aux_flags = {true, false, false};
  };

  std::optional<RenderRequest> RastBegin(IPDFElementReader& reader, const Page& page,
                                         const RasterRequest& request);
  void RenderContent(IElementReader& reader, RenderRequest job, bool is_blank);
  void RastFinish(IPDFElementReader& reader, const Page& page, const RenderRequest& job,
                  const RasterRequest& request);
  void ChooseContext(const Page& page);
  void FillWithPageColor(const Surface& output) const;
  template <class Step>
  void RunStep(Step step);
  void ReportError(const Common::Exception& error) const;

  PageOptions m_page_options;
  // Of the page being drawn: the caller's, the default one, or null.
  OCG::Context* mp_context = nullptr;
  std::unique_ptr<OCG::Context> mp_default_context;
  std::exception_ptr m_failure;
};

}  // namespace flx::PDF
