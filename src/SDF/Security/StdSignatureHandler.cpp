/*
 * Makes detached PKCS #7 signatures over SHA-256 digests, with the key and certificates of a PKCS
 * #12 file. OpenSSL's functions are called through the table that Crypto() returns, with a library
 * context apart from the host's. Both constructors check their input, read the key file through a
 * BIO, load it into a Signer and start a digest. Data then go through AppendData into that running
 * digest, and CreateSignature finishes it and signs the result. Reset must come before the data of
 * another signature.
 */
#include "SDF/Security/StdSignatureHandler.h"

#include <cstdio>
#include <limits>
#include <utility>

#include <openssl/err.h>
#include <openssl/evp.h>
#include <openssl/pkcs12.h>
#include <openssl/pkcs7.h>
#include <openssl/provider.h>

#include "Common/Exception.h"
#include "Platform/SharedLibrary.h"
#include "SDF/WrongPassword.h"

namespace flx::SDF {

namespace {

struct OpenSSL {
  // Stays the first member: members are initialised in the order of their declaration, and the
  // entries below refer to it.
  Platform::SharedLibrary library{"libcrypto.so.3"};
  FLX_LIBRARY_FUNCTION(library, BIO_free);
  FLX_LIBRARY_FUNCTION(library, BIO_new_fp);
  FLX_LIBRARY_FUNCTION(library, BIO_new_mem_buf);
  FLX_LIBRARY_FUNCTION(library, ERR_pop_to_mark);
  FLX_LIBRARY_FUNCTION(library, ERR_set_mark);
  FLX_LIBRARY_FUNCTION(library, EVP_DigestFinal_ex);
  FLX_LIBRARY_FUNCTION(library, EVP_DigestInit_ex);
  FLX_LIBRARY_FUNCTION(library, EVP_DigestUpdate);
  FLX_LIBRARY_FUNCTION(library, EVP_MD_CTX_free);
  FLX_LIBRARY_FUNCTION(library, EVP_MD_CTX_new);
  FLX_LIBRARY_FUNCTION(library, EVP_MD_fetch);
  FLX_LIBRARY_FUNCTION(library, EVP_MD_free);
  FLX_LIBRARY_FUNCTION(library, EVP_MD_get_size);
  FLX_LIBRARY_FUNCTION(library, EVP_PKEY_free);
  FLX_LIBRARY_FUNCTION(library, OBJ_nid2obj);
  // The stack functions are the untyped ones, hence the casts to and from OPENSSL_STACK where
  // certificates are listed.
  FLX_LIBRARY_FUNCTION(library, OPENSSL_sk_free);
  FLX_LIBRARY_FUNCTION(library, OPENSSL_sk_num);
  FLX_LIBRARY_FUNCTION(library, OPENSSL_sk_value);
  FLX_LIBRARY_FUNCTION(library, OSSL_LIB_CTX_new);
  FLX_LIBRARY_FUNCTION(library, OSSL_LIB_CTX_set0_default);
  FLX_LIBRARY_FUNCTION(library, OSSL_PROVIDER_load);
  FLX_LIBRARY_FUNCTION(library, PKCS12_free);
  FLX_LIBRARY_FUNCTION(library, PKCS12_init_ex);
  FLX_LIBRARY_FUNCTION(library, PKCS12_parse);
  FLX_LIBRARY_FUNCTION(library, PKCS7_SIGNER_INFO_sign);
  FLX_LIBRARY_FUNCTION(library, PKCS7_add0_attrib_signing_time);
  FLX_LIBRARY_FUNCTION(library, PKCS7_add1_attrib_digest);
  FLX_LIBRARY_FUNCTION(library, PKCS7_add_certificate);
  FLX_LIBRARY_FUNCTION(library, PKCS7_add_signature);
  FLX_LIBRARY_FUNCTION(library, PKCS7_add_signed_attribute);
  FLX_LIBRARY_FUNCTION(library, PKCS7_content_new);
  FLX_LIBRARY_FUNCTION(library, PKCS7_ctrl);
  FLX_LIBRARY_FUNCTION(library, PKCS7_free);
  FLX_LIBRARY_FUNCTION(library, PKCS7_new_ex);
  FLX_LIBRARY_FUNCTION(library, PKCS7_set_type);
  FLX_LIBRARY_FUNCTION(library, X509_cmp_current_time);
  FLX_LIBRARY_FUNCTION(library, X509_free);
  FLX_LIBRARY_FUNCTION(library, X509_get0_notAfter);
  FLX_LIBRARY_FUNCTION(library, X509_get0_notBefore);
  FLX_LIBRARY_FUNCTION(library, d2i_PKCS12_bio);
  FLX_LIBRARY_FUNCTION(library, i2d_PKCS7);
};

// The library is loaded by the first call, and the static makes that happen once even when several
// threads start together.
const OpenSSL& Crypto() {
  static const OpenSSL openssl;
  return openssl;
}

// Free is a pointer to a member of OpenSSL, so the function to call is looked up in the loaded
// table. The deleter has no state, and unique_ptr doesn't call it for null.
template <auto Free>
struct Deleter {
  template <class T>
  void operator()(T* object) const {
    (Crypto().*Free)(object);
  }
};
template <class T, auto Free>
using Owned = std::unique_ptr<T, Deleter<Free>>;

// The host may use OpenSSL too, and would take errors left on this thread for its own.
class ErrorScope {
public:
  // Sets a mark in the thread's error queue, and the destructor drops what was added after it.
  // Errors that the host had there before stay, and scopes may nest.
  ErrorScope() { Crypto().ERR_set_mark(); }
  ~ErrorScope() { Crypto().ERR_pop_to_mark(); }
  // A copy would pop twice for one mark, and the second time could remove errors of the host.
  ErrorScope(const ErrorScope&) = delete;
  ErrorScope& operator=(const ErrorScope&) = delete;
};

// Older key files are enciphered with RC2, which only the legacy provider knows. In the default context it
// would change what the host program gets from OpenSSL, so the kit has a context of its own.
OSSL_LIB_CTX* GetContext() {
  static OSSL_LIB_CTX* const context = [] {
    OSSL_LIB_CTX* const made = Crypto().OSSL_LIB_CTX_new();
    FLX_CHECK(made, "OpenSSL could not be started");
    // Has to be loaded by name: OpenSSL provides it unasked only while no other provider was
    // loaded into the context.
    Crypto().OSSL_PROVIDER_load(made, "default");
    Crypto().OSSL_PROVIDER_load(made, "legacy");
    return made;
  }();
  return context;
}

void Require(bool done) { FLX_CHECK(done, "The signature could not be made"); }

using Certificate = Owned<X509, &OpenSSL::X509_free>;
using KeyFile = Owned<PKCS12, &OpenSSL::PKCS12_free>;

// Parses the outer structure only; the password comes into play in Signer::Load. Null when the
// data aren't a PKCS #12 structure.
KeyFile ReadKeyFile(BIO* data) {
  const ErrorScope errors;
  // The object is made beforehand because it carries the context into the parsing. Without it the
  // file would belong to the default context.
  PKCS12* key_file = Crypto().PKCS12_init_ex(NID_pkcs7_data, GetContext(), nullptr);
  const bool is_read = Crypto().d2i_PKCS12_bio(data, &key_file) != nullptr;
  // Left as it was when the data end early.
  KeyFile owned(key_file);
  return is_read ? std::move(owned) : nullptr;
}

}  // namespace

// Holds the key, the certificates and the running digest. Load has to succeed before Sign or
// GetCertificateValidity, which use the key or certificate without checking them. The digest needs
// neither.
class StdSignatureHandler::Signer {
public:
  Signer() { Require(m_hash && m_digest_context); }

