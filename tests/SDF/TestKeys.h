/*
 * Makes keys, certificates and PKCS #12 files for tests, and judges signatures with OpenSSL. The
 * constructor of TestKey builds a P-256 key and a certificate for it, and MakePKCS12 packs both,
 * if wanted with the certificate of another TestKey. IsValid works on bytes alone and needs no
 * TestKey.
 */
#pragma once
#include <memory>
#include <span>
#include <string>
#include <vector>

#include <openssl/err.h>
#include <openssl/evp.h>
#include <openssl/pkcs12.h>
#include <openssl/pkcs7.h>
#include <openssl/provider.h>
#include <openssl/x509.h>

namespace flx::SDF {

// A fresh key and its certificate, which it signed itself.
class TestKey {
public:
  explicit TestKey(const char* name)
      : m_key(EVP_EC_gen("P-256"), EVP_PKEY_free), m_certificate(X509_new(), X509_free) {
    X509* const certificate = m_certificate.get();
    // Versions count from zero, so 2 means X.509 version 3.
    X509_set_version(certificate, 2);
    ASN1_INTEGER_set(X509_get_serialNumber(certificate), 1);
    X509_gmtime_adj(X509_getm_notBefore(certificate), 0);
    // The certificate is valid for an hour from now.
    X509_gmtime_adj(X509_getm_notAfter(certificate), 3600);
    X509_NAME* const subject = X509_get_subject_name(certificate);
    X509_NAME_add_entry_by_txt(subject, "CN", MBSTRING_ASC, reinterpret_cast<const unsigned char*>(name), -1,
                               -1, 0);
    X509_set_issuer_name(certificate, subject);
    X509_set_pubkey(certificate, m_key.get());
    // Signing comes last because the signature covers the fields set before.
    X509_sign(certificate, m_key.get(), EVP_sha256());
  }

  X509* GetCertificate() const { return m_certificate.get(); }

  enum Contents { e_key_and_certificate, e_certificate_only, e_old_ciphers };
  std::vector<std::uint8_t> MakePKCS12(const char* password, Contents contents = e_key_and_certificate,
                                       const TestKey* issuer = nullptr) const {
    // Only the legacy provider knows RC2.
    OSSL_PROVIDER* const providers[] = {OSSL_PROVIDER_load(nullptr, "default"),
                                        OSSL_PROVIDER_load(nullptr, "legacy")};
    // The stack doesn't own what is pushed, so sk_X509_free leaves the certificate of the issuer
    // alone.
    STACK_OF(X509)* const further = sk_X509_new_null();
    if (issuer) sk_X509_push(further, issuer->GetCertificate());
    // As programs wrote such files for decades.
    const bool is_old = contents == e_old_ciphers;
    // Zero selects the default cipher of OpenSSL.
    const int cipher = is_old ? NID_pbe_WithSHA1And40BitRC2_CBC : 0;
    PKCS12* const p12 =
        PKCS12_create(password, "test", contents == e_certificate_only ? nullptr : m_key.get(),
                      m_certificate.get(), further, cipher, cipher, 0, 0, 0);
    for (OSSL_PROVIDER* const provider : providers) OSSL_PROVIDER_unload(provider);
    sk_X509_free(further);
    std::vector<std::uint8_t> bytes(static_cast<std::size_t>(i2d_PKCS12(p12, nullptr)));
    // The second call writes the bytes and moves the pointer past them, so it gets one of its own.
    // The first call only measured.
    unsigned char* end = bytes.data();
    i2d_PKCS12(p12, &end);
    PKCS12_free(p12);
    return bytes;
  }

private:
  std::unique_ptr<EVP_PKEY, decltype(&EVP_PKEY_free)> m_key;
  std::unique_ptr<X509, decltype(&X509_free)> m_certificate;
};

// As OpenSSL judges it, with the certificates that the signature brings.
inline bool IsValid(std::span<const std::uint8_t> signature, std::span<const std::uint8_t> data) {
  const unsigned char* begin = signature.data();
  const std::unique_ptr<PKCS7, decltype(&PKCS7_free)> pkcs7(
      d2i_PKCS7(nullptr, &begin, static_cast<long>(signature.size())), PKCS7_free);
  const std::unique_ptr<BIO, decltype(&BIO_free)> content(
      BIO_new_mem_buf(data.data(), static_cast<int>(data.size())), BIO_free);
  // The signature must not contain the data itself. PKCS7_NOVERIFY skips the chain of the
  // certificate, which signed itself and so leads to no known authority. The signature over the
  // data is still checked.
  const bool valid = pkcs7 && PKCS7_get_detached(pkcs7.get()) &&
                     PKCS7_verify(pkcs7.get(), nullptr, nullptr, content.get(), nullptr, PKCS7_NOVERIFY) == 1;
  // A failure leaves entries in the error queue of the thread, where later calls of OpenSSL would
  // find them.
  ERR_clear_error();
  return valid;
}

}  // namespace flx::SDF
