#pragma once
#include <cstdint>
#include <optional>
#include <vector>

namespace flx::PDF {

// Where the last few thousand coordinates of one axis were snapped to. Takes memory at the first record.
class SnapTable {
public:
  std::optional<std::int64_t> Find(std::int64_t exact) const;
  // For a coordinate that isn't there yet. Values beyond 32 bits aren't kept.
  void Record(std::int64_t exact, std::int64_t snapped);
  void Clear();

private:
  class Generation {
  public:
    std::optional<std::int64_t> Find(std::int64_t exact) const;
    void Insert(std::int32_t exact, std::int32_t snapped);
    void Clear();
    std::size_t size() const { return m_entries.size(); }

  private:
    struct Entry {
      std::int32_t exact, snapped;
    };
    std::size_t FindSlot(std::int64_t exact) const;

    std::vector<Entry> m_entries;
    std::vector<std::uint16_t> m_slots;  // 1 + the index of an entry; 0 when free
  };

  Generation m_fresh, m_old;
};

}  // namespace flx::PDF
