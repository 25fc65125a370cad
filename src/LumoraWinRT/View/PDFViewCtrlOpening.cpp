// Opening documents from URLs.
#include "LumoraWinRT/View/PDFViewCtrlImpl.h"

namespace folivex::Internal {

Ref<IAsyncAction> PDFViewCtrlImpl::OpenURLAsync(const String& /*url*/, const String& /*cache_path*/,
                                                const String& /*password*/,
                                                const Ref<PDF::HTTPRequestOptions>& /*options*/) {
  ThrowNotBuilt();
}

}  // namespace folivex::Internal
