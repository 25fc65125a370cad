#include "FontSupport/FontFinders.h"

#include "FontSupport/FontRequest.h"
#include "FontSupport/FreeTypeLibrary.h"

namespace flx::FontSupport {

FT::FreeTypeFace* CachedFontFinder::FindFont(const FontRequest& request, std::uint32_t char_size,
                                             std::uint32_t resolution) {
  return m_library.FindCachedFace(request.GetStyledName(), char_size, resolution);
}

FT::FreeTypeFace* FilenameFontFinder::FindFont(const FontRequest& request, std::uint32_t char_size,
                                               std::uint32_t resolution) {
  const std::string name = request.GetStyledName();
  // Names come from documents, and must not lead out of the directories.
  if (name.find_first_of(std::string_view("/\\\0", 3)) != name.npos) return nullptr;
  for (const std::string& directory : m_directories) {
    for (const char* const extension : {".ttf", ".otf"}) {
      const std::string path = std::string(directory).append(name).append(extension);
      if (FT::FreeTypeFace* const face = m_library.GetFaceFromFile(path, name, char_size, resolution))
        return face;
    }
  }
  return nullptr;
}

}  // namespace flx::FontSupport
