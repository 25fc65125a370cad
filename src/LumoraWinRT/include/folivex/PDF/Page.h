#pragma once
#include <cstdint>

#include <folivex/Runtime/Activation.h>

namespace folivex::SDF {
class Obj;
}

namespace folivex::PDF {

// Clockwise.
enum class PageRotate { e_0, e_90, e_180, e_270 };

// A page of a document.
class Page : public virtual IClosable {
public:
  struct Statics : IActivationFactory {
    static constexpr auto s_name = "folivex.PDF.Page";
    virtual Ref<Page> New(const Ref<SDF::Obj>& page_dict) = 0;
  };
  static Ref<Page> New(const auto&... args) { return Factory<Statics>().New(args...); }

  virtual bool IsValid() = 0;
  virtual Ref<SDF::Obj> GetSDFObj() = 0;
  // Counts from 1; 0 when the page isn't among those of its document.
  virtual std::int32_t GetIndex() = 0;
  virtual PageRotate GetRotation() = 0;
  virtual void SetRotation(PageRotate rotation) = 0;
};

}  // namespace folivex::PDF
