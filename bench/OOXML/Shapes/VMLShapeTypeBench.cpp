/*
 * Measures the drawing of VML shapes: many small ones that share a shape type with formulas, and a
 * single one with a very long path. The markup is parsed before the loop; each round works out the
 * paint and the commands and writes them to a buffer.
 */
#include "OOXML/Shapes/VMLShapeType.h"

#include <benchmark/benchmark.h>

#include "Common/Geometry/Matrix2D.h"
#include "Layout/Stream/ContentBufferSink.h"
#include "OOXML/Shapes/VMLTestTools.h"

namespace flx::OOXML {
namespace {

void Draw(const VMLShapeType& type, const CT::Shape& shape) {
  // The type's paint comes first and the shape's own attributes go on top. Both steps must precede
  // GetShapeCommands, which takes the result.
  ShapePaint paint = type.GetPaint();
  ApplyPaint(paint, shape);
  Layout::ContentBufferSink drawing;
  DrawShape(drawing, type.GetShapeCommands(shape, {2000, 1000}, paint), paint, {});
  benchmark::DoNotOptimize(drawing.GetStream().data());
}

// 10,000 shapes may take 0.2 s.
void DrawShapesOfOneType(benchmark::State& state) {
  std::string formulas;
  for (int i = 0; i < 20; ++i) formulas += "<f eqn='sum #0 width " + std::to_string(i * 500) + "'/>";
  // The shape's adj of 10800 replaces the type's 5400, so the formulas depend on the shape and not
  // on the type alone.
  const VMLTree tree(
      "<shapetype coordsize='21600,21600' adj='5400' path='m@1@2l@3@4@5@6@7@8qx@9@10xe'><formulas>" +
      formulas + "</formulas></shapetype><shape adj='10800' strokecolor='red'/>");
  const VMLShapeType type(tree.Get<CT::Shapetype>());
  // The shape type stands first in the markup, so the shape has index 1.
  for (auto _ : state) Draw(type, tree.Get<CT::Shape>(1));
  state.SetItemsProcessed(state.iterations());
}
BENCHMARK(DrawShapesOfOneType);

// 200,000 points may take 0.1 s.
void DrawLongOutline(benchmark::State& state) {
  std::string path = "m,l";
  for (int i = 0; i < 200000; ++i)
    path += std::to_string(i % 21600) + "," + std::to_string(i * 7 % 21600) + ",";
  const VMLTree tree("<shape path='" + path + "xe'/>");
  // An empty type: the outline comes from the shape's own path.
  for (auto _ : state) Draw({}, tree.Get<CT::Shape>());
  state.SetItemsProcessed(state.iterations() * 200000);
}
BENCHMARK(DrawLongOutline)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace flx::OOXML
