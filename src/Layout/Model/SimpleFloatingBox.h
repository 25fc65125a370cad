#pragma once
#include <span>
#include <vector>

#include "Layout/Model/ContentNode.h"

namespace flx::Layout {

// An outline in layout units. Its last point connects to the first.
class SimplePolygon {
public:
  std::span<const Point> GetVertices() const { return m_vertices; }
  void SetVertices(std::span<const Point> vertices) { m_vertices.assign(vertices.begin(), vertices.end()); }
  void AddVertex(Point vertex) { m_vertices.push_back(vertex); }
  // Around all points; empty when there are none.
  Rect GetBoundingRect() const;

  void Serialize(KeyValueSerializerBase& serializer) const;

private:
  std::vector<Point> m_vertices;
};

// How text keeps clear of a floating box.
enum SpaceFillingMode : std::uint32_t {
  eSpaceFillingInvalid,
  eSpaceFillingNone,  // it doesn't
  eSpaceFillingThrough,
  eSpaceFillingTight = 4,
  eSpaceFillingSquare,
  eSpaceFillingTopAndBottom,
};

// A box that stands at a place of its own on the page. Its one child is laid out apart from the text around
// it.
class SimpleFloatingBox final : public iContentNode {
public:
  static constexpr ElementType s_type = eFloatingBox;

  explicit SimpleFloatingBox(iContentNode& parent);

  // Tells the floats of a document apart.
  std::uint32_t GetId() const { return m_id_num; }

  SpaceFillingMode GetSpaceFillingMode() const { return m_space_filling_mode; }
  void SetSpaceFillingMode(SpaceFillingMode mode) { m_space_filling_mode = mode; }
  // Whatever has the greater one lies in front. 1 unless set; 0 counts as 1.
  std::int32_t GetZHeight() const { return m_z_height == 0 ? 1 : m_z_height; }
  void SetZHeight(std::int32_t z_height) { m_z_height = z_height; }
  bool IsBehindText() const { return m_is_behind_text; }
  void SetIsBehindText(bool on) { m_is_behind_text = on; }

  // On each axis the box is aligned with an area, and then moved by an offset in layout units and by a part
  // of the area's size.
  PageArea GetHorizontalRange() const { return m_range.horizontal; }
  void SetHorizontalRange(PageArea area) { m_range.horizontal = area; }
  PageArea GetVerticalRange() const { return m_range.vertical; }
  void SetVerticalRange(PageArea area) { m_range.vertical = area; }
  ContentAlignment GetHorizontalAlignment() const { return m_alignment.horizontal; }
  void SetHorizontalAlignment(ContentAlignment value) { m_alignment.horizontal = value; }
  ContentAlignment GetVerticalAlignment() const { return m_alignment.vertical; }
  void SetVerticalAlignment(ContentAlignment value) { m_alignment.vertical = value; }
  std::int32_t GetXPosition() const { return m_position.x; }
  void SetXPosition(std::int32_t x) { m_position.x = CutLength(x); }
  std::int32_t GetYPosition() const { return m_position.y; }
  void SetYPosition(std::int32_t y) { m_position.y = CutLength(y); }
  double GetXRelativeOffset() const { return m_relative_offset.horizontal; }
  void SetXRelativeOffset(double fraction) { m_relative_offset.horizontal = fraction; }
  double GetYRelativeOffset() const { return m_relative_offset.vertical; }
  void SetYRelativeOffset(double fraction) { m_relative_offset.vertical = fraction; }

  // The distance that text keeps, in layout units.
  std::int32_t GetExtraOuterPadding(Direction side) const { return m_outer_padding[side]; }
  void SetExtraOuterPadding(Direction side, std::int32_t length) {
    m_outer_padding[side] = CutLength(length);
  }
  // What text runs round. Without vertices, the content's own outline.
  const SimplePolygon& GetBoundingPolygon() const { return m_bounding_polygon; }
  SimplePolygon& GetBoundingPolygon() { return m_bounding_polygon; }
  void SetBoundingPolygon(std::span<const Point> vertices) { m_bounding_polygon.SetVertices(vertices); }

  bool IsAnchoredToLastElement() const {
    return m_range.horizontal == PageArea::LastElement || m_range.vertical == PageArea::LastElement;
  }
  bool IsOutOfFlow() const override { return true; }
  bool HasFlowObstruction() const override { return m_space_filling_mode != eSpaceFillingNone; }
  bool Validate(std::vector<std::string>& problems) const override;

  ElementType GetType() const override { return s_type; }
  iMutableElement* AsMutable(iMutableElement* prev, const PaginationCtx& context) const override;
  void Serialize(KeyValueSerializerBase& serializer) const override;

private:
  std::uint32_t m_id_num;
  SpaceFillingMode m_space_filling_mode = eSpaceFillingNone;
  std::int32_t m_z_height = 0;
  bool m_is_behind_text = false;
  PerAxis<PageArea> m_range{PageArea::Page, PageArea::Page};
  PerAxis<ContentAlignment> m_alignment{AlignmentBegin, AlignmentBegin};
  Point m_position;
  PerAxis<double> m_relative_offset;
  PerSide<std::int32_t> m_outer_padding;
  SimplePolygon m_bounding_polygon;
};

}  // namespace flx::Layout
