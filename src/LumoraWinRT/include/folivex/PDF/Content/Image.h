#pragma once
#include <cstdint>
#include <span>

#include <folivex/PDF/Content/ColorSpace.h>
#include <folivex/Runtime/Activation.h>
#include <folivex/Runtime/Async.h>
#include <folivex/Runtime/String.h>

namespace folivex {
class IRandomAccessStream;
class StorageFile;
}  // namespace folivex
namespace folivex::Filters {
class FilterReader;
}
namespace folivex::SDF {
class Obj;
class SDFDoc;
}  // namespace folivex::SDF

namespace folivex::PDF {

// What image data are encoded with already.
enum class ImageInputFormat { e_none, e_dct, e_jpx, e_flate, e_ccitt_g3, e_ccitt_g4, e_ascii_hex };

// An image that pages of a document can show.
//
// Samples go row by row, each row from a new byte on, the high bits first. Without hints, bytes of gray, RGB,
// CMYK or one ink are compressed as JPEG, which loses detail, and all else without loss. The hints ask for
// something else, where it fits the samples:
//   [/Flate], [/JPEG /Quality 80], [/JPEG2000], /RAW or, for one bit a pixel, /JBIG2
//
// A photo is shown as the camera stored it, and most phones store upright ones lying on their left side. The
// object's /Orientation is 6 then, as in the Exif data. This shows it upright, in a box from (x, y) on:
//   builder->CreateImage(photo, Common::Matrix2D::New(0, -height, width, 0, x, y + height));
// Convert::ToPdf turns photos by itself.
class Image : public virtual IClosable {
public:
  struct Statics : IActivationFactory {
    static constexpr auto s_name = "folivex.PDF.Image";
    using AsyncImage = Ref<IAsyncOperation<Ref<Image>>>;
    virtual Ref<Image> New(const Ref<SDF::Obj>& image_xobject) = 0;

    // Image files.
    virtual Ref<Image> Create(const Ref<SDF::SDFDoc>& doc, const String& path,
                              const Ref<SDF::Obj>& encoder_hints = nullptr) = 0;
    virtual Ref<Image> Create(const Ref<SDF::SDFDoc>& doc, std::span<const std::uint8_t> file,
                              const Ref<SDF::Obj>& encoder_hints = nullptr) = 0;
    // Data that are stored as they are.
    virtual Ref<Image> Create(const Ref<SDF::SDFDoc>& doc, const Ref<Filters::FilterReader>& data,
                              std::int32_t width, std::int32_t height, std::int32_t bpc,
                              const Ref<ColorSpace>& color_space, ImageInputFormat input_format) = 0;
    virtual Ref<Image> Create(const Ref<SDF::SDFDoc>& doc, std::span<const std::uint8_t> data,
                              std::int32_t width, std::int32_t height, std::int32_t bpc,
                              const Ref<ColorSpace>& color_space, ImageInputFormat input_format) = 0;
    // Samples.
    virtual Ref<Image> Create(const Ref<SDF::SDFDoc>& doc, std::span<const std::uint8_t> samples,
                              std::int32_t width, std::int32_t height, std::int32_t bpc,
                              const Ref<ColorSpace>& color_space,
                              const Ref<SDF::Obj>& encoder_hints = nullptr) = 0;

    virtual AsyncImage CreateAsync(const Ref<SDF::SDFDoc>& doc, const String& path,
                                   const Ref<SDF::Obj>& encoder_hints = nullptr) = 0;
    virtual AsyncImage CreateAsync(const Ref<SDF::SDFDoc>& doc, const Ref<IRandomAccessStream>& file,
                                   const Ref<SDF::Obj>& encoder_hints = nullptr) = 0;

    virtual Ref<Image> CreateImageMask(const Ref<SDF::SDFDoc>& doc, std::span<const std::uint8_t> samples,
                                       std::int32_t width, std::int32_t height,
                                       const Ref<SDF::Obj>& encoder_hints = nullptr) = 0;
    virtual Ref<Image> CreateImageMask(const Ref<SDF::SDFDoc>& doc, const Ref<Filters::FilterReader>& samples,
                                       std::int32_t width, std::int32_t height,
                                       const Ref<SDF::Obj>& encoder_hints = nullptr) = 0;
  };
  // That of a stream in a document. IsValid tells whether it is an image.
  static Ref<Image> New(const Ref<SDF::Obj>& image_xobject) { return Factory<Statics>().New(image_xobject); }
  // New images, with the arguments that Statics gives: from an image file or its bytes, from encoded data, or
  // from samples.
  static Ref<Image> Create(const Ref<SDF::SDFDoc>& doc, const auto& source, const auto&... args) {
    return Factory<Statics>().Create(doc, source, args...);
  }
  // From an image file, in another thread. Don't use the document meanwhile.
  static Ref<IAsyncOperation<Ref<Image>>> CreateAsync(const Ref<SDF::SDFDoc>& doc, const auto& source,
                                                      const Ref<SDF::Obj>& encoder_hints = nullptr) {
    return Factory<Statics>().CreateAsync(doc, source, encoder_hints);
  }
  // A stencil of one bit a pixel, which paints where they are 0. Null when the reader was closed.
  static Ref<Image> CreateImageMask(const Ref<SDF::SDFDoc>& doc, const auto& samples, std::int32_t width,
                                    std::int32_t height, const Ref<SDF::Obj>& encoder_hints = nullptr) {
    return Factory<Statics>().CreateImageMask(doc, samples, width, height, encoder_hints);
  }

  // Becomes the other image, and changes neither.
  virtual void Assign(const Ref<Image>& other) = 0;
  // All but Assign and GetSDFObj fail for an image that isn't.
  virtual bool IsValid() = 0;
  virtual Ref<SDF::Obj> GetSDFObj() = 0;
  // Of the samples, in bytes.
  virtual std::int32_t GetImageDataSize() = 0;
  virtual Ref<ColorSpace> GetImageColorSpace() = 0;
  virtual std::int32_t GetImageWidth() = 0;
  virtual std::int32_t GetImageHeight() = 0;
  // These return null where there is none.
  virtual Ref<SDF::Obj> GetDecodeArray() = 0;
  virtual std::int32_t GetBitsPerComponent() = 0;
  virtual std::int32_t GetComponentNum() = 0;
  virtual bool IsImageMask() = 0;
  virtual bool IsImageInterpolate() = 0;

  virtual Ref<SDF::Obj> GetMask() = 0;
  // These fail for an image that is a stencil itself. The first takes one, and the second an array of the
  // transparent colours: the lowest and the highest sample of each component.
  virtual void SetMask(const Ref<Image>& image_mask) = 0;
  virtual void SetMask(const Ref<SDF::Obj>& mask) = 0;
  virtual Ref<SDF::Obj> GetSoftMask() = 0;
  // A gray image, whose samples are the opacity.
  virtual void SetSoftMask(const Ref<Image>& soft_mask) = 0;
  virtual RenderingIntent GetImageRenderingIntent() = 0;

  // A file that exists stays as it is unless the new one is complete.
  virtual void ExportAsTiff(const String& path) = 0;
  virtual Ref<IAsyncAction> ExportAsTiffAsync(const Ref<StorageFile>& file) = 0;
  virtual void ExportAsPng(const String& path) = 0;
  virtual Ref<IAsyncAction> ExportAsPngAsync(const Ref<StorageFile>& file) = 0;
};

}  // namespace folivex::PDF
