/*
 * Keeps process-wide tables of font files, one by family name and then style, the other by
 * character collection. Registration opens the faces of a file through FreeType and files each
 * that opens under its normalized family and style; a lookup normalizes the wanted name in the
 * same way and settles for the nearest style. One mutex guards both tables, and lookups answer
 * with copies, so nobody holds a reference into a table after the lock is released.
 */
#include "PDF/Font/Substitutes/RegisteredFonts.h"

#include <array>
#include <map>
#include <mutex>

#include <freetype/freetype.h>

#include "Common/Text/StringSlice.h"
#include "FontSupport/FreeTypeLibrary.h"
#include "PDF/Font/FontName.h"

namespace flx::PDF::Fnt {

namespace {

using FilesByStyle = std::map<std::string, FontFile>;

std::mutex s_mutex;
// Each inner map has a "Regular" entry from the start, which `ChooseStyle` relies on as its last
// resort.
std::map<std::string, FilesByStyle> s_files_by_name;
std::array<std::optional<FontFile>, e_ordering_count> s_files_by_ordering;

const char* GetStyleName(bool bold, bool italic) {
  if (bold) return italic ? "BoldItalic" : "Bold";
  return italic ? "Italic" : "Regular";
}

// A known name keeps its files. For a new one the file stands in as "Regular" until a face that
// really is regular replaces it in `AddFace`.
void AddNameIfNew(const std::string& name, const FontFile& file) {
  s_files_by_name.try_emplace(name, FilesByStyle{{"Regular", file}});
}

// Answers what the face is called.
FontName AddFace(const FT_FaceRec& face, const FontFile& file) {
  FontName name = NormalizeFontName(face.family_name ? face.family_name : "");
  const bool bold = face.style_flags & FT_STYLE_FLAG_BOLD, italic = face.style_flags & FT_STYLE_FLAG_ITALIC;
  AddNameIfNew(name.family, file);
  s_files_by_name[name.family][GetStyleName(bold, italic)] = file;
  name.bold |= bold;
  name.italic |= italic;
  return name;
}

const FontFile& ChooseStyle(const FilesByStyle& files, const FontName& name) {
  // Bold italic, for example, falls back to "Italic", then "Bold", then "Regular".
  for (const char* const style : {name.style.c_str(), GetStyleName(name.bold, name.italic),
                                  GetStyleName(false, name.italic), GetStyleName(name.bold, false)}) {
    if (const auto found = files.find(style); found != files.end()) return found->second;
  }
  return files.at("Regular");
}

}  // namespace

bool RegisterFontFile(const std::string& font_name, const std::string& path) {
  FT::FreeTypeLibrary& library = FT::GetGlobalFreeTypeLibrary();
  // For a negative index FreeType loads no particular face, but reports how many the file has.
  const FT::FaceHandle probe = library.OpenFileFace(path, -1);
  if (!probe) return false;

  const std::lock_guard lock(s_mutex);
  const FontName wanted = NormalizeFontName(font_name);
  std::optional<long> best_index;
  bool has_face = false;
  for (long index = 0; index < probe->num_faces; ++index) {
    const FT::FaceHandle face = library.OpenFileFace(path, index);
    if (!face) continue;
    has_face = true;
    const FontName name = AddFace(*face, {path, index});
    const bool has_style = name.bold == wanted.bold && name.italic == wanted.italic;
    // The first face of the wanted family counts until one that also has the wanted style replaces
    // it.
    if (name.family == wanted.family && (!best_index || has_style)) best_index = index;
  }
  if (has_face) AddNameIfNew(font_name, {path, best_index.value_or(0)});
  return has_face;
}

std::optional<FontFile> LookupRegisteredFont(const std::string& font_name) {
  const FontName name = NormalizeFontName(font_name);
  const std::lock_guard lock(s_mutex);
  auto found = s_files_by_name.find(font_name);
  if (found == s_files_by_name.end() && !name.family.empty()) found = s_files_by_name.find(name.family);
  if (found == s_files_by_name.end()) return std::nullopt;
  return ChooseStyle(found->second, name);
}

FontOrdering FindFontOrdering(std::string_view ordering) {
  // "Japan2" must come before "Japan", which would match it too and make it `e_Japan1`.
  constexpr std::pair<std::string_view, FontOrdering> starts[] = {
      {"Japan2", e_Japan2}, {"Japan", e_Japan1}, {"Korea", e_Korea1}, {"CNS1", e_CNS1}, {"GB1", e_GB1}};
  for (const auto& [start, result] : starts) {
    if (StringSlice::EqualsNoCase(ordering.substr(0, start.size()), start)) return result;
  }
  return e_other_ordering;
}

void SetOrderingFontFile(FontOrdering ordering, const std::string& path) {
  const std::lock_guard lock(s_mutex);
  s_files_by_ordering.at(ordering) = FontFile{path};
}

std::optional<FontFile> LookupOrderingFont(FontOrdering ordering) {
  const std::lock_guard lock(s_mutex);
  return s_files_by_ordering.at(ordering);
}

}  // namespace flx::PDF::Fnt