  // False when the key or its certificate is missing. Throws when the password is wrong.
  bool Load(PKCS12& key_file, const UString& password) {
    const ErrorScope errors;
    EVP_PKEY* key = nullptr;
    X509* certificate = nullptr;
    STACK_OF(X509)* further_certificates = nullptr;
    // Converted before the default context is switched. An exception between the two switches
    // would leave the host's thread with the kit's context.
    const std::string utf8_password = password.ConvertToUtf8();
    // The key is deciphered in the default context of the thread, whatever that of the file is.
    OSSL_LIB_CTX* const host_context = Crypto().OSSL_LIB_CTX_set0_default(GetContext());
    const int result =
        Crypto().PKCS12_parse(&key_file, utf8_password.c_str(), &key, &certificate, &further_certificates);
    Crypto().OSSL_LIB_CTX_set0_default(host_context);
    // The results get their owners before the outcome is looked at, so that the throw below leaks
    // nothing.
    m_key.reset(key);
    m_certificate.reset(certificate);
    // Frees the list alone, not its elements, which the loop hands to m_further_certificates.
    const Owned<OPENSSL_STACK, &OpenSSL::OPENSSL_sk_free> stack(
        reinterpret_cast<OPENSSL_STACK*>(further_certificates));
    // Without further certificates the stack may be null. Its size is then -1, and the loop
    // doesn't run.
    for (int i = 0; i < Crypto().OPENSSL_sk_num(stack.get()); ++i)
      m_further_certificates.emplace_back(static_cast<X509*>(Crypto().OPENSSL_sk_value(stack.get(), i)));
    if (result != 1) {
      WrongPassword failure("parseResult != 0", __LINE__, __FILE__,
                            "flx::SDF::StdSignatureHandler::StdSignatureHandler",
                            "Failed to parse private key file!");
      failure.SetCause("The key file doesn't open with this password");
      throw failure;
    }
    // Parsing also succeeds for a file that has, say, certificates but no key; the pointer is then
    // null.
    return key && certificate;
  }

