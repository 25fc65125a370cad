#pragma once
#include <cstdint>

#include <folivex/Runtime/Activation.h>
#include <folivex/Runtime/String.h>

namespace folivex {

// Starts the kit and holds the settings of the whole process. Change them before several threads use the kit.
class Lumora {
public:
  struct Statics : IActivationFactory {
    static constexpr auto s_name = "folivex.Lumora";
    virtual void Initialize() = 0;
    virtual bool SetResourcesPath(const String& path) = 0;
    virtual void SetColorManagement(std::int32_t module) = 0;
    virtual void SetDefaultDeviceCMYKProfile(const String& path) = 0;
    virtual void SetDefaultDeviceRGBProfile(const String& path) = 0;
    virtual void SetDiskCachingEnabledByDefault(bool enabled) = 0;
    virtual void SetDefaultCompressionLevel(std::int32_t level) = 0;
    virtual void SetDefaultDispCacheOptions(std::uint32_t max_bytes, bool on_disk) = 0;
    virtual bool RegisterSubstituteFont(const String& font_name, const String& path) = 0;
    virtual bool SetCollectionSubstituteFont(std::uint32_t collection, const String& path) = 0;
    virtual void SetTempPath(const String& path) = 0;
    virtual void SetPersistentCachePath(const String& path) = 0;
    virtual double GetVersion() = 0;
  };

  // Sets the temporary folder to that of TMPDIR, else to /tmp, and switches colour management off. The first
  // use of any class does this already; a call does it again.
  static void Initialize() { Factory<Statics>().Initialize(); }
  // The resource file or its folder. False for "none", which goes without the file.
  static bool SetResourcesPath(const String& path) { return Factory<Statics>().SetResourcesPath(path); }
  // 0 converts colours through ICC profiles. Any other number converts them by fixed formulas.
  static void SetColorManagement(std::int32_t module) { Factory<Statics>().SetColorManagement(module); }
  // ICC files for colours that bring no profile. Ignored while colour management is off.
  static void SetDefaultDeviceCMYKProfile(const String& path) {
    Factory<Statics>().SetDefaultDeviceCMYKProfile(path);
  }
  static void SetDefaultDeviceRGBProfile(const String& path) {
    Factory<Statics>().SetDefaultDeviceRGBProfile(path);
  }
  // Whether new documents may keep data in temporary files.
  static void SetDiskCachingEnabledByDefault(bool enabled) {
    Factory<Statics>().SetDiskCachingEnabledByDefault(enabled);
  }
  // From 0 (none) to 9 (smallest); -1 is a compromise.
  static void SetDefaultCompressionLevel(std::int32_t level) {
    Factory<Statics>().SetDefaultCompressionLevel(level);
  }
  // What a new document may keep of the pages that a view has shown.
  static void SetDefaultDispCacheOptions(std::uint32_t max_bytes, bool on_disk) {
    Factory<Statics>().SetDefaultDispCacheOptions(max_bytes, on_disk);
  }
  // Font files for fonts that documents don't embed: one font by its name, and all others of a character
  // collection (1 Japan1, 2 Japan2, 3 GB1, 4 CNS1, 5 Korea1, 0 the rest). False when the file can't be used.
  static bool RegisterSubstituteFont(const String& font_name, const String& path) {
    return Factory<Statics>().RegisterSubstituteFont(font_name, path);
  }
  static bool SetCollectionSubstituteFont(std::uint32_t collection, const String& path) {
    return Factory<Statics>().SetCollectionSubstituteFont(collection, path);
  }
  // Also removes what crashed processes left there.
  static void SetTempPath(const String& path) { Factory<Statics>().SetTempPath(path); }
  // Where caches outlive the process. There are none until this is set.
  static void SetPersistentCachePath(const String& path) { Factory<Statics>().SetPersistentCachePath(path); }
  static double GetVersion() { return Factory<Statics>().GetVersion(); }
};

}  // namespace folivex
