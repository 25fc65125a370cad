#pragma once
#include "SDF/Obj.h"

namespace flx::SDF {

// A number with a fraction as a file has it. It is written with all its digits until somebody sets it: the
// six that other numbers get are metres on a map.
class ParsedReal final : public Number {
public:
  using Number::Number;
  Obj* Clone() const override;
  void Write(Filters::FilterWriter& writer) const override;
  void SetNumber(double value) override;

private:
  bool m_is_set = false;
};

}  // namespace flx::SDF
