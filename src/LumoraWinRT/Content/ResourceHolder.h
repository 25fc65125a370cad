#pragma once
#include <utility>

#include "LumoraWinRT/Base/Holder.h"
#include "SDF/DocCacheSet.h"
#include "SDF/Obj.h"

namespace folivex::Internal {

// A core handle on a font, colour space or the like. A save empties all handles, also those that a resource
// has of others, and this one is then made anew from its object.
template <class Handle>
class Resource {
public:
  // The handle is made when it is first needed.
  explicit Resource(flx::SDF::Obj* obj) : mp_obj(obj) {}
  explicit Resource(Handle handle)
      : m_handle(std::move(handle)), mp_obj(m_handle.GetSDFObj()), m_save_guard(GetDoc()) {}

  const Handle& GetHandle() {
    Renew();
    return m_handle;
  }
  flx::SDF::Obj* GetSDFObj() const { return mp_obj; }

protected:
  // Whether the handle had to be made anew.
  bool Renew() {
    if (!mp_obj || (m_handle && !m_save_guard.WasSaved())) return false;
    m_handle = Handle(mp_obj);
    m_save_guard = flx::SDF::SaveGuard(GetDoc());
    return true;
  }

  Handle m_handle;

private:
  const flx::SDF::SDFDoc* GetDoc() const { return mp_obj ? mp_obj->GetDoc() : nullptr; }

  flx::SDF::Obj* mp_obj;
  flx::SDF::SaveGuard m_save_guard;
};

// The base of the classes for such resources. Members of the handle are called as those of a core value.
template <class Interface, class Handle, class HandleResource = Resource<Handle>>
class ResourceHolder : public Holder<Interface, HandleResource> {
public:
  using Base = Holder<Interface, HandleResource>;
  explicit ResourceHolder(HandleResource resource) : Base(resource, resource.GetSDFObj()) {}

  Ref<SDF::Obj> GetSDFObj() override { return Base::Call(&HandleResource::GetSDFObj); }

  static const Handle& GetHandle(const Interface& object) { return Base::Of(object).GetHandle(); }

protected:
  template <class F, class... Args>
  auto Call(F function, const Args&... args) {
    return Base::Call([&](HandleResource& resource) -> decltype(auto) {
      return Invoke(function, resource.GetHandle(), Use(args)...);
    });
  }
};

// Never null: one over nothing isn't valid.
Ref<PDF::Font> MakeFont(const core::Font& font);

}  // namespace folivex::Internal
