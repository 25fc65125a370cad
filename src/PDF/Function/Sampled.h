#pragma once
#include <cstddef>
#include <cstdint>
#include <vector>

#include "PDF/Function/FunctionImpl.h"

namespace flx::PDF::Funct {

// A table of samples over a grid, with linear interpolation between them.
class Sampled final : public FunctionImpl {
public:
  explicit Sampled(SDF::Obj* obj);
  Function::Type GetType() const override { return Function::e_sampled; }
  void Eval(const double* in, double* out) const override;

private:
  // Where an input falls between two grid points.
  struct Step {
    std::size_t stride;
    double weight;
  };
  void ReadEncode();
  void ReadDecode();
  void ReadSamples();
  double Interpolate(const Step* steps, std::size_t step_count, std::size_t offset) const;

  std::vector<std::int32_t> m_size;
  std::vector<double> m_encode, m_encode_factor, m_decode;
  std::vector<std::size_t> m_strides;
  // From 0 to 1. The outputs of a grid point lie together, and the first input varies fastest.
  std::vector<double> m_samples;
};

}  // namespace flx::PDF::Funct
