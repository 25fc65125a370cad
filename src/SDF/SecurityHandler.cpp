/*
 * Tries what is known before asking, and gives up without a failure report once a request is
 * declined.
 */
#include "SDF/SecurityHandler.h"

namespace flx::SDF {

bool SecurityHandler::GetPermission(Permission permission) {
  if (Authorize(permission)) return true;
  for (int failures = 0; failures < 3; ++failures) {
    if (!RequestAuthorization(permission)) return false;
    if (Authorize(permission)) return true;
    OnAuthorizeFailure();
  }
  return false;
}

}  // namespace flx::SDF
