#pragma once
#include <cstdint>
#include <span>
#include <vector>

#include "Layout/Engine/SimplePagination.h"
#include "Layout/Model/DocumentSection.h"

namespace flx::Layout {

// The working copy of a section: fills pages column by column, with header, footer and border.
class MutableSection final : public iPageSection {
public:
  // Goes on after the previous section, if there is one. A continuous section begins on that one's last page.
  MutableSection(PoolSlot& slot, const DocumentSection& section, const MutableSection* previous,
                 const PaginationCtx& context);

  std::uint32_t ActualPageNum() const override { return m_first_actual_page + m_pages_done; }
  std::uint32_t DisplayPageNum() const override { return m_first_displayed_page + m_pages_done; }
  Point GetPageSize() const override { return m_page_size; }

  ElementType GetType() const override { return eMutableSection; }
  void Serialize(KeyValueSerializerBase& serializer) const override { m_section.Serialize(serializer); }
  void PlaceContent(const PaginationCtx& request, ResultBox& result) override;
  void KeepAlive() override { KeepChainAlive(mp_content); }
  // Fails: a second attempt is made with the content alone.
  MutableSection& Clone(const PaginationCtx& context) const override;

private:
  struct TextColumn {
    // From the left margin.
    std::int32_t start, width;
  };
  // How far down the first columns are used. The others have all the room of the page.
  struct ColumnEnds {
    std::size_t count = 0;
    std::int32_t bottom = 0;
  };
  struct Trial {
    // As FillColumns returns it.
    std::size_t column_count = 0;
    std::int32_t text_end = 0;
  };

  void BuildColumns(std::span<const Column> columns);
  // These return null when the page has none.
  const DocumentSection* HeaderForPageNum() const;
  const DocumentSection* FooterForPageNum() const;
  // Of the pages, on the present one.
  PerSide<std::int32_t> GetMargins(const SimpleSectionDescription& pages) const;
  void StartPage(const PaginationCtx& request, ResultBox& result);
  // Lets the text of a page begin lower, where the section asks for that.
  void AlignText(const PaginationCtx& request, ResultBox& result);
  void PlaceHeader(const DocumentSection& header, const PaginationCtx& request, ResultBox& result);
  void PlaceFooter(const DocumentSection& footer, const PaginationCtx& request, ResultBox& result);
  std::int32_t PlaceAll(const DocumentSection& content, PaginationCtx request,
                        const PerSide<std::int32_t>& page_margins, ResultBox& result) const;
  PaginationCtx GetColumnRequest(const PaginationCtx& request, const TextColumn& column,
                                 std::int32_t bottom) const;
  bool PlaceColumns(const PaginationCtx& request, ResultBox& result);
  // Returns how many columns it takes to place all, or 0 if something is left for the next page.
  std::size_t FillColumns(const PaginationCtx& request, const ColumnEnds& ends, ResultBox& result);
  // Whether the next section begins on the page where this one ends.
  bool IsFollowedOnPage() const;
  ColumnEnds BalanceColumns(const PaginationCtx& request, ResultBox& result);
  Trial TryColumns(std::int32_t bottom, const PaginationCtx& request, ResultBox& result);
  // Returns whether floats of one column reach into those before it. Their text will mind them.
  bool FindLateFloats(const ColumnEnds& ends, const PaginationCtx& request, ResultBox& result);
  Trial FillForTrial(const ColumnEnds& ends, const PaginationCtx& request, ResultBox& result);
  void DrawPageBorder(const PaginationCtx& request, ResultBox& result) const;

  const DocumentSection& m_section;
  Point m_page_size;
  PerSide<std::int32_t> m_margins;
  std::vector<TextColumn> m_columns;
  std::uint32_t m_first_actual_page = 1, m_first_displayed_page = 1;
  std::uint32_t m_pages_done = 0;
  // What is still to be placed.
  iMutableElement* mp_content;

  // Of the current page. Between top and bottom there is room for text, and `m_text_end` is how far it
  // reaches.
  bool m_has_started_page = false;
  bool m_is_page_full = false;
  // Whether the last column ended for want of room.
  bool m_goes_on = false;
  std::int32_t m_top = 0, m_bottom = 0, m_text_end = 0;
};

}  // namespace flx::Layout
