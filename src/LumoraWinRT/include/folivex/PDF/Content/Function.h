#pragma once
#include <cstdint>

#include <folivex/Runtime/Activation.h>

namespace folivex::SDF {
class Obj;
}

namespace folivex::PDF {

enum class FunctionType {
  e_sampled = 0,
  e_exponential = 2,
  e_stitching = 3,
  e_postscript = 4,
  e_identity = 5
};

// A function of a document, from some numbers to others, as colour spaces and shadings use them.
class Function : public virtual IClosable {
public:
  struct Statics : IActivationFactory {
    static constexpr auto s_name = "folivex.PDF.Function";
    virtual Ref<Function> New(const Ref<SDF::Obj>& function) = 0;
  };
  // Whether the object is a function shows at the first use.
  static Ref<Function> New(const Ref<SDF::Obj>& function) { return Factory<Statics>().New(function); }

  virtual std::int32_t GetInputSize() = 0;
  virtual std::int32_t GetOutputSize() = 0;
  virtual Ref<SDF::Obj> GetSDFObj() = 0;
  virtual FunctionType GetType() = 0;
};

}  // namespace folivex::PDF
