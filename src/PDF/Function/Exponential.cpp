/*
 * Evaluates C0 + x^N * (C1 - C0) for each output. The constructor settles the number of outputs
 * and brings both arrays to that length, so that Eval can index them without checks.
 */
#include "PDF/Function/Exponential.h"

#include <cmath>

#include "Common/Exception.h"
#include "SDF/Obj.h"

namespace flx::PDF::Funct {

Exponential::Exponential(SDF::Obj* obj) : FunctionImpl(obj) {
  FLX_CHECK(m_input_sz==1, "Exponential function expects a single input.");
  if (!m_clip_to_range) m_output_sz = 1;
  if (const SDF::Obj* const arr = obj->FindObj(SDF::e_C0)) {
    // A range fixes the number of outputs; without one, the array read last decides, so C1 wins
    // over C0.
    if (!m_clip_to_range) m_output_sz = arr->Size();
    FLX_CHECK(m_output_sz == arr->Size(), "Invalid size of function's C0 array.");
    m_c0 = ReadNumbers(*arr);
  }
  if (const SDF::Obj* const arr = obj->FindObj(SDF::e_C1)) {
    if (!m_clip_to_range) m_output_sz = arr->Size();
    FLX_CHECK(m_output_sz == arr->Size(), "Invalid size of function's C1 array.");
    m_c1 = ReadNumbers(*arr);
  }
  FLX_CHECK(m_output_sz <= 1024, "Function has invalid number of outputs.");
  // Without a range the two may differ in length, or be missing.
  m_c0.resize(m_output_sz, 0);
  m_c1.resize(m_output_sz, 1);
  m_n = obj->Get(SDF::e_N).Value()->GetNumber();
}

void Exponential::Eval(const double* in, double* out) const {
  const double x = ClipToDomain(in[0]);
  const double power = m_n == 1 ? x : std::pow(x, m_n);
  for (std::size_t j = 0; j < m_output_sz; ++j) {
    // With C0 0.2, C1 1, N 2 and an input of 0.5, this is 0.2 + 0.25 * 0.8 = 0.4.
    out[j] = m_c0[j] + power * (m_c1[j] - m_c0[j]);
    if (m_clip_to_range) out[j] = ClipToRange(out[j], j);
  }
}

}  // namespace flx::PDF::Funct
