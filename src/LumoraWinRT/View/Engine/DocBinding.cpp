/*
 * Pins a document's lifetime from construction to destruction, and hangs a signal on that lifetime
 * whose destructor calls the given function.
 */
#include "LumoraWinRT/View/Engine/DocBinding.h"

#include <utility>

#include "LumoraWinRT/Base/Frame.h"

namespace folivex::Internal {

// Depends on the document, and so goes when that is closed.
class DocBinding::CloseSignal {
public:
  explicit CloseSignal(std::function<void()> on_close) : m_on_close(std::move(on_close)) {}
  CloseSignal(const CloseSignal&) = delete;
  CloseSignal& operator=(const CloseSignal&) = delete;
  ~CloseSignal() { m_on_close(); }

private:
  const std::function<void()> m_on_close;
};

DocBinding::DocBinding(const Ref<PDF::PDFDoc>& doc, std::function<void()> on_close)
    : m_doc(doc), m_lifetime(HolderBase::Of(*doc).GetLifetime()) {
  if (!m_lifetime || !m_lifetime->TryPin()) ThrowClosed();
  try {
    m_signal = MakeLifetime(std::make_unique<CloseSignal>(std::move(on_close)), {m_lifetime});
  } catch (...) {
    // The destructor doesn't run for a constructor that throws, so the pin is given back here.
    m_lifetime->Unpin();
    throw;
  }
}

DocBinding::~DocBinding() {
  // The signal depends on the lifetime, so it goes before the pin.
  m_signal = {};
  m_lifetime->Unpin();
}

}  // namespace folivex::Internal
