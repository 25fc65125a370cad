/*
 * Tests ICC-based spaces, which convert through an alternate space when no colour engine is
 * installed and through the embedded profile when one is. Other cases create a space from profile
 * bytes, collect PDF/A errors, and feed in impossible component counts, self references and
 * damaged profiles. The engine is global, so each test that installs one removes it at its end.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <random>

#include "CMS/BuiltInProfiles.h"
#include "CMS/CMSBase.h"
#include "Common/Exception.h"
#include "Filters/IO/MemoryFilter.h"
#include "PDF/Color/Conversions.h"
#include "PDF/SmallDoc.h"
#include "SDF/DocImpl.h"
#include "SDF/Obj.h"
#include "SDF/PDFAComplianceImpl.h"

namespace flx::PDF {
namespace {

using testing::DoubleNear;
using testing::Pointwise;

std::string GetCMYKProfile() {
  const auto bytes = CMS::GetBuiltInCMYKProfile();
  // Built from a range because a profile contains zero bytes, at which a C string would end.
  return {bytes.begin(), bytes.end()};
}

TEST(ICC, UsesTheAlternateWithoutColorManagement) {
  const struct {
    const char* entries;
    ColorSpace::Type alternate;
    Bytes pixels, rgb;
  } cases[] = {
      {"/N 3", ColorSpace::e_device_rgb, {1, 2, 3}, {1, 2, 3}},
      {"/N 1", ColorSpace::e_device_gray, {7}, {7, 7, 7}},
      {"/N 4 /Alternate /DeviceCMYK", ColorSpace::e_device_cmyk, {0, 0, 0, 255}, {35, 31, 32}},
      {"/N 3 /Alternate [/CalRGB << /WhitePoint [1 1 1] >>]", ColorSpace::e_cal_rgb, {1, 2, 3}, {1, 2, 3}},
      {"/N 4 /Alternate /DeviceGray", ColorSpace::e_device_cmyk, {0, 0, 0, 255}, {35, 31, 32}},
      {"/N 2 /Alternate /DeviceGray", ColorSpace::e_device_gray, {7, 99}, {7, 7, 7}},
      {"/N 2 /Alternate /DeviceRGB", ColorSpace::e_device_rgb, {7, 99}, {7, 99, 0}},
  };
  // An alternate is taken if its count fits /N; gray under /N 4 does not, so device CMYK steps in.
  // No device space has two components, so under /N 2 the given alternate stays: gray reads only
  // the 7, and RGB gets 0 for the missing third component.
  for (const auto& c : cases) {
    SmallDoc doc("[/ICCBased 3 0 R]");
    doc.AddStream(3, c.entries, "no profile");
    const ColorSpace icc(doc.GetObj());
    EXPECT_EQ(icc.GetAlternateColorSpace().GetType(), c.alternate) << c.entries;
    EXPECT_EQ(RowToRGB(icc, c.pixels), c.rgb) << c.entries;
  }
}

TEST(ICC, ReadsLabProfilesAsLab) {
  std::string profile(128, 0);
  // Sets the version at byte 8, the class at 12, the colour space at 16 and the file signature at
  // 36. The length 12 is spelled out because the literal contains zero bytes.
  profile.replace(8, 12, std::string("\2\0\0\0spacLab ", 12)).replace(36, 4, "acsp");
  // The profile's Lab has to win over a missing, a contradicting and a matching set of entries.
  for (const char* const entries :
       {"/N 3", "/N 3 /Alternate /DeviceRGB", "/N 3 /Range [0 100 -128 127 -128 127]"}) {
    SmallDoc doc("[/ICCBased 3 0 R]");
    doc.AddStream(3, entries, profile);
    const ColorSpace icc(doc.GetObj());
    EXPECT_THAT(ToRGB(icc, {100, 0, 0}), Pointwise(DoubleNear(0.01), Numbers({1, 1, 1}))) << entries;
    EXPECT_THAT(ToRGB(icc, {0, 0, 0}), Pointwise(DoubleNear(0.01), Numbers({0, 0, 0}))) << entries;
    // Byte 128 stands for -128 + 255 * 128 / 255 = 0, so a and b are neutral and the result is
    // white.
    EXPECT_THAT(RowToRGB(icc, {255, 128, 128}), Pointwise(DoubleNear(2), Bytes({255, 255, 255}))) << entries;
    // The second vector holds widths, not upper ends: -128 to 127 is 255.
    Numbers low, range;
    icc.InitComponentRanges(low, range);
    EXPECT_EQ(low, Numbers({0, -128, -128})) << entries;
    EXPECT_EQ(range, Numbers({100, 255, 255})) << entries;
  }
}

TEST(ICC, MayBeTheStreamItself) {
  SmallDoc doc;
  // GetObj() without a number returns object 2, so the handle gets the stream with no array around
  // it.
  doc.AddStream(2, "/N 3 /Range [0 1 -2 5 0 1]", "");
  const ColorSpace icc(doc.GetObj());
  EXPECT_EQ(icc.GetType(), ColorSpace::e_icc);
  EXPECT_EQ(icc.GetComponentNum(), 3);
  Numbers low, range;
  icc.InitComponentRanges(low, range);
  EXPECT_EQ(low, Numbers({0, -2, 0}));
  EXPECT_EQ(range, Numbers({1, 7, 1}));
}

TEST(ICC, UsesTheProfileWithColorManagement) {
  SmallDoc doc("[/ICCBased 3 0 R]");
  doc.AddStream(3, "/N 4", GetCMYKProfile());
  // A four-component profile that claims three. It cannot be used, so the conversion below falls
  // back to RGB and returns the bytes unchanged.
  doc.AddStream(4, "/N 3", GetCMYKProfile());
  const ColorSpace cmyk(doc.GetObj()), wrong_count(doc.GetObj(4));
  // Installed after both handles were made, so the profile has to be taken up by spaces that
  // already exist.
  CMS::CMSBase::Install(CMS::CMSBase::Create());
  EXPECT_THAT(RowToRGB(cmyk, {0, 0, 0, 255, 0, 0, 0, 0}),
              Pointwise(DoubleNear(2), Bytes({35, 31, 32, 255, 255, 255})));
  EXPECT_THAT(ToRGB(cmyk, {0, 0, 0, 1}), Pointwise(DoubleNear(0.01), Numbers({0.1373, 0.1216, 0.1255})));
  EXPECT_GT(ToCMYK(cmyk, {0, 0, 0, 1})[3], 0.9);
  EXPECT_NEAR(ToGray(cmyk, {0, 0, 0, 0}), 1, 0.01);
  EXPECT_EQ(RowToRGB(wrong_count, {1, 2, 3}), Bytes({1, 2, 3}));
  // Removed before the last check, because the space has to go on converting after the engine has
  // gone.
  CMS::CMSBase::Install(nullptr);
  EXPECT_THAT(RowToRGB(cmyk, {0, 0, 0, 0}), Pointwise(DoubleNear(1), Bytes(3, 255))) << "keeps its transform";
}

TEST(ICC, ReportsProfilesThatPDFAForbids) {
  SDF::PDFFile file;
  file.Add(1, "<< /Type /Catalog >>")
      .AddStream(2, "/N 3", "no profile")
      .AddStream(3, "/N 3", GetCMYKProfile());
  file.AddXRef("/Root 1 0 R");
  // Has exactly the file's size, so that the copy below fills it completely.
  auto input = std::make_unique<Filters::MemoryFilter>(file.Size(), true);
  std::copy(file.Bytes().begin(), file.Bytes().end(), input->Begin());
  SDF::SDFDoc doc(std::move(input), false, 1);
  // Building the handles is what records the errors, so the list is read afterwards. Neither
  // constructor throws: a forbidden profile is noted and the space still works.
  const ColorSpace invalid(doc.GetObj(2)), wrong_count(doc.GetObj(3));
  const auto& errors = doc.GetImpl().GetPDFAErrors();
  EXPECT_EQ(errors.GetRefs(232).size(), 1U);
  EXPECT_EQ(errors.GetRefs(233).size(), 1U);
}

TEST(ICC, CreatesAColorSpaceFromAProfile) {
  SDF::SDFDoc doc;
  // The count of 4 comes from the profile, as none is passed. The document receives an indirect
  // array of the name and a stream whose raw length is the profile's size, so encoding the stream
  // would fail the last check.
  const ColorSpace icc = ColorSpace::CreateICC(doc, CMS::GetBuiltInCMYKProfile());
  EXPECT_EQ(icc.GetComponentNum(), 4);
  EXPECT_TRUE(icc.GetSDFObj()->IsIndirect());
  EXPECT_STREQ(icc.GetSDFObj()->GetAt(0)->GetName(), "ICCBased");
  EXPECT_EQ(icc.GetSDFObj()->GetAt(1)->GetRawStreamLength(), CMS::GetBuiltInCMYKProfile().size());
}

TEST(ICCHostile, RefusesWhatHasNoColors) {
  for (const char* const entries :
       {"/N 2", "/N 0 /Alternate /DeviceGray", "/N -3 /Alternate /DeviceGray", "/N 33 /Alternate /DeviceGray",
        "/N 99999999999 /Alternate /DeviceGray"}) {
    // /N 2 fails for want of an alternate, while the other counts are refused in spite of one. The
    // last number does not fit in 32 bits and must not be cut to a valid count.
    SmallDoc doc("[/ICCBased 3 0 R]");
    doc.AddStream(3, entries, "");
    try {
      ColorSpace icc(doc.GetObj());
      ADD_FAILURE() << entries;
    } catch (const Common::Exception& e) {
      EXPECT_EQ(e.GetMessage(), "N in ICC must be 1, 3, or 4") << entries;
    }
  }
  // Object 2 names itself inside an array and object 3 directly; both have to end in an exception,
  // not in endless recursion.
  SmallDoc itself;
  itself.AddStream(2, "/N 3 /Alternate [/ICCBased 2 0 R]", "");
  itself.AddStream(3, "/N 3 /Alternate 3 0 R", "");
  EXPECT_THROW(ColorSpace icc(itself.GetObj(2)), Common::Exception);
  EXPECT_THROW(ColorSpace icc(itself.GetObj(3)), Common::Exception);
}

TEST(ICCHostile, CreateRefusesProfilesThatNoPDFMayHave) {
  SDF::SDFDoc doc;
  const auto message_for = [&doc](std::span<const std::uint8_t> profile) {
    try {
      ColorSpace::CreateICC(doc, profile);
      // Turns success into a message too, so that a profile accepted by mistake fails the
      // comparison.
      return std::string("none");
    } catch (const Common::Exception& e) {
      return e.GetMessage();
    }
  };
  // Ten bytes cannot even hold the 128-byte header.
  EXPECT_EQ(message_for(Bytes(10, 77)), "Bad ICC profile");
  // Bytes 12 to 15 name the device class, 16 to 19 the colour space.
  for (const auto& [offset, signature] : {std::pair{12, "link"}, {12, "abst"}, {12, "nmcl"}, {16, "6CLR"}}) {
    // A fresh copy each time, so that just one field differs from a valid profile.
    Bytes profile(CMS::GetBuiltInCMYKProfile().begin(), CMS::GetBuiltInCMYKProfile().end());
    std::copy_n(signature, 4, profile.begin() + offset);
    EXPECT_EQ(message_for(profile), "PDF does not support this ICC profile") << signature;
  }
}

TEST(ICCHostile, DamagedProfiles) {
  CMS::CMSBase::Install(CMS::CMSBase::Create());
  // The fixed seed makes each run damage the same bytes.
  std::mt19937 random(1);
  for (int i = 0; i < 40; ++i) {
    // Damage falls within the first 600 bytes, so the profile has to be at least that long.
    std::string profile = GetCMYKProfile();
    // The header and the tables' headers are where damage hurts.
    for (int j = 0; j < 8; ++j) profile[random() % 600] = static_cast<char>(random());
    SmallDoc doc("[/ICCBased 3 0 R]");
    doc.AddStream(3, "/N 4", profile);
    // The result is not compared: the test asks that the damage causes neither a crash nor an
    // exception.
    RowToRGB(ColorSpace(doc.GetObj()), Bytes(400, 99));
  }
  CMS::CMSBase::Install(nullptr);
}

}  // namespace
}  // namespace flx::PDF