  // Starts afresh whatever state the context is in, so one context serves for digest after digest.
  bool StartDigest() {
    return Crypto().EVP_DigestInit_ex(m_digest_context.get(), m_hash.get(), nullptr) == 1;
  }
  bool Update(std::span<const std::uint8_t> data) {
    return Crypto().EVP_DigestUpdate(m_digest_context.get(), data.data(), data.size()) == 1;
  }
  // Ends the running digest, 32 bytes for SHA-256. StartDigest must come before the next one,
  // which is why CreateSignature keeps the result.
  std::vector<std::uint8_t> FinishDigest() {
    std::vector<std::uint8_t> digest(static_cast<std::size_t>(Crypto().EVP_MD_get_size(m_hash.get())));
    Require(Crypto().EVP_DigestFinal_ex(m_digest_context.get(), digest.data(), nullptr) == 1);
    return digest;
  }

  // Builds the structure anew each time and leaves the running digest alone. What gets signed is
  // the set of signed attributes, among them the digest, and not the data themselves.
  std::vector<std::uint8_t> Sign(const std::vector<std::uint8_t>& digest) const {
    const ErrorScope errors;
    const Owned<PKCS7, &OpenSSL::PKCS7_free> pkcs7(Crypto().PKCS7_new_ex(GetContext(), nullptr));
    Require(pkcs7 && Crypto().PKCS7_set_type(pkcs7.get(), NID_pkcs7_signed));
    // The signer belongs to pkcs7 and is freed with it, so it has no owner here.
    PKCS7_SIGNER_INFO* const signer =
        Crypto().PKCS7_add_signature(pkcs7.get(), m_certificate.get(), m_key.get(), m_hash.get());
    Require(signer != nullptr);
    Require(Crypto().PKCS7_add_signed_attribute(signer, NID_pkcs9_contentType, V_ASN1_OBJECT,
                                                Crypto().OBJ_nid2obj(NID_pkcs7_data)));
    // Null stands for the present time. Two signatures of the same digest can therefore differ.
    Require(Crypto().PKCS7_add0_attrib_signing_time(signer, nullptr));
    Require(Crypto().PKCS7_add1_attrib_digest(signer, digest.data(), static_cast<int>(digest.size())));
    Require(Crypto().PKCS7_add_certificate(pkcs7.get(), m_certificate.get()));
    // Puts the other certificates of the key file in too, so that a reader can build the chain
    // from the signature alone.
    for (const Certificate& certificate : m_further_certificates)
      Require(Crypto().PKCS7_add_certificate(pkcs7.get(), certificate.get()));
    // Only detaching removes the content again.
    Require(Crypto().PKCS7_content_new(pkcs7.get(), NID_pkcs7_data));
    Require(Crypto().PKCS7_ctrl(pkcs7.get(), PKCS7_OP_SET_DETACHED_SIGNATURE, 1, nullptr));
    // Must follow the attributes: it signs their encoding, and one added or changed later would
    // make the signature invalid.
    Require(Crypto().PKCS7_SIGNER_INFO_sign(signer));

    // With null, i2d_PKCS7 only tells the size. The second call writes that many bytes and moves
    // the pointer it gets to their end, hence the separate variable.
    const int size = Crypto().i2d_PKCS7(pkcs7.get(), nullptr);
    Require(size > 0);
    std::vector<std::uint8_t> signature(static_cast<std::size_t>(size));
    unsigned char* end = signature.data();
    Require(Crypto().i2d_PKCS7(pkcs7.get(), &end) == size);
    return signature;
  }

