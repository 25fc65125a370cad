/*
 * Computes an MD5 digest in one call. Whole blocks of 64 bytes are hashed straight from the data;
 * the remainder goes with its padding into a local buffer of one or two blocks. Four rounds of
 * sixteen steps update a copy of the state, which is then added to the old state.
 */
#include "Common/Crypto/MD5.h"

#include <array>
#include <bit>
#include <cstring>

namespace flx::Common {
namespace {

constexpr std::array<std::uint32_t, 64> s_sines = {
    0xd76aa478, 0xe8c7b756, 0x242070db, 0xc1bdceee, 0xf57c0faf, 0x4787c62a, 0xa8304613, 0xfd469501,
    0x698098d8, 0x8b44f7af, 0xffff5bb1, 0x895cd7be, 0x6b901122, 0xfd987193, 0xa679438e, 0x49b40821,
    0xf61e2562, 0xc040b340, 0x265e5a51, 0xe9b6c7aa, 0xd62f105d, 0x02441453, 0xd8a1e681, 0xe7d3fbc8,
    0x21e1cde6, 0xc33707d6, 0xf4d50d87, 0x455a14ed, 0xa9e3e905, 0xfcefa3f8, 0x676f02d9, 0x8d2a4c8a,
    0xfffa3942, 0x8771f681, 0x6d9d6122, 0xfde5380c, 0xa4beea44, 0x4bdecfa9, 0xf6bb4b60, 0xbebfbc70,
    0x289b7ec6, 0xeaa127fa, 0xd4ef3085, 0x04881d05, 0xd9d4d039, 0xe6db99e5, 0x1fa27cf8, 0xc4ac5665,
    0xf4292244, 0x432aff97, 0xab9423a7, 0xfc93a039, 0x655b59c3, 0x8f0ccc92, 0xffeff47d, 0x85845dd1,
    0x6fa87e4f, 0xfe2ce6e0, 0xa3014314, 0x4e0811a1, 0xf7537e82, 0xbd3af235, 0x2ad7d2bb, 0xeb86d391};
// One row for each round; its four rotations repeat every four steps.
constexpr int s_shifts[4][4] = {{7, 12, 17, 22}, {5, 9, 14, 20}, {4, 11, 16, 23}, {6, 10, 15, 21}};

template <int round>
std::uint32_t Mix(std::uint32_t b, std::uint32_t c, std::uint32_t d) {
  // Picks bits from c where b is 1 and from d where it is 0. The next line does the same with d
  // choosing between b and c.
  if constexpr (round == 0) return d ^ (b & (c ^ d));
  if constexpr (round == 1) return c ^ (d & (b ^ c));
  if constexpr (round == 2) return b ^ c ^ d;
  return c ^ (b | ~d);
}

template <int round>
void Round(std::uint32_t (&state)[4], const std::uint32_t (&words)[16]) {
  // Each round reads the sixteen words in an order of its own: the second starts with words 1, 6,
  // 11, 0.
  constexpr int factors[] = {1, 5, 3, 7}, offsets[] = {0, 1, 5, 0};
  auto [a, b, c, d] = state;
#pragma GCC unroll 16
  for (int step = 0; step < 16; ++step) {
    const std::uint32_t word = words[(step * factors[round] + offsets[round]) % 16];
    // Summed before the variables move on, as it needs the old a to d. At the addition below, b
    // still has its old value.
    const std::uint32_t sum = a + Mix<round>(b, c, d) + word + s_sines[round * 16 + step];
    a = d;
    d = c;
    c = b;
    b += std::rotl(sum, s_shifts[round][step % 4]);
  }
  state[0] = a, state[1] = b, state[2] = c, state[3] = d;
}

void Transform(std::uint32_t (&state)[4], const std::uint8_t* block) {
  std::uint32_t words[16];
  std::memcpy(words, block, sizeof words);
  std::uint32_t next[4] = {state[0], state[1], state[2], state[3]};
  Round<0>(next, words);
  Round<1>(next, words);
  Round<2>(next, words);
  Round<3>(next, words);
  for (int i = 0; i < 4; ++i) state[i] += next[i];
}

}  // namespace

void MD5Digest(const std::uint8_t* data, std::int32_t length, std::uint8_t* digest) {
  if (length < 0) return;
  std::uint32_t state[4] = {0x67452301, 0xefcdab89, 0x98badcfe, 0x10325476};
  std::size_t rest = static_cast<std::size_t>(length);
  for (; rest >= 64; rest -= 64, data += 64) Transform(state, data);

  std::uint8_t tail[128] = {};
  // Skipped for an empty remainder, since data may then be null and memcpy doesn't allow that.
  if (rest > 0) std::memcpy(tail, data, rest);
  tail[rest] = 0x80;
  // The byte 0x80 and the 8-byte length have to fit behind the data: 55 + 1 + 8 = 64 fits one
  // block, 56 bytes need a second.
  const std::size_t tail_size = rest < 56 ? 64 : 128;
  const std::uint64_t bits = static_cast<std::uint64_t>(length) * 8;
  std::memcpy(tail + tail_size - 8, &bits, 8);
  for (std::size_t at = 0; at < tail_size; at += 64) Transform(state, tail + at);
  // The digest is written after the last read of data, so the two may overlap.
  std::memcpy(digest, state, 16);
}

}  // namespace flx::Common
