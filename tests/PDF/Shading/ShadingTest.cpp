/*
 * Reads shading dictionaries from small documents and checks the values that the Shading handle
 * gives: colours, domains, extends and the colour space. Ramp and Axial write the dictionaries, so
 * that each test adds only the entry it is about. Damaged entries either fall back to a default or
 * throw with a fixed message, and both are tested.
 */
#include "PDF/Shading/Shading.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <functional>
#include <string>

#include "Common/Exception.h"
#include "PDF/Base/ColorPt.h"
#include "PDF/Base/Rect.h"
#include "PDF/SmallDoc.h"

namespace flx::PDF {
namespace {

using Numbers = std::vector<double>;

// With N 1 the outputs run evenly, so at 0.25 a component from 1 to 0 is 0.75.
std::string Ramp(const std::string& from, const std::string& to) {
  return "<< /FunctionType 2 /Domain [0 1] /N 1 /C0 [" + from + "] /C1 [" + to + "] >>";
}

std::string Axial(const std::string& entries) {
  return "<< /ShadingType 2 /ColorSpace /DeviceRGB /Function " + Ramp("0 0 0", "1 1 1") + entries + " >>";
}

TEST(Shading, GivesAsManyComponentsAsItsColourSpaceHas) {
  const struct {
    const char* name;
    std::string function;
    Numbers at_a_quarter;
  } cases[] = {
      {"one function", Ramp("0 1 0", "1 0 0"), {0.25, 0.75, 0}},
      {"one in an array", "[" + Ramp("0 1 0", "1 0 0") + "]", {0.25, 0.75, 0}},
      {"one for each", "[" + Ramp("1", "0") + Ramp("0", "1") + Ramp("1", "1") + "]", {0.75, 0.25, 1}},
      {"too few outputs", Ramp("1", "0"), {0.75, 0, 0}},
      {"too many outputs", Ramp("1 1 1 1 1 1", "0 1 1 0 0 0"), {0.75, 1, 1}},
      {"too few functions", "[" + Ramp("1 1", "0 0") + Ramp("0", "1") + "]", {0.75, 0.25, 0}},
  };
  for (const auto& c : cases) {
    SmallDoc doc("<< /ShadingType 3 /ColorSpace /DeviceRGB /Function " + c.function + " >>");
    // The 9s would show through if a component were left unset. Missing outputs must become 0 and
    // surplus ones are dropped: in the last case the first function gives two values, but only its
    // first is used, and the second function supplies the next component.
    ColorPt color(9, 9, 9);
    Shading(doc.GetObj()).GetColor(0.25, color);
    EXPECT_EQ(Numbers(color.Data(), color.Data() + 3), c.at_a_quarter) << c.name;
  }
}

TEST(Shading, FunctionBased) {
  SmallDoc doc("<< /ShadingType 1 /ColorSpace /DeviceGray /Function 3 0 R /Domain [0 2 1 3] >>");
  doc.AddStream(3, "/FunctionType 4 /Domain [0 2 1 3] /Range [0 1]", "{ div }");
  const Shading shading(doc.GetObj());
  ColorPt color;
  // Both inputs are within the domain, and x / y is 1 / 2. As y starts at 1, the program can't
  // divide by zero there.
  shading.GetColor(1, 2, color);
  EXPECT_EQ(color[0], 0.5);
  double x0, x1, y0, y1;
  shading.GetDomain(x0, x1, y0, y1);
  // The order is that of the Domain entry, both x limits before the y limits. Without a Matrix
  // entry the matrix is the identity.
  EXPECT_EQ((Numbers{x0, x1, y0, y1}), (Numbers{0, 2, 1, 3}));
  EXPECT_TRUE(shading.GetMatrix().IsIdentity());
}

TEST(Shading, ADamagedExtendCountsAsFalse) {
  SmallDoc doc(Axial("/Extend [true]"));
  const Shading shading(doc.GetObj());
  // The one value present still counts for the start, and only the missing one for the end is
  // false.
  EXPECT_TRUE(shading.IsExtendStart());
  EXPECT_FALSE(shading.IsExtendEnd());
  EXPECT_EQ(shading.GetParamEnd(), 1);
}

TEST(Shading, AReplacedColourSpaceStaysWithItsHandle) {
  SmallDoc doc(Axial(""));
  doc.Add(3, "[/CalRGB << /WhitePoint [1 1 1] >>]");
  const Shading shading(doc.GetObj());
  EXPECT_EQ(shading.WithColorSpace(ColorSpace(doc.GetObj(3))).GetColorSpace().GetType(),
            ColorSpace::e_cal_rgb);
  EXPECT_EQ(Shading(doc.GetObj()).GetColorSpace().GetType(), ColorSpace::e_device_rgb);
  // Handles for the same object share what is behind them, which is why the replaced colour space
  // must not be stored there.
  EXPECT_EQ(Shading(doc.GetObj()).Get(), shading.Get());
}

TEST(Shading, Refuses) {
  const struct {
    std::string object;
    // Empty where the constructor itself must throw. If it didn't, calling the empty function
    // would throw std::bad_function_call, which the matcher doesn't accept, so the test would
    // still fail.
    std::function<void(const Shading&)> call;
    const char* message;
  } cases[] = {
      {"<< /ShadingType 8 >>", nullptr, "Unknown shading type."},
      {"<< /ShadingType 2 /ColorSpace /Pattern >>", nullptr, "Bad cs"},
      {Axial("/Background [1 0]"), &Shading::GetBackground, "Invalid background color in shading dictionary"},
      {Axial(""), &Shading::GetMatrix, "GetMatrix() can't be applied to this shading type"},
  };
  for (const auto& c : cases) {
    SmallDoc doc(c.object);
    EXPECT_THAT([&] { c.call(Shading(doc.GetObj())); }, testing::ThrowsMessage<Common::Exception>(c.message));
  }
}

}  // namespace
}  // namespace flx::PDF
