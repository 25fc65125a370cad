/*
 * Asks fontconfig, loaded at run time, which installed fonts fit a query, and opens the chosen
 * ones through FreeType. A query goes from SystemFonts::Find to one catalog for the whole process,
 * which turns it into a pattern, has the fonts sorted, filters them and keeps the answer. An
 * answer is a list of bare pointers to patterns that the catalog's configuration owns, so it
 * relies on the catalog living on. The getters of SystemFonts walk that list from the best font
 * down and stop at the first that will do. One mutex guards both the kept answers and the opened
 * faces.
 */
#include "FontSupport/SystemFonts.h"

#include <algorithm>
#include <map>
#include <string_view>

#include <fontconfig/fontconfig.h>
#ifdef __SANITIZE_ADDRESS__
#include <sanitizer/lsan_interface.h>
#endif
#include <freetype/freetype.h>

#include "FontSupport/FontCommon.h"
#include "Platform/SharedLibrary.h"

namespace flx::FontSupport {

namespace {

// The library is declared first because members are initialized in the order of their declaration,
// and the functions below are looked up in it.
struct Fontconfig {
  Platform::SharedLibrary library{"libfontconfig.so.1"};
  FLX_LIBRARY_FUNCTION(library, FcCharSetHasChar);
  FLX_LIBRARY_FUNCTION(library, FcConfigSubstitute);
  FLX_LIBRARY_FUNCTION(library, FcDefaultSubstitute);
  FLX_LIBRARY_FUNCTION(library, FcFontMatch);
  FLX_LIBRARY_FUNCTION(library, FcFontSetDestroy);
  FLX_LIBRARY_FUNCTION(library, FcFontSort);
  FLX_LIBRARY_FUNCTION(library, FcInitLoadConfigAndFonts);
  FLX_LIBRARY_FUNCTION(library, FcPatternAddInteger);
  FLX_LIBRARY_FUNCTION(library, FcPatternAddString);
  FLX_LIBRARY_FUNCTION(library, FcPatternCreate);
  FLX_LIBRARY_FUNCTION(library, FcPatternDestroy);
  FLX_LIBRARY_FUNCTION(library, FcPatternGetBool);
  FLX_LIBRARY_FUNCTION(library, FcPatternGetCharSet);
  FLX_LIBRARY_FUNCTION(library, FcPatternGetInteger);
  FLX_LIBRARY_FUNCTION(library, FcPatternGetString);
  FLX_LIBRARY_FUNCTION(library, FcPatternGetWithBinding);
  FLX_LIBRARY_FUNCTION(library, FcStrCmpIgnoreCase);
  FLX_LIBRARY_FUNCTION(library, FcWeightFromOpenType);
};

// Makes names comparable that differ in case, blanks or punctuation: "Some Font-Bold" and
// "SomeFont bold" both become "somefontbold". Bytes from 0x80 up are kept as they are, so names in
// other scripts don't shrink to nothing, but their case isn't folded.
std::string ReduceToLettersAndDigits(std::string_view name) {
  std::string reduced;
  for (const char c : name) {
    if ((c >= 'a' && c <= 'z') || (c >= '0' && c <= '9') || (c & 0x80)) reduced += c;
    if (c >= 'A' && c <= 'Z') reduced += static_cast<char>(c - 'A' + 'a');
  }
  return reduced;
}

// May return null, which SortFonts checks before it sorts.
FcConfig* LoadConfig(const Fontconfig& fc) {
#ifdef __SANITIZE_ADDRESS__
  // Fontconfig keeps its configuration in a way that the leak checker can't follow.
  const __lsan::ScopedDisabler unchecked;
#endif
  return fc.FcInitLoadConfigAndFonts();
}

// The installed fonts, and what was found out about them. It has a configuration of its own, so that the
// app's use of fontconfig isn't disturbed.
class FontCatalog {
public:
  // Null on a system without fontconfig. Never destroyed, like the library of its faces.
  static FontCatalog* Get();

