/*
 * Declares a node that holds only how its children are arranged: a direction and a placement for
 * each axis, next to the child list that it inherits. The setters just store values, and nothing
 * is arranged here; AsMutable is const and takes a pagination context, so the settings stay
 * unchanged while pages are made.
 */
#pragma once
#include "Layout/Model/ContentNode.h"

namespace flx::Layout {

// Lays out its children as a series: one below the other, if nothing else is set.
class SimpleGroup final : public iContentNode {
public:
  static constexpr ElementType s_type = eGroup;

  explicit SimpleGroup(iContentNode& parent) : iContentNode(&parent) {}
  // The root of a document.
  explicit SimpleGroup(SimpleFlowDocument& document) : iContentNode(document) {}

  SeriesAlignment GetHorizontalPlacement() const { return m_placement.horizontal; }
  void SetHorizontalPlacement(SeriesAlignment value) { m_placement.horizontal = value; }
  SeriesAlignment GetVerticalPlacement() const { return m_placement.vertical; }
  void SetVerticalPlacement(SeriesAlignment value) { m_placement.vertical = value; }
  const PerAxis<SeriesAlignment>& GetPlacement() const { return m_placement; }
  Direction GetHorizontalDirection() const { return m_horizontal_direction; }
  void SetHorizontalDirection(Direction d) { m_horizontal_direction = d; }
  Direction GetVerticalDirection() const { return m_vertical_direction; }
  void SetVerticalDirection(Direction d) { m_vertical_direction = d; }

  ElementType GetType() const override { return s_type; }
  iMutableElement* AsMutable(iMutableElement* prev, const PaginationCtx& context) const override;
  void Serialize(KeyValueSerializerBase& serializer) const override;

private:
  friend class SimpleFlowDocument;

  // Together these defaults give the downward series: children share a start horizontally, and
  // vertically each stands next to the one before.
  PerAxis<SeriesAlignment> m_placement{SeriesPlacementStart, SeriesPlacementNextTo};
  Direction m_horizontal_direction = eRightDir;
  Direction m_vertical_direction = eDownDir;
};

}  // namespace flx::Layout
