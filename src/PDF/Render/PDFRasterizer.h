#pragma once
#include <memory>

#include "PDF/Render/RasterizerBase.h"

namespace flx::PDF {

// Draws pages into buffers of the caller's, through any matrix: for tiles, bands and viewers. PDFDraw is the
// simpler way to a whole page.
//
// It serves one thread at a time; several may draw one document at once. The caller holds the document's
// lock.
class PDFRasterizer {
public:
  enum Type : int { e_BuiltIn, e_GDIPlus };
  using enum RasterizerBase::ColorPostProcessMode;

  // Throws for e_GDIPlus, as SetRasterizerType does.
  explicit PDFRasterizer(Type type = e_BuiltIn);
  ~PDFRasterizer();

  void SetRasterizerType(Type type);
  // Holds the options.
  RasterizerBase& GetRasterizer() const { return *mp_rasterizer; }

  // What goes wrong is told to the error callback. A damaged element or annotation costs only itself.
  void Rasterize(const Page& page, const RasterRequest& request);

private:
  std::unique_ptr<IPDFElementReader> mp_reader;
  std::unique_ptr<RasterizerBase> mp_rasterizer;
};

}  // namespace flx::PDF
