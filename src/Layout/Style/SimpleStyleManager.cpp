/*
 * Gives the default paragraph style its font, Arial at 11 points.
 */
#include "Layout/Style/SimpleStyleManager.h"

namespace flx::Layout {

SimpleStyleManager::SimpleStyleManager() {
  m_default_style.TextStyle().SetFontFace("Arial").SetPointSize(11);
}

}  // namespace flx::Layout
