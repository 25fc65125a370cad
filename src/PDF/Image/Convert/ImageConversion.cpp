#include "PDF/Image/Convert/ImageConversion.h"

#include "PDF/Image/ImageBase.h"

namespace flx::PDF {

ImageConversion::ImageConversion(const ImageBase& image, std::uint32_t out_comp_num, bool is_child_mask,
                                 bool keep_spots)
    : m_out_comp_num(out_comp_num), m_is_child_mask(is_child_mask), m_keep_spots(keep_spots) {
  const ColorSpace space = is_child_mask || image.IsImageMask() ? ColorSpace() : image.GetImageColorSpace();
  if (!space) return;
  m_space_type = space.GetType();
  m_space_objs = {space.GetSDFObj(), space.GetBaseColorSpace().GetSDFObj(),
                  space.GetAlternateColorSpace().GetSDFObj()};
}

}  // namespace flx::PDF
