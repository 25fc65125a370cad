#pragma once
#include "OOXML/Base/FlowProperties.h"

namespace flx::Layout {
class SimpleBox;
class SimpleFloatingBox;
}  // namespace flx::Layout

namespace flx::OOXML {

// Places the floating box of a paragraph's frame and sizes the box in it, which holds the text.
void ApplyFramePropertiesToFloatingBox(const FlowFrameProperties& frame, Layout::SimpleBox& content_box,
                                       Layout::SimpleFloatingBox& floating_box);

}  // namespace flx::OOXML
