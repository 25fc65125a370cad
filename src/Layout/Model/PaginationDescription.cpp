#include "Layout/Model/PaginationDescription.h"

#include "Layout/Base/Dump.h"

namespace flx::Layout {

void Column::Serialize(KeyValueSerializerBase& serializer) const {
  serializer.PutCString("Type", "Column")
      .PutDouble("PercentageWidth", percentage_width)
      .PutDouble("AbsoluteWidth", absolute_width)
      .PutBool("ColumnSeperator", has_separator)
      .PutDouble("SpaceAfter", space_after);
}

void SimpleSectionDescription::Serialize(KeyValueSerializerBase& serializer) const {
  serializer.PutCString("Type", "iSectionDescription")
      .PutBool("OverFlowsToNextSection", m_overflows_to_next_section)
      .PutDouble("LeftMargin", GetLeftMargin())
      .PutDouble("RightMargin", GetRightMargin())
      .PutDouble("TopMargin", GetTopMargin())
      .PutDouble("BottomMargin", GetBottomMargin())
      .PutDouble("PageWidth", GetPageWidth())
      .PutDouble("PageHeight", GetPageHeight())
      .PutUInt("FirstPageNumber", m_first_page_number.value_or(0));
}

const SimpleSectionDescription& PaginationDescription::GetSectionDescription(
    const DocumentSection* section) const {
  const auto found = m_descriptions.find(section);
  return found == m_descriptions.end() ? m_default : found->second;
}

void PaginationDescription::Serialize(KeyValueSerializerBase& serializer) const {
  serializer.PutCString("Type", "iPaginationDescription");
  PutObject(serializer, "DefaultSectionDescription", m_default);
  serializer.PutUInt("ExpectedNumPages", m_expected_num_pages);
}

}  // namespace flx::Layout
