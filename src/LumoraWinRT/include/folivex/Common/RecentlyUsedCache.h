#pragma once
#include <cstdint>

#include <folivex/Runtime/Activation.h>
#include <folivex/Runtime/String.h>

namespace folivex::Common {

// The pictures that the viewer keeps of recently used documents, for an app's list of them. They outlive the
// process, below the path of Lumora::SetPersistentCachePath. All but the last member do nothing as long as
// there is no such cache.
class RecentlyUsedCache {
public:
  struct Statics : IActivationFactory {
    static constexpr auto s_name = "folivex.Common.RecentlyUsedCache";
    virtual void RemoveEntry(const String& key) = 0;
    virtual void TouchEntry(const String& key) = 0;
    virtual String GetEntryPath(const String& key) = 0;
    virtual void ClearCache() = 0;
    virtual void InitializeDiskCache(std::int64_t max_entries, std::int64_t max_bytes,
                                     double max_disk_fraction) = 0;
  };
  static void RemoveEntry(const String& key) { Factory<Statics>().RemoveEntry(key); }
  // Makes it the most recently used.
  static void TouchEntry(const String& key) { Factory<Statics>().TouchEntry(key); }
  // Empty when there is no picture.
  static String GetEntryPath(const String& key) { return Factory<Statics>().GetEntryPath(key); }
  static void ClearCache() { Factory<Statics>().ClearCache(); }
  // Starts the cache. The fraction, from 0 to 1, is of the free disk space.
  static void InitializeDiskCache(std::int64_t max_entries, std::int64_t max_bytes,
                                  double max_disk_fraction) {
    Factory<Statics>().InitializeDiskCache(max_entries, max_bytes, max_disk_fraction);
  }
};

}  // namespace folivex::Common
