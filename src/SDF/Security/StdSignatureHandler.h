#pragma once
#include <memory>

#include "SDF/SignatureHandler.h"

namespace flx::SDF {

// Signs with a key and certificate from PKCS#12 data, such as a .p12 or .pfx file. The signatures are
// detached PKCS#7 ones over a SHA-256 digest, with the certificates in them.
class StdSignatureHandler final : public SignatureHandler {
public:
  StdSignatureHandler(const UString& path, const UString& password);
  StdSignatureHandler(std::span<const std::uint8_t> pkcs12, const UString& password);
  ~StdSignatureHandler() override;

  UString GetName() const override;
  bool AppendData(std::span<const std::uint8_t> data) override;
  bool Reset() override;
  std::vector<std::uint8_t> CreateSignature() override;
  int GetSubFilterType() const override { return s_pkcs7_detached; }

  // Whether readers will trust what is signed now. Signing works all the same.
  enum class Validity { not_yet, now, expired };
  Validity GetCertificateValidity() const;

private:
  class Signer;
  std::unique_ptr<Signer> mp_signer;
  // Empty until the first signature since the last Reset.
  std::vector<std::uint8_t> m_digest;
};

}  // namespace flx::SDF
