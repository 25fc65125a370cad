/*
 * Opens and closes FreeType faces under one mutex, and keeps the faces that are asked for by name,
 * path or address. A request for a kept face gets the bytes first, then looks for its key, and for
 * a new key makes a FreeTypeFace, whose constructor comes back to OpenMemoryFace. That function
 * takes the mutex, which isn't recursive, so the functions for kept faces must not hold it
 * themselves. The caches have no lock of their own and are for one thread at a time.
 */
#include "FontSupport/FreeTypeLibrary.h"

#include <algorithm>
#include <map>
#include <tuple>
#include <vector>

#include <freetype/freetype.h>

#include "FontSupport/FreeTypeFace.h"
#include "Platform/File.h"
#include "Platform/Memory.h"

namespace flx::FT {

namespace {

// A font file in memory, from which the system fetches only what is read.
class MappedFont {
public:
  explicit MappedFont(const std::string& path) {
    const auto file = Platform::File::Open(path, Platform::File::e_read);
    const std::size_t size = file ? file->Size() : 0;
    void* const address = size > 0 ? file->Map(size) : nullptr;
    // When the file can't be opened or mapped, or is empty, the bytes stay empty. GetInstalledFace
    // then answers null, and the destructor has nothing to unmap.
    if (address) m_bytes = {static_cast<const std::uint8_t*>(address), size};
  }
  // A copy would unmap the same memory a second time.
  MappedFont(const MappedFont&) = delete;
  MappedFont& operator=(const MappedFont&) = delete;
  ~MappedFont() {
    if (!m_bytes.empty()) Platform::UnmapMemory(const_cast<std::uint8_t*>(m_bytes.data()), m_bytes.size());
  }
  std::span<const std::uint8_t> GetBytes() const { return m_bytes; }

private:
  std::span<const std::uint8_t> m_bytes;
};

}  // namespace

// Holds the kept faces and the bytes behind them. The size and resolution are part of each face's
// key, so one font at two sizes makes two faces. No face is taken out before the cache goes, which
// keeps the pointers given to callers valid.
class FontFaceCache {
public:
  // Null when the file is missing or empty.
  FontData LoadFontFile(const std::string& path);

  // By path. Destroyed after the faces.
  std::map<std::string, MappedFont> installed_fonts;
  // By the address of the font's file, the face's index, the character size and the resolution.
  std::map<std::tuple<const void*, std::uint32_t, std::uint32_t, std::uint32_t>,
           std::unique_ptr<FreeTypeFace>>
      installed_faces;
  // By the address and size of the font, the character size and the resolution.
  std::map<std::tuple<const void*, std::size_t, std::uint32_t, std::uint32_t>, std::unique_ptr<FreeTypeFace>>
      memory_faces;
  // By the styled name, the character size and the resolution.
  std::map<std::tuple<std::string, std::uint32_t, std::uint32_t>, std::unique_ptr<FreeTypeFace>> named_faces;
  // From the styled name to its file, without a size, so that a name found at one size is known at
  // all others.
  std::map<std::string, std::string> paths_by_name;

private:
  void RememberFontFile(const FontData& data);

