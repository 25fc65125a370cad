#pragma once
#include <span>

#include "Image/Image.h"

namespace flx::Img {

class JPEGImage final : public Image {
public:
  explicit JPEGImage(FileBytes file);
  std::unique_ptr<Filters::Filter> GetImageData() const override;
  Type GetImageType() const override { return e_jpeg; }
};

bool IsProgressiveJPEG(std::span<const std::uint8_t> file);
// What a file really holds, whatever is said of it elsewhere. Throws when no viewer of images would show it.
struct JPEGFrame {
  int width = 0, height = 0, component_count = 0;
};
JPEGFrame ReadJPEGFrame(std::span<const std::uint8_t> file);
// Gives a JFIF file another resolution, in dots per inch, and removes the metadata that may contradict it.
// Works in place; the span shrinks from the front.
void SetJPEGResolution(std::span<std::uint8_t>& file, double dpi);

}  // namespace flx::Img
