#pragma once
#include <vector>

#include "XPS/CoreProperties.h"
#include "XPS/DocumentStructure.h"
#include "XPS/FixedDocumentSequence.h"

namespace flx::PDF {
class PDFDoc;
}
namespace flx::pdf2xps {
class PartSink;
}

namespace flx::webpackage {
struct WebOptions;

// Writes the parts that tell how the pages belong together, and what kinds of parts there are.
class DocumentParts {
public:
  // Reads what it needs of the document at once.
  explicit DocumentParts(const PDF::PDFDoc& doc, xps::PackageWriterContext& context);

  // Before the first page, so that a viewer learns all sizes.
  void WriteFixedDocument(pdf2xps::PartSink& sink, const WebOptions& options);
  // After everything else.
  void WritePackageParts(pdf2xps::PartSink& sink) const;

private:
  void WriteContentTypes(pdf2xps::PartSink& sink) const;

  xps::PackageWriterContext& m_context;
  xps::CoreProperties m_properties;
  xps::DocumentStructure m_structure;
  std::vector<xps::PageContent> m_pages;
};

}  // namespace flx::webpackage
