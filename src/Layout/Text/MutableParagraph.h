#pragma once
#include "Layout/Engine/MutableElement.h"
#include "Layout/Style/SimpleBoxBorder.h"
#include "Layout/Text/LineBuilder.h"

namespace flx::Layout {
class SimpleParagraph;

// The working copy of a paragraph: stacks its lines until the page is full, and goes on there on the next
// one.
//
// Its origin is the start of the first baseline, at the left edge of its room.
class MutableParagraph final : public iMutableElement {
public:
  MutableParagraph(PoolSlot& slot, const SimpleParagraph& paragraph);
  MutableParagraph(PoolSlot& slot, const SimpleParagraph& paragraph, LineBuilder line_builder,
                   bool begins_page);

  ElementType GetType() const override { return eMutableParagraph; }
  void PlaceContent(const PaginationCtx& request, ResultBox& result) override;
  MutableParagraph& Clone(const PaginationCtx& context) const override;
  void KeepAlive() override { m_line_builder.KeepAlive(); }

private:
  using Outcome = LineBuilder::Outcome;

  Outcome PlaceLine(PaginationCtx& context, ResultBox& result);
  std::int32_t GetSpaceBeforeLine(const PaginationCtx& context) const;
  // `last` is what became of the last line on the page.
  void SetContinuation(const PaginationCtx& request, Outcome last, ResultBox& result);
  void FinishParagraphBox(const PaginationCtx& request, ResultBox& result);
  void SetDecoration(const PaginationCtx& request, ResultBox& result);
  std::int32_t GetSpaceAfter() const;

  const SimpleParagraph& m_paragraph;
  LineBuilder m_line_builder;
  // Whether a new page is due before the first line.
  bool m_begins_page;
  // On this page.
  std::uint32_t m_line_count = 0;
  // From the first baseline to the bottom of the last line.
  std::int32_t m_placed_extent = 0;
  SimpleDrawnBox m_decoration;
};

}  // namespace flx::Layout
