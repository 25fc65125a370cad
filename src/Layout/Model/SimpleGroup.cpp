/*
 * Writes a group for the dump: its type, both directions and the placement along each axis, then
 * the children, so that nested elements follow their group's settings.
 */
#include "Layout/Model/SimpleGroup.h"

#include "Layout/Base/Dump.h"

namespace flx::Layout {

void SimpleGroup::Serialize(KeyValueSerializerBase& serializer) const {
  serializer.PutCString("Type", "iGroup")
      .PutUInt("HorizontalDirection", m_horizontal_direction)
      .PutUInt("VerticalDirection", m_vertical_direction)
      .PutCString("HorizontalPlacement", GetName(m_placement.horizontal))
      .PutCString("VerticalPlacement", GetName(m_placement.vertical));
  SerializeChildren(serializer);
}

}  // namespace flx::Layout
