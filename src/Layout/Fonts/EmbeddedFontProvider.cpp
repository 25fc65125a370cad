#include "Layout/Fonts/EmbeddedFontProvider.h"

#include "FontSupport/FontRequest.h"
#include "FontSupport/FreeTypeLibrary.h"
#include "Layout/Model/SimpleFlowDocument.h"

namespace flx::Layout {

FT::FreeTypeFace* EmbeddedFontProvider::FindFont(const FontSupport::FontRequest& request,
                                                 std::uint32_t char_size, std::uint32_t resolution) {
  auto font = m_document.FindEmbeddedFont(request.GetStyledName());
  // Its plain form is nearer to what the document wants than another family's bold one.
  if (!font) font = m_document.FindEmbeddedFont(request.GetRequestName());
  return font ? m_library.GetFaceFromMemory(*font, char_size, resolution) : nullptr;
}

}  // namespace flx::Layout
