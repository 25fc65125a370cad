// How a view's pages look. The render thread uses the rasterizer, so nothing changes while a pass runs.
#include "PDF/Render/PDFAGG/Pixels/PixelMath.h"
#include "PDF/View/PDFViewImpl.h"

namespace flx::PDF {

namespace {

// The canvas style stores its colours with alpha already multiplied in, so an alpha of 0 turns
// every channel to 0. The rasterizer is given the plain channels instead, as SetDefaultPageColor
// shows.
CanvasStyle::Color Premultiply(std::uint8_t red, std::uint8_t green, std::uint8_t blue, std::uint8_t alpha) {
  return {MulBytes(red, alpha), MulBytes(green, alpha), MulBytes(blue, alpha), alpha};
}

}  // namespace

// The discard comes first, because `change` alters, on the calling thread, what the render thread
// draws with. It runs before this returns, so the setters can capture their parameters by
// reference.
void PDFViewImpl::ChangeOption(const std::function<void(RasterizerBase&)>& change) {
  DiscardPicture();
  change(m_render_thread.GetRasterizer().GetRasterizer());
}

// For options that make pixels already handed over wrong. OnPictureChanged follows the change; the
// tiled view answers it by dropping all its tiles.
void PDFViewImpl::ChangePicture(const std::function<void(RasterizerBase&)>& change) {
  ChangeOption(change);
  OnPictureChanged();
}

bool PDFViewImpl::GetDrawAnnotations() const {
  return m_render_thread.GetRasterizer().GetRasterizer().GetDrawAnnotations();
}

RasterizerBase::OverprintMode PDFViewImpl::GetOverprint() const {
  return m_render_thread.GetRasterizer().GetRasterizer().GetOverprint();
}

RasterizerBase::ColorPostProcessMode PDFViewImpl::GetPostProcessMode() const {
  return m_render_thread.GetRasterizer().GetRasterizer().GetColorPostProcessMode();
}

// The type is set on the outer object rather than on the RasterizerBase that the callback
// receives, so that parameter stays unnamed.
void PDFViewImpl::SetRasterizerType(PDFRasterizer::Type type) {
  ChangePicture([&](RasterizerBase&) { m_render_thread.GetRasterizer().SetRasterizerType(type); });
}

// Pixels don't depend on who hears of errors, so finished tiles are kept.
void PDFViewImpl::SetRenderErrorProc(ErrorReportProc proc, void* data) {
  ChangeOption([&](RasterizerBase& rasterizer) { rasterizer.SetErrorCallback(proc, data); });
}

void PDFViewImpl::SetCaching(bool on) {
  ChangeOption([&](RasterizerBase& rasterizer) { rasterizer.SetCaching(on); });
}

void PDFViewImpl::SetDrawAnnotations(bool on) {
  ChangePicture([&](RasterizerBase& rasterizer) { rasterizer.SetDrawAnnotations(on); });
}

void PDFViewImpl::SetHighlightFields(bool on) {
  ChangePicture([&](RasterizerBase& rasterizer) { rasterizer.SetHighlightFields(on); });
}

void PDFViewImpl::SetGamma(double gamma) {
  ChangePicture([&](RasterizerBase& rasterizer) { rasterizer.SetGamma(gamma); });
}

void PDFViewImpl::SetOverprint(RasterizerBase::OverprintMode mode) {
  ChangePicture([&](RasterizerBase& rasterizer) { rasterizer.SetOverprint(mode); });
}

void PDFViewImpl::SetAntiAliasing(bool on) {
  ChangePicture([&](RasterizerBase& rasterizer) { rasterizer.SetAntiAliasing(on); });
}

void PDFViewImpl::SetThinLineMode(bool grid_fit, bool thin_stroke) {
  ChangePicture([&](RasterizerBase& rasterizer) { rasterizer.SetThinLineRules(grid_fit, thin_stroke); });
}

void PDFViewImpl::SetPathHinting(bool on) {
  ChangePicture([&](RasterizerBase& rasterizer) { rasterizer.SetPathHinting(on); });
}

void PDFViewImpl::SetImageSmoothing(bool smooth, bool high_quality) {
  ChangePicture([&](RasterizerBase& rasterizer) { rasterizer.SetImageSmoothing(smooth, high_quality); });
}

// Goes without OnPictureChanged, so this alone does not make a tiled view drop its tiles.
void PDFViewImpl::SetPostProcessMode(RasterizerBase::ColorPostProcessMode mode) {
  ChangeOption([&](RasterizerBase& rasterizer) { rasterizer.SetColorPostProcessMode(mode); });
}

// Only the style changes here; the rasterizer is not told. It still goes through ChangeOption, so
// that no pass sees a half-written colour.
void PDFViewImpl::SetBackgroundColor(std::uint8_t red, std::uint8_t green, std::uint8_t blue,
                                     std::uint8_t alpha) {
  ChangeOption([&](RasterizerBase&) { m_style.background = Premultiply(red, green, blue, alpha); });
}

void PDFViewImpl::SetDefaultPageColor(std::uint8_t red, std::uint8_t green, std::uint8_t blue,
                                      std::uint8_t alpha) {
  ChangePicture([&](RasterizerBase& rasterizer) {
    // The colour is kept in two forms, plain for the rasterizer and premultiplied for the style.
    // Both must be set in the same change, or they would disagree.
    rasterizer.SetPageColor(red, green, blue, alpha);
    m_style.paper = Premultiply(red, green, blue, alpha);
  });
}

void PDFViewImpl::SetPageTransparency(bool on) {
  ChangePicture([&](RasterizerBase& rasterizer) {
    // The flag lives in the rasterizer and in the style, and both must stay in step.
    rasterizer.SetTransparencyGrid(on);
    m_style.is_transparent = on;
  });
}

void PDFViewImpl::SetDrawPageBorders(bool on) {
  ChangePicture([&](RasterizerBase&) { m_style.has_frames = on; });
}

// The new context is in m_layers before UpdateOCGContext runs, so that call already finds it
// there.
void PDFViewImpl::SetOCGContext(const OCG::Context* context) {
  ChangePicture([&](RasterizerBase&) { m_layers.SetContext(context); });
  UpdateOCGContext();
}

}  // namespace flx::PDF
