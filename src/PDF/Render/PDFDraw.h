#pragma once
#include <array>
#include <atomic>
#include <cstdint>
#include <string_view>

#include "PDF/Render/PDFAGG/Pixels/SurfaceBuffer.h"
#include "PDF/Render/PDFRasterizer.h"

namespace flx {
class UString;
namespace Filters {
class FilterWriter;
}
}  // namespace flx

namespace flx::PDF {

// Turns pages into bitmaps and image files.
//
//   PDFDraw draw(150);
//   draw.Export(doc.GetPage(1), UString(u"page.png"), "png");
//
// It serves one thread at a time; several may draw one document at once. The caller holds the document's
// lock. What is damaged on a page is left out and told to the rasterizer's error callback; only a page that
// can't be drawn at all throws.
class PDFDraw {
public:
  // The bytes of a pixel in the order of memory.
  enum PixelFormat : int { e_rgba, e_bgra, e_rgb, e_bgr, e_gray, e_gray_alpha, e_cmyk };
  // The pixels belong to the PDFDraw, and last until it draws again. Rows start at multiples of 4 bytes.
  struct Bitmap {
    std::uint8_t* pixels = nullptr;
    int width = 0, height = 0, stride = 0;
    double dpi = 0;
  };

  explicit PDFDraw(double dpi = 92) : m_dpi(dpi) {}

  // The size of the picture comes from whichever of these two was called last.
  void SetDPI(double dpi) { m_dpi = dpi; }
  // A page that keeps its proportions is centred, unless the picture shrinks to it.
  void SetImageSize(int width, int height, bool keep_aspect_ratio = true, bool shrink_to_page = false);
  void SetPageBox(Page::Box box) { m_page_box = box; }
  // On top of the page's own.
  void SetRotate(Page::Rotate rotation) { m_rotation = rotation; }
  // Off, the first row is the bottom of the page.
  void SetFlipYAxis(bool flip) { m_flip_y = flip; }
  // Lets the page colour's alpha count, in the formats that have alpha. It is 0 at first.
  void SetPageTransparent(bool transparent) { m_page_transparent = transparent; }
  void SetPageColor(std::uint8_t red, std::uint8_t green, std::uint8_t blue, std::uint8_t alpha = 0);
  void SetDrawAnnotations(bool on) { GetRasterizer().SetDrawAnnotations(on); }
  // Any thread may set the flag to stop the drawing. May be null.
  void SetCancelFlag(const std::atomic<bool>* cancel) { mp_cancel = cancel; }
  // Tells the document's display cache which page is drawn.
  void SetRecordCurrentPage(bool on) { m_record_current_page = on; }
  // Holds all other options.
  RasterizerBase& GetRasterizer() const { return m_rasterizer.GetRasterizer(); }

  // From the page's space to pixels. It also works out the size.
  Common::Matrix2D CalcDevMtx(const Page& page);
  int GetWidth() const { return m_bitmap.width; }
  int GetHeight() const { return m_bitmap.height; }

  // Colours are premultiplied. After a cancel the pixels are partly drawn, and may be in another format.
  Bitmap GetBitmap(const Page& page, PixelFormat format = e_bgra);
  // Hands the memory of the last bitmap over, and takes other memory for the next.
  void SwapBuffer(SurfaceBuffer& buffer) { m_buffer.Swap(buffer); }
  // `opaque` overrules SetPageTransparent.
  Bitmap DrawToBuffer(const Page& page, PixelFormat format, bool demultiply, bool opaque);

  // The formats are "png", "png8", "jpeg" or "jpg", "tiff" or "tif", "tiff8" or "tif8", "bmp" and "raw", also
  // in capitals. The hints are a dictionary, or null:
  //   /ColorSpace  /Gray; or /CMYK, for "tiff"
  //   /BPC         1 for black and white PNG and TIFF files; others become gray
  //   /Dither      true, for that and for "tiff8"
  //   /Quality     of JPEG files, from 10 to 100; 60 when absent
  // False when cancelled; nothing is written then.
  bool Export(const Page& page, Filters::FilterWriter& out, std::string_view format,
              const SDF::Obj* hints = nullptr);
  // A file that exists stays as it is unless the new one is complete.
  bool Export(const Page& page, const UString& path, std::string_view format,
              const SDF::Obj* hints = nullptr);

private:
  Common::Matrix2D ScaleToSize(double pg_w, double pg_h);
  Surface PrepareBuffer(int num_comps);
  bool IsCancelled() const { return mp_cancel && *mp_cancel; }

  PDFRasterizer m_rasterizer;
  SurfaceBuffer m_buffer{SurfaceBuffer::e_filled_whole};
  Bitmap m_bitmap;

  // Negative while the size is given.
  double m_dpi;
  int m_requested_width = 0, m_requested_height = 0;
  bool m_keep_aspect_ratio = true, m_shrink_to_page = false;
  Page::Box m_page_box = Page::e_crop;
  Page::Rotate m_rotation = Page::e_0;
  bool m_flip_y = true;
  bool m_page_transparent = false;
  std::array<std::uint8_t, 4> m_page_color = {255, 255, 255, 0};
  const std::atomic<bool>* mp_cancel = nullptr;
  bool m_record_current_page = false;
};

}  // namespace flx::PDF
