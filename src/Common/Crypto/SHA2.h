#pragma once
#include <cstddef>
#include <cstdint>

// SHA-256, SHA-384 and SHA-512 (FIPS 180-4): Init, any number of Updates, Final. A context is used again
// after another Init.
namespace flx::Common {

struct SHA256Context {
  std::uint8_t buffer[64];
  std::uint32_t state[8];
  // Bytes hashed so far.
  std::uint64_t count;
};

// SHA-384 too: it starts from other values and returns 6 words.
struct SHA512Context {
  std::uint8_t buffer[128];
  std::uint64_t state[8];
  std::uint64_t count;
};

void SHA256Init(SHA256Context& context);
void SHA384Init(SHA512Context& context);
void SHA512Init(SHA512Context& context);

void SHA256Update(SHA256Context& context, const std::uint8_t* data, std::size_t length);
void SHA512Update(SHA512Context& context, const std::uint8_t* data, std::size_t length);

// 32 bytes.
void SHA256Final(SHA256Context& context, std::uint8_t* digest);
// A word has 8 bytes: 6 words for SHA-384, 8 for SHA-512.
void SHA512Final(SHA512Context& context, std::uint8_t* digest, int word_count);

// Takes one block into the state.
void SHA256Transform(const std::uint8_t* block, std::uint32_t* state);
void SHA512Transform(const std::uint8_t* block, std::uint64_t* state);

}  // namespace flx::Common
