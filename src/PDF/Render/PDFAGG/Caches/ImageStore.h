#pragma once
#include <compare>
#include <cstdint>
#include <map>
#include <memory>

#include "Common/Memory/AlignedBuffer.h"
#include "PDF/Image/Convert/ImageConversion.h"
#include "PDF/Image/Draw/CachedImage.h"

namespace flx::PDF {

// The decoded levels of the images that a job draws again and again. Most images are drawn once, so one gets
// its place only at the second draw.
class ImageStore {
public:
  struct Key {
    auto operator<=>(const Key&) const = default;

    const SDF::Obj* image;
    ImageConversion conversion;
  };

  // Null when there is none. Records are valid until the next Add.
  CachedImage* Find(const Key& key);
  // Counts a draw, and tells whether it is one after the first.
  bool IsRepeated(const Key& key) { return !m_entries.try_emplace(key).second; }
  // Keeps a copy of the record, with memory for its levels. Null when they are too large.
  CachedImage* Add(const Key& key, const CachedImage& image);
  // Keeps a copy of a small, complete record whose levels lie in a file, for the draws to come.
  void Load(const Key& key, const CachedImage& image);
  void Clear();

private:
  struct Entry {
    std::unique_ptr<CachedImage> image;
    AlignedBuffer<64> levels;
  };

  std::map<Key, Entry> m_entries;
  std::uint64_t m_size = 0;
};

}  // namespace flx::PDF
