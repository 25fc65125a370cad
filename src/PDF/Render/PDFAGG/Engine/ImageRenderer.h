#pragma once
#include <atomic>

#include "Common/Memory/LargeBuffer.h"
#include "PDF/Render/PDFAGG/Coverage/Rasterizer.h"
#include "PDF/Render/PDFAGG/Pixels/ColorLookupCache.h"
#include "PDF/Render/PDFAGG/Slices/SimpleScaledRenderer.h"

namespace flx::PDF {
class ClipStack;
class ContentAllowance;
class Element;
class IElementReader;
class ImageStore;
class Painter;
class PixFmt;
struct RenderOptions;

// One draw of an image or inline image.
struct ImageRenderJob {
  Element& element;
  IElementReader& reader;
  const RenderOptions& options;
  // May be null.
  const std::atomic<bool>* cancel;
  // Maps the unit square to the surface.
  Common::Matrix2D matrix;
};

// A byte of coverage for each pixel of a box.
class MaskBitmap final : public ICoverage {
public:
  MaskBitmap() = default;
  // The memory has a byte for each pixel.
  MaskBitmap(const IntBox& box, std::uint8_t* memory) : m_box(box), mp_data(memory) {}

  const IntBox& GetBox() const { return m_box; }
  std::uint8_t* Pixel(int x, int y) const {
    return mp_data + std::ptrdiff_t{y - m_box.y1} * m_box.Width() + (x - m_box.x1);
  }

  IntBox Rewind() override;
  bool NextRow(int min_y, CoverRow& row) override;

private:
  IntBox m_box;
  std::uint8_t* mp_data = nullptr;
  int m_next_row = 0;
  Span m_span = {};
};

// Draws the images of one engine, and keeps its memory from one to the next. Of data that end early or are
// damaged it draws the rows before, and reports the damage; an image that makes no sense throws.
class ImageRenderer {
public:
  ImageRenderer(PixFmt& pixfmt, const ClipStack& clip, Painter& painter, ImageStore& store,
                ContentAllowance& allowance)
      : m_pixfmt(pixfmt), m_clip(clip), m_painter(painter), m_store(store), m_allowance(allowance) {}

  // Anything but a stencil mask, through its own mask if it has one.
  void Render(const ImageRenderJob& job);
  // Where a stencil mask paints. Valid until the next image.
  MaskBitmap RenderStencil(const ImageRenderJob& job);
  // Colour management may change between jobs.
  void ForgetColors() { m_grays = {}; }

private:
  // False when nothing of the image can be seen.
  bool Begin(const ImageRenderJob& job);
  MaskBitmap RenderMask(const ImageRenderJob& job, bool is_child_mask);
  void RenderBaseImage(const ImageRenderJob& job);
  void RenderBlackBox(const ImageRenderJob& job);
  void Paint(const ImageRenderJob& job, CachedImage& image);
  CachedImageHandle GetImage(const ImageRenderJob& job, bool is_child_mask, std::uint32_t out_comp_num,
                             bool keep_spots);
  parallel_pipeline::SlicePlan MakePlan(const ImageRenderJob& job, const CachedImage& image) const;
  void Draw(const ImageRenderJob& job, CachedImage& image, const ImageColors& colors,
            ImageSliceRenderer::Target target);

  PixFmt& m_pixfmt;
  const ClipStack& m_clip;
  Painter& m_painter;
  ImageStore& m_store;
  ContentAllowance& m_allowance;

  // Of the image being drawn.
  Rect m_visible_area;
  IntBox m_visible;

  Common::LargeBufferPool m_pool;
  ColorLookupCache m_grays;
  ImageSliceRenderers::SimpleScaledRenderer m_upright_renderer;
  Rasterizer m_outline;
};

// The corners of an image on the device: top left, top right, bottom right, bottom left.
std::array<Common::Point, 4> GetImageQuad(const Common::Matrix2D& matrix);

}  // namespace flx::PDF