  std::shared_ptr<const SystemFonts> Find(const SystemFontQuery& query);
  bool HasFamily(const std::string& family) const;
  SharedFace* OpenFace(FcPattern* font);
  bool HasCharacter(FcPattern* font, char32_t character) const;
  // None for a font without the tables of TrueType.
  std::optional<FontFileFace> FindFile(FcPattern* font) const;

private:
  using Pattern = std::unique_ptr<FcPattern, void (*)(FcPattern*)>;

  Pattern MakePattern(const SystemFontQuery& query) const;
  std::vector<FcPattern*> SortFonts(const SystemFontQuery& query) const;
  // The text belongs to the pattern. Null when the property has no value at this index, which is
  // how the loops over names find their end.
  const char* GetText(FcPattern* font, const char* property, int index = 0) const;
  bool HasFlag(FcPattern* font, const char* property) const;
  bool HasName(FcPattern* font, const std::string& reduced_name) const;

  // Has to stand before the configuration, which is loaded through it.
  const Fontconfig m_fc{};
  // Owns the patterns of all fonts.
  FcConfig* const mp_config = LoadConfig(m_fc);
  // Guards the two maps below. Find and OpenFace hold it for their whole work.
  std::mutex m_mutex;
  std::map<SystemFontQuery, std::shared_ptr<const SystemFonts>> m_answers;
  // Null for a font whose file couldn't be opened, so that it isn't tried again.
  std::map<const FcPattern*, std::unique_ptr<SharedFace>> m_faces;
};

// The static is initialized once, even when several threads come first together. A failure to load
// the library is kept as null and not tried again.
FontCatalog* FontCatalog::Get() {
  static FontCatalog* const catalog = []() -> FontCatalog* {
    try {
      return new FontCatalog;
    } catch (const Common::Exception&) {
      return nullptr;
    }
  }();
  return catalog;
}

std::shared_ptr<const SystemFonts> FontCatalog::Find(const SystemFontQuery& query) {
  // Documents bring ever new names.
  constexpr std::size_t max_answers = 256;
  // Held while the fonts are sorted too, so two threads with the same new query don't both do that
  // work.
  const std::lock_guard lock(m_mutex);
  if (const auto known = m_answers.find(query); known != m_answers.end()) return known->second;
  auto answer = std::make_shared<const SystemFonts>(SortFonts(query));
  // The 257th different query empties the map. Answers that callers still hold stay alive through
  // their shared pointers.
  if (m_answers.size() == max_answers) m_answers.clear();
  return m_answers[query] = std::move(answer);
}

// Fontconfig's rules add further families to the pattern. Those bound strongly are the family
// itself and its declared equivalents, so the family counts as present when the best match bears
// one of these names. A plain fallback is bound weakly and doesn't count, since there is a best
// match for nearly any name.
bool FontCatalog::HasFamily(const std::string& family) const {
  const Pattern pattern = MakePattern({.name = {}, .families = {family}, .language = {}});
  FcResult result = FcResultMatch;
  const Pattern best(m_fc.FcFontMatch(mp_config, pattern.get(), &result), m_fc.FcPatternDestroy);
  if (!best) return false;
  // Families that could only replace it are bound weakly.
  FcValue name;
  FcValueBinding binding = FcValueBindingWeak;
  for (int i = 0; m_fc.FcPatternGetWithBinding(pattern.get(), FC_FAMILY, i, &name, &binding) == FcResultMatch;
       ++i) {
    if (binding == FcValueBindingWeak || name.type != FcTypeString) continue;
    // A font may have several family names, for instance one per language, so each is compared.
    for (int j = 0; const char* const found = GetText(best.get(), FC_FAMILY, j); ++j)
      if (m_fc.FcStrCmpIgnoreCase(name.u.s, reinterpret_cast<const FcChar8*>(found)) == 0) return true;
  }
  return false;
}

SharedFace* FontCatalog::OpenFace(FcPattern* font) {
  const std::lock_guard lock(m_mutex);
  // A new entry starts out null. For one that exists, the path below stays null as well and the
  // stored face is returned, whether or not opening it had worked.
  const auto [entry, is_new] = m_faces.try_emplace(font);
  const char* const path = is_new ? GetText(font, FC_FILE) : nullptr;
  if (path) {
    int face_index = 0;
    // The index goes to FreeType whole, as FreeType too reads the bits from 16 up as the instance
    // of a variable font. Without the property, it stays 0.
    m_fc.FcPatternGetInteger(font, FC_INDEX, 0, &face_index);
    entry->second = SharedFace::Open(path, face_index);
  }
  return entry->second.get();
}

// Asks the character set that fontconfig keeps with the font, so no font file is opened for it.
bool FontCatalog::HasCharacter(FcPattern* font, char32_t character) const {
  FcCharSet* characters = nullptr;
  return m_fc.FcPatternGetCharSet(font, FC_CHARSET, 0, &characters) == FcResultMatch &&
         m_fc.FcCharSetHasChar(characters, character);
}

// With an index of 0x20001, which is instance 2 of the face 1, the result names face 1.
std::optional<FontFileFace> FontCatalog::FindFile(FcPattern* font) const {
  const char* const path = GetText(font, FC_FILE);
  const char* const format = GetText(font, FC_FONTFORMAT);
  if (!path || !format || (format != std::string_view("TrueType") && format != std::string_view("CFF")))
    return std::nullopt;
  int face_index = 0;
  m_fc.FcPatternGetInteger(font, FC_INDEX, 0, &face_index);
  // The high bits are for instances of variable fonts.
  return FontFileFace{path, static_cast<std::uint32_t>(face_index) & 0xFFFF};
}

// The order counts: the substitution rules act on what the pattern holds already, and the defaults
// then fill in what is still missing.
FontCatalog::Pattern FontCatalog::MakePattern(const SystemFontQuery& query) const {
  Pattern pattern(m_fc.FcPatternCreate(), m_fc.FcPatternDestroy);
  if (!pattern) throw std::bad_alloc();
  // Empty texts are left out, so that they don't stand in the pattern as a family or language
  // without a name.
  const auto add_text = [&](const char* property, const std::string& text) {
    if (!text.empty())
      m_fc.FcPatternAddString(pattern.get(), property, reinterpret_cast<const FcChar8*>(text.c_str()));
  };
  for (const std::string& family : query.families) add_text(FC_FAMILY, family);
  add_text(FC_LANG, query.language);
  // The code for an undetermined language ends the list, which keeps fontconfig from adding the
  // languages of the machine during the substitution.
  if (!query.uses_machine_language) add_text(FC_LANG, "und");
  // Fontconfig has a scale of its own for weights: 400 becomes 80 and 700 becomes 200.
  m_fc.FcPatternAddInteger(pattern.get(), FC_WEIGHT, m_fc.FcWeightFromOpenType(query.weight));
  m_fc.FcPatternAddInteger(pattern.get(), FC_SLANT, query.italic ? FC_SLANT_ITALIC : FC_SLANT_ROMAN);
  m_fc.FcConfigSubstitute(mp_config, pattern.get(), FcMatchPattern);
  m_fc.FcDefaultSubstitute(pattern.get());
  return pattern;
}

std::vector<FcPattern*> FontCatalog::SortFonts(const SystemFontQuery& query) const {
  if (!mp_config) return {};
  FcResult result = FcResultMatch;
  // The list isn't trimmed (FcFalse), so fonts that add no new characters stay in it and can still
  // be found by name.
  const std::unique_ptr<FcFontSet, void (*)(FcFontSet*)> sorted(
      m_fc.FcFontSort(mp_config, MakePattern(query).get(), FcFalse, nullptr, &result), m_fc.FcFontSetDestroy);
  if (!sorted) return {};

  // The pointers stay valid after the set is destroyed, since the configuration holds the
  // patterns.
  std::vector<FcPattern*> fonts(sorted->fonts, sorted->fonts + sorted->nfont);
  // Drops fonts that are bitmaps and those with color. A font that doesn't state whether it has
  // outlines goes too.
  std::erase_if(fonts,
                [&](FcPattern* font) { return !HasFlag(font, FC_OUTLINE) || HasFlag(font, FC_COLOR); });
  const std::string name = ReduceToLettersAndDigits(query.name);
  const auto named =
      std::find_if(fonts.begin(), fonts.end(), [&](FcPattern* font) { return HasName(font, name); });
  // Moves the named font to the front and keeps the order of the others: with C named, A B C D
  // becomes C A B D.
  if (named != fonts.end()) std::rotate(fonts.begin(), named, named + 1);
  return fonts;
}

const char* FontCatalog::GetText(FcPattern* font, const char* property, int index) const {
  FcChar8* text = nullptr;
  m_fc.FcPatternGetString(font, property, index, &text);
  return reinterpret_cast<const char*>(text);
}

bool FontCatalog::HasFlag(FcPattern* font, const char* property) const {
  // Stays false when the font lacks the property.
  FcBool flag = FcFalse;
  m_fc.FcPatternGetBool(font, property, 0, &flag);
  return flag == FcTrue;
}

bool FontCatalog::HasName(FcPattern* font, const std::string& reduced_name) const {
  for (const char* const property : {FC_POSTSCRIPT_NAME, FC_FULLNAME}) {
    for (int i = 0; const char* const name = GetText(font, property, i); ++i) {
      // A name of punctuation alone is reduced to nothing. It must not match, or it would pick the
      // first font whose own name is reduced to nothing.
      if (!reduced_name.empty() && ReduceToLettersAndDigits(name) == reduced_name) return true;
    }
  }
  return false;
}

}  // namespace

std::unique_ptr<SharedFace> SharedFace::Open(const std::string& path, long face_index) {
  auto face = std::make_unique<SharedFace>();
  face->handle = FT::GetGlobalFreeTypeLibrary().OpenFileFace(path, face_index);
  if (!face->handle || !HasOutlines(face->handle.get())) return nullptr;
  // FreeType selects a Unicode map by itself on opening where it finds one, so this is for the
  // faces left without.
  if (!face->handle->charmap) SelectUnicodeCharMap(face->handle.get());
  return face;
}

std::shared_ptr<const SystemFonts> SystemFonts::Find(const SystemFontQuery& query) {
  FontCatalog* const catalog = FontCatalog::Get();
  // Without a catalog the answer is an empty list, so callers needn't check for null.
  return catalog ? catalog->Find(query) : std::make_shared<const SystemFonts>(std::vector<FcPattern*>());
}

bool SystemFonts::HasFamily(const std::string& family) {
  FontCatalog* const catalog = FontCatalog::Get();
  return catalog && catalog->HasFamily(family);
}

SharedFace* SystemFonts::GetBestFace() const {
  // Fonts in an answer of Find come from the catalog, so it exists whenever the loop has a font to
  // look at.
  for (FcPattern* const font : m_fonts) {
    if (SharedFace* const face = FontCatalog::Get()->OpenFace(font)) return face;
  }
  return nullptr;
}

SharedFace* SystemFonts::GetBestFaceWith(char32_t character) const {
  for (FcPattern* const font : m_fonts) {
    // Tested before opening, so that the files of fonts without the character aren't touched.
    if (!FontCatalog::Get()->HasCharacter(font, character)) continue;
    if (SharedFace* const face = FontCatalog::Get()->OpenFace(font)) return face;
  }
  return nullptr;
}

// One font has to have the whole list of characters. With an empty list, the first font in a
// suitable format is taken.
std::optional<FontFileFace> SystemFonts::FindFileWith(std::span<const char32_t> characters) const {
  for (FcPattern* const font : m_fonts) {
    const bool has_all = std::all_of(characters.begin(), characters.end(), [&](char32_t character) {
      return FontCatalog::Get()->HasCharacter(font, character);
    });
    if (!has_all) continue;
    if (auto file = FontCatalog::Get()->FindFile(font)) return file;
  }
  return std::nullopt;
}

}  // namespace flx::FontSupport
