#pragma once
#include "Common/Geometry/Matrix2D.h"
#include "PDF/Render/PDFAGG/Pixels/Surface.h"
#include "PDF/Render/PDFAGG/Spans/ISpanGenerator.h"

// Colours from bitmaps that the engine has drawn itself, in the layout of the surface being painted.
namespace flx::PDF {

// The bitmap's first pixel lies at (x, y). It must cover all that is painted.
class BufferCopySpanGenerator final : public ISpanGenerator {
public:
  BufferCopySpanGenerator(const Surface& bitmap, int x, int y) : m_bitmap(bitmap), m_x(x), m_y(y) {}
  void generate(std::uint8_t* pixels, int x, int y, int n) override;

private:
  Surface m_bitmap;
  int m_x, m_y;
};

// The tile repeats in both directions, and is sampled bilinearly.
class PatternSpanGenerator final : public ISpanGenerator {
public:
  PatternSpanGenerator(const Surface& tile, const Common::Matrix2D& device_to_tile)
      : m_tile(tile), m_device_to_tile(device_to_tile) {}
  void generate(std::uint8_t* pixels, int x, int y, int n) override;
  int GetPriceOfPixel() const override { return Prices::s_pattern; }

private:
  template <int pix_bytes>
  void Sample(std::uint8_t* pixels, int x, int y, int n) const;

  Surface m_tile;
  Common::Matrix2D m_device_to_tile;
};

}  // namespace flx::PDF
