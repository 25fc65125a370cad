/*
 * Looks up fax codes in tables built at compile time, turns them into a rising list of colour
 * changes, and packs that list into pixels as a separate step. FaxBits supplies the bits: a code
 * is peeked at first and skipped once it is accepted. DecodeRow makes the previous list the
 * reference and fills a new one, so rows must be decoded in their order, and WriteRow draws the
 * latest list. The decoding steps share the position and the number of changes, whose lowest bit
 * tells the current colour.
 */
#include "Filters/Bilevel/FaxRowDecoder.h"

#include <algorithm>
#include <array>
#include <utility>

namespace flx::Filters {

namespace {

enum State : std::uint8_t {
  e_none,
  e_pass,
  e_horizontal,
  e_vertical,
  e_extension,
  e_eol,
  e_terminating,
  e_make_up,
};

// The width is that of the code itself, which may be shorter than the bits used as the index, so
// only that many bits are skipped.
struct Entry {
  State state = e_none;
  std::uint8_t width = 0;
  std::int16_t param = 0;  // Run length, or the offset of a vertical mode.
};

// The width belongs to the code because leading zeros count: {0x07, 4} is 0111, a white run of 2,
// but {0x07, 6} is 000111, a white run of 1.
struct Code {
  std::uint16_t bits;
  std::uint8_t width;
};

// Each width is that of the longest code in its table, so a single lookup finds any code.
constexpr int s_mode_width = 7;
constexpr int s_white_width = 12;
constexpr int s_black_width = 13;

// The codes of the runs 0 to 63.
constexpr Code s_white_terminating[] = {
    {0x35, 8}, {0x07, 6}, {0x07, 4}, {0x08, 4}, {0x0B, 4}, {0x0C, 4}, {0x0E, 4}, {0x0F, 4},
    {0x13, 5}, {0x14, 5}, {0x07, 5}, {0x08, 5}, {0x08, 6}, {0x03, 6}, {0x34, 6}, {0x35, 6},
    {0x2A, 6}, {0x2B, 6}, {0x27, 7}, {0x0C, 7}, {0x08, 7}, {0x17, 7}, {0x03, 7}, {0x04, 7},
    {0x28, 7}, {0x2B, 7}, {0x13, 7}, {0x24, 7}, {0x18, 7}, {0x02, 8}, {0x03, 8}, {0x1A, 8},
    {0x1B, 8}, {0x12, 8}, {0x13, 8}, {0x14, 8}, {0x15, 8}, {0x16, 8}, {0x17, 8}, {0x28, 8},
    {0x29, 8}, {0x2A, 8}, {0x2B, 8}, {0x2C, 8}, {0x2D, 8}, {0x04, 8}, {0x05, 8}, {0x0A, 8},
    {0x0B, 8}, {0x52, 8}, {0x53, 8}, {0x54, 8}, {0x55, 8}, {0x24, 8}, {0x25, 8}, {0x58, 8},
    {0x59, 8}, {0x5A, 8}, {0x5B, 8}, {0x4A, 8}, {0x4B, 8}, {0x32, 8}, {0x33, 8}, {0x34, 8},
};
constexpr Code s_black_terminating[] = {
    {0x37, 10}, {0x02, 3},  {0x03, 2},  {0x02, 2},  {0x03, 3},  {0x03, 4},  {0x02, 4},  {0x03, 5},
    {0x05, 6},  {0x04, 6},  {0x04, 7},  {0x05, 7},  {0x07, 7},  {0x04, 8},  {0x07, 8},  {0x18, 9},
    {0x17, 10}, {0x18, 10}, {0x08, 10}, {0x67, 11}, {0x68, 11}, {0x6C, 11}, {0x37, 11}, {0x28, 11},
    {0x17, 11}, {0x18, 11}, {0xCA, 12}, {0xCB, 12}, {0xCC, 12}, {0xCD, 12}, {0x68, 12}, {0x69, 12},
    {0x6A, 12}, {0x6B, 12}, {0xD2, 12}, {0xD3, 12}, {0xD4, 12}, {0xD5, 12}, {0xD6, 12}, {0xD7, 12},
    {0x6C, 12}, {0x6D, 12}, {0xDA, 12}, {0xDB, 12}, {0x54, 12}, {0x55, 12}, {0x56, 12}, {0x57, 12},
    {0x64, 12}, {0x65, 12}, {0x52, 12}, {0x53, 12}, {0x24, 12}, {0x37, 12}, {0x38, 12}, {0x27, 12},
    {0x28, 12}, {0x58, 12}, {0x59, 12}, {0x2B, 12}, {0x2C, 12}, {0x5A, 12}, {0x66, 12}, {0x67, 12},
};
// The codes of the runs 64, 128 and so on to 1728.
constexpr Code s_white_make_up[] = {
    {0x1B, 5}, {0x12, 5}, {0x17, 6}, {0x37, 7}, {0x36, 8}, {0x37, 8}, {0x64, 8}, {0x65, 8}, {0x68, 8},
    {0x67, 8}, {0xCC, 9}, {0xCD, 9}, {0xD2, 9}, {0xD3, 9}, {0xD4, 9}, {0xD5, 9}, {0xD6, 9}, {0xD7, 9},
    {0xD8, 9}, {0xD9, 9}, {0xDA, 9}, {0xDB, 9}, {0x98, 9}, {0x99, 9}, {0x9A, 9}, {0x18, 6}, {0x9B, 9},
};
constexpr Code s_black_make_up[] = {
    {0x0F, 10}, {0xC8, 12}, {0xC9, 12}, {0x5B, 12}, {0x33, 12}, {0x34, 12}, {0x35, 12},
    {0x6C, 13}, {0x6D, 13}, {0x4A, 13}, {0x4B, 13}, {0x4C, 13}, {0x4D, 13}, {0x72, 13},
    {0x73, 13}, {0x74, 13}, {0x75, 13}, {0x76, 13}, {0x77, 13}, {0x52, 13}, {0x53, 13},
    {0x54, 13}, {0x55, 13}, {0x5A, 13}, {0x5B, 13}, {0x64, 13}, {0x65, 13},
};
// The codes of the runs 1792, 1856 and so on to 2560, in either colour.
constexpr Code s_common_make_up[] = {
    {0x08, 11}, {0x0C, 11}, {0x0D, 11}, {0x12, 12}, {0x13, 12}, {0x14, 12}, {0x15, 12},
    {0x16, 12}, {0x17, 12}, {0x1C, 12}, {0x1D, 12}, {0x1E, 12}, {0x1F, 12},
};

template <int Width>
using Table = std::array<Entry, std::size_t{1} << Width>;

// Fills each index that begins with the code, whatever bits follow it. In a table of width 7, {1,
// 3} leaves 4 spare bits and takes the indexes 16 to 31. The code must not be wider than the
// table.
template <int Width>
constexpr void Enter(Table<Width>& table, Code code, State state, int param) {
  const int spare = Width - code.width;
  for (int i = 0; i < 1 << spare; ++i)
    table[(code.bits << spare) + i] = {state, code.width, static_cast<std::int16_t>(param)};
}

// The number given with a vertical mode is the distance from b1 to the new change, negative to the
// left.
constexpr Table<s_mode_width> MakeModeTable() {
  Table<s_mode_width> table;
  Enter<s_mode_width>(table, {1, 4}, e_pass, 0);
  Enter<s_mode_width>(table, {1, 3}, e_horizontal, 0);
  Enter<s_mode_width>(table, {1, 1}, e_vertical, 0);
  Enter<s_mode_width>(table, {3, 3}, e_vertical, 1);
  Enter<s_mode_width>(table, {3, 6}, e_vertical, 2);
  Enter<s_mode_width>(table, {3, 7}, e_vertical, 3);
  Enter<s_mode_width>(table, {2, 3}, e_vertical, -1);
  Enter<s_mode_width>(table, {2, 6}, e_vertical, -2);
  Enter<s_mode_width>(table, {2, 7}, e_vertical, -3);
  Enter<s_mode_width>(table, {1, 7}, e_extension, 0);
  Enter<s_mode_width>(table, {0, 7}, e_eol, 0);
  return table;
}

template <int Width>
constexpr Table<Width> MakeRunTable(std::span<const Code> terminating, std::span<const Code> make_up) {
  Table<Width> table;
  // Runs on through all three loops, so their order matters: it is 64 after the terminating codes
  // and 1792 after the 27 make-up codes of the colour.
  int run = 0;
  for (const Code code : terminating) Enter<Width>(table, code, e_terminating, run++);
  for (const Code code : make_up) Enter<Width>(table, code, e_make_up, run), run += 64;
  for (const Code code : s_common_make_up) Enter<Width>(table, code, e_make_up, run), run += 64;
  Enter<Width>(table, {0, 11}, e_eol, 0);
  return table;
}

constexpr auto s_mode_table = MakeModeTable();
constexpr auto s_white_table = MakeRunTable<s_white_width>(s_white_terminating, s_white_make_up);
constexpr auto s_black_table = MakeRunTable<s_black_width>(s_black_terminating, s_black_make_up);

// What ReadRun returns in place of a run.
constexpr std::int32_t s_run_is_eol = -1;
// Both values are negative, so ReadRuns can tell them from a run with one comparison.
constexpr std::int32_t s_run_is_bad = -2;

// How far the search for a change may look past either end of a list.
constexpr std::int32_t s_pixels_before = 2;
// The -1 entries in front serve end[-1] and b1[-2]; the entries behind hold the width and serve
// b1[1] and the steps by two, so those loops need no check of an index.
constexpr std::int32_t s_pixels_after = 4;

}  // namespace

std::size_t FaxBits::Unread() {
  // Padding isn't data and can't be handed back. The difference is negative once some of the
  // padding has been skipped.
  const std::int64_t used_ahead = std::max<std::int64_t>(m_held - m_padding, 0);
  // Only whole bytes go back: of 21 bits held, 2 bytes return and 5 bits stay. Bytes from an
  // earlier window can't return either and remain in m_bits.
  const std::int64_t bytes = std::min<std::int64_t>(used_ahead / 8, mp_cursor - mp_begin);
  mp_cursor -= bytes;
  m_held = used_ahead - 8 * bytes;
  m_padding = 0;
  // Refilling combines new bytes by OR, so the places below the held bits are cleared. Zero is a
  // case of its own because a shift by 64 is undefined.
  m_bits = m_held == 0 ? 0 : m_bits & ~std::uint64_t{0} << (64 - m_held);
  return static_cast<std::size_t>(mp_cursor - mp_begin);
}

void FaxBits::RefillByBytes() {
  while (m_held <= 56) {
    if (mp_cursor == mp_end && !NextWindow()) {
      // Adding whole bytes keeps m_held % 8 as it was, which SkipToByte relies on. With 13 bits
      // held, 48 are added.
      const std::int64_t added = (64 - m_held) & ~7;
      m_held += added;
      m_padding += added;
      return;
    }
    // Puts the byte right below the held bits: with 13 held it is shifted by 43.
    m_bits |= static_cast<std::uint64_t>(*mp_cursor++) << (56 - m_held);
    m_held += 8;
  }
}

// The lists have room for a change at each pixel. The extra word takes the mark that WriteRow may
// set at the width itself: with 128 columns that is bit 128, in the third word.
FaxRowDecoder::FaxRowDecoder(FaxBits& bits, std::int32_t columns)
    : m_bits(bits),
      m_columns(columns),
      m_changes(s_pixels_before + static_cast<std::size_t>(columns) + s_pixels_after, columns),
      m_words(static_cast<std::size_t>(columns) / 64 + 1) {
  std::fill_n(m_changes.begin(), s_pixels_before, -1);
  // The lists swap roles with each row, so both need the -1 entries in front. A list without
  // changes is also the white row that the first one refers to.
  m_reference = m_changes;
}

FaxRowDecoder::Outcome FaxRowDecoder::DecodeRow(bool two_dimensional) {
  std::swap(m_changes, m_reference);
  m_change_count = 0;
  m_position = 0;
  Outcome outcome = two_dimensional ? DecodeTwoDimensional() : DecodeOneDimensional();
  if (outcome == e_complete && m_position != m_columns) outcome = e_wrong_length;
  // Closes the list with the width, for damaged rows too, because the next row searches it as its
  // reference.
  std::fill_n(m_changes.begin() + s_pixels_before + m_change_count, s_pixels_after, m_columns);
  return outcome;
}

void FaxRowDecoder::ChangeColour(std::int32_t position) {
  // The right edge isn't a change. A black run that reaches it leaves the count odd, and WriteRow
  // closes it.
  if (position >= m_columns) return;
  std::int32_t* end = &m_changes[s_pixels_before + m_change_count];
  // A run of no length joins its neighbours.
  if (end[-1] == position) {
    // Removing a change flips the colour just as adding one does. After changes at 0 and 3, a
    // white run of 0 takes the 3 away and the black run goes on.
    --m_change_count;
  } else {
    *end = position;
    ++m_change_count;
  }
}

std::int32_t FaxRowDecoder::ReadRun(bool black) {
  std::int32_t run = 0;
  for (;;) {
    const Entry entry =
        black ? s_black_table[m_bits.Peek(s_black_width)] : s_white_table[m_bits.Peek(s_white_width)];
    // The code stays unread. The zeros past the end of the data land here too, which ends the
    // loop.
    if (entry.state == e_eol) return s_run_is_eol;
    if (entry.state == e_none) return s_run_is_bad;
    m_bits.Skip(entry.width);
    // The limit keeps a long chain of make-up codes from overflowing, yet still lets the run pass
    // the edge, so that the row counts as too long.
    run = std::min(run + entry.param, m_columns + 1);
    if (entry.state == e_terminating) return run;
  }
}

// Reads runs of alternating colours. A damaged row stays white from there on.
FaxRowDecoder::Outcome FaxRowDecoder::ReadRuns(int count) {
  // The colour alternates in a local variable, since ChangeColour records nothing at or past the
  // edge and IsBlack would then stay the same.
  for (bool black = IsBlack(); count > 0; --count, black = !black) {
    const std::int32_t run = ReadRun(black);
    if (run < 0) {
      if (black) ChangeColour(m_position);
      return run == s_run_is_eol ? e_end_of_line : e_bad_code;
    }
    m_position += run;
    ChangeColour(m_position);
  }
  return e_complete;
}

// Reads one run at a time, so that no code is read once the row is full.
FaxRowDecoder::Outcome FaxRowDecoder::DecodeOneDimensional() {
  Outcome outcome = e_complete;
  while (outcome == e_complete && m_position < m_columns) outcome = ReadRuns(1);
  return outcome;
}

// Follows the standard's a0, where decoding stands (m_position), and b1, the next change of the reference row
// to the opposite colour.
FaxRowDecoder::Outcome FaxRowDecoder::DecodeTwoDimensional() {
  const std::int32_t* b1 = &m_reference[s_pixels_before];
  while (m_position < m_columns) {
    b1 = DecodeVerticals(b1);
    if (!b1) return e_negative_run;
    if (m_position >= m_columns) break;
    const Entry entry = s_mode_table[m_bits.Peek(s_mode_width)];
    if (entry.state == e_eol || entry.state == e_extension) return e_end_of_line;
    if (entry.state == e_none) {
      if (IsBlack()) ChangeColour(m_position);
      return e_bad_code;
    }
    // DecodeVerticals stopped here only because its bits ran short; the next round fetches more.
    if (entry.state == e_vertical) continue;
    m_bits.Skip(entry.width);
    if (entry.state == e_pass) {
      // A pass moves on to the end of the reference run without a change of colour, so nothing is
      // recorded. With reference changes at 10 and 14 the position becomes 14.
      m_position = b1[1];
    } else if (const Outcome outcome = ReadRuns(2); outcome != e_complete) {
      return outcome;
    }
    while (*b1 <= m_position && *b1 < m_columns) b1 += 2;
  }
  return e_complete;
}

// Most codes of a page are vertical ones, so they get a loop that keeps everything in registers. Returns the
// new b1; null when a run would be negative.
const std::int32_t* FaxRowDecoder::DecodeVerticals(const std::int32_t* b1) {
  const std::uint64_t bits = m_bits.PeekAll();
  const std::int32_t columns = m_columns;
  std::int32_t* const first = &m_changes[s_pixels_before];
  std::int32_t* end = first + m_change_count;
  std::int32_t a0 = m_position;
  int used = 0;
  // PeekAll promises 56 bits, so a whole code of 7 must still fit behind those used.
  while (used <= 56 - s_mode_width) {
    const Entry entry = s_mode_table[bits << used >> (64 - s_mode_width)];
    if (entry.state != e_vertical) break;
    const std::int32_t a1 = *b1 + entry.param;
    if (a1 < a0) return nullptr;
    used += entry.width;
    a0 = a1;
    if (a1 >= columns) break;
    if (end[-1] == a1) [[unlikely]] {
      --end;
    } else {
      *end++ = a1;
    }
    // The colour has changed, so b1 moves to a neighbour of the other kind, then by twos to the
    // first such change right of a0. With reference changes 10, 12, 14, 20 and a1 = 14 - 3 = 11,
    // it steps to 20 and back to 12.
    ++b1;
    while (b1[-2] > a0) b1 -= 2;
    while (*b1 <= a0 && *b1 < columns) b1 += 2;
  }
  // The members are brought up to date only here, so a null return leaves them as they were.
  m_bits.Skip(used);
  m_change_count = static_cast<std::int32_t>(end - first);
  m_position = a0;
  return b1;
}

// Marks the changes first; then each bit is the sum of all marks up to it.
void FaxRowDecoder::WriteRow(std::uint8_t* row, bool black_is_1) {
  const auto mark = [this](std::int32_t position) {
    // The leftmost pixel is the top bit: position 70 is bit 57 of word 1.
    m_words[position >> 6] ^= std::uint64_t{1} << (~position & 63);
  };
  const std::int32_t* change = &m_changes[s_pixels_before];
  std::for_each(change, change + m_change_count, mark);
  // Ends a black run at the width, which keeps the spare bits white.
  if (IsBlack()) mark(m_columns);

  std::uint64_t before = black_is_1 ? 0 : ~std::uint64_t{0};
  std::size_t rest = (static_cast<std::size_t>(m_columns) + 7) / 8;
  for (std::uint64_t& marks : m_words) {
    // Taking the marks out leaves zeros for the next row.
    std::uint64_t word = std::exchange(marks, 0);
    if (word != 0) {
      // Each step doubles the reach of the sum, so six steps cover 64 bits. Marks at 2 and 5 set
      // the pixels 2 to 4.
      for (int distance = 1; distance < 64; distance *= 2) word ^= word >> distance;
    }
    word ^= before;
    // The last pixel decides how the next word starts: 1 becomes all ones, which inverts that
    // word, and 0 stays 0.
    before = 0 - (word & 1);
    word = BigEndian(word);
    // The last word may be written in part or not at all: 100 columns take 8 + 5 bytes, 128 take 8
    // + 8 + 0.
    const std::size_t size = std::min(rest, sizeof word);
    std::memcpy(row, &word, size);
    row += size;
    rest -= size;
  }
}

}  // namespace flx::Filters
