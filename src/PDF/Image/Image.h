#pragma once
#include "PDF/Image/ImageBase.h"

namespace flx::PDF {

// A handle on an image XObject. It owns nothing; the document outlives it.
class Image : public ImageBase {
public:
  enum CompressionKind : int {
    e_jbig2 = 0,
    e_ccitt = 1,
    e_dct = 2,
    e_jpx = 3,
    e_flate = 4,
    e_lzw = 5,
    e_run_length = 6,
    e_other = 7
  };

  explicit Image(SDF::Obj* image_xobject = nullptr) : mp_obj(image_xobject) {}
  // Whether the object is an image at all. Nothing else may be asked if not.
  bool IsValid() const;
  // That of the image coder among the filters, if there is one, else of the last known filter.
  CompressionKind GetCompressionKind() const;
  // Dots per inch of the file that the image was made from. They throw when the image has none.
  double GetHRes() const;
  double GetVRes() const;

  std::unique_ptr<Filters::Filter> GetImageData() const override;
  std::uint32_t GetImageDataSize() const override;
  ColorSpace GetImageColorSpace() const override;
  std::int32_t GetImageWidth() const override;
  std::int32_t GetImageHeight() const override;
  SDF::Obj* GetDecodeArray() const override;
  std::int32_t GetBitsPerComponent() const override;
  std::int32_t GetComponentNum() const override;
  bool IsImageMask() const override;
  bool IsImageInterpolate() const override;
  SDF::Obj* GetMask() const override;
  SDF::Obj* GetSoftMask() const override;
  SDF::Obj* GetSDFObj() const override { return mp_obj; }
  std::int32_t GetImageRenderingIntent() const override;

private:
  SDF::Obj* mp_obj;
};

}  // namespace flx::PDF
