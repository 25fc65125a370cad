/*
 * Provides the regions in which a cache keeps its bytes, from the heap, from mapped pages or as
 * consecutive parts of one temporary file. Views are shared pointers that free or unmap their
 * memory with the last owner. The file is opened when it is needed, and again after Close. The
 * mutex of DiskStorage guards its file, size and views; Open and Map leave it to their callers to
 * lock it.
 */
#include "PDF/DispCache/CacheStorage.h"

#include <algorithm>
#include <cstring>

#include "Common/Memory/AlignedBuffer.h"
#include "PDF/DispCache/CacheException.h"
#include "Platform/File.h"
#include "Platform/Memory.h"
#include "SDF/TempFile.h"

namespace flx::PDF {
namespace {

[[noreturn]] void ThrowNoRoom(bool is_first_region) {
  throw CacheException("boost::interprocess_exception", __LINE__, __FILE__,
                       is_first_region ? "flx::PDF::DispCache::Create" : "flx::PDF::DispCache::Resize",
                       is_first_region ? "Could not create file mapping" : "Could not Resize file mapping");
}

CacheStorageView AdoptMapping(void* address, std::uint64_t size) {
  return {static_cast<std::uint8_t*>(address),
          [size](std::uint8_t* mapped) { Platform::UnmapMemory(mapped, size); }};
}

CacheStorageView AllocateFromHeap(std::uint64_t size) {
  const auto buffer = std::make_shared<AlignedBuffer<16>>(size);
  std::memset(buffer->Data(), 0, size);
  // Points at the bytes but owns the whole buffer, so the buffer lives as long as any view of it.
  return {buffer, buffer->Data()};
}

class MemRegion final : public CacheRegion {
public:
  MemRegion(CacheStorageView memory, std::uint64_t size) : CacheRegion(size), m_memory(std::move(memory)) {}

  bool IsOnDisk() const override { return false; }
  // Shares the ownership, so a view stays valid after its region is gone.
  CacheStorageView CreateView() override { return m_memory; }
  bool Write(std::uint64_t offset, std::span<const std::uint8_t> bytes) override {
    std::copy(bytes.begin(), bytes.end(), m_memory.get() + offset);
    return true;
  }
  bool Read(std::uint64_t offset, std::span<std::uint8_t> bytes) override {
    std::copy_n(m_memory.get() + offset, bytes.size(), bytes.begin());
    return true;
  }

private:
  const CacheStorageView m_memory;
};

}  // namespace

std::uint64_t CacheStorage::RoundUp(std::uint64_t size) {
  const std::uint64_t page = Platform::GetPageSize();
  // With pages of 4096 bytes, 1 becomes 4096, 4096 stays as it is and 4097 becomes 8192. Zero
  // stays zero.
  return (size + page - 1) / page * page;
}

std::shared_ptr<CacheRegion> MemStorage::Append(std::uint64_t size) {
  if (size < Platform::GetPageSize()) return std::make_shared<MemRegion>(AllocateFromHeap(size), size);
  // Such pages cost nothing until they are written, and go back to the system at once.
  void* const address = size < s_large_page_size ? Platform::MapMemory(size) : Platform::MapDenseMemory(size);
  if (!address) ThrowNoRoom(false);
  return std::make_shared<MemRegion>(AdoptMapping(address, size), size);
}

class DiskStorage::Region final : public CacheRegion {
public:
  Region(DiskStorage& storage, std::uint64_t offset, std::uint64_t size)
      : CacheRegion(size), m_storage(storage), m_offset(offset) {}

  bool IsOnDisk() const override { return true; }
  CacheStorageView CreateView() override {
    const std::lock_guard lock(m_storage.m_mutex);
    // Readers of a region share one mapping while any of them, or the list of recent views, still
    // holds it. The weak pointer doesn't keep it alive by itself.
    CacheStorageView view = m_view.lock();
    if (!view) m_view = view = m_storage.Map(m_offset, GetSize());
    return view;
  }
  bool Write(std::uint64_t offset, std::span<const std::uint8_t> bytes) override {
    // The shared pointer keeps the file open until the write is done, even if Close is called
    // meanwhile. The mutex is free again by then, so a slow disk doesn't hold up others.
    const auto file = m_storage.GetFile();
    return file && file->WriteAt(m_offset + offset, bytes) == bytes.size();
  }
  bool Read(std::uint64_t offset, std::span<std::uint8_t> bytes) override {
    const auto file = m_storage.GetFile();
    return file && file->ReadAt(m_offset + offset, bytes) == std::ssize(bytes);
  }

private:
  // The storage must outlive its regions, since they reach the file through it.
  DiskStorage& m_storage;
  const std::uint64_t m_offset;
  std::weak_ptr<std::uint8_t> m_view;
};

DiskStorage::DiskStorage(std::shared_ptr<SDF::TempDirectory> directory, std::string name)
    : mp_directory(std::move(directory)), m_name(std::move(name)) {}

DiskStorage::~DiskStorage() {
  // True from the first successful opening on, so the file is removed even if Close was called
  // before.
  if (m_exists) mp_directory->RemoveFile(m_name);
}

bool DiskStorage::IsAvailable() const { return mp_directory && mp_directory->Create(); }

std::shared_ptr<CacheRegion> DiskStorage::Append(std::uint64_t size) {
  const std::lock_guard lock(m_mutex);
  // Writing to a mapped hole would end the process once the disk is full.
  if (!Open() || !mp_file->Reserve(m_size + size) || mp_file->Size() < m_size + size)
    ThrowNoRoom(m_size == 0);
  // Grows only after the space was reserved, so a failed call leaves the next offset unchanged.
  // ContentCacheFile and ImageCacheFile round what goes to disk up to whole pages, which keeps the
  // offsets at page boundaries for mapping.
  m_size += size;
  return std::make_shared<Region>(*this, m_size - size, size);
}

void DiskStorage::Close() {
  const std::lock_guard lock(m_mutex);
  mp_file.reset();
  // Lets go of the storage's own hold on the mappings. Views that readers still have remain
  // mapped.
  m_recent_views = {};
}

std::shared_ptr<const Platform::File> DiskStorage::GetFile() {
  const std::lock_guard lock(m_mutex);
  return Open() ? mp_file : nullptr;
}

bool DiskStorage::Open() {
  using Platform::File;
  if (mp_file) return true;
  if (!IsAvailable()) return false;
  // The first call creates the file; later ones must open the same file again, as the regions
  // handed out refer to its contents.
  mp_file = File::Open(mp_directory->GetPath() + "/" + m_name, m_exists ? File::e_update : File::e_private);
  m_exists = m_exists || mp_file;
  // Somebody may have cleaned up the temporary folder meanwhile.
  if (mp_file && mp_file->Size() < m_size) mp_file.reset();
  return mp_file != nullptr;
}

CacheStorageView DiskStorage::Map(std::uint64_t offset, std::uint64_t size) {
  void* const address = Open() ? mp_file->MapWritable(offset, size) : nullptr;
  if (!address) {
    throw CacheException("Null pointer dereference", __LINE__, __FILE__,
                         "flx::PDF::DiskStorageView::DiskStorageView", "Unexpected: file mapping is null.");
  }
  // The newest views are kept in a ring, where each takes the place of the oldest. So a region
  // that is read again soon needn't be mapped anew, and the number of idle mappings stays bounded.
  return m_recent_views[m_view_count++ % m_recent_views.size()] = AdoptMapping(address, size);
}

}  // namespace flx::PDF
