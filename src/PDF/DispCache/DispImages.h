#pragma once
#include <map>
#include <memory>
#include <mutex>
#include <utility>

#include "PDF/DispCache/CacheFile.h"

namespace flx::SDF {
class Obj;
}

namespace flx::PDF {
class CachedImageHandle;
struct CachedImageRequest;
class ImageBase;

// The decoded images of a build. Safe to call from any thread.
class DispImages {
public:
  DispImages(ICacheAccount& account, std::shared_ptr<SDF::TempDirectory> directory, std::string name)
      : m_account(account), m_file(account, std::move(directory), std::move(name)) {}

  CachedImageHandle Get(const ImageBase& image, const CachedImageRequest& request, bool is_image);
  void Close() { m_file.Close(); }

private:
  struct Entry;
  // A stream, and whether it serves as an image or as another's mask.
  using Key = std::pair<const SDF::Obj*, bool>;

  std::shared_ptr<Entry> Find(const Key& key);
  std::shared_ptr<Entry> Replace(const Key& key, const Entry* old, std::shared_ptr<Entry> entry);

  ICacheAccount& m_account;
  // Guards the rest. Nobody waits for a record while holding it.
  std::mutex m_mutex;
  ImageCacheFile m_file;
  std::map<Key, std::shared_ptr<Entry>> m_images;
};

}  // namespace flx::PDF
