#pragma once
#include <span>

#include "Layout/Engine/MutableElement.h"

namespace flx::Layout {
class SimpleFloatingBox;
union StreamUnit;

// The working copy of a floating box. What it holds is laid out apart, and its content travels through the
// text's stream as an obstacle, to be placed when the text around it has its place.
//
// What is too long for a page stands in the flow instead, if it is no part of a line.
class MutableFloatingBox final : public iMutableElement {
public:
  // The content may be null.
  MutableFloatingBox(PoolSlot& slot, const SimpleFloatingBox& box, iMutableElement* content,
                     bool is_in_flow = false)
      : iMutableElement(slot), m_box(box), mp_content(content), m_is_in_flow(is_in_flow) {}

  // The identifier of the obstacle names the floating box.
  static const SimpleFloatingBox& FromStreamId(std::uint64_t id);

  bool IsOutOfFlow() const override { return !m_is_in_flow; }
  void PlaceContent(const PaginationCtx& request, ResultBox& result) override;
  MutableFloatingBox& Clone(const PaginationCtx& context) const override;
  void KeepAlive() override { KeepChainAlive(mp_content); }

private:
  void PlaceFloat(const PaginationCtx& request, ResultBox& result);
  PaginationCtx GetInnerRequest(const PaginationCtx& request) const;
  void PlaceInFlow(const PaginationCtx& request, ResultBox& result);

  const SimpleFloatingBox& m_box;
  iMutableElement* mp_content;
  bool m_is_in_flow;
};

// Gives the content of a floating box its place on the page, keeps text away from it, and draws it in its
// layer.
void InsertFloatingContent(const SimpleFloatingBox& box, PaginationContextCore& core,
                           std::span<const StreamUnit> content);

}  // namespace flx::Layout
