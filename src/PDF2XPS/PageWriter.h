#pragma once
#include <memory>
#include <vector>

#include "PDF/Annots/Annot.h"
#include "PDF2XPS/ElementSink.h"
#include "PDF2XPS/Package/PackageParts.h"
#include "PDF2XPS/Paint/ContentWriter.h"

namespace flx::PDF::OCG {
class Context;
}
namespace flx::SDF {
class SDFDoc;
}

namespace flx::pdf2xps {

// Appearances for annotations that have none, apart from the document, which stays as it is.
class MadeUpAppearances {
public:
  MadeUpAppearances();
  ~MadeUpAppearances();

  // Of the copy. It has no appearance when none can be made.
  PDF::Annot Make(const PDF::Annot& annot, const PDF::Page& page);

private:
  std::vector<std::unique_ptr<SDF::SDFDoc>> m_docs;
  std::size_t m_count = 0;
};

// Writes one page: its content, its annotations, pictures of what markup can't show, and its links.
class PageWriter {
public:
  PageWriter(Conversion& conversion, LinkTargets& links, PDF::OCG::Context* optional_content,
             MadeUpAppearances& appearances, const PDF::Page& page);

  PageEntry Write(PartSink& sink);

private:
  void WriteContents(ElementSink& elements);
  template <class Step>
  void Try(const ElementSink& elements, const char* subject, Step&& step);
  void WriteAnnotations(ElementSink& elements, bool highlights, bool others);
  bool IsShown(const PDF::Annot& annot) const;
  void WriteAppearance(ElementSink& elements, const PDF::Annot& annot);
  void WriteOverlay(ElementSink& elements);
  void WriteLinks(ElementSink& elements);

  Conversion& m_conversion;
  LinkTargets& m_links;
  PDF::OCG::Context* const mp_optional_content;
  MadeUpAppearances& m_appearances;
  const PDF::Page m_page;
  PageRecord m_record;
  LayerPtr m_root;
};

}  // namespace flx::pdf2xps
