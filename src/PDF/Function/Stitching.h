#pragma once
#include <vector>

#include "PDF/Function/FunctionImpl.h"

namespace flx::PDF::Funct {

// Hands its input to one of several functions, depending on where it lies.
class Stitching final : public FunctionImpl {
public:
  explicit Stitching(SDF::Obj* obj);
  Function::Type GetType() const override { return Function::e_stitching; }
  void Eval(const double* in, double* out) const override;

private:
  void ReadFunctions();

  std::vector<Function> m_functions;
  // One more than functions: the ends of the domain are included.
  std::vector<double> m_bounds;
  std::vector<double> m_encode;
};

}  // namespace flx::PDF::Funct
