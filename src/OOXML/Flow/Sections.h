#pragma once
#include <array>
#include <cstddef>
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "OOXML/Schema/SchemaIds.h"

namespace flx::Layout {
class DocumentSection;
class PaginationDescription;
class SimpleSectionDescription;
}  // namespace flx::Layout

namespace flx::OOXML {
class ConversionContext;
class ParserRoot;
class Story;

// The size of a page and its margins, in points. None is negative.
struct PageShape {
  double width, height;
  double left, top, right, bottom;
  // How far the header and the footer stand from the page's edges.
  double header, footer;
};

// The sections of the body: their pages, columns and borders, with headers and footers.
class SectionBuilder {
public:
  // The pages are described in the pagination. What the document doesn't say about them, the default section
  // does.
  SectionBuilder(ConversionContext& context, Layout::PaginationDescription& pagination, const Story& body,
                 const CT::Body& element, const CT::SectPr& default_properties);

  // The section that the item at this position of the body belongs to becomes the flow document's current
  // one, and that of the context. Returns whether another one has begun.
  bool Enter(std::size_t position);

  // Of one column, in points.
  double GetColumnWidth() const { return m_column_width; }
  // Of the grid that its lines keep to, in points. 0 when there is none.
  double GetLinePitch() const;

  // Gives the pages of the last section to the pagination's default description.
  void SetDefaultPageShape();

private:
  struct Section {
    const CT::SectPr* mp_properties;
    std::size_t end;  // The position behind its last item.
  };
  // By the page's role, from 1 on.
  using PartsByRole = std::array<const ParserRoot*, 4>;

  void BuildSection(Layout::DocumentSection& section, const CT::SectPr& properties);
  void RegisterHeadersAndFooters(const CT::SectPr& properties);
  void BuildHeadersAndFooters(Layout::DocumentSection& section, bool has_title_page);
  void BuildHeaderFooterContent(const ParserRoot& root, Layout::DocumentSection& container);
  PageShape ReadPageShape(const CT::SectPr& properties) const;
  void BuildColumns(Layout::DocumentSection& section, const CT::Columns* columns);

  ConversionContext& m_context;
  Layout::PaginationDescription& m_pagination;
  const CT::SectPr& m_default_properties;
  const CT::SectPr* mp_last_properties;
  bool m_has_even_pages;
  std::vector<Section> m_sections;
  static constexpr std::size_t s_none = static_cast<std::size_t>(-1);
  std::size_t m_current = s_none;
  // A section without a header of its own has that of the one before.
  PartsByRole m_headers{}, m_footers{};
  double m_column_width = 0;
};

}  // namespace flx::OOXML
