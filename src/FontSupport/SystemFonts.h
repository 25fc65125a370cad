#pragma once
#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "FontSupport/FreeTypeLibrary.h"

struct _FcPattern;  // NOLINT(bugprone-reserved-identifier)

namespace flx::FontSupport {

// A face of a font file that several threads use, with its Unicode character map selected if it has one.
struct SharedFace {
  // Null unless the file holds such a face, with outlines.
  static std::unique_ptr<SharedFace> Open(const std::string& path, long face_index);

  FT::FaceHandle handle;
  // Held for each call of FreeType.
  std::mutex mutex;
};

// Where a face can be opened by those who need one of their own.
struct FontFileFace {
  std::string path;
  std::uint32_t face_index = 0;
};

struct SystemFontQuery {
  // A font of this PostScript or full name goes before all others. Only letters and digits count.
  std::string name;
  // The most wanted first.
  std::vector<std::string> families;
  // 400 is regular, 700 bold.
  int weight = 400;
  bool italic = false;
  // Such as "ja"; may be empty.
  std::string language;
  // Whether the language of the machine counts too, which may go before that one.
  bool uses_machine_language = true;

  auto operator<=>(const SystemFontQuery&) const = default;
};

// The installed fonts in the order in which they fit a query. Safe to call from any thread. Each face is
// opened once, and stays open until the process ends.
class SystemFonts {
public:
  // Never null. The first call reads the system's font settings.
  static std::shared_ptr<const SystemFonts> Find(const SystemFontQuery& query);
  // Whether the family is installed, or one that the system knows to have the same widths.
  static bool HasFamily(const std::string& family);
  explicit SystemFonts(std::vector<_FcPattern*> fonts) : m_fonts(std::move(fonts)) {}

  // The best face, or the best that has the character. Null when there is none.
  SharedFace* GetBestFace() const;
  SharedFace* GetBestFaceWith(char32_t character) const;
  // The best TrueType or OpenType face that has all the characters.
  std::optional<FontFileFace> FindFileWith(std::span<const char32_t> characters) const;

private:
  std::vector<_FcPattern*> m_fonts;
};

}  // namespace flx::FontSupport
