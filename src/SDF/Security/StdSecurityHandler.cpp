/*
 * Implements password encryption of PDF files, from reading the Encrypt dictionary to writing a
 * new one. Initialize reads the entries, and Authorize for e_doc_open then tries the passwords and
 * finds the file key, on which the filters and string methods depend. Without crypt filters the
 * handler enciphers with RC4 itself; with them it leaves the data to the crypt handlers chosen for
 * strings and streams. Setters on an open document only record new settings and mark a change,
 * which FillEncryptDict turns into a new key and dictionary. SetWritten then ends the change.
 */
#include "SDF/Security/StdSecurityHandler.h"

#include <algorithm>
#include <string_view>
#include <utility>

#include "Common/Exception.h"
#include "Common/Numbers.h"
#include "Filters/Filter.h"
#include "Platform/Random.h"
#include "SDF/Obj.h"
#include "SDF/SDFDoc.h"
#include "SDF/Security/CryptHandlers.h"
#include "SDF/WrongPassword.h"

namespace flx::SDF {
namespace {

// The bit of /P for each permission from e_modify_contents on.
constexpr std::int32_t s_permission_bits[] = {1 << 3, 1 << 2, 1 << 11, 1 << 4,
                                              1 << 5, 1 << 8, 1 << 9,  1 << 10};

// 0 for permissions that /P doesn't decide.
std::int32_t PermissionBit(SecurityHandler::Permission permission) {
  // The table must have one element for each value of this range, in the order of the enumeration.
  // The third one, 1 << 11, is what the standard calls bit 12, as it counts from 1.
  if (permission < SecurityHandler::e_modify_contents || permission > SecurityHandler::e_assemble) return 0;
  return s_permission_bits[permission - SecurityHandler::e_modify_contents];
}

// Copies what the string has of the entry.
template <std::size_t size>
void ReadEntry(const Obj& str, std::array<std::uint8_t, size>& entry) {
  // A shorter string leaves the rest of the entry as it was, and what a longer one has beyond the
  // entry is ignored.
  const std::uint8_t* bytes = str.GetBuffer();
  std::copy_n(bytes, std::min(str.Size(), size), entry.begin());
}

std::string ReadName(const Obj& dict, const Name& key) {
  const Obj* name = dict.FindObj(key);
  return name ? name->GetName() : "";
}

std::unique_ptr<CryptHandler> MakeCryptHandler(std::string_view method, std::uint32_t revision) {
  // A missing or unknown method ends in the handler at the bottom. Only AESV3 takes the revision,
  // since 5 and 6 hash passwords differently.
  if (method == "V2") return std::make_unique<V2CryptHandler>();
  if (method == "AESV2") return std::make_unique<AESV2CryptHandler>();
  if (method == "AESV3") return std::make_unique<AESV3CryptHandler>(revision);
  return std::make_unique<NoneCryptHandler>();
}

}  // namespace

// The length is kept in whole bytes, so 40 bits become 5. Capping at 256 before adding 7 keeps a
// huge number from overflowing. The checks in the body still see the number as given and reject
// it.
StdSecurityHandler::StdSecurityHandler(int key_bits, std::uint32_t algorithm_version, const char* name)
    : SecurityHandler(name, algorithm_version, (std::min(key_bits, 256) + 7) / 8) {
  if (algorithm_version == 1 && key_bits != 40)
    FLX_CHECK(false, "The encryption algorithm V=1 supports only 40 bits keys.");
  if (HasCryptFilters()) {
    if (key_bits != (algorithm_version == 4 ? 128 : 256))
      FLX_CHECK(false, "Invalid key length for AES encryption.");
  } else if (key_bits > 128 || (algorithm_version == 2 && key_bits < 40)) {
    FLX_CHECK(false, "Invalid key length for V=2 encryption.");
  }
}

StdSecurityHandler::StdSecurityHandler(const StdSecurityHandler& other)
    : SecurityHandler(other),
      mp_encrypt_dict(other.mp_encrypt_dict),
      m_entries(other.m_entries),
      m_kept_entries(other.m_kept_entries),
      m_kept_key(other.m_kept_key),
      m_rev_num(other.m_rev_num),
      m_permissions(other.m_permissions),
      m_user_password(other.m_user_password),
      m_owner_password(other.m_owner_password),
      m_one_password(other.m_one_password),
      m_distinct_owner_password(other.m_distinct_owner_password),
      m_knows_user_password(other.m_knows_user_password),
      m_knows_owner_password(other.m_knows_owner_password),
      m_is_open(other.m_is_open),
      m_is_written(other.m_is_written),
      m_permissions_verified(other.m_permissions_verified),
      m_key(other.m_key),
      m_attempts(other.m_attempts),
      m_attachment_filter(other.m_attachment_filter) {
  // A copy counts as changed, so FillEncryptDict makes new entries for it instead of returning the
  // dictionary of the other handler's document.
  m_changed = true;
  for (const auto& [name, handler] : other.m_crypt_handlers) {
    // The clone of a crypt handler is one.
    auto* clone = static_cast<CryptHandler*>(handler->Clone().release());
    m_crypt_handlers[name].reset(clone);
    // A clone must ask this handler for keys, not the one it was copied from.
    clone->SetParent(*this);
    // The two pointers must lead to the clones, or they would dangle once the other handler is
    // gone. One filter may serve both strings and streams, so both tests are made.
    if (handler.get() == other.mp_string_handler) mp_string_handler = clone;
    if (handler.get() == other.mp_stream_handler) mp_stream_handler = clone;
  }
}

StdSecurityHandler::~StdSecurityHandler() = default;

std::unique_ptr<SecurityHandler> StdSecurityHandler::Clone() const {
  // A derived class that doesn't override this, such as DefaultSecurityHandler, is cloned as a
  // plain StdSecurityHandler. Its callbacks stay with the original, which alone releases their
  // data.
  return std::unique_ptr<SecurityHandler>(new StdSecurityHandler(*this));
}

void StdSecurityHandler::Initialize(SDFDoc& doc, Obj* encrypt_dict, void* /*custom_data*/) {
  // Starting over would discard the key and crypt handlers with which the open document is still
  // being read.
  FLX_CHECK(doc.GetSecurityHandler() != this, "The document is open already");
  mp_encrypt_dict = encrypt_dict;
  // Without a dictionary there is nothing to read, and passwords, entries and state stay as they
  // are.
  if (!encrypt_dict) return;
  // What was learned from an earlier dictionary is forgotten. The passwords stay, since they may
  // have been set for this one.
  m_distinct_owner_password = true;
  m_is_owner = m_is_open = m_knows_user_password = m_knows_owner_password = false;
  m_permissions_verified = false;
  m_attempts.clear();
  ClearCryptHandlers();

  const Obj& dict = *encrypt_dict;
  m_rev_num = Common::SaturatedInteger<std::uint32_t>(dict.Get(e_R).Value()->GetNumber());
  FLX_CHECK(m_rev_num>1 && m_rev_num<=6, "Invalid revision number");
  m_entries.revision = m_rev_num;
  ReadEntry(*dict.Get(e_O).Value(), m_entries.owner);
  ReadEntry(*dict.Get(e_U).Value(), m_entries.user);
  // Some producers write the bits as an unsigned number.
  const auto permissions = Common::SaturatedInteger<std::int64_t>(dict.Get(e_P).Value()->GetNumber());
  // A /P of 4294967292 doesn't fit a signed 32-bit number. Taken through the unsigned type it
  // becomes 0xfffffffc and so -4, with the bits unchanged.
  m_permissions = m_entries.permissions = static_cast<std::int32_t>(static_cast<std::uint32_t>(permissions));

  const Obj* ids = doc.GetTrailer()->FindObj(e_ID);
  // A missing or malformed /ID is no error here. The identifier matters only to keys before
  // revision 5.
  if (ids && ids->IsArray() && ids->Size() > 0 && ids->GetAt(0)->IsString()) {
    const Obj& id = *ids->GetAt(0);
    m_entries.document_id.assign(id.GetBuffer(), id.GetBuffer() + id.Size());
  }
  if (!HasCryptFilters()) return;

  const Obj* encrypt_metadata = m_rev_num >= 4 ? dict.FindObj(e_EncryptMetadata) : nullptr;
  // An absent flag means that metadata is encrypted. One value is the setting for the next save
  // and the other describes the present file; they start out equal.
  m_encrypt_metadata = m_entries.encrypt_metadata = !encrypt_metadata || encrypt_metadata->GetBool();
  if (m_rev_num >= 5) {
    const Obj* str = dict.Get(e_OE).Value();
    // ReadEntry would accept any length, so the sizes are checked first. A short string would
    // leave an entry half filled.
    FLX_CHECK(str->Size()==32, "Invalid OE size");
    ReadEntry(*str, m_entries.owner_key);
    str = dict.Get(e_UE).Value();
    FLX_CHECK(str->Size()==32, "Invalid UE size");
    ReadEntry(*str, m_entries.user_key);
    str = dict.Get(e_Perms).Value();
    FLX_CHECK(str->Size()==16, "Invalid Perms size");
    ReadEntry(*str, m_entries.permissions_record);
  }
  ReadCryptFilters(doc);
}

void StdSecurityHandler::ReadCryptFilters(SDFDoc& doc) {
  const Obj* filters = mp_encrypt_dict->FindObj(e_CF);
  if (!filters) return;
  const std::string string_filter = ReadName(*mp_encrypt_dict, e_StrF);
  const std::string stream_filter = ReadName(*mp_encrypt_dict, e_StmF);
  m_attachment_filter = ReadName(*mp_encrypt_dict, "EFF");
  for (DictIterator entry = filters->DictBegin(); entry != filters->DictEnd(); ++entry) {
    const std::string name = entry.Key().GetName();
    // Identity means no cipher at all. Leaving it out keeps the string or stream pointer null, and
    // the methods below then pass data through unchanged.
    if (name == "Identity") continue;
    const Obj& filter = *entry.Value();
    auto& handler = m_crypt_handlers[name];
    handler = MakeCryptHandler(ReadName(filter, e_CFM), m_rev_num);
    // The handler is in the map before it is set up, and the map owns it. The two pointers below
    // only borrow it.
    handler->Initialize(doc, mp_encrypt_dict, this);
    if (name == string_filter) mp_string_handler = handler.get();
    if (name == stream_filter) mp_stream_handler = handler.get();
    // Whatever the event says, attachments alone don't keep the pages from being read.
    const bool is_used = name == string_filter || name == stream_filter;
    const std::string event = ReadName(filter, e_AuthEvent);
    // A missing event counts as DocOpen. A filter that only /EFF names isn't needed to open, so
    // its failure doesn't stop AuthorizeOpening.
    handler->SetNeededToOpen(is_used && (event.empty() || event == "DocOpen"));
  }
}

bool StdSecurityHandler::Authorize(Permission permission) {
  // This is known only after an attempt to open, as FindFileKey sets it.
  if (permission == e_owner_access) return m_is_owner;
  if (permission == e_doc_open) {
    // The constructor checks no lower bound for versions other than 1 and 2, so a length of 0 is
    // caught here.
    if (!HasCryptFilters()) FLX_CHECK(m_key_len > 0, "Invalid key length");
    const bool opens = AuthorizeOpening();
    // A later failed attempt doesn't close a document that was opened before.
    m_is_open |= opens;
    return opens;
  }
  // This looks at the bits alone, whoever opened the document. A permission without a bit yields
  // false.
  return (m_permissions & PermissionBit(permission)) != 0;
}

bool StdSecurityHandler::AuthorizeOpening() {
  if (!HasCryptFilters()) return FindFileKey(m_entries.revision, m_key_len, m_key);
  bool authorized = true;
  for (const auto& [name, handler] : m_crypt_handlers) {
    // A filter that isn't needed yet still gets its key if the password fits, for the streams that name it.
    handler->SetHasKey(handler->Authorize(e_doc_open));
    if (!handler->HasKey() && handler->IsNeededToOpen()) authorized = false;
  }
  // Without ciphers nothing asked for the password, which still decides who is the owner.
  if (m_attempts.empty() && mp_encrypt_dict) {
    FileKey unused;
    // Only the side effects count here: the attempt sets m_is_owner and the known passwords, and
    // its result doesn't change the answer.
    FindFileKey(m_entries.revision, m_key_len, unused);
  }
  return authorized;
}

bool StdSecurityHandler::FindFileKey(std::uint32_t revision, int key_len, FileKey& key) {
  auto attempt = std::find_if(m_attempts.begin(), m_attempts.end(), [&](const Attempt& earlier) {
    return earlier.revision == revision && earlier.key_len == key_len;
  });
  // One attempt serves all filters of the same revision and key length, which spares repeated
  // hashing. TryPasswords must not touch m_attempts, or the iterator passed to insert would become
  // invalid.
  if (attempt == m_attempts.end()) attempt = m_attempts.insert(attempt, TryPasswords(revision, key_len));
  if (!attempt->authenticated) return false;
  // On failure neither the owner flag nor the caller's key changes.
  m_is_owner = attempt->is_owner;
  key = attempt->key;
  return true;
}

StdSecurityHandler::Attempt StdSecurityHandler::TryPasswords(std::uint32_t revision, int key_len) {
  PasswordEntries entries = m_entries;
  entries.revision = revision;
  Attempt attempt{revision, key_len, true, true, {}};
  std::optional<ByteVector> user_password;
  // The owner's password is tried first, so a password that fits both gives owner access. Up to
  // revision 4 this also recovers the user's.
  if (!AuthenticateOwnerPassword(m_owner_password, entries, key_len, user_password, m_distinct_owner_password,
                                 attempt.key)) {
    attempt.is_owner = false;
    attempt.authenticated = AuthenticateUserPassword(m_user_password, entries, key_len, attempt.key);
  }
  if (!attempt.authenticated) return attempt;

  if (attempt.is_owner) {
    // A later save with new settings must not replace the user's password by the owner's. From revision 5 on
    // it can't be recovered, but mostly there is none.
    FileKey unused;
    if (revision >= 5) {
      // Or the owner's would pass for the user's.
      PasswordEntries users = entries;
      users.owner = {};
      // The empty password is tried first, and the first that fits is taken. If neither does, the
      // user password stays unknown, and new settings are refused until one is set.
      for (const ByteVector& guess : {ByteVector(), m_user_password})
        if (!user_password && AuthenticateUserPassword(guess, users, key_len, unused)) user_password = guess;
    }
    m_knows_owner_password = true;
    if (user_password) {
      // The password is assigned directly, as ReplacePassword would clear the attempts and kept
      // entries in the middle of an attempt.
      m_user_password = *std::move(user_password);
      m_knows_user_password = true;
    }
  } else {
    m_knows_user_password = true;
  }
  if (revision >= 5 && !m_permissions_verified) {
    // Somebody may have edited /P without knowing a password.
    if (const auto protected_copy = ReadPermissionsRecord(entries, attempt.key))
      m_permissions &= *protected_copy;
    m_permissions_verified = true;
  }
  return attempt;
}

Obj* StdSecurityHandler::FillEncryptDict(SDFDoc& doc) {
  const auto* const present = dynamic_cast<const StdSecurityHandler*>(doc.GetSecurityHandler());
  FLX_CHECK(!present || present == this, "The document has another security handler");
  // This method doesn't clear the mark itself. Until SetWritten is called, each further call makes
  // another key, identifier and dictionary.
  if (!IsChanged()) {
    const Obj* const dict = doc.GetTrailer()->FindObj(e_Encrypt);
    // The data would be enciphered with a key that the file doesn't tell.
    FLX_CHECK(!present || (dict && mp_encrypt_dict && dict->GetDirect() == mp_encrypt_dict->GetDirect()),
              "The Encrypt dictionary isn't that of the security handler");
    return mp_encrypt_dict;
  }
  // Whatever can fail comes before the document changes.
  CheckPasswordsAreKnown();
  // The version fixes the revision, so a file of revision 5 is written as revision 6.
  if (m_algorithm_version == 4) m_rev_num = 4;
  if (m_algorithm_version == 5) m_rev_num = 6;
  const bool has_own_revisions = m_algorithm_version == 1 || m_algorithm_version == 2;
  FLX_CHECK(HasCryptFilters() || (has_own_revisions && (m_rev_num == 2 || m_rev_num == 3)),
            "Invalid revision number");
  FileKey key;
  // The entries are built in a local copy, so an exception here leaves the handler and the
  // document in their old state.
  PasswordEntries entries = MakeEntries(doc, key);

  Obj* dict = doc.CreateIndirectDict();
  doc.GetTrailer()->Put(e_Encrypt, dict);
  Obj* ids = doc.GetTrailer()->PutArray(e_ID);
  // Both strings of /ID are the new identifier. The first must be the one that was hashed into the
  // key, or no password would open the file.
  ids->PushBackString(entries.document_id);
  ids->PushBackString(entries.document_id);

  mp_encrypt_dict = dict;
  m_entries = std::move(entries);
  m_key = key;
  // The attempts were made against the old entries and would hand out the old key.
  m_attempts.clear();
  // Pointers that FindCryptHandler and the getters gave out before are invalid from here on.
  ClearCryptHandlers();
  WriteEntries(*dict);
  if (HasCryptFilters()) {
    // One filter serves strings and streams alike. Its handler is made with the key at hand, so no
    // password has to be tried.
    auto& handler = m_crypt_handlers["StdCF"];
    if (m_algorithm_version == 4)
      handler = std::make_unique<AESV2CryptHandler>(key);
    else
      handler = std::make_unique<AESV3CryptHandler>(key);
    handler->Initialize(doc, dict, this);
    mp_string_handler = mp_stream_handler = handler.get();
  }
  return dict;
}

void StdSecurityHandler::CheckPasswordsAreKnown() const {
  // Kept entries already hold what the passwords would be needed for.
  if (m_kept_entries) return;
  FLX_CHECK(m_knows_owner_password, "New security settings need the owner password.");
  FLX_CHECK(m_knows_user_password, "New security settings need the user password.");
}

PasswordEntries StdSecurityHandler::MakeEntries(const SDFDoc& doc, FileKey& key) const {
  PasswordEntries entries;
  entries.permissions = m_permissions;
  entries.revision = m_rev_num;
  // Without crypt filters there is no way to leave metadata plain, so the setting is overridden.
  entries.encrypt_metadata = m_encrypt_metadata || !HasCryptFilters();
  std::array<std::uint8_t, 16> id;
  doc.GenerateFileID(id);
  entries.document_id.assign(id.begin(), id.end());

  // An empty owner password is replaced by the user's, which then gives owner access as well.
  const ByteVector& owner_password = m_owner_password.empty() ? m_user_password : m_owner_password;
  // The entries and the key they encipher go together and are reused unchanged. Only the
  // permissions record is made anew, since the permissions may differ.
  if (m_rev_num == 6 && m_kept_entries) {
    key = m_kept_key;
    entries.owner = m_kept_entries->owner;
    entries.owner_key = m_kept_entries->owner_key;
    entries.user = m_kept_entries->user;
    entries.user_key = m_kept_entries->user_key;
    MakePermissionsRecord(entries, key);
  } else if (m_rev_num == 6) {
    MakeAESV3Entries(m_user_password, owner_password, entries, key);
  } else {
    if (m_kept_entries) {
      // The owner entry depends on the passwords, the revision and the key length, not on the
      // document, so it stays valid with a new identifier.
      entries.owner = m_kept_entries->owner;
    } else {
      ComputeOwnerEntry(owner_password, m_rev_num, m_key_len, PadPassword(m_user_password).data(),
                        entries.owner.data());
    }
    // This comes last because the key hashes the owner entry, the permissions and the identifier,
    // all of which must be final.
    ComputeUserEntry(m_user_password, entries, m_key_len, entries.user.data(), key);
  }
  return entries;
}

void StdSecurityHandler::WriteEntries(Obj& dict) const {
  // Entries of revision 6 add two salts of 8 bytes to a hash of 32. Earlier ones use only the
  // first 32 bytes of the array.
  const std::size_t entry_size = m_rev_num == 6 ? 48 : 32;
  dict.PutNumber(e_P, m_entries.permissions);
  dict.PutString(e_O, std::span(m_entries.owner).first(entry_size));
  if (!m_entries.encrypt_metadata) dict.PutBool(e_EncryptMetadata, false);
  dict.PutString(e_U, std::span(m_entries.user).first(entry_size));
  if (m_rev_num == 6) {
    dict.PutString(e_OE, m_entries.owner_key);
    dict.PutString(e_UE, m_entries.user_key);
    dict.PutString(e_Perms, m_entries.permissions_record);
  }
  dict.PutName(e_Filter, e_Standard);
  dict.PutNumber(e_R, m_rev_num);
  dict.PutNumber(e_V, m_algorithm_version);
  // Version 1 implies 40 bits. The length here is in bits and the one in the filter below in
  // bytes, so AES-128 has 128 here and 16 there.
  if (m_algorithm_version != 1) dict.PutNumber(e_Length, m_key_len * 8);
  if (!HasCryptFilters()) return;

  Obj* filter = dict.PutDict(e_CF)->PutDict("StdCF");
  filter->PutName(e_AuthEvent, e_DocOpen);
  filter->PutName(e_CFM, m_algorithm_version == 4 ? "AESV2" : "AESV3");
  filter->PutNumber(e_Length, m_key_len);
  dict.PutName(e_StmF, "StdCF");
  dict.PutName(e_StrF, "StdCF");
}

std::unique_ptr<Filters::Filter> StdSecurityHandler::CreateEncryptFilter(
    std::unique_ptr<Filters::Filter> input, std::uint32_t obj_num, std::uint16_t gen_num) {
  // RC4 is its own inverse, so this line is the same for encrypting and decrypting. The object and
  // generation numbers must be those under which the stream is stored.
  if (!HasCryptFilters()) return CreateRC4Filter(m_key, m_key_len, obj_num, gen_num, std::move(input));
  if (!mp_stream_handler) return input;
  return mp_stream_handler->CreateEncryptFilter(std::move(input), obj_num, gen_num);
}

std::unique_ptr<Filters::Filter> StdSecurityHandler::CreateDecryptFilter(
    std::unique_ptr<Filters::Filter> input, std::uint32_t obj_num, std::uint16_t gen_num) {
  if (!HasCryptFilters()) return CreateRC4Filter(m_key, m_key_len, obj_num, gen_num, std::move(input));
  if (!mp_stream_handler) return input;
  return mp_stream_handler->CreateDecryptFilter(std::move(input), obj_num, gen_num);
}

void StdSecurityHandler::EncryptString(std::vector<std::uint8_t>& bytes, std::uint32_t obj_num,
                                       std::uint16_t gen_num) {
  // Without a string handler the bytes stay plain, independently of what happens to streams.
  if (!HasCryptFilters())
    ApplyRC4(m_key, m_key_len, obj_num, gen_num, bytes);
  else if (mp_string_handler)
    mp_string_handler->EncryptString(bytes, obj_num, gen_num);
}

void StdSecurityHandler::DecryptString(std::vector<std::uint8_t>& bytes, std::uint32_t obj_num,
                                       std::uint16_t gen_num) {
  if (!HasCryptFilters())
    ApplyRC4(m_key, m_key_len, obj_num, gen_num, bytes);
  else if (mp_string_handler)
    mp_string_handler->DecryptString(bytes, obj_num, gen_num);
}

void StdSecurityHandler::SetChanged(bool changed) {
  // The mark ends up as the opposite of m_is_written, whatever is passed. So SetChanged(false)
  // can't drop a setting that isn't written yet: after SetChanged(true) only SetWritten clears it.
  if (changed) m_is_written = false;
  SecurityHandler::SetChanged(!m_is_written);
}

void StdSecurityHandler::SetWritten() {
  m_is_written = true;
  SecurityHandler::SetChanged(false);
}

void StdSecurityHandler::SetBothPasswords(const std::uint8_t* password, std::size_t length) {
  // Nothing is marked as changed or known here, as these are passwords to try on opening, not new
  // settings.
  if (!password) return;
  ReplacePassword(m_user_password, {password, password + length});
  ReplacePassword(m_owner_password, {password, password + length});
  m_one_password = true;
}

void StdSecurityHandler::SetUserPassword(ByteVector password) {
  m_one_password = false;
  // The replacement stands first so that it isn't skipped. A password equal to the stored one
  // still counts as new if it was never confirmed, since the stored one may have been a wrong
  // guess.
  const bool is_new = ReplacePassword(m_user_password, std::move(password)) || !m_knows_user_password;
  // Before opening, the password is only one to try. Afterwards it is a setting for the next save.
  if (!m_is_open) return;
  m_knows_user_password = true;
  if (is_new) SetChanged(true);
}

void StdSecurityHandler::SetOwnerPassword(ByteVector password) {
  m_one_password = false;
  const bool is_new = ReplacePassword(m_owner_password, std::move(password)) || !m_knows_owner_password;
  if (!m_is_open) return;
  m_knows_owner_password = true;
  if (is_new) SetChanged(true);
}

bool StdSecurityHandler::KeepPasswords() {
  // The key of earlier revisions depends on the document, and what the owner's password is checked by on
  // nothing but the user's. That one is always known.
  const bool can_keep =
      m_rev_num == m_entries.revision && m_rev_num != 5 &&
      (m_rev_num == 6 ? FindFileKey(m_rev_num, m_key_len, m_kept_key) : m_knows_user_password);
  if (can_keep) {
    m_kept_entries = m_entries;
    return true;
  }
  // This must be noted before the setters below, which mark passwords as known. False tells the
  // caller that a password was replaced.
  const bool knows_both = m_knows_owner_password && m_knows_user_password;
  if (!m_knows_owner_password) {
    // Nobody gets to know this password, so the owner's rights can't be had with the user's alone.
    ByteVector password(32);
    Platform::FillRandom(password);
    SetOwnerPassword(std::move(password));
  }
  // Someone who opened the file as its owner can still open it, but the former user password no
  // longer works.
  if (!m_knows_user_password) SetUserPassword(m_owner_password);
  return knows_both;
}

bool StdSecurityHandler::ReplacePassword(ByteVector& present, ByteVector password) {
  if (password == present) return false;
  present = std::move(password);
  // Results and kept entries belong to the old password. An equal one leaves them, so setting it
  // again costs no new hashing.
  m_attempts.clear();
  m_kept_entries.reset();
  return true;
}

void StdSecurityHandler::SetPermission(Permission permission, bool granted) {
  const std::int32_t bit = PermissionBit(permission);
  // Permissions such as e_doc_open have no bit and are ignored without marking a change.
  if (bit == 0) return;
  m_permissions = granted ? m_permissions | bit : m_permissions & ~bit;
  SetChanged(true);
}

void StdSecurityHandler::SetRevision(std::uint32_t revision) {
  if (revision == m_rev_num) return;
  m_rev_num = revision;
  // Kept entries were hashed by the rules of the old revision. The attempts can stay, as each
  // records its own revision.
  m_kept_entries.reset();
  const auto choose = [this](std::uint32_t algorithm_version, int key_len) {
    m_algorithm_version = algorithm_version;
    m_key_len = key_len;
  };
  switch (revision) {
    case 3:
      choose(2, 16);
      break;
    case 4:
      choose(4, 16);
      break;
    case 6:
      choose(5, 32);
      break;
    // This serves revision 2, with a key of 5 bytes or 40 bits, and also takes numbers not listed
    // above.
    default:
      choose(1, 5);
  }
  SetChanged(true);
}

void StdSecurityHandler::SetEncryptMetadata(bool encrypt) {
  if (encrypt == m_encrypt_metadata) return;
  m_encrypt_metadata = encrypt;
  SetChanged(true);
}

bool StdSecurityHandler::UsesAESForStreams() const {
  return HasCryptFilters() && mp_stream_handler && mp_stream_handler->UsesAES();
}

bool StdSecurityHandler::LeavesMetadataPlain() const {
  // This asks about the present dictionary, not m_encrypt_metadata, which may already hold a
  // setting for the next save.
  return HasCryptFilters() && !m_entries.encrypt_metadata;
}

SecurityHandler* StdSecurityHandler::FindCryptHandler(const std::string& crypt_filter_name) const {
  const auto found = m_crypt_handlers.find(crypt_filter_name);
  // An unknown name gives null, and so does Identity, which is never stored. Only a known filter
  // without its key throws.
  if (found == m_crypt_handlers.end()) return nullptr;
  // The data would only turn into other nonsense.
  FLX_CHECK_AS(WrongPassword, found->second->HasKey(), "Document authorization failed.");
  return found->second.get();
}

bool StdSecurityHandler::HasAllKeys() const {
  // With no crypt handlers this is true, also for a file that doesn't use crypt filters.
  return std::all_of(m_crypt_handlers.begin(), m_crypt_handlers.end(),
                     [](const auto& entry) { return entry.second->HasKey(); });
}

SecurityHandler* StdSecurityHandler::GetStringCryptHandler() const { return mp_string_handler; }
SecurityHandler* StdSecurityHandler::GetStreamCryptHandler() const { return mp_stream_handler; }

void StdSecurityHandler::ClearCryptHandlers() {
  // The pointers lead into the map, so they are reset together with it.
  mp_string_handler = mp_stream_handler = nullptr;
  m_crypt_handlers.clear();
  m_attachment_filter.clear();
}

}  // namespace flx::SDF
