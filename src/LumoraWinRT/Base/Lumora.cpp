/*
 * Passes process-wide settings, such as paths, default profiles, caching and substitute fonts, on
 * to the core. No document takes part, so Guard is given no object and serves to translate
 * failures. The constructor also hands over a start-up function that prepares the core with the
 * same steps as Initialize.
 */
#include "PDF/Lumora.h"

#include <algorithm>

#include <folivex/Lumora.h>

#include "CMS/CMSBase.h"
#include "Common/Exception.h"
#include "Filters/Codecs/Flate.h"
#include "LumoraWinRT/Base/Holder.h"
#include "LumoraWinRT/Base/NamedFile.h"
#include "Platform/TempFolder.h"
#include "SDF/DocCacheSet.h"
#include "SDF/DocImpl.h"

namespace folivex::Internal {

namespace {

constexpr double s_library_version = 6.5436867;

// The temporary folder is set before the core is initialized. Installing null leaves colour
// management off until SetColorManagement is called with 0.
void Start() {
  flx::Lumora::SetTempPath(Use(String(flx::Platform::GetTempFolder())));
  flx::Lumora::Initialize();
  flx::CMS::CMSBase::Install(nullptr);
}

struct LumoraStatics final : Lumora::Statics {
  LumoraStatics() {
    // A failing step skips the ones after it, and the exception ends here instead of reaching the
    // caller.
    SetStartUp([] {
      try {
        Start();
      } catch (const std::exception&) {
        // What needs the missing piece, such as a temporary folder, says so when it is used.
      }
    });
  }
  // Runs the start-up steps again, but here a failure reaches the app.
  void Initialize() override { Guard(Start); }
  bool SetResourcesPath(const String& path) override {
    return Guard([&] { return flx::Lumora::SetResourcesPath(Use(path)); });
  }
  // Only 0 creates a module. Other numbers install null, as Start does.
  void SetColorManagement(std::int32_t module) override {
    Guard([&] { flx::CMS::CMSBase::Install(module == 0 ? flx::CMS::CMSBase::Create() : nullptr); });
  }
  void SetDefaultDeviceCMYKProfile(const String& path) override {
    // NamingFile is inside Guard, so the path gets into the core's exception before that is
    // translated for the app.
    Guard([&] { NamingFile(path, [&] { flx::Lumora::SetDefaultDeviceCMYKProfile(Use(path)); }); });
  }
  void SetDefaultDeviceRGBProfile(const String& path) override {
    Guard([&] { NamingFile(path, [&] { flx::Lumora::SetDefaultDeviceRGBProfile(Use(path)); }); });
  }
  void SetDiskCachingEnabledByDefault(bool enabled) override {
    flx::SDF::DocImpl::SetDiskCachingEnabledByDefault(enabled);
  }
  void SetDefaultCompressionLevel(std::int32_t level) override {
    // Out of range levels are moved to the nearest end instead of refused: 12 becomes 9, and -7
    // becomes -1.
    flx::Filters::gl_default_compression_level = std::clamp(level, -1, 9);
  }
  void SetDefaultDispCacheOptions(std::uint32_t max_bytes, bool on_disk) override {
    // Starts from the current defaults, so that settings other than these two keep their values.
    flx::SDF::DocCacheSet::DispSettings settings = flx::SDF::DocCacheSet::GetDefaultSettings();
    settings.max_size = max_bytes;
    settings.use_disk = on_disk;
    flx::SDF::DocCacheSet::SetDefaultSettings(settings);
  }
  bool RegisterSubstituteFont(const String& font_name, const String& path) override {
    return Guard([&] {
      return Try([&] { return flx::Lumora::RegisterFontFile(ToAscii(font_name).c_str(), Use(path)); });
    });
  }
  bool SetCollectionSubstituteFont(std::uint32_t collection, const String& path) override {
    return Guard([&] {
      // The range is checked before the cast and the call, so 6 gives false without reaching the
      // core.
      return collection <= 5 &&
             Try([&] { return flx::Lumora::SetOrderingFontFile(static_cast<int>(collection), Use(path)); });
    });
  }
  void SetTempPath(const String& path) override {
    Guard([&] {
      flx::Lumora::SetTempPath(Use(path));
      // Fails for an empty path.
      flx::Lumora::GetSystemTempPath();
    });
  }
  void SetPersistentCachePath(const String& path) override {
    Guard([&] { flx::Lumora::SetPersistentCachePath(Use(path)); });
  }
  double GetVersion() override { return s_library_version; }

private:
  // False also for a file that can't be opened.
  template <class F>
  static bool Try(F function) {
    // Only the core's exceptions become false. Others go on to the Guard around the call, which
    // translates them.
    try {
      return function();
    } catch (const flx::Common::Exception&) {
      return false;
    }
  }
};
Registration<LumoraStatics> lumora_registration;

}  // namespace

}  // namespace folivex::Internal
