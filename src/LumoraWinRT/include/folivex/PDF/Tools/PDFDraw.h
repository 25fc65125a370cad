#pragma once
#include <cstdint>
#include <vector>

#include <folivex/Runtime/Activation.h>
#include <folivex/Runtime/Async.h>
#include <folivex/Runtime/Color.h>
#include <folivex/Runtime/String.h>

namespace folivex {
class IRandomAccessStream;
}
namespace folivex::Filters {
class IFilter;
}
namespace folivex::SDF {
class Obj;
}
namespace folivex::Xaml {
class WriteableBitmap;
}

namespace folivex::PDF {
class Page;
enum class PageBox;
enum class PageRotate;
namespace OCG {
class Context;
}

// The picture of a page: pixels of blue, green, red and alpha, premultiplied.
class BitmapInfo : public virtual IClosable {
public:
  struct Statics : IActivationFactory {
    static constexpr auto s_name = "folivex.PDF.BitmapInfo";
    virtual Ref<BitmapInfo> New() = 0;
  };
  // An empty one.
  static Ref<BitmapInfo> New() { return Factory<Statics>().New(); }

  // Both copy.
  virtual std::vector<std::uint8_t> GetBuffer() = 0;
  // The four bytes of a pixel in one number, in the order of memory.
  virtual std::vector<std::uint32_t> GetBufferAsPixels() = 0;
  virtual std::int32_t GetWidth() = 0;
  virtual std::int32_t GetHeight() = 0;
  // The bytes of a row.
  virtual std::int32_t GetStride() = 0;
  virtual double GetDPI() = 0;
};

// Turns pages into bitmaps and image files:
//   PDFDraw::New(150)->Export(doc->GetPage(1), "page.png");
//
// Each drawing has the options that were set when it was started. Those of one PDFDraw come one after the
// other. None takes the document's lock, so hold a read level if other threads change the document.
class PDFDraw : public virtual IClosable {
public:
  struct Statics : IActivationFactory {
    static constexpr auto s_name = "folivex.PDF.PDFDraw";
    virtual Ref<PDFDraw> New(double dpi = 92) = 0;
  };
  static Ref<PDFDraw> New(const auto&... dpi) { return Factory<Statics>().New(dpi...); }

  // The size of the picture comes from whichever of these was called last.
  virtual void SetDPI(double dpi) = 0;
  // A page that keeps its proportions is centred, unless the picture shrinks to it.
  virtual void SetImageSize(std::int32_t width, std::int32_t height, bool preserve_aspect_ratio,
                            bool shrink_to_page) = 0;
  // Keeps the proportions, and leaves the last option as it is.
  virtual void SetImageSize(std::int32_t width, std::int32_t height) = 0;
  virtual void SetPageBox(PageBox box) = 0;
  // Off, the first row is the bottom of the page.
  virtual void SetFlipYAxis(bool flip) = 0;
  // On top of the page's own.
  virtual void SetRotate(PageRotate rotation) = 0;

  virtual void SetDrawAnnotations(bool on) = 0;
  // Fills form fields with a light blue, but for those that are signed.
  virtual void SetUnsignedSignatureHighlight(bool on) = 0;
  // Above 1, text becomes lighter. Numbers below 1e-8 change nothing.
  virtual void SetGamma(double exponent) = 0;
  // Which layers are drawn. Null stands for what the document says.
  virtual void SetOCGContext(const Ref<OCG::Context>& context) = 0;
  // Shows the annotations that are for printing, in place of those for the screen.
  virtual void SetPrintMode(bool on) = 0;
  virtual void SetPageTransparent(bool transparent) = 0;
  // The alpha doesn't count.
  virtual void SetDefaultPageColor(Color color) = 0;
  virtual void SetAntiAliasing(bool on) = 0;
  // Moves lines to whole pixels.
  virtual void SetPathHinting(bool on) = 0;
  // Whether the widths of lines become whole pixels, and whether lines are at least one pixel wide.
  virtual void SetThinLineOptions(bool grid_fit, bool stroke_adjust) = 0;
  virtual void SetImageRenderingOptions(bool smoothing, bool high_quality) = 0;
  // Whether outlines of characters and the like are kept for the next drawing. Off also frees them.
  virtual void SetCaching(bool on) = 0;
  // 1 inverts the colours, 0 doesn't.
  virtual void SetPostProcessMode(std::int32_t mode) = 0;

  // Only on a UI thread.
  virtual Ref<IAsyncOperation<Ref<Xaml::WriteableBitmap>>> GetWriteableBitmapAsync(const Ref<Page>& page) = 0;
  virtual Ref<IAsyncOperation<Ref<BitmapInfo>>> GetBitmapAsync(const Ref<Page>& page) = 0;

  // The formats are "png", "png8", "jpeg", "tiff", "tiff8", "bmp" and "raw". The hints are a dictionary:
  //   /ColorSpace  /Gray; or /CMYK, for "tiff"
  //   /BPC         1 for black and white PNG and TIFF files
  //   /Dither      true, for that and for "tiff8"
  //   /Quality     of JPEG files, from 10 to 100
  //
  // The stream tells its content type, as in "image/png".
  virtual Ref<IAsyncOperation<Ref<IRandomAccessStream>>> ExportAsStreamAsync(const Ref<Page>& page,
                                                                             const String& format) = 0;
  virtual Ref<IAsyncAction> ExportAsync(const Ref<Page>& page, const Ref<Filters::IFilter>& filter,
                                        const String& format,
                                        const Ref<SDF::Obj>& encoder_hints = nullptr) = 0;
  // A file that exists stays as it is unless the new one is complete. The name of the file doesn't choose the
  // format.
  virtual void Export(const Ref<Page>& page, const String& path, const String& format = "PNG",
                      const Ref<SDF::Obj>& encoder_hints = nullptr) = 0;
};

}  // namespace folivex::PDF
