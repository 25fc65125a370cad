// Draws all shapes in the input, which is a part of a Word document. The seeds of word_parts are good ones.
#include "Common/Exception.h"
#include "Common/Geometry/Matrix2D.h"
#include "Filters/IO/ExtBufInputFilter.h"
#include "Layout/Stream/BBoxFindingStream.h"
#include "OOXML/Schema/MemoryBudget.h"
#include "OOXML/Schema/ParserRoot.h"
#include "OOXML/Schema/Schema.h"
#include "OOXML/Shapes/StyleDataStorage.h"
#include "OOXML/Shapes/VMLShapeType.h"

using namespace flx::OOXML;

namespace {

// Walks the tree in document order and draws each shape on its own stream. The shape type met last
// is kept in m_type and serves the shapes after it, so the order of the walk matters.
class Drawer {
public:
  // The group is the one whose coordinates the children use, or null outside of groups.
  void DrawAll(const ParserBranch& element, const VMLGroupTransform* group) {
    for (const ParserBranch* const child : element.Children()) {
      if (const auto* const type = As<CT::Shapetype>(child)) {
        m_type = VMLShapeType(*type);
      } else if (const auto* const inner = As<CT::Group>(child)) {
        // The size of an inner group is itself measured in the outer one. The transform lives on
        // the stack and is valid just for the call below.
        const VMLGroupTransform transform(*inner, GetSize(*inner, group));
        DrawAll(*inner, &transform);
      } else if (const auto* const shape = As<CT::vmlShape>(child)) {
        Draw(*shape, group);
      } else {
        // Any other element ends the coordinates of the group: shapes below it are measured in
        // pixels.
        DrawAll(*child, nullptr);
      }
    }
  }

private:
  // A number without a unit counts as a coordinate inside a group and as pixels outside. A missing
  // width becomes 0 and a missing height 994, before the group scales them.
  static flx::Common::Point GetSize(const CT::vmlObject& object, const VMLGroupTransform* group) {
    const StyleDataStorage style(
        object.style, group ? VMLParser::BareNumber::e_coordinate : VMLParser::BareNumber::e_pixel);
    const flx::Common::Point size{style.width.value_or(0), style.height.value_or(994)};
    return group ? group->Scale(size) : size;
  }

  void Draw(const CT::vmlShape& element, const VMLGroupTransform* group) {
    // Only this kind of shape uses the current type. The others get default paint and predefined
    // commands.
    const auto* const shape = As<CT::Shape>(&element);
    ShapePaint paint = shape ? m_type.GetPaint() : ShapePaint();
    // Comes after the paint of the type, which the element's own attributes may change, and before
    // the commands, which depend on the result.
    ApplyPaint(paint, element);
    const ShapeCommands commands = shape ? m_type.GetShapeCommands(*shape, GetSize(element, group), paint)
                                         : GetPreDefShapeCommands(element, GetSize(element, group), group);
    flx::Layout::BBoxFindingStream stream;
    // A rotation that keeps lengths, since 0.36 + 0.64 = 1, with a shift by 100 both ways.
    DrawShape(stream, commands, paint, {0.6, 0.8, -0.8, 0.6, 100, 100});
    // Drawing must leave the position of the stream at its default, or the run stops here.
    if (stream.GetPosition() != flx::Layout::Point()) __builtin_trap();
  }

  VMLShapeType m_type;
};

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* input, std::size_t size) {
  MemoryBudget budget;
  try {
    const ParserRoot root(ParserRoot::e_main_document, "word/document.xml",
                          std::make_unique<flx::Filters::ExtBufInputFilter>(std::span(input, size)), budget);
    Drawer().DrawAll(*root.GetRootElement(), nullptr);
  } catch (const flx::Common::Exception&) {
  }
  return 0;
}
