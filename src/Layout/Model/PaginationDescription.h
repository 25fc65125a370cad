#pragma once
#include <cstdint>
#include <map>
#include <optional>

#include "Layout/Base/Units.h"

namespace flx {
class KeyValueSerializerBase;
}

namespace flx::Layout {
class DocumentSection;

// A column of text. It has either width; the other one is 0.
struct Column {
  void Serialize(KeyValueSerializerBase& serializer) const;

  double percentage_width = 0;
  // In points, as is the space after it.
  double absolute_width = 0;
  bool has_separator = false;
  double space_after = 0;
};

// The pages of a section. Lengths are in points.
class SimpleSectionDescription {
public:
  double GetPageWidth() const { return ToPoints(m_page_width); }
  SimpleSectionDescription& SetPageWidth(double points) {
    return m_page_width = ToLayoutUnits(points), *this;
  }
  double GetPageHeight() const { return ToPoints(m_page_height); }
  SimpleSectionDescription& SetPageHeight(double points) {
    return m_page_height = ToLayoutUnits(points), *this;
  }
  void SetPageSize(double width, double height) { SetPageWidth(width).SetPageHeight(height); }

  double GetLeftMargin() const { return ToPoints(m_margins.left); }
  SimpleSectionDescription& SetLeftMargin(double points) {
    return m_margins.left = ToLayoutUnits(points), *this;
  }
  double GetTopMargin() const { return ToPoints(m_margins.up); }
  SimpleSectionDescription& SetTopMargin(double points) {
    return m_margins.up = ToLayoutUnits(points), *this;
  }
  double GetRightMargin() const { return ToPoints(m_margins.right); }
  SimpleSectionDescription& SetRightMargin(double points) {
    return m_margins.right = ToLayoutUnits(points), *this;
  }
  double GetBottomMargin() const { return ToPoints(m_margins.down); }
  SimpleSectionDescription& SetBottomMargin(double points) {
    return m_margins.down = ToLayoutUnits(points), *this;
  }
  void SetMargins(double left, double top, double right, double bottom) {
    SetLeftMargin(left).SetTopMargin(top).SetRightMargin(right).SetBottomMargin(bottom);
  }

  // On pages with even numbers, the left margin and the right one change places.
  bool HasMirroredMargins() const { return m_has_mirrored_margins; }
  void SetMirroredMargins(bool on) { m_has_mirrored_margins = on; }

  // Between the margins. Negative when these are larger than the page.
  double GetContentWidth() const { return ToPoints(m_page_width - m_margins.right - m_margins.left); }
  double GetContentHeight() const { return ToPoints(m_page_height - m_margins.down - m_margins.up); }

  // Without one, numbering goes on from the section before.
  std::optional<std::uint32_t> GetFirstPageNumber() const { return m_first_page_number; }
  void SetFirstPageNumber(std::optional<std::uint32_t> number) { m_first_page_number = number; }
  bool GetOverFlowsToNextSection() const { return m_overflows_to_next_section; }
  void SetOverFlowsToNextSection(bool on) { m_overflows_to_next_section = on; }

  void Serialize(KeyValueSerializerBase& serializer) const;

private:
  PerSide<std::int32_t> m_margins;
  std::int32_t m_page_width = 0, m_page_height = 0;
  std::optional<std::uint32_t> m_first_page_number;
  bool m_overflows_to_next_section = true;
  bool m_has_mirrored_margins = false;
};

// The pages of a document. Headers and footers are sections too, with descriptions of their own.
class PaginationDescription {
public:
  // The default one when the section has none.
  const SimpleSectionDescription& GetSectionDescription(const DocumentSection* section) const;
  // Made if there is none. It stays where it is.
  SimpleSectionDescription& CreateSectionDescription(const DocumentSection* section) {
    return m_descriptions[section];
  }
  void SetSectionDescription(const DocumentSection* section, const SimpleSectionDescription& description) {
    m_descriptions[section] = description;
  }

  const SimpleSectionDescription& GetDefaultSectionDescription() const { return m_default; }
  SimpleSectionDescription& GetDefaultSectionDescription() { return m_default; }
  void SetDefaultSectionDescription(const SimpleSectionDescription& description) { m_default = description; }

  // As the document claims; 0 when it doesn't. Only for the progress.
  std::uint32_t GetExpectedNumPages() const { return m_expected_num_pages; }
  void SetExpectedNumPages(std::uint32_t count) { m_expected_num_pages = count; }

  void Serialize(KeyValueSerializerBase& serializer) const;

private:
  SimpleSectionDescription m_default;
  std::map<const DocumentSection*, SimpleSectionDescription> m_descriptions;
  std::uint32_t m_expected_num_pages = 0;
};

}  // namespace flx::Layout
