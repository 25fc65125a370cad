#include "SDF/Obj.h"

#include <folivex/SDF/Obj.h>

#include "LumoraWinRT/Base/Holder.h"

namespace folivex::Internal {

namespace {

class ObjImpl final : public Holder<SDF::Obj, flx::SDF::Obj*> {
public:
  using Holder::Holder;
  using CoreObj = flx::SDF::Obj;

  bool IsNumber() override { return Call(&CoreObj::IsNumber); }
  double GetNumber() override { return Call(&CoreObj::GetNumber); }
  bool IsArray() override { return Call(&CoreObj::IsArray); }
  Ref<SDF::Obj> GetAt(std::uint32_t index) override { return Call(&CoreObj::GetAt, index); }

  Ref<SDF::Obj> FindObj(const String& key) override {
    return Call([&](CoreObj* obj) { return obj->FindObj(ToAscii(key)); });
  }
  Ref<SDF::Obj> PutNumber(const String& key, double value) override {
    return Call([&](CoreObj* obj) { return obj->PutNumber(ToAscii(key), value); });
  }
  void Erase(const String& key) override {
    Call([&](CoreObj* obj) { obj->Erase(ToAscii(key)); });
  }
};
Registration obj_registration("folivex.SDF.Obj");

}  // namespace

flx::SDF::Obj* Use(const Ref<SDF::Obj>& obj) { return ObjImpl::Of(*obj); }
Ref<SDF::Obj> Wrap(const flx::SDF::Obj* obj) {
  // Who may change an object is for the document's lock to say.
  return obj ? Make<ObjImpl>(const_cast<flx::SDF::Obj*>(obj), obj) : nullptr;
}

}  // namespace folivex::Internal
