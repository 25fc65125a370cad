/*
 * Enciphers and deciphers the strings and streams of a document for its crypt filters, with RC4,
 * AES-128, AES-256 or no cipher. A handler needs its parent, from Initialize or SetParent, before
 * Authorize can ask it for the file key, and the ciphers work with the key found there. RC4 and
 * AES-128 derive a key for each object from the file key and the object's numbers, while AES-256
 * uses the file key directly. Strings are changed within their vector; streams get a filter
 * wrapped around their input.
 */
#include "SDF/Security/CryptHandlers.h"

#include <algorithm>
#include <span>
#include <utility>

#include "Common/Crypto/MD5.h"
#include "Common/Crypto/RC4.h"
#include "Common/Numbers.h"
#include "Platform/Random.h"
#include "SDF/Obj.h"
#include "SDF/Security/CipherFilters.h"
#include "SDF/Security/StdSecurityHandler.h"

namespace flx::SDF {
namespace {

using Bytes = std::vector<std::uint8_t>;
using Input = std::unique_ptr<Filters::Filter>;

constexpr std::size_t s_block_size = 16;

// RC4 and AES-128 crypt filters came with revision 4, and only that derives their keys.
constexpr std::uint32_t s_crypt_filter_revision = 4;

// Five bytes more than the file key, up to the 16 that MD5 yields: a key of 5 bytes gives 10, one
// of 16 stays at 16.
std::size_t ObjectKeyLength(int key_len) { return static_cast<std::size_t>(std::min(key_len + 5, 16)); }

// Pads first and then puts the IV in front, so the result is the IV followed by whole blocks. A
// string of 10 bytes gets 6 of padding and 16 of IV, 32 in all; an empty one also ends up with 32.
void EncryptAESString(Bytes& bytes, const Common::AESContext& context) {
  const std::size_t padding = s_block_size - bytes.size() % s_block_size;
  bytes.insert(bytes.end(), padding, static_cast<std::uint8_t>(padding));
  std::uint8_t iv[s_block_size];
  Platform::FillRandom(iv);
  bytes.insert(bytes.begin(), iv, iv + s_block_size);
  // Starts one block in, since the IV must stay readable for the other side.
  Common::AESEncryptCBC(bytes.data() + s_block_size, bytes.data() + s_block_size,
                        static_cast<std::int32_t>(bytes.size() - s_block_size), iv, context);
}

// The reverse of EncryptAESString. Anything that isn't an IV and at least one whole block, so 32,
// 48 or more bytes, is left as it is.
void DecryptAESString(Bytes& bytes, const Common::AESContext& context) {
  // Some producers leave strings plain.
  if (bytes.size() < 2 * s_block_size || bytes.size() % s_block_size != 0) return;
  // The first block of the string serves as the IV and is dropped afterwards.
  Common::AESDecryptCBC(bytes.data() + s_block_size, bytes.data() + s_block_size,
                        static_cast<std::int32_t>(bytes.size() - s_block_size), bytes.data(), context);
  bytes.erase(bytes.begin(), bytes.begin() + s_block_size);
  const std::size_t padding = bytes.back();
  // At least one block is left here, so taking off up to 16 bytes can't go below zero. A larger
  // value isn't padding, and the text is kept whole.
  if (padding <= s_block_size) bytes.resize(bytes.size() - padding);
}

}  // namespace

// Hashes the start of the file key, three bytes of the object number and two of the generation,
// low bytes first, so object 0x012345 adds 45 23 01. AES adds four fixed bytes, which gives it
// another key than RC4 for the same object.
std::array<std::uint8_t, 16> CryptHandlerObjectKey(const FileKey& file_key, int key_len,
                                                   std::uint32_t obj_num, std::uint16_t gen_num,
                                                   bool for_aes) {
  const auto byte = [](std::uint32_t number, int index) {
    return static_cast<std::uint8_t>(number >> 8 * index);
  };
  // The clamp keeps a length that is out of range from reaching past the part of the file key used
  // here.
  Bytes input(file_key.begin(), file_key.begin() + std::clamp(key_len, 0, 16));
  input.insert(input.end(),
               {byte(obj_num, 0), byte(obj_num, 1), byte(obj_num, 2), byte(gen_num, 0), byte(gen_num, 1)});
  if (for_aes) input.insert(input.end(), {'s', 'A', 'l', 'T'});
  std::array<std::uint8_t, 16> key;
  Common::MD5Digest(input.data(), static_cast<std::int32_t>(input.size()), key.data());
  return key;
}

// RC4 undoes itself, so this both enciphers and deciphers. Each call sets up a new cipher, because
// the key stream must start from its beginning for every string.
void ApplyRC4(const FileKey& file_key, int key_len, std::uint32_t obj_num, std::uint16_t gen_num,
              Bytes& bytes) {
  const auto key = CryptHandlerObjectKey(file_key, key_len, obj_num, gen_num, false);
  Common::RC4(key.data(), ObjectKeyLength(key_len)).Process(bytes.data(), bytes.data(), bytes.size());
}

Input CreateRC4Filter(const FileKey& file_key, int key_len, std::uint32_t obj_num, std::uint16_t gen_num,
                      Input input) {
  const auto key = CryptHandlerObjectKey(file_key, key_len, obj_num, gen_num, false);
  return std::make_unique<Filters::CryptoFilter>(std::move(input),
                                                 std::span(key).first(ObjectKeyLength(key_len)));
}

CryptHandler::CryptHandler(std::uint32_t algorithm_version, int key_len)
    : SecurityHandler("Standard", algorithm_version, key_len) {}

void CryptHandler::OnAuthorizeFailure() { mp_parent->OnAuthorizeFailure(); }
bool CryptHandler::RequestAuthorization(Permission permission) {
  return mp_parent->RequestAuthorization(permission);
}
bool CryptHandler::RequestSecurityEdit(SDFDoc& doc) { return mp_parent->RequestSecurityEdit(doc); }
Obj* CryptHandler::FillEncryptDict(SDFDoc& doc) { return mp_parent->FillEncryptDict(doc); }
bool CryptHandler::GetPermission(Permission permission) { return mp_parent->GetPermission(permission); }

void CryptHandler::Initialize(SDFDoc&, Obj*, void* custom_data) {
  // The cast is unchecked: the caller must pass a StdSecurityHandler. The methods above use the
  // parent without a null test, so they need this or SetParent first.
  mp_parent = static_cast<StdSecurityHandler*>(custom_data);
}

bool CryptHandler::FindFileKey(std::uint32_t revision, FileKey& key) const {
  return mp_parent->FindFileKey(revision, m_key_len, key);
}

// Without a cipher the input itself is handed back, with its ownership, and no filter is added.
Input NoneCryptHandler::CreateEncryptFilter(Input input, std::uint32_t, std::uint16_t) { return input; }
Input NoneCryptHandler::CreateDecryptFilter(Input input, std::uint32_t, std::uint16_t) { return input; }
// As with the other handlers, the clone keeps pointing to the parent of the original until
// SetParent gives it another.
std::unique_ptr<SecurityHandler> NoneCryptHandler::Clone() const {
  return std::make_unique<NoneCryptHandler>(*this);
}

bool V2CryptHandler::Authorize(Permission) { return FindFileKey(s_crypt_filter_revision, m_key); }

void V2CryptHandler::Initialize(SDFDoc& doc, Obj* encrypt_dict, void* custom_data) {
  CryptHandler::Initialize(doc, encrypt_dict, custom_data);
  const Obj* length = encrypt_dict->FindObj("Length");
  // Without a length the 16 bytes set by the constructor stay.
  if (!length) return;
  const int bits = Common::SaturatedInteger<int>(length->GetNumber());
  // The length is taken as bits and rounded up to bytes: 40 gives 5 and 128 gives 16. Values
  // outside 33 to 128 give 16 bytes.
  m_key_len = bits > 32 && bits <= 128 ? (bits + 7) / 8 : 16;
}

Input V2CryptHandler::CreateEncryptFilter(Input input, std::uint32_t obj_num, std::uint16_t gen_num) {
  return CreateRC4Filter(m_key, m_key_len, obj_num, gen_num, std::move(input));
}

// The same filter as for enciphering, since RC4 works alike in both directions.
Input V2CryptHandler::CreateDecryptFilter(Input input, std::uint32_t obj_num, std::uint16_t gen_num) {
  return CreateRC4Filter(m_key, m_key_len, obj_num, gen_num, std::move(input));
}

void V2CryptHandler::EncryptString(Bytes& bytes, std::uint32_t obj_num, std::uint16_t gen_num) {
  ApplyRC4(m_key, m_key_len, obj_num, gen_num, bytes);
}

void V2CryptHandler::DecryptString(Bytes& bytes, std::uint32_t obj_num, std::uint16_t gen_num) {
  ApplyRC4(m_key, m_key_len, obj_num, gen_num, bytes);
}

std::unique_ptr<SecurityHandler> V2CryptHandler::Clone() const {
  return std::make_unique<V2CryptHandler>(*this);
}

bool AESV2CryptHandler::Authorize(Permission) { return FindFileKey(s_crypt_filter_revision, m_key); }

// All 16 bytes of the object key are used, whatever the length of the file key; that size makes
// the filter choose AES-128.
Input AESV2CryptHandler::CreateEncryptFilter(Input input, std::uint32_t obj_num, std::uint16_t gen_num) {
  return std::make_unique<Filters::AESEncryptFilter>(
      std::move(input), CryptHandlerObjectKey(m_key, m_key_len, obj_num, gen_num, true));
}

Input AESV2CryptHandler::CreateDecryptFilter(Input input, std::uint32_t obj_num, std::uint16_t gen_num) {
  return std::make_unique<Filters::AESDecryptFilter>(
      std::move(input), CryptHandlerObjectKey(m_key, m_key_len, obj_num, gen_num, true));
}

void AESV2CryptHandler::EncryptString(Bytes& bytes, std::uint32_t obj_num, std::uint16_t gen_num) {
  // Expanded for each string, because the key changes with the object number.
  Common::AESContext context;
  Common::AESExpandEncryptKey128(CryptHandlerObjectKey(m_key, m_key_len, obj_num, gen_num, true).data(),
                                 context);
  EncryptAESString(bytes, context);
}

void AESV2CryptHandler::DecryptString(Bytes& bytes, std::uint32_t obj_num, std::uint16_t gen_num) {
  Common::AESContext context;
  Common::AESExpandDecryptKey128(CryptHandlerObjectKey(m_key, m_key_len, obj_num, gen_num, true).data(),
                                 context);
  DecryptAESString(bytes, context);
}

std::unique_ptr<SecurityHandler> AESV2CryptHandler::Clone() const {
  return std::make_unique<AESV2CryptHandler>(*this);
}

AESV3CryptHandler::AESV3CryptHandler(std::uint32_t revision) : CryptHandler(5, 32), m_revision(revision) {
  SetKey({});
}

// The key is known already, so the ciphers are ready without Authorize.
AESV3CryptHandler::AESV3CryptHandler(const FileKey& key) : CryptHandler(5, 32), m_revision(6) { SetKey(key); }

// The key and both contexts must change together: streams use m_key and strings use the contexts,
// so a partial change would leave them with different keys.
void AESV3CryptHandler::SetKey(const FileKey& key) {
  m_key = key;
  Common::AESExpandEncryptKey256(key.data(), m_encrypt_context);
  Common::AESExpandDecryptKey256(key.data(), m_decrypt_context);
}

bool AESV3CryptHandler::Authorize(Permission) {
  // Found in a local variable first, so a failed attempt leaves the present key and contexts
  // untouched.
  FileKey key;
  if (!FindFileKey(m_revision, key)) return false;
  SetKey(key);
  return true;
}

// The object's numbers play no part. The filter gets all 32 bytes of the file key, expands them
// itself and draws its own IV.
Input AESV3CryptHandler::CreateEncryptFilter(Input input, std::uint32_t, std::uint16_t) {
  return std::make_unique<Filters::AESEncryptFilter>(std::move(input), m_key);
}

Input AESV3CryptHandler::CreateDecryptFilter(Input input, std::uint32_t, std::uint16_t) {
  return std::make_unique<Filters::AESDecryptFilter>(std::move(input), m_key);
}

void AESV3CryptHandler::EncryptString(Bytes& bytes, std::uint32_t, std::uint16_t) {
  EncryptAESString(bytes, m_encrypt_context);
}

void AESV3CryptHandler::DecryptString(Bytes& bytes, std::uint32_t, std::uint16_t) {
  DecryptAESString(bytes, m_decrypt_context);
}

std::unique_ptr<SecurityHandler> AESV3CryptHandler::Clone() const {
  return std::make_unique<AESV3CryptHandler>(*this);
}

}  // namespace flx::SDF
