/*
 * Computes the box, within the crop box, in which a page's elements paint. GetVisibleContentBox
 * starts the reader, with a context if the document has optional content, and ContentMeasurer
 * walks the elements, cuts each one's box to the current clip and unites what is left. Paths
 * narrow the clip at once, text only when its text object ends. A page that shows nothing gives a
 * default Rect.
 */
#include "PDF/Content/Read/VisibleContentBox.h"

#include <optional>
#include <utility>

#include "PDF/Content/Element.h"
#include "PDF/Content/ElementLayout.h"
#include "PDF/Content/Read/ContentWalker.h"
#include "PDF/Content/Read/ElementReader.h"
#include "PDF/Content/Read/FontInfoCache.h"
#include "PDF/OCG/Context.h"
#include "PDF/Pages/Catalog.h"
#include "SDF/Obj.h"

namespace flx::PDF {

namespace {

constexpr std::uint64_t s_max_form_elements = 50'000'000;

void Unite(std::optional<Rect>& sum, const Rect& box) {
  if (sum) {
    sum->Unite(box);
  } else {
    sum = box;
  }
}

class ContentMeasurer final : private ContentWalker {
public:
  // Of content that is too much to read, anything may show.
  Rect AccumulateVisibleContent(IElementReader& reader, const Rect& clip) {
    return Walk(reader, clip, s_max_form_elements) ? m_result.value_or(Rect()) : clip;
  }

private:
  bool CanShow(const Element& element) const { return element.IsOCVisible() && GetClip().x1 < GetClip().x2; }

  void VisitForm(const Element& form) override {
    if (CanShow(form)) WalkForm(form);
  }

  void Visit(const Element& element) override {
    const Element::Type type = element.GetType();
    // Comes before the CanShow test, so that the clip narrows even if this element is hidden. The
    // exchange lets the next text object start without a clip.
    if (type == Element::e_text_end && m_text_clip) NarrowClip(*std::exchange(m_text_clip, std::nullopt));
    if (!CanShow(element)) return;
    Rect box;
    if (!(type == Element::e_text ? GetTextBBox(element, box) : element.GetBBox(box))) {
      // A shading without a box of its own paints all of the clip.
      if (type != Element::e_shading) return;
      box = GetClip();
    }
    if (Rect part; IsPaintingElement(element) && part.IntersectRect(box, GetClip())) Unite(m_result, part);
    if (!IsClippingElement(element)) return;
    if (type == Element::e_text) {
      // Strings of one text object clip together: boxes from 0 to 10 and 20 to 30 leave 0 to 30,
      // where narrowing one by one would leave nothing.
      Unite(m_text_clip, box);
    } else {
      NarrowClip(box);
    }
  }

  std::optional<Rect> m_result;
  // Takes effect at the end of the text object.
  std::optional<Rect> m_text_clip;
};

}  // namespace

Rect GetVisibleContentBox(const Page& page, IPDFElementReader& reader) {
  const SDF::SDFDoc* const doc = page.IsValid() ? page.GetSDFObj()->GetDoc() : nullptr;
  std::optional<OCG::Context> context;
  if (doc && IMPL_FLX_PDFDocHasOC(*doc)) context.emplace(OCG::Config(IMPL_FLX_PDFDocGetOCGConfig(*doc)));
  reader.Begin(page, context ? &*context : nullptr);
  Rect crop_box = page.GetBox(Page::e_crop);
  // A page may give the corners in any order, and with x1 above x2 CanShow would reject
  // everything.
  crop_box.Normalize();
  // A new rectangle, which is bound to no array of the page.
  const Rect clip(crop_box.x1, crop_box.y1, crop_box.x2, crop_box.y2);
  const Rect box = ContentMeasurer().AccumulateVisibleContent(reader, clip);
  reader.End();
  return box;
}

Rect IMPL_FLX_PageGetVisibleContentBox(SDF::Obj* page) {
  ElementReader reader;
  return GetVisibleContentBox(Page(page), reader);
}

}  // namespace flx::PDF
