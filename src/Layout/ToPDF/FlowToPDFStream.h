#pragma once
#include <cstdint>
#include <memory>
#include <span>

#include "Layout/Stream/ContentHandler.h"

namespace flx::FontSupport {
class iFontProvider;
}
namespace flx::Layout {
class RunInfo;
}

namespace flx::PDF {
class FlowToPDFStreamImpl;
class PDFDoc;

// Appends laid-out pages to a document. A page is added when it ends, so a page that fails leaves nothing.
//
// The caller holds the document's exclusive lock during each call, and may save the document between two
// pages. What a page refers to, such as faces and pictures, must last until it has ended. A picture that
// comes again from the same address is stored only once, so its bytes mustn't change until the writer goes.
class FlowToPDFStream final : public Layout::NullContentStream {
public:
  // Both outlive the writer. The run, which may be null, hears what couldn't be written.
  explicit FlowToPDFStream(PDFDoc& doc, Layout::RunInfo* run_info = nullptr);
  ~FlowToPDFStream() override;

  // Is asked, after those added before, for fonts in place of those that only measure text. Outlives the
  // writer.
  void AddFontProvider(FontSupport::iFontProvider& provider);

  void SetLineWidth(std::int32_t width) override;
  void SetStrokeColor(std::uint32_t color) override;
  void SetFillColor(std::uint32_t color) override;
  void SetCapStyle(std::uint32_t cap) override;
  void SetLineCap(std::uint32_t cap) override;
  void SetLineJoin(std::uint32_t join) override;
  void SetMiterLimit(double limit) override;
  // Always ends the path, also when the pattern stays the same.
  void SetDashArray(std::span<const std::int32_t> dashes) override;
  void LineBy(std::int32_t dx, std::int32_t dy) override;
  void CubicBy(Layout::Point control1, Layout::Point control2, Layout::Point end) override;
  void QuadraticBy(Layout::Point control, Layout::Point end) override;
  void ArcBy(const Layout::Arc& arc) override;
  // Paints the path, with all its subpaths.
  void ClosePath() override;
  void MoveBy(std::int32_t dx, std::int32_t dy) override;
  void SetTextStyle(const Layout::SimpleTextStyle* style) override;
  void SetFontFace(FT::FreeTypeFace* face) override;
  void AddGlyphs(std::span<const ShapedGlyph> glyphs) override;
  void AddImage(const Layout::ImageRecord& image) override;
  void BeginPage(std::int32_t width, std::int32_t height) override;
  void EndPage() override;
  void BeginDoc() override;

private:
  std::unique_ptr<FlowToPDFStreamImpl> mp_impl;
};

}  // namespace flx::PDF
