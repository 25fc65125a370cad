#pragma once
#include <cstddef>
#include <optional>
#include <vector>

#include "Filters/Filter.h"

namespace flx::PDF {

// Passes on the data of an input filter that it doesn't own. Once that has thrown, the data have ended.
class BorrowedFilter final : public Filters::Filter {
public:
  // Without a source there are no data.
  explicit BorrowedFilter(Filter* source = nullptr) : mp_source(source) {}
  // Starts over, without touching the last source.
  void SetSource(Filter* source);
  // Makes the window at least this large, unless the data end before.
  void Gather(std::size_t size);
  // Keeps what is consumed from here on, so that Rewind can come back to this place, until Release.
  void Mark();
  void Rewind();
  void Release() { m_mark.reset(); }
  // How many bytes came, or will come, a second time.
  std::uint64_t GetRewoundSize() const { return m_rewound_size; }

  const char* GetName() const override { return "BorrowedFilter"; }
  std::uint8_t* Begin() override;
  std::uint64_t Size() override;
  void Consume(std::uint64_t size) override;
  std::uint64_t Count() const override { return m_count; }
  std::uint64_t SetCount(std::uint64_t count) override;
  void Flush() override {}
  bool IsInputFilter() const override { return true; }
  std::uint64_t Process() override { return Size(); }

private:
  std::size_t GetGatheredSize() const { return m_gathered.size() - m_gathered_position; }
  std::uint64_t GetSourceSize();
  void DropConsumed();
  void TakeSourceWindow(std::size_t max_size);

  Filter* mp_source;
  // These come before what the source still has.
  std::vector<std::uint8_t> m_gathered;
  std::size_t m_gathered_position = 0;
  std::uint64_t m_count = 0;
  // In what was gathered, and the count there.
  struct Place {
    std::size_t position;
    std::uint64_t count;
  };
  std::optional<Place> m_mark;
  std::uint64_t m_rewound_size = 0;
};

}  // namespace flx::PDF
