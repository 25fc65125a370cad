#include "Layout/Model/SimpleFloatingBox.h"

#include <algorithm>

#include "Layout/Base/Dump.h"
#include "Layout/Model/SimpleFlowDocument.h"

namespace flx::Layout {

Rect SimplePolygon::GetBoundingRect() const {
  if (m_vertices.empty()) return {};
  Point low = m_vertices.front();
  Point high = low;
  for (const Point vertex : m_vertices) {
    low = {std::min(low.x, vertex.x), std::min(low.y, vertex.y)};
    high = {std::max(high.x, vertex.x), std::max(high.y, vertex.y)};
  }
  return {low.x, low.y, high.x - low.x, high.y - low.y};
}

void SimplePolygon::Serialize(KeyValueSerializerBase& serializer) const {
  serializer.PutCString("Type", "iPolygon2D").BeginArray("Vertices");
  for (const Point vertex : m_vertices) serializer.PutIntPair({}, {vertex.x, vertex.y});
  serializer.EndArray();
}

SimpleFloatingBox::SimpleFloatingBox(iContentNode& parent)
    : iContentNode(&parent), m_id_num(GetDocument().NextId()) {}

bool SimpleFloatingBox::Validate(std::vector<std::string>& problems) const {
  const bool are_children_valid = iContentNode::Validate(problems);
  if (m_space_filling_mode != eSpaceFillingInvalid) return are_children_valid;
  problems.emplace_back("invalid flow obstruction mode");
  return false;
}

void SimpleFloatingBox::Serialize(KeyValueSerializerBase& serializer) const {
  serializer.PutCString("Type", "iFloatingBox")
      .PutUInt("SpaceFillingMode", m_space_filling_mode)
      .PutInt("ZHeight", GetZHeight())
      .PutInt("XPosition", m_position.x)
      .PutInt("YPosition", m_position.y)
      .PutDouble("XRelativeOffset", m_relative_offset.horizontal)
      .PutDouble("YRelativeOffset", m_relative_offset.vertical)
      .PutInt("ExtraOuterPadding.left", m_outer_padding.left)
      .PutInt("ExtraOuterPadding.up", m_outer_padding.up)
      .PutInt("ExtraOuterPadding.right", m_outer_padding.right)
      .PutInt("ExtraOuterPadding.down", m_outer_padding.down)
      .PutCString("HorizontalRange", GetName(m_range.horizontal))
      .PutCString("VerticalRange", GetName(m_range.vertical))
      .PutCString("HorizontalAlignment", GetName(m_alignment.horizontal))
      .PutCString("VerticalAlignment", GetName(m_alignment.vertical));
  PutObject(serializer, "BoundingPolygon", m_bounding_polygon);
  serializer.PutBool("IsBehindText", m_is_behind_text);
  SerializeChildren(serializer);
}

}  // namespace flx::Layout
