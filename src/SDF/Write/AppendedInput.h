#pragma once
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "Filters/IO/BlockInputFilter.h"
#include "Filters/IO/MemoryFilter.h"

namespace flx::SDF {

// An update that belongs behind the present file, whose size it counts on from.
class UpdateBuffer final : public Filters::MemoryFilter {
public:
  explicit UpdateBuffer(std::uint64_t file_size) : MemoryFilter(4096, false), m_file_size(file_size) {}
  std::uint64_t Tell() const override { return m_file_size + MemoryFilter::Tell(); }

private:
  const std::uint64_t m_file_size;
};

// What a document reads from once it has delivered an update: its old file, and the update in memory.
class AppendedInput final : public Filters::BlockInputFilter {
public:
  // Reads the file through this filter, which TakeFile then hands over.
  AppendedInput(Filters::Filter& file, std::uint64_t file_size, std::span<const std::uint8_t> update);
  void TakeFile(std::unique_ptr<Filters::Filter> file);
  // Without the updates.
  const Filters::Filter& GetFile() const { return m_file; }

  const char* GetName() const override { return "AppendedInput"; }
  void Seek(std::int64_t offset, SeekOrigin origin) override;
  std::unique_ptr<Filters::Filter> CreateInputIterator() override;

protected:
  std::uint64_t ReadBlock(std::uint64_t offset, std::span<std::uint8_t> buffer) override;

private:
  AppendedInput(AppendedInput& origin);

  // Null for the other readers of the document.
  std::unique_ptr<Filters::Filter> mp_owned_file;
  Filters::Filter& m_file;
  // With a position of its own.
  std::unique_ptr<Filters::Filter> mp_reader;
  std::uint64_t m_file_size;
  std::shared_ptr<const std::vector<std::uint8_t>> mp_updates;
};

}  // namespace flx::SDF
