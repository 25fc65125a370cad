/*
 * Offers three ways from a font request to a FreeType face: one that the library has cached, a
 * file named after the font in given directories, and an installed font found by a query. Each
 * answers null when it has nothing, so they can be tried in turn. The faces come from the shared
 * m_library. Only SystemFontProvider looks at the characters to be shown; the others go by the
 * styled name.
 */
#include "FontSupport/FontFinders.h"

#include <algorithm>

#include "FontSupport/FontFamilies.h"
#include "FontSupport/FontRequest.h"
#include "FontSupport/FreeTypeLibrary.h"
#include "FontSupport/SystemFonts.h"

namespace flx::FontSupport {

FT::FreeTypeFace* CachedFontFinder::FindFont(const FontRequest& request, std::uint32_t char_size,
                                             std::uint32_t resolution) {
  return m_library.FindCachedFace(request.GetStyledName(), char_size, resolution);
}

FT::FreeTypeFace* FilenameFontFinder::FindFont(const FontRequest& request, std::uint32_t char_size,
                                               std::uint32_t resolution) {
  // The set below is given with its length of 3, since the null character in it would otherwise
  // end it. A null in the name would cut the path short where it is used as a C string, and so
  // drop the extension.
  const std::string name = request.GetStyledName();
  // Names come from documents, and must not lead out of the directories.
  if (name.find_first_of(std::string_view("/\\\0", 3)) != name.npos) return nullptr;
  // The first hit wins, and both extensions are tried in one directory before the next. No
  // separator is added, so each directory must end with one.
  for (const std::string& directory : m_directories) {
    for (const char* const extension : {".ttf", ".otf"}) {
      const std::string path = std::string(directory).append(name).append(extension);
      if (FT::FreeTypeFace* const face = m_library.GetFaceFromFile(path, name, char_size, resolution))
        return face;
    }
  }
  return nullptr;
}

namespace {

// The most wanted first. Fontconfig knows which fonts have the same widths as a well-known one.
std::vector<std::string> ListFamilies(std::string_view family) {
  std::vector<std::string> families;
  // Web pages list several in one name.
  while (family.find(';') != std::string_view::npos) {
    families.emplace_back(family.substr(0, family.find(';')));
    family.remove_prefix(family.find(';') + 1);
  }
  // The last name, or the only one, is also the one from which the other candidates are derived.
  // "Cambria" gives Cambria, Caladea and Times New Roman; "Foo;Calibri Light" gives Foo, Calibri
  // Light, Calibri and Arial.
  families.emplace_back(family);
  if (const std::string_view root = FindRootFamily(family); root != family) families.emplace_back(root);
  if (const std::string_view free_family = FindFreeFamily(family); !free_family.empty())
    families.emplace_back(free_family);
  // A general family closes the list, so it always holds at least two entries. Serifs are tested
  // before fixed width.
  families.emplace_back(IsSerifFamily(family)        ? "Times New Roman"
                        : IsFixedWidthFamily(family) ? "Courier New"
                                                     : "Arial");
  return families;
}

}  // namespace

FT::FreeTypeFace* SystemFontProvider::FindFont(const FontRequest& request, std::uint32_t char_size,
                                               std::uint32_t resolution) {
  const std::span<const char32_t> characters = request.GetCodePoints();
  // One such character is enough to have the whole request treated as East Asian, even among Latin
  // letters.
  const bool is_east_asian = std::any_of(characters.begin(), characters.end(), IsEastAsian);
  SystemFontQuery query = {.name = {},
                           .families = {},
                           .weight = request.HasStyle(FontRequest::e_bold) ? 700 : 400,
                           .italic = request.HasStyle(FontRequest::e_italic),
                           .language = {}};
  // Set only when the request names no East Asian language to choose the character shapes by.
  query.uses_machine_language = is_east_asian && request.GetLanguage() == EastAsianLanguage::e_unknown;
  if (is_east_asian) {
    // The family that lacks these characters tells nothing of them.
    const bool has_serifs = request.HasStyle(FontRequest::e_east_asian_serifs);
    query.families = {has_serifs ? "serif" : "sans-serif"};
    // Fontconfig finds those with serifs only by such a language.
    query.language = GetFontconfigName(
        has_serifs && query.uses_machine_language ? EastAsianLanguage::e_japanese : request.GetLanguage());
  } else {
    query.families = ListFamilies(request.GetRequestName());
  }
  const auto fonts = SystemFonts::Find(query);
  // The query yields candidates; this picks a file by the characters it has to show. Without one
  // the answer is null. The face index matters for files that hold several fonts.
  const std::optional<FontFileFace> file = fonts->FindFileWith(characters);
  return file ? m_library.GetInstalledFace(file->path, file->face_index, char_size, resolution) : nullptr;
}

}  // namespace flx::FontSupport
