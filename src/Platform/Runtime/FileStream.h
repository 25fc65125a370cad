/*
 * Gives an open platform file the interface of a random access stream. The stream alone owns the
 * file, which therefore lasts as long as it does, and the path and the right to write stay as
 * given at construction.
 */
#pragma once
#include <memory>
#include <string>

#include <folivex/Runtime/Streams.h>

#include "Platform/File.h"
#include "Platform/Runtime/Registration.h"

namespace folivex::Internal {

// What StorageFile::Open gives.
class FileStream final : public RandomAccessStream, private LiveObject {
public:
  FileStream(std::unique_ptr<flx::Platform::File> file, std::string path, bool can_write)
      : mp_file(std::move(file)), m_path(std::move(path)), m_can_write(can_write) {}

  // In UTF-8.
  const std::string& GetPath() const { return m_path; }

  std::size_t ReadAt(std::uint64_t offset, std::span<std::uint8_t> buffer) override;
  void WriteAt(std::uint64_t offset, std::span<const std::uint8_t> bytes) override;
  bool CanWrite() override { return m_can_write; }
  std::uint64_t GetSize() override { return mp_file->Size(); }
  void SetSize(std::uint64_t size) override;
  void Flush() override;

private:
  const std::unique_ptr<flx::Platform::File> mp_file;
  const std::string m_path;
  // Decided by whoever makes the stream; CanWrite repeats it without asking the file.
  const bool m_can_write;
};

}  // namespace folivex::Internal
