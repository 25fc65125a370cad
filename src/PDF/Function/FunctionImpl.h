#pragma once
#include <cstddef>
#include <memory>
#include <vector>

#include "PDF/Function/Function.h"
#include "SDF/SharedResource.h"

namespace flx::PDF {

// What the functions have in common. They don't change once built.
class FunctionImpl : public SDF::SharedResource {
public:
  static std::unique_ptr<FunctionImpl> Create(SDF::Obj* obj);

  SDF::Obj* GetSDFObj() const override { return mp_obj; }
  virtual Function::Type GetType() const = 0;
  // Reads m_input_sz numbers and writes m_output_sz.
  virtual void Eval(const double* in, double* out) const = 0;
  // How many operations an evaluation can take, for whoever has many to do.
  virtual std::size_t CountSteps() const { return 1; }
  int GetInputCardinality() const { return static_cast<int>(m_input_sz); }
  int GetOutputCardinality() const { return static_cast<int>(m_output_sz); }

protected:
  // Reads the domain and the range, unless the object is a name.
  explicit FunctionImpl(SDF::Obj* obj);
  double ClipToDomain(double value) const;
  double ClipToRange(double value, std::size_t output) const;

  // At most 1024.
  std::size_t m_input_sz = 0;
  // The same. 0 without a range, until the derived class knows.
  std::size_t m_output_sz = 0;
  // A lower and an upper limit for each input and output.
  std::vector<double> m_domain, m_range;
  bool m_clip_to_range = false;

private:
  SDF::Obj* mp_obj;
};

namespace Funct {

std::vector<double> ReadNumbers(const SDF::Obj& array);

class Identity final : public FunctionImpl {
public:
  explicit Identity(SDF::Obj* obj) : FunctionImpl(obj) { m_input_sz = m_output_sz = 1; }
  Function::Type GetType() const override { return Function::e_identity; }
  void Eval(const double* in, double* out) const override { out[0] = in[0]; }
};

}  // namespace Funct
}  // namespace flx::PDF
