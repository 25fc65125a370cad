/*
 * Finds the box around everything a page visibly paints, within its crop box. A reader delivers
 * the elements one by one; the box of each is cut to the clip in force and, if the element paints,
 * united with the result. Groups save and restore the clip on a stack, and forms are measured by
 * the same loop, called recursively with the form's visible box as the outer clip.
 */
#include "PDF/Content/VisibleContentBox.h"

#include <optional>
#include <utility>
#include <vector>

#include "Common/Exception.h"
#include "PDF/Content/Element.h"
#include "PDF/Content/ElementLayout.h"
#include "PDF/Content/ElementReader.h"
#include "PDF/Content/FontInfoCache.h"
#include "PDF/OCG/Context.h"
#include "PDF/PDFDoc.h"
#include "SDF/Obj.h"

namespace flx::PDF {

namespace {

void Unite(std::optional<Rect>& sum, const Rect& box) {
  if (sum) {
    sum->Unite(box);
  } else {
    sum = box;
  }
}

// Of a clip it knows only the box.
class ContentMeasurer {
public:
  explicit ContentMeasurer(IElementReader& reader) : m_reader(reader) {}
  Rect GetResult() const { return m_result.value_or(Rect()); }

  // Reads one level of content to its end.
  void AccumulateVisibleContent(const Rect& outer_clip) {
    // The last entry is the clip in force. Add gets a reference to it, so a clip that is narrowed
    // there lasts until the group ends.
    std::vector<Rect> clips = {outer_clip};
    while (const Element* const element = NextSkippingErrors(m_reader)) {
      if (element->GetType() == Element::e_group_begin) {
        clips.push_back(clips.back());
      } else if (element->GetType() == Element::e_group_end) {
        // A surplus group end must not remove the outer clip, since back() needs an entry.
        if (clips.size() > 1) clips.pop_back();
      } else if (element->IsOCVisible() && clips.back().x1 < clips.back().x2) {
        try {
          Add(*element, clips.back());
        } catch (const Common::Exception&) {
          // What is too damaged to be measured isn't drawn either.
        }
      }
    }
  }

private:
  void Add(const Element& element, Rect& clip) {
    const Element::Type type = element.GetType();
    // The clip that the text runs built up replaces the current one only here, and is used up by
    // it.
    if (type == Element::e_text_end && m_text_clip) clip = *std::exchange(m_text_clip, std::nullopt);
    Rect box;
    if (!(type == Element::e_text ? GetTextBBox(element, box) : element.GetBBox(box))) {
      // A shading or form without a box of its own may cover the whole clip; other elements
      // without one are passed over.
      if (type != Element::e_shading && type != Element::e_form) return;
      box = clip;
    }
    const bool shows = box.IntersectRect(box, clip);
    if (type == Element::e_form) return shows ? AddForm(element, box) : void();
    if (shows && IsPaintingElement(element)) Unite(m_result, box);
    if (!IsClippingElement(element)) return;
    if (type == Element::e_path) clip = box;
    if (type == Element::e_text && shows) Unite(m_text_clip, box);
  }

  void AddForm(const Element& form, const Rect& clip) {
    bool isolated = false, knockout = false;
    if (form.GetFormXObj()->IsTransparencyGroup(isolated, knockout)) {
      m_reader.GroupFormBegin();
    } else {
      m_reader.FormBegin();
    }
    // The reader now delivers the form's elements, until it returns null at their end. End then
    // leads back to the content around the form.
    AccumulateVisibleContent(clip);
    m_reader.End();
  }

  IElementReader& m_reader;
  std::optional<Rect> m_result;
  // Takes effect at the end of the text object.
  std::optional<Rect> m_text_clip;
};

}  // namespace

Rect GetVisibleContentBox(const Page& page, IPDFElementReader& reader) {
  const SDF::SDFDoc* const doc = page.IsValid() ? page.GetSDFObj()->GetDoc() : nullptr;
  // Declared out here because the reader is handed a pointer to it and reads on until End.
  std::optional<OCG::Context> context;
  if (doc && IMPL_FLX_PDFDocHasOC(*doc)) context.emplace(OCG::Config(IMPL_FLX_PDFDocGetOCGConfig(*doc)));
  reader.Begin(page, context ? &*context : nullptr);
  Rect crop_box = page.GetBox(Page::e_crop);
  // With its corners swapped, as in [612 792 0 0], the box would fail the test x1 < x2 and nothing
  // would be measured.
  crop_box.Normalize();
  ContentMeasurer measurer(reader);
  // A new rectangle, which is bound to no array of the page.
  measurer.AccumulateVisibleContent({crop_box.x1, crop_box.y1, crop_box.x2, crop_box.y2});
  reader.End();
  return measurer.GetResult();
}

Rect IMPL_FLX_PageGetVisibleContentBox(SDF::Obj* page) {
  ElementReader reader;
  return GetVisibleContentBox(Page(page), reader);
}

}  // namespace flx::PDF
