#pragma once
#include "OOXML/Schema/SchemaIds.h"

namespace flx::Layout {
class iContentNode;
}  // namespace flx::Layout

namespace flx::OOXML {

// Whether the position lets text run round the table.
bool IsFloatingPosition(const CT::TblPPr& position);
// Adds a floating box to the parent, and returns what the table goes into. The layout finds its place.
Layout::iContentNode& ConstructFloatingBox(const CT::TblPPr& position, Layout::iContentNode& parent);

}  // namespace flx::OOXML
