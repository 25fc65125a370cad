#include "Filters/Bilevel/JBIG2Bitmap.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "Common/Exception.h"
#include "Filters/Bilevel/FaxRowDecoder.h"

namespace flx::Filters::JBIG2 {

namespace {

constexpr std::uint64_t s_max_memory = std::uint64_t{1} << 30;
// The symbols of a whole book may come with each of its pages.
constexpr std::uint64_t s_symbol_memory = std::uint64_t{1} << 28;
// Regions, their refinements and the planes of halftones can each be as large as the picture.
constexpr std::uint64_t s_max_layers = 32;
// In units of about a nanosecond. Found pictures take at most a tenth of it: two layers for the page and what
// is painted on it, and symbols that are stored in some ten bytes each.
constexpr std::uint64_t s_least_work = std::uint64_t{1} << 26;
constexpr std::uint64_t s_work_for_picture_byte = 256, s_work_for_data_byte = 16384;
// Wide enough for thousands of symbols side by side.
constexpr std::int64_t s_max_width = 1 << 24;
// What even the smallest bitmap costs, and a row without pixels. A few bytes of data can ask for millions.
constexpr std::uint64_t s_bitmap_memory = 256;
constexpr std::uint64_t s_bitmap_cost = 4096;
constexpr std::uint64_t s_row_cost = 128;
constexpr std::uint64_t s_word_cost = 256;
constexpr std::uint64_t s_painting_cost = 64;

// Ones from bit `begin` to before `end`, counted from the top; both may lie outside the word.
std::uint64_t Mask(std::int64_t begin, std::int64_t end) {
  const auto from = [](std::int64_t bit) {
    return bit <= 0 ? ~std::uint64_t{0} : bit >= 64 ? 0 : ~std::uint64_t{0} >> bit;
  };
  return from(begin) & ~from(end);
}

std::uint64_t Combine(std::uint64_t below, std::uint64_t above, Operator op) {
  switch (op) {
    case Operator::e_or:
      return below | above;
    case Operator::e_and:
      return below & above;
    case Operator::e_xor:
      return below ^ above;
    case Operator::e_xnor:
      return ~(below ^ above);
    case Operator::e_replace:
      break;
  }
  return above;
}

}  // namespace

Budget::Budget(std::uint64_t picture_bytes, std::uint64_t data_size, const Cancellable& decoder)
    : m_decoder(decoder),
      m_memory_left(std::min(s_symbol_memory + picture_bytes * s_max_layers, s_max_memory)),
      m_work_left(s_least_work + picture_bytes * s_work_for_picture_byte + data_size * s_work_for_data_byte) {
}

void Budget::SpendMemory(std::uint64_t bytes) {
  FLX_CHECK(bytes <= m_memory_left, "The JBIG2 page needs too much memory");
  m_memory_left -= bytes;
}

void Budget::SpendWork(std::uint64_t words) {
  FLX_CHECK(words <= m_work_left, "The JBIG2 page takes too long");
  m_work_left -= words;
  ThrowIfCancelled();
}

void Budget::ThrowIfCancelled() const { FLX_CHECK(!m_decoder.IsCancelled(), "Cancelled"); }

Bitmap::Bitmap(Budget& budget, std::int64_t width, std::int64_t height, bool black)
    : m_width(width), m_height(0), m_stride((width + 63) / 64) {
  FLX_CHECK(width >= 0 && width <= s_max_width && height >= 0, "Bad JBIG2 bitmap size");
  budget.SpendMemory(s_bitmap_memory);
  budget.SpendWork(s_bitmap_cost);
  Grow(budget, height, black);
}

void Bitmap::Grow(Budget& budget, std::int64_t height, bool black) {
  if (height <= m_height) return;
  const auto row_words = static_cast<std::uint64_t>(std::max<std::int64_t>(m_stride, 1));
  const auto added = static_cast<std::uint64_t>(height - m_height);
  FLX_CHECK(added <= s_max_memory / row_words, "The JBIG2 page needs too much memory");
  budget.SpendMemory(added * row_words * sizeof(std::uint64_t));
  budget.SpendWork(added * (s_row_cost + row_words * s_word_cost));
  if (height > m_capacity) Reserve(height);
  const std::int64_t first = std::exchange(m_height, height);
  if (!black || m_stride == 0) return;
  std::fill(Row(first), Row(height), ~std::uint64_t{0});
  const std::uint64_t last_mask = Mask(0, m_width - (m_stride - 1) * 64);
  for (std::int64_t y = first; y < height; ++y) Row(y)[m_stride - 1] &= last_mask;
}

void Bitmap::Reserve(std::int64_t height) {
  // Pages may grow by a row at a time.
  m_capacity = std::max(height, m_capacity + m_capacity / 2);
  auto words = MakeZeroedArray<std::uint64_t>(static_cast<std::size_t>(m_capacity * m_stride));
  FLX_CHECK(words, "The JBIG2 page needs too much memory");
  std::copy_n(m_words.get(), m_height * m_stride, words.get());
  m_words = std::move(words);
}

void Bitmap::Paint(Budget& budget, const Bitmap& source, std::int64_t x, std::int64_t y, Operator op) {
  const std::int64_t left = std::max<std::int64_t>(x, 0);
  const std::int64_t right = std::min(x + source.m_width, m_width);
  const std::int64_t top = std::max<std::int64_t>(y, 0);
  const std::int64_t bottom = std::min(y + source.m_height, m_height);
  budget.SpendWork(s_painting_cost);
  if (left >= right || top >= bottom) return;
  const std::int64_t first = left / 64;
  const std::int64_t last = (right - 1) / 64;
  budget.SpendWork(static_cast<std::uint64_t>((bottom - top) * (last - first + 1)));
  for (std::int64_t index = first; index <= last; ++index) {
    const std::uint64_t mask = Mask(left - index * 64, right - index * 64);
    for (std::int64_t row = top; row < bottom; ++row) {
      std::uint64_t& word = Row(row)[index];
      word = (word & ~mask) | (Combine(word, source.GetWord(index * 64 - x, row - y), op) & mask);
    }
  }
}

Bitmap Bitmap::Cut(Budget& budget, std::int64_t x, std::int64_t y, std::int64_t width,
                   std::int64_t height) const {
  Bitmap part(budget, width, height);
  part.Paint(budget, *this, -x, -y, Operator::e_replace);
  return part;
}

void Bitmap::SetRowBytes(std::int64_t y, std::span<const std::uint8_t> bytes) {
  std::uint64_t* row = Row(y);
  for (std::int64_t i = 0; i < m_stride; ++i) {
    std::uint64_t word = 0;
    const std::size_t offset = std::min(static_cast<std::size_t>(i) * sizeof word, bytes.size());
    std::memcpy(&word, bytes.data() + offset, std::min(sizeof word, bytes.size() - offset));
    row[i] = BigEndian(word);
  }
  if (m_stride > 0) row[m_stride - 1] &= Mask(0, m_width - (m_stride - 1) * 64);
}

void Bitmap::GetRowBytes(std::int64_t y, std::span<std::uint8_t> bytes) const {
  const std::uint64_t* row = Row(y);
  for (std::size_t offset = 0; offset < bytes.size(); offset += sizeof *row) {
    const std::uint64_t word = BigEndian(row[offset / sizeof *row]);
    std::memcpy(bytes.data() + offset, &word, std::min(sizeof word, bytes.size() - offset));
  }
}

}  // namespace flx::Filters::JBIG2
