#pragma once
#include <cstdint>
#include <memory>

#include "PDF/Color/ColorSpace.h"

namespace flx::Filters {
class Filter;
}

namespace flx::PDF {

// What can be drawn as an image: the image objects of a document, and image elements of page contents.
class ImageBase {
public:
  virtual ~ImageBase() = default;
  // The decoded samples.
  virtual std::unique_ptr<Filters::Filter> GetImageData() const = 0;
  virtual std::uint32_t GetImageDataSize() const = 0;
  virtual ColorSpace GetImageColorSpace() const = 0;
  virtual std::int32_t GetImageWidth() const = 0;
  virtual std::int32_t GetImageHeight() const = 0;
  // Null when the samples mean what the colour space says.
  virtual SDF::Obj* GetDecodeArray() const = 0;
  virtual std::int32_t GetBitsPerComponent() const = 0;
  virtual std::int32_t GetComponentNum() const = 0;
  virtual bool IsImageMask() const = 0;
  virtual bool IsImageInterpolate() const = 0;
  // A stencil mask or an array of transparent colours; null when there is none.
  virtual SDF::Obj* GetMask() const = 0;
  virtual SDF::Obj* GetSoftMask() const = 0;
  virtual SDF::Obj* GetSDFObj() const = 0;
  // 0 absolute colorimetric, 1 relative colorimetric, 2 saturation, 3 perceptual, 4 anything else.
  virtual std::int32_t GetImageRenderingIntent() const = 0;
};

}  // namespace flx::PDF
