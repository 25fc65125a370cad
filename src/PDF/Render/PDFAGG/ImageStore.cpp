/*
 * Keeps images by key, each with its own pixel buffer, within 48 MiB in total. When a new one
 * doesn't fit, the whole store is emptied, which ends the pointers that Find and Add gave out.
 */
#include "PDF/Render/PDFAGG/ImageStore.h"

namespace flx::PDF {
namespace {

constexpr std::uint64_t s_budget = 48 << 20;

}  // namespace

CachedImage* ImageStore::Find(const Key& key) {
  const auto found = m_entries.find(key);
  return found == m_entries.end() ? nullptr : found->second.image.get();
}

CachedImage* ImageStore::Add(const Key& key, const CachedImage& image) {
  // The size of the levels would overflow for some.
  const double pixels =
      static_cast<double>(image.m_width >> image.m_first_level) * (image.m_height >> image.m_first_level);
  if (pixels > 8 * s_budget || image.GetTotalSize() > s_budget) return nullptr;
  if (m_size + image.GetTotalSize() > s_budget) Clear();
  Entry entry = {std::make_unique<CachedImage>(image), AlignedBuffer<64>(image.GetTotalSize())};
  entry.image->m_pixels = entry.levels.Data();
  Entry& place = m_entries[key];
  // If the key was taken, its old size must come off before the move replaces that buffer.
  m_size = m_size - place.levels.Size() + entry.levels.Size();
  place = std::move(entry);
  return place.image.get();
}

void ImageStore::Clear() {
  m_entries.clear();
  m_size = 0;
}

}  // namespace flx::PDF
