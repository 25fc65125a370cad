/*
 * Holds copies of image records with their pixels, up to 48 MB in all, and forgets everything,
 * even the counts of draws, when a new one doesn't fit. IsRepeated leaves an empty entry under a
 * key, which Add or Load can fill later.
 */
#include "PDF/Render/PDFAGG/Caches/ImageStore.h"

#include "PDF/Image/Draw/ILevelFile.h"

namespace flx::PDF {
namespace {

constexpr std::uint64_t s_kept_bytes = 48 << 20;
// Drawing a larger one takes longer than reading it.
constexpr std::uint64_t s_max_loaded_size = 128 << 10;

}  // namespace

CachedImage* ImageStore::Find(const Key& key) {
  const auto found = m_entries.find(key);
  // An image that was only counted has an entry without a record, so this is null too.
  return found == m_entries.end() ? nullptr : found->second.image.get();
}

CachedImage* ImageStore::Add(const Key& key, const CachedImage& image) {
  // The size of the levels would overflow for some.
  const double pixels =
      static_cast<double>(image.m_width >> image.m_first_level) * (image.m_height >> image.m_first_level);
  if (pixels > 8 * s_kept_bytes || image.GetTotalSize() > s_kept_bytes) return nullptr;
  if (m_size + image.GetTotalSize() > s_kept_bytes) Clear();
  Entry entry = {std::make_unique<CachedImage>(image), AlignedBuffer<64>(image.GetTotalSize())};
  entry.image->m_pixels = entry.levels.Data();
  Entry& place = m_entries[key];
  // An entry filled before gives back its size; one that was only counted has none.
  m_size = m_size - place.levels.Size() + entry.levels.Size();
  place = std::move(entry);
  return place.image.get();
}

void ImageStore::Load(const Key& key, const CachedImage& image) {
  if (!image.mp_level_file || !image.HasFlag(CachedImage::e_complete)) return;
  if (image.GetTotalSize() > s_max_loaded_size) return;
  CachedImage& copy = *Add(key, image);
  copy.mp_level_file = nullptr;
  copy.m_mutex = std::make_shared<std::mutex>();
  // After a failed read the record stays, but no longer counts as complete.
  if (!image.mp_level_file->Read(0, {copy.m_pixels, copy.GetTotalSize()}))
    copy.m_flags &= ~CachedImage::e_complete;
}

void ImageStore::Clear() {
  m_entries.clear();
  m_size = 0;
}

}  // namespace flx::PDF
