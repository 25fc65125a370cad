#pragma once
#include <functional>
#include <string_view>

#include "Image/Image.h"

struct tiff;

namespace flx::Img {

// A page of a TIFF file.
class TIFFImage final : public Image {
public:
  // Whether a file that starts so is a classic TIFF file.
  static bool IsSignature(std::string_view start);
  // The first.
  explicit TIFFImage(FileBytes file);
  // All of them, each only while it is visited. Here a page must say what its colours are.
  static void ForEachPage(const FileBytes& file, const std::function<void(const Image& page)>& visit);
  Type GetImageType() const override { return e_tiff; }

private:
  TIFFImage() = default;
  void TIFF2Image(tiff* image);
};

}  // namespace flx::Img
