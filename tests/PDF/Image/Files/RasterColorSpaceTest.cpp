/*
 * Checks which PDF colour space a raster picture gets. FakeImage carries the kind of colour as a
 * bare number, the component count and the alpha flag, and tests add a palette or an embedded
 * profile through its fields. CreateRasterColorSpace builds the space inside a document, which
 * therefore has to outlive the checks.
 */
#include "PDF/Image/Files/RasterColorSpace.h"

#include <gtest/gtest.h>

#include <string>

#include "CMS/BuiltInProfiles.h"
#include "Filters/FilterReader.h"
#include "Filters/IO/ExtBufInputFilter.h"
#include "Image/Image.h"
#include "SDF/Obj.h"
#include "SDF/SDFDoc.h"

namespace flx::PDF {
namespace {

class FakeImage final : public Img::Image {
public:
  FakeImage(int color, int component_count, bool has_alpha) {
    // The cast lets a test pass a number such as 6, for which no colour space is made.
    m_color = static_cast<Color>(color);
    m_comp_num = static_cast<std::uint16_t>(component_count);
    m_has_alpha = has_alpha;
  }
  Type GetImageType() const override { return e_png; }
  // The test of kind 5 relies on this CMYK profile, while kind 2 ignores it and becomes
  // DeviceCMYK.
  std::unique_ptr<Filters::Filter> GetICCProfile() const override {
    return std::make_unique<Filters::ExtBufInputFilter>(CMS::GetBuiltInCMYKProfile());
  }
};

TEST(RasterColorSpace, DeviceColors) {
  SDF::SDFDoc doc;
  EXPECT_EQ(CreateRasterColorSpace(doc, FakeImage(0, 2, true)).GetType(), ColorSpace::e_device_gray);
  EXPECT_EQ(CreateRasterColorSpace(doc, FakeImage(1, 3, false)).GetType(), ColorSpace::e_device_rgb);
  EXPECT_EQ(CreateRasterColorSpace(doc, FakeImage(2, 4, false)).GetType(), ColorSpace::e_device_cmyk);
  EXPECT_FALSE(CreateRasterColorSpace(doc, FakeImage(6, 0, false)));
}

TEST(RasterColorSpace, KeepsTheProfileOfTheColors) {
  const auto make = [](const char* space, const std::string& name) {
    // An ICC header has 128 bytes, with the device class at 12, the colour space at 16 and the
    // signature at 36. The replacements keep the length just if the space has four characters,
    // hence the blank in "RGB ".
    std::string profile = std::string(128, ' ') + name;
    profile.replace(12, 8, std::string("mntr") + space).replace(36, 4, "acsp");
    return std::vector<std::uint8_t>(profile.begin(), profile.end());
  };
  // A profile is kept if it is readable, fits the kind of colour and is not the usual sRGB, for
  // which DeviceRGB is enough.
  const struct {
    const char* name;
    int color, component_count;
    std::vector<std::uint8_t> profile;
    ColorSpace::Type type;
  } cases[] = {
      {"of a phone", 1, 3, make("RGB ", "Display P3"), ColorSpace::e_icc},
      {"of a scan for print", 2, 4, make("CMYK", "Coated"), ColorSpace::e_icc},
      {"the usual one", 1, 3, make("RGB ", "sRGB IEC61966-2.1"), ColorSpace::e_device_rgb},
      {"for other colours", 0, 1, make("RGB ", "Display P3"), ColorSpace::e_device_gray},
      {"damaged", 1, 3, {1, 2, 3}, ColorSpace::e_device_rgb},
  };
  for (const auto& c : cases) {
    SDF::SDFDoc doc;
    FakeImage image(c.color, c.component_count, false);
    image.m_profile = c.profile;
    EXPECT_EQ(CreateRasterColorSpace(doc, image).GetType(), c.type) << c.name;
  }
}

TEST(RasterColorSpace, PaletteLosesItsAlphas) {
  SDF::SDFDoc doc;
  FakeImage image(3, 1, true);
  image.m_palette = {1, 2, 3, 99, 4, 5, 6, 99, 7, 8, 9, 99, 10, 11, 12, 99};
  const ColorSpace space = CreateRasterColorSpace(doc, image);
  EXPECT_EQ(space.GetHighVal(), 3);
  // Four entries of four bytes shrink to 12 bytes, so the last byte is the blue of entry 3.
  EXPECT_EQ(space.GetLookupTable()[11], 12);
  EXPECT_EQ(space.GetSDFObj()->GetAt(3)->Size(), 12U);
  EXPECT_EQ(image.m_palette.size(), 16U) << "others need the alphas";
}

TEST(RasterColorSpace, SeparateColorants) {
  // Alpha is no colorant, so four components with alpha leave three, which RGB takes as they are.
  // For CMYK the program must leave four values: a single colorant gets three zeros pushed behind
  // it, and nine lose their last five to pop.
  const struct {
    int component_count;
    bool has_alpha;
    const char *alternate, *program;
  } cases[] = {
      {1, false, "DeviceCMYK", "{0 0 0}"},
      {4, true, "DeviceRGB", "{}"},
      {4, false, "DeviceCMYK", "{}"},
      {6, false, "DeviceCMYK", "{pop pop}"},
      {9, false, "DeviceCMYK", "{pop pop pop pop pop}"},
  };
  for (const auto& c : cases) {
    SDF::SDFDoc doc;
    const ColorSpace space = CreateRasterColorSpace(doc, FakeImage(4, c.component_count, c.has_alpha));
    EXPECT_EQ(space.GetComponentNum(), c.component_count - c.has_alpha);
    const SDF::Obj& array = *space.GetSDFObj();
    EXPECT_STREQ(array.GetAt(1)->GetAt(0)->GetName(), "Color0");
    EXPECT_STREQ(array.GetAt(2)->GetName(), c.alternate);
    std::vector<std::uint8_t> program;
    const auto data = array.GetAt(3)->GetDecodedStream();
    Filters::FilterReader(*data).ReadAll(program);
    EXPECT_EQ(std::string(program.begin(), program.end()), c.program);
  }
}

TEST(RasterColorSpace, Profile) {
  SDF::SDFDoc doc;
  const ColorSpace space = CreateRasterColorSpace(doc, FakeImage(5, 5, true));
  EXPECT_EQ(space.GetType(), ColorSpace::e_icc);
  // Without alpha four of the five components remain, as many as the CMYK profile has.
  EXPECT_EQ(space.GetSDFObj()->GetAt(1)->FindObj(SDF::e_N)->GetNumber(), 4);
}

}  // namespace
}  // namespace flx::PDF
