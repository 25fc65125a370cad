#include "PDF/Pages/Page.h"

#include <folivex/PDF/Page.h>
#include <folivex/SDF/Obj.h>

#include "LumoraWinRT/Base/Holder.h"

namespace folivex::Internal {

namespace {

class PageImpl final : public Holder<PDF::Page, core::Page> {
public:
  using Holder::Holder;
  bool IsValid() override { return Call(&Core::IsValid); }
  Ref<SDF::Obj> GetSDFObj() override { return Call(&Core::GetSDFObj); }
  std::int32_t GetIndex() override { return Call(&Core::GetIndex); }
  PDF::PageRotate GetRotation() override { return Call(&Core::GetRotation); }
  void SetRotation(PDF::PageRotate rotation) override { Call(&Core::SetRotation, rotation); }
};

struct PageStatics final : PDF::Page::Statics {
  Ref<PDF::Page> New(const Ref<SDF::Obj>& page_dict) override {
    return Guard(page_dict, [&] { return core::Page(Use(page_dict)); });
  }
};
Registration<PageStatics> page_registration;

}  // namespace

const core::Page& Use(const Ref<PDF::Page>& page) { return PageImpl::Of(*page); }
Ref<PDF::Page> Wrap(const core::Page& page) {
  return page.GetSDFObj() ? Make<PageImpl>(page, page.GetSDFObj()) : nullptr;
}

}  // namespace folivex::Internal
