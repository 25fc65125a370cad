#pragma once
#include "Layout/Base/Units.h"
#include "PDF/Content/State/GState.h"

namespace flx::PDF {

// Sets the colour and the opacity of one side of the state.
void SetColor(GState& state, GState::Side side, Layout::ARGB color);

}  // namespace flx::PDF
