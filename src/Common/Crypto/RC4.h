#pragma once
#include <cstddef>
#include <cstdint>

namespace flx::Common {

// The RC4 stream cipher; the same operation enciphers and deciphers.
class RC4 {
public:
  RC4() = default;
  RC4(const std::uint8_t* key, std::size_t key_length) { Init(key, key_length); }

  // The key has 1 to 256 bytes.
  void Init(const std::uint8_t* key, std::size_t key_length);
  // Continues the key stream of the previous call. Input and output may be the same.
  void Process(const std::uint8_t* input, std::uint8_t* output, std::size_t length);

private:
  std::uint8_t m_i = 0;
  std::uint8_t m_j = 0;
  std::uint8_t m_permutation[256] = {};
};

}  // namespace flx::Common
