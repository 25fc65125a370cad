/*
 * Chooses and builds the class for a function object, and holds what the classes share: the limits
 * read from /Domain and /Range, and the clipping to them. The base constructor runs first, so a
 * derived one can rely on the sizes and m_clip_to_range.
 */
#include "PDF/Function/FunctionImpl.h"

#include <strings.h>

#include "Common/Exception.h"
#include "Common/Numbers.h"
#include "PDF/Function/Exponential.h"
#include "PDF/Function/PostScript.h"
#include "PDF/Function/Sampled.h"
#include "PDF/Function/Stitching.h"
#include "SDF/Obj.h"

namespace flx::PDF {

std::unique_ptr<FunctionImpl> FunctionImpl::Create(SDF::Obj* obj) {
  if (obj->IsName()) {
    // The comparison ignores case, so both /Identity and /identity pass.
    FLX_CHECK(strcasecmp(obj->GetName(), "identity") == 0, "Unknown function type.");
    return std::make_unique<Funct::Identity>(obj);
  }
  switch (Common::SaturatedInteger<int>(obj->Get(SDF::e_FunctionType).Value()->GetNumber())) {
    case Function::e_sampled:
      return std::make_unique<Funct::Sampled>(obj);
    case Function::e_exponential:
      return std::make_unique<Funct::Exponential>(obj);
    case Function::e_stitching:
      return std::make_unique<Funct::Stitching>(obj);
    case Function::e_postscript:
      return std::make_unique<Funct::PostScript>(obj);
    default:
      FLX_CHECK(false, "Unknown function type.");
  }
}

FunctionImpl::FunctionImpl(SDF::Obj* obj) : mp_obj(obj) {
  // A name has no entries to read; Identity sets both sizes to 1 itself.
  if (obj->IsName()) return;
  m_domain = Funct::ReadNumbers(*obj->Get(SDF::e_Domain).Value());
  FLX_CHECK(m_domain.size() / 2 <= 1024, "Function has invalid number of inputs.");
  // Two numbers make one input, and an odd one at the end doesn't count: 5 numbers give 2 inputs.
  m_input_sz = m_domain.size() / 2;
  if (const SDF::Obj* const range = obj->FindObj(SDF::e_Range)) {
    m_clip_to_range = true;
    m_range = Funct::ReadNumbers(*range);
    FLX_CHECK(m_range.size() / 2 <= 1024, "Function has invalid number of outputs.");
    m_output_sz = m_range.size() / 2;
  }
}

double FunctionImpl::ClipToDomain(double value) const {
  return Common::Clip(value, m_domain[0], m_domain[1]);
}

double FunctionImpl::ClipToRange(double value, std::size_t output) const {
  // Output 1 has its limits at indexes 2 and 3.
  return Common::Clip(value, m_range[2 * output], m_range[2 * output + 1]);
}

std::vector<double> Funct::ReadNumbers(const SDF::Obj& array) {
  std::vector<double> numbers(array.Size());
  for (std::size_t i = 0; i < numbers.size(); ++i) numbers[i] = array.GetAt(i)->GetNumber();
  return numbers;
}

}  // namespace flx::PDF
