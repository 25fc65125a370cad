// Reads a CMap, and decodes its own bytes with it: the first line of the input is the stream's dictionary.
#include "PDF/Font/Encoding/CMap.h"
#include "StreamInput.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* input, std::size_t size) {
  try {
    flx::SDF::SDFDoc doc;
    const auto cmap = flx::PDF::Fnt::CMap::Create(flx::MakeStream(doc, {input, size}));
    for (std::size_t position = 0; cmap && position < size;) {
      std::uint32_t code, cid;
      position += cmap->Decode(input + position, static_cast<int>(size - position), code, cid);
      char16_t text[3];
      int count;
      cmap->GetUnicode(code, text, std::size(text), count);
    }
  } catch (const flx::Common::Exception&) {
  }
  return 0;
}
