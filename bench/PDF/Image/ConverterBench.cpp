/*
 * Measures turning image samples into RGB or RGBA, for several colour spaces and kinds of picture.
 * MakeFile writes a small PDF by hand, from which GetSpace takes the spaces that need objects: the
 * palette and the five colorants. MakeNoise and MakeSpotPicture supply samples before the clock
 * starts. Run then builds a converter in each pass, drains it and checks that the whole picture
 * came out.
 */
#include <cstdio>
#include <string>
#include <vector>

#include <benchmark/benchmark.h>

#include "Filters/IO/ExtBufInputFilter.h"
#include "PDF/Image/Convert/Image2RGB.h"
#include "PDF/Image/Convert/Image2RGBA.h"
#include "SDF/Obj.h"
#include "SDF/SDFDoc.h"

namespace flx::PDF {

namespace {

constexpr int width = 4000, height = 3000;

// A document with a palette, object 2, and a space of five colorants, object 3, whose colours a calculator
// function mixes.
std::string MakeFile() {
  std::string palette;
  // Each of the 768 palette bytes is two hex digits, i * 7 % 16 and i % 16: byte 1 is 71 and byte
  // 2 is E2.
  for (int i = 0; i < 256 * 3; ++i)
    palette += "0123456789ABCDEF"[i * 7 % 16], palette += "0123456789ABCDEF"[i % 16];
  // A is dropped, and s = (0.5 B + 0.3 C + 0.8 D + 0.9 E) / 5 gives the colour (1 - s, s, s / 2).
  // With all colorants at 1, s is 0.5 and the colour is (0.5, 0.5, 0.25).
  const std::string program =
      "{0.9 mul exch 0.8 mul add exch 0.3 mul add exch 0.5 mul add exch pop 5 div dup 1 exch sub exch dup "
      "0.5 mul}";
  // The order sets the object numbers from 1 up, on which the reference 4 0 R and the callers of
  // GetSpace depend.
  const std::string bodies[] = {
      "<</Type/Catalog>>",
      "[/Indexed/DeviceRGB 255<" + palette + ">]",
      "[/DeviceN[/A/B/C/D/E]/DeviceRGB 4 0 R]",
      "<</FunctionType 4/Domain[0 1 0 1 0 1 0 1 0 1]/Range[0 1 0 1 0 1]/Length " +
          std::to_string(program.size()) + ">>\nstream\n" + program + "\nendstream",
  };
  std::string file = "%PDF-1.7\n", lines = "xref\n0 5\n0000000000 65535 f\r\n";
  int obj_num = 0;
  for (const std::string& body : bodies) {
    char line[32];
    // The offset is taken before the object is appended, so it points at the object's number. An
    // entry must be exactly 20 bytes long, line end included.
    std::snprintf(line, sizeof line, "%010zu 00000 n\r\n", file.size());
    lines += line;
    file += std::to_string(++obj_num) + " 0 obj\n" + body + "\nendobj\n";
  }
  // The table follows the objects directly, so the size of file without it is the offset that
  // startxref needs.
  return file + lines + "trailer\n<</Size 5/Root 1 0 R>>\nstartxref\n" + std::to_string(file.size()) +
         "\n%%EOF\n";
}

ColorSpace GetSpace(unsigned obj_num) {
  // Declared before doc, so the bytes are destroyed after the document that was opened on them.
  static const std::string file = MakeFile();
  static SDF::SDFDoc doc({reinterpret_cast<const std::uint8_t*>(file.data()), file.size()}, false);
  return ColorSpace(doc.GetObj(obj_num));
}

std::vector<std::uint8_t> MakeNoise(std::size_t size) {
  std::vector<std::uint8_t> samples(size);
  std::uint32_t random = 1;
  for (std::uint8_t& sample : samples) {
    random = random * 1664525 + 1013904223;
    // The high bits are taken because the low bits of such a generator repeat after short periods.
    sample = static_cast<std::uint8_t>(random >> 24);
  }
  return samples;
}

// Paper and ink as a scanner sees them, or areas of 50 colours.
std::vector<std::uint8_t> MakeSpotPicture(bool is_scan) {
  std::vector<std::uint8_t> samples = MakeNoise(std::size_t{width} * height * 5);
  for (std::size_t i = 0; i < samples.size(); ++i) {
    const std::size_t x = i / 5 % width, y = i / 5 / width, channel = i % 5;
    // Ten columns and five rows number the areas 0 to 49. The cast wraps large products: area 49
    // gives 245 in channel 0, and 490 becomes 234 in channel 1.
    const auto area = static_cast<std::uint8_t>((x / 400 + y / 600 * 10) * 5 * (channel + 1));
    // A scan value is at most 127 + 7, so it does not wrap. Its noise makes neighbouring pixels
    // differ, while the other picture has long runs of equal ones.
    samples[i] = is_scan ? static_cast<std::uint8_t>(area / 2 + samples[i] % 8) : area;
  }
  return samples;
}

// Pixels a second of a 12-Mpixel picture on one thread.
template <class Converter>
void Run(benchmark::State& state, const ColorSpace& space, int bits, const std::vector<std::uint8_t>& samples,
         std::uint64_t pixel_size) {
  for (auto _ : state) {
    Converter converter(ImageSource(width, height, bits, false, space, nullptr,
                                    std::make_unique<Filters::ExtBufInputFilter>(samples)));
    std::uint64_t total = 0;
    // Size tells how many bytes are ready, and Consume releases them so that more can follow; zero
    // ends the picture. RGB must come to 3 * 12,000,000 = 36,000,000 bytes.
    for (; const std::uint64_t size = converter.Size(); total += size) converter.Consume(size);
    if (total != pixel_size * width * height) state.SkipWithError("The picture is incomplete");
  }
  state.SetItemsProcessed(state.iterations() * width * height);
}

}  // namespace

static void BM_Image2RGB(benchmark::State& state, const ColorSpace& space, int bits) {
  // Rows are padded to whole bytes: 4000 pixels take 16,000 bytes in CMYK and 500 in one-bit gray.
  const auto row_size = static_cast<std::size_t>((width * space.GetComponentNum() * bits + 7) / 8);
  Run<Image2RGB>(state, space, bits, MakeNoise(row_size * height), 3);
}
BENCHMARK_CAPTURE(BM_Image2RGB, CMYK, ColorSpace::CreateDeviceCMYK(), 8)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(BM_Image2RGB, RGB, ColorSpace::CreateDeviceRGB(), 8)->Unit(benchmark::kMillisecond);
// The palette has 256 entries, so any noise byte is a valid index.
BENCHMARK_CAPTURE(BM_Image2RGB, Palette, GetSpace(2), 8)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(BM_Image2RGB, OneBitGray, ColorSpace::CreateDeviceGray(), 1)->Unit(benchmark::kMillisecond);

static void BM_Image2RGBA(benchmark::State& state, bool is_scan) {
  // The space has five components, which matches the five bytes per pixel of MakeSpotPicture.
  Run<Image2RGBA>(state, GetSpace(3), 8, MakeSpotPicture(is_scan), 4);
}
BENCHMARK_CAPTURE(BM_Image2RGBA, SpotColorScan, true)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(BM_Image2RGBA, SpotColorArt, false)->Unit(benchmark::kMillisecond);

}  // namespace flx::PDF
