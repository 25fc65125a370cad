/*
 * Removes what the document's default layer configuration hides from the pages, their annotations,
 * and the forms and patterns they draw. For each valid page, hidden annotations go first, then the
 * appearance streams are cleaned, then the page's own content. One reader, one layer context and
 * one set of visited streams serve the whole run. Elements pass from the reader through a
 * ContentFilter, and content is written back only when something in it was hidden.
 */
#include "PDF/PDFA/HiddenLayers.h"

#include <unordered_set>
#include <vector>

#include "PDF/Annots/Annot.h"
#include "PDF/Content/ElementLayout.h"
#include "PDF/Content/Read/ElementReader.h"
#include "PDF/Content/Read/NestedContent.h"
#include "PDF/Content/Write/ResourceWalk.h"
#include "PDF/Edit/ContentFilter.h"
#include "PDF/OCG/Context.h"
#include "PDF/Pages/Catalog.h"
#include "PDF/Pages/Page.h"
#include "SDF/SDFDoc.h"

namespace flx::PDF::PDFA {
using SDF::Obj;

namespace {

class HiddenLayerRemover {
public:
  explicit HiddenLayerRemover(Obj& config) : m_context(OCG::Config(&config)) {}

  void CleanPage(const Page& page) {
    RemoveAnnotations(*page.GetSDFObj());
    ForEachAppearance(*page.GetSDFObj(), [&](Obj& stream) {
      // Marked content left open by the stream before could otherwise count for this one.
      m_context.ResetMarkedContent();
      Clean(stream, [&](const auto& clean) {
        m_reader.Begin(&stream, FindResources(*page.GetSDFObj()), &m_context);
        clean();
        m_reader.End();
      });
    });
    ContentFilter filter(page);
    m_reader.Begin(page, &m_context);
    const bool has_hidden = CleanLevel(filter);
    m_reader.End();
    if (has_hidden) filter.End();
  }

  bool HasRemoved() const { return m_has_removed; }

private:
  void RemoveAnnotations(Obj& page) {
    // Collected first and removed afterwards, since removing one inside the loop would shift the
    // indices of those behind it.
    std::vector<Obj*> hidden;
    for (std::size_t i = 0; i < Page(&page).GetNumAnnots(); ++i) {
      const Annot annot(Page(&page).GetAnnot(i));
      bool is_visible = true;
      if (annot.IsValid() && annot.GetOptionalContent())
        m_context.IsVisible(annot.GetOptionalContent(), is_visible);
      if (!is_visible) hidden.push_back(annot.GetSDFObj());
    }
    for (Obj* const annot : hidden) IMPL_FLX_PageAnnotRemove(&page, annot);
    m_has_removed |= !hidden.empty();
  }

  // Each stream once: wherever it can be seen, the same is hidden in it.
  template <class Read>
  void Clean(Obj& stream, const Read& read) {
    // Entered before the reading starts, so a form that draws itself, directly or through another,
    // isn't cleaned again inside itself.
    if (!m_seen.insert(stream.GetDirect()).second) return;
    ContentFilter filter(stream);
    bool has_hidden = false;
    read([&] { has_hidden = CleanLevel(filter); });
    // The reader has left the stream by now, so it isn't rewritten while being read. The flag
    // covers this stream alone: when a page draws a form with a hidden path, the form is rewritten
    // and the page is not, yet HasRemoved() is true.
    if (has_hidden) filter.End();
  }

  // Whether the reader's innermost level had anything hidden.
  bool CleanLevel(ContentFilter& filter) {
    bool has_hidden = false;
    while (Element* const element = m_reader.Next()) {
      filter.Take(*element);
      switch (element->GetType()) {
        case Element::e_marked_content_begin:
          filter.KeepMarkedContent(element->GetMCPropertyDict());
          break;
        case Element::e_marked_content_point:
          // A hidden point doesn't set `has_hidden`, so a level with nothing else hidden isn't
          // rewritten.
          if (element->IsOCVisible()) filter.KeepMarkedContent(element->GetMCPropertyDict());
          break;
        case Element::e_path:
        case Element::e_text:
        case Element::e_image:
        case Element::e_inline_image:
        case Element::e_shading:
        case Element::e_form:
          if (element->IsOCVisible()) {
            // Only visible content is followed. A form that is hidden here isn't marked as seen,
            // so it can still be cleaned where it is shown.
            CleanNested(*element);
            filter.Keep();
          } else {
            has_hidden = true;
            KeepClip(*element, filter);
          }
          break;
        default:
          break;
      }
    }
    m_has_removed |= has_hidden;
    return has_hidden;
  }

  // What is hidden still clips what follows.
  static void KeepClip(const Element& element, ContentFilter& filter) {
    if (!IsClippingElement(element)) return;
    if (element.GetType() == Element::e_path) {
      // Neither filled nor stroked, the path paints nothing and only its clip remains.
      ShadowElement& clip = filter.MakePiece();
      clip.SetPathFill(false);
      clip.SetPathStroke(false);
      filter.Write(clip);
    } else if (const CharIterator first = element.GetCharIterator(); first.HasNext()) {
      ShadowElement& clip = filter.MakeRun(*first);
      clip.GetGState()->SetTextRenderMode(GState::e_clip_text);
      filter.Write(clip);
    }
  }

  void CleanNested(const Element& element) {
    ForEachNested(m_reader, element, [&](const NestedContent& nested) {
      if (nested.GetKind() == NestedContent::e_form || nested.GetKind() == NestedContent::e_pattern)
        Clean(nested.GetStream(), [&](const auto& clean) { nested.Read(clean); });
    });
  }

  OCG::Context m_context;
  ElementReader m_reader;
  std::unordered_set<const Obj*> m_seen;
  bool m_has_removed = false;
};

}  // namespace

bool RemoveHiddenLayers(SDF::SDFDoc& doc) {
  Obj* const config = IMPL_FLX_PDFDocGetOCGConfig(doc);
  // Without a configuration there is nothing to hide by, and the document stays untouched.
  if (!config) return false;
  HiddenLayerRemover remover(*config);
  const PageIterator end = IMPL_FLX_PDFDocPageEnd(doc);
  for (PageIterator page = IMPL_FLX_PDFDocPageBegin(doc); page != end; ++page) {
    if (page->IsValid()) remover.CleanPage(*page);
  }
  return remover.HasRemoved();
}

}  // namespace flx::PDF::PDFA
