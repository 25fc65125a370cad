/*
 * Reads the numbers, symbol codes and raw bits of a JBIG2 segment, coded either arithmetically or
 * with prefix codes. Coder sets two readers on the same bytes and picks one by m_huffman, while a
 * Number brings the table for one way and the adaptive contexts for the other. The arithmetic
 * decoder refills its code register through ReadByte whenever its bits run out; HuffmanTable
 * derives the codes from their lengths alone and finds them by comparing one length after another.
 * Values must be read in the order of the stream, since each read moves the position and may
 * change the contexts.
 */
#include "Filters/Bilevel/JBIG2Coder.h"

#include <algorithm>
#include <utility>

#include "Common/Exception.h"

namespace flx::Filters::JBIG2 {

// Spreads 47 states over 94 context values: twice the state plus the likelier bit. A zeroed
// context thus starts in state 0 with 0 as the likelier bit. Where exchange is set, the unlikelier
// bit also swaps the two roles: context 0 goes to 2 after a 0, but to 1 * 2 + 1 = 3 after a 1. The
// order of the states matters, as they refer to each other by index.
std::array<ArithmeticDecoder::Estimate, 94> ArithmeticDecoder::MakeEstimates() {
  constexpr struct {
    std::uint16_t probability;
    std::uint8_t after_likelier, after_unlikelier;
    bool exchange;
  } states[47] = {
      {0x5601, 1, 1, true},    {0x3401, 2, 6, false},   {0x1801, 3, 9, false},   {0x0AC1, 4, 12, false},
      {0x0521, 5, 29, false},  {0x0221, 38, 33, false}, {0x5601, 7, 6, true},    {0x5401, 8, 14, false},
      {0x4801, 9, 14, false},  {0x3801, 10, 14, false}, {0x3001, 11, 17, false}, {0x2401, 12, 18, false},
      {0x1C01, 13, 20, false}, {0x1601, 29, 21, false}, {0x5601, 15, 14, true},  {0x5401, 16, 14, false},
      {0x5101, 17, 15, false}, {0x4801, 18, 16, false}, {0x3801, 19, 17, false}, {0x3401, 20, 18, false},
      {0x3001, 21, 19, false}, {0x2801, 22, 19, false}, {0x2401, 23, 20, false}, {0x2201, 24, 21, false},
      {0x1C01, 25, 22, false}, {0x1801, 26, 23, false}, {0x1601, 27, 24, false}, {0x1401, 28, 25, false},
      {0x1201, 29, 26, false}, {0x1101, 30, 27, false}, {0x0AC1, 31, 28, false}, {0x09C1, 32, 29, false},
      {0x08A1, 33, 30, false}, {0x0521, 34, 31, false}, {0x0441, 35, 32, false}, {0x02A1, 36, 33, false},
      {0x0221, 37, 34, false}, {0x0141, 38, 35, false}, {0x0111, 39, 36, false}, {0x0085, 40, 37, false},
      {0x0049, 41, 38, false}, {0x0025, 42, 39, false}, {0x0015, 43, 40, false}, {0x0009, 44, 41, false},
      {0x0005, 45, 42, false}, {0x0001, 45, 43, false}, {0x5601, 46, 46, false},
  };
  std::array<Estimate, 94> estimates{};
  for (int i = 0; i < 94; ++i) {
    const auto& state = states[i / 2];
    const int likelier = i % 2;
    estimates[i] = {
        state.probability, static_cast<std::uint8_t>(state.after_likelier * 2 + likelier),
        static_cast<std::uint8_t>(state.after_unlikelier * 2 + (likelier ^ (state.exchange ? 1 : 0)))};
  }
  return estimates;
}

const std::array<ArithmeticDecoder::Estimate, 94> ArithmeticDecoder::estimates = MakeEstimates();

// Fills the register so that Decode can compare its upper half with a probability at once. The
// first byte goes in above bit 16 and ReadByte adds the second below it; the shift by 7 then uses
// up 7 of the new bits. Empty data act like a first byte FF, without a read through the pointer.
ArithmeticDecoder::ArithmeticDecoder(std::span<const std::uint8_t> data)
    : mp_next(data.data()), mp_end(data.data() + data.size()) {
  m_last = mp_next != mp_end ? *mp_next++ : 0xFF;
  m_code = static_cast<std::uint32_t>(m_last) << 16;
  ReadByte();
  m_code <<= 7;
  m_bits_left -= 7;
}

// After a byte FF only 7 bits follow. A marker there, and the end of the data, go on with ones.
void ArithmeticDecoder::ReadByte() {
  const std::uint8_t next = mp_next != mp_end ? *mp_next : 0xFF;
  if (mp_next == mp_end || (m_last == 0xFF && next > 0x8F)) {
    // The position stays where it is, so each later call meets the same marker or end and supplies
    // eight more ones.
    m_code += 0xFF00;
    m_bits_left = 8;
    // Stops one above the limit, which is enough for IsPastEnd and can't overflow.
    if (m_missing_bytes <= max_missing_bytes) ++m_missing_bytes;
    return;
  }
  m_bits_left = m_last == 0xFF ? 7 : 8;
  // Added rather than combined with or: after an FF the byte is shifted by 9, and its top bit can
  // carry into the bits already there.
  m_code += static_cast<std::uint32_t>(next) << (16 - m_bits_left);
  m_last = next;
  ++mp_next;
}

// Gives out codes by counting up within a length and doubling from one length to the next. Lengths
// 1, 2, 3, 3 become 0, 10, 110 and 111, so the first codes of the three lengths are 0, 2 and 6.
HuffmanTable::HuffmanTable(std::vector<Line> lines) : m_lines(std::move(lines)) {
  for (const Line& line : m_lines)
    FLX_CHECK(line.prefix_length <= max_length && line.range_length <= 32, "Bad JBIG2 code table");
  std::erase_if(m_lines, [](const Line& line) { return line.prefix_length == 0; });
  // Must be stable: lines of equal length get their codes in the order of the table.
  std::stable_sort(m_lines.begin(), m_lines.end(),
                   [](const Line& a, const Line& b) { return a.prefix_length < b.prefix_length; });
  std::uint32_t line = 0;
  std::uint64_t code = 0;
  for (int length = 1; length <= max_length; ++length) {
    code *= 2;
    m_first_codes[length] = code;
    m_first_lines[length] = line;
    for (; line < m_lines.size() && m_lines[line].prefix_length == length; ++line) ++code;
  }
  // Lets Decode count the lines of the greatest length like those of the others.
  m_first_lines[max_length + 1] = line;
}

namespace {

std::vector<HuffmanTable::Line> ReadLines(std::span<const std::uint8_t> segment) {
  FaxBits bits(segment);
  // Each read takes at least one bit, so the check also keeps a wide range of values from adding
  // lines long after the data end.
  const auto read = [&bits](int count) {
    FLX_CHECK(!bits.AtEnd(), "Bad JBIG2 code table");
    const std::uint32_t value = bits.Peek(count);
    bits.Skip(count);
    return value;
  };
  const std::uint32_t flags = read(8);
  const int prefix_bits = static_cast<int>(flags >> 1 & 7) + 1;
  const int range_bits = static_cast<int>(flags >> 4 & 7) + 1;
  const std::int64_t low = static_cast<std::int32_t>(read(32));
  const std::int64_t high = static_cast<std::int32_t>(read(32));
  const auto read_prefix = [&] { return static_cast<std::uint8_t>(read(prefix_bits)); };

  std::vector<HuffmanTable::Line> lines;
  std::int64_t first = low;
  while (first < high) {
    const std::uint8_t prefix_length = read_prefix();
    const auto range_length = static_cast<std::uint8_t>(read(range_bits));
    // Checked before the shift below, as the field can have 8 bits and hold up to 255.
    FLX_CHECK(range_length <= 32, "Bad JBIG2 code table");
    lines.push_back({prefix_length, range_length, first});
    // Ranges adjoin: one that starts at 0 with range length 4 covers 0 to 15, and the next starts
    // at 16. The last may reach beyond high, and the open upper range then starts after it.
    first += std::int64_t{1} << range_length;
  }
  // The lower range counts down from low - 1. These lines follow in the order of their prefix
  // lengths in the segment, which also decides between codes of equal length.
  lines.push_back({read_prefix(), 32, low - 1, HuffmanTable::e_lower_range});
  lines.push_back({read_prefix(), 32, first});
  if (flags & 1) lines.push_back({read_prefix(), 0, 0, HuffmanTable::e_out_of_band});
  return lines;
}

// Each line has a prefix length, a range length and the first value. Don't sort them by value or
// length: the order within a length determines the codes. Numbers outside 1 to 14 get the last
// table.
std::vector<HuffmanTable::Line> StandardLines(int number) {
  constexpr auto lower = HuffmanTable::e_lower_range;
  constexpr auto end = HuffmanTable::e_out_of_band;
  switch (number) {
    case 1:
      return {{1, 4, 0}, {2, 8, 16}, {3, 16, 272}, {3, 32, 65808}};
    case 2:
      return {{1, 0, 0}, {2, 0, 1}, {3, 0, 2}, {4, 3, 3}, {5, 6, 11}, {6, 32, 75}, {6, 0, 0, end}};
    case 3:
      return {{8, 8, -256},         {1, 0, 0},   {2, 0, 1},     {3, 0, 2}, {4, 3, 3}, {5, 6, 11},
              {8, 32, -257, lower}, {7, 32, 75}, {6, 0, 0, end}};
    case 4:
      return {{1, 0, 1}, {2, 0, 2}, {3, 0, 3}, {4, 3, 4}, {5, 6, 12}, {5, 32, 76}};
    case 5:
      return {{7, 8, -255},         {1, 0, 1},  {2, 0, 2}, {3, 0, 3}, {4, 3, 4}, {5, 6, 12},
              {7, 32, -256, lower}, {6, 32, 76}};
    case 6:
      return {{5, 10, -2048},        {4, 9, -1024}, {4, 8, -512}, {4, 7, -256}, {5, 6, -128}, {5, 5, -64},
              {4, 5, -32},           {2, 7, 0},     {3, 7, 128},  {3, 8, 256},  {4, 9, 512},  {4, 10, 1024},
              {6, 32, -2049, lower}, {6, 32, 2048}};
    case 7:
      return {{4, 9, -1024}, {3, 8, -512},          {4, 7, -256}, {5, 6, -128},
              {5, 5, -64},   {4, 5, -32},           {4, 5, 0},    {5, 5, 32},
              {5, 6, 64},    {4, 7, 128},           {3, 8, 256},  {3, 9, 512},
              {3, 10, 1024}, {5, 32, -1025, lower}, {5, 32, 2048}};
    case 8:
      return {{8, 3, -15},         {9, 1, -7},    {8, 1, -5},    {9, 0, -3},  {7, 0, -2},  {4, 0, -1},
              {2, 1, 0},           {5, 0, 2},     {6, 0, 3},     {3, 4, 4},   {6, 1, 20},  {4, 4, 22},
              {4, 5, 38},          {5, 6, 70},    {5, 7, 134},   {6, 7, 262}, {7, 8, 390}, {6, 10, 646},
              {9, 32, -16, lower}, {9, 32, 1670}, {2, 0, 0, end}};
    case 9:
      return {{8, 4, -31},   {9, 2, -15},         {8, 2, -11},   {9, 1, -7},    {7, 1, -5},  {4, 1, -3},
              {3, 1, -1},    {3, 1, 1},           {5, 1, 3},     {6, 1, 5},     {3, 5, 7},   {6, 2, 39},
              {4, 5, 43},    {4, 6, 75},          {5, 7, 139},   {5, 8, 267},   {6, 8, 523}, {7, 9, 779},
              {6, 11, 1291}, {9, 32, -32, lower}, {9, 32, 3339}, {2, 0, 0, end}};
    case 10:
      return {{7, 4, -21},         {8, 0, -5},    {7, 0, -4},    {5, 0, -3},  {2, 2, -2},    {5, 0, 2},
              {6, 0, 3},           {7, 0, 4},     {8, 0, 5},     {2, 6, 6},   {5, 5, 70},    {6, 5, 102},
              {6, 6, 134},         {6, 7, 198},   {6, 8, 326},   {6, 9, 582}, {6, 10, 1094}, {7, 11, 2118},
              {8, 32, -22, lower}, {8, 32, 4166}, {2, 0, 0, end}};
    case 11:
      return {{1, 0, 1},  {2, 1, 2},  {4, 0, 4},  {4, 1, 5},  {5, 1, 7},  {5, 2, 9},   {6, 2, 13},
              {7, 2, 17}, {7, 3, 21}, {7, 4, 29}, {7, 5, 45}, {7, 6, 77}, {7, 32, 141}};
    case 12:
      return {{1, 0, 1},  {2, 0, 2},  {3, 1, 3},  {5, 0, 5},  {5, 1, 6},  {6, 1, 8},  {7, 0, 10},
              {7, 1, 11}, {7, 2, 13}, {7, 3, 17}, {7, 4, 25}, {8, 5, 41}, {8, 32, 73}};
    case 13:
      return {{1, 0, 1},  {3, 0, 2},  {4, 0, 3},  {5, 0, 4},  {4, 1, 5},  {3, 3, 7},   {6, 1, 15},
              {6, 2, 17}, {6, 3, 21}, {6, 4, 29}, {6, 5, 45}, {7, 6, 77}, {7, 32, 141}};
    case 14:
      return {{3, 0, -2}, {3, 0, -1}, {1, 0, 0}, {3, 0, 1}, {3, 0, 2}};
    default:
      return {{7, 4, -24}, {6, 2, -8}, {5, 1, -4}, {4, 0, -2}, {3, 0, -1},          {1, 0, 0},  {3, 0, 1},
              {4, 0, 2},   {5, 1, 3},  {6, 2, 5},  {7, 4, 9},  {7, 32, -25, lower}, {7, 32, 25}};
  }
}

}  // namespace

// Passes through the other constructor, so tables from a file get the same checks and code
// assignment as the standard ones.
HuffmanTable::HuffmanTable(std::span<const std::uint8_t> segment) : HuffmanTable(ReadLines(segment)) {}

// Builds a new table on each call.
std::shared_ptr<const HuffmanTable> HuffmanTable::Standard(int number) {
  return std::make_shared<HuffmanTable>(StandardLines(number));
}

// Tries the lengths from the shortest. With standard table 1, the bits 110 fail as 1 at length 1
// and as 11 at length 2, then match the first code of length 3. Its line starts at 272 and has 16
// more bits; if they hold 5, the result is 277.
std::optional<std::int64_t> HuffmanTable::Decode(FaxBits& bits) const {
  FLX_CHECK(!bits.AtEnd(), "The JBIG2 data end early");
  const std::uint64_t next = bits.Peek(max_length);
  for (int length = 1; length <= max_length; ++length) {
    // A prefix below the first code wraps around to a huge index, so the one comparison rejects
    // both sides.
    const std::uint64_t index = (next >> (max_length - length)) - m_first_codes[length];
    if (index >= m_first_lines[length + 1] - m_first_lines[length]) continue;
    bits.Skip(length);
    const Line& line = m_lines[m_first_lines[length] + index];
    if (line.kind == e_out_of_band) return std::nullopt;
    if (line.range_length == 0) return line.first;
    const std::int64_t offset = bits.Peek(line.range_length);
    bits.Skip(line.range_length);
    // In a lower range the offset leads away from zero: from -257, an offset of 3 gives -260.
    return line.kind == e_lower_range ? line.first - offset : line.first + offset;
  }
  // Reached when the table leaves some codes unassigned and the data contain one.
  FLX_CHECK(false, "Bad JBIG2 code");
}

Coder::Coder(std::span<const std::uint8_t> data, bool huffman)
    : m_huffman(huffman), m_arithmetic(data), m_bits(data) {}

// With prefix codes the number's table must be set; otherwise only its contexts are used, and they
// adapt with each number.
std::optional<std::int64_t> Coder::ReadOptional(Number& number) {
  return m_huffman ? number.table->Decode(m_bits) : ReadArithmetic(number.contexts);
}

// For places where a list can't end: the end mark is an error here.
std::int64_t Coder::Read(Number& number) {
  const std::optional<std::int64_t> value = ReadOptional(number);
  FLX_CHECK(value, "Bad JBIG2 number");
  return *value;
}

// T.88, Annex A: a sign, a prefix that tells the number of bits, and these. The contexts are the bits so far.
std::optional<std::int64_t> Coder::ReadArithmetic(std::array<std::uint8_t, 512>& contexts) {
  FLX_CHECK(!m_arithmetic.IsPastEnd(), "The JBIG2 data end early");
  std::uint32_t before = 1;
  const auto read = [&] {
    const std::uint32_t bit = m_arithmetic.Decode(contexts[before]);
    before = GetNextNumberContext(before, bit);
    return bit;
  };
  const bool negative = read() != 0;
  int range = 0;
  while (range < 5 && read() != 0) ++range;
  std::int64_t value = 0;
  for (int i = 0; i < s_number_ranges[range].bits; ++i) value = value << 1 | read();
  value += s_number_ranges[range].first;
  if (!negative) return value;
  // A negative zero is no number but the mark for the end of a list.
  if (value == 0) return std::nullopt;
  return -value;
}

// The leading 1 keeps prefixes of different lengths in separate contexts, so these need
// 2^bit_count entries, and bit_count must stay below 32. The bits 101 use contexts 1, 3 and 6 and
// make 13; taking away 8 leaves 5.
std::uint32_t Coder::ReadSymbol(Contexts& contexts, int bit_count) {
  if (m_huffman) return bit_count == 0 ? 0 : ReadBits(bit_count);
  std::uint32_t value = 1;
  for (int i = 0; i < bit_count; ++i) value = value << 1 | m_arithmetic.Decode(contexts[value]);
  return value - (std::uint32_t{1} << bit_count);
}

std::uint32_t Coder::ReadBits(int count) {
  const std::uint32_t value = m_bits.Peek(count);
  m_bits.Skip(count);
  return value;
}

std::span<const std::uint8_t> Coder::TakeBytes(std::int64_t size) { return m_bits.Take(size); }

// Moves to a byte boundary before it takes the start from mp_cursor. A negative size gives an
// empty span. The result is a view, not a copy, so the bytes must outlive it.
std::span<const std::uint8_t> Coder::ByteBits::Take(std::int64_t size) {
  SkipToByte();
  Unread();
  const std::uint8_t* first = mp_cursor;
  mp_cursor += std::clamp<std::int64_t>(size, 0, mp_end - mp_cursor);
  return {first, mp_cursor};
}

}  // namespace flx::Filters::JBIG2
