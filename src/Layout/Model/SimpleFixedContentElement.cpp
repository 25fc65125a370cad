#include "Layout/Model/SimpleFixedContentElement.h"

#include "Layout/Base/Dump.h"

namespace flx::Layout {

void SimpleFixedContentElement::Serialize(KeyValueSerializerBase& serializer) const {
  serializer.PutCString("Type", "iFixedContentElement")
      .PutInt("Margin.left", m_margins.left)
      .PutInt("Margin.up", m_margins.up)
      .PutInt("Margin.right", m_margins.right)
      .PutInt("Margin.down", m_margins.down)
      .PutCString("HorizontalJustification", GetName(m_justification.horizontal))
      .PutCString("VerticalJustification", GetName(m_justification.vertical));
  SerializeChildren(serializer);
}

}  // namespace flx::Layout
