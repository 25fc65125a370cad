#pragma once
#include <cstdint>
#include <memory>

#include "SDF/Security/StdSecurityHandler.h"

namespace flx::SDF {

// Lets an app answer for a handler. Whatever is null keeps its usual behaviour.
struct SecurityCallbacks {
  // Handed to each call. Without it none is called.
  void* data = nullptr;
  void (*release)(void* data) = nullptr;
  bool (*authorize)(void* data, SecurityHandler::Permission permission) = nullptr;
  void (*on_authorize_failure)(void* data) = nullptr;
  bool (*request_authorization)(void* data, SecurityHandler::Permission permission) = nullptr;
  bool (*request_security_edit)(void* data, SDFDoc& doc) = nullptr;
  Obj* (*fill_encrypt_dict)(void* data, SDFDoc& doc) = nullptr;
};

// Opens a document with one password, which may be the user's or the owner's.
class DefaultSecurityHandler : public StdSecurityHandler {
public:
  // Takes /Length and /V as a file has them: where /V alone decides the key length, /Length doesn't matter.
  DefaultSecurityHandler(int key_bits, std::uint32_t algorithm_version, const char* name,
                         ByteVector password = {}, const SecurityCallbacks& callbacks = {});
  ~DefaultSecurityHandler() override;

  void OnAuthorizeFailure() override;
  bool Authorize(Permission permission) override;
  bool RequestAuthorization(Permission permission) override;
  bool RequestSecurityEdit(SDFDoc& doc) override;
  Obj* FillEncryptDict(SDFDoc& doc) override;

private:
  ByteVector m_password;
  SecurityCallbacks m_callbacks;
};

std::unique_ptr<SecurityHandler> CreateDefaultSecurityHandler(const char* name, int key_bits,
                                                              std::uint32_t algorithm_version);

}  // namespace flx::SDF
