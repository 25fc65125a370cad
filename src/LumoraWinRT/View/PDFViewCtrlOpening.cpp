// Opening documents from URLs.
#include "LumoraWinRT/View/PDFViewCtrlImpl.h"

namespace folivex::Internal {

Ref<IAsyncAction> PDFViewCtrlImpl::OpenURLAsync(const String& url, const String& cache_path,
                                                const String& password,
                                                const Ref<PDF::HTTPRequestOptions>& options) {
  return CallEngine([&](ViewEngine& engine) -> Ref<IAsyncAction> {
    if (options) ThrowNotBuilt();
    CloseDoc();
    // Returns at once. The document comes with the first report.
    engine.OpenURLAsync(ToUtf8(url).c_str(), password.IsEmpty() ? nullptr : ToUtf8(password).c_str(), true,
                        Use(cache_path));
    return RunAsync([] {});
  });
}

}  // namespace folivex::Internal
