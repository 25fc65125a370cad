/*
 * Puts an app's callbacks before the standard handling of passwords and permissions: a method asks
 * its callback when both that and data are set, and otherwise takes the built-in course. One
 * password, given at construction, is tried as the user's and the owner's alike. The destructor
 * hands data back through release.
 */
#include "SDF/Security/DefaultSecurityHandler.h"

#include <utility>

namespace flx::SDF {
namespace {

// Files of these algorithms have no /Length, or one that readers ignore.
int KeyBits(std::uint32_t algorithm_version, int key_bits) {
  // The base constructor throws when version and length disagree, so a version 4 file with a
  // /Length of 40 must arrive there as 128.
  switch (algorithm_version) {
    case 1:
      return 40;
    case 4:
      return 128;
    case 5:
      return 256;
    default:
      return key_bits;
  }
}

}  // namespace

DefaultSecurityHandler::DefaultSecurityHandler(int key_bits, std::uint32_t algorithm_version,
                                               const char* name, ByteVector password,
                                               const SecurityCallbacks& callbacks)
    : StdSecurityHandler(KeyBits(algorithm_version, key_bits), algorithm_version, name),
      m_password(std::move(password)),
      m_callbacks(callbacks) {
  SetBothPasswords(m_password.data(), m_password.size());
}

DefaultSecurityHandler::~DefaultSecurityHandler() {
  if (m_callbacks.data && m_callbacks.release) m_callbacks.release(m_callbacks.data);
}

void DefaultSecurityHandler::OnAuthorizeFailure() {
  if (m_callbacks.data && m_callbacks.on_authorize_failure)
    m_callbacks.on_authorize_failure(m_callbacks.data);
}

bool DefaultSecurityHandler::Authorize(Permission permission) {
  // The callback decides alone, even on opening, so the search for the file key in
  // StdSecurityHandler isn't reached then.
  if (m_callbacks.data && m_callbacks.authorize) return m_callbacks.authorize(m_callbacks.data, permission);
  return StdSecurityHandler::Authorize(permission);
}

bool DefaultSecurityHandler::RequestAuthorization(Permission permission) {
  if (m_callbacks.data && m_callbacks.request_authorization)
    return m_callbacks.request_authorization(m_callbacks.data, permission);
  // Only opening needs a password. The present ones may be new, for the next save.
  if (permission != e_doc_open) return false;
  // Cached attempts are dropped only if another password was set meanwhile. An empty password
  // yields false, as there is nothing to try.
  SetBothPasswords(m_password.data(), m_password.size());
  return !m_password.empty();
}

bool DefaultSecurityHandler::RequestSecurityEdit(SDFDoc& doc) {
  return m_callbacks.data && m_callbacks.request_security_edit &&
         m_callbacks.request_security_edit(m_callbacks.data, doc);
}

Obj* DefaultSecurityHandler::FillEncryptDict(SDFDoc& doc) {
  // A callback replaces the base method wholly, so the base's key and entries stay as they were.
  if (m_callbacks.data && m_callbacks.fill_encrypt_dict)
    return m_callbacks.fill_encrypt_dict(m_callbacks.data, doc);
  return StdSecurityHandler::FillEncryptDict(doc);
}

std::unique_ptr<SecurityHandler> CreateDefaultSecurityHandler(const char* name, int key_bits,
                                                              std::uint32_t algorithm_version) {
  return std::make_unique<DefaultSecurityHandler>(key_bits, algorithm_version, name);
}

}  // namespace flx::SDF
