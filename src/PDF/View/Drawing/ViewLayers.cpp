/*
 * Keeps a view's optional content states in step with its document, rebuilding them when the
 * identifier of the document's root has been invalidated.
 */
#include "PDF/View/Drawing/ViewLayers.h"

#include "Common/Exception.h"
#include "PDF/PDFDoc.h"
#include "SDF/CacheIdentifier.h"
#include "SDF/Obj.h"

namespace flx::PDF {

ViewLayers::ViewLayers() = default;
ViewLayers::~ViewLayers() = default;

void ViewLayers::SetContext(const OCG::Context* context) {
  if (context) {
    m_context = *context;
  } else {
    Clear();
  }
}

void ViewLayers::Update(const PDFDoc& doc) {
  try {
    if (mp_identifier && !mp_identifier->IsInvalidated()) return;
    // Set before Rebuild, so a configuration that throws isn't tried again until the identifier is
    // invalidated.
    mp_identifier = std::make_unique<SDF::OCGCacheIdentifier>(doc.GetSDFDoc().GetRoot());
    Rebuild(doc);
  } catch (const Common::Exception&) {
    // The pages can still be shown.
    m_context.reset();
  }
}

void ViewLayers::Rebuild(const PDFDoc& doc) {
  SDF::Obj* const config = IMPL_FLX_PDFDocGetOCGConfig(doc.GetSDFDoc());
  if (!config) return m_context.reset();
  OCG::Context context{OCG::Config(config)};
  if (m_context) context.CopyStates(*m_context);
  // Assigning into an existing context leaves it where it is.
  m_context = std::move(context);
}

void ViewLayers::Clear() {
  m_context.reset();
  mp_identifier.reset();
}

}  // namespace flx::PDF
