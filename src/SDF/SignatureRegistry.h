#pragma once
#include <cstdint>
#include <map>
#include <memory>

#include "SDF/SDFDoc.h"

namespace flx::SDF {

// The signature handlers of a document, and the signature dictionaries that they sign at the next save.
class SignatureRegistry {
public:
  SignatureRegistry();
  ~SignatureRegistry();

  SignatureHandlerId AddSignatureHandler(std::unique_ptr<SignatureHandler> handler);
  // Null for an unknown id.
  SignatureHandler* GetSignatureHandler(SignatureHandlerId id) const;
  void AssignHandler(const Obj* signature_dict, SignatureHandlerId id);
  void RemoveSignatureDict(const Obj* signature_dict);

private:
  struct Signature {
    SignatureHandlerId handler_id;
  };
  std::map<const Obj*, Signature> m_signatures;
  std::map<SignatureHandlerId, std::unique_ptr<SignatureHandler>> m_handlers;
};

}  // namespace flx::SDF
