/*
 * Expands AES keys and runs the cipher on single blocks or on CBC runs. Its lookup tables are
 * computed at compile time, so that a round comes down to table reads and XORs. One of the key
 * expansion calls has to fill the context first, for the direction wanted; the calls that take
 * data then check the round count. Single blocks go through the table code, while CBC runs use the
 * processor's AES instructions where it has them. Both ways read the same round keys.
 */
#include "Common/Crypto/AES.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstring>

#include "Common/Crypto/CipherKernels.h"

namespace flx::Common {
namespace {

using Block = std::array<std::uint32_t, 4>;
using WordTables = std::array<std::array<std::uint32_t, 256>, 4>;

// Multiplies by 2 in the field of AES. A bit shifted out at the top is folded back as 0x1b: 0x80
// becomes 0x1b, 0x40 becomes 0x80.
constexpr std::uint8_t Double(std::uint8_t x) {
  return static_cast<std::uint8_t>((x << 1) ^ (x & 0x80 ? 0x1b : 0));
}

// Adds up doublings of x for the set bits of factor, where adding is XOR: factor 3 gives x ^
// Double(x).
constexpr std::uint8_t Multiply(std::uint8_t x, int factor) {
  std::uint8_t product = 0;
  for (; factor > 0; factor >>= 1, x = Double(x))
    if (factor & 1) product ^= x;
  return product;
}

struct Tables {
  std::array<std::uint8_t, 256> substitute{}, restore{};
  // One table for each row of a column: substitution and column mixing in one step.
  WordTables encrypt{}, decrypt{};
};

// What a byte in row 0 contributes to its mixed column, with row 0 in the lowest byte of the word.
constexpr std::uint32_t MixedColumn(std::uint8_t x, int row0, int row1, int row2, int row3) {
  return Multiply(x, row0) | Multiply(x, row1) << 8 | Multiply(x, row2) << 16 |
         static_cast<std::uint32_t>(Multiply(x, row3)) << 24;
}

// Derives the tables from field arithmetic. The restore and decrypt tables read the substitution
// table, so that one has to be complete first.
constexpr Tables MakeTables() {
  Tables tables;
  // 3 generates the field's non-zero elements and 0xf6 is its inverse, so x and y stay inverse to each other.
  std::uint8_t x = 1, y = 1;
  do {
    // y is the inverse of x here. For x = 1 it is 1, and 0x01 ^ 0x02 ^ 0x04 ^ 0x08 ^ 0x10 ^ 0x63 =
    // 0x7c.
    const auto affine = static_cast<std::uint8_t>(y ^ std::rotl(y, 1) ^ std::rotl(y, 2) ^ std::rotl(y, 3) ^
                                                  std::rotl(y, 4) ^ 0x63);
    tables.substitute[x] = affine;
    x = Multiply(x, 3);
    y = Multiply(y, 0xf6);
  } while (x != 1);
  // Zero has no inverse and the loop doesn't reach it. The formula above gives 0x63 for y = 0.
  tables.substitute[0] = 0x63;

  for (int i = 0; i < 256; ++i) tables.restore[tables.substitute[i]] = static_cast<std::uint8_t>(i);
  for (int row = 0; row < 4; ++row) {
    for (int i = 0; i < 256; ++i) {
      // The mixing matrix is circulant, so the table of a lower row is that of row 0 turned by
      // whole bytes: the factors 2, 1, 1, 3 become 3, 2, 1, 1 for row 1.
      tables.encrypt[row][i] = std::rotl(MixedColumn(tables.substitute[i], 2, 1, 1, 3), 8 * row);
      tables.decrypt[row][i] = std::rotl(MixedColumn(tables.restore[i], 14, 9, 13, 11), 8 * row);
    }
  }
  return tables;
}

constexpr Tables tables = MakeTables();

constexpr std::uint8_t ByteOf(std::uint32_t word, int index) {
  return static_cast<std::uint8_t>(word >> (8 * index));
}

std::uint32_t Substitute(std::uint32_t word, const std::array<std::uint8_t, 256>& table) {
  return table[ByteOf(word, 0)] | table[ByteOf(word, 1)] << 8 | table[ByteOf(word, 2)] << 16 |
         static_cast<std::uint32_t>(table[ByteOf(word, 3)]) << 24;
}

// Four key words give 10 rounds and 44 schedule words, eight give 14 rounds and 60 words, which
// fills round_keys exactly.
void ExpandKey(const std::uint8_t* key, int key_words, AESContext& context) {
  const int round_count = key_words + 6;
  std::uint32_t* words = context.round_keys;
  std::memcpy(words, key, 4 * static_cast<std::size_t>(key_words));
  std::uint8_t round_constant = 1;
  for (int i = key_words; i < 4 * (round_count + 1); ++i) {
    std::uint32_t word = words[i - 1];
    if (i % key_words == 0) {
      // Words hold their first byte lowest, so a rotation to the right moves that byte to the end,
      // and the round constant lands in the new first byte.
      word = Substitute(std::rotr(word, 8), tables.substitute) ^ round_constant;
      round_constant = Double(round_constant);
    } else if (key_words > 6 && i % key_words == 4) {
      // Keys of eight words get one more substitution in the middle of each group of eight.
      word = Substitute(word, tables.substitute);
    }
    words[i] = words[i - key_words] ^ word;
  }
  // 160 or 224, which still fits the byte; readers divide by 16 again.
  context.rounds = static_cast<std::uint8_t>(round_count * 16);
}

// Turns an encryption schedule into that of the equivalent inverse cipher (FIPS 197, 5.3.5).
void InvertKeys(AESContext& context) {
  const std::size_t round_count = context.rounds / 16;
  std::uint32_t* words = context.round_keys;
  // Reverses the order of the round keys, four words at a time, so that Cipher can walk forward in
  // both directions. With 10 rounds the key in the middle, number 5, stays in place.
  for (std::size_t first = 0, last = round_count; first < last; ++first, --last)
    std::swap_ranges(words + 4 * first, words + 4 * first + 4, words + 4 * last);
  // The first and the last round key are used without column mixing and therefore stay as they
  // are.
  for (std::size_t i = 4; i < 4 * round_count; ++i) {
    std::uint32_t mixed = 0;
    // The decrypt tables undo the substitution before they mix. Substituting first cancels that
    // and leaves the inverse column mixing alone.
    for (int row = 0; row < 4; ++row) mixed ^= tables.decrypt[row][tables.substitute[ByteOf(words[i], row)]];
    words[i] = mixed;
  }
}

Block Load(const std::uint8_t* bytes) {
  Block block;
  std::memcpy(block.data(), bytes, 16);
  return block;
}

void Store(const Block& block, std::uint8_t* bytes) { std::memcpy(bytes, block.data(), 16); }

Block operator^(const Block& a, const Block& b) {
  return {a[0] ^ b[0], a[1] ^ b[1], a[2] ^ b[2], a[3] ^ b[3]};
}

// `step` is the distance between the columns that meet in one: rows shift left to encipher (1) and right to
// decipher (3).
template <int step>
Block Cipher(Block block, const AESContext& context, const WordTables& mix,
             const std::array<std::uint8_t, 256>& last) {
  const std::uint32_t* key = context.round_keys;
  for (std::uint32_t& word : block) word ^= *key++;
  for (int round = context.rounds / 16; round > 1; --round) {
    // A separate block is needed because each new column reads bytes of all four old ones. For
    // column 0, rows 1 and 3 come from columns 1 and 3 when step is 1, and from columns 3 and 1
    // when it is 3.
    Block next;
#pragma GCC unroll 4
    for (int i = 0; i < 4; ++i)
      next[i] = mix[0][ByteOf(block[i], 0)] ^ mix[1][ByteOf(block[(i + step) % 4], 1)] ^
                mix[2][ByteOf(block[(i + 2) % 4], 2)] ^ mix[3][ByteOf(block[(i + 3 * step) % 4], 3)] ^ *key++;
    block = next;
  }
  // The last round has no column mixing, so it reads the plain byte table; the loop above ran one
  // round fewer than the count.
  Block result;
#pragma GCC unroll 4
  for (int i = 0; i < 4; ++i)
    result[i] = (last[ByteOf(block[i], 0)] | last[ByteOf(block[(i + step) % 4], 1)] << 8 |
                 last[ByteOf(block[(i + 2) % 4], 2)] << 16 |
                 static_cast<std::uint32_t>(last[ByteOf(block[(i + 3 * step) % 4], 3)]) << 24) ^
                *key++;
  return result;
}

Block Encrypt(const Block& block, const AESContext& context) {
  return Cipher<1>(block, context, tables.encrypt, tables.substitute);
}

Block Decrypt(const Block& block, const AESContext& context) {
  return Cipher<3>(block, context, tables.decrypt, tables.restore);
}

// Accepts 10, 12 and 14 rounds; a fresh context has 0. The direction isn't recorded, so the caller
// has to pass a context expanded for the operation it calls.
bool IsKeyed(const AESContext& context) {
  return context.rounds == 160 || context.rounds == 192 || context.rounds == 224;
}

// The processor is asked at the first call only; the static keeps the answer.
bool UseInstructions() {
  static const bool has_instructions = Kernels::HasAESInstructions();
  return has_instructions;
}

}  // namespace

namespace Kernels {

void EncryptCBCPortable(const std::uint8_t* input, std::uint8_t* output, std::size_t block_count,
                        std::uint8_t* iv, const AESContext& context) {
  Block chain = Load(iv);
  for (; block_count > 0; --block_count, input += 16, output += 16) {
    // Each block is mixed with the previous ciphertext before it is enciphered. The last
    // ciphertext becomes the IV for the next call.
    chain = Encrypt(Load(input) ^ chain, context);
    Store(chain, output);
  }
  Store(chain, iv);
}

void DecryptCBCPortable(const std::uint8_t* input, std::uint8_t* output, std::size_t block_count,
                        std::uint8_t* iv, const AESContext& context) {
  Block chain = Load(iv);
  for (; block_count > 0; --block_count, input += 16, output += 16) {
    // The ciphertext is copied before the output is written: when both are the same memory, it
    // would otherwise be gone when the next block needs it.
    const Block block = Load(input);
    Store(Decrypt(block, context) ^ chain, output);
    chain = block;
  }
  Store(chain, iv);
}

}  // namespace Kernels

int AESExpandEncryptKey128(const std::uint8_t* key, AESContext& context) {
  ExpandKey(key, 4, context);
  return 0;
}

int AESExpandEncryptKey256(const std::uint8_t* key, AESContext& context) {
  ExpandKey(key, 8, context);
  return 0;
}

int AESExpandDecryptKey128(const std::uint8_t* key, AESContext& context) {
  ExpandKey(key, 4, context);
  // Works on the finished encryption schedule, so it has to follow ExpandKey.
  InvertKeys(context);
  return 0;
}

int AESExpandDecryptKey256(const std::uint8_t* key, AESContext& context) {
  ExpandKey(key, 8, context);
  InvertKeys(context);
  return 0;
}

int AESEncryptBlock(const std::uint8_t* input, std::uint8_t* output, const AESContext& context) {
  if (!IsKeyed(context)) return 1;
  Store(Encrypt(Load(input), context), output);
  return 0;
}

int AESDecryptBlock(const std::uint8_t* input, std::uint8_t* output, const AESContext& context) {
  if (!IsKeyed(context)) return 1;
  Store(Decrypt(Load(input), context), output);
  return 0;
}

int AESEncryptCBC(const std::uint8_t* input, std::uint8_t* output, std::int32_t length, std::uint8_t* iv,
                  const AESContext& context) {
  if (length < 0 || length % 16 != 0) return 1;
  // Nothing to do counts as success, even with a context that has no key, and leaves the IV as it
  // was.
  if (length == 0) return 0;
  if (!IsKeyed(context)) return 1;
  const auto encrypt = UseInstructions() ? Kernels::EncryptCBCFast : Kernels::EncryptCBCPortable;
  encrypt(input, output, static_cast<std::size_t>(length) / 16, iv, context);
  return 0;
}

int AESDecryptCBC(const std::uint8_t* input, std::uint8_t* output, std::int32_t length, std::uint8_t* iv,
                  const AESContext& context) {
  if (length < 0 || length % 16 != 0) return 1;
  if (length == 0) return 0;
  // Checked before a kernel is chosen, since the kernels take the round count from the context
  // without a check.
  if (!IsKeyed(context)) return 1;
  const auto decrypt = UseInstructions() ? Kernels::DecryptCBCFast : Kernels::DecryptCBCPortable;
  decrypt(input, output, static_cast<std::size_t>(length) / 16, iv, context);
  return 0;
}

}  // namespace flx::Common
