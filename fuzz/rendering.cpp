// Opens a document and draws its first pages small, with options that the size of the input chooses.
#include "PDF/PDFDoc.h"
#include "PDF/Render/PDFDraw.h"
#include "StreamInput.h"

using flx::PDF::PDFDraw;
using flx::PDF::RasterizerBase;

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  try {
    const flx::PDF::PDFDoc doc({data, size});
    PDFDraw draw;
    draw.SetImageSize(96, 96);
    draw.SetPageTransparent(size & 1);
    RasterizerBase& options = draw.GetRasterizer();
    options.SetOverprint(size & 2 ? RasterizerBase::e_op_on : RasterizerBase::e_op_off);
    options.SetHighlightFields(size & 4);
    options.SetFlattening(size % 17 == 0);
    int pages_left = 2;
    for (auto page = doc.GetPageIterator(); page != doc.PageEnd() && pages_left-- > 0; ++page)
      draw.GetBitmap(*page, static_cast<PDFDraw::PixelFormat>(size % 7));
  } catch (const flx::Common::Exception&) {
  }
  return 0;
}
