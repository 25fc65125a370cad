// Decodes a stream: the first line of the input is its dictionary.
#include "StreamInput.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* input, std::size_t size) {
  try {
    flx::SDF::SDFDoc doc;
    if (const flx::SDF::Obj* const stream = flx::MakeStream(doc, {input, size}))
      flx::ReadAll(*stream->GetDecodedStream());
  } catch (const flx::Common::Exception&) {
  }
  return 0;
}
