#include "Layout/Model/SimpleBox.h"

#include <cmath>

#include "Layout/Base/Dump.h"
#include "Layout/Base/LayoutException.h"

namespace flx::Layout {

double SimpleBox::GetWidth() const {
  return std::fabs(ToPoints(m_properties.size.left + m_properties.size.right));
}
double SimpleBox::GetHeight() const {
  return std::fabs(ToPoints(m_properties.size.up + m_properties.size.down));
}

void SimpleBox::AddChild(iContentElement& child) {
  FLX_CHECK_AS(LayoutAssertException, !Children(), "A box can only have one child");
  iContentNode::AddChild(child);
}

void SimpleBox::Serialize(KeyValueSerializerBase& serializer) const {
  serializer.PutCString("Type", "iBox")
      .PutDouble("Size.left", GetSize(eLeftDir))
      .PutDouble("Size.up", GetSize(eUpDir))
      .PutDouble("Size.right", GetSize(eRightDir))
      .PutDouble("Size.down", GetSize(eDownDir))
      .PutCString("HorizontalJustification", GetName(GetHorizontalJustification()))
      .PutCString("VerticalJustification", GetName(GetVerticalJustification()))
      .PutCString("HorizontalGravity", GetName(GetHorizontalGravity()))
      .PutCString("VerticalGravity", GetName(GetVerticalGravity()))
      .PutCString("HorizontalScalability", GetName(GetHorizontalScalability()))
      .PutCString("VerticalScalability", GetName(GetVerticalScalability()))
      .PutDouble("InnerPaddingTop", GetInnerPaddingTop())
      .PutDouble("InnerPaddingBottom", GetInnerPaddingBottom())
      .PutDouble("InnerPaddingLeft", GetInnerPaddingLeft())
      .PutDouble("InnerPaddingRight", GetInnerPaddingRight())
      .PutUInt("BackGroundColor", GetBackGroundColor());
  SerializeChildren(serializer);
}

}  // namespace flx::Layout
