#pragma once
#include <memory>
#include <optional>

#include "PDF/OCG/Context.h"

namespace flx::SDF {
class CacheIdentifier;
}

namespace flx::PDF {
class PDFDoc;

// Which optional content a view shows. The context keeps its address for as long as there is one.
class ViewLayers {
public:
  ViewLayers();
  ~ViewLayers();

  // Null when the document has no optional content, or a damaged configuration.
  OCG::Context* GetContext() { return m_context ? &*m_context : nullptr; }
  // Copies it; after null, the next Update brings the document's default.
  void SetContext(const OCG::Context* context);
  // Follows changes of the document's optional content. Groups that were there keep their states. The caller
  // holds the document's lock.
  void Update(const PDFDoc& doc);
  // Before the document goes.
  void Clear();

private:
  void Rebuild(const PDFDoc& doc);

  std::optional<OCG::Context> m_context;
  std::unique_ptr<SDF::CacheIdentifier> mp_identifier;
};

}  // namespace flx::PDF
