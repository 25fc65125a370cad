#include "PDF/Function/Sampled.h"

#include <cmath>

#include "Common/Exception.h"
#include "Common/Numbers.h"
#include "Filters/BitStreamReader.h"
#include "SDF/Obj.h"

namespace flx::PDF::Funct {

namespace {

constexpr std::size_t s_max_samples = 1 << 24;
// The work doubles with each input that falls between grid points. Files with more such inputs than this
// exist only to keep us busy, and the rest take the nearest grid point.
constexpr std::size_t s_max_steps = 12;

}  // namespace

Sampled::Sampled(SDF::Obj* obj) : FunctionImpl(obj) {
  FLX_CHECK(m_clip_to_range, "Sampled function is missing the range");
  const SDF::Obj* const arr = obj->Get(SDF::e_Size).Value();
  FLX_CHECK(arr->Size() == m_input_sz, "The function has invalid sample size.");
  std::size_t sample_count = m_output_sz;
  for (const double number : ReadNumbers(*arr)) {
    m_size.push_back(Common::SaturatedInteger<std::int32_t>(number));
    FLX_CHECK(m_size.back() > 0, "The function has invalid sample size.");
    m_strides.push_back(sample_count);
    sample_count *= static_cast<std::size_t>(m_size.back());
    FLX_CHECK(sample_count <= s_max_samples, "The function has invalid sample size.");
  }
  m_samples.reserve(sample_count);
  ReadEncode();
  ReadDecode();
  ReadSamples();
}

void Sampled::ReadEncode() {
  if (const SDF::Obj* const encode = GetSDFObj()->FindObj(SDF::e_Encode)) {
    const auto arr_sz = encode->Size();
    FLX_CHECK(arr_sz == 2*m_input_sz, "The function has invalid Encode array.");
    m_encode = ReadNumbers(*encode);
  } else {
    for (const std::int32_t size : m_size) m_encode.insert(m_encode.end(), {0.0, size - 1.0});
  }
  for (std::size_t i = 0; i < m_encode.size(); i += 2) {
    m_encode_factor.push_back((m_encode[i + 1] - m_encode[i]) / (m_domain[i + 1] - m_domain[i]));
  }
}

void Sampled::ReadDecode() {
  if (const SDF::Obj* const arr = GetSDFObj()->FindObj(SDF::e_Decode)) {
    FLX_CHECK(arr->Size() == 2*m_output_sz, "The function has invalid Decode array.");
    m_decode = ReadNumbers(*arr);
  } else {
    m_decode.assign(m_range.begin(), m_range.begin() + static_cast<std::ptrdiff_t>(2 * m_output_sz));
  }
}

void Sampled::ReadSamples() {
  const double bits = GetSDFObj()->Get(SDF::e_BitsPerSample).Value()->GetNumber();
  FLX_CHECK(bits >= 1 && bits < 33, "BitsPerSample per sample is not valid.");
  const double factor = 1 / (std::ldexp(1, static_cast<int>(bits)) - 1);
  const auto data = GetSDFObj()->GetDecodedStream();
  Filters::BitStreamReader reader(*data, static_cast<unsigned>(bits));
  while (m_samples.size() < m_samples.capacity()) m_samples.push_back(reader.GetSample() * factor);
}

double Sampled::Interpolate(const Step* steps, std::size_t step_count, std::size_t offset) const {
  if (step_count == 0) return m_samples[offset];
  const Step& step = steps[step_count - 1];
  return (1 - step.weight) * Interpolate(steps, step_count - 1, offset) +
         step.weight * Interpolate(steps, step_count - 1, offset + step.stride);
}

void Sampled::Eval(const double* in, double* out) const {
  Step steps[s_max_steps];
  std::size_t step_count = 0, offset = 0;
  for (std::size_t i = 0; i < m_size.size(); ++i) {
    const double last = m_size[i] - 1.0;
    double position = (in[i] - m_domain[2 * i]) * m_encode_factor[i] + m_encode[2 * i];
    if (!(position > 0)) position = 0;
    if (position > last) position = last;
    if (step_count == s_max_steps) position = std::round(position);
    const double point = std::trunc(position);
    offset += static_cast<std::size_t>(point) * m_strides[i];
    // On a grid point the next one has no weight.
    if (position > point) steps[step_count++] = {m_strides[i], position - point};
  }
  for (std::size_t j = 0; j < m_output_sz; ++j, ++offset) {
    const double low = m_decode[2 * j], high = m_decode[2 * j + 1];
    out[j] = ClipToRange(low + (high - low) * Interpolate(steps, step_count, offset), j);
  }
}

}  // namespace flx::PDF::Funct
