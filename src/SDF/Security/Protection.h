#pragma once
#include "SDF/DocImpl.h"

namespace flx::SDF {

// The file is encrypted, or the next save will be. Nothing of such a document may reach a disk in the
// clear, in a cache or a temporary file.
inline bool IsProtected(const DocImpl& doc) {
  return doc.GetSecurityHandler() || doc.GetFileSecurityHandler() || doc.IsEncrypted();
}

}  // namespace flx::SDF
