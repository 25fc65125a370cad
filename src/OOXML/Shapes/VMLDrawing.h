#pragma once
#include <cstddef>
#include <functional>
#include <map>
#include <string>

#include "OOXML/Schema/ParserBranch.h"
#include "OOXML/Shapes/VMLShapeType.h"

namespace flx::Common {
class Matrix2D;
}
namespace flx::Layout {
class SimpleBox;
class SimpleFixedContentElement;
class SimpleGroup;
class iContentNode;
}  // namespace flx::Layout

namespace flx::OOXML {
namespace CT {
struct vmlObject;
}
class ConversionContext;
struct StyleDataStorage;

// What the shapes of a document share.
struct SharedShapes {
  explicit SharedShapes(ConversionContext&) {}

  // By their ids.
  std::map<std::string, VMLShapeType, std::less<>> m_types;
  std::size_t m_outline_points = 0;
};

// Calls the function for each shape and group in the element. A failure costs only that one, with a warning.
// The types of shapes that come between become known to all that follow.
void ForEachShape(ConversionContext& context, const ParserBranch& container,
                  const std::function<void(const CT::vmlObject&)>& build);

// A shape or group that stands in the line or floats, with all that belongs to it.
class VMLDrawing {
public:
  // Does all the work. What is hidden adds nothing. In the line it is raised by so many points. The newer
  // drawing that it stands in for, if there is one, tells the place: some programs give the old one another.
  VMLDrawing(ConversionContext& context, const CT::vmlObject& object, const CT::Drawing* newer,
             Layout::iContentNode& parent, double rise);

private:
  // A single shape with its outline. The size is in twips.
  struct FittedShape {
    const CT::vmlShape& element;
    Common::Point size;
    ShapePaint paint;
    ShapeCommands commands;
  };

  FittedShape FitShape(const CT::vmlShape& element, Common::Point size, const VMLGroupTransform* group);
  // The matrices take twips from the top left corner to twips from the pen.
  void AddShape(const FittedShape& shape, const StyleDataStorage& style, const Common::Matrix2D& placement);
  void AddGroup(const CT::Group& group, Common::Point size, const StyleDataStorage& style,
                const Common::Matrix2D& placement, const VMLGroupTransform& transform);
  void AddMember(const CT::vmlObject& object, const VMLGroupTransform& group,
                 const Common::Matrix2D& placement);
  void AddPicture(const CT::ImageData& picture, Common::Point size, const Common::Matrix2D& placement);
  void AddTextBox(const CT::vmlShape& element, const ShapeRect& area, const StyleDataStorage& style,
                  const Common::Matrix2D& placement);
  // A rectangle whose height is that of its text.
  void AddGrowingFrame(const FittedShape& shape, bool is_in_line, Layout::iContentNode& holder);
  // The width is in points.
  void FillTextBox(const CT::vmlShape& shape, double width, Layout::SimpleBox& box);

  ConversionContext& m_context;
  SharedShapes& m_shared;
  Layout::SimpleFixedContentElement* mp_content = nullptr;
  // Holds the text boxes, each at its place.
  Layout::SimpleGroup* mp_text_boxes = nullptr;
};

}  // namespace flx::OOXML
