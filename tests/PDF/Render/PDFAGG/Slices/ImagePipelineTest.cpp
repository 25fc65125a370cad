/*
 * Draws images of random samples through the sliced pipeline and requires the same page whatever
 * the height of the slices, the tiling or the source of the samples. Draw builds the chain for one
 * picture: a PixFmt, a clip, a Painter, a plan and one of two renderers, which RenderSlices then
 * feeds. The picture made in a single slice serves as the reference for the others. Cancelling is
 * tested on the storing of the levels alone.
 */
#include "PDF/Render/PDFAGG/Slices/ImagePipeline.h"

#include <gtest/gtest.h>

#include <random>

#include "Common/Memory/LargeBuffer.h"
#include "PDF/Image/Image.h"
#include "PDF/Render/PDFAGG/Coverage/ClipStack.h"
#include "PDF/Render/PDFAGG/Engine/ImageRenderer.h"
#include "PDF/Render/PDFAGG/Engine/Painter.h"
#include "PDF/Render/PDFAGG/Pixels/PixFmt.h"
#include "PDF/Render/PDFAGG/Pixels/TestSurface.h"
#include "PDF/Render/PDFAGG/Slices/GenericAGGRenderer.h"
#include "PDF/SmallDoc.h"

namespace flx::PDF::parallel_pipeline {
namespace {

using Common::Matrix2D;
using ImageSliceRenderers::SimpleScaledRenderer;

constexpr IntBox s_page = {0, 0, 64, 64};

// Half transparent, so that a pixel shows when it is painted twice.
TestSurface::Bytes Draw(CachedImage& image, const Matrix2D& matrix, int rows_per_slice,
                        const IntBox& visible = s_page) {
  // One zero byte for each component and one for alpha, so the page starts out empty.
  TestSurface surface(s_page.x2, s_page.y2, TestSurface::Bytes(image.m_out_comp_num + 1));
  PixFmt pixfmt;
  pixfmt.State().surface = surface.View();
  pixfmt.SetConstantAlpha(false, 0.5, false);
  const ClipStack clip(ToRect(visible));
  Painter painter(pixfmt, clip);
  const auto target = [&](ICoverage& shape, ISpanGenerator& source) { painter.Fill(shape, source); };
  ColorLookupCache grays;
  const ImageColors colors(image, surface.pix_bytes, grays);
  SlicePlan plan(image, matrix, visible, {});
  // The height has to be set before a renderer is given the plan.
  plan.rows_per_slice = rows_per_slice;
  Common::LargeBufferPool pool;
  // Matrices the simple renderer can't draw go through the outline of the image, a quadrilateral
  // that must be in the rasterizer before the renderer gets it.
  if (SimpleScaledRenderer::CanDraw(matrix)) {
    SimpleScaledRenderer renderer;
    renderer.Reset(plan, colors, target);
    RenderSlices(image, plan, renderer, pool, nullptr);
  } else {
    Rasterizer outline;
    outline.Reset(ToRect(s_page));
    outline.AddPolygon(GetImageQuad(matrix));
    ImageSliceRenderers::GenericAGGRenderer renderer(plan, outline, colors, target);
    RenderSlices(image, plan, renderer, pool, nullptr);
  }
  return surface.bytes;
}

TEST(ImagePipeline, DrawsAlikeAtAnySliceHeightInTilesAndFromStoredLevels) {
  // Rows are padded to whole bytes: 301 pixels of 1 bit take 38 bytes, of 4 bits 151. The second
  // image breaks off 7 bytes into its 91st row, so missing samples have to come out alike too.
  const struct {
    const char* entries;
    int bytes, out_comp_num;
  } images[] = {
      {"/ColorSpace /DeviceRGB /BitsPerComponent 8", 301 * 3 * 203, 3},
      {"/ColorSpace /DeviceRGB /BitsPerComponent 8", 301 * 3 * 90 + 7, 3},
      {"/ColorSpace /DeviceGray /BitsPerComponent 1", 38 * 203, 3},
      {"/ColorSpace /DeviceGray /BitsPerComponent 4 /Interpolate true", 151 * 203, 4},
      {"/ColorSpace /DeviceCMYK /BitsPerComponent 8 /Mask [0 200 0 200 0 200 0 200]", 301 * 4 * 203, 4},
  };
  const Matrix2D matrices[] = {
      {64, 0, 0, -48, 0, 64},      {-200, 0, 0, 140, 100, -30},    {0, 100, 70, 0, -3, -20},
      {300, 0, 0, -9, -50, 30},    {900, 0, 0, -700, -400, 300},   {50, 29, -20, 34, 20, 0},
      {170, -9, 6, -120, -50, 90}, {700, 400, 300, -500, -400, 0}, {60, 40, 3, -4, 0, 9},
  };
  std::mt19937 random(1);
  for (const auto& [entries, bytes, out_comp_num] : images) {
    std::string samples(bytes, 0);
    for (char& sample : samples) sample = static_cast<char>(random());
    SmallDoc doc;
    doc.AddStream(2, std::string("/Subtype /Image /Width 301 /Height 203 ") + entries, samples);
    for (const Matrix2D& matrix : matrices) {
      SCOPED_TRACE(std::string(entries) + ", matrix " + std::to_string(&matrix - matrices));
      CachedImage image(Image(doc.GetObj()), out_comp_num);
      // With 1000 rows to a slice, the 203 rows of the image fit into one.
      const TestSurface::Bytes whole = Draw(image, matrix, 1000);
      for (const int rows : {2, 4, 7, 33}) EXPECT_TRUE(Draw(image, matrix, rows) == whole) << rows << " rows";

      // The three tiles cover the page without overlapping. Pixels outside a tile stay 0, so
      // adding the bytes puts the page together, and a pixel painted by two tiles would come out
      // different.
      TestSurface::Bytes tiles = Draw(image, matrix, 9, {0, 0, 21, 64});
      for (const IntBox& tile : {IntBox{21, 0, 64, 37}, IntBox{21, 37, 64, 64}}) {
        const TestSurface::Bytes part = Draw(image, matrix, 9, tile);
        std::transform(tiles.begin(), tiles.end(), part.begin(), tiles.begin(), std::plus());
      }
      EXPECT_TRUE(tiles == whole);

      // The range of levels is set before the total size is asked for. The memory starts as 99
      // rather than 0, so that a byte left unwritten can show.
      std::tie(image.m_first_level, image.m_last_level) = image.ChooseMipLevels(matrix);
      std::vector<std::uint8_t> memory(image.GetTotalSize(), 99);
      image.m_pixels = memory.data();
      StoreLevels(image, nullptr);
      EXPECT_TRUE(Draw(image, matrix, 5) == whole);
    }
  }
}

TEST(ImagePipeline, StartsAgainAfterACancel) {
  SmallDoc doc;
  doc.AddStream(2, "/Subtype /Image /Width 2 /Height 1 /ColorSpace /DeviceGray /BitsPerComponent 8", "ab");
  CachedImage image(Image(doc.GetObj()), 3);
  std::uint8_t memory[16] = {};
  image.m_pixels = memory;
  const std::atomic<bool> cancel = true;
  // A cancelled run must not set e_complete, since the flag tells that the levels can be used; the
  // next run then has to finish the work.
  StoreLevels(image, &cancel);
  EXPECT_FALSE(image.HasFlag(CachedImage::e_complete));
  StoreLevels(image, nullptr);
  EXPECT_TRUE(image.HasFlag(CachedImage::e_complete));
  // The second sample lies in the second byte, so gray is stored as one byte a pixel although the
  // output has three components.
  EXPECT_EQ(memory[1], 'b');
}

}  // namespace
}  // namespace flx::PDF::parallel_pipeline
