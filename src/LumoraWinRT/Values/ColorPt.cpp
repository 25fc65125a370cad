/*
 * Wraps the core colour as a WinRT value whose components are read and written by index. The code
 * here keeps room for at least four components, which lets Set write four without a check.
 */
#include "PDF/Base/ColorPt.h"

#include <algorithm>

#include <folivex/PDF/ColorPt.h>

#include "LumoraWinRT/Base/Holder.h"

namespace folivex::Internal {

namespace {

constexpr int s_min_colorant_count = 4, s_max_colorant_count = 65'535;

class ColorPtImpl final : public Holder<PDF::ColorPt, core::ColorPt, Kind::e_value> {
public:
  using Holder::Holder;
  void Assign(const Ref<PDF::ColorPt>& other) override { CopyFrom(other); }
  void Set(double x, double y, double z, double w) override {
    Call([&](Core& color) { color[0] = x, color[1] = y, color[2] = z, color[3] = w; });
  }
  void SetComponent(std::int32_t index, double value) override {
    Call([&](Core& color) { GetChecked(color, index) = value; });
  }
  double GetComponent(std::int32_t index) override {
    return Call([&](Core& color) { return GetChecked(color, index); });
  }
  void SetColorantNum(std::int32_t count) override {
    Call([&](Core& color) {
      if (count < 0 || count > s_max_colorant_count)
        throw Exception(E_INVALIDARG, "A colour can't have that many components");
      // Counts from 0 to 3 are raised to 4, so a request for 1 still leaves indexes 0 to 3 usable.
      color.SetColorantNum(std::max(count, s_min_colorant_count));
    });
  }

private:
  // Shared by the getter and the setter, so both accept indexes from 0 to Count() - 1 and throw
  // for the rest.
  static double& GetChecked(Core& color, std::int32_t index) {
    if (index < 0 || index >= color.Count())
      throw Exception(E_INVALIDARG, "The colour has no such component");
    return color[index];
  }
};

struct ColorPtStatics final : PDF::ColorPt::Statics {
  Ref<PDF::ColorPt> New(double x, double y, double z, double w) override {
    return Guard([&] { return core::ColorPt(x, y, z, w); });
  }
};
Registration<ColorPtStatics> color_pt_registration;

}  // namespace

const core::ColorPt& Use(const Ref<PDF::ColorPt>& color) { return ColorPtImpl::Of(*color); }
Ref<PDF::ColorPt> Wrap(const core::ColorPt& color) {
  if (color.Count() >= s_min_colorant_count) return Make<ColorPtImpl>(color);
  // Colours with fewer components are widened: with three, indexes 0 to 2 are copied and index 3
  // keeps the value of a default colour.
  core::ColorPt filled;
  std::copy_n(color.Data(), color.Count(), filled.Data());
  return Make<ColorPtImpl>(filled);
}

}  // namespace folivex::Internal
