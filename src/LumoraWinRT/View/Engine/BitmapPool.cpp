/*
 * Keeps the pixel buffers of discarded bitmaps and hands them out again by capacity. Add and
 * Recycle put buffers in, Take removes one, and a byte limit drops the oldest. One mutex guards
 * the list.
 */
#include "LumoraWinRT/View/Engine/BitmapPool.h"

#include <utility>

namespace folivex::Internal {

namespace {
// After so many requests for other sizes a buffer is no longer worth its memory.
constexpr int s_highest_age = 30;
}  // namespace

BitmapPool::Pixels BitmapPool::Take(std::size_t bytes) {
  const std::lock_guard lock(m_mutex);
  // Much larger ones would waste what they have beyond.
  const auto fits = [bytes](const Entry& entry) {
    // For 1000 bytes a capacity from 1000 to 1250 fits.
    return entry.pixels.capacity() >= bytes && entry.pixels.capacity() <= bytes + bytes / 4;
  };
  for (auto entry = m_entries.begin(); entry != m_entries.end();) {
    if (fits(*entry)) {
      Pixels pixels = std::move(entry->pixels);
      m_entries.erase(entry);
      return pixels;
    }
    // Entries passed over before a fit is found grow older, and the 31st miss drops one.
    entry = ++entry->age > s_highest_age ? m_entries.erase(entry) : entry + 1;
  }
  return {};
}

void BitmapPool::Add(Pixels pixels) {
  if (pixels.capacity() == 0) return;
  const std::lock_guard lock(m_mutex);
  m_entries.push_back({std::move(pixels)});
  Trim();
}

void BitmapPool::Recycle(Xaml::Image& image) {
  const Ref<Xaml::WriteableBitmap> bitmap = image.GetSource();
  image.SetSource(nullptr);
  if (bitmap) Add(bitmap->TakePixels());
}

void BitmapPool::Clear() {
  const std::lock_guard lock(m_mutex);
  m_entries.clear();
}

void BitmapPool::SetLimit(std::size_t bytes) {
  const std::lock_guard lock(m_mutex);
  m_limit = bytes;
  Trim();
}

// The caller holds the mutex. With capacities 10, 20 and 15 and a limit of 30, the first two go
// and 15 stays.
void BitmapPool::Trim() {
  std::size_t bytes = 0;
  for (const Entry& entry : m_entries) bytes += entry.pixels.capacity();
  auto kept = m_entries.begin();
  for (; bytes > m_limit && kept != m_entries.end(); ++kept) bytes -= kept->pixels.capacity();
  m_entries.erase(m_entries.begin(), kept);
}

}  // namespace folivex::Internal
