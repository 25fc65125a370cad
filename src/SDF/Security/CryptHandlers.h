#pragma once
#include <cstdint>
#include <memory>
#include <vector>

#include "Common/Crypto/AES.h"
#include "SDF/Security/PasswordKeys.h"
#include "SDF/SecurityHandler.h"

namespace flx::SDF {
class StdSecurityHandler;

// The cipher of one crypt filter (an entry of /CF). It belongs to the standard handler, its parent, and asks
// that for everything but ciphers.
class CryptHandler : public SecurityHandler {
public:
  void OnAuthorizeFailure() override;
  bool RequestAuthorization(Permission permission) override;
  bool RequestSecurityEdit(SDFDoc& doc) override;
  Obj* FillEncryptDict(SDFDoc& doc) override;
  bool GetPermission(Permission permission) override;
  // The custom data are the parent, a StdSecurityHandler.
  void Initialize(SDFDoc& doc, Obj* encrypt_dict, void* custom_data) override;

  void SetParent(StdSecurityHandler& parent) { mp_parent = &parent; }
  virtual bool UsesAES() const { return false; }
  // Whether the document opens only with this filter's password. Otherwise that may wait for an attachment.
  bool IsNeededToOpen() const { return m_needed_to_open; }
  void SetNeededToOpen(bool needed) { m_needed_to_open = needed; }
  // False after a password that was wrong.
  bool HasKey() const { return m_has_key; }
  void SetHasKey(bool has_key) { m_has_key = has_key; }

protected:
  CryptHandler(std::uint32_t algorithm_version, int key_len);
  CryptHandler(const CryptHandler&) = default;
  // Asks the parent to find the key with its passwords.
  bool FindFileKey(std::uint32_t revision, FileKey& key) const;

private:
  StdSecurityHandler* mp_parent = nullptr;
  bool m_needed_to_open = true;
  bool m_has_key = true;
};

// For crypt filters without cipher.
class NoneCryptHandler final : public CryptHandler {
public:
  NoneCryptHandler() : CryptHandler(2, 0) {}
  bool Authorize(Permission) override { return true; }
  std::unique_ptr<Filters::Filter> CreateEncryptFilter(std::unique_ptr<Filters::Filter> input,
                                                       std::uint32_t obj_num, std::uint16_t gen_num) override;
  std::unique_ptr<Filters::Filter> CreateDecryptFilter(std::unique_ptr<Filters::Filter> input,
                                                       std::uint32_t obj_num, std::uint16_t gen_num) override;
  void EncryptString(std::vector<std::uint8_t>&, std::uint32_t, std::uint16_t) override {}
  void DecryptString(std::vector<std::uint8_t>&, std::uint32_t, std::uint16_t) override {}
  std::unique_ptr<SecurityHandler> Clone() const override;
};

// RC4.
class V2CryptHandler final : public CryptHandler {
public:
  V2CryptHandler() : CryptHandler(2, 16) {}
  bool Authorize(Permission permission) override;
  void Initialize(SDFDoc& doc, Obj* encrypt_dict, void* custom_data) override;
  std::unique_ptr<Filters::Filter> CreateEncryptFilter(std::unique_ptr<Filters::Filter> input,
                                                       std::uint32_t obj_num, std::uint16_t gen_num) override;
  std::unique_ptr<Filters::Filter> CreateDecryptFilter(std::unique_ptr<Filters::Filter> input,
                                                       std::uint32_t obj_num, std::uint16_t gen_num) override;
  void EncryptString(std::vector<std::uint8_t>& bytes, std::uint32_t obj_num, std::uint16_t gen_num) override;
  void DecryptString(std::vector<std::uint8_t>& bytes, std::uint32_t obj_num, std::uint16_t gen_num) override;
  std::unique_ptr<SecurityHandler> Clone() const override;

private:
  FileKey m_key{};
};

// AES with 128 bits.
class AESV2CryptHandler final : public CryptHandler {
public:
  AESV2CryptHandler() : CryptHandler(4, 16) {}
  explicit AESV2CryptHandler(const FileKey& key) : CryptHandler(4, 16), m_key(key) {}
  bool Authorize(Permission permission) override;
  bool UsesAES() const override { return true; }
  std::unique_ptr<Filters::Filter> CreateEncryptFilter(std::unique_ptr<Filters::Filter> input,
                                                       std::uint32_t obj_num, std::uint16_t gen_num) override;
  std::unique_ptr<Filters::Filter> CreateDecryptFilter(std::unique_ptr<Filters::Filter> input,
                                                       std::uint32_t obj_num, std::uint16_t gen_num) override;
  void EncryptString(std::vector<std::uint8_t>& bytes, std::uint32_t obj_num, std::uint16_t gen_num) override;
  void DecryptString(std::vector<std::uint8_t>& bytes, std::uint32_t obj_num, std::uint16_t gen_num) override;
  std::unique_ptr<SecurityHandler> Clone() const override;

private:
  FileKey m_key{};
};

// AES with 256 bits.
class AESV3CryptHandler final : public CryptHandler {
public:
  explicit AESV3CryptHandler(std::uint32_t revision);
  // For a new file, of revision 6.
  explicit AESV3CryptHandler(const FileKey& key);
  bool Authorize(Permission permission) override;
  bool UsesAES() const override { return true; }
  std::unique_ptr<Filters::Filter> CreateEncryptFilter(std::unique_ptr<Filters::Filter> input,
                                                       std::uint32_t obj_num, std::uint16_t gen_num) override;
  std::unique_ptr<Filters::Filter> CreateDecryptFilter(std::unique_ptr<Filters::Filter> input,
                                                       std::uint32_t obj_num, std::uint16_t gen_num) override;
  void EncryptString(std::vector<std::uint8_t>& bytes, std::uint32_t obj_num, std::uint16_t gen_num) override;
  void DecryptString(std::vector<std::uint8_t>& bytes, std::uint32_t obj_num, std::uint16_t gen_num) override;
  std::unique_ptr<SecurityHandler> Clone() const override;

private:
  void SetKey(const FileKey& key);

  std::uint32_t m_revision;
  FileKey m_key{};
  // Every string uses the same key, so it is expanded once.
  Common::AESContext m_encrypt_context;
  Common::AESContext m_decrypt_context;
};

// The key of one object, from the file key of the given length: 16 bytes, of which RC4 uses the first
// key_len + 5.
std::array<std::uint8_t, 16> CryptHandlerObjectKey(const FileKey& file_key, int key_len,
                                                   std::uint32_t obj_num, std::uint16_t gen_num,
                                                   bool for_aes);
// Used by the standard handler and its crypt filters alike.
void ApplyRC4(const FileKey& file_key, int key_len, std::uint32_t obj_num, std::uint16_t gen_num,
              std::vector<std::uint8_t>& bytes);
std::unique_ptr<Filters::Filter> CreateRC4Filter(const FileKey& file_key, int key_len, std::uint32_t obj_num,
                                                 std::uint16_t gen_num,
                                                 std::unique_ptr<Filters::Filter> input);

}  // namespace flx::SDF
