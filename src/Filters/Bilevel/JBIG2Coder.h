#pragma once
#include <array>
#include <bit>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "Filters/Bilevel/FaxRowDecoder.h"

namespace flx::Filters::JBIG2 {

// A state of the probability estimation and the likelier bit, for each pattern of pixels.
using Contexts = std::vector<std::uint8_t>;

// The arithmetic decoder of ITU-T T.88, Annex E.
class ArithmeticDecoder {
public:
  struct Estimate {
    std::uint16_t probability;  // Of the unlikelier bit.
    std::uint8_t after_likelier;
    std::uint8_t after_unlikelier;
  };
  static const std::array<Estimate, 94> estimates;  // For each value of a context.

  explicit ArithmeticDecoder(std::span<const std::uint8_t> data);

  std::uint32_t Decode(std::uint8_t& context) {
    const Estimate& estimate = estimates[context];
    const std::uint32_t likelier = context & 1;
    m_interval -= estimate.probability;
    if (m_code >> 16 >= estimate.probability) {
      m_code -= static_cast<std::uint32_t>(estimate.probability) << 16;
      if (m_interval & 0x8000) [[likely]]
        return likelier;
      return Renormalize(context, estimate, m_interval < estimate.probability);
    }
    const bool unlikelier = m_interval >= estimate.probability;
    m_interval = estimate.probability;
    return Renormalize(context, estimate, unlikelier);
  }

  // Decodes this many zeros at once if they surely come next. Most of a page is white.
  bool SkipZeros(std::uint8_t context, int count) {
    const std::uint32_t needed = estimates[context].probability * static_cast<std::uint32_t>(count);
    if ((context & 1) || m_interval < 0x8000 + needed || m_code >> 16 < needed) return false;
    m_interval -= needed;
    m_code -= needed << 16;
    return true;
  }

  // Whether it has long been decoding what isn't there.
  bool IsPastEnd() const { return m_missing_bytes > max_missing_bytes; }
  // The same for the next row of this many pixels: encoders leave out what a marker at the end of the data
  // stands for, however much it is. But a few bytes mustn't take minutes.
  bool IsCutOff(std::int64_t width) {
    constexpr std::int64_t max_pixels = 1 << 28;
    return IsPastEnd() && (mp_next == mp_end || (m_missing_pixels += width) > max_pixels);
  }

private:
  static constexpr int max_missing_bytes = 64;
  static std::array<Estimate, 94> MakeEstimates();

  std::uint32_t Renormalize(std::uint8_t& context, const Estimate& estimate, bool unlikelier) {
    const std::uint32_t bit = (context & 1) ^ (unlikelier ? 1 : 0);
    context = unlikelier ? estimate.after_unlikelier : estimate.after_likelier;
    int shift = std::countl_zero(m_interval) - 16;
    m_interval <<= shift;
    while (shift > m_bits_left) {
      m_code <<= m_bits_left;
      shift -= m_bits_left;
      ReadByte();
    }
    m_code <<= shift;
    m_bits_left -= shift;
    return bit;
  }
  void ReadByte();

  const std::uint8_t* mp_next;
  const std::uint8_t* mp_end;
  // Of different sizes, or the compiler keeps both in one vector register and decodes at half the speed.
  std::uint64_t m_code = 0;
  std::uint32_t m_interval = 0x8000;
  int m_bits_left = 0;
  int m_missing_bytes = 0;
  std::int64_t m_missing_pixels = 0;
  std::uint8_t m_last = 0;
};

// How numbers are coded arithmetically (T.88, A.2): a sign, a 1 for each range that is passed over, and the
// offset in the range. The bits so far, from a 1 on, are the context of the next.
struct NumberRange {
  int bits;
  std::int64_t first;
};
inline constexpr std::array<NumberRange, 6> s_number_ranges = {
    {{2, 0}, {4, 4}, {6, 20}, {8, 84}, {12, 340}, {32, 4436}}};
constexpr std::uint32_t GetNextNumberContext(std::uint32_t before, std::uint32_t bit) {
  return before < 256 ? before << 1 | bit : ((before << 1 | bit) & 511) | 256;
}

// A prefix code for numbers (T.88, Annex B).
class HuffmanTable {
public:
  enum Kind : std::uint8_t { e_range, e_lower_range, e_out_of_band };
  struct Line {
    std::uint8_t prefix_length;  // 0: not used.
    std::uint8_t range_length;
    std::int64_t first;
    Kind kind = e_range;
  };

  explicit HuffmanTable(std::vector<Line> lines);
  // A table segment's data.
  explicit HuffmanTable(std::span<const std::uint8_t> segment);
  // The format's own tables, 1 to 15.
  static std::shared_ptr<const HuffmanTable> Standard(int number);

  // None for the code that ends a list.
  std::optional<std::int64_t> Decode(FaxBits& bits) const;

private:
  static constexpr int max_length = 32;

  std::vector<Line> m_lines;  // The used ones, ordered by their codes.
  std::array<std::uint64_t, max_length + 1> m_first_codes{};
  std::array<std::uint32_t, max_length + 2> m_first_lines{};
};

// One of the kinds of number that a segment holds, with what is needed to decode it in either way.
struct Number {
  std::shared_ptr<const HuffmanTable> table;
  std::array<std::uint8_t, 512> contexts{};
};

// A segment's data, coded arithmetically or with prefix codes.
class Coder {
public:
  Coder(std::span<const std::uint8_t> data, bool huffman);

  bool IsHuffman() const { return m_huffman; }
  // None at the end of a list.
  std::optional<std::int64_t> ReadOptional(Number& number);
  std::int64_t Read(Number& number);
  // A symbol's number of this many bits.
  std::uint32_t ReadSymbol(Contexts& contexts, int bit_count);
  ArithmeticDecoder& Arithmetic() { return m_arithmetic; }

  // For prefix codes only.
  std::uint32_t ReadBits(int count);
  void SkipToByte() { m_bits.SkipToByte(); }
  FaxBits& Bits() { return m_bits; }
  // Takes whole bytes from the data; all that are left when there are fewer.
  std::span<const std::uint8_t> TakeBytes(std::int64_t size);

private:
  class ByteBits : public FaxBits {
  public:
    using FaxBits::FaxBits;
    std::span<const std::uint8_t> Take(std::int64_t size);
  };

  std::optional<std::int64_t> ReadArithmetic(std::array<std::uint8_t, 512>& contexts);

  bool m_huffman;
  ArithmeticDecoder m_arithmetic;
  ByteBits m_bits;
};

// The bits needed to number this many things.
inline int BitsToNumber(std::uint64_t count) { return count <= 1 ? 0 : std::bit_width(count - 1); }

}  // namespace flx::Filters::JBIG2
