// Evaluates a function: the first line of the input is its dictionary, and data may follow.
#include <vector>

#include "PDF/Function/Function.h"
#include "StreamInput.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* input, std::size_t size) {
  try {
    flx::SDF::SDFDoc doc;
    flx::SDF::Obj* const stream = flx::MakeStream(doc, {input, size});
    if (!stream) return 0;
    const flx::PDF::Function function(stream);
    std::vector<double> in(static_cast<std::size_t>(function.GetInputCardinality()));
    std::vector<double> out(static_cast<std::size_t>(function.GetOutputCardinality()));
    for (const double value : {0.0, 0.3, 1.0, -5e9, 1e300}) {
      std::fill(in.begin(), in.end(), value);
      function.Eval(in.data(), out.data());
    }
  } catch (const flx::Common::Exception&) {
  }
  return 0;
}
