// Opening documents from URLs.
#include "LumoraWinRT/View/Companions.h"
#include "LumoraWinRT/View/PDFViewCtrlImpl.h"

namespace folivex::Internal {

Ref<IAsyncAction> PDFViewCtrlImpl::OpenURLAsync(const String& url, const String& cache_path,
                                                const String& password,
                                                const Ref<PDF::HTTPRequestOptions>& options) {
  return CallEngine([&](ViewEngine& engine) {
    const std::string core_url = ToUtf8(url), core_password = ToUtf8(password);
    flx::PDF::HTTPRequestOptions core_options;
    if (options) core_options.headers = Use(options);
    CloseDoc();
    // Returns at once. The document comes with the first report.
    engine.OpenURLAsync(core_url.c_str(), core_password.c_str(), true, Use(cache_path), &core_options);
    return RunAsync([] {});
  });
}

}  // namespace folivex::Internal
