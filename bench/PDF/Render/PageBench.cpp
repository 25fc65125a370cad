// Whole pages of the kinds that are slow elsewhere, at 150 dpi.
#include <benchmark/benchmark.h>

#include <string>

#include "PDF/PDFDoc.h"
#include "PDF/Render/PDFDraw.h"

namespace flx::PDF {
namespace {

// The entries follow the length without a space, so they must be empty or begin with a slash.
std::string Stream(const std::string& entries, const std::string& data) {
  return "<< /Length " + std::to_string(data.size()) + entries + " >>\nstream\n" + data + "\nendstream";
}

// The content stands 2,000 times on the page, each time somewhere else.
std::string MakeFile(const std::string& start, const std::string& repeated) {
  std::string content = start;
  // Copies stand 15 points apart in 50 rows of 40; number 41 is at (15, 15). Each is wrapped in q
  // and Q, so shifts don't add up, while the state set by start holds for all of them.
  for (int i = 0; i < 2000; ++i)
    content += " q 1 0 0 1 " + std::to_string(i % 40 * 15) + " " + std::to_string(i / 40 * 15) + " cm " +
               repeated + " Q";
  const std::string group =
      "/Subtype /Form /BBox [-999 -999 999 999] /Group << /S /Transparency /CS /DeviceRGB >>";
  // An object's number is its position in this array plus one. The references in the text, such as
  // 5 0 R for the group and 7 0 R for the hatch, depend on this order.
  const std::string objects[] = {
      "<< /Type /Catalog /Pages 2 0 R >>",
      "<< /Type /Pages /Kids [3 0 R] /Count 1 >>",
      "<< /Type /Page /Parent 2 0 R /MediaBox [0 0 612 792] /Contents 4 0 R /Resources << /XObject << /Group "
      "5 0 R >>"
      "/Pattern << /Hatch 7 0 R >> /Font << /F << /Subtype /Type1 /BaseFont /Times-Roman >> >> /ExtGState << "
      "/Half "
      "<< /ca 0.5 >> /Multiply << /BM /Multiply >> /Mask << /SMask << /S /Luminosity /G 6 0 R >> >> >> >> >>",
      Stream("", content),
      Stream(group, "0 0 m 20 3 l 9 20 l f"),
      Stream(group, "0.7 g 0 0 m 600 30 l 300 790 l f"),
      Stream("/PatternType 1 /PaintType 1 /TilingType 1 /BBox [0 0 4 4] /XStep 4 /YStep 4", "0 0 m 4 4 l S")};
  std::string file = "%PDF-1.7\n";
  int number = 0;
  for (const std::string& object : objects)
    file += std::to_string(++number) + " 0 obj " + object + "\nendobj\n";
  // No cross-reference table is written, so the reader has to locate the objects by their headers.
  return file + "trailer << /Root 1 0 R >>";
}

void DrawPage(benchmark::State& state, const char* start, const char* repeated) {
  const std::string file = MakeFile(start, repeated);
  const PDFDoc doc({reinterpret_cast<const std::uint8_t*>(file.data()), file.size()});
  PDFDraw draw(150);
  for (auto _ : state) benchmark::DoNotOptimize(draw.GetBitmap(doc.GetPage(1)));
  state.SetItemsProcessed(state.iterations());
}

constexpr const char* s_triangle = "0 0 m 20 3 l 9 20 l f";
// The font is set outside the text objects and lasts, being part of the graphics state.
BENCHMARK_CAPTURE(DrawPage, Text, "/F 10 Tf", "BT (and) Tj ET");
// Half opacity applies to each group as a whole, so 2,000 groups have to be composited.
BENCHMARK_CAPTURE(DrawPage, Groups, "/Half gs", "/Group Do");
// The mask is chosen once, before the first q, so one mask covers all the triangles.
BENCHMARK_CAPTURE(DrawPage, OneSoftMask, "/Mask gs", s_triangle);
BENCHMARK_CAPTURE(DrawPage, BlendModes, "0.9 g /Multiply gs", s_triangle);
// The pattern too is selected once for all the triangles.
BENCHMARK_CAPTURE(DrawPage, OneHatch, "/Pattern cs /Hatch scn", s_triangle);

}  // namespace
}  // namespace flx::PDF
