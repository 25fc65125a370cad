#pragma once
#include <array>
#include <memory>
#include <span>
#include <vector>

#include "Layout/Model/ContentNode.h"
#include "Layout/Model/PaginationDescription.h"

namespace flx::Layout {

// The pages that a header or footer is for.
enum PageRole : std::uint32_t { eFirstPage = 1, eEvenPages, eOddPages };

// Where a section begins.
enum PageBreakType : std::uint32_t { eBreakNewPage = 1, eBreakOddPage, eBreakEvenPage, eBreakContinuous };

// A part of the document with pages of its own kind. A header or footer is a section as well. The node's
// borders are those of the page.
class DocumentSection final : public iContentNode {
public:
  static constexpr ElementType s_type = eDocumentSection;

  explicit DocumentSection(iContentNode& parent) : iContentNode(&parent) {}

  // Null when there is none for the role.
  DocumentSection* GetHeader(std::uint32_t role) { return Find(m_headers, role).get(); }
  const DocumentSection* GetHeader(std::uint32_t role) const { return Find(m_headers, role).get(); }
  DocumentSection* GetFooter(std::uint32_t role) { return Find(m_footers, role).get(); }
  const DocumentSection* GetFooter(std::uint32_t role) const { return Find(m_footers, role).get(); }
  DocumentSection& GetOrCreateHeader(std::uint32_t role) { return Create(m_headers, role); }
  DocumentSection& GetOrCreateFooter(std::uint32_t role) { return Create(m_footers, role); }
  void RemoveHeader(std::uint32_t role);
  void RemoveFooter(std::uint32_t role);

  // Calls the visitor with each header and footer there is, and then with the section.
  template <class Visitor>
  void CreateAllDescriptions(Visitor&& visitor) {
    for (std::uint32_t role = eFirstPage; role <= eOddPages; ++role) {
      if (DocumentSection* header = GetHeader(role)) visitor(*header);
      if (DocumentSection* footer = GetFooter(role)) visitor(*footer);
    }
    visitor(*this);
  }

  PageBreakType GetPageBreakType() const { return m_page_break_type; }
  void SetPageBreakType(PageBreakType type) { m_page_break_type = type; }
  // Where the text stands on a page that it doesn't fill.
  ContentAlignment GetVerticalAlignment() const { return m_vertical_alignment; }
  void SetVerticalAlignment(ContentAlignment alignment) { m_vertical_alignment = alignment; }
  // What the page's borders stand around.
  PageArea GetBorderedArea() const { return m_bordered_area; }
  void SetBorderedArea(PageArea area) { m_bordered_area = area; }

  // None means one as wide as the text.
  std::span<const Column> GetColumns() const { return m_columns; }
  void SetColumns(std::span<const Column> columns) { m_columns.assign(columns.begin(), columns.end()); }
  // The widths are in points, and relative to each other.
  void AddColumn(double absolute_width, bool has_separator, double space_after) {
    m_columns.push_back({0, absolute_width, has_separator, space_after});
  }
  void AddRelativeColumn(double relative_width, bool has_separator, double space_after) {
    m_columns.push_back({relative_width, 0, has_separator, space_after});
  }

  bool Validate(std::vector<std::string>& problems) const override;
  ElementType GetType() const override { return s_type; }
  iMutableElement* AsMutable(iMutableElement* prev, const PaginationCtx& context) const override;
  void Serialize(KeyValueSerializerBase& serializer) const override;

private:
  using Sections = std::array<std::unique_ptr<DocumentSection>, 3>;
  static const std::unique_ptr<DocumentSection>& Find(const Sections& sections, std::uint32_t role);
  DocumentSection& Create(Sections& sections, std::uint32_t role);

  Sections m_headers, m_footers;
  std::vector<Column> m_columns;
  PageBreakType m_page_break_type = eBreakNewPage;
  ContentAlignment m_vertical_alignment = AlignmentBegin;
  PageArea m_bordered_area = PageArea::Content;
};

}  // namespace flx::Layout
