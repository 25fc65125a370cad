/*
 * Shows a core function's type and its numbers of inputs and outputs to apps, and makes such an
 * object from a function's dictionary or stream.
 */
#include "PDF/Function/Function.h"

#include <folivex/PDF/Content/Function.h>
#include <folivex/SDF/Obj.h>

#include "LumoraWinRT/Content/ResourceHolder.h"

namespace folivex::Internal {

namespace {

// The members only ask the held function; none of them evaluates or changes it.
class FunctionImpl final : public ResourceHolder<PDF::Function, core::Function> {
public:
  using ResourceHolder::ResourceHolder;
  std::int32_t GetInputSize() override { return Call(&core::Function::GetInputCardinality); }
  std::int32_t GetOutputSize() override { return Call(&core::Function::GetOutputCardinality); }
  PDF::FunctionType GetType() override { return Call(&core::Function::GetType); }
};

struct FunctionStatics final : PDF::Function::Statics {
  Ref<PDF::Function> New(const Ref<SDF::Obj>& function) override {
    return Guard(function, [&] { return Make<FunctionImpl>(Resource<core::Function>(Use(function))); });
  }
};
Registration<FunctionStatics> function_registration;

}  // namespace

const core::Function& Use(const Ref<PDF::Function>& function) { return FunctionImpl::GetHandle(*function); }
// An empty core function becomes null, so callers needn't make an object that has nothing behind
// it.
Ref<PDF::Function> Wrap(const core::Function& function) {
  return function ? Make<FunctionImpl>(Resource<core::Function>(function)) : nullptr;
}

}  // namespace folivex::Internal