  // Weak, so that an entry by itself keeps no file in memory.
  std::map<std::string, FontData::weak_type> m_files;
  // Keeps the last files in memory even when no face uses them. The oldest comes first.
  std::vector<FontData> m_recent_files;
};

namespace {

FontData ReadFontFile(const std::string& path) {
  const auto file = Platform::File::Open(path, Platform::File::e_read);
  if (!file) return nullptr;
  std::vector<std::uint8_t> bytes(file->Size());
  // A file that is read only in part counts as missing, so FreeType doesn't get to see half a
  // font.
  if (bytes.empty() || file->ReadAt(0, bytes) != std::ssize(bytes)) return nullptr;
  return std::make_shared<const std::vector<std::uint8_t>>(std::move(bytes));
}

// Stores nothing when the face can't be made.
template <class Faces, class... Arguments>
FreeTypeFace* FindOrMakeFace(Faces& faces, const typename Faces::key_type& key, Arguments&&... arguments) {
  auto found = faces.find(key);
  // The arguments matter only for a new key; a known one answers its face in whatever state it is
  // now.
  if (found == faces.end()) found = faces.emplace(key, std::make_unique<FreeTypeFace>(arguments...)).first;
  return found->second.get();
}

}  // namespace

FontData FontFaceCache::LoadFontFile(const std::string& path) {
  const auto known = m_files.find(path);
  // While a face or the list of recent files still holds the bytes, they are shared instead of
  // read again.
  FontData data = known == m_files.end() ? nullptr : known->second.lock();
  if (!data) data = ReadFontFile(path);
  if (!data) return nullptr;
  m_files[path] = data;
  RememberFontFile(data);
  return data;
}

void FontFaceCache::RememberFontFile(const FontData& data) {
  constexpr std::size_t max_files = 8;
  // Taking the file out first moves a known one to the end. With A to H in the list, asking for D
  // again drops nothing, while a ninth file then pushes out A.
  std::erase(m_recent_files, data);
  if (m_recent_files.size() == max_files) m_recent_files.erase(m_recent_files.begin());
  m_recent_files.push_back(data);
}

// A unique_ptr doesn't call this for null, so an empty handle needs no library.
void FaceCloser::operator()(FT_Face face) const {
  const std::lock_guard lock(library->m_mutex);
  FT_Done_Face(face);
}

FreeTypeLibrary::FreeTypeLibrary() : mp_cache(std::make_unique<FontFaceCache>()) {
  FLX_CHECK_FREETYPE(FT_Init_FreeType(&mp_library), "Freetype Library Inititialization Failed: ");
}

FreeTypeLibrary::~FreeTypeLibrary() {
  // The faces go first, since closing them needs the library and its mutex, and FT_Done_FreeType
  // would release those still open.
  mp_cache.reset();
  FT_Done_FreeType(mp_library);
}

FaceHandle FreeTypeLibrary::OpenMemoryFace(std::span<const std::uint8_t> font, long face_index, int* error) {
  const std::lock_guard lock(m_mutex);
  // Stays null when FreeType fails, which makes the handle empty.
  FT_Face face = nullptr;
  const FT_Error result = FT_New_Memory_Face(mp_library, font.data(), std::ssize(font), face_index, &face);
  if (error) *error = result;
  return FaceHandle(face, {this});
}

FaceHandle FreeTypeLibrary::OpenFileFace(const std::string& path, long face_index) {
  const std::lock_guard lock(m_mutex);
  FT_Face face = nullptr;
  FT_New_Face(mp_library, path.c_str(), face_index, &face);
  return FaceHandle(face, {this});
}

FreeTypeFace* FreeTypeLibrary::GetFaceFromMemory(std::span<const std::uint8_t> font, std::uint32_t char_size,
                                                 std::uint32_t resolution) {
  // The key has the address of the bytes, not their content. Another font of equal size at the
  // same address would get the old face, which is why the bytes must outlive the library.
  return FindOrMakeFace(mp_cache->memory_faces, {font.data(), font.size(), char_size, resolution}, *this,
                        font, char_size, resolution);
}

FreeTypeFace* FreeTypeLibrary::GetFaceFromFile(const std::string& path, const std::string& styled_name,
                                               std::uint32_t char_size, std::uint32_t resolution) {
  // Comes before the search for the face, so even a known face counts as a use of its file and
  // keeps it among the recent ones.
  const FontData data = mp_cache->LoadFontFile(path);
  if (!data) return nullptr;
  FreeTypeFace* const face = FindOrMakeFace(mp_cache->named_faces, {styled_name, char_size, resolution},
                                            *this, data, char_size, resolution);
  // Reached only when the face could be made, so FindCachedFace isn't led to a file that FreeType
  // can't read.
  mp_cache->paths_by_name[styled_name] = path;
  // An earlier caller may have changed them.
  face->SetResolution(resolution);
  face->SetCharSize(char_size, char_size);
  return face;
}

FreeTypeFace* FreeTypeLibrary::GetInstalledFace(const std::string& path, std::uint32_t face_index,
                                                std::uint32_t char_size, std::uint32_t resolution) {
  // Maps the file in place when the path is new. A failed attempt is kept as well, so the path
  // isn't tried again. Mappings last as long as the cache, so their addresses can serve as keys.
  const auto font = mp_cache->installed_fonts.try_emplace(path, path).first->second.GetBytes();
  if (font.empty()) return nullptr;
  return FindOrMakeFace(mp_cache->installed_faces, {font.data(), face_index, char_size, resolution}, *this,
                        font, char_size, resolution, face_index);
}

FreeTypeFace* FreeTypeLibrary::FindCachedFace(const std::string& styled_name, std::uint32_t char_size,
                                              std::uint32_t resolution) {
  const auto found = mp_cache->paths_by_name.find(styled_name);
  if (found == mp_cache->paths_by_name.end()) return nullptr;
  // Goes through the file, so a name found at 12 points (768) also gives a face at 10 points
  // (640).
  return GetFaceFromFile(found->second, styled_name, char_size, resolution);
}

FreeTypeLibrary& GetGlobalFreeTypeLibrary() {
  // If the constructor throws, the static stays unset and the next call tries again.
  static FreeTypeLibrary& library = *new FreeTypeLibrary;
  return library;
}

}  // namespace flx::FT
