// Hints, fills, clips and strokes a path. Each two bytes of the input are a number, mostly a small one.
#include <algorithm>
#include <cmath>
#include <vector>

#include <fuzzer/FuzzedDataProvider.h>

#include "PDF/Render/PDFAGG/Coverage/ClipStack.h"
#include "PDF/Render/PDFAGG/Coverage/Outliner.h"
#include "PDF/Render/PDFAGG/Coverage/Rasterizer.h"
#include "PDF/Render/PDFAGG/Hinting/PathHinter.h"

namespace {

std::vector<double> TakeNumbers(FuzzedDataProvider& data, std::size_t count) {
  static const double scales[] = {1,      1,   1,   0.25, 0.1,   0,     1e-7,
                                  1e-300, 1e4, 1e9, 1e18, 1e150, 1e306, HUGE_VAL};
  std::vector<double> numbers(count);
  // One byte is the value, from -128 to 127, and one picks the scale: 5 and 0.25 give 1.25. Zero
  // times HUGE_VAL gives NaN, so infinite and undefined numbers occur too. Once the input is used
  // up, each number is -128.
  for (double& number : numbers) number = data.ConsumeIntegral<std::int8_t>() * data.PickValueInArray(scales);
  return numbers;
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* input, std::size_t size) {
  using namespace flx::PDF;
  FuzzedDataProvider data(input, size);
  // The first six may become the matrix, then come the width and the last value of the pen, and
  // the dash phase.
  const std::vector<double> n = TakeNumbers(data, 9),
                            dashes = TakeNumbers(data, data.ConsumeIntegralInRange(0, 3));
  const auto matrix = data.ConsumeBool() ? flx::Common::Matrix2D(n[0], n[1], n[2], n[3], n[4], n[5])
                                         : flx::Common::Matrix2D();
  // The braces evaluate their values from left to right, so the same input always gives the same
  // style.
  const StrokeStyle style{
      .pen = {n[6], data.ConsumeBool(), static_cast<LineCap>(data.ConsumeIntegralInRange(0, 2)),
              static_cast<LineJoin>(data.ConsumeIntegralInRange(0, 2)), n[7]},
      .dashes = dashes,
      .dash_phase = n[8]};
  std::vector<std::uint8_t> types(data.ConsumeIntegralInRange(0, 12));
  for (std::uint8_t& type : types) type = data.ConsumeIntegralInRange(0, 6);
  // Never asks for more numbers than the input has bytes for. The limit of 72 is six for each of
  // at most twelve types. Both counts are chosen apart, so a path may have too few or too many
  // points.
  const std::vector<double> points = TakeNumbers(data, std::min<std::size_t>(data.remaining_bytes() / 2, 72));
  const PathView path{types, points};

  PathHinter hinter;
  // A copy: the stroke that is outlined below keeps the width from the style.
  double width = style.pen.width;
  hinter.HintStroke(path, matrix, width);
  hinter.HintFill(path, matrix, FillRule::e_non_zero);
  // The last call to the hinter, so its output below is that of the clip.
  const bool is_hinted = hinter.HintClip(path, matrix, FillRule::e_non_zero);

  ClipStack clip({0, 0.5, 100.5, 70});
  Outliner outliner;
  Rasterizer shape;
  shape.Reset(clip.box());
  outliner.AddStroke(path, matrix, style, shape);
  clip.IntersectClipPath(shape, {});
  // Larger than the clip's box, so parts of the shape may lie outside it.
  shape.Reset({0, 0, 300, 100}, FillRule::e_even_odd);
  // The hinted path already has the matrix applied and goes with the identity; the original still
  // needs it.
  outliner.AddFill(is_hinted ? hinter.GetOutput() : path, is_hinted ? flx::Common::Matrix2D() : matrix,
                   shape);
  clip.IntersectClipPath(shape, {});
  return 0;
}
