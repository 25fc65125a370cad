#pragma once
#include <array>
#include <cstdint>
#include <optional>
#include <vector>

// How passwords become file keys: ISO 32000-1, 7.6.3, for revisions 2 to 4 and ISO 32000-2, 7.6.4, for
// revisions 5 and 6. Results are written only when a password is right.
namespace flx::SDF {

using ByteVector = std::vector<std::uint8_t>;
// RC4 and AES-128 use the first bytes.
using FileKey = std::array<std::uint8_t, 32>;

// What an Encrypt dictionary keeps to check passwords by.
struct PasswordEntries {
  // /O, /U, /OE, /UE and /Perms. Revisions 2 to 4 have 32 bytes in the first two and none of the others.
  std::array<std::uint8_t, 48> owner{}, user{};
  std::array<std::uint8_t, 32> owner_key{}, user_key{};
  std::array<std::uint8_t, 16> permissions_record{};
  // /P
  std::int32_t permissions = -4;
  // /R
  std::uint32_t revision = 3;
  bool encrypt_metadata = true;
  // The first string of the trailer's /ID, part of the key before revision 5.
  ByteVector document_id;
};

// Revisions 2 to 4. Keys have up to 16 bytes; a greater length counts as 16.
void ComputeRC4FileKey(const ByteVector& password, const PasswordEntries& entries, int key_len, FileKey& key);
void ComputeUserEntry(const ByteVector& user_password, const PasswordEntries& entries, int key_len,
                      std::uint8_t* user_entry, FileKey& key);
// Enciphers the 32 bytes of a padded user password into /O, and deciphers /O with the roles swapped.
// With keys under 16 bytes, programs disagree on how much of each digest goes into the next of revision 3:
// most take as much as the key has, and some take all.
void ComputeOwnerEntry(const ByteVector& owner_password, std::uint32_t revision, int key_len,
                       const std::uint8_t* input, std::uint8_t* output, bool whole_digests = false);
std::array<std::uint8_t, 32> PadPassword(const ByteVector& password);

// Revisions 2 to 6.
bool AuthenticateUserPassword(const ByteVector& password, const PasswordEntries& entries, int key_len,
                              FileKey& key);
// For revisions 2 to 4 this gives the user password too, and clears the flag when both are the same.
bool AuthenticateOwnerPassword(const ByteVector& password, const PasswordEntries& entries, int key_len,
                               std::optional<ByteVector>& user_password, bool& distinct_owner_password,
                               FileKey& key);

// Revisions 5 and 6.
bool AuthenticateAESV3Password(bool try_user_password, const ByteVector& password,
                               const PasswordEntries& entries, FileKey& key);
// Turns a SHA-256 hash into that of revision 6. The user entry takes part for the owner password only.
void ComputeHardenedHash(const ByteVector& password, std::uint8_t* hash, const std::uint8_t* user_entry);
// Makes a random file key and all entries of revision 6 for it.
void MakeAESV3Entries(const ByteVector& user_password, const ByteVector& owner_password,
                      PasswordEntries& entries, FileKey& key);
// Puts the permissions under the protection of the file key.
void MakePermissionsRecord(PasswordEntries& entries, const FileKey& key);
// The permissions that the file key protects; none when the record is damaged.
std::optional<std::int32_t> ReadPermissionsRecord(const PasswordEntries& entries, const FileKey& key);

}  // namespace flx::SDF
