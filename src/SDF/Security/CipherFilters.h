#pragma once
#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>

#include "Common/Crypto/AES.h"
#include "Common/Crypto/RC4.h"
#include "Filters/Filter.h"

// Input filters that encipher and decipher stream data on their way.
namespace flx::Filters {

class CipherFilter : public BufFilter {
public:
  std::uint64_t SetStreamLength(std::uint64_t length) override;
  void Flush() override {}

protected:
  explicit CipherFilter(std::unique_ptr<Filter> source);
  // Moves up to that many bytes from the source. Fewer mean the end of the data.
  std::size_t ReadSource(std::uint8_t* bytes, std::size_t length);
};

// RC4, in either direction.
class CryptoFilter final : public CipherFilter {
public:
  CryptoFilter(std::unique_ptr<Filter> source, std::span<const std::uint8_t> key);
  const char* GetName() const override { return "CryptoFilter"; }
  std::uint64_t Process() override;

private:
  Common::RC4 m_cipher;
};

// AES in CBC mode, as PDF stores it: a random IV, then the data, padded to whole blocks. The key has 16 or
// 32 bytes.
class AESEncryptFilter final : public CipherFilter {
public:
  AESEncryptFilter(std::unique_ptr<Filter> source, std::span<const std::uint8_t> key);
  const char* GetName() const override { return "AESEncryptFilter"; }
  std::uint64_t Process() override;

private:
  Common::AESContext m_cipher;
  std::uint8_t m_iv[16] = {};
  bool m_iv_written = false;
  bool m_finished = false;
};

class AESDecryptFilter final : public CipherFilter {
public:
  // Takes the IV from the source at once.
  AESDecryptFilter(std::unique_ptr<Filter> source, std::span<const std::uint8_t> key);
  const char* GetName() const override { return "AESDecryptFilter"; }
  std::uint64_t Process() override;

private:
  Common::AESContext m_cipher;
  std::uint8_t m_iv[16] = {};
  bool m_finished = false;
  // The last block of the buffer waits for the next call, since it may end in padding.
  bool m_holds_block = false;
};

}  // namespace flx::Filters
