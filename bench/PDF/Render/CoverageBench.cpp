/*
 * Times the path from outlines to pixels without a PDF page around it. A Sheet bundles the bitmap,
 * clip, painter and rasterizer. Strokes go through the outliner into the rasterizer, which has to
 * be reset for each path, and then to the painter. Glyphs skip that step: their cached outlines
 * are placed and painted directly.
 */
#include <random>
#include <vector>

#include <benchmark/benchmark.h>

#include "PDF/Font/Font.h"
#include "PDF/Render/PDFAGG/Caches/GlyphCache.h"
#include "PDF/Render/PDFAGG/Coverage/ClipStack.h"
#include "PDF/Render/PDFAGG/Coverage/Outliner.h"
#include "PDF/Render/PDFAGG/Coverage/Rasterizer.h"
#include "PDF/Render/PDFAGG/Engine/Painter.h"
#include "PDF/Render/PDFAGG/Pixels/PixFmt.h"
#include "SDF/SDFDoc.h"

namespace flx::PDF {
namespace {

// Letter at 150 dpi.
struct Sheet {
  // The surface points into bytes and the painter is built on pixels and clip, so the members must
  // keep this order and a Sheet must stay where it was made.
  Sheet() { pixels.State().surface = {bytes.data(), 1275 * 4, 1275, 1650, 4}; }

  std::vector<std::uint8_t> bytes = std::vector<std::uint8_t>(1275 * 1650 * 4, 255);
  PixFmt pixels;
  ClipStack clip{{0, 0, 1275, 1650}};
  Painter painter{pixels, clip};
  Rasterizer rasterizer;
  Outliner outliner;
  SpanColor black{{0, 0, 0, 255}};
};

// Returns x and y in turn. Each new value adds a step to the one two places back, which is on the
// same axis.
std::vector<double> RandomWalk(std::mt19937& random, int point_count) {
  std::uniform_real_distribution<double> step(-12, 12);
  std::vector<double> points{random() % 1275 + step(random), random() % 1650 + step(random)};
  while (std::ssize(points) < 2 * point_count) points.push_back(points[points.size() - 2] + step(random));
  return points;
}

// The arguments: paths, points of each, and whether a curve clips them.
void StrokeMap(benchmark::State& state) {
  std::mt19937 random(1);
  std::vector<std::vector<double>> paths(state.range(0));
  for (auto& points : paths) points = RandomWalk(random, static_cast<int>(state.range(1)));
  // One list of types fits all paths, since they have equally many points.
  std::vector<std::uint8_t> types(state.range(1), e_lineto);
  types[0] = e_moveto;

  Sheet sheet;
  if (state.range(2)) {
    const std::uint8_t drop_types[] = {e_moveto, e_cubicto};
    // One start point and three curve points, ending where they began, make a closed drop.
    const double drop[] = {640, 0, 2800, 2200, -1500, 2200, 640, 0};
    // The curve is rasterized within the old clip first; the strokes below then start from the box
    // of the narrowed one.
    sheet.rasterizer.Reset(sheet.clip.box());
    sheet.outliner.AddFill({drop_types, drop}, {}, sheet.rasterizer);
    sheet.clip.IntersectClipPath(sheet.rasterizer, {});
  }
  for (auto _ : state) {
    for (const auto& points : paths) {
      sheet.rasterizer.Reset(sheet.clip.box());
      sheet.outliner.AddStroke({types, points}, {}, {}, sheet.rasterizer);
      sheet.painter.Fill(sheet.rasterizer, sheet.black);
    }
  }
  state.SetItemsProcessed(state.iterations() * state.range(0));
}
BENCHMARK(StrokeMap)
    ->Args({50000, 2, 0})
    ->Args({2000, 50, 0})
    ->Args({200000, 2, 1})
    ->Unit(benchmark::kMillisecond);

// 5,000 glyphs of ten points.
void FillGlyphs(benchmark::State& state) {
  SDF::SDFDoc doc;
  const Font font = Font::CreateStandardType1Font(doc, Font::e_times_roman);
  // Ten points at 150 dpi are 20.83 pixels per em.
  const double scale = 10 * 150 / 72.0 / font.GetUnitsPerEm();
  Sheet sheet;
  GlyphCache glyphs;
  PlacedOutline placed;
  for (auto _ : state) {
    for (int i = 0; i < 5000; ++i) {
      // As 7 and 26 have no common factor, the letters run a, h, o, v, c and so on through the
      // whole alphabet.
      GlyphCache::Glyph& glyph = glyphs.GetCachedGlyph(font, 'a' + i * 7 % 26);
      const int line = i / 100, column = i % 100;
      // The outline is kept at this scale without an offset, so it can be reused at every
      // position. The fractional steps vary where a glyph falls within a pixel.
      placed.Place(glyphs.GetKeptOutline(glyph, {scale, 0, 0, scale, 0, 0}),
                   {50 + column * 11.3, 50 + line * 25.1}, {});
      sheet.painter.Fill(placed, sheet.black);
    }
  }
  state.SetItemsProcessed(state.iterations() * 5000);
}
BENCHMARK(FillGlyphs)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace flx::PDF
