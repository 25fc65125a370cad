#include "PDF/Download/ChunkStore.h"

#include <algorithm>
#include <cerrno>

#include "Common/Exception.h"
#include "Platform/File.h"
#include "Platform/Machine.h"
#include "Platform/Memory.h"
#include "SDF/DocImpl.h"
#include "SDF/TempFile.h"

namespace flx::PDF::Download {

using Platform::File;

namespace {

constexpr const char* s_too_large = "The file is too large to be downloaded";

// It loses its name at once, and lasts as long as it is open. Null when there is no folder for it.
std::unique_ptr<File> OpenTemporaryFile() {
  SDF::TempFile temporary;
  if (!temporary.HasFolder()) return nullptr;
  std::unique_ptr<File> file = File::Open(temporary.CreateName().ConvertToUtf8(), File::e_private);
  FLX_CHECK(file, "Unable to open the file");
  return file;
}

}  // namespace

ChunkStore::ChunkStore(std::uint64_t length, const std::string& cache_path) : m_length(length) {
  FLX_CHECK(length > 0, "The file is empty");
  if (SDF::DocImpl::IsDiskCachingEnabledByDefault()) {
    if (!cache_path.empty()) OpenCacheFile(cache_path);
    if (!m_is_cache) mp_file = OpenTemporaryFile();
  }
  if (mp_file) {
    MapFile();
  } else {
    FLX_CHECK(length <= Platform::GetPhysicalMemory() / 2, s_too_large);
    mp_data = static_cast<std::uint8_t*>(Platform::MapMemory(length));
  }
  FLX_CHECK(mp_data, s_too_large);
}

ChunkStore::~ChunkStore() { Platform::UnmapMemory(mp_data, m_length); }

// A folder, and a file that another download is using, count as no cache file.
void ChunkStore::OpenCacheFile(const std::string& path) {
  mp_file = File::Open(path, File::e_private);
  if (!mp_file) mp_file = File::Open(path, File::e_update);
  FLX_CHECK(mp_file || errno == EISDIR, "Unable to open the file");
  m_is_cache = mp_file && mp_file->TryLockExclusive();
}

void ChunkStore::MapFile() {
  const std::uint64_t old_size = mp_file->Size();
  if (old_size > m_length && old_size - m_length == GetBitmapSize()) ReadBitmap();
  if (m_cached_chunks.empty()) FLX_CHECK(mp_file->Truncate(0), "Error writing to the file");
  // The length is the server's word, and a sparse file could be of any size.
  FLX_CHECK(m_length <= mp_file->GetFreeSpace() + m_cached_chunks.size() * s_chunk_size, s_too_large);
  FLX_CHECK(mp_file->Truncate(m_length), "Error writing to the file");
  mp_data = static_cast<std::uint8_t*>(mp_file->Map(m_length));
}

void ChunkStore::ReadBitmap() {
  std::vector<std::uint8_t> bitmap(GetBitmapSize());
  if (mp_file->ReadAt(m_length, bitmap) < 0) return;
  for (std::uint64_t chunk = 0; chunk < GetChunkCount(); ++chunk)
    if (bitmap[chunk / 8] & (0x80 >> chunk % 8)) m_cached_chunks.push_back(chunk);
}

void ChunkStore::KeepChunks(const std::vector<std::uint64_t>& chunks) const {
  // The bits must not reach the disk before the bytes that they vouch for.
  if (!m_is_cache || !mp_file->Sync()) return;
  std::vector<std::uint8_t> bitmap(GetBitmapSize());
  for (const std::uint64_t chunk : chunks) bitmap[chunk / 8] |= 0x80 >> chunk % 8;
  mp_file->WriteAt(m_length, bitmap);
}

std::string_view ChunkStore::GetChunk(std::uint64_t chunk) const {
  const std::uint64_t offset = chunk * s_chunk_size;
  return {reinterpret_cast<const char*>(mp_data + offset), std::min(s_chunk_size, m_length - offset)};
}

void ChunkStore::Write(std::uint64_t chunk, std::string_view bytes) {
  const std::span data(reinterpret_cast<const std::uint8_t*>(bytes.data()), bytes.size());
  if (mp_file) {
    FLX_CHECK(mp_file->WriteAt(chunk * s_chunk_size, data) == data.size(), "Error writing to the file");
  } else {
    std::copy(data.begin(), data.end(), mp_data + chunk * s_chunk_size);
  }
}

}  // namespace flx::PDF::Download
