#pragma once
#include <memory>

#include "Filters/IO/BlockInputFilter.h"

namespace flx::Filters::zip {

// A stretch of an archive as a source of its own: offset 0 is its first byte.
class EntryData final : public BlockInputFilter {
public:
  // The stretch ends with the archive, should that be too short.
  EntryData(std::unique_ptr<Filter> archive, std::uint64_t start, std::uint64_t size);

  const char* GetName() const override { return "ZipEntry"; }
  void Seek(std::int64_t offset, SeekOrigin origin) override;
  std::unique_ptr<Filter> CreateInputIterator() override;

protected:
  std::uint64_t ReadBlock(std::uint64_t offset, std::span<std::uint8_t> buffer) override;

private:
  std::unique_ptr<Filter> mp_archive;
  std::uint64_t m_start;
  std::uint64_t m_size;
};

}  // namespace flx::Filters::zip
