/*
 * Times the decoding of triangle meshes and the cutting of tensor patches into triangles.
 * MeshWriter gathers packed vertex or patch records, and Finish wraps them in a shading stream
 * whose entries describe that packing. The benchmarks prepare the stream before their loops, then
 * create shadings from it and ask for their meshes.
 */
#include <benchmark/benchmark.h>

#include <random>
#include <vector>

#include "PDF/Base/Rect.h"
#include "PDF/Shading/GouraudMesh.h"
#include "PDF/Shading/ShadingImpl.h"
#include "SDF/Obj.h"
#include "SDF/SDFDoc.h"

namespace flx::PDF::Shd {
namespace {

// Records of a flag, points on an A4 page and RGB colours.
class MeshWriter {
public:
  // Zero starts a new triangle or patch, so nothing is taken over from the one before.
  void AddFlag() { m_bytes.push_back(0); }
  // Writes 16-bit coordinates, high byte first; values above 65535 would lose their upper bits.
  void AddPoint(unsigned x, unsigned y) {
    for (const unsigned part : {x >> 8, x, y >> 8, y}) m_bytes.push_back(static_cast<std::uint8_t>(part));
  }
  void AddColors(int count) {
    for (int i = 0; i < 3 * count; ++i) m_bytes.push_back(static_cast<std::uint8_t>(m_random()));
  }
  unsigned Random(unsigned limit) { return m_random() % limit; }

  // Call this after the last record. The bit widths must match what the Add methods write, and
  // Decode maps 65535 to 595 or 842 points. The stream belongs to m_doc, so the writer must
  // outlive its use.
  SDF::Obj* Finish(int type) {
    SDF::Obj* const stream = m_doc.CreateIndirectStream(m_bytes);
    stream->PutNumber("ShadingType", type);
    stream->PutName("ColorSpace", "DeviceRGB");
    stream->PutNumber("BitsPerFlag", 8);
    stream->PutNumber("BitsPerCoordinate", 16);
    stream->PutNumber("BitsPerComponent", 8);
    SDF::Obj* const decode = stream->PutArray("Decode");
    for (const double number : {0, 595, 0, 842, 0, 1, 0, 1, 0, 1}) decode->PushBackNumber(number);
    return stream;
  }

private:
  SDF::SDFDoc m_doc;
  std::mt19937 m_random;
  std::vector<std::uint8_t> m_bytes;
};

void DecodeAMillionTriangles(benchmark::State& state) {
  MeshWriter writer;
  for (int i = 0; i < 3'000'000; ++i) {
    writer.AddFlag();
    writer.AddPoint(writer.Random(65536), writer.Random(65536));
    writer.AddColors(1);
  }
  SDF::Obj* const stream = writer.Finish(4);
  // A new shading each time keeps a decoded mesh from being reused.
  for (auto _ : state) benchmark::DoNotOptimize(ShadingImpl::Create(stream)->GetGouraudMesh());
}
BENCHMARK(DecodeAMillionTriangles)->Unit(benchmark::kMillisecond);

// 10,000 slightly bent tensor patches, at a resolution: for the first time, or for another tile.
void CutPatches(benchmark::State& state) {
  MeshWriter writer;
  for (unsigned i = 0; i < 10'000; ++i) {
    writer.AddFlag();
    // The hexadecimal digits are the indices of u and v.
    for (const unsigned uv :
         {0x00, 0x01, 0x02, 0x03, 0x13, 0x23, 0x33, 0x32, 0x31, 0x30, 0x20, 0x10, 0x11, 0x12, 0x22, 0x21})
      writer.AddPoint((i % 100 * 3 + uv / 16) * 210 + writer.Random(60),
                      (i / 100 * 3 + uv % 16) * 210 + writer.Random(60));
    writer.AddColors(4);
  }
  SDF::Obj* const stream = writer.Finish(7);
  const double scale = static_cast<double>(state.range(0)) / 72;
  const bool is_first = state.range(1) != 0;
  std::unique_ptr<ShadingImpl> shading;
  double shift = 0;
  // Each call moves the matrix by one more unit, so no two calls ask for the same placement.
  const auto cut = [&] {
    return shading->GetGouraudMeshes({scale, 0, 0, scale, ++shift, 0}, {0, 0, 1e9, 1e9}, 2, true);
  };
  shading = ShadingImpl::Create(stream);
  // Does the first cut ahead of the timing, for the runs that measure later ones.
  cut();
  for (auto _ : state) {
    if (is_first) shading = ShadingImpl::Create(stream);
    benchmark::DoNotOptimize(cut());
  }
}
BENCHMARK(CutPatches)
    ->ArgsProduct({{72, 600}, {1, 0}})
    ->ArgNames({"dpi", "first"})
    ->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace flx::PDF::Shd
