#pragma once
#include <set>
#include <string>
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
namespace flx::xps {
class Package;
}

namespace flx::webpackage {
struct WebOptions;

// Writes the parts that tell how the pages belong together, and what kinds of parts there are.
class DocumentParts {
public:
  // Reads what it needs of the document at once.
  DocumentParts(const PDF::PDFDoc& doc, xps::PackageWriterContext& context);
  DocumentParts(xps::Package& package, xps::PackageWriterContext& context);

  // Before the first page, so that a viewer learns all sizes.
  void WriteFixedDocument(pdf2xps::PartSink& sink, const WebOptions& options);
  // After everything else.
  void WritePackageParts(pdf2xps::PartSink& sink) const;

private:
  xps::PageContent& AddPage(xps::PageContent page);
  void WriteDocumentRelationships(pdf2xps::PartSink& sink) const;
  void WriteContentTypes(pdf2xps::PartSink& sink) const;

  xps::PackageWriterContext& m_context;
  xps::CoreProperties m_properties;
  xps::DocumentStructure m_structure;
  // Their sizes are in units of 1/96 inch.
  std::vector<xps::PageContent> m_pages;
  // As the source package calls them.
  std::set<std::string> m_restricted_fonts;
};

}  // namespace flx::webpackage
