/*
 * Draws each page small, reduces the picture to a palette and stores it as an indexed image in the
 * page's dictionary. One PDFDraw serves all pages, so its options are set once, before the loop.
 * Each page is finished before the next is drawn.
 */
#include "PDF/Render/PageThumbnails.h"

#include <algorithm>

#include <leptonica/allheaders.h>

#include "Common/Exception.h"
#include "Common/Numbers.h"
#include "PDF/Image/Files/RasterColorSpace.h"
#include "PDF/Image/Image.h"
#include "PDF/PDFDoc.h"
#include "PDF/Render/BitmapConverter.h"
#include "PDF/Render/PDFDraw.h"

namespace flx::PDF {

namespace {

PDFDraw::Bitmap DrawSmall(PDFDraw& draw, const Page& page, std::uint32_t size) {
  const double width = IMPL_FLX_PageGetPageWidth(page.GetSDFObj(), Page::e_crop);
  const double height = IMPL_FLX_PageGetPageHeight(page.GetSDFObj(), Page::e_crop);
  const double longer = std::max(width, height);
  // Dividing by the longer side keeps the proportions and gives that side exactly `size`. A page
  // of 612 by 792 at size 128 comes to 98.9 by 128 before the conversion to integers.
  draw.SetImageSize(Common::SaturatedInteger<int>(size * (width / longer)),
                    Common::SaturatedInteger<int>(size * (height / longer)));
  return draw.GetBitmap(page, PDFDraw::e_rgba);
}

Image CreateIndexedImage(SDF::SDFDoc& doc, const PDFDraw::Bitmap& bitmap) {
  const Common::PixPtr pix =
      Img::ColorToPalettePix(bitmap.pixels, bitmap.width, bitmap.height, bitmap.stride, /*dither=*/false);
  FLX_CHECK(pix, "The colours of the thumbnail could not be reduced");
  // Leptonica counts the length of a row in words of 32 bits.
  const int stride = 4 * pixGetWpl(pix.get());
  // The span points into `pix`, which has to live until the image has been created.
  const std::span indices(reinterpret_cast<const std::uint8_t*>(pixGetData(pix.get())),
                          static_cast<std::size_t>(stride) * bitmap.height);
  const ColorSpace colors = CreatePaletteCS(doc, Img::GetPalette(*pix), /*has_alpha=*/false);
  return Image::Create(doc, indices, bitmap.width, bitmap.height, stride, 8, colors);
}

}  // namespace

void IMPL_FLX_PDFDocGenerateThumbnails(SDF::SDFDoc& doc, std::uint32_t size) {
  PDFDraw draw;
  RasterizerBase& rasterizer = draw.GetRasterizer();
  rasterizer.SetImageSmoothing(false);
  rasterizer.SetCaching(false);
  rasterizer.SetOverprint(RasterizerBase::e_op_off);
  const PageIterator end = IMPL_FLX_PDFDocPageEnd(doc);
  for (PageIterator page = IMPL_FLX_PDFDocPageBegin(doc); page != end; ++page)
    page->GetSDFObj()->Put(SDF::e_Thumb, CreateIndexedImage(doc, DrawSmall(draw, *page, size)).GetSDFObj());
}

}  // namespace flx::PDF
