// Locking the shown document.
#include "LumoraWinRT/View/PDFViewCtrlImpl.h"

namespace folivex::Internal {

void PDFViewCtrlImpl::LockDoc(bool /*cancel_threads*/) { ThrowNotBuilt(); }
void PDFViewCtrlImpl::UnlockDoc() { ThrowNotBuilt(); }
bool PDFViewCtrlImpl::TryLockDoc(std::int32_t /*milliseconds*/) { ThrowNotBuilt(); }
void PDFViewCtrlImpl::LockDocRead() { ThrowNotBuilt(); }
void PDFViewCtrlImpl::UnlockDocRead() { ThrowNotBuilt(); }
bool PDFViewCtrlImpl::TryLockDocRead(std::int32_t /*milliseconds*/) { ThrowNotBuilt(); }

}  // namespace folivex::Internal
