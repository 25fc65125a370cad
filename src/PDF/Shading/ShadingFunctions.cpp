/*
 * Turns the inputs of a shading into a colour, with one function for all components or one for
 * each. Eval sizes the colour first, and EvalInto then writes into its data, padding or trimming
 * where a function's counts don't fit.
 */
#include "PDF/Shading/ShadingFunctions.h"

#include <algorithm>

#include "PDF/Base/ColorPt.h"
#include "PDF/Function/FunctionImpl.h"
#include "SDF/Obj.h"

namespace flx::PDF::Shd {

namespace {

constexpr std::size_t s_max_cardinality = 1024;

void EvalInto(const FunctionImpl& function, std::span<const double> inputs, std::span<double> outputs) {
  const std::size_t input_count = function.GetInputCardinality();
  const std::size_t output_count = function.GetOutputCardinality();
  // Surplus inputs can stay, but the outputs must match exactly: a function with four would write
  // past a span of three.
  if (input_count <= inputs.size() && output_count == outputs.size())
    return function.Eval(inputs.data(), outputs.data());

  double in[s_max_cardinality], out[s_max_cardinality];
  for (std::size_t i = 0; i < input_count; ++i) in[i] = i < inputs.size() ? inputs[i] : 0;
  function.Eval(in, out);
  // A function with two outputs for three components leaves the third at 0.
  for (std::size_t i = 0; i < outputs.size(); ++i) outputs[i] = i < output_count ? out[i] : 0;
}

}  // namespace

ShadingFunctions::ShadingFunctions(SDF::Obj* entry, int component_count)
    : m_component_count(component_count) {
  if (!entry->IsArray()) {
    m_functs.emplace_back(entry);
    return;
  }
  const std::size_t count = std::min<std::size_t>(entry->Size(), component_count);
  for (std::size_t i = 0; i < count; ++i) m_functs.emplace_back(entry->GetAt(i));
}

void ShadingFunctions::Eval(std::span<const double> inputs, ColorPt& color) const {
  color.SetColorantNum(m_component_count);
  const std::span<double> components(color.Data(), m_component_count);
  if (m_functs.size() == 1) return EvalInto(m_functs[0].Impl(), inputs, components);
  for (std::size_t i = 0; i < m_functs.size(); ++i)
    EvalInto(m_functs[i].Impl(), inputs, components.subspan(i, 1));
  // Two functions for four components set the first two and leave zeros here; an empty array gives
  // all zeros.
  std::fill(components.begin() + m_functs.size(), components.end(), 0.0);
}

std::size_t ShadingFunctions::CountSteps() const {
  std::size_t count = 0;
  for (const Function& function : m_functs) count += function.Impl().CountSteps();
  return count;
}

}  // namespace flx::PDF::Shd
