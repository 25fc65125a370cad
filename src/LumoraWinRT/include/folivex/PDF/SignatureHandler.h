#pragma once
#include <cstdint>
#include <span>
#include <vector>

#include <folivex/Runtime/Object.h>
#include <folivex/Runtime/String.h>

namespace folivex::PDF {

// Signs documents while they are saved, for apps whose keys the kit can't use. Give it to
// PDFDoc::AddSignatureHandler. The calls come from the thread that saves, while that has the document's lock.
// A handler that holds its document keeps it open until somebody closes it.
class ISignatureHandler : public virtual Object {
public:
  // The /Filter of the signatures, in ASCII. Their /SubFilter is for the app to set.
  virtual String GetName() = 0;
  // More of what the signature covers. The bytes are gone after the call.
  virtual void AppendData(std::span<const std::uint8_t> data) = 0;
  // Forgets what was appended.
  virtual bool Reset() = 0;
  // The signature over what was appended.
  virtual std::vector<std::uint8_t> CreateSignature() = 0;
};

}  // namespace folivex::PDF
