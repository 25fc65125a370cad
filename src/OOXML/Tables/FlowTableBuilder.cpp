#include "OOXML/Tables/FlowTableBuilder.h"

#include "Layout/Model/SimpleGroup.h"
#include "Layout/Model/SimpleTable.h"
#include "OOXML/Flow/ChildIterator.h"
#include "OOXML/Flow/Word2FlowConverter.h"
#include "OOXML/Schema/Schema.h"

namespace flx::OOXML {
namespace {

// Rows and cells may stand in content controls.
template <class T>
std::vector<const ParserBranch*> FindParts(const ParserBranch& container) {
  return FindItems(container, [](const ParserBranch& element) {
    if (element.GetTypeId() == T::type_id) return Visit::e_take;
    switch (element.GetElementId()) {
      case ElementId::e_sdt:
      case ElementId::e_sdtContent:
        return Visit::e_enter;
      default:
        return Visit::e_skip;
    }
  });
}

}  // namespace

FlowTableBuilder::FlowTableBuilder(Word2FlowConverter& word2flow, Layout::iContentNode& parent,
                                   const CT::Tbl& table) {
  const auto rows = FindParts<CT::Row>(table);
  if (rows.empty()) return;
  Layout::SimpleTable& flow_table = parent.AddTable();
  for (const ParserBranch* const row : rows) {
    const auto cells = FindParts<CT::Tc>(*row);
    if (cells.empty()) continue;
    Layout::SimpleTableRow& flow_row = flow_table.AddRow();
    for (const ParserBranch* const cell : cells) {
      Story story(Story::e_cell, word2flow.GetStory(), *cell);
      word2flow.BuildStory(story, flow_row.AddCell().AddGroup());
    }
  }
  const double column_width = word2flow.GetStory().m_content_width / flow_table.NumColumns();
  for (std::uint32_t i = 0; i < flow_table.NumColumns(); ++i) flow_table.SetColumnWidth(i, column_width);
}

}  // namespace flx::OOXML
