/*
 * Pairs an element reader with a drawing engine and hands both to each page request; the reader
 * stays when the engine is replaced.
 */
#include "PDF/Render/PDFRasterizer.h"

#include "Common/Exception.h"
#include "PDF/Content/Read/ElementReader.h"
#include "PDF/Render/BuiltInRasterizer.h"

namespace flx::PDF {

PDFRasterizer::PDFRasterizer(Type type) : mp_reader(CreateElementReader()) { SetRasterizerType(type); }

PDFRasterizer::~PDFRasterizer() = default;

void PDFRasterizer::SetRasterizerType(Type type) {
  if (mp_rasterizer && mp_rasterizer->GetRasterizerType() == type) return;
  if (type == e_GDIPlus) FLX_CHECK(false, "GDI+ rasterizer is not supported on this platform.");
  auto rasterizer = std::make_unique<BuiltInRasterizer>();
  // The options are copied while the old engine still exists; the next line destroys it.
  if (mp_rasterizer) RasterizerBase::CopySettings(*rasterizer, *mp_rasterizer);
  mp_rasterizer = std::move(rasterizer);
}

void PDFRasterizer::Rasterize(const Page& page, const RasterRequest& request) {
  mp_rasterizer->Rasterize(*mp_reader, page, request);
}

}  // namespace flx::PDF
