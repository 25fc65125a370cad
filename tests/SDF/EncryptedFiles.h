/*
 * Holds a table of encryption records for tests. Each row gives the password entries of one small
 * enciphered document as hexadecimal digits, together with the file key and an enciphered title to
 * check results against. Entries() decodes a row into the PasswordEntries that password code
 * takes, while the key and the title stay as digits for the caller to compare. The rows run from
 * RC4 with 40 bits to AES-256, so one loop over the table covers revisions 2 to 6.
 */
#pragma once
#include <algorithm>
#include <string>

#include "Common/HexBytes.h"
#include "SDF/Security/PasswordKeys.h"

namespace flx::SDF {

// The security of small documents that another program enciphered. The owner password is "owner".
struct EncryptedFile {
  const char *name, *user_password;
  std::uint32_t revision;
  std::int32_t permissions;
  bool encrypt_metadata;
  // Hexadecimal digits, two to a byte. The last three belong to revisions 5 and 6, where the file
  // key is stored enciphered instead of being derived from the password.
  const char *owner, *user, *owner_key, *user_key, *permissions_record;
  // As that program shows it.
  const char* key;
  // "A secret title" in object 2.
  const char* title;

  // In bytes: the 10 digits of the 40-bit key give 5, the 64 digits of an AES-256 key give 32.
  int KeyLength() const { return static_cast<int>(std::string(key).size() / 2); }
  PasswordEntries Entries() const {
    PasswordEntries entries;
    // Copies to the front of the field, which must have room for all the decoded bytes. Owner and
    // user take 32 bytes up to revision 4 and 48 from revision 5 on.
    const auto set = [](auto& entry, const char* digits) {
      std::ranges::copy(HexBytes(digits), entry.begin());
    };
    set(entries.owner, owner);
    set(entries.user, user);
    set(entries.owner_key, owner_key);
    set(entries.user_key, user_key);
    set(entries.permissions_record, permissions_record);
    entries.permissions = permissions;
    entries.revision = revision;
    entries.encrypt_metadata = encrypt_metadata;
    // All rows share this identifier. Up to revision 4 it goes into the key derivation, so another
    // value here would give keys that don't match the table.
    entries.document_id = HexBytes("31415926535897932384626433832795");
    return entries;
  }
};

// Some rows differ in one respect only. "RC4 crypt filter" and "AES-128" have the same entries and
// key, but the RC4 title keeps its 14 bytes while the AES title takes 32, an initialisation vector
// and one padded block. Plain metadata changes the user entry and the key although the passwords
// are the same.
inline const EncryptedFile s_encrypted_files[] = {
    {"RC4, 40 bits", "user", 2, -8, true, "94e8094419662a774442fb072e3d9f19e9d130ec09a4d0061e78fe920f7ab62f",
     "f55c22179f562628d08c8d0c77b301fc0c7666e11ccb51a1bafe1c9fd9711d4b", "", "", "", "e58735f3bd",
     "db7d722b9f1e5db18a86e4c5f8b2"},
    {"RC4, 128 bits", "user", 3, -2056, true,
     "0ba3835f88f90388e74e54584125ce142be0de24c6b0d37746e075b891756671",
     "4e6ca127ddc863f4ca94e1370878ba5d0122456a91bae5134273a6db134c87c4", "", "", "",
     "0429f1cade1473973870255fc0b7fdda", "fbaf7dd69e723c547de9f5ecb023"},
    {"RC4 crypt filter", "user", 4, -4, true,
     "0ba3835f88f90388e74e54584125ce142be0de24c6b0d37746e075b891756671",
     "763f954d16622015ee88b60b3eb8f7590122456a91bae5134273a6db134c87c4", "", "", "",
     "55831911f0f2b9a08ac3cbcc766166db", "ba81f56a61e31de039e7e4a77f38"},
    {"AES-128", "user", 4, -4, true, "0ba3835f88f90388e74e54584125ce142be0de24c6b0d37746e075b891756671",
     "763f954d16622015ee88b60b3eb8f7590122456a91bae5134273a6db134c87c4", "", "", "",
     "55831911f0f2b9a08ac3cbcc766166db", "a08ef22bffc643cfb6d67092917d5bf6d8a96c0f770a86ab1d3bc71e5e4bb75f"},
    {"AES-128, plain metadata", "user", 4, -4, false,
     "0ba3835f88f90388e74e54584125ce142be0de24c6b0d37746e075b891756671",
     "fb8f3661d99bba02de37f0c770ae4d2a0122456a91bae5134273a6db134c87c4", "", "", "",
     "ca7f4da6a3bdc51a30f25e233d3cb9fc", "ddacf125656ed5153d915a19d2fa39cfbe5da19691feb4b3bdd10b10bcce70c3"},
    {"AES-128, no user password", "", 4, -4, true,
     "566fa873ee33c797cd3b904fdadf814afa34df9a38f6ed41b984e2c6da2aa6f5",
     "e21cc3d13b0faa9934db7d20f11e333e0122456a91bae5134273a6db134c87c4", "", "", "",
     "abe32231c5baae9679dc306bb3a7427d", "a5bbd311b5590317a5a58e256de9b9fcfc16fe7c693dbd23fb689e1db57fcbda"},
    {"AES-256, revision 5", "user", 5, -2052, true,
     "253fea88a840272a3b0e158bc41eaac16e35578ff334946d338f602964dfaf393d1738e817e4072cb5c09a703a92b77a",
     "d1a936fec12f46221b53608987a400a788ecf05d31de301af10dfd14985b2a9358d4d87556b8764fed478942d18e7d8d",
     "10f8fe796a179e8d87f55d63e4da6d6fbba18b9d40243c861f0d616d8a904a1c",
     "50a69345fc4a02a922b56ca4c2478b6f4f7ac4ac0928f3896893128d8402a8a6", "863fcbd179c0ba1f04d3d20bcdace1ee",
     "017c2ff30110117de92468b33bdfc7149020f43176f49fefb904c3cde7fb5fe4",
     "8eabe2bbc52b5dd2e5fac8d17c5df0b3e3a9fd9ab7fdbd278d1354af14848ea7"},
    {"AES-256, plain metadata", "user", 6, -2052, false,
     "583d6a7c37faa28f919dd4867bb5fb18e6f65dd6ec5b42d6068811380730acb1b25da1571e88a3b0360625dce6dabaa8",
     "38c9872314466c29090f0e748de1922f2144bbe490d84a841f28ff5667173a48b99d85b58cc21a1efc4222505defbef3",
     "433e034a11ff755ada45ddfbf415a31b594ba352389a13b51b6560132bc88096",
     "7c4308c613a12623abb2350a2a9d73abb785dea47f0f1d58f537b83ff19478cd", "1278db74f7d95ed989a978ca2fd7ea3d",
     "320874e847247ffb0295f21f5e73d5ad2b4953814019d0e8ee6f43560680b14c",
     "78b53ca12d6fc2060c4145b50b86eec0204a388f25fd83b5d9eb550c5cf6b06d"},
};

}  // namespace flx::SDF
