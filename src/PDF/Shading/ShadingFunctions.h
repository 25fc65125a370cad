#pragma once
#include <span>
#include <vector>

#include "PDF/Function/Function.h"

namespace flx::PDF {
class ColorPt;
}

namespace flx::PDF::Shd {

// The /Function entry of a shading: one function for the whole colour, or one for each component. Files get
// the counts wrong, so missing inputs and outputs are 0 and surplus ones are dropped.
class ShadingFunctions {
public:
  ShadingFunctions() = default;
  // An array of one function counts as that function.
  ShadingFunctions(SDF::Obj* entry, int component_count);

  // The inputs must not lie in the colour.
  void Eval(std::span<const double> inputs, ColorPt& color) const;
  std::size_t CountSteps() const;

private:
  std::vector<Function> m_functs;
  int m_component_count = 0;
};

}  // namespace flx::PDF::Shd
