#pragma once
#include <span>

#include "Filters/Filter.h"

namespace flx::Filters {

// The base of seekable sources that are read in blocks. Blocks grow while the reading goes on; seeking within
// the current one needs no new read.
class BlockInputFilter : public BufFilter {
public:
  void Consume(std::uint64_t size) override;
  // The limit counts down as bytes are consumed, and a Seek keeps what is left of it.
  std::uint64_t SetStreamLength(std::uint64_t length) override;
  void Flush() override {}
  bool CanSeek() const override { return true; }
  std::uint64_t Tell() const override { return m_pos; }
  std::uint64_t Process() override;
  void ResetBuffer() override;

  // How often reading a block failed on this thread. Code that makes the best of damaged data catches such
  // failures too; who must not mistake a failing disk for damage compares the counts.
  static std::uint64_t CountFailedReads();

protected:
  BlockInputFilter();
  // Starts at the beginning, without a limit. Takes over the origin's attached filter.
  BlockInputFilter(BlockInputFilter& origin);

  // Returns fewer bytes than the buffer holds only at the end of the data.
  virtual std::uint64_t ReadBlock(std::uint64_t offset, std::span<std::uint8_t> buffer) = 0;
  void MoveTo(std::uint64_t offset);

  std::uint64_t m_pos = 0;  // The offset of the byte at the current position.
  std::uint64_t m_limit;    // How many more bytes may be consumed.

private:
  std::uint64_t m_capacity = 0;
  std::uint64_t m_block_size = 0;  // Of the last read; 0 after a jump.
};

}  // namespace flx::Filters
