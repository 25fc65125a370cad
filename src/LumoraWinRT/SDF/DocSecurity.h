#pragma once
#include <folivex/Runtime/Object.h>

namespace flx::SDF {
class SDFDoc;
}
namespace folivex::SDF {
class SecurityHandler;
}

namespace folivex::Internal {
class HolderBase;

// For PDFDoc, in a guard. The document takes the handler over, and the app's object stays good for it. One
// that belongs to another document is copied, and null removes the encryption.
void SetDocSecurity(const HolderBase& doc_object, flx::SDF::SDFDoc& doc,
                    const Ref<SDF::SecurityHandler>& handler);
// Null when the document isn't encrypted, or isn't open yet.
Ref<SDF::SecurityHandler> GetDocSecurity(flx::SDF::SDFDoc& doc);

}  // namespace folivex::Internal
