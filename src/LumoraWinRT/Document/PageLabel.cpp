/*
 * Puts the core's page labels behind the app's PDF::PageLabel interface. Reads go to the core
 * label through Call, while the three setters go through Change, which leaves a label without a
 * dictionary as it is. Labels come from the two factories or from Wrap, and Wrap gives null for a
 * label without a dictionary where MakePageLabel still makes an object.
 */
#include "PDF/Pages/PageLabel.h"

#include <folivex/PDF/PageLabel.h>
#include <folivex/SDF/Obj.h>
#include <folivex/SDF/SDFDoc.h>

#include "LumoraWinRT/Base/Holder.h"
#include "LumoraWinRT/Document/Navigation.h"
#include "PDF/Pages/Catalog.h"
#include "SDF/Obj.h"

namespace folivex::Internal {

namespace {

class PageLabelImpl final : public Holder<PDF::PageLabel, core::PageLabel> {
public:
  using Holder::Holder;
  bool IsValid() override { return Call(&Core::IsValid); }
  String GetLabelTitle(std::int32_t page_number) override { return Call(&Core::GetLabelTitle, page_number); }
  PDF::PageLabelStyle GetStyle() override { return Call(&Core::GetStyle); }
  void SetStyle(PDF::PageLabelStyle style) override {
    Change([&](Core& label) { label.SetStyle(Use(style)); });
  }
  String GetPrefix() override { return Call(&Core::GetPrefix); }
  void SetPrefix(const String& prefix) override {
    Change([&](Core& label) { label.SetPrefix(Use(prefix)); });
  }
  std::int32_t GetStart() override { return Call(&Core::GetStart); }
  void SetStart(std::int32_t start_at) override {
    Change([&](Core& label) { label.SetStart(start_at); });
  }
  std::int32_t GetFirstPageNum() override { return Call(&Core::GetFirstPage); }
  std::int32_t GetLastPageNum() override {
    return Call([](const Core& label) {
      // A label with a first page but a negative last page runs to the end of the document, so the
      // page count takes the place of the last page. With a first page of 5, a last page of -1 and
      // 12 pages this gives 12. A negative first page leaves the core's own answer.
      const bool ends_with_document =
          label.GetSDFObj() && label.GetFirstPage() >= 0 && label.GetLastPage() < 0;
      return ends_with_document
                 ? static_cast<std::int32_t>(core::IMPL_FLX_PDFDocGetPageCount(*label.GetSDFObj()->GetDoc()))
                 : label.GetLastPage();
    });
  }
  Ref<SDF::Obj> GetSDFObj() override { return Call(&Core::GetSDFObj); }

private:
  // Runs a setter only if there is a dictionary to write to. Without one the setter returns
  // quietly.
  template <class F>
  void Change(F change) {
    Call([&](Core& label) {
      if (label.GetSDFObj()) change(label);
    });
  }
};

struct PageLabelStatics final : PDF::PageLabel::Statics {
  Ref<PDF::PageLabel> New(const Ref<SDF::Obj>& label_dict) override {
    return Guard(label_dict, [&] { return core::PageLabel(Use(label_dict), -1, -1); });
  }
  Ref<PDF::PageLabel> Create(const Ref<SDF::SDFDoc>& doc, PDF::PageLabelStyle style, const String& prefix,
                             std::int32_t start_at) override {
    return Guard(doc, [&] { return core::PageLabel::Create(Use(doc), Use(style), Use(prefix), start_at); });
  }
};
Registration<PageLabelStatics> page_label_registration;

}  // namespace

const core::PageLabel& Use(const Ref<PDF::PageLabel>& label) { return PageLabelImpl::Of(*label); }
Ref<PDF::PageLabel> Wrap(const core::PageLabel& label) {
  return label.GetSDFObj() ? MakePageLabel(label) : nullptr;
}
// Use this where a label without a dictionary must still be an object. Its reads work, and its
// setters change nothing.
Ref<PDF::PageLabel> MakePageLabel(const core::PageLabel& label) {
  return Make<PageLabelImpl>(label, label.GetSDFObj());
}

}  // namespace folivex::Internal
