/*
 * Implements SHA-256, SHA-384 and SHA-512 on one set of templates over the word size. An Init call
 * sets the starting state, Update calls hash whole blocks and keep the remainder in the context's
 * buffer, and Final pads, hashes the rest and writes the digest. Blocks of the 32-bit variant go
 * to the processor's SHA instructions where it has them, the others to TransformBlock.
 */
#include "Common/Crypto/SHA2.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstring>

#include "Common/Crypto/CipherKernels.h"

namespace flx::Common {
namespace {

constexpr std::array<std::uint64_t, 80> s_round_constants = {
    0x428a2f98d728ae22, 0x7137449123ef65cd, 0xb5c0fbcfec4d3b2f, 0xe9b5dba58189dbbc, 0x3956c25bf348b538,
    0x59f111f1b605d019, 0x923f82a4af194f9b, 0xab1c5ed5da6d8118, 0xd807aa98a3030242, 0x12835b0145706fbe,
    0x243185be4ee4b28c, 0x550c7dc3d5ffb4e2, 0x72be5d74f27b896f, 0x80deb1fe3b1696b1, 0x9bdc06a725c71235,
    0xc19bf174cf692694, 0xe49b69c19ef14ad2, 0xefbe4786384f25e3, 0x0fc19dc68b8cd5b5, 0x240ca1cc77ac9c65,
    0x2de92c6f592b0275, 0x4a7484aa6ea6e483, 0x5cb0a9dcbd41fbd4, 0x76f988da831153b5, 0x983e5152ee66dfab,
    0xa831c66d2db43210, 0xb00327c898fb213f, 0xbf597fc7beef0ee4, 0xc6e00bf33da88fc2, 0xd5a79147930aa725,
    0x06ca6351e003826f, 0x142929670a0e6e70, 0x27b70a8546d22ffc, 0x2e1b21385c26c926, 0x4d2c6dfc5ac42aed,
    0x53380d139d95b3df, 0x650a73548baf63de, 0x766a0abb3c77b2a8, 0x81c2c92e47edaee6, 0x92722c851482353b,
    0xa2bfe8a14cf10364, 0xa81a664bbc423001, 0xc24b8b70d0f89791, 0xc76c51a30654be30, 0xd192e819d6ef5218,
    0xd69906245565a910, 0xf40e35855771202a, 0x106aa07032bbd1b8, 0x19a4c116b8d2d0c8, 0x1e376c085141ab53,
    0x2748774cdf8eeb99, 0x34b0bcb5e19b48a8, 0x391c0cb3c5c95a63, 0x4ed8aa4ae3418acb, 0x5b9cca4f7763e373,
    0x682e6ff3d6b2b8a3, 0x748f82ee5defb2fc, 0x78a5636f43172f60, 0x84c87814a1f0ab72, 0x8cc702081a6439ec,
    0x90befffa23631e28, 0xa4506cebde82bde9, 0xbef9a3f7b2c67915, 0xc67178f2e372532b, 0xca273eceea26619c,
    0xd186b8c721c0c207, 0xeada7dd6cde0eb1e, 0xf57d4f7fee6ed178, 0x06f067aa72176fba, 0x0a637dc5a2c898a6,
    0x113f9804bef90dae, 0x1b710b35131c471b, 0x28db77f523047d84, 0x32caab7b40c72493, 0x3c9ebe0a15c9bebc,
    0x431d67c49c100d4c, 0x4cc5d4becb3e42b6, 0x597f299cfc657e2a, 0x5fcb6fab3ad6faec, 0x6c44198c4a475817};

// The constants of SHA-256 are the upper halves of the first 64 constants of SHA-512:
// 0x428a2f98d728ae22 gives 0x428a2f98.
constexpr std::array<std::uint32_t, 64> UpperHalves() {
  std::array<std::uint32_t, 64> halves{};
  for (int i = 0; i < 64; ++i) halves[i] = static_cast<std::uint32_t>(s_round_constants[i] >> 32);
  return halves;
}

// FIPS 180-4, 4.1.2 and 4.1.3: the rotations by which the two word sizes differ.
template <class Word>
struct Rotations;
template <>
struct Rotations<std::uint32_t> {
  static constexpr std::array<std::uint32_t, 64> constants = UpperHalves();
  static constexpr int sum0[] = {2, 13, 22}, sum1[] = {6, 11, 25};
  static constexpr int sigma0[] = {7, 18, 3}, sigma1[] = {17, 19, 10};
};
template <>
struct Rotations<std::uint64_t> {
  static constexpr std::array<std::uint64_t, 80> constants = s_round_constants;
  static constexpr int sum0[] = {28, 34, 39}, sum1[] = {14, 18, 41};
  static constexpr int sigma0[] = {1, 8, 7}, sigma1[] = {19, 61, 6};
};

// The standard stores words big-endian. These overloads let the templates convert either size on a
// little-endian machine.
std::uint32_t SwapBytes(std::uint32_t word) { return __builtin_bswap32(word); }
std::uint64_t SwapBytes(std::uint64_t word) { return __builtin_bswap64(word); }

// The rotations must become constants.
template <class Word>
[[gnu::always_inline]] inline Word Sum(Word x, const int (&by)[3]) {
  return std::rotr(x, by[0]) ^ std::rotr(x, by[1]) ^ std::rotr(x, by[2]);
}

template <class Word>
[[gnu::always_inline]] inline Word Sigma(Word x, const int (&by)[3]) {
  // Unlike in Sum, the third number is a shift, so bits leave the word there.
  return std::rotr(x, by[0]) ^ std::rotr(x, by[1]) ^ (x >> by[2]);
}

template <class Word>
void TransformBlock(const std::uint8_t* block, Word* state) {
  using R = Rotations<Word>;
  // Sixteen words suffice for the whole schedule, as each later word replaces the one sixteen
  // places before it.
  Word words[16];
  std::memcpy(words, block, sizeof words);
  for (Word& word : words) word = SwapBytes(word);

  // Single variables, which stay in registers.
  Word a = state[0], b = state[1], c = state[2], d = state[3];
  Word e = state[4], f = state[5], g = state[6], h = state[7];
  // The number of rounds follows from the table of constants: 64 or 80, in groups of sixteen.
  for (int group = 0; group < static_cast<int>(R::constants.size()); group += 16) {
#pragma GCC unroll 16
    for (int i = 0; i < 16; ++i) {
      // The first group uses the message words themselves. After that, modulo 16, the offsets 14,
      // 9 and 1 reach the words 2, 7 and 15 places back, and words[i] still holds the one 16 back.
      if (group > 0)
        words[i] += Sigma(words[(i + 14) % 16], R::sigma1) + words[(i + 9) % 16] +
                    Sigma(words[(i + 1) % 16], R::sigma0);
      // Takes the bit of f where e is 1 and that of g where it is 0.
      const Word choice = g ^ (e & (f ^ g));
      const Word majority = (a & b) | (c & (a | b));
      const Word first = h + Sum(e, R::sum1) + choice + R::constants[group + i] + words[i];
      const Word second = Sum(a, R::sum0) + majority;
      // The order matters: e needs d before the next line replaces it, and each variable is passed
      // on before it gets its new value.
      h = g, g = f, f = e, e = d + first;
      d = c, c = b, b = a, a = first + second;
    }
  }
  const Word result[8] = {a, b, c, d, e, f, g, h};
  for (int i = 0; i < 8; ++i) state[i] += result[i];
}

void TransformBlocks(const std::uint8_t* blocks, std::size_t count, std::uint32_t* state) {
  // The processor is asked once, at the first block hashed.
  static const bool has_instructions = Kernels::HasSHAInstructions();
  (has_instructions ? Kernels::SHA256Fast : Kernels::SHA256Portable)(blocks, count, state);
}

void TransformBlocks(const std::uint8_t* blocks, std::size_t count, std::uint64_t* state) {
  for (; count > 0; --count, blocks += 128) TransformBlock(blocks, state);
}

template <class Context>
void Update(Context& context, const std::uint8_t* data, std::size_t length) {
  constexpr std::size_t block_size = sizeof context.buffer;
  // The fill level of the buffer isn't stored but follows from the number of bytes so far. It has
  // to be read before count grows.
  const std::size_t buffered = context.count % block_size;
  context.count += length;
  if (buffered > 0) {
    // With 60 bytes waiting in a 64-byte block and 10 arriving, 4 complete the block and 6 are
    // left for the code below.
    const std::size_t taken = std::min(length, block_size - buffered);
    std::copy_n(data, taken, context.buffer + buffered);
    if (buffered + taken < block_size) return;
    TransformBlocks(context.buffer, 1, context.state);
    data += taken;
    length -= taken;
  }
  // Whole blocks are hashed where they lie, without a copy; only the remainder goes to the start
  // of the buffer, which is empty at this point.
  TransformBlocks(data, length / block_size, context.state);
  std::copy_n(data + length / block_size * block_size, length % block_size, context.buffer);
}

template <class Context>
void Finish(Context& context, std::uint8_t* digest, int word_count) {
  constexpr std::size_t block_size = sizeof context.buffer;
  // Kept because the Update calls below add the padding to context.count, while the length field
  // must count the message alone.
  const std::uint64_t count = context.count;
  const std::uint8_t padding[block_size] = {0x80};
  constexpr std::size_t length_size = block_size / 8;
  // Fills up to where the length field starts. For 3 bytes of SHA-256 it is (128 - 8 - 3 - 1) % 64
  // = 52 zeros, and 3 + 1 + 52 = 56. For 56 bytes it is 63, which runs into another block.
  const std::size_t zeros_end = (2 * block_size - length_size - count % block_size - 1) % block_size;
  Update(context, padding, zeros_end + 1);

  std::uint8_t length[length_size] = {};
  // The length is stored in bits. Multiplying by 8 pushes the top three bits out of the 64-bit
  // number; they are kept separately.
  const std::uint64_t low_bits = SwapBytes(count * 8), high_bits = count >> 61;
  std::memcpy(length + length_size - 8, &low_bits, 8);
  // The 16-byte field of the larger variant has room for them in the last byte of its upper half.
  // The value is at most 7, so one byte is enough.
  if constexpr (length_size == 16) length[7] = static_cast<std::uint8_t>(high_bits);
  // Completes the block exactly, so this call hashes it and leaves the state final.
  Update(context, length, length_size);

  for (int i = 0; i < word_count; ++i) {
    const auto word = SwapBytes(context.state[i]);
    std::memcpy(digest + i * sizeof word, &word, sizeof word);
  }
}

}  // namespace

namespace Kernels {

// The header declares the array extern, which gives this const definition external linkage, so
// that the kernel with SHA instructions can read it. constinit ensures that it is filled before
// any code runs.
constinit const std::array<std::uint32_t, 64> s_sha256_constants = UpperHalves();

void SHA256Portable(const std::uint8_t* blocks, std::size_t count, std::uint32_t* state) {
  for (; count > 0; --count, blocks += 64) TransformBlock(blocks, state);
}

}  // namespace Kernels

void SHA256Init(SHA256Context& context) {
  context = {{},
             {0x6a09e667, 0xbb67ae85, 0x3c6ef372, 0xa54ff53a, 0x510e527f, 0x9b05688c, 0x1f83d9ab, 0x5be0cd19},
             0};
}

// SHA-384 shares context and Update with SHA-512. It differs in the starting state and in the
// shorter digest, six words, which the caller requests from SHA512Final.
void SHA384Init(SHA512Context& context) {
  context = {{},
             {0xcbbb9d5dc1059ed8, 0x629a292a367cd507, 0x9159015a3070dd17, 0x152fecd8f70e5939,
              0x67332667ffc00b31, 0x8eb44a8768581511, 0xdb0c2e0d64f98fa7, 0x47b5481dbefa4fa4},
             0};
}

void SHA512Init(SHA512Context& context) {
  context = {{},
             {0x6a09e667f3bcc908, 0xbb67ae8584caa73b, 0x3c6ef372fe94f82b, 0xa54ff53a5f1d36f1,
              0x510e527fade682d1, 0x9b05688c2b3e6c1f, 0x1f83d9abfb41bd6b, 0x5be0cd19137e2179},
             0};
}

// Hashes one block into a bare state, with no count and no padding; the state words are in the
// machine's own byte order.
void SHA256Transform(const std::uint8_t* block, std::uint32_t* state) { TransformBlocks(block, 1, state); }
void SHA512Transform(const std::uint8_t* block, std::uint64_t* state) { TransformBlocks(block, 1, state); }

void SHA256Update(SHA256Context& context, const std::uint8_t* data, std::size_t length) {
  Update(context, data, length);
}

void SHA512Update(SHA512Context& context, const std::uint8_t* data, std::size_t length) {
  Update(context, data, length);
}

// Writes 32 bytes. The padding has gone into the context by then, so it needs a new Init before
// another message.
void SHA256Final(SHA256Context& context, std::uint8_t* digest) { Finish(context, digest, 8); }

// Writes 8 * word_count bytes: 48 for 6 words, 64 for 8. The state has eight words, so word_count
// must not exceed 8.
void SHA512Final(SHA512Context& context, std::uint8_t* digest, int word_count) {
  Finish(context, digest, word_count);
}

}  // namespace flx::Common
