#pragma once
#include <cstdint>

// AES (FIPS 197) with keys of 128 and 256 bits, by the block and in CBC mode. The functions return 0, or 1
// when they refused.
namespace flx::Common {

// The round keys for one direction: words that hold their first byte lowest.
struct AESContext {
  std::uint32_t round_keys[60] = {};
  // The number of rounds times 16; 0 before a key is set.
  std::uint8_t rounds = 0;
};

int AESExpandEncryptKey128(const std::uint8_t* key, AESContext& context);
int AESExpandEncryptKey256(const std::uint8_t* key, AESContext& context);
int AESExpandDecryptKey128(const std::uint8_t* key, AESContext& context);
int AESExpandDecryptKey256(const std::uint8_t* key, AESContext& context);

// Input and output may be the same. Refuses a context without key.
int AESEncryptBlock(const std::uint8_t* input, std::uint8_t* output, const AESContext& context);
int AESDecryptBlock(const std::uint8_t* input, std::uint8_t* output, const AESContext& context);

// Whole blocks only, without padding: a length that is no multiple of 16 is refused. Input and output may be
// the same. The IV is left ready for the data that follow.
int AESEncryptCBC(const std::uint8_t* input, std::uint8_t* output, std::int32_t length, std::uint8_t* iv,
                  const AESContext& context);
int AESDecryptCBC(const std::uint8_t* input, std::uint8_t* output, std::int32_t length, std::uint8_t* iv,
                  const AESContext& context);

}  // namespace flx::Common
