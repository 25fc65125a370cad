/*
 * Keeps the Canvases open that an element shares with the one before it, closes the rest and opens
 * what is missing, so that neighbours in the same layer end up in one Canvas.
 */
#include "PDF2XPS/ElementSink.h"

#include "XPS/Elements/VisualData.h"

namespace flx::pdf2xps {

void ElementSink::Write(const xps::Element& element, const LayerPtr& layer) {
  std::vector<LayerPtr> wanted;
  for (LayerPtr step = layer; step && step->canvas; step = step->parent) wanted.push_back(step);
  std::size_t shared = 0;
  while (shared < wanted.size() && shared < m_open.size() &&
         m_open[shared] == wanted[wanted.size() - 1 - shared])
    ++shared;
  CloseDownTo(shared);
  for (; shared < wanted.size(); ++shared) {
    m_open.push_back(wanted[wanted.size() - 1 - shared]);
    Emit(*m_open.back()->canvas);
  }
  Emit(element);
  ++m_count;
}

void ElementSink::Emit(const xps::Element& element) {
  // Stays set when the write below throws, because the reset at the end is then skipped.
  m_is_broken = true;
  if (mp_visual)
    mp_visual->AddElement(element.Clone());
  else
    element.Write(m_context, *mp_output);
  m_is_broken = false;
}

void ElementSink::CloseDownTo(std::size_t count) {
  for (; m_open.size() > count; m_open.pop_back()) Emit(xps::CanvasEnd());
}

}  // namespace flx::pdf2xps
