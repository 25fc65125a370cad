#include "Layout/Base/LayoutException.h"
#include "Layout/Model/SimpleFixedContentElement.h"
#include "Layout/Model/SimpleFloatingBox.h"

namespace flx::Layout {

iMutableElement* SimpleFloatingBox::AsMutable(iMutableElement*, const PaginationCtx&) const {
  FLX_CHECK_AS(LayoutException, false, "Floating boxes can't be laid out yet");
  return nullptr;
}

iMutableElement* SimpleFixedContentElement::AsMutable(iMutableElement*, const PaginationCtx&) const {
  FLX_CHECK_AS(LayoutException, false, "Drawings can't be laid out yet");
  return nullptr;
}

}  // namespace flx::Layout
