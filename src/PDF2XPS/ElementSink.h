#pragma once
#include <memory>
#include <vector>

#include "PDF/Base/Rect.h"
#include "XPS/Elements/Canvas.h"

namespace flx::xps {
class VisualData;
}

namespace flx::pdf2xps {

// What lies around the elements of a page and becomes a Canvas: a clip, a group with its opacity or mask, or
// a space of its own. Elements that share a layer may share its Canvas.
struct Layer {
  std::shared_ptr<const Layer> parent;
  int depth = 0;
  // What can be seen inside, in the layer's own space. Without area, nothing can.
  PDF::Rect box;
  // Whether the layer only cuts to its box.
  bool is_box = false;
  // Null for the outermost layer, which has no Canvas.
  std::shared_ptr<const xps::Canvas> canvas;
};
using LayerPtr = std::shared_ptr<const Layer>;

// Writes elements in the order of painting, and opens and closes the Canvases that they need.
class ElementSink {
public:
  ElementSink(xps::PackageWriterContext& context, Filters::FilterWriter& output)
      : m_context(context), mp_output(&output) {}
  // Collects the elements instead.
  ElementSink(xps::PackageWriterContext& context, xps::VisualData& visual)
      : m_context(context), mp_visual(&visual) {}

  void Write(const xps::Element& element, const LayerPtr& layer);
  // Ends with all Canvases closed.
  void CloseAll() { CloseDownTo(0); }
  // Whether the elements are those of a page, and not of a pattern or a mask.
  bool IsPage() const { return mp_output != nullptr; }
  // How many elements were written, but for Canvases.
  std::size_t GetCount() const { return m_count; }
  // Whether writing failed midway, so that nothing can follow.
  bool IsBroken() const { return m_is_broken; }

private:
  void Emit(const xps::Element& element);
  void CloseDownTo(std::size_t count);

  xps::PackageWriterContext& m_context;
  Filters::FilterWriter* mp_output = nullptr;
  xps::VisualData* mp_visual = nullptr;
  // Those that are open, the outermost first.
  std::vector<LayerPtr> m_open;
  std::size_t m_count = 0;
  bool m_is_broken = false;
};

}  // namespace flx::pdf2xps
