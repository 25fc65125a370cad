#include "PDF/Function/Stitching.h"

#include <algorithm>

#include "Common/Exception.h"
#include "Common/Numbers.h"
#include "SDF/Obj.h"

namespace flx::PDF::Funct {

Stitching::Stitching(SDF::Obj* obj) : FunctionImpl(obj) {
  FLX_CHECK(m_input_sz==1, "Stitching function expects a single input value");
  ReadFunctions();
  const std::size_t k = m_functions.size(), k2 = 2 * k;
  const SDF::Obj* arr = obj->Get(SDF::e_Bounds).Value();
  FLX_CHECK(arr->IsArray() && arr->Size() == k-1, "Invalid size of Stitching Bounds array");
  m_bounds = ReadNumbers(*arr);
  m_bounds.insert(m_bounds.begin(), m_domain[0]);
  m_bounds.push_back(m_domain[1]);
  arr = obj->Get(SDF::e_Encode).Value();
  FLX_CHECK(arr->IsArray() && arr->Size() == k2, "Invalid size of Stitching Encode array");
  m_encode = ReadNumbers(*arr);
}

void Stitching::ReadFunctions() {
  const SDF::Obj* const functions = GetSDFObj()->Get(SDF::e_Functions).Value();
  for (std::size_t i = 0; i < functions->Size(); ++i) {
    const Function& function = m_functions.emplace_back(functions->GetAt(i));
    FLX_CHECK(function.GetInputCardinality() == 1 &&
                  function.GetOutputCardinality() == m_functions[0].GetOutputCardinality(),
              "Stitching functions must have the same cardinality");
  }
  if (m_output_sz == 0 && !m_functions.empty())
    m_output_sz = static_cast<std::size_t>(m_functions[0].GetOutputCardinality());
}

void Stitching::Eval(const double* in, double* out) const {
  const double x = ClipToDomain(in[0]);
  std::size_t i = 0;
  while (i + 1 < m_functions.size() && m_bounds[i + 1] <= x) ++i;
  const double low = m_bounds[i], high = m_bounds[i + 1];
  double t = m_encode[2 * i];
  if (!Common::AlmostEqual(high, low))
    t += (x - low) / (high - low) * (m_encode[2 * i + 1] - m_encode[2 * i]);

  const FunctionImpl& function = m_functions[i].Impl();
  const auto count = static_cast<std::size_t>(function.GetOutputCardinality());
  if (count == m_output_sz) return function.Eval(&t, out);
  // The range promises another number of outputs than the functions have.
  std::vector<double> outputs(std::max(count, m_output_sz));
  function.Eval(&t, outputs.data());
  std::copy_n(outputs.begin(), m_output_sz, out);
}

}  // namespace flx::PDF::Funct
