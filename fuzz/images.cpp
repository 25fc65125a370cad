// Imports an image file.
#include "Image/Image.h"
#include "StreamInput.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* input, std::size_t size) {
  try {
    const auto image = flx::Img::Image::Create(
        std::make_unique<flx::Filters::ExtBufInputFilter>(std::span<const std::uint8_t>(input, size)));
    if (image && image->IsValid()) flx::ReadAll(*image->GetImageData());
  } catch (const flx::Common::Exception&) {
  }
  return 0;
}
