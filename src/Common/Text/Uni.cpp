/*
 * Converts text between UTF-8, UTF-16 and UTF-32, in the machine's byte order or swapped. The
 * single-character functions hold the rules for malformed input and report 0 for a lack of input
 * or room. Convert builds on them through three small encoding structs: it copies runs of plain
 * units directly, using SSE2 blocks between UTF-8 and UTF-16, and hands the other characters to
 * the single-character functions. The exported stretch converters are instances of Convert, and
 * the whole-text functions drive them through ConvertAll, which grows the output string. No state
 * is kept between calls.
 */
#include "Common/Text/Uni.h"

#include <emmintrin.h>

#include <algorithm>
#include <bit>

#include "Common/Exception.h"

namespace flx::Uni {
namespace {

using UInt8 = std::uint8_t;

// The shift happens in int, and the cast drops what moved above 16 bits: 0x20AC gives 0x20AC00 |
// 0x20, which is cut to 0xAC20.
constexpr char16_t SwapBytes(char16_t unit) { return static_cast<char16_t>(unit << 8 | unit >> 8); }
constexpr char32_t SwapBytes(char32_t unit) { return __builtin_bswap32(unit); }

// The mask clears the low 11 bits, which leaves 0xD800 for exactly U+D800 to U+DFFF. The upper
// bits stay in the comparison, so U+1D800 isn't taken for a surrogate.
constexpr bool IsSurrogate(char32_t cp) { return (cp & 0xFFFFF800) == 0xD800; }

}  // namespace

// Picks the length from the size of the code point, then spreads its bits over a lead byte and
// continuation bytes of six bits each. U+20AC takes three: 0xE0 | 2, 0x80 | 2 and 0x80 | 0x2C, so
// E2 82 AC. A code point below U+0080 would come out as an overlong pair, so callers handle ASCII
// first. Bad code points throw whatever the capacity is, and nothing is written when the bytes
// don't fit.
std::size_t CodePoint_to_UTF8_Multi(char32_t cpIn, std::uint8_t* output, std::size_t capacity) {
  FLX_CHECK(cpIn <= 0x10FFFF, "UTF32 codepoint is out of range");
  FLX_CHECK(!((0xD800 <= cpIn) && (cpIn <= 0xDFFF)), "Bad UTF32 codepoint");
  const auto continuation = [cpIn](int shift) { return static_cast<UInt8>(0x80 | (cpIn >> shift & 0x3F)); };
  if (cpIn < 0x800) {
    if (capacity < 2) return 0;
    output[0] = static_cast<UInt8>(0xC0 | cpIn >> 6);
    output[1] = continuation(0);
    return 2;
  }
  if (cpIn < 0x10000) {
    if (capacity < 3) return 0;
    output[0] = static_cast<UInt8>(0xE0 | cpIn >> 12);
    output[1] = continuation(6);
    output[2] = continuation(0);
    return 3;
  }
  if (capacity < 4) return 0;
  output[0] = static_cast<UInt8>(0xF0 | cpIn >> 18);
  output[1] = continuation(12);
  output[2] = continuation(6);
  output[3] = continuation(0);
  return 4;
}

// The leading one bits of the first byte give the length. For E2 82 AC that is 3, the lead byte
// leaves 2, and the following bytes turn it into 0x82 and then 0x20AC. When this returns 0 for a
// character cut short, cp holds only the part read so far.
std::size_t CodePoint_from_UTF8_Multi(const std::uint8_t* input, std::size_t count, char32_t& cp) {
  if (count == 0) return 0;
  const int bytesNeeded = std::countl_one(*input);
  // An ASCII byte counts 0 ones and a stray continuation byte 1, so both are refused here, as are
  // lead bytes from F8 on.
  FLX_CHECK(!((bytesNeeded < 2) || (bytesNeeded > 4)), "Invalid UTF8 sequence length");
  cp = *input & (0x7F >> bytesNeeded);
  // The bytes that are there get checked even when some are missing, so a broken sequence at the
  // end throws instead of being reported as merely cut short.
  const std::size_t available = std::min<std::size_t>(bytesNeeded, count);
  for (std::size_t i = 1; i < available; ++i) {
    const UInt8 inUnit = input[i];
    FLX_CHECK(!( (inUnit & UInt8(0xC0)) != UInt8(0x80) ), "Invalid UTF8 data");
    cp = cp << 6 | (inUnit & 0x3F);
  }
  if (available < static_cast<std::size_t>(bytesNeeded)) return 0;
  FLX_CHECK(!((0xD800 <= cp) && (cp <= 0xDFFF)), "Bad UTF8 code point");
  // A four-byte form has room for values up to 0x1FFFFF; F4 90 80 80, for example, gives 0x110000
  // and is refused.
  FLX_CHECK(cp <= 0x10FFFF, "UTF8 codepoint is out of range");
  return available;
}

// Needs a code point above U+FFFF, as the subtraction would wrap for a smaller one. U+1F600 less
// 0x10000 is 0xF600; its upper ten bits, 0x3D, give D83D and its lower ten, 0x200, give DE00.
std::size_t CodePoint_to_UTF16Nat_Surrogate(char32_t cpIn, char16_t* output, std::size_t capacity) {
  FLX_CHECK(cpIn <= 0x10FFFF, "UTF32 codepoint is out of range");
  if (capacity < 2) return 0;
  output[0] = static_cast<char16_t>(0xD800 | (cpIn - 0x10000) >> 10);
  // Subtracting 0x10000 wouldn't change the low ten bits, so they come straight from the code
  // point.
  output[1] = static_cast<char16_t>(0xDC00 | (cpIn & 0x3FF));
  return 2;
}

// Swaps the bytes within each half, but the high surrogate still comes first: U+1F600 is stored as
// 3DD8 00DE.
std::size_t CodePoint_to_UTF16Swp_Surrogate(char32_t cpIn, char16_t* output, std::size_t capacity) {
  FLX_CHECK(cpIn <= 0x10FFFF, "Bad UTF32 - out of range");
  if (capacity < 2) return 0;
  output[0] = SwapBytes(static_cast<char16_t>(0xD800 | (cpIn - 0x10000) >> 10));
  output[1] = SwapBytes(static_cast<char16_t>(0xDC00 | (cpIn & 0x3FF)));
  return 2;
}

// Reads text[0] unasked, so the text must not be empty. Both halves are tested before decoding
// because CodePoint_from_UTF16Nat throws on a mismatched pair, while here a lone half must come
// back as it is.
char32_t GetFirstCharacter(std::u16string_view text) {
  char32_t cp = text[0];
  if (text.size() > 1 && (text[0] & 0xFC00) == 0xD800 && (text[1] & 0xFC00) == 0xDC00)
    CodePoint_from_UTF16Nat(text.data(), text.size(), cp);
  return cp;
}

// The view moves on only when a character is returned. After an empty result, a caller can thus
// tell the end from a cut-off character by whether the view is empty. Malformed bytes throw and
// leave the view where it was.
std::optional<char32_t> TakeUTF8(std::string_view& text) {
  if (text.empty()) return std::nullopt;
  const auto* const bytes = reinterpret_cast<const std::uint8_t*>(text.data());
  char32_t cp = bytes[0];
  const std::size_t length = cp < 0x80 ? 1 : CodePoint_from_UTF8_Multi(bytes, text.size(), cp);
  if (length == 0) return std::nullopt;
  text.remove_prefix(length);
  return cp;
}

void AppendUTF8(char32_t character, std::string& text) {
  if (character < 0x80) {
    text += static_cast<char>(character);
    return;
  }
  // Four bytes hold the longest form, so the call below can't run out of room; a bad code point
  // throws before the text is changed.
  std::uint8_t bytes[4];
  const std::size_t size = CodePoint_to_UTF8_Multi(character, bytes, sizeof bytes);
  text.append(reinterpret_cast<const char*>(bytes), size);
}

// Values above U+10FFFF aren't tested here but in the surrogate function, which receives
// everything above U+FFFF.
std::size_t CodePoint_to_UTF16Nat(char32_t cpIn, char16_t* output, std::size_t capacity) {
  if (IsSurrogate(cpIn)) FLX_CHECK(false, "Bad UTF32 - surrogate code point");
  if (cpIn > 0xFFFF) return CodePoint_to_UTF16Nat_Surrogate(cpIn, output, capacity);
  if (capacity == 0) return 0;
  *output = static_cast<char16_t>(cpIn);
  return 1;
}

std::size_t CodePoint_to_UTF16Swp(char32_t cpIn, char16_t* output, std::size_t capacity) {
  if (IsSurrogate(cpIn)) FLX_CHECK(false, "Bad UTF32 - surrogate code point");
  if (cpIn > 0xFFFF) return CodePoint_to_UTF16Swp_Surrogate(cpIn, output, capacity);
  if (capacity == 0) return 0;
  *output = SwapBytes(static_cast<char16_t>(cpIn));
  return 1;
}

// The caller must already know that the first unit is a surrogate, since only the upper bound is
// tested here. A low surrogate in front throws even if it is the last unit, whereas a high one at
// the end returns 0, as its other half may follow in later input.
std::size_t CodePoint_from_UTF16Nat_Surrogate(const char16_t* input, std::size_t count, char32_t& cp) {
  if (count == 0) return 0;
  const char16_t hiUnit = input[0];
  FLX_CHECK(hiUnit <= 0xDBFF, "Bad UTF16 - leading low surrogate");
  if (count < 2) return 0;
  const char16_t loUnit = input[1];
  FLX_CHECK(!((loUnit < 0xDC00) || (0xDFFF < loUnit)), "Bad UTF16 - missing low surrogate");
  // For D83D DE00 this is 0x3D << 10 | 0x200 = 0xF600, and adding 0x10000 gives U+1F600.
  cp = (char32_t{hiUnit & 0x3FFU} << 10 | (loUnit & 0x3FF)) + 0x10000;
  return 2;
}

std::size_t CodePoint_from_UTF16Swp_Surrogate(const char16_t* input, std::size_t count, char32_t& cp) {
  if (count == 0) return 0;
  const char16_t hiUnit = SwapBytes(input[0]);
  FLX_CHECK(hiUnit <= 0xDBFF, "Bad UTF16 - leading low surrogate");
  if (count < 2) return 0;
  const char16_t loUnit = SwapBytes(input[1]);
  FLX_CHECK(!((loUnit < 0xDC00) || (0xDFFF < loUnit)), "Bad UTF16 - missing low surrogate");
  cp = (char32_t{hiUnit & 0x3FFU} << 10 | (loUnit & 0x3FF)) + 0x10000;
  return 2;
}

std::size_t CodePoint_from_UTF16Nat(const char16_t* input, std::size_t count, char32_t& cp) {
  if (count == 0) return 0;
  if (IsSurrogate(*input)) return CodePoint_from_UTF16Nat_Surrogate(input, count, cp);
  cp = *input;
  return 1;
}

// The swapped unit serves only for the test and for the single-unit case. The surrogate function
// gets the raw input, because it swaps both units itself.
std::size_t CodePoint_from_UTF16Swp(const char16_t* input, std::size_t count, char32_t& cp) {
  if (count == 0) return 0;
  const char16_t unit = SwapBytes(*input);
  if (IsSurrogate(unit)) return CodePoint_from_UTF16Swp_Surrogate(input, count, cp);
  cp = unit;
  return 1;
}

namespace {

// The encodings as the converters see them. A plain unit stands for a character of its own and is copied
// without looking further; Read and Write are for all other characters.
struct UTF8 {
  using Unit = std::uint8_t;
  // The first value that no longer fits in a single unit of this encoding. Convert takes the
  // smaller bound of its two sides.
  static constexpr char32_t plain_end = 0x80;
  static char32_t Load(Unit unit) { return unit; }
  static Unit Store(char32_t cp) { return static_cast<Unit>(cp); }
  static bool IsPlain(char32_t unit) { return unit < 0x80; }
  static std::size_t Read(const Unit* input, std::size_t count, char32_t& cp) {
    return CodePoint_from_UTF8_Multi(input, count, cp);
  }
  static std::size_t Write(char32_t cp, Unit* output, std::size_t capacity) {
    return CodePoint_to_UTF8_Multi(cp, output, capacity);
  }
};

// Load and Store do the swapping, so between them Convert works on values in the machine's order.
template <bool swapped>
struct UTF16 {
  using Unit = char16_t;
  static constexpr char32_t plain_end = 0x10000;
  static char32_t Load(Unit unit) { return swapped ? SwapBytes(unit) : unit; }
  static Unit Store(char32_t cp) {
    const auto unit = static_cast<Unit>(cp);
    return swapped ? SwapBytes(unit) : unit;
  }
  // Surrogates lie below plain_end and have to be excluded here, so that they reach Read and get
  // paired.
  static bool IsPlain(char32_t unit) { return !IsSurrogate(unit); }
  static std::size_t Read(const Unit* input, std::size_t count, char32_t& cp) {
    return swapped ? CodePoint_from_UTF16Swp(input, count, cp) : CodePoint_from_UTF16Nat(input, count, cp);
  }
  static std::size_t Write(char32_t cp, Unit* output, std::size_t capacity) {
    return swapped ? CodePoint_to_UTF16Swp(cp, output, capacity)
                   : CodePoint_to_UTF16Nat(cp, output, capacity);
  }
};

template <bool swapped>
struct UTF32 {
  using Unit = char32_t;
  // Sets no limit of its own in practice: the other side of each conversion here is UTF-8 or
  // UTF-16, whose bound is lower.
  static constexpr char32_t plain_end = 0xFFFFFFFF;
  static char32_t Load(Unit unit) { return swapped ? SwapBytes(unit) : unit; }
  static Unit Store(char32_t cp) { return swapped ? SwapBytes(cp) : cp; }
  // A surrogate value counts as plain too. It is therefore copied as it stands into UTF-16, while
  // for UTF-8 it lies above the bound and Write refuses it.
  static bool IsPlain(char32_t) { return true; }
  static std::size_t Read(const Unit* input, std::size_t count, char32_t& cp) {
    if (count == 0) return 0;
    cp = Load(*input);
    return 1;
  }
  static std::size_t Write(char32_t cp, Unit* output, std::size_t capacity) {
    if (capacity == 0) return 0;
    *output = Store(cp);
    return 1;
  }
};

// The unaligned forms are needed, since a run can start at any unit of the caller's buffers.
__m128i LoadBlock(const void* from) { return _mm_loadu_si128(static_cast<const __m128i*>(from)); }
void StoreBlock(void* to, __m128i block) { _mm_storeu_si128(static_cast<__m128i*>(to), block); }
// SSE2 has no byte shuffle, so each 16-bit lane is swapped with shifts, like the scalar SwapBytes.
__m128i SwapBlock(__m128i units) { return _mm_or_si128(_mm_slli_epi16(units, 8), _mm_srli_epi16(units, 8)); }

// Copies ASCII 16 characters at a time, and returns how many there were. Other encodings have no such blocks.
template <class Source, class Target>
struct AsciiBlocks {
  // Returning 0 leaves the whole run to the unit-by-unit loop in Convert.
  static std::size_t Copy(const typename Source::Unit*, typename Target::Unit*, std::size_t) { return 0; }
};

template <bool swapped>
struct AsciiBlocks<UTF8, UTF16<swapped>> {
  // The count must be available on both sides, as each round reads 16 bytes and writes 16 units.
  // Fewer than 16 units at the end are left to the caller.
  static std::size_t Copy(const std::uint8_t* input, char16_t* output, std::size_t count) {
    const __m128i zero = _mm_setzero_si128();
    std::size_t done = 0;
    for (; count - done >= 16; done += 16) {
      const __m128i bytes = LoadBlock(input + done);
      // The mask collects the top bit of each byte, and one set bit means a byte beyond ASCII. The
      // whole block is then left alone, and Convert's scalar loop copies the ASCII in front of
      // that byte.
      if (_mm_movemask_epi8(bytes) != 0) break;
      // Interleaving with zero widens the bytes. The operand order decides which half of the unit
      // gets the byte: 0x41 becomes 0x0041, or 0x4100 when swapped.
      StoreBlock(output + done, swapped ? _mm_unpacklo_epi8(zero, bytes) : _mm_unpacklo_epi8(bytes, zero));
      StoreBlock(output + done + 8,
                 swapped ? _mm_unpackhi_epi8(zero, bytes) : _mm_unpackhi_epi8(bytes, zero));
    }
    return done;
  }
};

template <bool swapped>
struct AsciiBlocks<UTF16<swapped>, UTF8> {
  static std::size_t Copy(const char16_t* input, std::uint8_t* output, std::size_t count) {
    const __m128i beyond_ascii = _mm_set1_epi16(static_cast<short>(0xFF80));
    std::size_t done = 0;
    for (; count - done >= 16; done += 16) {
      __m128i low = LoadBlock(input + done);
      __m128i high = LoadBlock(input + done + 8);
      // The swap must come before the test, because the mask below expects units in the machine's
      // order.
      if (swapped) {
        low = SwapBlock(low);
        high = SwapBlock(high);
      }
      const __m128i others = _mm_and_si128(_mm_or_si128(low, high), beyond_ascii);
      // Both halves are tested at once: all 16 bytes of the masked value must be zero for the
      // comparison to give 0xFFFF.
      if (_mm_movemask_epi8(_mm_cmpeq_epi8(others, _mm_setzero_si128())) != 0xFFFF) break;
      // Packing saturates to 0..255, which changes nothing here as all units are known to be below
      // 0x80.
      StoreBlock(output + done, _mm_packus_epi16(low, high));
    }
    return done;
  }
};

// Alternates between two phases: a run of plain units, which map one to one, and a run of other
// characters, which go through Read and Write. It returns when either side is used up, when the
// input ends within a character or when the next character doesn't fit. Malformed input throws
// from Read or Write.
template <class Source, class Target>
[[gnu::flatten]] Progress Convert(const typename Source::Unit* input, std::size_t count,
                                  typename Target::Unit* output, std::size_t capacity) {
  // A unit is copied directly only if both sides can hold it as one unit. The bound is 0x80 when
  // UTF-8 takes part, and 0x10000 between UTF-16 and UTF-32.
  constexpr char32_t plain_end = std::min(Source::plain_end, Target::plain_end);
  const auto is_plain = [](char32_t unit) { return unit < plain_end && Source::IsPlain(unit); };

  Progress done;
  for (;;) {
    // Each plain unit uses one unit on both sides, so the shorter remainder bounds the run, and
    // the loop needs no further checks.
    const std::size_t room = std::min(count - done.read, capacity - done.written);
    std::size_t run = AsciiBlocks<Source, Target>::Copy(input + done.read, output + done.written, room);
    for (; run < room; ++run) {
      const char32_t unit = Source::Load(input[done.read + run]);
      if (!is_plain(unit)) break;
      output[done.written + run] = Target::Store(unit);
    }
    done.read += run;
    done.written += run;

    // Staying in this loop while characters aren't plain saves a failed block attempt after each
    // one, as in Cyrillic or Chinese UTF-8 text. The test at its top also ends the conversion
    // after a plain run that filled the room.
    do {
      if (done.read == count || done.written == capacity) return done;
      char32_t cp = 0;
      const std::size_t read = Source::Read(input + done.read, count - done.read, cp);
      if (read == 0) return done;
      const std::size_t written = Target::Write(cp, output + done.written, capacity - done.written);
      // The counters move only once both steps have succeeded. A character without room stays
      // unread, and ConvertAll can resume exactly at it with a larger buffer.
      if (written == 0) return done;
      done.read += read;
      done.written += written;
    } while (done.read < count && !is_plain(Source::Load(input[done.read])));
  }
}

// Converts everything straight into the output, and returns what the last step wrote: nothing when the input
// ends within a character. `growth` is the most units that one unit of the input can become.
template <class Unit, class OutputUnit, class String>
std::size_t ConvertAll(Progress (*convert)(const Unit*, std::size_t, OutputUnit*, std::size_t),
                       const Unit* input, std::size_t count, std::size_t growth, String& output) {
  // Most text is ASCII, where one unit becomes one.
  std::size_t room = count + growth - 1;
  // The initial room is at least `growth`, so even one unit that grows fits: U+20AC alone in
  // UTF-16 gets 1 + 3 - 1 = 3 bytes. A step that writes nothing therefore means that the input is
  // cut short, not that the room was too small.
  std::size_t size = 0;
  for (;;) {
    // Resizing keeps what earlier steps wrote, but may move it, so the output pointer is taken
    // anew in each round.
    output.resize(size + room);
    const Progress step = convert(input, count, reinterpret_cast<OutputUnit*>(output.data()) + size, room);
    size += step.written;
    input += step.read;
    count -= step.read;
    if (count == 0 || step.written == 0) {
      output.resize(size);
      // Gives memory back when less than half is used: 3000 bytes of three-byte characters become
      // 1000 units in a buffer of at least 3000.
      if (output.capacity() / 2 > size) output.shrink_to_fit();
      return step.written;
    }
    // This is enough for whatever remains: 10 units of UTF-16 make at most 30 bytes. Another round
    // follows only if a cut-off character is left, and that round writes nothing.
    room = count * growth;
  }
}

}  // namespace

// In these instances the template argument false means the machine's byte order and true the
// swapped one. Between UTF-8 and UTF-16, ASCII goes through the SSE2 blocks.
Progress UTF8_to_UTF16Nat(const std::uint8_t* input, std::size_t count, char16_t* output,
                          std::size_t capacity) {
  return Convert<UTF8, UTF16<false>>(input, count, output, capacity);
}
Progress UTF8_to_UTF16Swp(const std::uint8_t* input, std::size_t count, char16_t* output,
                          std::size_t capacity) {
  return Convert<UTF8, UTF16<true>>(input, count, output, capacity);
}
Progress UTF8_to_UTF32Nat(const std::uint8_t* input, std::size_t count, char32_t* output,
                          std::size_t capacity) {
  return Convert<UTF8, UTF32<false>>(input, count, output, capacity);
}
Progress UTF8_to_UTF32Swp(const std::uint8_t* input, std::size_t count, char32_t* output,
                          std::size_t capacity) {
  return Convert<UTF8, UTF32<true>>(input, count, output, capacity);
}
Progress UTF16Nat_to_UTF8(const char16_t* input, std::size_t count, std::uint8_t* output,
                          std::size_t capacity) {
  return Convert<UTF16<false>, UTF8>(input, count, output, capacity);
}
Progress UTF16Swp_to_UTF8(const char16_t* input, std::size_t count, std::uint8_t* output,
                          std::size_t capacity) {
  return Convert<UTF16<true>, UTF8>(input, count, output, capacity);
}
// A surrogate pair becomes one unit, so an output with as many units as the input is always large
// enough.
Progress UTF16Nat_to_UTF32Nat(const char16_t* input, std::size_t count, char32_t* output,
                              std::size_t capacity) {
  return Convert<UTF16<false>, UTF32<false>>(input, count, output, capacity);
}
Progress UTF16Nat_to_UTF32Swp(const char16_t* input, std::size_t count, char32_t* output,
                              std::size_t capacity) {
  return Convert<UTF16<false>, UTF32<true>>(input, count, output, capacity);
}
Progress UTF16Swp_to_UTF32Nat(const char16_t* input, std::size_t count, char32_t* output,
                              std::size_t capacity) {
  return Convert<UTF16<true>, UTF32<false>>(input, count, output, capacity);
}
// Units are swapped on loading and back on storing even though both sides are swapped, because
// surrogates can be recognised only in the machine's order.
Progress UTF16Swp_to_UTF32Swp(const char16_t* input, std::size_t count, char32_t* output,
                              std::size_t capacity) {
  return Convert<UTF16<true>, UTF32<true>>(input, count, output, capacity);
}
// Units from 0x80 on go through CodePoint_to_UTF8_Multi, which throws on surrogates and on values
// above U+10FFFF.
Progress UTF32Nat_to_UTF8(const char32_t* input, std::size_t count, std::uint8_t* output,
                          std::size_t capacity) {
  return Convert<UTF32<false>, UTF8>(input, count, output, capacity);
}
Progress UTF32Swp_to_UTF8(const char32_t* input, std::size_t count, std::uint8_t* output,
                          std::size_t capacity) {
  return Convert<UTF32<true>, UTF8>(input, count, output, capacity);
}
// Only units above U+FFFF reach Write, which splits them into a pair or throws beyond U+10FFFF.
Progress UTF32Nat_to_UTF16Nat(const char32_t* input, std::size_t count, char16_t* output,
                              std::size_t capacity) {
  return Convert<UTF32<false>, UTF16<false>>(input, count, output, capacity);
}
Progress UTF32Nat_to_UTF16Swp(const char32_t* input, std::size_t count, char16_t* output,
                              std::size_t capacity) {
  return Convert<UTF32<false>, UTF16<true>>(input, count, output, capacity);
}
Progress UTF32Swp_to_UTF16Nat(const char32_t* input, std::size_t count, char16_t* output,
                              std::size_t capacity) {
  return Convert<UTF32<true>, UTF16<false>>(input, count, output, capacity);
}
Progress UTF32Swp_to_UTF16Swp(const char32_t* input, std::size_t count, char16_t* output,
                              std::size_t capacity) {
  return Convert<UTF32<true>, UTF16<true>>(input, count, output, capacity);
}

// The input must not lie in the output string, which is cleared before anything is read. For the
// same reason the old contents are lost even if this throws.
void ToUTF16Native(const char* bytes, std::size_t count, std::u16string& output) {
  output.clear();
  // Without this, an empty text would write nothing and be taken for an incomplete one below.
  if (count == 0) return;
  const std::size_t writeCount =
      ConvertAll(UTF8_to_UTF16Nat, reinterpret_cast<const std::uint8_t*>(bytes), count, 1, output);
  // For 41 E2 82 the first step converts the 41, the second writes nothing, and the 0 it returns
  // ends up here.
  FLX_CHECK(writeCount>0, "Incomplete Unicode at end of string");
}

void FromUTF16Native(const char16_t* units, std::size_t count, std::string& output) {
  output.clear();
  if (count == 0) return;
  // The factor is 3 because a single unit needs up to three bytes, while a surrogate pair needs
  // four for its two units.
  const std::size_t writeCount = ConvertAll(UTF16Nat_to_UTF8, units, count, 3, output);
  FLX_CHECK(writeCount>0, "Incomplete Unicode at end of string");
}

void FromUTF16(const char16_t* units, std::size_t count, std::string& output, bool swapped) {
  output.clear();
  if (count == 0) return;
  // Both converters have the same signature, so the byte order is chosen once for the whole text.
  const std::size_t writeCount =
      ConvertAll(swapped ? UTF16Swp_to_UTF8 : UTF16Nat_to_UTF8, units, count, 3, output);
  FLX_CHECK(writeCount>0, "Incomplete Unicode at end of string");
}

void FromUTF32(const char32_t* units, std::size_t count, std::string& output, bool swapped) {
  output.clear();
  if (count == 0) return;
  const std::size_t writeCount =
      ConvertAll(swapped ? UTF32Swp_to_UTF8 : UTF32Nat_to_UTF8, units, count, 4, output);
  FLX_CHECK(writeCount>0, "Incomplete Unicode at end of string");
}

}  // namespace flx::Uni
