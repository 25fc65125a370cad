/*
 * Presents part of an archive as a separate source by adding m_start to each read offset and
 * cutting the read at m_size. Seeking only moves the position within the stretch; ReadBlock places
 * the archive itself before each read.
 */
#include "ZIP/EntryData.h"

#include <algorithm>
#include <utility>

#include "Common/Exception.h"
#include "Filters/FilterReader.h"
#include "Filters/IO/StdFile.h"
#include "Filters/SeekTarget.h"

namespace flx::Filters::zip {

EntryData::EntryData(std::unique_ptr<Filter> archive, std::uint64_t start, std::uint64_t size)
    : mp_archive(std::move(archive)), m_start(start), m_size(size) {
  const auto archive_size = static_cast<std::uint64_t>(SeekableFilterLength(*mp_archive));
  // The inner minimum keeps the unsigned difference from wrapping. In an archive of 100 bytes, a
  // start of 90 leaves at most 10 bytes and a start of 120 none.
  m_size = std::min(m_size, archive_size - std::min(m_start, archive_size));
}

void EntryData::Seek(std::int64_t offset, SeekOrigin origin) {
  const std::int64_t target = SeekTarget(offset, origin, m_pos, m_size);
  // The end itself is a valid position.
  FLX_CHECK(target >= 0 && static_cast<std::uint64_t>(target) <= m_size, "File seek failed");
  MoveTo(static_cast<std::uint64_t>(target));
}

std::unique_ptr<Filter> EntryData::CreateInputIterator() {
  return std::make_unique<EntryData>(mp_archive->CreateInputIterator(), m_start, m_size);
}

std::uint64_t EntryData::ReadBlock(std::uint64_t offset, std::span<std::uint8_t> buffer) {
  // An offset past the end gives 0 here, not a wrapped size.
  const std::uint64_t size = std::min<std::uint64_t>(buffer.size(), m_size - std::min(offset, m_size));
  if (size == 0) return 0;
  FilterReader reader(*mp_archive);
  reader.Seek(static_cast<std::int64_t>(m_start + offset), Filter::e_begin);
  const std::size_t read = reader.Read(buffer.first(static_cast<std::size_t>(size)));
  reader.ConsumeWindow();
  return read;
}

}  // namespace flx::Filters::zip
