#pragma once
#include <memory>
#include <span>

#include "Filters/Filter.h"

namespace flx::Filters {

// Bytes in memory. An output filter grows as it is written to, and can be turned into an input filter over
// what it holds.
class MemoryFilter : public BufFilter {
public:
  // An input filter offers exactly buf_size bytes, which its creator writes to Begin().
  MemoryFilter(std::uint64_t buf_size, bool is_input);

  // All bytes written, or all that an input filter can deliver. Valid until the next write.
  std::span<const std::uint8_t> GetData() const;
  // From now on the filter reads what was written.
  void SetAsInputFilter();

  const char* GetName() const override { return "MemoryFilter"; }
  std::uint8_t* Begin() override;
  std::uint64_t Size() override;
  void Consume(std::uint64_t size) override;
  // The size of the data written; the bytes read of an input filter.
  std::uint64_t Count() const override;
  std::uint64_t SetStreamLength(std::uint64_t length) override;
  void Flush() override {}
  bool CanSeek() const override { return true; }
  // An output filter can seek past its end; a write there fills the gap with zeros.
  void Seek(std::int64_t offset, SeekOrigin origin) override;
  std::uint64_t Tell() const override;
  std::unique_ptr<Filter> CreateInputIterator() override;
  std::uint64_t Process() override;
  void ResetBuffer() override;

protected:
  // Reads the origin's memory, and keeps it when the origin goes.
  MemoryFilter(MemoryFilter& origin);

  // Keeps the contents, fills new room with zeros and puts the position at the start.
  virtual void Resize(std::uint64_t size);

  std::uint64_t Offset() const { return static_cast<std::uint64_t>(mp_position - mp_buf_begin); }

  std::uint64_t m_limit;             // The most bytes to offer from the current position.
  std::uint64_t m_write_offset = 0;  // May lie past the end of the buffer after a Seek.
  std::uint64_t m_data_size = 0;

private:
  void Reallocate(std::uint64_t size);
  void FillGap(std::uint64_t end);

  // The buffer of an input filter, which its iterators own too.
  std::shared_ptr<std::uint8_t[]> m_shared_buffer;
};

}  // namespace flx::Filters
