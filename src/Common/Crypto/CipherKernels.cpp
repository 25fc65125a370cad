/*
 * Runs CBC mode and SHA-256 on the AES and SHA instructions of x86-64, and hands the work to the
 * portable loops on other processors. The two queries tell whether the processor has the
 * instructions; on x86-64 a fast kernel may run only after its query returned true. Each kernel
 * loads the IV or hash state into registers, goes through whole blocks and stores it back at the
 * end, so that the next call can continue.
 */
#include "Common/Crypto/CipherKernels.h"

#if defined(__x86_64__)
#include <cpuid.h>
#include <immintrin.h>
#endif

#include "Common/Crypto/AES.h"

namespace flx::Common::Kernels {

#if defined(__x86_64__)
namespace {

constexpr std::size_t s_parallel_blocks = 8;

// Unaligned access, because callers pass byte pointers and the round keys are only aligned as
// 32-bit words.
__m128i Load(const void* bytes) { return _mm_loadu_si128(static_cast<const __m128i*>(bytes)); }
void Store(void* bytes, __m128i value) { _mm_storeu_si128(static_cast<__m128i*>(bytes), value); }

// Blocks of one CBC run decipher independently, which keeps the processor's AES unit busy.
template <std::size_t count>
[[gnu::target("aes")]] inline void DecryptBlocks(const std::uint8_t* input, std::uint8_t* output,
                                                 __m128i& chain, const std::uint32_t* keys,
                                                 std::size_t rounds) {
  // The ciphertext is kept aside because the output may overwrite the input, and each block still
  // needs the ciphertext before it.
  __m128i sources[count], blocks[count];
#pragma GCC unroll 8
  for (std::size_t i = 0; i < count; ++i) {
    sources[i] = Load(input + 16 * i);
    blocks[i] = _mm_xor_si128(sources[i], Load(keys));
  }
  for (std::size_t round = 1; round < rounds; ++round) {
    const __m128i key = Load(keys + 4 * round);
#pragma GCC unroll 8
    // This instruction follows the equivalent inverse cipher, so the keys have to be reversed and
    // mixed, as InvertKeys leaves them.
    for (std::size_t i = 0; i < count; ++i) blocks[i] = _mm_aesdec_si128(blocks[i], key);
  }
  const __m128i last_key = Load(keys + 4 * rounds);
#pragma GCC unroll 8
  for (std::size_t i = 0; i < count; ++i) {
    // chain holds the ciphertext of the block before: the caller's value for the first block, then
    // each source in turn.
    Store(output + 16 * i, _mm_xor_si128(_mm_aesdeclast_si128(blocks[i], last_key), chain));
    chain = sources[i];
  }
}

}  // namespace

bool HasAESInstructions() {
  unsigned a = 0, b = 0, c = 0, d = 0;
  return __get_cpuid(1, &a, &b, &c, &d) != 0 && (c & bit_AES) != 0;
}

// The hash kernel also uses SSSE3 byte shuffles and SSE4.1 blends, so all three features are
// required. The SHA bit is in leaf 7, which needs the call with a subleaf.
bool HasSHAInstructions() {
  unsigned a = 0, b = 0, c = 0, d = 0;
  if (__get_cpuid(1, &a, &b, &c, &d) == 0 || (c & bit_SSSE3) == 0 || (c & bit_SSE4_1) == 0) return false;
  return __get_cpuid_count(7, 0, &a, &b, &c, &d) != 0 && (b & bit_SHA) != 0;
}

// The target attribute permits the AES instructions in this function alone, so the rest can be
// built for a plain processor.
[[gnu::target("aes")]] void EncryptCBCFast(const std::uint8_t* input, std::uint8_t* output,
                                           std::size_t block_count, std::uint8_t* iv,
                                           const AESContext& context) {
  const std::size_t rounds = context.rounds / 16;
  const std::uint32_t* keys = context.round_keys;
  __m128i chain = Load(iv);
  for (; block_count > 0; --block_count, input += 16, output += 16) {
    // Each block depends on the ciphertext before it, so enciphering, unlike deciphering, can't
    // take several blocks at once.
    chain = _mm_xor_si128(_mm_xor_si128(chain, Load(input)), Load(keys));
    for (std::size_t round = 1; round < rounds; ++round)
      chain = _mm_aesenc_si128(chain, Load(keys + 4 * round));
    chain = _mm_aesenclast_si128(chain, Load(keys + 4 * rounds));
    Store(output, chain);
  }
  Store(iv, chain);
}

[[gnu::target("aes")]] void DecryptCBCFast(const std::uint8_t* input, std::uint8_t* output,
                                           std::size_t block_count, std::uint8_t* iv,
                                           const AESContext& context) {
  const std::size_t rounds = context.rounds / 16;
  __m128i chain = Load(iv);
  // Nineteen blocks, for example, go as two runs of eight and three single ones; chain carries
  // over between them.
  for (; block_count >= s_parallel_blocks; block_count -= s_parallel_blocks) {
    DecryptBlocks<s_parallel_blocks>(input, output, chain, context.round_keys, rounds);
    input += 16 * s_parallel_blocks;
    output += 16 * s_parallel_blocks;
  }
  for (; block_count > 0; --block_count, input += 16, output += 16)
    DecryptBlocks<1>(input, output, chain, context.round_keys, rounds);
  Store(iv, chain);
}

[[gnu::target("sha,sse4.1,ssse3")]] void SHA256Fast(const std::uint8_t* blocks, std::size_t count,
                                                    std::uint32_t* state) {
  // Reverses the bytes within each 32-bit word, as SHA-256 reads its words big-endian.
  const __m128i swap_bytes = _mm_set_epi64x(0x0c0d0e0f08090a0b, 0x0405060700010203);

  // The instructions want the state as (a b e f) and (c d g h), highest word first.
  const __m128i cdab = _mm_shuffle_epi32(Load(state), 0xb1);
  const __m128i efgh = _mm_shuffle_epi32(Load(state + 4), 0x1b);
  // Joins the low half of cdab, which is (a b), with the high half of efgh, which is (e f).
  __m128i abef = _mm_alignr_epi8(cdab, efgh, 8);
  __m128i cdgh = _mm_blend_epi16(efgh, cdab, 0xf0);

  for (; count > 0; --count, blocks += 64) {
    const __m128i old_abef = abef, old_cdgh = cdgh;
    // A ring of the last sixteen schedule words, four to a vector. From the fifth step on, the
    // current vector still holds the words from sixteen places back.
    __m128i words[4];
#pragma GCC unroll 16
    for (std::size_t i = 0; i < 16; ++i) {
      __m128i& current = words[i % 4];
      if (i < 4) {
        current = _mm_shuffle_epi8(Load(blocks + 16 * i), swap_bytes);
      } else {
        const __m128i previous = words[(i + 3) % 4];
        // Spans two vectors to get the words seven places back: for words 16 to 19 these are 9 to
        // 12.
        const __m128i seven_back = _mm_alignr_epi8(previous, words[(i + 2) % 4], 4);
        current = _mm_add_epi32(_mm_sha256msg1_epu32(current, words[(i + 1) % 4]), seven_back);
        // Has to come last: the upper two new words depend on the lower two, which this
        // instruction completes itself.
        current = _mm_sha256msg2_epu32(current, previous);
      }
      const __m128i sum = _mm_add_epi32(current, Load(s_sha256_constants.data() + 4 * i));
      // Each instruction does two rounds with the low two words of sum and returns the new (a b e
      // f), while the old one serves as the new (c d g h). The variables thus swap roles, and the
      // second call swaps them back.
      cdgh = _mm_sha256rnds2_epu32(cdgh, abef, sum);
      abef = _mm_sha256rnds2_epu32(abef, cdgh, _mm_shuffle_epi32(sum, 0x0e));
    }
    abef = _mm_add_epi32(abef, old_abef);
    cdgh = _mm_add_epi32(cdgh, old_cdgh);
  }

  // Undoes the arrangement made at the start, so that the state is stored as a to h again.
  const __m128i feba = _mm_shuffle_epi32(abef, 0x1b);
  const __m128i dchg = _mm_shuffle_epi32(cdgh, 0xb1);
  Store(state, _mm_blend_epi16(feba, dchg, 0xf0));
  Store(state + 4, _mm_alignr_epi8(dchg, feba, 8));
}

#else

bool HasAESInstructions() { return false; }
bool HasSHAInstructions() { return false; }

// Without the instructions the fast names still work, by forwarding to the portable loop.
void EncryptCBCFast(const std::uint8_t* input, std::uint8_t* output, std::size_t block_count,
                    std::uint8_t* iv, const AESContext& context) {
  EncryptCBCPortable(input, output, block_count, iv, context);
}

void DecryptCBCFast(const std::uint8_t* input, std::uint8_t* output, std::size_t block_count,
                    std::uint8_t* iv, const AESContext& context) {
  DecryptCBCPortable(input, output, block_count, iv, context);
}

void SHA256Fast(const std::uint8_t* blocks, std::size_t count, std::uint32_t* state) {
  SHA256Portable(blocks, count, state);
}

#endif

}  // namespace flx::Common::Kernels