  // Compares with the clock at the time of the call. For a certificate that starts tomorrow the
  // first comparison gives 1: not_yet. For one that ended yesterday both give -1: expired.
  Validity GetCertificateValidity() const {
    const ErrorScope errors;
    // 0 for a damaged date.
    if (Crypto().X509_cmp_current_time(Crypto().X509_get0_notBefore(m_certificate.get())) > 0)
      return Validity::not_yet;
    return Crypto().X509_cmp_current_time(Crypto().X509_get0_notAfter(m_certificate.get())) < 0
               ? Validity::expired
               : Validity::now;
  }

private:
  Owned<EVP_PKEY, &OpenSSL::EVP_PKEY_free> m_key;
  Certificate m_certificate;
  std::vector<Certificate> m_further_certificates;
  // Fetched from the kit's context, so that digests don't depend on the providers the host has set
  // up.
  Owned<EVP_MD, &OpenSSL::EVP_MD_free> m_hash{Crypto().EVP_MD_fetch(GetContext(), "SHA2-256", nullptr)};
  Owned<EVP_MD_CTX, &OpenSSL::EVP_MD_CTX_free> m_digest_context{Crypto().EVP_MD_CTX_new()};
};

StdSignatureHandler::StdSignatureHandler(const UString& path, const UString& password) {
  const std::unique_ptr<std::FILE, int (*)(std::FILE*)> file(std::fopen(path.ConvertToUtf8().c_str(), "rb"),
                                                             std::fclose);
  const std::FILE* const fp = file.get();
  FLX_CHECK(fp != NULL, "Failed opening private key file!");
  // BIO_NOCLOSE leaves closing to the unique_ptr above. The BIO is declared later and so goes
  // first, while the file is still open.
  const Owned<BIO, &OpenSSL::BIO_free> data(Crypto().BIO_new_fp(file.get(), BIO_NOCLOSE));
  const KeyFile p12 = ReadKeyFile(data.get());
  FLX_CHECK(p12 != NULL, "Failed to parse private key file!");
  mp_signer = std::make_unique<Signer>();
  const bool parseResult = mp_signer->Load(*p12, password);
  FLX_CHECK(parseResult != 0, "Failed to parse private key file!");
  // Starts the digest, so AppendData can follow construction directly.
  Reset();
}

StdSignatureHandler::StdSignatureHandler(std::span<const std::uint8_t> pkcs12, const UString& password) {
  const std::uint8_t* const in_pkcs12Buffer = pkcs12.data();
  const std::size_t in_pkcs12BuffSize = pkcs12.size();
  FLX_CHECK(in_pkcs12Buffer != NULL, "Failed opening private key file!");
  FLX_CHECK(in_pkcs12BuffSize != 0, "Failed opening private key file!");
  // BIO_new_mem_buf takes the length as an int, and a larger size wouldn't survive the cast below.
  // A negative length would even make it look for a terminating zero.
  FLX_CHECK(in_pkcs12BuffSize <= std::numeric_limits<int>::max(), "Failed to parse private key file!");
  // The BIO reads the caller's bytes in place. They have to last only until ReadKeyFile has
  // returned.
  const Owned<BIO, &OpenSSL::BIO_free> data(
      Crypto().BIO_new_mem_buf(in_pkcs12Buffer, static_cast<int>(in_pkcs12BuffSize)));
  const KeyFile p12 = ReadKeyFile(data.get());
  FLX_CHECK(p12 != NULL, "Failed to parse private key file!");
  mp_signer = std::make_unique<Signer>();
  const bool parseResult = mp_signer->Load(*p12, password);
  FLX_CHECK(parseResult != 0, "Failed to parse private key file!");
  Reset();
}

StdSignatureHandler::~StdSignatureHandler() = default;

UString StdSignatureHandler::GetName() const { return UString(u"Adobe.PPKLite"); }

bool StdSignatureHandler::AppendData(std::span<const std::uint8_t> data) { return mp_signer->Update(data); }

// Also drops the finished digest, or CreateSignature would sign the former data again.
bool StdSignatureHandler::Reset() {
  m_digest.clear();
  return mp_signer->StartDigest();
}

std::vector<std::uint8_t> StdSignatureHandler::CreateSignature() {
  // An empty m_digest means that the digest still runs, as a finished one has 32 bytes. A second
  // call signs the kept digest, since the context can't be finished twice.
  if (m_digest.empty()) m_digest = mp_signer->FinishDigest();
  return mp_signer->Sign(m_digest);
}

StdSignatureHandler::Validity StdSignatureHandler::GetCertificateValidity() const {
  return mp_signer->GetCertificateValidity();
}

}  // namespace flx::SDF
