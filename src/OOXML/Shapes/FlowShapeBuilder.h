#pragma once
#include "OOXML/Schema/ParserBranch.h"

namespace flx::Layout {
class iContentNode;
}

namespace flx::OOXML {
class ConversionContext;

// Builds what a run shows besides text: pictures, shapes, groups and text boxes. Each stands in the line like
// a large letter, or floats.
class FlowShapeBuilder {
public:
  // Do all the work. The parent takes several children. What stands in the line is raised by so many points.
  // A drawing that can't be placed throws an OOXMLShapeException and leaves nothing behind.
  FlowShapeBuilder(ConversionContext& context, const CT::Drawing& drawing, Layout::iContentNode& parent,
                   double rise = 0);
  FlowShapeBuilder(ConversionContext& context, const CT::Picture& picture, Layout::iContentNode& parent,
                   double rise = 0);
  FlowShapeBuilder(ConversionContext& context, const CT::Object& object, Layout::iContentNode& parent,
                   double rise = 0);

private:
  void BuildDrawing(const CT::Drawing& drawing);
  void BuildInline(const CT::Inline& element);
  void BuildAnchor(const CT::Anchor& element);
  void BuildVmlChildren(const ParserBranch& container, const CT::Drawing* place);

  ConversionContext& m_context;
  Layout::iContentNode& m_parent;
  double m_rise;
};

}  // namespace flx::OOXML
