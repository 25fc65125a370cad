#pragma once
#include "SDF/SharedResource.h"

namespace flx::SDF {
class Obj;
}

namespace flx::PDF {
class FunctionImpl;

// A handle on the PDF function of an object, shared by all who use that object. Copy it freely; an empty one
// throws "NULL Function". Threads may evaluate one function at once.
class Function : public SDF::SharedResourcePtr {
public:
  enum Type : int { e_sampled = 0, e_exponential = 2, e_stitching = 3, e_postscript = 4, e_identity = 5 };

  Function() = default;
  // Empty when there is no object. Throws when the object is no function.
  explicit Function(SDF::Obj* obj);

  // Null for an empty handle.
  SDF::Obj* GetSDFObj() const;
  Type GetType() const;
  int GetInputCardinality() const;
  int GetOutputCardinality() const;
  // Reads and writes exactly as many numbers as the cardinalities say.
  void Eval(const double* in, double* out) const;

  // For whoever evaluates the function in a loop.
  const FunctionImpl& Impl(const char* method = __builtin_FUNCTION(), int line = __builtin_LINE()) const;
};

}  // namespace flx::PDF
