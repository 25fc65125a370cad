/*
 * Times the whole way from an XPS package to a saved PDF, once for text and once for gradient
 * fills. Each benchmark builds 5,000 elements as one string and passes it to ConvertAndSave, which
 * in every round opens the package, converts it into a new document and saves that. The speed is
 * given in bytes of page content, without the font.
 */
#include <benchmark/benchmark.h>

#include <fstream>
#include <iterator>

#include "FontSupport/TestFonts.h"
#include "PDF/PDFDoc.h"
#include "XPS/XPSTestTools.h"
#include "XPS2PDF/XPS2PDFConverter.h"

namespace flx {
namespace {

void ConvertAndSave(benchmark::State& state, const std::string& content) {
  std::ifstream file(s_liberation_sans, std::ios::binary);
  auto parts = xps::OnePage(content);
  // The name has to match the FontUri of the text, which is /f.ttf.
  parts.push_back({"f.ttf", {std::istreambuf_iterator<char>(file), {}}});
  for ([[maybe_unused]] auto _ : state) {
    xps::TestPackage package(parts);
    PDF::PDFDoc doc;
    XPS2PDFConverter(doc.GetSDFDoc()).ConvertPackage(*package);
    doc.GetSDFDoc().Save(0, nullptr, "%PDF-1.7");
  }
  state.SetBytesProcessed(state.iterations() * static_cast<std::int64_t>(content.size()));
}

// As many lines as a hundred pages have.
void TextToPdf(benchmark::State& state) {
  std::string content;
  for (int line = 0; line < 5'000; ++line) {
    content += "<Glyphs FontUri='/f.ttf' FontRenderingEmSize='12' Fill='#000000' OriginX='96' OriginY='" +
               std::to_string(96 + line % 50 * 16) +
               "' UnicodeString='A line of text as it stands in letters and reports' "
               "Indices=',66;,28;,22;,22;,55;,55'/>";
  }
  ConvertAndSave(state, content);
}
BENCHMARK(TextToPdf)->Unit(benchmark::kMillisecond);

// Charts and slides: the same few gradients again and again.
void GradientsToPdf(benchmark::State& state) {
  std::string content;
  for (int i = 0; i < 5'000; ++i) {
    // There are 80 positions, 0 to 790, so the 5,000 paths share 80 gradients: i = 83 gives 30,
    // just as i = 3 does.
    const std::string x = std::to_string(i % 80 * 10);
    content += "<Path Data='M" + x +
               ",9h9v9h-9z'><Path.Fill><LinearGradientBrush MappingMode='Absolute' StartPoint='" + x +
               ",0' EndPoint='" + x +
               ",20'><LinearGradientBrush.GradientStops><GradientStop Offset='0' Color='#FF0000'/>"
               "<GradientStop Offset='1' Color='#80FF00FF'/></LinearGradientBrush.GradientStops>"
               "</LinearGradientBrush></Path.Fill></Path>";
  }
  ConvertAndSave(state, content);
}
BENCHMARK(GradientsToPdf)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace flx
