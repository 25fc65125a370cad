#pragma once
#include <folivex/Runtime/Activation.h>

namespace folivex::Common {
class Matrix2D;
}
namespace folivex::SDF {
class Obj;
}

namespace folivex::PDF {

enum class PatternType {
  // Painted in the colour that is chosen with it.
  e_uncolored_tiling_pattern,
  e_colored_tiling_pattern,
  e_shading,
  e_null
};

// A pattern in the place of a colour.
class PatternColor : public virtual IClosable {
public:
  struct Statics : IActivationFactory {
    static constexpr auto s_name = "folivex.PDF.PatternColor";
    virtual Ref<PatternColor> New(const Ref<SDF::Obj>& pattern) = 0;
    virtual PatternType GetTypeOfObj(const Ref<SDF::Obj>& pattern) = 0;
  };
  static Ref<PatternColor> New(const Ref<SDF::Obj>& pattern) { return Factory<Statics>().New(pattern); }
  static PatternType GetTypeOfObj(const Ref<SDF::Obj>& pattern) {
    return Factory<Statics>().GetTypeOfObj(pattern);
  }

  virtual Ref<SDF::Obj> GetSDFObj() = 0;
  // From the pattern's space to that of the page or form.
  virtual Ref<Common::Matrix2D> GetMatrix() = 0;
  virtual PatternType GetType() = 0;
};

}  // namespace folivex::PDF
