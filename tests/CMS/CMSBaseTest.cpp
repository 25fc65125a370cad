/*
 * Exercises the colour engine from profile bytes to converted pixels. Each test creates its own
 * engine, takes transforms from it or loads a profile through an in-memory filter, and runs pixels
 * through a buffer. The engine keeps the transforms it hands out, so replacing a profile affects
 * what later getters return. Expected colours carry tolerances, because separation into inks loses
 * some precision.
 */
#include "CMS/CMSBase.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "CMS/BuiltInProfiles.h"
#include "Filters/IO/MemoryFilter.h"

namespace flx::CMS {
namespace {

using Bytes = std::vector<std::uint8_t>;
using testing::DoubleNear;
using testing::Pointwise;

// Copies the bytes into a filter, which the engine then takes over. The size hint is passed on
// separately, so a test can make it disagree with the real length.
std::unique_ptr<ColorProfile> CreateProfile(CMSBase& engine, std::span<const std::uint8_t> bytes,
                                            std::size_t size_hint = 0) {
  auto filter = std::make_unique<Filters::MemoryFilter>(bytes.size(), true);
  std::copy(bytes.begin(), bytes.end(), filter->Begin());
  return engine.CreateProfile(std::move(filter), size_hint);
}

// The output starts as zeros, so bytes the transform does not write stay 0 and can be checked.
Bytes Convert(const ColorTransform& transform, const Bytes& pixels, std::size_t out_size) {
  Bytes out(out_size);
  transform.TransformBuffer(pixels, out.data());
  return out;
}

TEST(CMSBase, SeparatesColorsAndMixesThemAgain) {
  const auto engine = CMSBase::Create();
  const ColorTransform& to_cmyk = *engine->GetRGB2CMYKTransform();
  const ColorTransform& to_rgb = *engine->GetCMYK2RGBTransform();
  const struct {
    const char* name;
    Bytes rgb;
    int tolerance;
  } cases[] = {
      {"white", {255, 255, 255}, 1}, {"black ink", {35, 31, 32}, 2},     {"gray", {128, 128, 128}, 2},
      {"skin", {224, 172, 140}, 2},  {"grass", {70, 110, 40}, 3},        {"magenta ink", {236, 0, 140}, 16},
      {"black", {0, 0, 0}, 4},       {"light blue", {180, 210, 240}, 3}, {"brown", {90, 60, 40}, 3},
  };
  for (const auto& c : cases) {
    const Bytes cmyk = Convert(to_cmyk, c.rgb, 4);
    // The four inks could add up to 4 * 255; the limit is three quarters of that, or 300 percent
    // coverage.
    EXPECT_LE(cmyk[0] + cmyk[1] + cmyk[2] + cmyk[3], 3 * 255) << c.name << ": paper takes no more ink";
    EXPECT_THAT(Convert(to_rgb, cmyk, 3), Pointwise(DoubleNear(c.tolerance), c.rgb)) << c.name;
  }
}

TEST(CMSBase, TransformsGray) {
  const auto engine = CMSBase::Create();
  const Bytes rgb = Convert(*engine->GetGray2RGBTransform(), {0, 128, 255}, 9);
  EXPECT_THAT(rgb, Pointwise(DoubleNear(2), Bytes{0, 0, 0, 128, 128, 128, 255, 255, 255}));
  EXPECT_EQ(Convert(*engine->GetGray2CMYKTransform(), {255}, 4), Bytes({0, 0, 0, 0}));
}

// Ten bytes are three RGB pixels and one byte over. Three pixels give 12 bytes of CMYK, so byte 11
// is the black ink of the last one and bytes 12 to 15 must stay untouched.
TEST(CMSBase, TransformsWholePixelsOnly) {
  const auto engine = CMSBase::Create();
  const Bytes out = Convert(*engine->GetRGB2CMYKTransform(), Bytes(10, 0), 16);
  EXPECT_NE(out[11], 0);
  EXPECT_EQ(Bytes(out.begin() + 12, out.end()), Bytes(4, 0));
}

TEST(CMSBase, SingleColorsAreCutToBytes) {
  const auto engine = CMSBase::Create();
  const ColorTransform& transform = *engine->GetRGB2CMYKTransform();
  const double white[] = {1, 1, 1}, nearly_white[] = {0.999, 0.999, 0.999}, too_white[] = {1.2, 1.2, 1.2};
  double inks[4], same_inks[4];
  transform.Transform(white, inks);
  // Components above 1 count as 1, so 1.2 gives the same inks as white.
  transform.Transform(too_white, same_inks);
  EXPECT_THAT(same_inks, testing::ElementsAreArray(inks));
  transform.Transform(nearly_white, inks);
  // 0.999 * 255 is 254.745, which is cut to 254; rounding would give 255, plain white.
  const Bytes expected = Convert(transform, {254, 254, 254}, 4);
  for (int i = 0; i < 4; ++i) EXPECT_EQ(inks[i], expected[i] / 255.0);
}

TEST(CMSBase, DescribesProfiles) {
  const auto engine = CMSBase::Create();
  const auto profile = CreateProfile(*engine, GetBuiltInCMYKProfile());
  ASSERT_TRUE(profile);
  std::uint8_t major = 0, minor = 0;
  EXPECT_EQ(profile->GetVersion(major, minor), 2);
  // The minor version comes as its raw byte with the digit in the upper half, so version 2.1 gives
  // 0x10.
  EXPECT_EQ(minor, 0x10);
  EXPECT_EQ(profile->GetComponentNum(), 4);
  EXPECT_EQ(profile->GetDeviceClass(), ColorProfile::e_output);
  EXPECT_EQ(profile->GetColorSpaceType(), ColorProfile::e_cmyk);
  EXPECT_EQ(engine->GetRGBProfile()->GetDeviceClass(), ColorProfile::e_display);
  EXPECT_EQ(engine->CreateLabProfile(0.95, 1, 1.09)->GetColorSpaceType(), ColorProfile::e_lab);
}

TEST(CMSBase, NewProfileDropsItsTransformsOnly) {
  const auto engine = CMSBase::Create();
  const ColorTransform* const gray = engine->GetGray2CMYKTransform();
  const ColorTransform* const rgb = engine->GetRGB2CMYKTransform();
  // A profile for other colours would give pixels of another size.
  engine->SetRGBProfile(CreateProfile(*engine, GetBuiltInCMYKProfile()));
  // This transform does not involve RGB, so even its address stays the same.
  EXPECT_EQ(engine->GetGray2CMYKTransform(), gray);
  EXPECT_EQ(engine->GetRGB2CMYKTransform(), nullptr);
  EXPECT_EQ(engine->GetCMYK2RGBTransform(), nullptr);
  EXPECT_EQ(engine->GetGray2RGBTransform(), nullptr);
  EXPECT_EQ(Convert(*rgb, {255, 255, 255}, 4), Bytes({0, 0, 0, 0})) << "other threads may still use it";
}

TEST(CMSBaseHostile, RefusesWhatIsNoProfile) {
  const auto engine = CMSBase::Create();
  const std::span<const std::uint8_t> profile = GetBuiltInCMYKProfile();
  const Bytes start(profile.begin(), profile.begin() + 200);
  EXPECT_FALSE(CreateProfile(*engine, {}));
  EXPECT_FALSE(CreateProfile(*engine, Bytes(10, 'x'), 4'000'000'000));
  const auto truncated = CreateProfile(*engine, start);
  // The cut profile may be refused on loading or only when a transform is made from it; either
  // will do.
  EXPECT_TRUE(!truncated || !engine->CreateTransform(truncated.get(), engine->GetRGBProfile()));
  EXPECT_FALSE(CreateProfile(*engine, Bytes(65 << 20, 255))) << "too long";
  // The hint is no promise: a huge one neither spoils a good profile here nor rescues the ten
  // bytes above.
  EXPECT_TRUE(CreateProfile(*engine, profile, 4'000'000'000));
}

}  // namespace
}  // namespace flx::CMS
