#pragma once
#include <utility>

#include "LumoraWinRT/Base/Holder.h"

namespace folivex::Internal {

// A core handle on a font, colour space or the like. A save empties all handles, and this one is then made
// anew from its object.
template <class Handle>
class Resource {
public:
  // The handle is made when it is first needed.
  explicit Resource(flx::SDF::Obj* obj) : mp_obj(obj) {}
  explicit Resource(Handle handle) : m_handle(std::move(handle)), mp_obj(m_handle.GetSDFObj()) {}

  const Handle& GetHandle() {
    if (!m_handle && mp_obj) m_handle = Handle(mp_obj);
    return m_handle;
  }
  flx::SDF::Obj* GetSDFObj() const { return mp_obj; }

private:
  Handle m_handle;
  flx::SDF::Obj* mp_obj;
};

// The base of the classes for such resources. Members of the handle are called as those of a core value.
template <class Interface, class Handle>
class ResourceHolder : public Holder<Interface, Resource<Handle>> {
public:
  using Base = Holder<Interface, Resource<Handle>>;
  explicit ResourceHolder(Resource<Handle> resource) : Base(resource, resource.GetSDFObj()) {}

  Ref<SDF::Obj> GetSDFObj() override { return Base::Call(&Resource<Handle>::GetSDFObj); }

  static const Handle& GetHandle(const Interface& object) { return Base::Of(object).GetHandle(); }

protected:
  template <class F, class... Args>
  auto Call(F function, const Args&... args) {
    return Base::Call([&](Resource<Handle>& resource) -> decltype(auto) {
      return Invoke(function, resource.GetHandle(), Use(args)...);
    });
  }
};

}  // namespace folivex::Internal
