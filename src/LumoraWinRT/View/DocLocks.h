#pragma once
#include <mutex>

#include "LumoraWinRT/Base/Lifetime.h"
#include "LumoraWinRT/View/ViewContext.h"

namespace folivex::Internal {

// The locks that an app takes on the shown document, from any thread. Each is given back to the document that
// it was taken on.
class DocLocks {
public:
  // On the UI thread, whenever the view gets or loses a document or its engine. Null for none.
  void SetView(ViewEngine* engine, LifetimePtr document);

private:
  // Never held while waiting for a document.
  std::mutex m_mutex;
  ViewEngine* mp_engine = nullptr;
  LifetimePtr m_document;
};

}  // namespace folivex::Internal
