#include "PDF/Function/FunctionImpl.h"

#include <strings.h>

#include <algorithm>

#include "Common/Exception.h"
#include "Common/Numbers.h"
#include "SDF/Obj.h"

namespace flx::PDF {

namespace {

// NaN becomes the lower limit, so that it never reaches colours and geometry.
double Clip(double value, double low, double high) {
  if (!(value >= low)) return low;
  return value > high ? high : value;
}

}  // namespace

std::unique_ptr<FunctionImpl> FunctionImpl::Create(SDF::Obj* obj) {
  if (obj->IsName()) {
    FLX_CHECK(strcasecmp(obj->GetName(), "identity") == 0, "Unknown function type.");
    return std::make_unique<Funct::Identity>(obj);
  }
  FLX_CHECK(false, "Unknown function type.");
}

FunctionImpl::FunctionImpl(SDF::Obj* obj) : mp_obj(obj) {
  if (obj->IsName()) return;
  m_domain = Funct::ReadNumbers(*obj->Get(SDF::e_Domain).Value());
  FLX_CHECK(m_domain.size() / 2 <= 1024, "Function has invalid number of inputs.");
  m_input_sz = static_cast<int>(m_domain.size() / 2);
  if (const SDF::Obj* const range = obj->FindObj(SDF::e_Range)) {
    m_clip_to_range = true;
    m_range = Funct::ReadNumbers(*range);
    FLX_CHECK(m_range.size() / 2 <= 1024, "Function has invalid number of outputs.");
    m_output_sz = static_cast<int>(m_range.size() / 2);
  }
}

double FunctionImpl::ClipToDomain(double value) const { return Clip(value, m_domain[0], m_domain[1]); }

double FunctionImpl::ClipToRange(double value, int output) const {
  const auto pair = static_cast<std::size_t>(2 * output);
  return Clip(value, m_range[pair], m_range[pair + 1]);
}

std::vector<double> Funct::ReadNumbers(const SDF::Obj& array) {
  std::vector<double> numbers(array.Size());
  for (std::size_t i = 0; i < numbers.size(); ++i) numbers[i] = array.GetAt(i)->GetNumber();
  return numbers;
}

}  // namespace flx::PDF
