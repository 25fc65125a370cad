/*
 * Splits a colour into parts from 0 to 1 and sets them on the fill or the stroke: 0x80FF0000 gives
 * red 1 and opacity 128/255. Black of any opacity uses the gray colour space.
 */
#include "Layout/ToPDF/FlowColor.h"

namespace flx::PDF {

void SetColor(GState& state, GState::Side side, Layout::ARGB color) {
  const auto component = [&](int shift) { return (color >> shift & 0xFF) / 255.0; };
  const bool is_black = (color & 0xFFFFFF) == 0;
  state.SetColorSpace(side, is_black ? ColorSpace::CreateDeviceGray() : ColorSpace::CreateDeviceRGB());
  state.SetColor(side, ColorPt(component(16), component(8), component(0)));
  if (side == GState::e_fill) {
    state.SetFillOpacity(component(24));
  } else {
    state.SetStrokeOpacity(component(24));
  }
}

}  // namespace flx::PDF
