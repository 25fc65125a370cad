/*
 * Reports an image's component count and whether its samples are palette indexes, or no value when
 * its colour space can't be read.
 */
#include "SDF/Read/ImageColors.h"

#include "Common/Exception.h"
#include "PDF/Image/Image.h"
#include "SDF/Obj.h"

namespace flx::SDF {

std::optional<ImageColors> FindImageColors(const Obj& image) {
  try {
    Obj* const own_space = image.FindObj(e_ColorSpace);
    // An own entry is taken as it stands, without the change to RGB that Image makes for JPEG
    // 2000.
    const PDF::ColorSpace space =
        own_space ? PDF::ColorSpace(own_space) : PDF::Image(const_cast<Obj*>(&image)).GetImageColorSpace();
    return ImageColors{space.GetComponentNum(), space.GetType() == PDF::ColorSpace::e_indexed};
  } catch (const Common::Exception&) {
    // The data name their colours too.
    return std::nullopt;
  }
}

}  // namespace flx::SDF
