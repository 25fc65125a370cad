/*
 * Joins a file and the updates delivered behind it into one readable input. The constructor keeps
 * this flat: if it is given such an input, it refers to the file below and puts the earlier
 * updates before the new one. ReadBlock takes offsets below m_file_size from mp_reader and later
 * ones from memory. Iterators share the update bytes but each gets a reader of its own.
 */
#include "SDF/Write/AppendedInput.h"

#include <algorithm>
#include <utility>

#include "Common/Exception.h"
#include "Filters/FilterReader.h"
#include "Filters/SeekTarget.h"

namespace flx::SDF {

namespace {

// One layer serves many updates.
AppendedInput* AsAppended(Filters::Filter* file) { return dynamic_cast<AppendedInput*>(file); }

}  // namespace

AppendedInput::AppendedInput(Filters::Filter& file, std::uint64_t file_size,
                             std::span<const std::uint8_t> update)
    : m_file(AsAppended(&file) ? AsAppended(&file)->m_file : file),
      mp_reader(m_file.CreateInputIterator()),
      m_file_size(file_size) {
  std::vector<std::uint8_t> updates;
  if (const AppendedInput* const appended = AsAppended(&file)) {
    // The given size doesn't count here, since the updates start where the innermost file ends.
    m_file_size = appended->m_file_size;
    updates = *appended->mp_updates;
  }
  updates.insert(updates.end(), update.begin(), update.end());
  mp_updates = std::make_shared<const std::vector<std::uint8_t>>(std::move(updates));
}

AppendedInput::AppendedInput(AppendedInput& origin)
    : BlockInputFilter(origin),
      m_file(origin.m_file),
      mp_reader(m_file.CreateInputIterator()),
      m_file_size(origin.m_file_size),
      mp_updates(origin.mp_updates) {}

void AppendedInput::TakeFile(std::unique_ptr<Filters::Filter> file) {
  AppendedInput* const appended = AsAppended(file.get());
  // m_file refers to the innermost file, so its ownership moves out of the old layer, which is
  // then destroyed.
  mp_owned_file = appended ? std::move(appended->mp_owned_file) : std::move(file);
}

void AppendedInput::Seek(std::int64_t offset, SeekOrigin origin) {
  const std::uint64_t size = m_file_size + mp_updates->size();
  const std::int64_t target = Filters::SeekTarget(offset, origin, m_pos, size);
  FLX_CHECK(target >= 0 && static_cast<std::uint64_t>(target) <= size, "File seek failed");
  MoveTo(static_cast<std::uint64_t>(target));
}

std::unique_ptr<Filters::Filter> AppendedInput::CreateInputIterator() {
  return std::unique_ptr<Filters::Filter>(new AppendedInput(*this));
}

std::uint64_t AppendedInput::ReadBlock(std::uint64_t offset, std::span<std::uint8_t> buffer) {
  std::size_t count = 0;
  if (offset < m_file_size) {
    mp_reader->Seek(static_cast<std::int64_t>(offset), e_begin);
    Filters::FilterReader reader(*mp_reader);
    const std::size_t in_file = std::min<std::uint64_t>(buffer.size(), m_file_size - offset);
    count = reader.Read(buffer.first(in_file));
    reader.ConsumeWindow();
    // Whoever cut the file left nothing that belongs in between.
    if (count < in_file) return count;
  }
  // With a file of 100 bytes, offset 90 and a buffer of 30, the file gives 10 bytes, start is 0
  // and the updates give up to 20. Past the end start is clamped and the result is 0.
  const std::size_t start = std::min<std::uint64_t>(offset + count - m_file_size, mp_updates->size());
  const std::size_t in_updates = std::min(buffer.size() - count, mp_updates->size() - start);
  std::copy_n(mp_updates->begin() + static_cast<std::ptrdiff_t>(start), in_updates, buffer.data() + count);
  return count + in_updates;
}

}  // namespace flx::SDF
