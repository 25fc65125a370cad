#pragma once
#include <cstdint>
#include <optional>
#include <vector>

#include "PDF/Base/Rect.h"
#include "PDF/Image/Image.h"

namespace flx::PDF {
class IPDFElementReader;
class Page;
class RasterizerBase;

struct PictureSettings {
  double dpi = 140;
  // Of one slice.
  std::uint64_t max_image_pixels = 2'000'000;
  bool prefers_jpeg = false;
  // Of 100.
  std::optional<int> jpeg_quality = {};
};

// A band of a page's picture, as wide as all others.
struct PictureSlice {
  Image image;
  // On the page.
  Rect box;
};

// The images of a page that didn't get them after all.
void FreeSlices(std::vector<PictureSlice>& slices);

// Draws what the reader delivers of the page, within the page box and on white, and adds the images to the
// page's document. None where there is nothing to draw. Throws if anything of the page can't be drawn.
std::vector<PictureSlice> DrawSlices(const Page& page, const Rect& page_box, IPDFElementReader& reader,
                                     RasterizerBase& rasterizer, const PictureSettings& settings);

}  // namespace flx::PDF
