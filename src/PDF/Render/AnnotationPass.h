#pragma once
#include <memory>

#include "PDF/Annots/Annot.h"
#include "PDF/Render/PDFAGG/RenderRequest.h"

namespace flx::PDF {
class IPDFElementReader;
class RasterizerBase;

// Draws the annotations of a page over its content. Those without an appearance, and the values of a form
// that asks for new ones, get it in a temporary document, so the page's own stays unchanged.
class AnnotationPass {
public:
  // The job is that of the page's content.
  AnnotationPass(RasterizerBase& rasterizer, IPDFElementReader& reader, const Page& page,
                 const RenderRequest& job);
  ~AnnotationPass();

  void Run();

private:
  void Draw(const Annot& annot);
  bool IsShown(const Annot& annot) const;
  // False for what isn't a value that the form wants drawn anew, and where that fails.
  bool DrawValueAnew(const Annot& annot);
  void DrawWithoutAppearance(const Annot& annot);
  // False when none can be made.
  bool DrawNewAppearance(const Annot& annot);
  void DrawAppearance(SDF::Obj& appearance, const Rect& rect);
  void DrawLinkBorder(const Annot& link);
  void HighlightField(const Annot& widget);

  RasterizerBase& m_rasterizer;
  IPDFElementReader& m_reader;
  const Page m_page;
  const bool m_needs_appearances;
  RenderRequest m_job;
  std::unique_ptr<SDF::SDFDoc> mp_temp_doc;
  std::size_t m_temp_count = 0;
  std::uint64_t m_made_up_bytes = 0;
};

}  // namespace flx::PDF
