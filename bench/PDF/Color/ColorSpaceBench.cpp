/*
 * Measures the conversion of pixels from various colour spaces to RGB or CMYK, and the cost of
 * making and copying colour space handles. The conversions share one loop that goes through an
 * image row by row; they differ in the space and in the image, which is either noisy or made of
 * flat areas. The last two benchmarks convert nothing and run on one and on eight threads, to show
 * what the threads cost each other.
 */
#include "PDF/Color/ColorSpace.h"

#include <benchmark/benchmark.h>

#include <memory>
#include <random>
#include <string>
#include <vector>

#include "CMS/CMSBase.h"
#include "Filters/Filter.h"
#include "SDF/Obj.h"
#include "SDF/SDFDoc.h"

namespace flx::PDF {
namespace {

using Bytes = std::vector<std::uint8_t>;

constexpr std::size_t s_width = 4000, s_height = 100;

// Noise on a slope, as a scanner sees paper.
Bytes MakeScan(std::size_t pixel_size) {
  std::mt19937 random(1);
  Bytes pixels(s_width * s_height * pixel_size);
  for (std::size_t i = 0; i < pixels.size(); ++i) {
    // The slope rises from 0 to 199 over the image and the noise adds up to 15, so the sum, at
    // most 214, fits a byte. Pixel 200,000, halfway down, gets 100 plus noise.
    pixels[i] = static_cast<std::uint8_t>(i / pixel_size * 200 / (s_width * s_height) + random() % 16);
  }
  return pixels;
}

// A few colours in large areas.
Bytes MakeFlatArt(std::size_t pixel_size) {
  Bytes pixels(s_width * s_height * pixel_size);
  for (std::size_t i = 0; i < pixels.size(); ++i) {
    // Runs of 200 equal pixels in seven colours. Component 2 of pixel 450 is in the third run: 2 *
    // 30 + 2 * 10 = 80. Five components reach 220 at most; many more would overflow the byte.
    pixels[i] = static_cast<std::uint8_t>(i / pixel_size / 200 % 7 * 30 + i % pixel_size * 10);
  }
  return pixels;
}

void ConvertRows(benchmark::State& state, const ColorSpace& space, const Bytes& pixels,
                 bool to_cmyk = false) {
  // Room for four bytes per pixel, enough for CMYK as well as RGB. Each row overwrites the one
  // before.
  Bytes out(s_width * 4);
  // Follows from the image, so the pixel size must fit the space: five components give rows of
  // 20,000 bytes.
  const std::size_t row_size = pixels.size() / s_height;
  for (auto _ : state) {
    for (std::size_t row = 0; row < s_height; ++row) {
      const std::span<const std::uint8_t> in(pixels.data() + row * row_size, row_size);
      to_cmyk ? space.Convert2CMYK(in, out.data()) : space.Convert2RGB(in, out.data());
      benchmark::DoNotOptimize(out.data());
    }
  }
  state.SetItemsProcessed(state.iterations() * static_cast<std::int64_t>(s_width * s_height));
}

SDF::Obj* MakeTintFunction(SDF::SDFDoc& doc, int inputs, const std::string& program) {
  SDF::Obj* const function =
      doc.CreateIndirectStream({reinterpret_cast<const std::uint8_t*>(program.data()), program.size()});
  // Type 4 is a function written as a small PostScript program.
  function->PutNumber(SDF::e_FunctionType, 4);
  SDF::Obj* const domain = function->PutArray(SDF::e_Domain);
  SDF::Obj* const range = function->PutArray(SDF::e_Range);
  // A pair of 0 and 1 for each input; the eight numbers of the range do the same for the four CMYK
  // outputs.
  for (int i = 0; i < 2 * inputs; ++i) domain->PushBackNumber(i % 2);
  for (int i = 0; i < 8; ++i) range->PushBackNumber(i % 2);
  return function;
}

// As a layout program writes it: the inks add up, and none gives more than full cover.
SDF::Obj* MakeDeviceN(SDF::SDFDoc& doc) {
  SDF::Obj* const array = doc.CreateIndirectArray();
  array->PushBackName(SDF::e_DeviceN);
  SDF::Obj* const names = array->PushBackArray();
  for (const char* const name : {"Cyan", "Magenta", "Yellow", "Black", "Orange"}) names->PushBackName(name);
  array->PushBackName(SDF::e_DeviceCMYK);
  // Cyan and black pass through as they are. Orange adds half its amount to magenta and 0.9 of it
  // to yellow, both capped at 1: with orange 0.6, magenta 0.8 becomes 1 and yellow 0.2 becomes
  // 0.74.
  array->PushBack(
      MakeTintFunction(doc, 5,
                       "{ dup 0.55 mul 5 index exch pop 4 index 2 index 0.5 mul add dup 1 gt { pop 1 } if "
                       "4 index 3 index 0.9 mul add dup 1 gt { pop 1 } if 4 index }"));
  return array;
}

SDF::Obj* MakeIndexed(SDF::SDFDoc& doc) {
  SDF::Obj* const array = doc.CreateIndirectArray();
  array->PushBackName(SDF::e_Indexed);
  array->PushBackName(SDF::e_DeviceRGB);
  // The highest index, so the table has 256 entries of three bytes, which makes the 768 below.
  // Change them together.
  array->PushBackNumber(255);
  array->PushBackString(Bytes(768, 77));
  return array;
}

void GrayToRGB(benchmark::State& state) { ConvertRows(state, ColorSpace::CreateDeviceGray(), MakeScan(1)); }
BENCHMARK(GrayToRGB);

void CMYKToRGB(benchmark::State& state) { ConvertRows(state, ColorSpace::CreateDeviceCMYK(), MakeScan(4)); }
BENCHMARK(CMYKToRGB);

void RGBToCMYK(benchmark::State& state) {
  ConvertRows(state, ColorSpace::CreateDeviceRGB(), MakeScan(3), true);
}
BENCHMARK(RGBToCMYK);

void CMYKToRGBByProfile(benchmark::State& state) {
  CMS::CMSBase::Install(CMS::CMSBase::Create());
  ConvertRows(state, ColorSpace::CreateDeviceCMYK(), MakeScan(4));
  // The installed object is global: left in place, it would also change the benchmarks that run
  // after this one.
  CMS::CMSBase::Install(nullptr);
}
BENCHMARK(CMYKToRGBByProfile);

void IndexedToRGB(benchmark::State& state) {
  // Owns the array that the colour space is made from, so it has to outlive the conversion.
  SDF::SDFDoc doc;
  ConvertRows(state, ColorSpace(MakeIndexed(doc)), MakeScan(1));
}
BENCHMARK(IndexedToRGB);

void DeviceNScanToRGB(benchmark::State& state) {
  SDF::SDFDoc doc;
  // Noise makes equal neighbours rare, so remembering the last colour would gain little here; the
  // flat art below is the opposite case, with 200 equal pixels in a row.
  ConvertRows(state, ColorSpace(MakeDeviceN(doc)), MakeScan(5));
}
BENCHMARK(DeviceNScanToRGB);

void DeviceNFlatArtToRGB(benchmark::State& state) {
  SDF::SDFDoc doc;
  ConvertRows(state, ColorSpace(MakeDeviceN(doc)), MakeFlatArt(5));
}
BENCHMARK(DeviceNFlatArtToRGB);

// What a page does for each "cs" operator, on as many threads as pages are drawn at once.
void ShareHandles(benchmark::State& state) {
  // Static, so that all threads work on the same object. The first to arrive builds it while the
  // others wait.
  static SDF::SDFDoc doc;
  static SDF::Obj* const obj = MakeIndexed(doc);
  for (auto _ : state) {
    const ColorSpace space(obj);
    // Makes and drops a second handle on the same space, as a copy would.
    benchmark::DoNotOptimize(ColorSpace(space).Get());
  }
  state.SetItemsProcessed(state.iterations());
}
BENCHMARK(ShareHandles)->Threads(1)->Threads(8)->UseRealTime();

void ShareDeviceHandles(benchmark::State& state) {
  for (auto _ : state) {
    // No document here: a device space is made by its own function, without an object to read.
    benchmark::DoNotOptimize(ColorSpace(ColorSpace::CreateDeviceRGB()).Get());
  }
  state.SetItemsProcessed(state.iterations());
}
BENCHMARK(ShareDeviceHandles)->Threads(1)->Threads(8)->UseRealTime();

}  // namespace
}  // namespace flx::PDF
