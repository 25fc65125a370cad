// Soft masks: their group is drawn by the child engine, and reduced to a byte for each pixel.
#include <array>

#include "Common/Exception.h"
#include "Common/Numbers.h"
#include "PDF/Content/FormXObj.h"
#include "PDF/Function/Function.h"
#include "PDF/Render/PDFAGG/Caches/SoftMaskCache.h"
#include "PDF/Render/PDFAGG/DrawingPrices.h"
#include "PDF/Render/PDFAGG/Engine/RenderState.h"
#include "PDF/Render/PDFAGG/Pixels/PixelMath.h"

namespace flx::PDF {

namespace {

// 0.3, 0.59 and 0.11 of 65536.
std::uint8_t Luminosity(unsigned red, unsigned green, unsigned blue) {
  return static_cast<std::uint8_t>((19661 * red + 38666 * green + 7209 * blue + 32800) >> 16);
}

// Empty also when it is damaged, which shouldn't cost what is painted through the mask.
ColorSpace FindColorSpace(const SoftMask& mask) {
  try {
    return mask.GetColorSpace();
  } catch (const Common::Exception&) {
    return {};
  }
}

bool IsIsolated(const SoftMask& mask) {
  bool isolated = false, knockout = false;
  FormXObj(mask.GetGroupForm()).IsTransparencyGroup(isolated, knockout);
  return isolated;
}

// How the pixels of a mask's group become the mask.
class MaskReducer {
public:
  explicit MaskReducer(const SoftMask& mask) : m_is_alpha(mask.IsAlpha()), m_is_isolated(IsIsolated(mask)) {
    const ColorSpace space = FindColorSpace(mask);
    m_pix_bytes = space && space.GetComponentNum() == 4 ? 5 : 4;
    if (!m_is_alpha) SetBackdrop(mask, space);
    ReduceRow(m_backdrop.data(), &m_outside, 1);
    SetTransfer(Function(mask.GetTransferFunction()));
  }

  int GetPixBytes() const { return m_pix_bytes; }
  // What the group is drawn on. An isolated one meets the backdrop only as a whole, so its blend modes don't
  // see that.
  std::array<std::uint8_t, 5> GetFirstPixel() const {
    return m_is_isolated ? std::array<std::uint8_t, 5>{} : m_backdrop;
  }
  // The mask where its group paints nothing.
  std::uint8_t GetOutside() const { return m_outside; }

  void LayOverBackdrop(std::uint8_t* p, int n) const {
    if (!m_is_isolated) return;
    for (int i = 0; i < n; ++i, p += m_pix_bytes) {
      const int alpha = p[m_pix_bytes - 1];
      for (int j = 0; j < m_pix_bytes; ++j) p[j] = SourceOver(p[j], alpha, m_backdrop[j]);
    }
  }

  // The values may replace the pixels.
  void ReduceRow(const std::uint8_t* p, std::uint8_t* values, int n) const {
    if (m_is_alpha) {
      for (int i = 0; i < n; ++i, p += m_pix_bytes) values[i] = p[m_pix_bytes - 1];
    } else if (m_pix_bytes == 4) {
      for (int i = 0; i < n; ++i, p += 4) values[i] = Luminosity(p[2], p[1], p[0]);
    } else {
      for (int i = 0; i < n; ++i, p += 5)
        values[i] = Luminosity(MulBytes(p[0], p[3]), MulBytes(p[1], p[3]), MulBytes(p[2], p[3]));
    }
    if (!m_has_transfer) return;
    for (int i = 0; i < n; ++i) values[i] = m_transfer[values[i]];
  }

private:
  // Opaque, and black unless the mask says otherwise.
  void SetBackdrop(const SoftMask& mask, const ColorSpace& space) {
    m_backdrop[m_pix_bytes - 1] = 255;
    ColorPt color, device;
    if (!space || !mask.GetBackdropColor(color)) return;
    if (m_pix_bytes == 4) {
      space.Convert2RGB(color, device);
      for (int i = 0; i < 3; ++i) m_backdrop[i] = Common::ToRoundedByte(device[2 - i]);
    } else {
      space.Convert2CMYK(color, device);
      for (int i = 0; i < 4; ++i) m_backdrop[i] = 255 - Common::ToRoundedByte(device[i]);
    }
  }

