#pragma once
#include <cstdint>
#include <memory>
#include <span>

#include "Common/Memory/ZeroedArray.h"
#include "Filters/Cancellable.h"

namespace flx::Filters::JBIG2 {

// Bounds what one page may cost, since all sizes come from the file.
class Budget {
public:
  // A small picture gets less memory and time than a large one, whatever its data claim.
  Budget(std::uint64_t picture_bytes, std::uint64_t data_size, const Cancellable& decoder);

  void SpendMemory(std::uint64_t bytes);
  // For steps that a few bytes of data can repeat without end, such as painting a large symbol.
  void SpendWork(std::uint64_t words);
  // SpendWork calls it too.
  void ThrowIfCancelled() const;

private:
  const Cancellable& m_decoder;
  std::uint64_t m_memory_left, m_work_left;
};

// The numbers are those of the format.
enum class Operator : std::uint8_t { e_or, e_and, e_xor, e_xnor, e_replace };

// A black and white picture; 1 is black. All pixels outside are white.
class Bitmap {
public:
  Bitmap(Budget& budget, std::int64_t width, std::int64_t height, bool black = false);

  std::int64_t Width() const { return m_width; }
  std::int64_t Height() const { return m_height; }

  bool Get(std::int64_t x, std::int64_t y) const {
    if (x < 0 || y < 0 || x >= m_width || y >= m_height) return false;
    return (Row(y)[x >> 6] >> (~x & 63) & 1) != 0;
  }
  // 64 pixels from (x, y) to the right, the first one on top.
  std::uint64_t GetWord(std::int64_t x, std::int64_t y) const {
    if (y < 0 || y >= m_height) return 0;
    const std::uint64_t* row = Row(y);
    const std::int64_t index = x >> 6;
    const std::uint64_t left = WordAt(row, index);
    const int shift = static_cast<int>(x & 63);
    return shift == 0 ? left : left << shift | WordAt(row, index + 1) >> (64 - shift);
  }

  // Whoever writes to a row leaves the bits after its last pixel 0.
  std::uint64_t* Row(std::int64_t y) { return m_words.get() + y * m_stride; }
  const std::uint64_t* Row(std::int64_t y) const { return m_words.get() + y * m_stride; }
  std::int64_t Stride() const { return m_stride; }  // In words.

  // Paints the source with its upper left pixel at (x, y).
  void Paint(Budget& budget, const Bitmap& source, std::int64_t x, std::int64_t y, Operator op);
  Bitmap Cut(Budget& budget, std::int64_t x, std::int64_t y, std::int64_t width, std::int64_t height) const;
  // Adds rows at the bottom.
  void Grow(Budget& budget, std::int64_t height, bool black);

  // Rows of bytes, each padded with zeros to a whole byte.
  void SetRowBytes(std::int64_t y, std::span<const std::uint8_t> bytes);
  void GetRowBytes(std::int64_t y, std::span<std::uint8_t> bytes) const;

private:
  void Reserve(std::int64_t height);
  std::uint64_t WordAt(const std::uint64_t* row, std::int64_t index) const {
    return index >= 0 && index < m_stride ? row[index] : 0;
  }

  std::int64_t m_width;
  std::int64_t m_height;
  std::int64_t m_stride;
  ZeroedArray<std::uint64_t> m_words;
  std::int64_t m_capacity = 0;  // In rows.
};

}  // namespace flx::Filters::JBIG2
