#pragma once
#include <array>
#include <cstddef>
#include <cstdint>

namespace flx::Common {
struct AESContext;
}

// The inner loops of AES and SHA-256, once for any processor and once for those with instructions of their
// own. AES.h and SHA2.h choose; call those.
namespace flx::Common::Kernels {

bool HasAESInstructions();
bool HasSHAInstructions();

// CBC mode over whole blocks. The context is keyed for the direction.
void EncryptCBCPortable(const std::uint8_t* input, std::uint8_t* output, std::size_t block_count,
                        std::uint8_t* iv, const AESContext& context);
void DecryptCBCPortable(const std::uint8_t* input, std::uint8_t* output, std::size_t block_count,
                        std::uint8_t* iv, const AESContext& context);
void EncryptCBCFast(const std::uint8_t* input, std::uint8_t* output, std::size_t block_count,
                    std::uint8_t* iv, const AESContext& context);
void DecryptCBCFast(const std::uint8_t* input, std::uint8_t* output, std::size_t block_count,
                    std::uint8_t* iv, const AESContext& context);

extern const std::array<std::uint32_t, 64> s_sha256_constants;
void SHA256Portable(const std::uint8_t* blocks, std::size_t count, std::uint32_t* state);
void SHA256Fast(const std::uint8_t* blocks, std::size_t count, std::uint32_t* state);

}  // namespace flx::Common::Kernels
