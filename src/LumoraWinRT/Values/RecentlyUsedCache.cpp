/*
 * Forwards the static cache calls to the core cache under Guard. There are no instances to create:
 * entries are addressed by key, and the limits are set on the one object that GetInstance returns.
 */
#include "BitmapCache/RecentlyUsedCache.h"

#include <algorithm>

#include <folivex/Common/RecentlyUsedCache.h>

#include "LumoraWinRT/Base/Holder.h"
#include "PDF/ThumbCache/RecentlyUsedCacheImpl.h"

namespace folivex::Internal {

namespace {

using CoreCache = flx::Common::RecentlyUsedCache;

struct RecentlyUsedCacheStatics final : Common::RecentlyUsedCache::Statics {
  void RemoveEntry(const String& key) override {
    Guard([&] { CoreCache::RemoveEntry(Use(key)); });
  }
  void TouchEntry(const String& key) override {
    Guard([&] { CoreCache::TouchEntry(Use(key)); });
  }
  String GetEntryPath(const String& key) override {
    return Guard([&] { return CoreCache::GetBitmapPath(Use(key)); });
  }
  void ClearCache() override { Guard(CoreCache::Clear); }
  void InitializeDiskCache(std::int64_t max_entries, std::int64_t max_bytes,
                           double max_disk_fraction) override {
    Guard([&] {
      auto& cache = flx::Common::RecentlyUsedCacheImpl::GetInstance();
      // Negative limits become 0 before the cast, since -1 would otherwise turn into the largest
      // 64-bit unsigned number and in effect lift the limit.
      cache.SetMaxEntries(static_cast<std::uint64_t>(std::max<std::int64_t>(max_entries, 0)));
      cache.SetMaxSize(static_cast<std::uint64_t>(std::max<std::int64_t>(max_bytes, 0)), max_disk_fraction);
    });
  }
};
Registration<RecentlyUsedCacheStatics> recently_used_cache_registration;

}  // namespace

}  // namespace folivex::Internal
