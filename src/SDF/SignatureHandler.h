#pragma once
#include <cstdint>
#include <span>
#include <vector>

#include "Common/Text/UString.h"

namespace flx::SDF {

// Signs documents while they are saved: digests the bytes of the file and makes the signature over them.
// Apps may bring their own, for keys in hardware.
class SignatureHandler {
public:
  struct Result {
    std::int32_t code = 0;
    std::int32_t detail = 0;
    UString text;
  };
  // What GetSubFilterType answers for a detached PKCS#7 signature.
  static constexpr int s_pkcs7_detached = 2;

  virtual ~SignatureHandler() = default;
  // The value of /Filter in the signature dictionary.
  virtual UString GetName() const = 0;
  virtual bool AppendData(std::span<const std::uint8_t> data) = 0;
  // Forgets what was appended.
  virtual bool Reset() = 0;
  // Signs what was appended since the last Reset.
  virtual std::vector<std::uint8_t> CreateSignature() = 0;
  virtual Result GetResultRecord() const { return {}; }
  virtual int GetSubFilterType() const { return 0; }
};

}  // namespace flx::SDF
