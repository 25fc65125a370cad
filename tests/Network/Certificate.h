#pragma once
#include <string>

#include <gtest/gtest.h>
#include <openssl/pem.h>
#include <unistd.h>

namespace flx::NetLib {

// Signed by itself, for the host 127.0.0.1.
struct Certificate {
  Certificate() {
    X509_set_pubkey(x509, key);
    X509_gmtime_adj(X509_getm_notBefore(x509), -86400);
    X509_gmtime_adj(X509_getm_notAfter(x509), 86400);
    X509_NAME* const name = X509_get_subject_name(x509);
    X509_NAME_add_entry_by_txt(name, "CN", MBSTRING_ASC, reinterpret_cast<const unsigned char*>("127.0.0.1"),
                               -1, -1, 0);
    X509_set_issuer_name(x509, name);
    X509_sign(x509, key, EVP_sha256());
    BIO* const pem = BIO_new_file(path.c_str(), "w");
    PEM_write_bio_X509(pem, x509);
    BIO_free(pem);
  }
  ~Certificate() {
    unlink(path.c_str());
    X509_free(x509);
    EVP_PKEY_free(key);
  }
  EVP_PKEY* key = EVP_PKEY_Q_keygen(nullptr, nullptr, "EC", "P-256");
  X509* x509 = X509_new();
  std::string path = testing::TempDir() + "certificate-" + std::to_string(getpid());
};

}  // namespace flx::NetLib
