/*
 * Pulls elements from a reader and recurses into forms, while a stack of clip boxes follows the
 * nesting. Walk sets up the shared state, WalkLevel fetches elements until its level ends, and
 * Dispatch sorts them. Unless a derived class decides otherwise, a form goes through WalkForm,
 * which opens it in the reader and runs WalkLevel again.
 */
#include "PDF/Content/Read/ContentWalker.h"

#include <algorithm>

#include "Common/Exception.h"
#include "PDF/Content/Element.h"
#include "PDF/Content/Read/IElementReader.h"
#include "SDF/Obj.h"

namespace flx::PDF {

bool ContentWalker::Walk(IElementReader& reader, const Rect& clip, std::uint64_t max_form_elements) {
  mp_reader = &reader;
  // Both stacks start anew, since an exception may have left entries of an earlier walk in them.
  m_clips.assign(1, clip);
  m_open_forms.clear();
  m_form_elements_left = max_form_elements;
  WalkLevel();
  // A budget that is used up exactly also gives false, even when no element was left to read.
  return m_form_elements_left > 0;
}

void ContentWalker::WalkLevel() {
  const std::size_t level_depth = m_clips.size();
  while (m_form_elements_left > 0 && !ShouldStop()) {
    const Element* const element = NextSkippingErrors(*mp_reader);
    if (!element) break;
    if (!m_open_forms.empty()) --m_form_elements_left;
    try {
      Dispatch(*element, level_depth);
    } catch (const Common::BadAllocException&) {
      // Lack of memory isn't damage to one element, so it ends the walk.
      throw;
    } catch (const Common::Exception&) {
      // The elements that follow may be sound.
    }
  }
}

void ContentWalker::Dispatch(const Element& element, std::size_t level_depth) {
  switch (element.GetType()) {
    case Element::e_form:
      VisitForm(element);
      break;
    case Element::e_group_begin:
      m_clips.push_back(GetClip());
      break;
    case Element::e_group_end:
      // A surplus "Q" in a form must not drop the box of the content around it.
      if (m_clips.size() > level_depth) m_clips.pop_back();
      break;
    default:
      Visit(element);
  }
}

void ContentWalker::WalkForm(const Element& form) {
  const SDF::Obj* const stream = form.GetXObject()->GetDirect();
  // Direct objects are compared, so two references to one stream count as the same form.
  if (std::find(m_open_forms.begin(), m_open_forms.end(), stream) != m_open_forms.end()) {
    ++m_loop_count;
    return;
  }
  Rect box;
  const bool has_box = form.GetBBox(box);
  mp_reader->FormBegin();

  const std::size_t outer_depth = m_clips.size();
  m_clips.push_back(GetClip());
  if (has_box) NarrowClip(box);
  m_open_forms.push_back(stream);
  WalkLevel();
  m_open_forms.pop_back();
  // Also drops the boxes of any "q" that the form left open.
  m_clips.resize(outer_depth);
  mp_reader->End();
}

}  // namespace flx::PDF
