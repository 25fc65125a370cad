#pragma once
#include <functional>

#include <folivex/PDF/PDFDoc.h>

#include "LumoraWinRT/Base/Lifetime.h"

namespace folivex::Internal {

// Keeps a document for as long as the engine may use it, also if the app closes it meanwhile.
class DocBinding {
public:
  // Fails for a document that is closed. The function is called once the app has closed it, on any thread.
  DocBinding(const Ref<PDF::PDFDoc>& doc, std::function<void()> on_close);
  DocBinding(const DocBinding&) = delete;
  DocBinding& operator=(const DocBinding&) = delete;
  // The engine has let go of the document.
  ~DocBinding();

  const Ref<PDF::PDFDoc>& GetDoc() const { return m_doc; }
  // Can be pinned as long as the app hasn't closed the document.
  const LifetimePtr& GetLifetime() const { return m_lifetime; }

private:
  class CloseSignal;

  const Ref<PDF::PDFDoc> m_doc;
  const LifetimePtr m_lifetime;
  LifetimePtr m_signal;
};

}  // namespace folivex::Internal
