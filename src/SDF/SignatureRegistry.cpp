#include "SDF/SignatureRegistry.h"

#include "SDF/SignatureHandler.h"

namespace flx::SDF {

SignatureRegistry::SignatureRegistry() = default;
SignatureRegistry::~SignatureRegistry() = default;

SignatureHandlerId SignatureRegistry::AddSignatureHandler(std::unique_ptr<SignatureHandler> handler) {
  const auto id = reinterpret_cast<SignatureHandlerId>(handler.get());
  const auto [entry, is_new] = m_handlers.try_emplace(id);
  if (is_new) {
    entry->second = std::move(handler);
  } else {
    handler.release();  // The registry owns it already.
  }
  return id;
}

SignatureHandler* SignatureRegistry::GetSignatureHandler(SignatureHandlerId id) const {
  const auto found = m_handlers.find(id);
  return found == m_handlers.end() ? nullptr : found->second.get();
}

void SignatureRegistry::AssignHandler(const Obj* signature_dict, SignatureHandlerId id) {
  m_signatures[signature_dict] = {id};
}

void SignatureRegistry::RemoveSignatureDict(const Obj* signature_dict) { m_signatures.erase(signature_dict); }

}  // namespace flx::SDF
