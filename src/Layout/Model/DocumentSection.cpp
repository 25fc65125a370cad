#include "Layout/Model/DocumentSection.h"

#include "Layout/Base/Dump.h"
#include "Layout/Base/LayoutException.h"

namespace flx::Layout {

const std::unique_ptr<DocumentSection>& DocumentSection::Find(const Sections& sections, std::uint32_t role) {
  FLX_LAYOUT_CHECK(role >0 && role < 4);
  return sections[role - 1];
}

DocumentSection& DocumentSection::Create(Sections& sections, std::uint32_t role) {
  if (!Find(sections, role))
    sections[role - 1] = std::make_unique<DocumentSection>(static_cast<iContentNode&>(*this));
  return *sections[role - 1];
}

void DocumentSection::RemoveHeader(std::uint32_t role) {
  if (GetHeader(role)) m_headers[role - 1].reset();
}

void DocumentSection::RemoveFooter(std::uint32_t role) {
  if (GetFooter(role)) m_footers[role - 1].reset();
}

bool DocumentSection::Validate(std::vector<std::string>& problems) const {
  bool is_valid = true;
  for (const Sections* sections : {&m_headers, &m_footers}) {
    for (const auto& section : *sections) is_valid = (!section || section->Validate(problems)) && is_valid;
  }
  return iContentNode::Validate(problems) && is_valid;
}

void DocumentSection::Serialize(KeyValueSerializerBase& serializer) const {
  serializer.PutCString("Type", "iSection")
      .PutUInt("PageBreakType", m_page_break_type)
      .PutUInt("BorderedArea", static_cast<std::uint32_t>(m_bordered_area));
  PutObjects(serializer, "Columns", m_columns);
  SerializeChildren(serializer);
}

}  // namespace flx::Layout
