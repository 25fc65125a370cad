#pragma once
#include <optional>
#include <string>
#include <string_view>

// The font files that the app named for fonts which documents don't embed. Safe to call from any thread.
namespace flx::PDF::Fnt {

struct FontFile {
  std::string path;
  long face_index = 0;

  bool operator==(const FontFile&) const = default;
};

// Registers each face of the file under its family and style, and the one that fits best under the name.
// False when the file holds no font.
bool RegisterFontFile(const std::string& font_name, const std::string& path);
std::optional<FontFile> LookupRegisteredFont(const std::string& font_name);

// The character collections that can have a font file of their own.
enum FontOrdering : int { e_other_ordering, e_Japan1, e_Japan2, e_GB1, e_CNS1, e_Korea1, e_ordering_count };
// For the /Ordering of a CID font.
FontOrdering FindFontOrdering(std::string_view ordering);
void SetOrderingFontFile(FontOrdering ordering, const std::string& path);
std::optional<FontFile> LookupOrderingFont(FontOrdering ordering);

}  // namespace flx::PDF::Fnt
