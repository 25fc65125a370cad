/*
 * Puts a handle in front of a shared function object. The constructor finds or builds that object
 * and refuses other kinds of resources; the getters and Eval then reach it through Impl, which
 * throws on an empty handle. GetSDFObj bypasses Impl, so it can answer null.
 */
#include "PDF/Function/Function.h"

#include <string>

#include "Common/Exception.h"
#include "PDF/Function/FunctionImpl.h"

namespace flx::PDF {

namespace {

SDF::SharedResourcePtr FindOrBuild(SDF::Obj* obj) {
  if (!obj) return {};
  return SDF::SharedResourcePtr(*obj, [](SDF::Obj& new_obj) -> std::unique_ptr<SDF::SharedResource> {
    return FunctionImpl::Create(&new_obj);
  });
}

}  // namespace

Function::Function(SDF::Obj* obj) : SDF::SharedResourcePtr(FindOrBuild(obj)) {
  // Neither a function that needs itself nor another kind of resource will do.
  FLX_CHECK(!obj || dynamic_cast<const FunctionImpl*>(Get()), "Unknown function type.");
}

const FunctionImpl& Function::Impl(const char* method, int line) const {
  // The constructor has checked the type, so a static cast is enough.
  const auto* const impl = static_cast<const FunctionImpl*>(Get());
  if (impl) return *impl;
  // The default arguments of Impl are evaluated at the call, so the message names the calling
  // method, such as GetType.
  const std::string function = std::string("flx::PDF::Function::") + method;
  throw Common::Exception("mp_impl", line, __FILE__, function.c_str(), "NULL Function");
}

SDF::Obj* Function::GetSDFObj() const { return Get() ? Get()->GetSDFObj() : nullptr; }
Function::Type Function::GetType() const { return Impl().GetType(); }
int Function::GetInputCardinality() const { return Impl().GetInputCardinality(); }
int Function::GetOutputCardinality() const { return Impl().GetOutputCardinality(); }
void Function::Eval(const double* in, double* out) const { Impl().Eval(in, out); }

}  // namespace flx::PDF
