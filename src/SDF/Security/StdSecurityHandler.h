#pragma once
#include <atomic>
#include <cstddef>
#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "SDF/Security/PasswordKeys.h"
#include "SDF/SecurityHandler.h"

namespace flx::SDF {
class CryptHandler;

// Security by passwords, the /Standard filter: RC4, AES-128 and AES-256.
class StdSecurityHandler : public SecurityHandler {
public:
  // Throws when the algorithm (/V) can't use a key of that length.
  StdSecurityHandler(int key_bits, std::uint32_t algorithm_version, const char* name);
  ~StdSecurityHandler() override;

  bool Authorize(Permission permission) override;
  bool RequestAuthorization(Permission) override { return false; }
  bool RequestSecurityEdit(SDFDoc&) override { return false; }
  // The settings of one document's handler can't be written into another, whose own key would be lost.
  Obj* FillEncryptDict(SDFDoc& doc) override;
  // Not for the handler that the document has.
  void Initialize(SDFDoc& doc, Obj* encrypt_dict, void* custom_data) override;
  std::unique_ptr<Filters::Filter> CreateEncryptFilter(std::unique_ptr<Filters::Filter> input,
                                                       std::uint32_t obj_num, std::uint16_t gen_num) override;
  std::unique_ptr<Filters::Filter> CreateDecryptFilter(std::unique_ptr<Filters::Filter> input,
                                                       std::uint32_t obj_num, std::uint16_t gen_num) override;
  void EncryptString(std::vector<std::uint8_t>& bytes, std::uint32_t obj_num, std::uint16_t gen_num) override;
  void DecryptString(std::vector<std::uint8_t>& bytes, std::uint32_t obj_num, std::uint16_t gen_num) override;
  // The copy counts as changed, and encrypts metadata whatever this one does.
  std::unique_ptr<SecurityHandler> Clone() const override;
  // A changed handler stays so until a save has written it, or nobody could open the next file.
  void SetChanged(bool changed) override;
  // For the document, after that save.
  void SetWritten();

  // For one password that may be either; null changes nothing.
  void SetBothPasswords(const std::uint8_t* password, std::size_t length);
  // Passwords for opening, and afterwards for the next save. Once a document is open, these and all other
  // settings mark the handler changed. The Encrypt dictionary of a changed one needs both passwords:
  // FillEncryptDict throws when the one that opened the file doesn't tell the other, and that wasn't set
  // either.
  void SetUserPassword(ByteVector password);
  void SetOwnerPassword(ByteVector password);
  // For a copy that is to protect another document: both passwords open that too, also one that isn't known.
  // False in files of revision 5, which nobody writes any more. There an owner's password that isn't known
  // gives way to one that nobody knows, so users get no more rights, and a user's to the owner's.
  bool KeepPasswords();
  const ByteVector& GetUserPassword() const { return m_user_password; }
  const ByteVector& GetOwnerPassword() const { return m_owner_password; }
  // Grants or refuses e_modify_contents to e_assemble; ignores the others.
  void SetPermission(Permission permission, bool granted);
  // The revision (/R) decides the algorithm and the key length too.
  void SetRevision(std::uint32_t revision);
  std::uint32_t GetRevision() const { return m_rev_num; }
  void SetEncryptMetadata(bool encrypt);
  bool GetEncryptMetadata() const { return m_encrypt_metadata; }
  // False when the owner password that opened the document is the user password too.
  bool HasDistinctOwnerPassword() const { return m_distinct_owner_password; }

  // No other handler ever has this number, copies included.
  std::uint64_t GetSerial() const { return m_serial; }

  bool UsesAESForStreams() const;
  // Whether streams of /Type /Metadata are left alone, both in the file read and in the one being written.
  // Clones keep the answer.
  bool LeavesMetadataPlain() const;
  // The cipher of a crypt filter, for streams that name their own; null for "Identity" and unknown names.
  // Throws when it still needs a password.
  SecurityHandler* FindCryptHandler(const std::string& crypt_filter_name) const;
  // The crypt filter of attachments that name none. Empty when they are enciphered like all streams.
  const std::string& GetAttachmentFilter() const { return m_attachment_filter; }
  // False when the document opened without the password that some of its attachments need.
  bool HasAllKeys() const;
  // What strings and streams use; null when they aren't enciphered.
  SecurityHandler* GetStringCryptHandler() const;
  SecurityHandler* GetStreamCryptHandler() const;
  void ClearCryptHandlers();

protected:
  // For subclasses that clone themselves. The crypt handlers of the copy answer to the copy.
  StdSecurityHandler(const StdSecurityHandler& other);

private:
  friend class CryptHandler;
  // The outcome of the present passwords with one kind of key.
  struct Attempt {
    std::uint32_t revision;
    int key_len;
    bool authenticated;
    bool is_owner;
    FileKey key;
  };

  // Finds the file key with the passwords. On success only, the owner flag tells which of them was right.
  bool FindFileKey(std::uint32_t revision, int key_len, FileKey& key);
  Attempt TryPasswords(std::uint32_t revision, int key_len);
  bool AuthorizeOpening();
  // False when that is the present one.
  bool ReplacePassword(ByteVector& present, ByteVector password);
  void CheckPasswordsAreKnown() const;
  void ReadCryptFilters(SDFDoc& doc);
  PasswordEntries MakeEntries(const SDFDoc& doc, FileKey& key) const;
  void WriteEntries(Obj& dict) const;
  bool HasCryptFilters() const { return m_algorithm_version == 4 || m_algorithm_version == 5; }

  static inline std::atomic<std::uint64_t> s_last_serial = 0;

  const std::uint64_t m_serial = ++s_last_serial;
  // Owned by the document. Null until one was read or built.
  Obj* mp_encrypt_dict = nullptr;
  // As the Encrypt dictionary has them. The settings below are for the next one.
  PasswordEntries m_entries;
  // Those that go on checking the passwords in another document, until there are new ones, with the file key
  // of revision 6.
  std::optional<PasswordEntries> m_kept_entries;
  FileKey m_kept_key{};
  std::uint32_t m_rev_num = 3;
  std::int32_t m_permissions = -4;
  bool m_encrypt_metadata = true;
  ByteVector m_user_password;
  ByteVector m_owner_password;
  // The passwords are one, given to open a document with. Which of the two it is shows then.
  bool m_one_password = false;
  bool m_distinct_owner_password = false;
  // False for a password of the opened file that isn't known. Another must not be written in its place
  // unasked.
  bool m_knows_user_password = true, m_knows_owner_password = true;
  bool m_is_open = true;
  // False while there are settings that the Encrypt dictionary doesn't have.
  bool m_is_written = true;
  // Whether /P was compared with its protected copy.
  bool m_permissions_verified = false;
  FileKey m_key{};
  // Passwords of revision 6 cost milliseconds each, and several crypt filters mostly share their key.
  std::vector<Attempt> m_attempts;

  std::map<std::string, std::unique_ptr<CryptHandler>> m_crypt_handlers;
  CryptHandler* mp_string_handler = nullptr;
  CryptHandler* mp_stream_handler = nullptr;
  std::string m_attachment_filter;
};

}  // namespace flx::SDF
