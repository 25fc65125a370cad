#pragma once
#include <cstdint>

#include <folivex/Runtime/Activation.h>

namespace folivex::PDF {

enum class PageSetFilter { e_all, e_even, e_odd };

// The pages that an operation works on, by numbers that count from 1, in the order in which they were added.
class PageSet : public virtual IClosable {
public:
  struct Statics : IActivationFactory {
    static constexpr auto s_name = "folivex.PDF.PageSet";
    virtual Ref<PageSet> New() = 0;
    virtual Ref<PageSet> New(std::int32_t one_page) = 0;
    virtual Ref<PageSet> New(std::int32_t range_start, std::int32_t range_end,
                             PageSetFilter filter = PageSetFilter::e_all) = 0;
  };
  static Ref<PageSet> New(const auto&... args) { return Factory<Statics>().New(args...); }

  virtual void AddPage(std::int32_t one_page) = 0;
  // Both ends belong to the range, which is empty when its end lies before its start.
  virtual void AddRange(std::int32_t range_start, std::int32_t range_end,
                        PageSetFilter filter = PageSetFilter::e_all) = 0;
};

}  // namespace folivex::PDF
