#pragma once
#include "OOXML/Schema/SchemaIds.h"

namespace flx::Layout {
class iContentNode;
}

namespace flx::OOXML {
class Word2FlowConverter;

// Builds a table of the converter's current story into the node. Throws OOXMLTableException when the table
// can't be finished; what is there by then stays.
class FlowTableBuilder {
public:
  FlowTableBuilder(Word2FlowConverter& word2flow, Layout::iContentNode& parent, const CT::Tbl& table);
};

}  // namespace flx::OOXML
