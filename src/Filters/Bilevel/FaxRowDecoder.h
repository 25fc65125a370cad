#pragma once
#include <bit>
#include <cstdint>
#include <cstring>
#include <span>
#include <vector>

namespace flx::Filters {

// Converts between a word whose top bit is the leftmost pixel and its bytes in a picture.
inline std::uint64_t BigEndian(std::uint64_t word) {
  return std::endian::native == std::endian::little ? __builtin_bswap64(word) : word;
}

// Bits of fax data, the most significant first. Past the end of the data there are zeros.
class FaxBits {
public:
  FaxBits() = default;
  explicit FaxBits(std::span<const std::uint8_t> data)
      : mp_begin(data.data()), mp_cursor(data.data()), mp_end(data.data() + data.size()) {}
  FaxBits(const FaxBits&) = delete;
  FaxBits& operator=(const FaxBits&) = delete;
  virtual ~FaxBits() = default;

  // The next 1 to 32 bits, without moving on.
  std::uint32_t Peek(int count) {
    if (m_held < count) Refill();
    return static_cast<std::uint32_t>(m_bits >> (64 - count));
  }
  // The next 56 bits or more, with the first one on top.
  std::uint64_t PeekAll() {
    if (m_held < 56) Refill();
    return m_bits;
  }
  // Moves on by no more bits than were looked at.
  void Skip(int count) {
    m_bits <<= count;
    m_held -= count;
  }
  void SkipToByte() { Skip(static_cast<int>(m_held & 7)); }
  // Whether all bits of the data are used up.
  bool AtEnd() {
    if (m_held <= m_padding) Refill();
    return m_held <= m_padding;
  }
  // Moves the cursor back over the whole bytes that are read ahead, and returns it as an offset into the
  // data.
  std::size_t Unread();

protected:
  // Fetches more data. Returns false at their end.
  virtual bool NextWindow() { return false; }
  // Forgets the bits read ahead, and the data.
  void Reset() {
    mp_begin = mp_cursor = mp_end = nullptr;
    m_bits = 0;
    m_held = m_padding = 0;
  }

  const std::uint8_t* mp_begin = nullptr;
  const std::uint8_t* mp_cursor = nullptr;
  const std::uint8_t* mp_end = nullptr;

private:
  void Refill() {
    if (mp_end - mp_cursor < 8) return RefillByBytes();
    std::uint64_t next;
    std::memcpy(&next, mp_cursor, sizeof next);
    m_bits |= BigEndian(next) >> m_held;
    mp_cursor += (63 - m_held) >> 3;
    m_held |= 56;
  }
  void RefillByBytes();

  std::uint64_t m_bits = 0;
  std::int64_t m_held = 0;     // Bits in m_bits, with the padding.
  std::int64_t m_padding = 0;  // Zero bits added after the end of the data.
};

// Decodes rows of ITU-T T.4 and T.6. A row is a list of the pixels where its colour changes; the first change
// is from white to black.
class FaxRowDecoder {
public:
  enum Outcome {
    e_complete,
    e_wrong_length,  // The runs pass the end of the row.
    e_end_of_line,   // The row is cut short by an EOL, which is still to be read, or by an extension code.
    e_bad_code,
    e_negative_run,  // A change lies left of the last one.
  };

  // The first row refers to a white one.
  FaxRowDecoder(FaxBits& bits, std::int32_t columns);

  // The row decoded last becomes the reference. Unless the outcome is e_negative_run there always is a row.
  Outcome DecodeRow(bool two_dimensional);
  // Writes the last row's (columns + 7) / 8 bytes. Spare bits are white.
  void WriteRow(std::uint8_t* row, bool black_is_1);

private:
  Outcome DecodeOneDimensional();
  Outcome DecodeTwoDimensional();
  const std::int32_t* DecodeVerticals(const std::int32_t* b1);
  Outcome ReadRuns(int count);
  std::int32_t ReadRun(bool black);
  void ChangeColour(std::int32_t position);
  bool IsBlack() const { return (m_change_count & 1) != 0; }

  FaxBits& m_bits;
  const std::int32_t m_columns;
  // Strictly rising, so neither list can outgrow the width, however many runs of no length the data hold.
  // Pixels before and after the row stand around them.
  std::vector<std::int32_t> m_changes;
  std::vector<std::int32_t> m_reference;
  std::vector<std::uint64_t> m_words;  // All 0 between rows.
  std::int32_t m_change_count = 0;
  std::int32_t m_position = 0;
};

}  // namespace flx::Filters
