// Pages of one large image, at 150 dpi.
#include <benchmark/benchmark.h>

#include <string>

#include "PDF/PDFDoc.h"
#include "PDF/Render/PDFDraw.h"

namespace flx::PDF {
namespace {

// Stretches the unit square of an image over the whole page.
constexpr const char* s_upright = "612 0 0 792 0 0";

// The samples aren't compressed, so this is the time of the renderer alone.
void DrawImage(benchmark::State& state, const std::string& matrix, int width, int height,
               int bits_per_pixel) {
  // Rows are padded to whole bytes: 4960 pixels of 1 bit take 620.
  std::string samples(std::size_t(width * bits_per_pixel + 7) / 8 * height, 0);
  for (std::size_t i = 0; i < samples.size(); ++i) samples[i] = static_cast<char>(i * i >> 9);
  const std::string content = matrix + " cm /I Do";
  const std::string space = bits_per_pixel == 24 ? "RGB" : bits_per_pixel == 32 ? "CMYK" : "Gray";
  // The file has no cross-reference table, so the reader must find the objects itself, which
  // happens before the timing starts. A colour of 24 or 32 bits is written as 3 or 4 components of
  // 8, while 1 bit stays 1.
  const std::string file =
      "%PDF-1.7\n1 0 obj << /Type /Catalog /Pages 2 0 R >> endobj\n"
      "2 0 obj << /Type /Pages /Kids [3 0 R] /Count 1 >> endobj\n"
      "3 0 obj << /Type /Page /Parent 2 0 R /MediaBox [0 0 612 792] /Contents 4 0 R "
      "/Resources << /XObject << /I 5 0 R >> >> >> endobj\n"
      "4 0 obj << /Length " +
      std::to_string(content.size()) + " >> stream\n" + content +
      "\nendstream endobj\n"
      "5 0 obj << /Subtype /Image /Width " +
      std::to_string(width) + " /Height " + std::to_string(height) + " /ColorSpace /Device" + space +
      " /BitsPerComponent " + std::to_string(std::min(bits_per_pixel, 8)) + " /Length " +
      std::to_string(samples.size()) + " >> stream\n" + samples +
      "\nendstream endobj\ntrailer << /Root 1 0 R >>";
  PDFDoc doc({reinterpret_cast<const std::uint8_t*>(file.data()), file.size()});
  // Document and renderer serve all iterations, so whatever they keep from the first drawing can
  // speed up later ones.
  PDFDraw draw(150);
  for (auto _ : state) benchmark::DoNotOptimize(draw.GetBitmap(doc.GetPage(1), PDFDraw::e_bgra));
  state.SetItemsProcessed(state.iterations());
}

// The page is 1275 by 1650 pixels, so this image shrinks more than threefold, while the magnified
// one grows about 1.6 times.
BENCHMARK_CAPTURE(DrawImage, photo, s_upright, 4000, 6000, 24);
BENCHMARK_CAPTURE(DrawImage, cmyk_photo, s_upright, 4000, 6000, 32);
BENCHMARK_CAPTURE(DrawImage, magnified, s_upright, 800, 1000, 24);
BENCHMARK_CAPTURE(DrawImage, scan, s_upright, 4960, 7016, 1);
// Image rows run up the page, so the renderer crosses the samples' rows as it moves along a line
// of output.
BENCHMARK_CAPTURE(DrawImage, scan_on_its_side, "0 792 612 0 0 0", 7016, 4960, 1);
// Turned by 30 degrees, with sides of about 600 and 400 points that keep the image's proportions.
BENCHMARK_CAPTURE(DrawImage, turned, "520 300 -200 346 150 80", 3000, 2000, 24);

}  // namespace
}  // namespace flx::PDF
