#pragma once
#include <cstdint>
#include <memory>
#include <mutex>
#include <span>
#include <string>

#include "Common/Exception.h"

struct FT_FaceRec_;
struct FT_LibraryRec_;

namespace flx::FT {
class FontFaceCache;
class FreeTypeFace;
class FreeTypeLibrary;

// A call of FreeType failed. The code is FreeType's.
class FreeTypeException : public Common::Exception {
public:
  FreeTypeException(int line, const char* file, const char* message, int error)
      : Exception("FreeType error", line, file, "", message, static_cast<unsigned>(error)) {}
};

struct FaceCloser {
  void operator()(FT_FaceRec_* face) const;
  FreeTypeLibrary* library = nullptr;
};
// An open face. One thread at a time may use it, and its library outlives it.
using FaceHandle = std::unique_ptr<FT_FaceRec_, FaceCloser>;

// An instance of FreeType, with the faces that were asked of it by name or from memory.
class FreeTypeLibrary {
public:
  FreeTypeLibrary();
  FreeTypeLibrary(const FreeTypeLibrary&) = delete;
  FreeTypeLibrary& operator=(const FreeTypeLibrary&) = delete;
  ~FreeTypeLibrary();

  // Faces for the caller alone; any thread may open and close them. Null when FreeType can't read the font,
  // and `error` then gets its code. The bytes aren't copied and outlive the face.
  FaceHandle OpenMemoryFace(std::span<const std::uint8_t> font, long face_index = 0, int* error = nullptr);
  FaceHandle OpenFileFace(const std::string& path, long face_index = 0);

  // Faces that the library keeps as long as it lives, for one thread at a time. The character size is in
  // 64ths of a point, the resolution in dots per inch. These throw for a font that FreeType can't read.
  //
  // The bytes aren't copied and outlive the library.
  FreeTypeFace* GetFaceFromMemory(std::span<const std::uint8_t> font, std::uint32_t char_size,
                                  std::uint32_t resolution);
  // Null when the file is missing or empty.
  FreeTypeFace* GetFaceFromFile(const std::string& path, const std::string& styled_name,
                                std::uint32_t char_size, std::uint32_t resolution);
  // The same, but mapped instead of read. Only for files that are replaced as a whole, as packages do.
  FreeTypeFace* GetInstalledFace(const std::string& path, std::uint32_t face_index, std::uint32_t char_size,
                                 std::uint32_t resolution);
  // Null unless an earlier request found a file for the name.
  FreeTypeFace* FindCachedFace(const std::string& styled_name, std::uint32_t char_size,
                               std::uint32_t resolution);

private:
  friend FaceCloser;

  FT_LibraryRec_* mp_library = nullptr;
  // Opening and closing faces changes the library; nothing else that is done with a face does. No other lock
  // is taken while this one is held.
  std::mutex m_mutex;
  std::unique_ptr<FontFaceCache> mp_cache;
};

// The library of all PDF fonts. It starts at first use and is never destroyed, since static objects may hold
// faces when the process ends.
FreeTypeLibrary& GetGlobalFreeTypeLibrary();

}  // namespace flx::FT

// Throws when a call of FreeType answers an error.
#define FLX_CHECK_FREETYPE(call, message)                                              \
  do {                                                                                 \
    if (const int freetype_error = (call)) [[unlikely]]                                \
      throw ::flx::FT::FreeTypeException(__LINE__, __FILE__, message, freetype_error); \
  } while (false)
