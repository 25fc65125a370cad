#include "Layout/Fonts/PackedFontLibrary.h"

#include "FontSupport/FontFamilies.h"
#include "FontSupport/FontRequest.h"
#include "FontSupport/FreeTypeLibrary.h"
#include "Layout/Fonts/ChunkedFileContainer.h"

namespace flx::Layout {

using FontSupport::FontRequest;

FT::FreeTypeFace* PackedFontLibrary::FindFont(const FontRequest& request, std::uint32_t char_size,
                                              std::uint32_t resolution) {
  const std::span<const std::uint8_t> font = m_container.FindItem(request.GetStyledName());
  return font.empty() ? nullptr : m_library.GetFaceFromMemory(font, char_size, resolution);
}

FT::FreeTypeFace* PluginFontProvider::FindFont(const FontRequest& request, std::uint32_t char_size,
                                               std::uint32_t resolution) {
  const std::string_view free_family = FontSupport::FindFreeFamily(request.GetRequestName());
  if (free_family.empty()) return PackedFontLibrary::FindFont(request, char_size, resolution);
  FontRequest substitute = request;
  substitute.AssignName(free_family);
  return PackedFontLibrary::FindFont(substitute, char_size, resolution);
}

}  // namespace flx::Layout
