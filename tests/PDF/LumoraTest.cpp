/*
 * Tests the library-wide settings: start-up with a temporary folder, the path of the resource file
 * and the default colour profiles. These settings are static and outlive a single test, so the
 * path test has to see the untouched default first, and the profile test removes the engine that
 * it installs.
 */
#include "PDF/Lumora.h"

#include <gtest/gtest.h>

#include "CMS/BuiltInProfiles.h"
#include "CMS/CMSBase.h"
#include "Common/Exception.h"
#include "Platform/Scratch.h"

namespace flx {
namespace {

UString Path(const std::string& path) { return UString(path, UString::e_utf8); }

TEST(Lumora, StartsOnce) {
  Lumora::SetTempPath(UString());
  // Just the first call complains. The second passes although the path is still empty.
  EXPECT_THROW(Lumora::Initialize(), Common::Exception) << "no temporary folder";
  EXPECT_NO_THROW(Lumora::Initialize());
}

TEST(Lumora, FindsTheResourceFile) {
  EXPECT_EQ(Lumora::GetResourcesPath(), UString(u"./"));
  // The file name is appended unless the path already ends with it, and a trailing separator isn't
  // doubled. Lower-case "none" is stored as it is and reports no file, while "None" is taken for a
  // folder.
  const struct {
    const char16_t *set, *stored;
    bool has_file;
  } cases[] = {
      {u"/opt/kit", u"/opt/kit/lumora.res", true},         {u"/opt/kit/", u"/opt/kit/lumora.res", true},
      {u"C:\\kit\\", u"C:\\kit\\lumora.res", true},        {u"", u"lumora.res", true},
      {u"kit/lumora.res", u"kit/lumora.res", true},        {u"none", u"none", false},
      {u"lumora.res/a", u"lumora.res/a/lumora.res", true}, {u"None", u"None/lumora.res", true},
  };
  for (const auto& c : cases) {
    EXPECT_EQ(Lumora::SetResourcesPath(UString(c.set)), c.has_file) << UString(c.set);
    EXPECT_EQ(Lumora::GetResourcesPath(), UString(c.stored));
  }
}

TEST(Lumora, SetsDefaultProfiles) {
  const Scratch scratch;
  const std::span<const std::uint8_t> profile = CMS::GetBuiltInCMYKProfile();
  const UString good =
      Path(scratch.Write("cmyk.icc", {reinterpret_cast<const char*>(profile.data()), profile.size()}));
  const UString bad = Path(scratch.Write("bad.icc", "not a profile"));
  const UString missing = Path(scratch.Path("missing.icc"));
  // With no engine installed, even a missing file is accepted.
  EXPECT_NO_THROW(Lumora::SetDefaultDeviceRGBProfile(missing)) << "colour management is off";

  CMS::CMSBase::Install(CMS::CMSBase::Create());
  // Comparing this pointer later shows that refused profiles leave the current one in place and
  // that a good one replaces it.
  const CMS::ColorProfile* const before = CMS::g_cms_engine.load()->GetCMYKProfile();
  for (const auto set : {Lumora::SetDefaultDeviceRGBProfile, Lumora::SetDefaultDeviceCMYKProfile}) {
    EXPECT_THROW(set(bad), Common::Exception);
    EXPECT_THROW(set(missing), Common::Exception);
  }
  EXPECT_EQ(CMS::g_cms_engine.load()->GetCMYKProfile(), before);
  Lumora::SetDefaultDeviceCMYKProfile(good);
  EXPECT_NE(CMS::g_cms_engine.load()->GetCMYKProfile(), before);
  // Takes the engine out again, so that later tests start without one.
  CMS::CMSBase::Install(nullptr);
}

}  // namespace
}  // namespace flx
