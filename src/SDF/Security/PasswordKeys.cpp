/*
 * Derives file keys from passwords, checks passwords against the entries of an Encrypt dictionary,
 * and makes such entries. Up to revision 4 the key is itself a digest of the password and document
 * data, and a password is right when the user entry computed with it matches; the owner's password
 * only deciphers the user's, which then goes the same way. From revision 5 on the file key is
 * random and stored twice, enciphered with a hash of either password. Both ways share
 * PasswordEntries, whose fields must be filled before the steps that hash them.
 */
#include "SDF/Security/PasswordKeys.h"

#include <algorithm>
#include <cstring>
#include <span>

#include "Common/Crypto/AES.h"
#include "Common/Crypto/MD5.h"
#include "Common/Crypto/RC4.h"
#include "Common/Crypto/SHA2.h"
#include "Platform/Random.h"

namespace flx::SDF {
namespace {

using Digest = std::array<std::uint8_t, 16>;

// ISO 32000-1, algorithm 2: what completes a password to 32 bytes.
constexpr std::array<std::uint8_t, 32> s_padding = {
    0x28, 0xbf, 0x4e, 0x5e, 0x4e, 0x75, 0x8a, 0x41, 0x64, 0x00, 0x4e, 0x56, 0xff, 0xfa, 0x01, 0x08,
    0x2e, 0x2e, 0x00, 0xb6, 0xd0, 0x68, 0x3e, 0x80, 0x2f, 0x0c, 0xa9, 0xfe, 0x64, 0x53, 0x69, 0x7a};
// Longer passwords are cut to this many bytes, both when entries are made and when they are
// checked, so the two agree.
constexpr std::size_t s_max_aes_password = 127;
// Where /O and /U of revisions 5 and 6 keep their salts, of 8 bytes each.
constexpr int s_validation_salt = 32, s_key_salt = 40;

// A length of 32 comes out as 16, the size of an MD5 digest, and 0 or less as 1, so first() stays
// within a digest.
std::size_t RC4KeyLength(int key_len) { return static_cast<std::size_t>(std::clamp(key_len, 1, 16)); }

template <class Range>
void Append(ByteVector& bytes, const Range& more) {
  bytes.insert(bytes.end(), more.begin(), more.end());
}

Digest MD5(std::span<const std::uint8_t> bytes) {
  Digest digest;
  Common::MD5Digest(bytes.data(), static_cast<std::int32_t>(bytes.size()), digest.data());
  return digest;
}

// Revisions 3 and 4 encipher 20 times, each time with a variant of the key.
void RepeatRC4(std::span<const std::uint8_t> key, std::uint8_t* bytes) {
  // RC4 XORs the data with a key stream, so the passes may run in either order, and the same call
  // both enciphers and deciphers. The key must fit the 16 bytes of variant.
  Digest variant;
  for (int i = 19; i >= 0; --i) {
    for (std::size_t k = 0; k < key.size(); ++k) variant[k] = static_cast<std::uint8_t>(key[k] ^ i);
    Common::RC4(variant.data(), key.size()).Process(bytes, bytes, 32);
  }
}

FileKey HashPassword(ByteVector password, const std::uint8_t* salt, const std::uint8_t* user_entry,
                     std::uint32_t revision) {
  password.resize(std::min(password.size(), s_max_aes_password));
  Common::SHA256Context context;
  Common::SHA256Init(context);
  Common::SHA256Update(context, password.data(), password.size());
  Common::SHA256Update(context, salt, 8);
  // All 48 bytes go in, salts included. This ties an owner hash to one user entry, so a change of
  // the user entry makes the owner entry useless.
  if (user_entry) Common::SHA256Update(context, user_entry, 48);
  FileKey hash;
  Common::SHA256Final(context, hash.data());
  // Revision 5 stops at the plain SHA-256 hash. The hardening starts from that hash and needs the
  // password as cut above.
  if (revision >= 6) ComputeHardenedHash(password, hash.data(), user_entry);
  return hash;
}

bool IsRightPassword(const ByteVector& password, const std::array<std::uint8_t, 48>& entry,
                     const std::uint8_t* user_entry, std::uint32_t revision) {
  const FileKey hash = HashPassword(password, entry.data() + s_validation_salt, user_entry, revision);
  return std::equal(hash.begin(), hash.end(), entry.begin());
}

// The file key is kept enciphered with a hash of each password. The cipher runs without padding or IV.
FileKey DecipherFileKey(const FileKey& hash, const std::array<std::uint8_t, 32>& enciphered) {
  Common::AESContext context;
  Common::AESExpandDecryptKey256(hash.data(), context);
  Digest iv{};
  FileKey key;
  Common::AESDecryptCBC(enciphered.data(), key.data(), 32, iv.data(), context);
  return key;
}

std::array<std::uint8_t, 32> EncipherFileKey(const FileKey& hash, const FileKey& key) {
  Common::AESContext context;
  Common::AESExpandEncryptKey256(hash.data(), context);
  Digest iv{};
  std::array<std::uint8_t, 32> enciphered;
  Common::AESEncryptCBC(key.data(), enciphered.data(), 32, iv.data(), context);
  return enciphered;
}

// Fills /U and /UE, or /O and /OE when there is a user entry.
void MakeAESV3Entry(const ByteVector& password, const std::uint8_t* user_entry, const FileKey& key,
                    std::array<std::uint8_t, 48>& entry, std::array<std::uint8_t, 32>& enciphered_key) {
  // This fills the last 16 bytes, which are both salts. It has to come before the hashes, which
  // read them.
  Platform::FillRandom(std::span(entry).subspan(s_validation_salt));
  const FileKey hash = HashPassword(password, entry.data() + s_validation_salt, user_entry, 6);
  std::copy(hash.begin(), hash.end(), entry.begin());
  // The hash in the entry can be read from the file, so the file key is enciphered with another
  // one, taken with the second salt.
  enciphered_key = EncipherFileKey(HashPassword(password, entry.data() + s_key_salt, user_entry, 6), key);
}

}  // namespace

std::array<std::uint8_t, 32> PadPassword(const ByteVector& password) {
  std::array<std::uint8_t, 32> padded;
  // A password of 5 bytes is followed by the first 27 of the padding, an empty one gives the
  // padding itself, and one of 32 or more is cut and gets none.
  const std::size_t length = std::min(password.size(), padded.size());
  std::copy_n(password.begin(), length, padded.begin());
  std::copy_n(s_padding.begin(), padded.size() - length,
              padded.begin() + static_cast<std::ptrdiff_t>(length));
  return padded;
}

void ComputeRC4FileKey(const ByteVector& password, const PasswordEntries& entries, int key_len,
                       FileKey& key) {
  ByteVector input;
  Append(input, PadPassword(password));
  Append(input, std::span(entries.owner).first(32));
  const auto permissions = static_cast<std::uint32_t>(entries.permissions);
  // The lowest byte goes first: permissions of -4 add fc ff ff ff.
  for (int shift = 0; shift < 32; shift += 8)
    input.push_back(static_cast<std::uint8_t>(permissions >> shift));
  Append(input, entries.document_id);
  // With metadata left plain the key differs, so a wrong flag makes a right password fail.
  if (entries.revision >= 4 && !entries.encrypt_metadata) input.insert(input.end(), 4, 0xff);

  Digest digest = MD5(input);
  // Each round hashes only as many bytes as the key has, which is 5 for a key of 40 bits.
  if (entries.revision >= 3)
    for (int i = 0; i < 50; ++i) digest = MD5(std::span(digest).first(RC4KeyLength(key_len)));
  // This writes 16 bytes and leaves the rest of the key alone. Callers take the first key_len of
  // them.
  std::copy(digest.begin(), digest.end(), key.begin());
}

void ComputeUserEntry(const ByteVector& user_password, const PasswordEntries& entries, int key_len,
                      std::uint8_t* user_entry, FileKey& key) {
  ComputeRC4FileKey(user_password, entries, key_len, key);
  const auto rc4_key = std::span(key).first(RC4KeyLength(key_len));
  if (entries.revision == 2) {
    Common::RC4(rc4_key.data(), rc4_key.size()).Process(s_padding.data(), user_entry, 32);
  } else if (entries.revision == 3 || entries.revision == 4) {
    // Only the first 16 bytes come from the digest. The other 16 are enciphered as the caller left
    // them in the buffer, so they prove nothing about a password.
    ByteVector input;
    Append(input, s_padding);
    Append(input, entries.document_id);
    const Digest digest = MD5(input);
    std::copy(digest.begin(), digest.end(), user_entry);
    RepeatRC4(rc4_key, user_entry);
  }
}

void ComputeOwnerEntry(const ByteVector& owner_password, std::uint32_t revision, int key_len,
                       const std::uint8_t* input, std::uint8_t* output, bool whole_digests) {
  Digest digest = MD5(PadPassword(owner_password));
  // This is a view of digest, not a copy. After the 50 rounds below it shows the final digest,
  // which is the key that RepeatRC4 needs.
  const auto rc4_key = std::span(digest).first(RC4KeyLength(key_len));
  if (revision == 2) {
    Common::RC4(rc4_key.data(), rc4_key.size()).Process(input, output, 32);
    return;
  }
  const std::size_t hashed = whole_digests ? digest.size() : rc4_key.size();
  for (int i = 0; i < 50; ++i) digest = MD5(std::span(digest).first(hashed));
  // RepeatRC4 works in place, so the input is copied to the output first. The input stays intact
  // for another try with the other kind of digests.
  std::memmove(output, input, 32);
  RepeatRC4(rc4_key, output);
}

bool AuthenticateUserPassword(const ByteVector& password, const PasswordEntries& entries, int key_len,
                              FileKey& key) {
  if (entries.revision == 5 || entries.revision == 6)
    return AuthenticateAESV3Password(true, password, entries, key);
  if (entries.revision < 2 || entries.revision > 4) return false;

  // The key is computed apart and handed over only after the comparison, so a wrong password
  // leaves the caller's key as it was.
  FileKey candidate{};
  std::array<std::uint8_t, 32> user_entry{};
  ComputeUserEntry(password, entries, key_len, user_entry.data(), candidate);
  // The other half is arbitrary from revision 3 on.
  const std::size_t compared = entries.revision == 2 ? 32 : 16;
  if (!std::equal(user_entry.begin(), user_entry.begin() + compared, entries.user.begin())) return false;
  key = candidate;
  return true;
}

bool AuthenticateOwnerPassword(const ByteVector& password, const PasswordEntries& entries, int key_len,
                               std::optional<ByteVector>& user_password, bool& distinct_owner_password,
                               FileKey& key) {
  if (entries.revision == 5 || entries.revision == 6)
    return AuthenticateAESV3Password(false, password, entries, key);

  // What /O deciphers to is a user password already padded to 32 bytes. PadPassword leaves that
  // length alone, so it can be tested as it is.
  ByteVector recovered(32);
  const auto opens = [&](bool whole_digests) {
    ComputeOwnerEntry(password, entries.revision, key_len, entries.owner.data(), recovered.data(),
                      whole_digests);
    return AuthenticateUserPassword(recovered, entries, key_len, key);
  };
  // With a key of 16 bytes both ways give the same result, and the second try can only repeat the
  // first.
  if (!opens(false) && !opens(true)) return false;
  // The comparison is between padded forms, so passwords that differ only after byte 32 count as
  // the same.
  const auto padded = PadPassword(password);
  if (std::equal(padded.begin(), padded.end(), recovered.begin())) distinct_owner_password = false;
  std::size_t length = 0;
  // Looks for the shortest length after which only the beginning of the padding follows. A padded
  // "abc" gives 3. The loop ends at 32 at the latest, where an empty rest matches.
  while (!std::equal(recovered.begin() + static_cast<std::ptrdiff_t>(length), recovered.end(),
                     s_padding.begin()))
    ++length;
  recovered.resize(length);
  user_password = std::move(recovered);
  return true;
}

bool AuthenticateAESV3Password(bool try_user_password, const ByteVector& password,
                               const PasswordEntries& entries, FileKey& key) {
  const std::uint8_t* user = entries.user.data();
  // The owner entry is checked first even when the user password is asked for, so true alone
  // doesn't tell which of the two it was.
  if (IsRightPassword(password, entries.owner, user, entries.revision)) {
    const FileKey hash = HashPassword(password, entries.owner.data() + s_key_salt, user, entries.revision);
    key = DecipherFileKey(hash, entries.owner_key);
    return true;
  }
  if (!try_user_password || !IsRightPassword(password, entries.user, nullptr, entries.revision)) return false;
  key =
      DecipherFileKey(HashPassword(password, user + s_key_salt, nullptr, entries.revision), entries.user_key);
  return true;
}

void ComputeHardenedHash(const ByteVector& password, std::uint8_t* hash, const std::uint8_t* user_entry) {
  constexpr std::size_t copies = 64;
  std::uint8_t state[64];
  std::copy_n(hash, 32, state);
  std::size_t state_size = 32;
  ByteVector bytes;
  // At least 64 rounds run, and more while the last enciphered byte is above round - 32. After 64
  // rounds a last byte of 32 ends the loop and 33 brings another round. The first test
  // short-circuits, so back() isn't called on the empty vector.
  for (int round = 0; round < 64 || round < bytes.back() + 32; ++round) {
    bytes.assign(password.begin(), password.end());
    bytes.insert(bytes.end(), state, state + state_size);
    if (user_entry) bytes.insert(bytes.end(), user_entry, user_entry + 48);
    const std::size_t size = bytes.size();
    // With 64 copies the size is a multiple of the 16-byte AES block whatever the password's
    // length, so no padding is needed.
    bytes.resize(size * copies);
    for (std::size_t i = 1; i < copies; ++i) std::copy_n(bytes.data(), size, bytes.data() + i * size);

    Common::AESContext cipher;
    // The first 16 bytes of the state are the key and the next 16 the IV. Each hash below leaves
    // at least 32 bytes there.
    Common::AESExpandEncryptKey128(state, cipher);
    Common::AESEncryptCBC(bytes.data(), bytes.data(), static_cast<std::int32_t>(bytes.size()), state + 16,
                          cipher);

    // The choice depends on the first 16 bytes as one big number modulo 3. As 256 leaves 1 when
    // divided by 3, the sum of the bytes has the same remainder: 1 and 2 make 258 as a number and
    // 3 as a sum, both divisible.
    int sum = 0;
    for (int i = 0; i < 16; ++i) sum += bytes[static_cast<std::size_t>(i)];
    if (sum % 3 == 0) {
      Common::SHA256Context context;
      Common::SHA256Init(context);
      Common::SHA256Update(context, bytes.data(), bytes.size());
      Common::SHA256Final(context, state);
      state_size = 32;
    } else {
      const int words = sum % 3 == 1 ? 6 : 8;
      Common::SHA512Context context;
      (words == 6 ? Common::SHA384Init : Common::SHA512Init)(context);
      Common::SHA512Update(context, bytes.data(), bytes.size());
      Common::SHA512Final(context, state, words);
      // SHA-384 gives 6 words or 48 bytes, and SHA-512 gives 8 words or 64. All of them enter the
      // next round, though only 32 are returned.
      state_size = static_cast<std::size_t>(words) * 8;
    }
  }
  std::copy_n(state, 32, hash);
}

void MakeAESV3Entries(const ByteVector& user_password, const ByteVector& owner_password,
                      PasswordEntries& entries, FileKey& key) {
  Platform::FillRandom(key);
  entries.revision = 6;
  // The user entry must be complete before the owner's, which hashes it.
  MakeAESV3Entry(user_password, nullptr, key, entries.user, entries.user_key);
  MakeAESV3Entry(owner_password, entries.user.data(), key, entries.owner, entries.owner_key);
  MakePermissionsRecord(entries, key);
}

void MakePermissionsRecord(PasswordEntries& entries, const FileKey& key) {
  auto& record = entries.permissions_record;
  // Random bytes go everywhere first, and those from 12 on stay. The permissions take 0 to 3,
  // lowest first.
  Platform::FillRandom(record);
  const auto permissions = static_cast<std::uint32_t>(entries.permissions);
  for (int i = 0; i < 4; ++i) record[i] = static_cast<std::uint8_t>(permissions >> (8 * i));
  std::fill_n(record.begin() + 4, 4, 0xff);
  record[8] = entries.encrypt_metadata ? 'T' : 'F';
  std::copy_n("adb", 3, record.begin() + 9);
  Common::AESContext context;
  Common::AESExpandEncryptKey256(key.data(), context);
  // The record is exactly one AES block, so it is enciphered in place without chaining.
  Common::AESEncryptBlock(record.data(), record.data(), context);
}

std::optional<std::int32_t> ReadPermissionsRecord(const PasswordEntries& entries, const FileKey& key) {
  Common::AESContext context;
  Common::AESExpandDecryptKey256(key.data(), context);
  Digest record;
  Common::AESDecryptBlock(entries.permissions_record.data(), record.data(), context);
  // Deciphering with a wrong key gives no error of its own, so these three letters are the test.
  if (std::memcmp(record.data() + 9, "adb", 3) != 0) return std::nullopt;
  std::uint32_t permissions = 0;
  // The highest byte is taken first: fc ff ff ff in the record becomes 0xfffffffc, which is -4.
  for (int i = 3; i >= 0; --i) permissions = permissions << 8 | record[i];
  return static_cast<std::int32_t>(permissions);
}

}  // namespace flx::SDF
