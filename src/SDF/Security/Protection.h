#pragma once
#include "SDF/DocImpl.h"

namespace flx::SDF {

// The file is encrypted, or the next save will be. Nothing of such a document may reach the files of a cache.
inline bool IsProtected(const DocImpl& doc) {
  return doc.GetSecurityHandler() || doc.GetFileSecurityHandler() || doc.IsEncrypted();
}

}  // namespace flx::SDF
