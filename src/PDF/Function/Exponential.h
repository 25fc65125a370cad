#pragma once
#include <vector>

#include "PDF/Function/FunctionImpl.h"

namespace flx::PDF::Funct {

// Interpolates between two sets of outputs by a power of the input.
class Exponential final : public FunctionImpl {
public:
  explicit Exponential(SDF::Obj* obj);
  Function::Type GetType() const override { return Function::e_exponential; }
  void Eval(const double* in, double* out) const override;

private:
  std::vector<double> m_c0, m_c1;
  double m_n;
};

}  // namespace flx::PDF::Funct
