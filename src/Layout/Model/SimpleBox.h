#pragma once
#include "Layout/Model/ContentNode.h"

namespace flx::Layout {

// All lengths are in layout units.
struct BoxProperties {
  // From the box's origin to each side.
  PerSide<std::int32_t> size;
  PerSide<std::int32_t> inner_padding;
  PerSide<std::int32_t> margins;
  // Of the content in the box, and of the box in its place.
  PerAxis<ContentAlignment> justification{AlignmentBegin, AlignmentBegin};
  PerAxis<ContentAlignment> gravity{AlignmentBegin, AlignmentBegin};
  PerAxis<BoxScalability> scalability{BoxSizeFixed, BoxSizeFixed};
};

// A rectangle around at most one child. Lengths are in points.
class SimpleBox : public iContentNode {
public:
  static constexpr ElementType s_type = eBox;

  explicit SimpleBox(iContentNode& parent) : iContentNode(&parent) {}

  const BoxProperties& GetProperties() const { return m_properties; }

  virtual double GetWidth() const;
  virtual double GetHeight() const;
  // These set the extents to the right and upwards: a box has its origin at the bottom left.
  virtual void SetWidth(double points) { SetSize(eRightDir, points); }
  virtual void SetHeight(double points) { SetSize(eUpDir, points); }
  double GetSize(Direction side) const { return ToPoints(m_properties.size[side]); }
  void SetSize(Direction side, double points) { m_properties.size[side] = ToLayoutUnits(points); }

  ContentAlignment GetHorizontalJustification() const { return m_properties.justification.horizontal; }
  void SetHorizontalJustification(ContentAlignment value) { m_properties.justification.horizontal = value; }
  ContentAlignment GetVerticalJustification() const { return m_properties.justification.vertical; }
  void SetVerticalJustification(ContentAlignment value) { m_properties.justification.vertical = value; }
  ContentAlignment GetHorizontalGravity() const { return m_properties.gravity.horizontal; }
  void SetHorizontalGravity(ContentAlignment value) { m_properties.gravity.horizontal = value; }
  ContentAlignment GetVerticalGravity() const { return m_properties.gravity.vertical; }
  void SetVerticalGravity(ContentAlignment value) { m_properties.gravity.vertical = value; }
  BoxScalability GetHorizontalScalability() const { return m_properties.scalability.horizontal; }
  void SetHorizontalScalability(BoxScalability value) { m_properties.scalability.horizontal = value; }
  BoxScalability GetVerticalScalability() const { return m_properties.scalability.vertical; }
  void SetVerticalScalability(BoxScalability value) { m_properties.scalability.vertical = value; }

  double GetInnerPadding(Direction side) const { return ToPoints(m_properties.inner_padding[side]); }
  void SetInnerPadding(Direction side, double points) {
    m_properties.inner_padding[side] = ToLayoutUnits(points);
  }
  double GetInnerPaddingTop() const { return GetInnerPadding(eUpDir); }
  void SetInnerPaddingTop(double points) { SetInnerPadding(eUpDir, points); }
  double GetInnerPaddingBottom() const { return GetInnerPadding(eDownDir); }
  void SetInnerPaddingBottom(double points) { SetInnerPadding(eDownDir, points); }
  double GetInnerPaddingLeft() const { return GetInnerPadding(eLeftDir); }
  void SetInnerPaddingLeft(double points) { SetInnerPadding(eLeftDir, points); }
  double GetInnerPaddingRight() const { return GetInnerPadding(eRightDir); }
  void SetInnerPaddingRight(double points) { SetInnerPadding(eRightDir, points); }

  // That of the borders.
  ARGB GetBackGroundColor() const { return GetBorders() ? GetBorders()->GetBackground() : 0; }
  void SetBackGroundColor(ARGB color) { GetOrCreateBorders().SetBackground(color); }

  ElementType GetType() const override { return s_type; }
  iMutableElement* AsMutable(iMutableElement* prev, const PaginationCtx& context) const override;
  void Serialize(KeyValueSerializerBase& serializer) const override;

protected:
  void AddChild(iContentElement& child) override;

  BoxProperties m_properties;
};

}  // namespace flx::Layout
