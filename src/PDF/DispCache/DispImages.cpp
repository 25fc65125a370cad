#include "PDF/DispCache/DispImages.h"

#include <cmath>

#include "PDF/DispCache/CacheException.h"
#include "PDF/Image/Convert/ImageConversion.h"
#include "PDF/Image/Draw/CachedImage.h"
#include "PDF/Image/Draw/ILevelFile.h"
#include "PDF/Image/StoredSamples.h"
#include "SDF/Obj.h"

namespace flx::PDF {
namespace {

constexpr double s_max_icon_pixels = 128 * 128;

const SDF::Obj* FindStream(const ImageBase& image, bool is_image) {
  const SDF::Obj* const stream =
      is_image || HasOpacityInData(image) ? image.GetSDFObj() : FindMaskStream(image);
  return stream ? stream->GetDirect() : nullptr;
}

CachedImage MakeRecord(const ImageBase& image, const CachedImageRequest& request, bool is_image) {
  return {image, request.out_comp_num, !is_image, request.keep_spots};
}

// False for a record without pixels, or with more than can be counted.
bool ChooseLevels(CachedImage& record, const CachedImageRequest& request) {
  if (record.m_width == 0 || record.m_height == 0) return false;
  std::tie(record.m_first_level, record.m_last_level) = request.choose_levels(record);
  const int halvings = 2 * static_cast<int>(record.m_first_level);
  const double pixels = std::ldexp(static_cast<double>(record.m_width) * record.m_height, -halvings);
  // A drawing makes the coarser level on its way in less time than it takes to store a large one.
  if (pixels > s_max_icon_pixels) record.m_last_level = record.m_first_level;
  return pixels < 0x1p40;
}

bool IsFineEnough(const CachedImage& record, const CachedImageRequest& request) {
  return record.m_first_level <= request.choose_levels(record).first;
}

}  // namespace

struct DispImages::Entry final : ILevelFile {
  Entry(CachedImage image, ImageConversion settings) : record(std::move(image)), conversion(settings) {}

  bool Write(std::uint64_t offset, std::span<const std::uint8_t> bytes) override {
    return levels->Write(offset, bytes);
  }
  bool Read(std::uint64_t offset, std::span<std::uint8_t> bytes) override {
    return levels->Read(offset, bytes);
  }
  // Somebody may have cleaned up the temporary folder since the last drawing.
  bool IsLost() {
    std::uint8_t last_byte;
    return record.HasFlag(CachedImage::e_complete) && !Read(levels->GetSize() - 1, {&last_byte, 1});
  }

  // Guarded by its own mutex.
  CachedImage record;
  const ImageConversion conversion;
  std::shared_ptr<CacheRegion> levels;
};

CachedImageHandle DispImages::Get(const ImageBase& image, const CachedImageRequest& request, bool is_image) {
  const Key key(FindStream(image, is_image), is_image);
  const ImageConversion conversion(image, request.out_comp_num, !is_image, request.keep_spots);
  try {
    for (std::shared_ptr<Entry> entry = Find(key);
         key.first && (!entry || entry->conversion == conversion);) {
      if (entry) {
        CachedImageHandle handle(entry->record, entry);
        if (entry->IsLost()) break;
        // A save takes the document's colour spaces away from their handles.
        if (!handle->m_cs) handle->m_cs = image.GetImageColorSpace();
        if (IsFineEnough(*handle.Get(), request)) return handle;
      }
      auto finer = std::make_shared<Entry>(MakeRecord(image, request, is_image), conversion);
      if (!ChooseLevels(finer->record, request)) break;
      // Its drawing may never come, and an idle build must not hold a decoder's memory.
      finer->record.m_data.reset();
      entry = Replace(key, entry.get(), std::move(finer));
    }
  } catch (const CacheException&) {
    // The image is decoded for this one drawing.
  }
  return CachedImageHandle(std::make_unique<CachedImage>(MakeRecord(image, request, is_image)));
}

std::shared_ptr<DispImages::Entry> DispImages::Find(const Key& key) {
  const std::lock_guard lock(m_mutex);
  const auto found = m_images.find(key);
  return found == m_images.end() ? nullptr : found->second;
}

// Returns what the key stands for afterwards, which is another thread's entry where that came first.
std::shared_ptr<DispImages::Entry> DispImages::Replace(const Key& key, const Entry* old,
                                                       std::shared_ptr<Entry> entry) {
  const std::lock_guard lock(m_mutex);
  const auto found = m_images.find(key);
  if (found != m_images.end() && found->second.get() != old) return found->second;
  entry->levels = m_file.GetMipMapBuffer(entry->record.GetTotalSize());
  if (entry->levels->IsOnDisk()) {
    entry->record.mp_level_file = entry.get();
  } else {
    entry->record.m_pixels = entry->levels->CreateView().get();
  }
  if (!old) m_account.Resize(sizeof(Entry));
  return m_images[key] = std::move(entry);
}

}  // namespace flx::PDF