  void SetTransfer(const Function& function) {
    m_has_transfer = function && function.GetType() != Function::e_identity &&
                     function.GetInputCardinality() == 1 && function.GetOutputCardinality() == 1;
    if (!m_has_transfer) return;
    for (int value = 0; value < 256; ++value) {
      const double in = value / 255.0;
      double out = 0;
      function.Eval(&in, &out);
      m_transfer[value] = Common::ToRoundedByte(out);
    }
    m_outside = m_transfer[m_outside];
  }

  bool m_is_alpha, m_is_isolated;
  int m_pix_bytes;
  std::array<std::uint8_t, 5> m_backdrop = {};
  std::uint8_t m_outside = 0;
  bool m_has_transfer = false;
  std::array<std::uint8_t, 256> m_transfer;
};

}  // namespace

void RenderPage::RenderSoftMask(const GState& gs, const Common::Matrix2D& device, const IntBox& needed) {
  if (!mp_soft_masks) mp_soft_masks = std::make_unique<SoftMaskCache>();
  SoftMaskCache& cache = *mp_soft_masks;
  const SoftMask& mask = *gs.GetSoftMask();
  const Common::Matrix2D to_device = device * gs.GetSoftMaskTransform() * mask.GetMatrix();
  const bool is_same_mask = cache.mask == mask.GetSDFObj() && cache.to_device == to_device;
  if (!is_same_mask || !(needed.IsEmpty() || cache.valid_box.Contains(needed))) {
    // A mask that serves a second element will serve more.
    const IntBox& clip = m_clip_stack.pixel_box();
    const bool had_clip = is_same_mask && cache.uses > 1;
    cache.uses = is_same_mask ? cache.uses + 1 : 1;
    cache.Forget();
    cache.valid_box = had_clip ? m_pixfmt.GetSurface().Box() : is_same_mask ? Union(clip, needed) : needed;
    cache.bitmap = DrawSoftMask(mask, to_device, cache.valid_box, cache.memory);
    cache.mask = mask.GetSDFObj();
    cache.to_device = to_device;
  }
  m_pixfmt.State().soft_mask = cache.bitmap;
}

SoftMaskBitmap RenderPage::DrawSoftMask(const SoftMask& mask, const Common::Matrix2D& to_device, IntBox box,
                                        SurfaceBuffer& memory) {
  const MaskReducer reducer(mask);
  Rect form_box;
  const bool has_box = mask.GetBBox(form_box);
  if (has_box) {
    form_box.Normalize();
    box = Intersection(box, TouchedPixels(form_box.Transform(to_device)));
  }
  if (box.IsEmpty()) return {.is_present = true, .outside = reducer.GetOutside()};

  const Surface pixels = MakeOffscreen(memory, box, reducer.GetPixBytes());
  for (int y = 0; y < pixels.height && !IsCancelled(); ++y)
    FillPixels(pixels, {0, y, pixels.width, y + 1}, reducer.GetFirstPixel().data());
  m_painter.CountAsPainted(box, Prices::s_soft_mask);
  mp_reader->SoftMaskBegin(true);
  DrawOffscreen({{.surface = pixels, .softmask_render = true}, box.x1, box.y1}, to_device,
                has_box ? &form_box : nullptr);

  // The mask takes the place of the pixels, which are read before they are overwritten.
  for (std::ptrdiff_t y = 0; y < pixels.height && !IsCancelled(); ++y) {
    reducer.LayOverBackdrop(pixels.Row(y), pixels.width);
    reducer.ReduceRow(pixels.Row(y), pixels.row0 + y * pixels.width, pixels.width);
  }
  return {true,         pixels.row0,   -box.x1,      -box.y1,
          pixels.width, pixels.height, pixels.width, reducer.GetOutside()};
}

}  // namespace flx::PDF
