/*
 * Passes the core's signing calls on to the handler that an app has written, converting the name
 * on the way.
 */
#pragma once
#include <utility>

#include <folivex/PDF/SignatureHandler.h>

#include "LumoraWinRT/Base/Conversions.h"
#include "SDF/SignatureHandler.h"

namespace folivex::Internal {

// Lets the core sign with an app's handler.
class AppSignatureHandler final : public flx::SDF::SignatureHandler {
public:
  // The handler must not be null: the calls below use it without a test.
  explicit AppSignatureHandler(Ref<PDF::ISignatureHandler> handler) : m_handler(std::move(handler)) {}
  const Ref<PDF::ISignatureHandler>& GetHandler() const { return m_handler; }

  flx::UString GetName() const override { return Use(m_handler->GetName()); }
  bool AppendData(std::span<const std::uint8_t> data) override {
    // The core is told true whenever this call returns, so a failure in the app's handler can show
    // only as an exception.
    m_handler->AppendData(data);
    return true;
  }
  bool Reset() override { return m_handler->Reset(); }
  std::vector<std::uint8_t> CreateSignature() override { return m_handler->CreateSignature(); }

private:
  const Ref<PDF::ISignatureHandler> m_handler;
};

}  // namespace folivex::Internal
