#pragma once
#include <span>
#include <vector>

#include "PDF/Image/ImageBase.h"

namespace flx {
class UString;
}
namespace flx::Filters {
class FilterReader;
}

namespace flx::PDF {

// What data are encoded with already.
enum class ImageInputFilter : int { e_none, e_dct, e_jpx, e_flate, e_ccitt_g3, e_ccitt_g4, e_ascii_hex };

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

  // --- From samples: row by row, each row from a new byte on, the high bits first.
  //
  // Bytes of gray, RGB, CMYK or one ink become JPEG, which loses detail, and all else Flate. The hints, which
  // may be null, ask for something else where it fits the samples:
  //   [/Flate] or [/Flate /Level 6]       [/JPEG /Quality 80]       [/JPEG2000] or [/JP2], without loss
  //   /RAW                                [/TMPPNG], a PNG file of RGB that becomes Flate at the save
  //   /JBIG2 or [/JBIG2 /Threshold 0.85 /SharePages 10], for one bit a pixel
  // JBIG2 is made at the save, by the last two settings that the document was given. It is lossy: characters
  // that look alike can be exchanged, the more so the lower the threshold.

  static Image Create(SDF::SDFDoc& doc, Filters::FilterReader& samples, int width, int height, int bpc,
                      const ColorSpace& cs, const SDF::Obj* hints = nullptr);
  static Image Create(SDF::SDFDoc& doc, std::span<const std::uint8_t> samples, int width, int height, int bpc,
                      const ColorSpace& cs, const SDF::Obj* hints = nullptr);
  // The rows start `stride` bytes apart.
  static Image Create(SDF::SDFDoc& doc, std::span<const std::uint8_t> samples, int width, int height,
                      int stride, int bpc, const ColorSpace& cs, const SDF::Obj* hints = nullptr);
  static Image CreateGrayImage(SDF::SDFDoc& doc, std::span<const std::uint8_t> samples, int width, int height,
                               int bpc, const SDF::Obj* hints = nullptr);
  // A stencil, which paints where its bits are 0.
  static Image CreateImageMask(SDF::SDFDoc& doc, Filters::FilterReader& samples, int width, int height,
                               const SDF::Obj* hints = nullptr);
  static Image CreateImageMask(SDF::SDFDoc& doc, std::span<const std::uint8_t> samples, int width, int height,
                               const SDF::Obj* hints = nullptr);

  // --- From encoded data, which are stored as they are.

  static Image Create(SDF::SDFDoc& doc, Filters::FilterReader& data, int width, int height, int bpc,
                      const ColorSpace& cs, ImageInputFilter filter);
  static Image Create(SDF::SDFDoc& doc, std::span<const std::uint8_t> data, int width, int height, int bpc,
                      const ColorSpace& cs, ImageInputFilter filter);

  // --- From files. JPEG and JPEG 2000 go in as they are. PNG, GIF, BMP, TIFF and JPEG XR are decoded, and
  // without hints compressed with Flate.

  static Image Create(SDF::SDFDoc& doc, const UString& path, const SDF::Obj* hints = nullptr);
  static Image Create(SDF::SDFDoc& doc, std::span<const std::uint8_t> file, const SDF::Obj* hints = nullptr);
  static Image Create(SDF::SDFDoc& doc, std::unique_ptr<Filters::Filter> flt,
                      const SDF::Obj* hints = nullptr);
  static Image CreateFromFilter(SDF::SDFDoc& doc, std::unique_ptr<Filters::Filter> file,
                                const SDF::Obj* hints = nullptr);
  // One for each page; none when the file is no TIFF file.
  static std::vector<Image> CreateImagesFromMultipageTIFF(SDF::SDFDoc& doc, const UString& path,
                                                          const SDF::Obj* hints = nullptr);

  explicit Image(SDF::Obj* image_xobject = nullptr) : mp_obj(image_xobject) {}
  // Whether the object is an image at all. Nothing else may be asked if not.
  bool IsValid() const;
  // That of the image coder among the filters, if there is one, else of the last known filter.
  CompressionKind GetCompressionKind() const;
  // Dots per inch of the file that the image was made from. They throw when the image has none.
  double GetHRes() const;
  double GetVRes() const;

  // These throw "Bad params" for an image that is a stencil itself.
  void SetMask(const Image& image_mask);
  // An array of the transparent colours: the lowest and the highest sample of each component.
  void SetMask(const SDF::Obj* mask);
  void SetSoftMask(const Image& soft_mask);
  // Puts a dithered stencil in the place of the soft mask, for formats without transparency.
  void ConvertSoftMaskToMask(SDF::Obj* soft_mask);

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

// Where all creators from samples end. Returns the image's stream.
SDF::Obj* IMPL_FLX_ImageCreate(SDF::SDFDoc& doc, Filters::FilterReader& samples, int width, int height,
                               int bpc, const ColorSpace& cs, const SDF::Obj* hints);

}  // namespace flx::PDF
