#pragma once
#include <cstdint>
#include <vector>

#include "PDF/Base/Rect.h"

namespace flx::PDF {
class Element;
class IElementReader;

// Looks at content and at the forms that it draws, and keeps a box around the clip. What is damaged is passed
// over, and so is a form that draws itself.
class ContentWalker {
public:
  virtual ~ContentWalker() = default;

protected:
  // Reads the reader's innermost level to its end. Forms can draw each other over and over, so the walk gives
  // up after that many elements inside forms, and then answers false.
  bool Walk(IElementReader& reader, const Rect& clip, std::uint64_t max_form_elements);

  // For all elements but forms, "q" and "Q". When it fails, only that element is lost.
  virtual void Visit(const Element& element) = 0;
  // For a form element, which `WalkForm` enters.
  virtual void VisitForm(const Element& form) { WalkForm(form); }
  virtual bool ShouldStop() const { return false; }

  void WalkForm(const Element& form);
  // How many forms were passed over so far because they draw themselves.
  std::uint64_t CountLoops() const { return m_loop_count; }
  // Normalised, in the space that the walk began in. All zero when nothing is left of it.
  const Rect& GetClip() const { return m_clips.back(); }
  // Until the enclosing "q" or form ends.
  void NarrowClip(const Rect& box) { m_clips.back().IntersectRect(m_clips.back(), box); }

private:
  void WalkLevel();
  void Dispatch(const Element& element, std::size_t level_depth);

  IElementReader* mp_reader = nullptr;
  std::vector<Rect> m_clips;
  std::vector<const SDF::Obj*> m_open_forms;
  std::uint64_t m_form_elements_left = 0;
  std::uint64_t m_loop_count = 0;
};

}  // namespace flx::PDF
