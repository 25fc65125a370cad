#pragma once
#include <memory>
#include <optional>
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
  bool HasElementLimit() const;
  void WriteContents(ElementSink& elements);
  template <class Step>
  void Try(const ElementSink& elements, const char* subject, Step&& step);
  // The appearances of annotations, in their order. Those of the first kind lie below the content.
  struct Annotations {
    std::vector<Appearance> below, above;
  };
  Annotations FindAnnotations(const ElementSink& elements);
  std::optional<Appearance> FindAppearance(const PDF::Annot& annot);
  std::vector<bool> FindMarkersBelow(const std::vector<Appearance>& markers);
  bool IsShown(const PDF::Annot& annot) const;
  void WriteAppearances(ElementSink& elements, const std::vector<Appearance>& appearances);
  Pictures::PageOptions GetPictureOptions() const;
  double GetOverlayResolution(const PDF::Rect& box) const;
  double GetBlendingShare(const PixelGrid& page) const;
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
