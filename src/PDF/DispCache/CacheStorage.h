#pragma once
#include <array>
#include <cstdint>
#include <memory>
#include <mutex>
#include <span>
#include <string>

namespace flx::Platform {
class File;
}
namespace flx::SDF {
class TempDirectory;
}

namespace flx::PDF {

// The first byte of a region, which stays in memory for whoever holds this.
using CacheStorageView = std::shared_ptr<std::uint8_t>;

// A part of a storage. It starts as zeros, aligned to 16 bytes.
class CacheRegion {
public:
  explicit CacheRegion(std::uint64_t size) : m_size(size) {}
  virtual ~CacheRegion() = default;

  std::uint64_t GetSize() const { return m_size; }
  virtual bool IsOnDisk() const = 0;
  // The rest only while the storage exists. Throws CacheException.
  virtual CacheStorageView CreateView() = 0;
  // For a file these are many times faster than a view, which takes a fault for each page. Views see what is
  // written at once. Both are false when they fail.
  [[nodiscard]] virtual bool Write(std::uint64_t offset, std::span<const std::uint8_t> bytes) = 0;
  [[nodiscard]] virtual bool Read(std::uint64_t offset, std::span<std::uint8_t> bytes) = 0;

private:
  const std::uint64_t m_size;
};

// Grows by regions, and never uses one again. Safe to call from any thread.
class CacheStorage {
public:
  // Regions of this size come in large pages, which are much faster to fill.
  static constexpr std::uint64_t s_large_page_size = 2 << 20;

  virtual ~CacheStorage() = default;

  // To whole pages of memory, as views must start on one.
  static std::uint64_t RoundUp(std::uint64_t size);
  // Throws CacheException.
  virtual std::shared_ptr<CacheRegion> Append(std::uint64_t size) = 0;
};

class MemStorage final : public CacheStorage {
public:
  std::shared_ptr<CacheRegion> Append(std::uint64_t size) override;
};

// A file that only this user can read. It is made for the first region, and deleted with this object.
class DiskStorage final : public CacheStorage {
public:
  DiskStorage(std::shared_ptr<SDF::TempDirectory> directory, std::string name);
  ~DiskStorage() override;

  // Makes the directory. False when that fails.
  bool IsAvailable() const;
  // The size is a rounded one.
  std::shared_ptr<CacheRegion> Append(std::uint64_t size) override;
  // Gives up the descriptor and the views that nobody holds, until they are needed again.
  void Close();

private:
  class Region;
  // Null when it can't be opened. Readers and the writer use it without waiting for one another.
  std::shared_ptr<const Platform::File> GetFile();
  // Callers of these hold the mutex.
  bool Open();
  CacheStorageView Map(std::uint64_t offset, std::uint64_t size);

  const std::shared_ptr<SDF::TempDirectory> mp_directory;
  const std::string m_name;
  std::mutex m_mutex;
  bool m_exists = false;
  std::uint64_t m_size = 0;
  std::shared_ptr<const Platform::File> mp_file;
  // Glyphs come again and again, and shouldn't be mapped each time.
  std::array<CacheStorageView, 8> m_recent_views;
  std::size_t m_view_count = 0;
};

}  // namespace flx::PDF
