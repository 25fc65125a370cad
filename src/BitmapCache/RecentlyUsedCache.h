#pragma once
#include "BitmapCache/CachedBitmap.h"
#include "Common/Text/UString.h"

namespace flx::Common {

// A PNG of the first page of each recently used document, for an app's list of them. Keys are the documents'
// paths. Safe to call from any thread.
//
// All of this does nothing until RecentlyUsedCacheImpl::GetInstance switched the cache on, and never fails.
// PDF/ThumbCache defines it.
class RecentlyUsedCache {
public:
  static void TouchEntry(const UString& key);
  static void RemoveEntry(const UString& key);
  // Only for the most recently used document.
  static void CopyDocumentEntries(const UString& old_key, const UString& new_key);
  // Only for a document that was touched; the file is written later, by another thread. Never pass the
  // picture of a protected document (SDF::IsProtected).
  static void AddBitmap(const UString& key, CachedBitmap bitmap);
  // Empty while there is no picture.
  static UString GetBitmapPath(const UString& key);
  static void Clear();
};

}  // namespace flx::Common
