#pragma once
#include "Layout/Model/ContentNode.h"
#include "Layout/Stream/ContentBufferSink.h"

namespace flx::Layout {

// A drawing that is ready before layout. A child, if there is one, is laid out on top of it.
class SimpleFixedContentElement final : public iContentNode {
public:
  static constexpr ElementType s_type = eFixedContentElement;

  explicit SimpleFixedContentElement(iContentNode& parent) : iContentNode(&parent) {}

  // Records what is to be drawn.
  ContentBufferSink& GetContentHandler() { return m_content; }
  const ContentBufferSink& GetContentHandler() const { return m_content; }

  // In layout units.
  const PerSide<std::int32_t>& GetMargins() const { return m_margins; }
  std::int32_t GetMargin(Direction side) const { return m_margins[side]; }
  void SetMargin(Direction side, std::int32_t length) { m_margins[side] = CutLength(length); }
  ContentAlignment GetHorizontalJustification() const { return m_justification.horizontal; }
  void SetHorizontalJustification(ContentAlignment value) { m_justification.horizontal = value; }
  ContentAlignment GetVerticalJustification() const { return m_justification.vertical; }
  void SetVerticalJustification(ContentAlignment value) { m_justification.vertical = value; }

  ElementType GetType() const override { return s_type; }
  iMutableElement* AsMutable(iMutableElement* prev, const PaginationCtx& context) const override;
  void Serialize(KeyValueSerializerBase& serializer) const override;

private:
  ContentBufferSink m_content;
  PerSide<std::int32_t> m_margins;
  PerAxis<ContentAlignment> m_justification{AlignmentBegin, AlignmentBegin};
};

}  // namespace flx::Layout
