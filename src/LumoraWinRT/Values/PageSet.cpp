/*
 * Wraps the core set of pages as a WinRT value. A set starts empty, with one page or with a
 * filtered range, and grows through AddPage and AddRange, which forward to the core.
 */
#include "PDF/Pages/PageSet.h"

#include <folivex/PDF/PageSet.h>

#include "LumoraWinRT/Base/Holder.h"

namespace folivex::Internal {

namespace {

class PageSetImpl final : public Holder<PDF::PageSet, core::PageSet, Kind::e_value> {
public:
  using Holder::Holder;
  void AddPage(std::int32_t one_page) override { Call(&Core::AddPage, one_page); }
  void AddRange(std::int32_t range_start, std::int32_t range_end, PDF::PageSetFilter filter) override {
    Call(&Core::AddRange, range_start, range_end, filter);
  }
};

struct PageSetStatics final : PDF::PageSet::Statics {
  Ref<PDF::PageSet> New() override {
    return Guard([] { return core::PageSet(); });
  }
  Ref<PDF::PageSet> New(std::int32_t one_page) override {
    return Guard([&] { return core::PageSet(static_cast<std::uint32_t>(one_page)); });
  }
  Ref<PDF::PageSet> New(std::int32_t range_start, std::int32_t range_end,
                        PDF::PageSetFilter filter) override {
    return Guard([&] {
      // The arguments go straight to the core constructor, so the filter is converted by Use here,
      // whereas AddRange hands it to Call unconverted.
      return core::PageSet(static_cast<std::uint32_t>(range_start), static_cast<std::uint32_t>(range_end),
                           Use(filter));
    });
  }
};
Registration<PageSetStatics> page_set_registration;

}  // namespace

// Refers to the set inside the wrapper, so pages added later show through it.
const core::PageSet& Use(const Ref<PDF::PageSet>& pages) { return PageSetImpl::Of(*pages); }
Ref<PDF::PageSet> Wrap(const core::PageSet& pages) { return Make<PageSetImpl>(pages); }

}  // namespace folivex::Internal
