/*
 * Checks how passwords turn into file keys and into the entries of an Encrypt dictionary, and back
 * again. A table of encrypted files supplies entries, passwords and keys to compare with, so the
 * derivation is measured against results from elsewhere. Where the tests make entries themselves,
 * up to revision 4 the owner entry comes first, since the user entry is computed from it.
 * Authentication then has to find the same key through either password.
 */
#include "SDF/Security/PasswordKeys.h"

#include <gtest/gtest.h>

#include "SDF/EncryptedFiles.h"

namespace flx::SDF {
namespace {

// Keys shorter than the fixed array leave its rest without meaning, so comparisons look at the
// first length bytes.
ByteVector Cut(const FileKey& key, int length) { return {key.begin(), key.begin() + length}; }

TEST(PasswordKeys, BothPasswordsGiveTheFileKey) {
  for (const EncryptedFile& file : s_encrypted_files) {
    const PasswordEntries entries = file.Entries();
    const int key_len = file.KeyLength();
    FileKey key{};
    EXPECT_TRUE(AuthenticateUserPassword(TextBytes(file.user_password), entries, key_len, key)) << file.name;
    EXPECT_EQ(Cut(key, key_len), HexBytes(file.key)) << file.name;

    key = {};
    std::optional<ByteVector> user_password;
    bool distinct = true;
    EXPECT_TRUE(AuthenticateOwnerPassword(TextBytes("owner"), entries, key_len, user_password, distinct, key))
        << file.name;
    EXPECT_EQ(Cut(key, key_len), HexBytes(file.key)) << file.name;
    EXPECT_TRUE(distinct);
    // Up to revision 4 the O entry holds the user password, enciphered with a key from the owner
    // password, so the owner can recover it. Later revisions store just a hash and the file key.
    ASSERT_EQ(user_password.has_value(), file.revision < 5) << file.name;
    if (user_password) {
      // Both sides are padded because the O entry is made from the padded form.
      EXPECT_EQ(PadPassword(*user_password), PadPassword(TextBytes(file.user_password)));
    }
  }
}

TEST(PasswordKeys, WrongPasswordsLeaveTheKeyAlone) {
  for (const EncryptedFile& file : s_encrypted_files) {
    const PasswordEntries entries = file.Entries();
    // These values stand for a key found earlier, which a failed attempt must not overwrite.
    FileKey key{1, 2, 3};
    std::optional<ByteVector> user_password;
    bool distinct = true;
    EXPECT_FALSE(AuthenticateUserPassword(TextBytes("wrong"), entries, file.KeyLength(), key)) << file.name;
    // The user password is a wrong one too when it is offered as the owner's.
    EXPECT_FALSE(
        AuthenticateOwnerPassword(TextBytes("user"), entries, file.KeyLength(), user_password, distinct, key))
        << file.name;
    EXPECT_EQ(key, (FileKey{1, 2, 3})) << file.name;
    EXPECT_FALSE(user_password) << file.name;
  }
}

// Written entries must match what other programs derive, so compare with theirs.
TEST(PasswordKeys, MakesTheEntriesOfRevisions2To4) {
  for (const EncryptedFile& file : s_encrypted_files) {
    if (file.revision > 4) continue;
    PasswordEntries entries = file.Entries();
    // Clearing both entries makes sure that the results below are computed and not left over from
    // the file.
    entries.owner = entries.user = {};
    const auto user_password = TextBytes(file.user_password);
    ComputeOwnerEntry(TextBytes("owner"), file.revision, file.KeyLength(), PadPassword(user_password).data(),
                      entries.owner.data());
    EXPECT_EQ(ByteVector(entries.owner.begin(), entries.owner.begin() + 32), HexBytes(file.owner))
        << file.name;
    FileKey key{};
    // Must follow ComputeOwnerEntry, because the file key depends on the owner entry as well as on
    // the password.
    ComputeUserEntry(user_password, entries, file.KeyLength(), entries.user.data(), key);
    // From revision 3 on, the algorithm defines 16 bytes of the user entry and the other 16 are
    // arbitrary filling, so programs may differ there.
    const std::size_t compared = file.revision == 2 ? 32 : 16;
    EXPECT_TRUE(
        std::equal(entries.user.begin(), entries.user.begin() + compared, HexBytes(file.user).begin()))
        << file.name;
  }
}

TEST(PasswordKeys, OwnerOpensBothFormsOfShortKeys) {
  const ByteVector owner = TextBytes("owner");
  const auto user = PadPassword(TextBytes("user"));
  const struct {
    bool whole_digests;
    const char* entry;
  } cases[] = {
      // What other programs accept, and what some files have.
      {false, "c72a52a5d0d5489d9d674ab6a9a8c5bd0c1adad9602807eb1f52867fedb2cd61"},
      {true, "808b6846e0e99aee3b4dec725c7deb74982fc6c0b56891fc8add0a28ba8cdfe2"},
  };
  for (const auto& c : cases) {
    PasswordEntries entries;
    // The last argument selects between two ways of deriving the 8-byte owner key, which lead to
    // different entries. Authentication isn't told which one was used and must succeed with both.
    ComputeOwnerEntry(owner, 3, 8, user.data(), entries.owner.data(), c.whole_digests);
    EXPECT_EQ(ByteVector(entries.owner.begin(), entries.owner.begin() + 32), HexBytes(c.entry));
    FileKey key, found;
    ComputeUserEntry(TextBytes("user"), entries, 8, entries.user.data(), key);
    std::optional<ByteVector> user_password;
    bool distinct = true;
    EXPECT_TRUE(AuthenticateOwnerPassword(owner, entries, 8, user_password, distinct, found))
        << c.whole_digests;
    EXPECT_EQ(user_password, TextBytes("user"));
    EXPECT_EQ(Cut(found, 8), Cut(key, 8));
  }
}

TEST(PasswordKeys, ReadsProtectedPermissions) {
  for (const EncryptedFile& file : s_encrypted_files) {
    if (file.revision < 5) continue;
    PasswordEntries entries = file.Entries();
    FileKey key;
    const ByteVector key_bytes = HexBytes(file.key);
    std::copy(key_bytes.begin(), key_bytes.end(), key.begin());
    EXPECT_EQ(ReadPermissionsRecord(entries, key), file.permissions) << file.name;
    // The record is enciphered with the file key, so one flipped bit garbles the whole block when
    // deciphered. The result must be no value rather than wrong permissions.
    entries.permissions_record[3] ^= 1;
    EXPECT_EQ(ReadPermissionsRecord(entries, key), std::nullopt) << file.name;
  }
}

TEST(PasswordKeys, MakesRevision6) {
  PasswordEntries entries, others;
  entries.permissions = -1340;
  FileKey key, other_key, found{};
  // Only 127 bytes of a password count.
  const ByteVector long_password(128, 'x'), cut_password(127, 'x');
  MakeAESV3Entries(TextBytes("user"), long_password, entries, key);
  MakeAESV3Entries(TextBytes("user"), long_password, others, other_key);
  // Equal passwords must still give another key and another user entry, as both contain random
  // bytes.
  EXPECT_NE(key, other_key);
  EXPECT_NE(entries.user, others.user);

  // The first argument chooses the entry to test: true for the user's, false for the owner's. That
  // is why the same password fails below, where it is tried as the owner's.
  EXPECT_TRUE(AuthenticateAESV3Password(true, TextBytes("user"), entries, found));
  EXPECT_EQ(found, key);
  found = {};
  EXPECT_FALSE(AuthenticateAESV3Password(false, TextBytes("user"), entries, found));
  // The entry was made from 128 characters and opens with 127 of them.
  EXPECT_TRUE(AuthenticateAESV3Password(false, cut_password, entries, found));
  EXPECT_EQ(found, key);
  EXPECT_EQ(ReadPermissionsRecord(entries, key), -1340);
}

TEST(PasswordKeys, EqualPasswordsClearTheFlag) {
  PasswordEntries entries;
  const ByteVector password = TextBytes("same");
  ComputeOwnerEntry(password, 3, 16, PadPassword(password).data(), entries.owner.data());
  FileKey key;
  ComputeUserEntry(password, entries, 16, entries.user.data(), key);
  std::optional<ByteVector> user_password;
  bool distinct = true;
  // The owner password also opens the user entry here, and the flag reports that the two aren't
  // distinct.
  EXPECT_TRUE(AuthenticateOwnerPassword(password, entries, 16, user_password, distinct, key));
  EXPECT_FALSE(distinct);
}

TEST(PasswordKeysHostile, KeyLengthsBeyondTheKeyCountAs16) {
  const EncryptedFile& file = s_encrypted_files[1];
  FileKey key{};
  // A length of 10000 would run past the key array, so it has to be treated as 16 bytes, which is
  // the length of this file's key.
  EXPECT_TRUE(AuthenticateUserPassword(TextBytes("user"), file.Entries(), 10000, key));
  EXPECT_EQ(Cut(key, 16), HexBytes(file.key));
}

}  // namespace
}  // namespace flx::SDF
